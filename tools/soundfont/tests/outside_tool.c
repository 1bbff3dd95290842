/* A C program like those that link the objects of this folder.
 *   open PATH [EXTENSION COMMAND]   the mode, the content, the result of closing
 *   skip COUNT SEEKABLE             what follows in standard input
 *   attenuation [SENSITIVITY]       the default */
#include <stdio.h>
#include <stdlib.h>
#include <string.h>

extern void PkzAddList(const char* extension, const char* command);
extern const char* PkzGetExtension(const char* path);
extern FILE* PkzOpenFile(const char* path, int* mode);
extern int PkzCloseFile(FILE* stream, int mode);
extern void streamskip(int count, FILE* stream, int seekable);
extern int awe_calc_def_atten(double sensitivity);
extern int awe_init_option(void);

void* safe_malloc(int size) { return malloc(size); }
char* safe_strdup(const char* text) { return strdup(text); }

static void Copy(FILE* stream) {
  for (int letter; (letter = getc(stream)) != EOF;) putchar(letter);
}

int main(int argc, char** argv) {
  if (argc > 2 && strcmp(argv[1], "open") == 0) {
    int mode = 7;
    if (argc == 5) PkzAddList(argv[3], argv[4]);
    const char* extension = PkzGetExtension(argv[2]);
    FILE* stream = PkzOpenFile(argv[2], &mode);
    printf("%s %d ", extension ? extension : "none", mode);
    if (!stream) return 1;
    Copy(stream);
    printf(" %d", PkzCloseFile(stream, mode));
  } else if (argc == 4) {
    streamskip(atoi(argv[2]), stdin, atoi(argv[3]));
    Copy(stdin);
  } else {
    printf("%d", argc > 2 ? awe_calc_def_atten(atof(argv[2])) : awe_init_option());
  }
  return 0;
}

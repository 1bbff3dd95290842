/* debug.o: a log file for each run of a program of the backup suite. No call changes errno. */
#pragma once

#include <stdio.h>
#include <sys/types.h>

#ifdef __cplusplus
extern "C" {
#endif

/* 0: debug_printf writes nothing. */
extern int debug;

/* Begins a new file in the folder of that name (null: the suite's own) and removes old ones. Until
 * then, messages go to standard error. */
void debug_open(const char* subdir);
/* Goes on in a file that another program has begun. */
void debug_reopen(const char* file, const char* notation);
/* Moves the open file to the folder of a configuration. */
void debug_rename(const char* config, const char* subdir);
void debug_close(void);

void debug_printf(const char* format, ...) __attribute__((format(printf, 1, 2)));

int debug_fd(void);
FILE* debug_fp(void);
const char* debug_fn(void);

/* Shown behind the program's name in prefixes; 0: none. */
void set_debug_prefix_pid(pid_t pid);
/* "NAME suffix[PID]", the latter with the time of the program's clock. Both are good until the next
 * call. */
const char* debug_prefix(const char* suffix);
const char* debug_prefix_time(const char* suffix);

#ifdef __cplusplus
}
#endif

/*
 * Prints why the program can't go on and exits, also when the default colormap yields no colour.
 */
#include "desktop/brackle/resources.h"

#include <cstdio>
#include <cstdlib>
#include <string>

void fatal(const char* message) {
  std::fputs("Brackle: ", stderr);
  std::perror(message);
  std::fputs("\n", stderr);
  std::exit(1);
}

unsigned long load_colour(Display* display, const char* name, const char* purpose) {
  // `colour` is what the screen can show; `exact` is asked for by the call and not used.
  XColor colour, exact;
  if (!XAllocNamedColor(display, DefaultColormap(display, DefaultScreen(display)), name, &colour,
                        &exact)) {
    fatal(("couldn't load " + std::string(purpose) + " colour").c_str());
  }
  return colour.pixel;
}

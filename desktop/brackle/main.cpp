// The window manager: frames windows with a tab on their left side, and lets the mouse move,
// resize, hide and close them.

#include <cstdio>
#include <filesystem>

#include "desktop/brackle/manager.h"

int main(int argc, char** argv) {
  if (argc > 1) {
    std::fprintf(stderr, "usage: %s\n", std::filesystem::path(argv[0]).filename().c_str());
    return 2;
  }
  Manager().run();
}

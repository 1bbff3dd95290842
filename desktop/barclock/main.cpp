// Keeps the date and time in a property of the root window, where a window manager finds the text
// for its bar.

#include <X11/Xatom.h>
#include <X11/Xlib.h>
#include <X11/Xutil.h>
#include <unistd.h>

#include <algorithm>
#include <clocale>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <ctime>
#include <string>

namespace {

constexpr size_t LONGEST_TEXT = 10'000;

std::string format_time(const std::string& format) {
  const std::time_t now = std::time(nullptr);
  // A blank behind it tells an empty text from one that is too long.
  std::string text(LONGEST_TEXT, '\0');
  text.resize(
      std::strftime(text.data(), text.size(), (format + " ").c_str(), std::localtime(&now)));
  if (!text.empty()) text.pop_back();
  return text;
}

[[noreturn]] void usage(const char* program) {
  std::fprintf(stderr, "usage: %s [-display display] [-format format] [-update seconds]\n",
               program);
  std::exit(1);
}

}  // namespace

int main(int argc, char** argv) {
  std::setlocale(LC_ALL, "");
  const char* display_name = "";
  std::string format = "%c";
  int interval = 1;
  for (int i = 1; i < argc; i += 2) {
    if (i + 1 == argc) usage(argv[0]);
    if (std::strcmp(argv[i], "-display") == 0) {
      display_name = argv[i + 1];
    } else if (std::strcmp(argv[i], "-format") == 0) {
      format = argv[i + 1];
    } else if (std::strcmp(argv[i], "-update") == 0) {
      interval = std::max(1, std::atoi(argv[i + 1]));
    } else {
      usage(argv[0]);
    }
  }
  Display* const display = XOpenDisplay(display_name);
  if (!display) {
    std::perror("XOpenDisplay");
    return 1;
  }
  const Atom atom = XInternAtom(display, "TILVANE_BARTEXT", False);
  for (;;) {
    std::string text = format_time(format);
    char* line = text.data();
    XTextProperty property;
    if (XStringListToTextProperty(&line, 1, &property)) {
      XSetTextProperty(display, DefaultRootWindow(display), &property, atom);
      XFree(property.value);
    }
    XSync(display, False);
    sleep(interval);
  }
}

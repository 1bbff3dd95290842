#pragma once

#include <gtkmm/main.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <string>

#include "support/wait_for.h"
#include "synthclient/gui/canvas/patch_bay.hh"

// gtkmm loses 32 bytes with each widget that its container destroys. GTK's file dialogs lose names,
// and the texts of each file that goes while they know its folder, such as a save's temporary one
// if it was there for long enough. Only a whole call stack shows that it was they.
extern "C" __attribute__((used)) inline const char* __asan_default_options() {
  return "fast_unwind_on_malloc=0";
}
extern "C" __attribute__((used)) inline const char* __lsan_default_suppressions() {
  return "leak:Gtk::Object::disconnect_cpp_wrapper\nleak:g_build_filename\n"
         "leak:g_strconcat\nleak:gtk_tree_view_column_cell_set_cell_data\n"
         "leak:g_utf8_collate_key_for_filename\nleak:g_value_set_string\n"
         "leak:g_format_size_full\nleak:g_locale_to_utf8";
}

/// What a user's hand does, for tests of windows.
namespace pointer {

/// Starts GTK, once in a process. Clicks are single ones, however fast the test is.
struct Toolkit {
  Toolkit() {
    static int argc = 0;
    static char** argv = nullptr;
    static Gtk::Main main(argc, argv, false);
    g_object_set(gtk_settings_get_default(), "gtk-double-click-time", 0, nullptr);
  }
};

/// Lets GTK do all that there is to do, also with what the X server answers to it: new windows are
/// there and have their sizes before the next gesture.
inline void Settle() {
  gdk_display_sync(gdk_display_get_default());
  do {
    while (Gtk::Main::events_pending()) Gtk::Main::iteration(false);
    gdk_display_sync(gdk_display_get_default());
  } while (gdk_events_pending());
}

/// xdotool's own "click 1" takes a tenth of a second.
inline const std::string kClick = " mousedown 1 mouseup 1 ";

/// "mousemove 10 20 mousedown 1", as xdotool's command line. GTK works meanwhile.
inline void Do(const std::string& gestures) {
  const std::string command = "exec xdotool " + gestures;
  const pid_t xdotool = fork();
  if (xdotool == 0) {
    execl("/bin/sh", "sh", "-c", command.c_str(), nullptr);
    _exit(127);
  }
  while (waitpid(xdotool, nullptr, WNOHANG) == 0) {
    Settle();
    usleep(500);
  }
  Settle();
}

/// Opens the menu of what is at that place. GTK closes it again when the button was held for half a
/// second, which happens on a busy machine.
inline void OpenMenu(const std::string& place) {
  house::WaitFor([&] {
    Do(place + " mousedown 3 mouseup 3");
    return gtk_grab_get_current() != nullptr;
  });
}

/// The gesture that takes the pointer to a point of a canvas which is shown.
inline std::string To(const PatchBay::PatchBayArea& area, PatchBay::Point point) {
  GnomeCanvas* canvas = GNOME_CANVAS(area.gobj());
  double x, y;
  gnome_canvas_world_to_window(canvas, point.x, point.y, &x, &y);
  int left, top;
  gdk_window_get_origin(canvas->layout.bin_window, &left, &top);
  // A minus would begin an option.
  return " mousemove " + std::to_string(std::max(0, int(left + x))) + " " +
         std::to_string(std::max(0, int(top + y))) + " ";
}

inline std::string To(const PatchBay::Port& port) {
  return To(port.module().canvas(), port.module().position() + port.position() +
                                        PatchBay::Point{port.width() / 2, port.height() / 2});
}

}  // namespace pointer

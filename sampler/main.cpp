// The sampler: sound files, played from a MIDI keyboard or the screen.

#include <glib-unix.h>
#include <gtk/gtk.h>

#include <csignal>
#include <cstdio>
#include <cstdlib>

#include "sampler/driver/driver.h"
#include "sampler/driver/midi.h"
#include "sampler/ui/sections.h"

namespace {

/// Also for an end that GTK decides on, such as a lost display.
void stop_threads() {
  midi_stop();
  driver_stop();
}

/// Works in every dialog, which gtk_main_quit doesn't.
gboolean end(void*) { std::exit(0); }

}  // namespace

int main(int argc, char** argv) {
  GError* error = nullptr;
  if (!gtk_init_with_args(&argc, &argv, "[BANK]", nullptr, nullptr, &error)) {
    std::fprintf(stderr, "carvex: %s\n", error->message);
    return 1;
  }
  driver_init();
  gui_init();
  std::atexit(stop_threads);
  g_unix_signal_add(SIGINT, end, nullptr);
  g_unix_signal_add(SIGTERM, end, nullptr);

  midi_start();
  driver_start(0);
  if (argc > 1) gui_read_bank(argv[1]);
  gtk_main();
}

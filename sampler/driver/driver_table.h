#pragma once

#include <string>

typedef struct _GtkWidget GtkWidget;

/// One way for the sound to go. GTK thread only.
struct Driver {
  const char* name;

  /// Builds the settings panel.
  void (*init)();
  /// Answers 0; or a negative number, with the reason on standard error.
  int (*start)();
  /// Also for a driver that never started, or whose sound has ended by itself.
  void (*stop)();
  GtkWidget* (*get_widget)();
};

extern const Driver jack_driver, alsa_driver;

/// What `driver_get_status` answers. Any thread but the real-time one.
void driver_set_status(const std::string& status);
/// Says on standard error, for that function, and in the status why there is no sound.
void driver_report(const char* function, const std::string& reason);

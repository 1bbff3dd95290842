#pragma once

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

// Where the sound goes: the audio server or a sound card, one of them at a time. GTK thread only.
#pragma once

#include <string>

typedef struct _GtkWidget GtkWidget;

/// Builds the drivers' settings panels, so GTK comes first.
void driver_init();

int driver_get_count();
/// Null for an index that no driver has, as below.
const char* driver_get_name(int index);
/// The driver's panel, which shows its present settings whenever it is shown.
GtkWidget* driver_get_widget(int index);

/// Stops the current driver and starts this one, at whose rate the engine then runs: 0 is the audio
/// server, 1 the sound card. Answers 0; or a negative number, with the reason on standard error.
int driver_start(int index);
/// When it returns, no audio thread runs.
void driver_stop();

/// "running", or else why there is no sound. It changes by itself, too, as when the server ends.
std::string driver_get_status();

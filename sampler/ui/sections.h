// What the sampler's windows call of one another. All of it belongs to the GTK thread. A patch is
// named by its id, and -1 stands for none; widgets are passed as GtkWidget, like GTK's own.
//
// A window writes to the engine at once, and only what the user changes (see `on_change`). What
// MIDI can change is read again every 100 ms (see `follow`).
#pragma once

typedef struct _GtkWidget GtkWidget;

// ---- Main window: window/

/// Builds all windows and shows the main one, whose end leaves the GTK main loop.
void gui_init();
/// Reads a bank and shows it. "Save Bank" will still ask for a file.
void gui_read_bank(const char* file);

// ---- Tabs of the patch section: tabs/

GtkWidget* sample_tab_new();
GtkWidget* voice_tab_new();
GtkWidget* filter_tab_new();
GtkWidget* velocity_tab_new();
GtkWidget* envelope_tab_new();
GtkWidget* lfo_tab_new();
void sample_tab_set_patch(GtkWidget* tab, int id);
void voice_tab_set_patch(GtkWidget* tab, int id);
void filter_tab_set_patch(GtkWidget* tab, int id);
void velocity_tab_set_patch(GtkWidget* tab, int id);
void envelope_tab_set_patch(GtkWidget* tab, int id);
void lfo_tab_set_patch(GtkWidget* tab, int id);

// ---- Samples and audio settings: dialogs/

/// Draws a patch's sample with its play and loop points; an interactive one moves the points by
/// mouse. The size is the one that it asks for. Queue a redraw after changing the patch.
GtkWidget* waveform_new(int patch, int width, int height, bool interactive);
void waveform_set_patch(GtkWidget* wf, int patch);
int waveform_get_patch(GtkWidget* wf);
void waveform_set_size(GtkWidget* wf, int width, int height);
void waveform_get_size(GtkWidget* wf, int* width, int* height);
void waveform_set_interactive(GtkWidget* wf, bool interactive);
bool waveform_get_interactive(GtkWidget* wf);
/// Shows a part of the sample: fractions of its length.
void waveform_set_range(GtkWidget* wf, float start, float stop);
void waveform_get_range(GtkWidget* wf, float* start, float* stop);

/// Lets the user choose the patch's sample, in a dialog above the parent's window; returns when it
/// closes. Cancel brings back the sample and its points.
int sample_selector_run(int patch, GtkWidget* parent);

/// Built once, hidden, above the main window. When the editor closes, it redraws the main window.
void sample_editor_new(GtkWidget* main_window);
void sample_editor_open(int patch);

/// Built once, hidden, above the main window, after `driver_init`.
void audio_settings_new(GtkWidget* main_window);
void audio_settings_open();

// What all of the sampler's windows are built of.
#pragma once

#include <functional>
#include <initializer_list>
#include <string>

typedef struct _GtkWidget GtkWidget;
typedef struct _GtkAdjustment GtkAdjustment;

// ---- Handlers

using Handler = std::function<void()>;

/// Calls it at every such signal, which must be one without a result.
void on(void* object, const char* signal, Handler handler);
/// Calls it when the user changes the control, and not when these two show the engine's value.
void on_change(GtkWidget* control, const char* signal, Handler write);
void show_active(GtkWidget* toggle_button, bool active);
void show_item(GtkWidget* option_menu, int item);
void show_text(GtkWidget* label, const std::string& text);

/// Calls it every 100 ms until the widget is destroyed: not only the user changes the engine.
void follow(GtkWidget* widget, Handler handler);

bool is_active(GtkWidget* toggle_button);

/// How long a double click may take, in milliseconds. GTK itself sees none whose first half brings
/// up what gets the second.
constexpr unsigned DOUBLE_CLICK = 500;

/// For a call that takes its time and calls back every few milliseconds: until it returns, all
/// windows go on following the engine, but take no input. The window shows that it is busy.
void run_long(GtkWidget* window, const std::function<void(const Handler& meanwhile)>& call);

// ---- Sliders
//
// Both emit "value-changed" (without arguments) when the user changes the value, and only then: a
// window that shows the engine's values can't write them back. While the user drags a slider,
// setting it does nothing.

/// A horizontal slider that fans out under the pointer, for fine steps.
GtkWidget* fan_slider_new(double value, double lower, double upper, double step);
void fan_slider_set_value(GtkWidget* slider, double value);
double fan_slider_get_value(GtkWidget* slider);

/// A number on a button, between two texts: dragged, or typed after a click. A press becomes a drag
/// after 20 pixels.
GtkWidget* slider_button_new(double value, double lower, double upper, double step, int digits,
                             const char* prefix = "", const char* suffix = "");
void slider_button_set_value(GtkWidget* button, double value);
double slider_button_get_value(GtkWidget* button);

// ---- Keyboard

constexpr int KEY_COUNT = 128;
constexpr int KEY_WIDTH = 13;  // pixels of each semitone, black or white

/// Piano keys that the adjustment scrolls; the keyboard sets its range. Emits "key-pressed" and
/// "key-released" with the note (an int). Every key that was pressed is released, also when the
/// keyboard loses the pointer, the focus or its window.
GtkWidget* keyboard_new(GtkAdjustment* adjustment);

// ---- Look and layout

/// Quiet colours and thin edges for users without a theme of their own. Call it before any window
/// is shown.
void use_calm_look();

/// The text in bold, at the left and centred vertically. It isn't markup.
GtkWidget* label_bold_new(const char* text);
void label_bold_set(GtkWidget* label, const char* text);
GtkWidget* check_button_bold_new(const char* text);
GtkWidget* option_menu_new(std::initializer_list<const char*> items);
/// Empty space of that many pixels.
GtkWidget* hpad_new(int width);
GtkWidget* vpad_new(int height);
/// Shows that file in a file selection, ready to be typed over, and in the home folder if its own
/// is gone: from there, GTK couldn't choose any other.
void start_choosing(GtkWidget* file_selection, const std::string& file);
/// A bold title above an indented horizontal box, which `content` gets: pack the controls there.
GtkWidget* section_new(const char* title, GtkWidget** content);

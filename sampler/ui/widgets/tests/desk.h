// Somebody at the screen, with mouse and keyboard. Tests run in a thread of their own beside GTK's
// main loop, so that windows may wait for them in loops of their own.
#pragma once

#include <gtk/gtk.h>

#include <functional>
#include <string>

/// Runs it in the GTK thread once that has handled everything so far.
void InGtk(const std::function<void()>& work);

template <typename Work>
auto Ask(const Work& work) {
  decltype(work()) answer{};
  InGtk([&] { answer = work(); });
  return answer;
}

/// Commands of xdotool, such as "key Return".
void Do(const std::string& commands);

/// The command that moves the mouse to that pixel of a widget, by default to its middle.
std::string To(GtkWidget* widget, int x = -1, int y = -1);
inline void Click(GtkWidget* widget, int x = -1, int y = -1) { Do(To(widget, x, y) + "click 1"); }

/// What shows that text, or has that type, in any window; waits for it.
GtkWidget* Find(const std::string& text);
/// The next control to the right, such as a label's.
GtkWidget* Beside(GtkWidget* widget);
inline GtkWidget* Beside(const std::string& label) { return Beside(Find(label)); }

/// Shows a window, with the keyboard's focus.
void Show(GtkWidget* window);

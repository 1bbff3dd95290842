/*
 * Appends errors to a text view and keeps the newest in sight; closing hides the window and keeps
 * the log.
 */
#include "synthclient/gui/messages_window.hh"

#include <gtkmm/button.h>

namespace PeloGtk {

MessagesWindow::MessagesWindow(GtkWindow* cobject, const Description& description)
    : Gtk::Window(cobject), text_(find_widget<Gtk::TextView>(description, "messages_textview")) {
  find_widget<Gtk::Button>(description, "messages_clear_button").signal_clicked().connect([this] {
    text_.get_buffer()->set_text("");
  });
  find_widget<Gtk::Button>(description, "messages_close_button").signal_clicked().connect([this] {
    hide();
  });
}

void MessagesWindow::post_error(const std::string& text) {
  const auto buffer = text_.get_buffer();
  buffer->insert(buffer->end(), "ERROR: " + text + "\n");
  // An iterator would be scrolled to by line heights that may not be computed yet for the new
  // text.
  const auto end = buffer->create_mark(buffer->end());
  text_.scroll_to(end);
  buffer->delete_mark(end);
}

}  // namespace PeloGtk

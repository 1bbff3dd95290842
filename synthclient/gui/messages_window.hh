#pragma once

#include <gtkmm/textview.h>
#include <gtkmm/window.h>

#include <string>

#include "synthclient/gui/glade_factory.hh"

namespace PeloGtk {

/// The log of errors. Made from "messages_win".
class MessagesWindow : public Gtk::Window {
 public:
  MessagesWindow(GtkWindow* cobject, const Description& description);

  void post_error(const std::string& text);

 private:
  Gtk::TextView& text_;
};

}  // namespace PeloGtk

#pragma once

#include <gtkmm/button.h>
#include <gtkmm/label.h>

#include <string>

namespace PeloGtk {

/// What a dialog says about a new object's name at every change of it. `taken`: what to say when
/// another one has the name, or null. OK can only be pressed with a name that can be used.
inline void check_name(const std::string& name, const char* taken, Gtk::Label& message,
                       Gtk::Button& ok) {
  const bool slash = name.find('/') != name.npos;
  message.set_text(slash ? "Name may not contain '/'" : taken ? taken : "");
  ok.set_sensitive(!slash && !taken && !name.empty());
}

}  // namespace PeloGtk

// Windows and panels are described in pelo_gtk.glade. A class of its own for one of them has a
// constructor that takes what `make` hands it, and finds its widgets by `find_widget`.
#pragma once

#include <gtkmm/widget.h>
#include <libglademm/xml.h>

#include <memory>
#include <stdexcept>
#include <string>

#include "synthclient/gui/program.hh"

namespace PeloGtk {

using Description = Glib::RefPtr<Gnome::Glade::Xml>;

class GladeFactory {
 public:
  /// Ends the program with status 1 when there is no description.
  GladeFactory();

  /// Builds the widget of this name and all that is in it, anew with each call. Throws what is
  /// wrong with the description, after printing it.
  Description new_xml(const std::string& root) const;

  /// The same as an object of its own class, Class(Class::BaseObjectType*, const Description&). The
  /// caller owns it, also while a container shows it.
  template <typename Class>
  std::unique_ptr<Class> make(const std::string& root) const {
    Class* widget = nullptr;
    new_xml(root)->get_widget_derived(root, widget);
    if (!widget) throw std::runtime_error("pelo_gtk.glade has no " + root);
    return std::unique_ptr<Class>(widget);
  }

 private:
  std::string path_;
};

/// A widget inside of what is being built; it belongs to that. Throws when there is none of that
/// name and class.
template <typename Widget>
Widget& find_widget(const Description& description, const std::string& name) {
  Widget* widget = nullptr;
  description->get_widget(name, widget);
  if (!widget) throw std::runtime_error("pelo_gtk.glade has no " + name);
  return *widget;
}

}  // namespace PeloGtk

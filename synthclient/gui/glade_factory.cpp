/*
 * Settles at construction which pelo_gtk.glade to use, and reads it anew for each new_xml. The
 * current directory comes first, so a copy there wins over the shared one.
 */
#include "synthclient/gui/glade_factory.hh"

#include <unistd.h>

#include <cstdlib>
#include <iostream>

#include "basics/own_files.h"

namespace PeloGtk {

GladeFactory::GladeFactory() {
  const std::string shared = OwnFile("share/pelo-gtk");
  for (const std::string& folder : {std::string("."), shared}) {
    path_ = folder + "/pelo_gtk.glade";
    if (access(path_.c_str(), R_OK) == 0) return;
  }
  std::cerr << "Unable to find pelo_gtk.glade in current directory or " << shared << "."
            << std::endl;
  exit(1);
}

Description GladeFactory::new_xml(const std::string& root) const {
  try {
    return Gnome::Glade::Xml::create(path_, root);
  } catch (const Gnome::Glade::XmlError& error) {
    std::cerr << error.what() << std::endl;
    // Passed on, so that no caller goes on with a null description.
    throw;
  }
}

}  // namespace PeloGtk

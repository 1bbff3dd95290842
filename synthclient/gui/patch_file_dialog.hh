#pragma once

#include <gtkmm/entry.h>
#include <gtkmm/filechooserdialog.h>
#include <gtkmm/radiobutton.h>
#include <gtkmm/spinbutton.h>

#include <memory>
#include <string>

#include "synthclient/gui/glade_factory.hh"

namespace PeloGtk {

/// What LoadPatchWindow and LoadSubpatchWindow have in common: the choice of a patch file, and
/// whether its name and polyphony count or the user's own.
class PatchFileDialog : public Gtk::FileChooserDialog {
 protected:
  /// `prefix`: what the names of its widgets begin with.
  PatchFileDialog(GtkFileChooserDialog* cobject, const Description& description,
                  const std::string& prefix);

  /// The user has chosen. The name is empty and the polyphony 0 where the file's own count.
  virtual void load(const std::string& name, uint32_t polyphony) = 0;

 private:
  void on_response(int response) override;

  Gtk::RadioButton &name_from_file_, &name_from_user_;
  Gtk::Entry& name_;
  Gtk::RadioButton &poly_from_file_, &poly_from_user_;
  Gtk::SpinButton& polyphony_;
  sigc::slot<void> back_to_file_;  ///< does nothing once GTK has removed what had the focus there
};

}  // namespace PeloGtk

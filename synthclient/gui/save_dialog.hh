#pragma once

#include <gtkmm/filechooserdialog.h>
#include <gtkmm/messagedialog.h>

#include <functional>
#include <memory>
#include <string>

namespace PeloGtk {

/// Asks for the name of a file to save to, adds the extension if it lacks, and asks again before a
/// file is overwritten. It is modal, but `show` returns at once. Its owner may delete it at any
/// time, with the question that it may have open, and may add widgets to its box.
class SaveDialog : public Gtk::FileChooserDialog {
 public:
  /// `save` is called with the name when the user has agreed to everything; the dialog is hidden
  /// then, and can be shown again.
  SaveDialog(Gtk::Window& parent, const std::string& title, const std::string& extension,
             std::function<void(const std::string& filename)> save);

  /// Why an existing file can't be replaced now; empty: it can, and the user is asked.
  std::function<std::string(const std::string& filename)> objection = [](auto&) { return ""; };

 private:
  void on_response(int response) override;
  void save();

  const std::string extension_;
  const std::function<void(const std::string& filename)> save_;
  std::string filename_;
  std::unique_ptr<Gtk::MessageDialog> question_;
};

}  // namespace PeloGtk

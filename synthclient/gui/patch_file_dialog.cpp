#include "synthclient/gui/patch_file_dialog.hh"

#include <gtkmm/filefilter.h>

#include "synthclient/gui/app.hh"
#include "synthclient/gui/path_bar.hh"

namespace PeloGtk {

PatchFileDialog::PatchFileDialog(GtkFileChooserDialog* cobject, const Description& description,
                                 const std::string& prefix)
    : Gtk::FileChooserDialog(cobject),
      name_from_file_(find_widget<Gtk::RadioButton>(description, prefix + "name_from_file_radio")),
      name_from_user_(find_widget<Gtk::RadioButton>(description, prefix + "name_from_user_radio")),
      name_(find_widget<Gtk::Entry>(description, prefix + "name_entry")),
      poly_from_file_(find_widget<Gtk::RadioButton>(description, prefix + "poly_from_file_radio")),
      poly_from_user_(find_widget<Gtk::RadioButton>(description, prefix + "poly_from_user_radio")),
      polyphony_(find_widget<Gtk::SpinButton>(description, prefix + "poly_spinbutton")) {
  name_from_user_.signal_toggled().connect(
      [this] { name_.set_sensitive(name_from_user_.get_active()); });
  poly_from_user_.signal_toggled().connect(
      [this] { polyphony_.set_sensitive(poly_from_user_.get_active()); });

  guard_path_bar(*this);

  // GTK opens what was typed only while its entry has the focus, or had it just before the button.
  // From there the user may have gone on to our widgets: the button goes back first.
  signal_set_focus().connect([this](Gtk::Widget* next) {
    const bool is_ours = next && next->is_ancestor(*name_.get_parent());
    if (!next || is_ours || dynamic_cast<Gtk::Button*>(next)) return;
    back_to_file_ = sigc::mem_fun(*next, &Gtk::Widget::grab_focus);
  });
  auto& ok = find_widget<Gtk::Button>(description, prefix + "ok_button");
  ok.signal_pressed().connect([this] { back_to_file_(); });   // by the pointer
  ok.signal_activate().connect([this] { back_to_file_(); });  // by a key

  // GTK writes the first file's name into its entry when it has read the folder. What is typed then
  // replaces that, and doesn't get in front of it.
  signal_selection_changed().connect([this] {
    auto* entry = dynamic_cast<Gtk::Entry*>(get_focus());
    const bool by_user = gtk_get_current_event_time() != GDK_CURRENT_TIME;
    if (entry && entry->get_position() == 0 && !by_user) entry->select_region(0, -1);
  });

  set_current_folder(Glib::get_current_dir());  // not the list of recently used files
  Gtk::FileFilter filter;
  filter.set_name("Pelo patch files (*.pelo)");
  filter.add_pattern("*.pelo");
  add_filter(filter);
}

void PatchFileDialog::on_response(int response) {
  if (response == Gtk::RESPONSE_OK) {
    if (name_from_user_.get_active() && name_.get_text().find('/') != Glib::ustring::npos) {
      return program.app->error_message("Name may not contain '/'");
    }
    polyphony_.update();  // what is typed there may not have been taken yet
    load(name_from_user_.get_active() ? name_.get_text() : "",
         poly_from_user_.get_active() ? polyphony_.get_value_as_int() : 0);
  }
  hide();
  name_from_file_.set_active();  // the next patch has a name of its own
  poly_from_file_.set_active();
}

}  // namespace PeloGtk

/*
 * Finds and starts the separate GUI program of a DSSI plug-in, and falls back on the control
 * window if none can be started. The double click and the menu entry both end in launch_gui, which
 * walks the folders of DSSI_PATH, sifts their files with is_gui and hands those that fit to start
 * until one runs. The child gets all it needs to know as arguments, and nothing here waits for it
 * to finish.
 */
#include "synthclient/gui/dssi_module.hh"

#include <glibmm/main.h>
#include <spawn.h>
#include <strings.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <iostream>

#include "synthclient/gui/controller.hh"

namespace PeloGtk {

namespace {

/// Plug-ins' programs are called "LABEL_..." or "LIBRARY_...".
bool is_gui(const std::filesystem::path& file, const std::string& beginning) {
  const std::string name = file.filename();
  if (name.starts_with(".") || name.find('_') == name.npos || !name.starts_with(beginning))
    return false;
  struct stat status;
  if (stat(file.c_str(), &status) != 0) {
    std::cerr << "stat failed: " << std::strerror(errno) << std::endl;
    return false;
  }
  // One execute bit of the three is enough, so the program may still fail to start for this user;
  // launch_gui then goes on searching.
  return S_ISREG(status.st_mode) && (status.st_mode & (S_IXUSR | S_IXGRP | S_IXOTH));
}

bool start(const std::vector<std::string>& command) {
  std::vector<char*> arguments;
  for (const std::string& argument : command) {
    // The pointers borrow from `command`, which outlives the spawn call, so nothing is copied.
    arguments.push_back(const_cast<char*>(argument.c_str()));
  }
  arguments.push_back(nullptr);
  pid_t program;
  const int error =
      posix_spawn(&program, arguments[0], nullptr, nullptr, arguments.data(), environ);
  if (error) {
    std::cerr << "exec failed: " << std::strerror(error) << std::endl;
    return false;
  }
  Glib::signal_child_watch().connect([](GPid, int) {}, program);  // else it stays as a zombie
  return true;
}

}  // namespace

void DSSIModule::on_double_click() {
  if (!launch_gui()) show_control_window();
}

bool DSSIModule::launch_gui() {
  const std::string& library = node()->plugin->library_name;
  const std::string& label = node()->plugin->plugin_label;
  std::string base = library;
  // "synth.so" and "synth.SO" both become "synth"; a bare ".so" stays as it is.
  if (base.size() > 3 && strcasecmp(base.c_str() + base.size() - 3, ".so") == 0) {
    base.resize(base.size() - 3);
  }
  const char* dssi_path = std::getenv("DSSI_PATH");
  if (!dssi_path) {
    dssi_path = "/usr/lib/dssi:/usr/local/lib/dssi";
    std::cerr << "DSSI_PATH is empty.  Assuming " << dssi_path << "." << std::endl;
  }

  for (std::string_view rest = dssi_path; !rest.empty();) {
    const std::string_view entry = rest.substr(0, rest.find(':'));
    // The last entry has no colon after it, so the step is capped: "/a:/b" loses 3 characters,
    // then 2. Going past the end would be undefined.
    rest.remove_prefix(std::min(rest.size(), entry.size() + 1));
    const std::string folder = base.starts_with("/") ? base : std::string(entry) + "/" + base;
    // The label comes first, so a program for this very plug-in wins over one for its whole
    // library.
    for (const std::string& beginning : {label, base}) {
      if (beginning.empty()) continue;  // anybody's program
      std::error_code ignored;
      // With an error code, a folder that can't be opened gives an empty range instead of an
      // exception, and the search moves on.
      for (const auto& file : std::filesystem::directory_iterator(folder, ignored)) {
        if (is_gui(file, beginning) &&
            start({file.path(), program.controller->engine_url() + "/dssi" + node()->path(),
                   library, label, last_path_component(node()->path())})) {
          return true;
        }
      }
    }
  }
  std::cerr << "Unable to launch DSSI GUI for " << node()->path() << std::endl;
  return false;
}

void DSSIModule::fill_menu(Gtk::Menu& menu) {
  menu.items().push_back(Gtk::Menu_Helpers::MenuElem("Show Plugin GUI", [this] { launch_gui(); }));
  PeloModule::fill_menu(menu);
  // The GUI entry went in first, so in a menu that came empty the base class's first entry has
  // index 1. Another entry ahead of it would shift this.
  menu.items()[1].set_sensitive();  // "Controls..."
}

}  // namespace PeloGtk

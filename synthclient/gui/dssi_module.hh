#pragma once

#include "synthclient/gui/pelo_module.hh"

namespace PeloGtk {

/// A node whose DSSI plug-in may bring a window of its own: a program that talks to the engine.
class DSSIModule : public PeloModule {
 public:
  using PeloModule::PeloModule;

  /// The plug-in's own window, or else its controls.
  void on_double_click() override;
  /// Starts the plug-in's program, another one with each call. False when there is none.
  bool launch_gui();

 protected:
  void fill_menu(Gtk::Menu& menu) override;
};

}  // namespace PeloGtk

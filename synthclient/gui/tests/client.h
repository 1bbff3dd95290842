#pragma once

#include <algorithm>
#include <filesystem>
#include <memory>
#include <string>

#include "support/scratch_folder.h"
#include "support/wait_for.h"
#include "synthclient/gui/app.hh"
#include "synthclient/gui/canvas/tests/pointer.h"
#include "synthclient/gui/controller.hh"
#include "synthclient/gui/glade_factory.hh"
#include "synthclient/gui/patch_controller.hh"
#include "synthclient/gui/state_manager.hh"
#include "synthclient/testing/fake_engine.h"

/// pelo_gtk and an engine, in this process.
class Client {
 public:
  Client() {
    PeloGtk::program = {&glade_, &controller_, &settings_};
    app_ = std::make_unique<PeloGtk::PeloGtkApp>();
    PeloGtk::program.app = app_.get();
    controller_.attach(engine.url(), 0);
    Await([&] {  // until it has made the last request of its own
      return std::ranges::any_of(engine.requests(), [](const FakeEngine::Request& request) {
        return request.text.starts_with("/pelo/request/all_objects");
      });
    });
  }
  ~Client() { app_.reset(); }

  /// Lets the windows work until that holds. False when it doesn't within a time that only a fault
  /// takes.
  template <typename Condition>
  bool Await(Condition condition) {
    return house::WaitFor([&] {
      pointer::Settle();
      return condition();
    });
  }

  /// Where GTK and the settings write, where file dialogs begin, and where all other scratch
  /// folders are. GTK remembers its name until the process ends.
  ///
  /// A file dialog lists each folder that a typed path leads through, and sorts it anew when it
  /// changes. /tmp is large, and changes all the time while others test or build: under the
  /// sanitizers GTK never came to an end with it.
  static const house::ScratchFolder& home() {
    static const house::ScratchFolder folder;
    return folder;
  }

  FakeEngine engine;

 private:
  struct Home {
    Home() {
      for (const char* name : {"HOME", "TMPDIR"}) setenv(name, home().path().c_str(), true);
      std::filesystem::current_path(home().path());
    }
  };

  Home home_;
  pointer::Toolkit toolkit_;
  PeloGtk::GladeFactory glade_;
  PeloGtk::Controller controller_;
  PeloGtk::StateManager settings_;
  std::unique_ptr<PeloGtk::PeloGtkApp> app_;
};

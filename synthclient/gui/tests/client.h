#pragma once

#include <algorithm>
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

  FakeEngine engine;

 private:
  /// GTK and the settings write there. GTK remembers its name until the process ends.
  struct Home {
    Home() {
      static const house::ScratchFolder folder;
      setenv("HOME", folder.path().c_str(), true);
    }
  };

  Home home_;
  pointer::Toolkit toolkit_;
  PeloGtk::GladeFactory glade_;
  PeloGtk::Controller controller_;
  PeloGtk::StateManager settings_;
  std::unique_ptr<PeloGtk::PeloGtkApp> app_;
};

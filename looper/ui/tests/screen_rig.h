// A looper with a screen, without an audio server.
#pragma once

#include <SDL/SDL.h>

#include <algorithm>
#include <memory>
#include <string>
#include <utility>
#include <vector>

#include "looper/core/gyrel_files.h"
#include "looper/core/tests/looper_rig.h"
#include "looper/ui/gyrel_bindings.h"
#include "looper/ui/gyrel_screen.h"

class ScreenRig {
 public:
  // The optionals let the loop manager and the library start here, after the number of triggers is
  // set; as plain members they would be built before this body.
  ScreenRig() {
    rig.cfg.num_triggers = 16;
    app.loopmgr = &loopmgr.emplace(app);
    app.library = &library.emplace(app);
    for (const char* const name : {"main", "help", "small"}) {
      auto font = std::make_unique<GyrFont>();
      font->name = name;
      font->filename = "DejaVuSans.ttf";
      font->size = 12;
      screen.fonts.push_back(std::move(font));
    }
  }

  /// Returns when everything that it leads to has happened.
  template <typename Command>
  void Send(const Command& command) {
    // It goes out without a producer, so listeners can tell it from what the matrix sends.
    auto ev = NewEvent<Command>(true);
    ev->CopyFrom(command);
    app.emg->BroadcastEventNow(std::move(ev), nullptr);
    app.emg->Drain();
  }

  // Fills the slot with 20000 constant samples and returns the loop's serial, by which a test can
  // refer to it after a move.
  uint64_t AddLoop(int slot) {
    auto blocks = std::make_unique<BlockChain>(*app.pre_audioblock, false, 500);
    const std::vector<float> sound(20000, 0.5f);
    blocks->AppendWithWait(sound.data(), nullptr, sound.size());
    auto loop = std::make_unique<Loop>(app, std::move(blocks), 1.0f);
    // Read before the move, which leaves `loop` null.
    const uint64_t serial = loop->serial;
    loopmgr->PlaceLoop(std::move(loop), 0, slot, {slot, slot});
    rig.Run();
    return serial;
  }

  // Declared first and so destroyed last, as the members below are bound to parts of it.
  LooperRig rig{256};
  Gyrel& app = rig.app;
  InputMatrix im{app, rig.cfg};
  GyrScreen screen;
  std::optional<LoopManager> loopmgr;
  std::optional<LoopLibrary> library;
};

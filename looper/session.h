// One run of the looper: it owns all parts and brings them up and down in order.
#pragma once

#include <optional>
#include <string>

#include "looper/core/gyrel_app.h"
#include "looper/core/gyrel_audiobuffers.h"
#include "looper/core/gyrel_audioio.h"
#include "looper/core/gyrel_block.h"
#include "looper/core/gyrel_blockmanager.h"
#include "looper/core/gyrel_files.h"
#include "looper/core/gyrel_loops.h"
#include "looper/core/gyrel_midiio.h"
#include "looper/core/gyrel_processor.h"
#include "looper/ui/gyrel_configfile.h"
#include "looper/ui/gyrel_sdlio.h"
#include "looper/ui/gyrel_videoio.h"

class Session {
 public:
  Session() = default;
  /// Also after a set-up that has failed.
  ~Session();
  Session(const Session&) = delete;
  Session& operator=(const Session&) = delete;

  /// Answers 0 when everything runs; else it has said why not.
  int setup();
  /// Plays until the musician leaves or the audio server does, then saves what was to be saved.
  /// Answers what went wrong; empty when all is well.
  std::string go();

 private:
  void CreateProcessors();
  void CreateLoops();
  /// Those of the configuration that show the program's own values. It can only use names that it
  /// knows, so they are declared before it is read, and linked when the values are there.
  void SystemVariables(bool link);
  void StopMusic();
  /// Ends all playing and recording, and saves what was to be saved: see LoopLibrary::FinishSaving.
  std::string KeepLoops();
  /// Where Xlib would end the program at once.
  static int LoseDisplay(void* display);

  static inline Session* playing_ = nullptr;

  // Each needs only those before it.
  Gyrel app_;
  std::optional<MemoryManager> mmg_;
  std::optional<EventManager> emg_;
  std::optional<ConfigFile> config_;
  std::optional<Pool<AudioBlock>> blocks_;
  std::optional<BlockManager> bmg_;
  std::optional<AudioQueue> queue_;
  std::optional<AudioBuffers> abufs_;
  std::optional<InputSettings> iset_;
  std::optional<AudioIO> audio_;
  std::optional<RootProcessor> rp_;
  std::optional<LoopManager> loopmgr_;
  std::optional<LoopLibrary> library_;
  std::optional<MidiIO> midi_;
  std::optional<SDLIO> sdlio_;
  std::optional<VideoIO> vid_;
};

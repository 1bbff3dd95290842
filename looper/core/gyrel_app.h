// Where the looper's parts find one another, which thread does what, and which lock comes first.
//
// Threads. Each piece of state has one thread that writes it; the others ask for changes.
//
//   audio         owns the processor tree and everything in it: positions, volumes, pulses, meters.
//                 Changes reach it through AudioQueue and are made between two periods. It never
//                 allocates, locks, waits or prints. At the end the main thread takes its place,
//                 so that recordings can finish.
//   clean-up      destroys what the audio thread has used (AudioQueue::Dispose).
//   block manager loads, saves and hashes, in small steps.
//   dispatch      delivers queued events; slow commands run here.
//   main          set-up, then keyboard and mouse; fast commands that come from them run here.
//   MIDI          the same for MIDI input.
//   display, memory manager, stream encoder: each only its own work.
//
// Locks, in the order in which one thread may take them. None of them is taken in the audio thread.
//
//   1. InputMatrix's hook lock       while a text is typed: the renaming that it ends in
//   2. SDLIO's window lock           a look for input, or a change of the video mode
//   3. BlockManager's lock           one step of a job
//   4. Browser's lock, one each      its items and cursor
//   5. LoopManager's lock            slots, loops, pulses, selections, queues of loads and saves
//   6. those inside AudioQueue, EventManager and MemoryManager
//
// With one of 2 to 5 held, a thread sends events by BroadcastEvent alone and doesn't call
// UnlistenEvent. Files are read and written with at most 1 and 3 held.
#pragma once

#include <atomic>
#include <cstdint>

#include "basics/relaxed.h"
#include "looper/core/gyrel_types.h"
#include "looper/events/gyrel_eventmanager.h"

template <typename T>
class Pool;

class AudioBlock;
class AudioBuffers;
class AudioIO;
class AudioMemory;
class AudioQueue;
class BlockManager;
class BrowserList;
class FileStreamer;
class FluidSynthProcessor;
struct GyrConfig;
class InputSettings;
class LoopLibrary;
class LoopManager;
class MemoryManager;
class MidiIO;
class PatchList;
class RootProcessor;

/// The audio server's transport in this period. Only for the audio thread.
struct Transport {
  bool rolling = false;
  bool master = false;     ///< we set the tempo
  bool has_tempo = false;  ///< the fields below hold; the tempo is above 0
  int bar = 0, beat = 0;   ///< from 1
  double in_beat = 0;      ///< how much of the beat has passed, rounded down to a tick, in beats
  double tick = 1;         ///< in beats
  double beats_per_bar = 0, beats_per_minute = 0;
};

/// Set-up makes the parts, owns them and fills this in; others borrow. A thread finds what was set
/// before it started; the display, which starts early, waits for `running`. A test sets only what
/// its subject needs.
struct Gyrel : EventProducer {
  MemoryManager* mmg = nullptr;
  const GyrConfig* cfg = nullptr;
  EventManager* emg = nullptr;
  Pool<AudioBlock>* pre_audioblock = nullptr;
  AudioQueue* queue = nullptr;
  BlockManager* bmg = nullptr;

  AudioBuffers* abufs = nullptr;
  InputSettings* iset = nullptr;
  AudioIO* audio = nullptr;
  RootProcessor* rp = nullptr;

  // Children of the root.
  FluidSynthProcessor* fluidp = nullptr;
  AudioMemory* amrec = nullptr;
  FileStreamer* fs = nullptr;

  LoopManager* loopmgr = nullptr;
  LoopLibrary* library = nullptr;
  MidiIO* midi = nullptr;
  /// The input matrix, as the sender of what bindings send.
  EventProducer* im = nullptr;

  // Null when the configuration has no such browser.
  BrowserList* loop_browser = nullptr;
  BrowserList* scene_browser = nullptr;
  PatchList* patch_browser = nullptr;

  nframes_t srate = 44100;       ///< frames a second
  nframes_t fragmentsize = 256;  ///< the audio server's period, the same for the whole run
  float GetTimeScale() const { return static_cast<float>(fragmentsize) / srate; }  ///< seconds

  Transport transport;
  Relaxed<char> sync_type = 0;        ///< 0: a pulse is sync_speed bars, else so many beats
  Relaxed<int32_t> sync_speed = 1;    ///< 1 to 1000
  Relaxed<int32_t> midisyncxmit = 0;  ///< send MIDI clock

  std::atomic<bool> running = false;
};

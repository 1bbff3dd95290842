// MIDI input and output.
#pragma once

#include <alsa/asoundlib.h>
#include <jack/ringbuffer.h>

#include <array>
#include <atomic>
#include <cstdint>
#include <memory>
#include <optional>
#include <vector>

#include "basics/held_notes.h"
#include "basics/relaxed.h"
#include "looper/core/gyrel_app.h"
#include "looper/core/gyrel_browser.h"
#include "looper/events/gyrel_thread.h"

/// Tells what is played as events. What no binding takes comes back from the input matrix and goes
/// on to the synthesizer that the patch browser shows. A key or pedal comes up where it went down,
/// whatever has changed since.
class MidiIO : public EventProducer, public EventListener {
 public:
  explicit MidiIO(Gyrel& app);
  ~MidiIO() override;

  /// Opens the ports, starts the MIDI thread and takes the patch browser's port and patch. Answers
  /// 0 for success.
  int activate();
  /// Ends every note, too.
  void close();

  void ReceiveEvent(Event& ev, EventProducer* from) override;

  /// Where played notes go: the port of the patch's bank, and the patch or null. Any thread but the
  /// audio thread, with no lock held.
  void SetMIDIEcho(int def_port, const PatchItem* patch);
  /// The user chose a patch: selects it in the built-in synthesizer or on the bank's port.
  void SelectPatch(const PatchBank& bank, const PatchItem& patch);

  // For all threads to read.
  Relaxed<int32_t> curbender = 0;
  Relaxed<int32_t> bendertune = 0;

 private:
  /// Where input goes that nobody takes.
  struct Route {
    const PatchItem* patch = nullptr;
    int port = 0;      ///< 0: the built-in synthesizer, 1: the first output
    int channel = -1;  ///< -1: its own
    int transpose = 0;

    bool operator==(const Route&) const = default;
  };
  /// A key or pedal of the player's.
  struct Key {
    /// As it was when this went down last. A pedal that is up has none.
    std::optional<Route> route;
    bool sounds = false;  ///< down at the route's end
  };
  /// For each channel 128 notes, then 128 controllers, of which only pedals are used.
  template <typename T>
  using Keys = std::array<std::array<T, 256>, 16>;

  struct Output {
    int port = -1;  ///< the sequencer's number
    Keys<Relaxed<bool>> down;
  };

  bool open_midi(int num_out);

  // The MIDI thread's.

  void run_midi_thread();
  void ReceiveInput();
  void ReceiveMessage(const snd_seq_event_t& message);
  void ReceiveNoteEvent(HeldNotes::Sender from, int channel, int notenum, int vel, bool down);
  void ReceiveControlChangeEvent(HeldNotes::Sender from, int channel, int ctrl, int value);
  void ReceiveProgramChangeEvent(int channel, int value);
  void ReceivePitchBendEvent(HeldNotes::Sender from, int channel, int value);
  void Broadcast(const Event& ev);
  void ReleaseKeys(const std::vector<HeldNotes::Note>& keys);
  void EchoEvent(const Event& ev);

  Keys<Key> keys_;
  HeldNotes held_;

  // Any thread.

  Route GetRoute() const;
  bool SetEchoPort(int port);
  bool PlaysSynth() const;
  void EnableSynth(bool enable);
  void SetMIDISyncTransmit(int midisync);
  void OutputSync(const Event& ev);
  void EchoEventToPortChannel(const Event& ev, int port, int channel, int transpose);
  void SendBankProgramChangeToPortChannel(int bank, int program, int port, int channel);
  /// Nothing happens when there is no such port.
  void OutputMessage(int port, snd_seq_event_t message);
  void OutputPosted();
  void EndNotes();

  Gyrel& app_;
  Relaxed<const PatchItem*> curpatch_ = nullptr;
  Relaxed<int32_t> echoport_ = 1, echochan_ = -1;
  Relaxed<bool> clockruns_ = false;  ///< started, and not stopped yet

  snd_seq_t* seq_ = nullptr;
  int in_port_ = -1;
  std::vector<Output> outputs_;  ///< by echo port; the first one stands for the synthesizer

  Thread thread_;
  std::atomic<bool> midithreadgo_ = false;
  int wakeup_;  ///< an eventfd
  /// What the audio thread sends goes out in the MIDI thread.
  const std::unique_ptr<jack_ringbuffer_t, decltype(&jack_ringbuffer_free)> posted_;
};

#pragma once

#include <map>
#include <set>
#include <utility>
#include <vector>

/// Who holds which notes, pedals and pitch wheels of a MIDI input. When a keyboard is pulled out,
/// what it held ends, and nobody else's.
class HeldNotes {
 public:
  using Sender = std::pair<int, int>;  ///< a client of the sequencer, and its port
  using Note = std::pair<int, int>;    ///< a channel, and a key, pedal or wheel

  static constexpr int kPedals = 128;  ///< behind the keys, each pedal by its controller's number
  static constexpr int kWheel = 256;   ///< the pitch wheel, held while it isn't in the middle
  /// Notes sound on while such a controller is above 0.
  static bool IsPedal(unsigned controller) {
    constexpr unsigned kSustain = 64, kSostenuto = 66, kHold2 = 69;
    return controller == kSustain || controller == kSostenuto || controller == kHold2;
  }

  void Begin(Sender sender, Note note) { holders_[note].insert(sender); }
  /// A note that anybody ends is over for all who hold it.
  void End(Note note) { holders_.erase(note); }
  /// A pedal or wheel has moved. The pitch is where the last sender has left it, so nobody else
  /// holds it: some wheels never rest quite in the middle.
  void Move(Sender sender, Note control, int value) {
    if (value == 0 || control.second == kWheel) End(control);
    if (value != 0) Begin(sender, control);
  }

  /// The sender has left. Answers the notes that end, since nobody else holds them.
  std::vector<Note> Leave(Sender sender) {
    std::vector<Note> ended;
    for (auto& [note, senders] : holders_) {
      if (senders.erase(sender) > 0 && senders.empty()) ended.push_back(note);
    }
    for (const Note& note : ended) holders_.erase(note);
    return ended;
  }

  /// Input was lost, and with it perhaps the end of a note. Answers all notes: they end.
  std::vector<Note> EndAll() {
    std::vector<Note> ended;
    for (const auto& [note, senders] : std::exchange(holders_, {})) ended.push_back(note);
    return ended;
  }

 private:
  std::map<Note, std::set<Sender>> holders_;
};

// What the core shows in the on-screen browsers. `ui` implements them.
#pragma once

#include <cstdint>
#include <ctime>
#include <string>
#include <vector>

/// The numbers are those of the configuration's variables BROWSE_loop and so on.
enum BrowserItemType {
  B_Undefined,
  B_Loop_Tray,
  B_Scene_Tray,
  B_Loop,
  B_Scene,
  B_Patch,
  B_Division,
  B_Last
};

/// A loop or scene in the library.
struct BrowserFile {
  std::string filename;  ///< the whole path without the extension
  time_t time = 0;
  std::string name;           ///< as shown
  bool default_name = false;  ///< made up, since the user gave none
};

/// The functions of these classes lock the browser themselves and may be called in any thread but
/// the audio thread, with none of the locks held that come after the browser's.

/// Loops or scenes, the newest first.
class BrowserList {
 public:
  virtual ~BrowserList() = default;

  /// Replaces all, and goes to the first one.
  virtual void SetFiles(std::vector<BrowserFile> files) = 0;
  /// One that is there already shows its new date and keeps its place: who saves each song that was
  /// played finds the next one beside it.
  virtual void AddFile(BrowserFile file) = 0;
  /// Nothing happens when there is no such file.
  virtual void ItemRenamedOnDisk(const std::string& old_filename, BrowserFile file) = 0;
};

/// A key range of a combi patch.
struct CombiZone {
  int kr_lo = 0, kr_hi = 0;  ///< notes, both included
  bool port_r = false;       ///< has a port of its own
  int port = 0;              ///< else the bank's
  int bank = -1, prog = -1;  ///< -1: none to select
  int channel = 0;
};

struct PatchItem {
  std::string name;
  int id = 0;  ///< the place in its bank, or the SoundFont's number
  int bank = 0, prog = 0, channel = 0;
  std::vector<CombiZone> zones;  ///< a combi patch has some
  bool division = false;         ///< the last one of its group
};

/// Patches that one port plays: 0 is the built-in synthesizer, 1 the first MIDI output.
struct PatchBank {
  int port = 0;
  bool suppresschg = false;  ///< select no programs
  std::vector<PatchItem> items;
};

/// A patch stays where it is until the program ends: others keep pointers to it.
class PatchList {
 public:
  virtual ~PatchList() = default;

  /// Adds a bank before the others and shows it.
  virtual void PB_AddBegin(PatchBank bank) = 0;
  /// Tells MidiIO the port and patch that are shown.
  virtual void SetMIDIEcho() = 0;
};

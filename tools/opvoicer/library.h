#pragma once

#include <string>
#include <vector>

#include "tools/opvoicer/console.h"
#include "tools/opvoicer/voice.h"

/// The voices in memory, the one that is being edited, and their files: packed voices, one after
/// another and nothing else.
class Library {
 public:
  /// Throws std::bad_alloc.
  Library(Console& console, int voices)
      : VoiceData(voices, InitVoice), console_(console), on_disk_(VoiceData), files_(voices) {}

  std::vector<PackedVoice> VoiceData;
  int Voice_Cursor = 0;
  UnpackedVoice SingleData = InitVoiceUnpacked;  ///< the editor's
  /// The last file name that was entered, if it was one for saving.
  std::string FNameBuff;

  int Voices() const { return static_cast<int>(VoiceData.size()); }

  /// The voice under the cursor becomes the editor's, and back. One that wasn't changed keeps all
  /// its bits, also those that the editor doesn't know.
  void UnpackCursor() { SingleData = Unpack(VoiceData[Voice_Cursor]); }
  void PackCursor() {
    if (SingleData != Unpack(VoiceData[Voice_Cursor])) VoiceData[Voice_Cursor] = Pack(SingleData);
  }

  /// Reads a file into the slots from the cursor on, and answers how many it covers. On failure it
  /// tells the user why, changes nothing and answers -1.
  int Load(const std::string& path);
  /// Writes these slots to the file `FNameBuff`. On failure it tells the user why and answers
  /// false.
  bool Save(int first, int last);

  /// There are voices that are in no file.
  bool IsUnsaved() const { return VoiceData != on_disk_; }
  /// For the program's end: writes the library into a new file, in the home folder if that is
  /// possible. Answers its path, or nothing when none could be written.
  std::string Rescue() const;

 private:
  Console& console_;
  std::vector<PackedVoice> on_disk_;  ///< what the slots held when they were loaded or saved
  std::vector<std::string> files_;    ///< where that is
};

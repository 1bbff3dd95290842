#pragma once

#include "tools/opvoicer/library.h"
#include "tools/opvoicer/midi.h"
#include "tools/opvoicer/screen.h"

/// The library as a grid of names, in which voices and blocks of them are copied, moved, sorted,
/// loaded, saved and sent.
class Librarian : public Screen {
 public:
  Librarian(Console& console, MidiPort& midi, Library& library)
      : console_(console), midi_(midi), library_(library) {}

  void Enter() override;
  void Leave() override { CancelBlock(); }
  void Draw() override;
  Mode Press(int key) override;

  void ShowTitle();

 private:
  static constexpr int LibRows = 16, LibCols = 5, LibNames = LibRows * LibCols;
  enum class Action { NOTHING, COPY, MOVE };

  void DrawVoice(int voice);
  bool MoveCursor(int key);
  void PutPacked();
  void PutBank();

  void StartBlock();
  void CancelBlock();
  /// Takes the cursor's voice when there is no block.
  void FixBlock();
  void AskDestination(Action action);
  void PerformAction();
  void Copy();
  void Move();
  void Delete();
  void Erase();
  template <class Less>
  void Sort(Less less);

  /// Nothing when the user cancels it.
  std::optional<std::string> AskFileName(const char* title);
  void Load();
  /// Under a new name; everything stays as it is when the user gives none.
  void SaveAs();
  void Save();
  void Help();

  Console& console_;
  MidiPort& midi_;
  Library& library_;

  int Voice_TOS = 0;      ///< the first voice that is shown
  bool blocking = false;  ///< a block is being marked
  bool blocked = false;   ///< a block waits for its action
  int Voice_BMark = 0;    ///< where marking began
  int Voice_BStart = 0, Voice_BEnd = 0;
  Action LibBlockAction = Action::NOTHING;
};

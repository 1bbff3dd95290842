#pragma once

#include "tools/opvoicer/editor_fields.h"
#include "tools/opvoicer/library.h"
#include "tools/opvoicer/midi.h"
#include "tools/opvoicer/screen.h"

/// Every parameter of the voice under the library's cursor. The synthesizer hears each change at
/// once; the library has it when the user leaves the voice.
class Editor : public Screen {
 public:
  Editor(Console& console, MidiPort& midi, Library& library)
      : console_(console), midi_(midi), library_(library) {}

  void Enter() override;
  void Leave() override;
  void Draw() override;
  Mode Press(int key) override;

 private:
  const Field& field() const { return veParm[field_]; }
  uint8_t& value() { return library_.SingleData[field().offset]; }

  void DrawField(const Field& field);
  void DrawFrequency(int row, const uint8_t* block);
  void DrawAlgorithm();
  void DrawOperator(int number);

  void Send();
  void Set(int value);
  void Step(int direction);
  void Digit(int digit);
  void Reset();
  void PutIntoName(char character);
  void GoToVoice(int distance);
  void _ve_SetOps();
  void Help();

  Console& console_;
  MidiPort& midi_;
  Library& library_;
  int field_ = 0;
  int ve_OpSelect = ALL_OPERATORS;  ///< bit 5 stands for operator 1, bit 0 for operator 6
  static constexpr int ALL_OPERATORS = 63;
};

// A voice has two forms: packed in the library and in files, unpacked in the editor and in what the
// synthesizer is told about single parameters.
#pragma once

#include <array>
#include <cstdint>

using PackedVoice = std::array<uint8_t, 128>;
using UnpackedVoice = std::array<uint8_t, 155>;

constexpr int OPERATORS = 6, NAME_LENGTH = 10;

// Where a field of the unpacked voice stands; this is also its parameter's number.

/// In an operator's block of 21 bytes. Fields of four bytes are named by their first.
enum OperatorField {
  RATES = 0,
  LEVELS = 4,
  BREAK_POINT = 8,
  LEFT_DEPTH,
  RIGHT_DEPTH,
  LEFT_CURVE,
  RIGHT_CURVE,
  RATE_SCALING,
  AMPLITUDE_SENSITIVITY,
  VELOCITY_SENSITIVITY,
  OUTPUT_LEVEL,
  OSCILLATOR_MODE,
  FREQUENCY_COARSE,
  FREQUENCY_FINE,
  DETUNE,
  OPERATOR_SIZE,
};

/// Behind the operators.
enum VoiceField {
  PITCH_RATES = OPERATORS * OPERATOR_SIZE,
  PITCH_LEVELS = PITCH_RATES + 4,
  ALGORITHM = PITCH_LEVELS + 4,
  FEEDBACK,
  OSCILLATOR_SYNC,
  LFO_SPEED,
  LFO_DELAY,
  LFO_PITCH_DEPTH,
  LFO_AMPLITUDE_DEPTH,
  LFO_SYNC,
  LFO_WAVE,
  PITCH_SENSITIVITY,
  TRANSPOSE,
  NAME,
};
static_assert(NAME + NAME_LENGTH == std::tuple_size_v<UnpackedVoice>);

/// The block of operator 1 to 6. The last operator comes first.
constexpr int OperatorBlock(int number) { return (OPERATORS - number) * OPERATOR_SIZE; }

// In the packed voice.
constexpr int PACKED_ALGORITHM = 110, PACKED_NAME = 118;

/// A value that is wider than its bits loses the upper ones.
PackedVoice Pack(const UnpackedVoice& voice);
/// Whatever the bytes are: values may lie outside the ranges of their fields.
UnpackedVoice Unpack(const PackedVoice& voice);

/// What every slot of the library starts with.
extern const UnpackedVoice InitVoiceUnpacked;
extern const PackedVoice InitVoice;

/*
 * Converts a voice between its unpacked form, one byte per field, and its packed form, in which
 * narrow fields share bytes. Pack and Unpack mirror each other, so a field that moves in one must
 * move in the other. The starting voice is written out unpacked, and its packed twin is made by
 * running Pack on it.
 */
#include "tools/opvoicer/voice.h"

#include <algorithm>

namespace {

constexpr int PACKED_OPERATOR_SIZE = 17;

}  // namespace

PackedVoice Pack(const UnpackedVoice& voice) {
  PackedVoice packed;
  const uint8_t* from = voice.data();
  uint8_t* to = packed.data();
  for (int i = 0; i < OPERATORS; ++i, from += OPERATOR_SIZE, to += PACKED_OPERATOR_SIZE) {
    std::copy_n(from, LEFT_CURVE, to);
    // The first 11 bytes go over as they are, since LEFT_CURVE is 11; from here on fields share
    // bytes. DETUNE, the last field of the unpacked block, joins RATE_SCALING in byte 12: 7 and 0
    // give 7 << 3 = 56.
    to[11] = (from[LEFT_CURVE] & 3) | (from[RIGHT_CURVE] & 3) << 2;
    to[12] = (from[RATE_SCALING] & 7) | (from[DETUNE] & 15) << 3;
    to[13] = (from[AMPLITUDE_SENSITIVITY] & 3) | (from[VELOCITY_SENSITIVITY] & 7) << 2;
    to[14] = from[OUTPUT_LEVEL];
    to[15] = (from[OSCILLATOR_MODE] & 1) | (from[FREQUENCY_COARSE] & 31) << 1;
    to[16] = from[FREQUENCY_FINE];
  }
  // The nine bytes before FEEDBACK fill 102 to 110, right behind the six blocks of 17.
  std::copy(&voice[PITCH_RATES], &voice[FEEDBACK], &packed[102]);
  packed[111] = (voice[FEEDBACK] & 7) | (voice[OSCILLATOR_SYNC] & 1) << 3;
  std::copy(&voice[LFO_SPEED], &voice[LFO_SYNC], &packed[112]);
  packed[116] =
      (voice[LFO_SYNC] & 1) | (voice[LFO_WAVE] & 7) << 1 | (voice[PITCH_SENSITIVITY] & 7) << 4;
  std::copy(voice.begin() + TRANSPOSE, voice.end(), &packed[117]);
  return packed;
}

UnpackedVoice Unpack(const PackedVoice& packed) {
  UnpackedVoice voice;
  const uint8_t* from = packed.data();
  uint8_t* to = voice.data();
  for (int i = 0; i < OPERATORS; ++i, from += PACKED_OPERATOR_SIZE, to += OPERATOR_SIZE) {
    std::copy_n(from, LEFT_CURVE, to);
    to[LEFT_CURVE] = from[11] & 3;
    // The top field of a shared byte is not masked: a byte of 255 gives 63 here, and Pack would
    // keep only 3 of it.
    to[RIGHT_CURVE] = from[11] >> 2;
    to[RATE_SCALING] = from[12] & 7;
    to[DETUNE] = from[12] >> 3;
    to[AMPLITUDE_SENSITIVITY] = from[13] & 3;
    to[VELOCITY_SENSITIVITY] = from[13] >> 2;
    to[OUTPUT_LEVEL] = from[14];
    to[OSCILLATOR_MODE] = from[15] & 1;
    to[FREQUENCY_COARSE] = from[15] >> 1;
    to[FREQUENCY_FINE] = from[16];
  }
  std::copy(&packed[102], &packed[111], &voice[PITCH_RATES]);
  voice[FEEDBACK] = packed[111] & 7;
  voice[OSCILLATOR_SYNC] = packed[111] >> 3;
  std::copy(&packed[112], &packed[116], &voice[LFO_SPEED]);
  voice[LFO_SYNC] = packed[116] & 1;
  voice[LFO_WAVE] = packed[116] >> 1 & 7;
  voice[PITCH_SENSITIVITY] = packed[116] >> 4;
  std::copy(packed.begin() + 117, packed.end(), &voice[TRANSPOSE]);
  return voice;
}

const UnpackedVoice InitVoiceUnpacked = [] {
  constexpr uint8_t OPERATOR[OPERATOR_SIZE] = {98, 99, 99, 90, 99, 99, 99, 0, 0, 0, 0,
                                               0,  0,  0,  0,  0,  0,  0,  1, 0, 7};
  constexpr uint8_t REST[] = {99, 99, 99, 99, 50,  50, 50, 50,  // pitch envelope
                              0,  0,  1,                        // algorithm, feedback, key sync
                              35, 0,  0,  0,  1,   0,  3,       // LFO
                              24, 32, 32, 32, 127, 45, 45, 126, 32, 32, 32};
  UnpackedVoice voice;
  for (int number = 1; number <= OPERATORS; ++number) {
    std::copy(std::begin(OPERATOR), std::end(OPERATOR), &voice[OperatorBlock(number)]);
  }
  voice[OperatorBlock(1) + OUTPUT_LEVEL] = 99;
  std::copy(std::begin(REST), std::end(REST), &voice[PITCH_RATES]);
  return voice;
}();

// Must stand below InitVoiceUnpacked, since these globals are initialized in the order of their
// definitions.
const PackedVoice InitVoice = Pack(InitVoiceUnpacked);

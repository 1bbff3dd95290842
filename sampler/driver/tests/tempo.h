#pragma once

#include "sampler/engine/dsp.h"

/// The tempo shows in how fast an LFO runs that follows it.
inline uint32_t SyncedLfoSpeed() {
  PatchParam synced;
  synced.lfo_sync = 1;
  Lfo lfo;
  lfo_init(lfo, synced);
  return lfo.inc;
}

/// Sets another tempo, and answers the speed that this one has.
inline uint32_t ExpectTempo(float bpm) {
  lfo_set_tempo(bpm);
  const uint32_t expected = SyncedLfoSpeed();
  lfo_set_tempo(1);
  return expected;
}

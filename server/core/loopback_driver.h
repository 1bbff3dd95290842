#pragma once

#include "core/driver.h"

/// Pairs of ports: what clients write into an input port comes out of the output port of the same
/// number with the next cycle. Runs inside the master's cycle.
class JackLoopbackDriver : public JackAudioDriver {
 public:
  JackLoopbackDriver(JackEngine* engine, JackSynchro** table)
      : JackAudioDriver("loopback", engine, table) {}

  /// After the master's; the period is the engine's already.
  int SetBufferSize(jack_nframes_t frames) override;
  int Process() override;
  void PrintState() const override;
};

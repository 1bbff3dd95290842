#pragma once

#include <jack/types.h>

#include "common/atomic_state.h"
#include "common/constants.h"

/// A mono stream of samples that belongs to one client, in shared memory. Its connections are the
/// connection manager's business.
class JackPort {
 public:
  /// Makes the slot a new, silent port. `name` is "client:port", `flags` are JackPortFlags. Only
  /// `client_name` tells where the client's part ends when it has colons itself.
  void Allocate(int refnum, const char* name, unsigned flags, const char* client_name = "");
  void Release();
  bool IsUsed() const { return fInUse; }

  int GetRefNum() const { return fRefNum; }
  const char* GetName() const { return fName; }
  const char* GetShortName() const;
  /// Replaces the short name.
  int SetName(const char* name);
  unsigned Flags() const { return fFlags; }
  const char* Type() const { return "Audio"; }

  /// The port's own latency in frames.
  jack_nframes_t GetLatency() const { return fLatency; }
  void SetLatency(jack_nframes_t frames) { fLatency = frames; }

  /// A locked port refuses changes of its connections.
  int Lock();
  int Unlock();
  bool IsLocked() const { return fLocked; }

  /// The output port whose sound this one gives out in place of its own, or NO_PORT. Tie only
  /// through the graph manager, which refuses rings.
  jack_port_id_t GetTied() const { return fTied; }
  int Tie(jack_port_id_t port);
  int UnTie();

  /// Monitoring is on while more requests came than were taken back.
  int RequestMonitor(bool onoff);
  int EnsureMonitor(bool onoff);
  bool MonitoringInput() const { return fMonitorRequests != 0; }

  /// Real-time safe, like MixBuffer.
  jack_default_audio_sample_t* GetBuffer() { return fBuffer; }

  /// Adds `buffer` to `mix`.
  static void MixBuffer(jack_default_audio_sample_t* mix, const jack_default_audio_sample_t* buffer,
                        jack_nframes_t frames);

 private:
  Shared<uint32_t> fFlags{JackPortIsInput};
  Shared<int32_t> fRefNum{-1};
  Shared<jack_nframes_t> fLatency{0};
  Shared<jack_port_id_t> fTied{NO_PORT};
  Shared<uint16_t> fShortName{0};  // where it begins in fName
  Shared<uint8_t> fMonitorRequests{0};
  Shared<bool> fInUse{false};
  Shared<bool> fLocked{false};
  char fName[PORT_NAME_SIZE] = {};
  alignas(64) jack_default_audio_sample_t fBuffer[BUFFER_SIZE_MAX];
};

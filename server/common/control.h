#pragma once

#include <jack/transport.h>

#include <cstdio>

#include "common/atomic_state.h"
#include "common/constants.h"
#include "common/frame_timer.h"
#include "common/shm.h"
#include "common/transport_engine.h"

/// How the server runs. Clients read the shared copy; the server goes by one of its own, since they
/// can write there, too (JackEngine::GetSettings).
struct JackEngineSettings {
  /// `timeout` is in milliseconds; 0 lets the driver derive it from the period.
  JackEngineSettings(bool sync, int timeout, bool rt, int priority, bool verbose, bool memory_lock)
      : fSyncMode(sync),
        fTimeOutUsecs(jack_time_t(timeout) * 1000),
        fRealTime(rt),
        fPriority(priority),
        fVerbose(verbose),
        fMemoryLock(memory_lock) {}

  Shared<jack_nframes_t> fBufferSize{0};  // frames of a period; 0 until a driver is open
  Shared<jack_nframes_t> fSampleRate{0};
  Shared<bool> fSyncMode;  // the driver waits for the graph within the period
  Shared<jack_time_t> fPeriodUsecs{0};
  Shared<jack_time_t> fTimeOutUsecs;  // how long a period waits for its clients
  Shared<bool> fRealTime;
  Shared<bool> fFreewheel{false};  // periods follow each other as fast as the clients can
  Shared<int32_t> fPriority;       // the server's; clients run one below
  Shared<bool> fVerbose;
  Shared<bool> fMemoryLock;
};

/// The first thing in JackEngineControl, in every version: tells whether the layout of all that
/// follows, and of the other records, is this one.
struct JackRecordsVersion {
  Shared<uint32_t> fVersion{PROTOCOL_VERSION};
};

/// What the server tells all its clients about itself. They write only into the transport.
struct JackEngineControl : JackShmMem, JackRecordsVersion, JackEngineSettings {
  explicit JackEngineControl(const JackEngineSettings& settings) : JackEngineSettings(settings) {}

  Shared<int32_t> fServer{0};  // its process, while a driver runs the cycle
  Shared<float> fCPULoad{0};   // percent
  Shared<uint64_t> fPeriod{0};
  Shared<uint64_t> fComputation{0};
  Shared<uint64_t> fConstraint{0};

  JackFrameTimer fFrameTimer;
  JackTransportEngine fTransport;
};

/// What the server and one client tell each other about that client. The client can write all of
/// it, so the server decides by what it knows itself.
struct JackClientControl : JackShmMem {
  JackClientControl(const char* name, int refnum) : fRefNum(refnum) {
    snprintf(fName, sizeof fName, "%s", name);
  }

  char fName[CLIENT_NAME_SIZE];
  Shared<uint32_t> fTransportState{JackTransportStopped};  // how far it follows
  Shared<int32_t> fRefNum;
  Shared<bool> fZombie{false};  // the server has given up on it
  Shared<bool> fActive{false};  // it takes part in the cycle
  Shared<int32_t> fThread{0};   // the kernel's number for its real-time thread
};

#pragma once

#include <jack/transport.h>

#include "common/atomic_state.h"
#include "common/client_interface.h"

enum transport_command_t { TransportCommandNone, TransportCommandStart, TransportCommandStop };

/// The transport that all clients share. The driver's thread moves it on, once a period; everything
/// else may come from any thread of any process, and never waits.
class JackTransportEngine {
 public:
  /// The driver's period: CycleBegin first and CycleEnd last, before its clients run.
  /// `table` holds the clients by refnum, `active` a bit for each that takes part in the cycle, and
  /// `absent` for each that doesn't run at present: nobody waits for those.
  void CycleBegin(jack_nframes_t frame_rate, jack_time_t callback_usecs);
  void CycleEnd(JackClientInterface** table, uint64_t active, uint64_t absent,
                jack_nframes_t frame_rate, jack_nframes_t buffer_size);

  jack_transport_state_t GetState() const { return fTransportState; }
  /// Copies the present period's position.
  void ReadCurrentPos(jack_position_t* pos) const { fPosition.Read(pos); }

  /// Start or stop. Acts at the end of the period, if it isn't the last command again.
  void SetCommand(transport_command_t command) { fTransportCmd = command; }
  /// Asks for another position. The last request of a period counts. False when it can't be taken.
  bool RequestNewPos(const jack_position_t& pos) { return fRequest.Write(pos); }
  /// How long a start waits for clients that aren't ready, in microseconds.
  void SetSyncTimeout(jack_time_t usecs) { fSyncTimeout = usecs; }

  /// The timebase master's refnum, or -1.
  int GetTimebaseMaster() const { return fTimeBaseMaster; }
  /// Makes a client the timebase master; with `conditional` only if there is none: EBUSY.
  int SetTimebase(int refnum, bool conditional);
  /// Answers EINVAL when the client isn't the master.
  int ResetTimebase(int refnum);

  /// For the timebase master, within its cycle: fetches the next period's position, and hands it
  /// back with musical time. An answer that comes too late for its period is dropped; in that one,
  /// musical time moves on at the last tempo.
  void ReadNextPos(jack_position_t* pos) const { fNext.Read(pos); }
  void WriteNextPos(const jack_position_t& pos) { fMusicalTime.Write(pos); }

 private:
  void MakeAllStarting(JackClientInterface** table, uint64_t active);
  bool CheckAllRolling(JackClientInterface** table, uint64_t active) const;
  bool CheckOneSynching(JackClientInterface** table, uint64_t active) const;
  void SyncTimeout(jack_nframes_t frame_rate, jack_nframes_t buffer_size);
  /// The state after `state`.
  jack_transport_state_t NextState(jack_transport_state_t state, transport_command_t command,
                                   JackClientInterface** table, uint64_t active);
  void PrepareNextPos(jack_nframes_t frame_rate, jack_nframes_t buffer_size);

  Shared<jack_transport_state_t> fTransportState{JackTransportStopped};
  Shared<transport_command_t> fTransportCmd{TransportCommandStop};
  Shared<jack_time_t> fSyncTimeout{2000000};
  Shared<int32_t> fTimeBaseMaster{-1};

  JackAtomicArrayState<jack_position_t> fPosition;     // of this period
  JackAtomicArrayState<jack_position_t> fNext;         // of the next one, for the timebase master
  JackAtomicArrayState<jack_position_t> fMusicalTime;  // the timebase master's answers
  JackAtomicArrayState<jack_position_t> fRequest;      // new positions that clients ask for

  Shared<uint64_t> fTakenRequest{0};

  // The driver's thread only.
  transport_command_t fPreviousCmd = TransportCommandStop;
  int32_t fSyncTimeLeft = 0;  // periods
  uint64_t fNextNumber = 0;   // tells the next position from all others
  bool fPendingPos = false;   // the next position is one that a client asked for
  jack_position_t fNextPos = {};
  jack_nframes_t fMusicalLag = 0;  // frames by which its musical time is behind
};

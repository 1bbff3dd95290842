#pragma once

#include <jack/types.h>

#include <atomic>
#include <bit>

#include "common/atomic_state.h"
#include "common/constants.h"

class JackSynchro;

using jack_int_t = uint16_t;

constexpr int AUDIO_DRIVER = 0;  // the refnum of the sound card
constexpr int CYCLE_DRIVER = 1;  // the refnum that begins and ends every cycle

enum jack_client_timing_status_t { NotTriggered, Triggered, Running, Finished };

/// How far a client has come in this cycle; microseconds of the monotonic clock.
struct JackClientTiming {
  Shared<jack_time_t> fSignaledAt;
  Shared<jack_time_t> fAwakeAt;
  Shared<jack_time_t> fFinishedAt;
  Shared<jack_client_timing_status_t> fStatus{NotTriggered};
};

/// A list of up to SIZE numbers, in the order in which they were added.
template <int SIZE>
class JackFixedArray {
 public:
  void Init() { fCounter = 0; }
  bool AddItem(jack_int_t item) {
    const int count = GetItemCount();
    if (count == SIZE) {
      return false;
    }
    fTable[count] = item;
    fCounter = count + 1;
    return true;
  }
  bool RemoveItem(jack_int_t item) {
    const int i = Find(item);
    if (i < 0) {
      return false;
    }
    const int last = GetItemCount() - 1;
    for (int k = i; k < last; k++) {
      fTable[k] = fTable[k + 1];
    }
    fCounter = last;
    return true;
  }
  bool CheckItem(jack_int_t item) const { return Find(item) >= 0; }
  bool IsFull() const { return GetItemCount() == SIZE; }
  jack_int_t GetItem(int i) const { return fTable[i]; }
  /// At most SIZE, also while the list changes or when a client wrote into it.
  int GetItemCount() const {
    const uint32_t count = fCounter;
    return count < SIZE ? count : SIZE;
  }

 private:
  int Find(jack_int_t item) const {
    for (int i = 0; i < GetItemCount(); i++) {
      if (fTable[i] == item) {
        return i;
      }
    }
    return -1;
  }

  Shared<jack_int_t> fTable[SIZE];
  Shared<uint32_t> fCounter{0};
};

/// Which clients still have to finish before this one may run in this cycle. A set, not a number:
/// who finishes twice, or is late and finishes in the next cycle, counts once.
class JackActivationCount {
 public:
  void Init() { fAll = 0; }
  void Reset() { fAwaited.store(fAll, std::memory_order_release); }
  void Add(int refnum) { fAll = fAll | Bit(refnum); }
  void Remove(int refnum) { fAll = fAll & ~Bit(refnum); }
  int GetValue() const { return std::popcount(fAwaited.load(std::memory_order_acquire)); }
  bool Awaits(int refnum) const {
    return (fAwaited.load(std::memory_order_acquire) & Bit(refnum)) != 0;
  }

  /// The client `refnum` has finished: the last one wakes this one.
  bool Signal(int refnum, JackSynchro* synchro);

 private:
  static_assert(CLIENT_NUM <= 64);
  static uint64_t Bit(int refnum) { return uint64_t{1} << refnum; }

  std::atomic<uint64_t> fAwaited = 0;  // in this cycle
  Shared<uint64_t> fAll{0};            // in every cycle
};

/// Connections between clients that would close a loop. They run the other way round: the client
/// that they feed runs first and hears the sound of the cycle before.
template <int SIZE>
class JackLoopFeedback {
 public:
  bool HasRoom(int ref1, int ref2) const { return Find(ref1, ref2) >= 0 || Find(-1, -1) >= 0; }
  bool IncConnection(int ref1, int ref2);
  bool DecConnection(int ref1, int ref2);
  bool IsConnection(int ref1, int ref2) const { return Find(ref1, ref2) >= 0; }

 private:
  struct Row {
    int output = -1, input = -1;  // refnums; -1 in a free row
    int count = 0;
  };
  int Find(int ref1, int ref2) const;

  Row fTable[SIZE];
};

/// One complete copy of the process graph: which ports are connected, whose they are, and in which
/// order the clients run. Answers are 0 or -1.
///
/// Only the server writes, and only into the copy that no cycle uses.
class alignas(8) JackConnectionManager {
 public:
  // Ports. Connect and Disconnect change the list of `src` only.
  int Connect(jack_port_id_t src, jack_port_id_t dst);
  int Disconnect(jack_port_id_t src, jack_port_id_t dst);
  bool IsConnected(jack_port_id_t src, jack_port_id_t dst) const {
    return fConnection[src].CheckItem(dst);
  }
  const JackFixedArray<CONNECTION_NUM>& GetConnections(jack_port_id_t port) const {
    return fConnection[port];
  }

  // Owners.
  void InitRefNum(int refnum);
  int AddInputPort(int refnum, jack_port_id_t port);
  int AddOutputPort(int refnum, jack_port_id_t port);
  int RemoveInputPort(int refnum, jack_port_id_t port);
  int RemoveOutputPort(int refnum, jack_port_id_t port);
  const JackFixedArray<CONNECTION_NUM>& GetInputPorts(int refnum) const {
    return fInputPort[refnum];
  }
  const JackFixedArray<CONNECTION_NUM>& GetOutputPorts(int refnum) const {
    return fOutputPort[refnum];
  }
  /// The refnum of the port's owner, or -1.
  int GetInputRefNum(jack_port_id_t port) const;
  int GetOutputRefNum(jack_port_id_t port) const;

  // Edges: `ref1` must finish before `ref2` runs.
  void DirectConnect(int ref1, int ref2);
  void DirectDisconnect(int ref1, int ref2);
  bool IsDirectConnection(int ref1, int ref2) const { return fConnectionRef[ref1][ref2] != 0; }

  // Edges between the owners of an output port `src` and an input port `dst`.
  void IncDirectConnection(jack_port_id_t src, jack_port_id_t dst);
  void DecDirectConnection(jack_port_id_t src, jack_port_id_t dst);
  /// A connection would close a loop of clients.
  bool IsLoopPath(jack_port_id_t src, jack_port_id_t dst) const;
  bool HasFeedbackRoom(jack_port_id_t src, jack_port_id_t dst) const;
  bool IncFeedbackConnection(jack_port_id_t src, jack_port_id_t dst);
  bool DecFeedbackConnection(jack_port_id_t src, jack_port_id_t dst);
  bool IsFeedbackConnection(jack_port_id_t src, jack_port_id_t dst) const;

  // The cycle. `timing` and `table` hold the clients' timing and wake-up objects by refnum.
  void ResetGraph(JackClientTiming* timing);
  int GetActivation(int refnum) const { return fInputCounter[refnum].GetValue(); }
  /// Waits until it's the client's turn; -1 when it isn't within the time-out.
  int SuspendRefNum(int refnum, JackSynchro** table, JackClientTiming* timing, long time_out_usecs);
  /// The client is done: wakes those that waited for it only.
  int ResumeRefNum(int refnum, JackSynchro** table, JackClientTiming* timing);

 private:
  bool IsLoopPathAux(int ref1, int ref2) const;

  JackFixedArray<CONNECTION_NUM> fConnection[PORT_NUM];
  JackFixedArray<CONNECTION_NUM> fInputPort[CLIENT_NUM];
  JackFixedArray<CONNECTION_NUM> fOutputPort[CLIENT_NUM];
  Shared<jack_int_t> fConnectionRef[CLIENT_NUM][CLIENT_NUM];
  JackActivationCount fInputCounter[CLIENT_NUM];
  JackLoopFeedback<CONNECTION_NUM> fLoopFeedback;
};

/*
 * Records which client owns which port and which ports are connected, and turns that into the
 * order in which clients run within a cycle. Port connections are also counted as edges between
 * clients, and a client with incoming edges is woken once all their sources have finished. Port
 * lists and edges change through separate calls, so a caller must pair Connect with
 * IncDirectConnection or IncFeedbackConnection, and undo them likewise. In each cycle ResetGraph
 * comes first, then a client waits in SuspendRefNum and wakes its successors in ResumeRefNum.
 */
#include "common/connection_manager.h"

#include "common/log.h"
#include "common/synchro.h"
#include "common/time.h"

// Clears the caller's bit and wakes the client only if that was the last one. If clients 3 and 5
// are awaited, 3 finds both bits set and just returns true; 5 then finds only its own and signals.
// As reading and clearing are one atomic step, two clients finishing together can't both be last,
// nor both miss it.
bool JackActivationCount::Signal(int refnum, JackSynchro* synchro) {
  const uint64_t awaited = fAwaited.fetch_and(~Bit(refnum), std::memory_order_acq_rel);
  return awaited != Bit(refnum) || synchro->Signal();
}

// Entries are directed: (4, 5) doesn't match (5, 4). The pair (-1, -1) marks a free entry, so
// looking for it finds room.
template <int SIZE>
int JackLoopFeedback<SIZE>::Find(int ref1, int ref2) const {
  for (int i = 0; i < SIZE; i++) {
    if (fTable[i].output == ref1 && fTable[i].input == ref2) {
      return i;
    }
  }
  return -1;
}

// Several port connections between the same two clients share one entry, so a full table refuses
// new pairs but still counts up known ones.
template <int SIZE>
bool JackLoopFeedback<SIZE>::IncConnection(int ref1, int ref2) {
  int i = Find(ref1, ref2);
  if (i < 0) {
    i = Find(-1, -1);
    if (i < 0) {
      jack_error("Feedback table is full !!\n");
      return false;
    }
    JackLog("JackLoopFeedback::AddConnectionAux ref1 = %d ref2 = %d\n", ref1, ref2);
    fTable[i] = {ref1, ref2, 0};
  }
  fTable[i].count++;
  return true;
}

template <int SIZE>
bool JackLoopFeedback<SIZE>::DecConnection(int ref1, int ref2) {
  const int i = Find(ref1, ref2);
  if (i < 0) {
    return false;
  }
  JackLog("JackLoopFeedback::DecConnection ref1 = %d ref2 = %d index = %d\n", ref1, ref2, i);
  if (--fTable[i].count == 0) {
    JackLog("JackLoopFeedback::RemoveConnectionAux ref1 = %d ref2 = %d\n", ref1, ref2);
    // Makes the entry free again for another pair.
    fTable[i] = {};
  }
  return true;
}

int JackConnectionManager::Connect(jack_port_id_t src, jack_port_id_t dst) {
  JackLog("JackConnectionManager::Connect port_src = %u port_dst = %u\n", src, dst);
  if (fConnection[src].AddItem(dst)) {
    return 0;
  }
  jack_error("Connection table is full !!");
  return -1;
}

int JackConnectionManager::Disconnect(jack_port_id_t src, jack_port_id_t dst) {
  JackLog("JackConnectionManager::Disconnect port_src = %u port_dst = %u\n", src, dst);
  if (fConnection[src].RemoveItem(dst)) {
    return 0;
  }
  jack_error("Connection not found !!");
  return -1;
}

void JackConnectionManager::InitRefNum(int refnum) {
  fInputPort[refnum].Init();
  fOutputPort[refnum].Init();
  for (int i = 0; i < CLIENT_NUM; i++) {
    // Nobody may go on waiting for who had this number before.
    if (IsDirectConnection(refnum, i)) {
      fInputCounter[i].Remove(refnum);
    }
    // The edges may be cleared only now: the check above needs them to find the clients that wait
    // for this number.
    fConnectionRef[i][refnum] = 0;
    fConnectionRef[refnum][i] = 0;
  }
  fInputCounter[refnum].Init();
}

int JackConnectionManager::AddInputPort(int refnum, jack_port_id_t port) {
  if (fInputPort[refnum].AddItem(port)) {
    JackLog("JackConnectionManager::AddInputPort ref = %d port = %u\n", refnum, port);
    return 0;
  }
  jack_error("Maximum number of input ports is reached for application ref = %d", refnum);
  return -1;
}

int JackConnectionManager::AddOutputPort(int refnum, jack_port_id_t port) {
  if (fOutputPort[refnum].AddItem(port)) {
    JackLog("JackConnectionManager::AddOutputPort ref = %d port = %u\n", refnum, port);
    return 0;
  }
  jack_error("Maximum number of output ports is reached for application ref = %d", refnum);
  return -1;
}

int JackConnectionManager::RemoveInputPort(int refnum, jack_port_id_t port) {
  if (fInputPort[refnum].RemoveItem(port)) {
    return 0;
  }
  jack_error("Input port index = %u not found for application ref = %d", port, refnum);
  return -1;
}

int JackConnectionManager::RemoveOutputPort(int refnum, jack_port_id_t port) {
  if (fOutputPort[refnum].RemoveItem(port)) {
    return 0;
  }
  jack_error("Output port index = %u not found for application ref = %d", port, refnum);
  return -1;
}

// Searches the lists of all clients, so the answer holds only while the port is listed. Edges must
// therefore be removed before the port is.
int JackConnectionManager::GetInputRefNum(jack_port_id_t port) const {
  for (int refnum = 0; refnum < CLIENT_NUM; refnum++) {
    if (fInputPort[refnum].CheckItem(port)) {
      return refnum;
    }
  }
  return -1;
}

int JackConnectionManager::GetOutputRefNum(jack_port_id_t port) const {
  for (int refnum = 0; refnum < CLIENT_NUM; refnum++) {
    if (fOutputPort[refnum].CheckItem(port)) {
      return refnum;
    }
  }
  return -1;
}

// A port may have lost its owner (-1) when a client wrote into the lists.

void JackConnectionManager::DirectConnect(int ref1, int ref2) {
  if (ref1 < 0 || ref2 < 0) {
    return;
  }
  // Counts the port connections from ref1 to ref2, while ref2 waits for ref1 just once. With two
  // connections from 4 to 6 the count is 2; removing one leaves 1 and 6 still waits, removing the
  // other ends the waiting.
  const jack_int_t edges = fConnectionRef[ref1][ref2];
  fConnectionRef[ref1][ref2] = edges + 1;
  if (edges == 0) {
    fInputCounter[ref2].Add(ref1);
    JackLog("JackConnectionManager::DirectConnect first: ref1 = %d ref2 = %d\n", ref1, ref2);
  }
}

void JackConnectionManager::DirectDisconnect(int ref1, int ref2) {
  if (ref1 < 0 || ref2 < 0) {
    return;
  }
  const jack_int_t edges = fConnectionRef[ref1][ref2];
  // Without an edge there is nothing to undo, and the count must not fall below zero.
  if (edges == 0) {
    return;
  }
  fConnectionRef[ref1][ref2] = edges - 1;
  if (edges == 1) {
    fInputCounter[ref2].Remove(ref1);
    JackLog("JackConnectionManager::DirectDisconnect last: ref1 = %d ref2 = %d\n", ref1, ref2);
  }
}

void JackConnectionManager::IncDirectConnection(jack_port_id_t src, jack_port_id_t dst) {
  const int ref1 = GetOutputRefNum(src), ref2 = GetInputRefNum(dst);
  JackLog("JackConnectionManager::IncConnectionRef: ref1 = %d ref2 = %d\n", ref1, ref2);
  DirectConnect(ref1, ref2);
}

void JackConnectionManager::DecDirectConnection(jack_port_id_t src, jack_port_id_t dst) {
  const int ref1 = GetOutputRefNum(src), ref2 = GetInputRefNum(dst);
  JackLog("JackConnectionManager::DecConnectionRef: ref1 = %d ref2 = %d\n", ref1, ref2);
  DirectDisconnect(ref1, ref2);
}

// Connecting src to dst closes a loop if dst's client already leads to src's, hence the swapped
// order. A client connected to itself counts as a loop, too.
bool JackConnectionManager::IsLoopPath(jack_port_id_t src, jack_port_id_t dst) const {
  return IsLoopPathAux(GetInputRefNum(dst), GetOutputRefNum(src));
}

bool JackConnectionManager::IsLoopPathAux(int ref1, int ref2) const {
  // The drivers begin and end the cycle: no loop runs through them.
  if (ref1 < DRIVER_NUM || ref2 < DRIVER_NUM) {
    return false;
  }
  bool visited[CLIENT_NUM] = {};
  int waiting[CLIENT_NUM];
  int count = 0;
  waiting[count++] = ref1;
  visited[ref1] = true;
  while (count > 0) {
    const int ref = waiting[--count];
    JackLog("JackConnectionManager::IsLoopPathAux ref1 = %d ref2 = %d\n", ref, ref2);
    if (ref == ref2) {
      return true;
    }
    for (int next = DRIVER_NUM; next < CLIENT_NUM; next++) {
      if (!visited[next] && IsDirectConnection(ref, next)) {
        // Marked when it is put on the stack, not when taken off: so each client enters once, the
        // stack can't outgrow CLIENT_NUM, and existing loops don't keep the search going.
        visited[next] = true;
        waiting[count++] = next;
      }
    }
  }
  return false;
}

bool JackConnectionManager::HasFeedbackRoom(jack_port_id_t src, jack_port_id_t dst) const {
  return fLoopFeedback.HasRoom(GetOutputRefNum(src), GetInputRefNum(dst));
}

// The edge is counted backwards, so that src's client waits for dst's and the graph stays free of
// loops. If 4 already feeds 5, connecting 5 to 4 raises the edge from 4 to 5 from 1 to 2 instead
// of making both wait for each other.
bool JackConnectionManager::IncFeedbackConnection(jack_port_id_t src, jack_port_id_t dst) {
  const int ref1 = GetOutputRefNum(src), ref2 = GetInputRefNum(dst);
  JackLog("JackConnectionManager::IncFeedbackConnection ref1 = %d ref2 = %d\n", ref1, ref2);
  if (!fLoopFeedback.IncConnection(ref1, ref2)) {
    return false;
  }
  // A client feeding itself gets no edge, as it would wait for itself and never run.
  if (ref1 != ref2) {
    DirectConnect(ref2, ref1);
  }
  return true;
}

// False means that the pair has no feedback entry; no edge has been touched then.
bool JackConnectionManager::DecFeedbackConnection(jack_port_id_t src, jack_port_id_t dst) {
  const int ref1 = GetOutputRefNum(src), ref2 = GetInputRefNum(dst);
  JackLog("JackConnectionManager::DecFeedbackConnection ref1 = %d ref2 = %d\n", ref1, ref2);
  if (!fLoopFeedback.DecConnection(ref1, ref2)) {
    return false;
  }
  if (ref1 != ref2) {
    DirectDisconnect(ref2, ref1);
  }
  return true;
}

bool JackConnectionManager::IsFeedbackConnection(jack_port_id_t src, jack_port_id_t dst) const {
  return fLoopFeedback.IsConnection(GetOutputRefNum(src), GetInputRefNum(dst));
}

void JackConnectionManager::ResetGraph(JackClientTiming* timing) {
  for (int refnum = 0; refnum < CLIENT_NUM; refnum++) {
    fInputCounter[refnum].Reset();
    timing[refnum].fStatus = NotTriggered;
  }
}

// After a timeout the timing stays as it was, so the status still tells how far the client had
// got.
int JackConnectionManager::SuspendRefNum(int refnum, JackSynchro** table, JackClientTiming* timing,
                                         long time_out_usecs) {
  if (!table[refnum]->TimedWait(time_out_usecs)) {
    return -1;
  }
  timing[refnum].fStatus = Running;
  timing[refnum].fAwakeAt = GetMicroSeconds();
  return 0;
}

int JackConnectionManager::ResumeRefNum(int refnum, JackSynchro** table, JackClientTiming* timing) {
  const jack_time_t now = GetMicroSeconds();
  timing[refnum].fStatus = Finished;
  timing[refnum].fFinishedAt = now;
  int result = 0;
  for (int i = 1; i <= CLIENT_NUM; i++) {
    // The cycle's driver comes last: once it is awake, the server may change this copy.
    const int next = (CYCLE_DRIVER + i) % CLIENT_NUM;
    // Signal clears the bit, so a client already told in this cycle is passed over and its timing
    // kept.
    if (!IsDirectConnection(refnum, next) || !fInputCounter[next].Awaits(refnum)) {
      continue;
    }
    // Written before the signal: once awake, the client sets its own status to Running, which a
    // later write would overwrite.
    timing[next].fStatus = Triggered;
    timing[next].fSignaledAt = now;
    if (!fInputCounter[next].Signal(refnum, table[next])) {
      JackLog("JackConnectionManager::ResumeRefNum error: ref = %d output = %d \n", refnum, next);
      // A failed wake-up is reported at the end, but the remaining clients are still woken.
      result = -1;
    }
  }
  return result;
}

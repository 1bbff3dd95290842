/*
 * Runs the graph of ports and clients: it keeps the connections, orders the clients in a cycle and
 * mixes what inputs receive. Changes to connections go into the written state between
 * WriteNextStateStart and WriteNextStateStop, and these pairs nest where one change is made of
 * several. RunNextGraph tries to switch to that state and resets the activations; clients then
 * suspend, fetch buffers and resume on the current state. Ports and client timings exist once,
 * outside the two states, so allocating or releasing a port shows at once while its connections
 * wait for the switch. Checks before a change therefore read the written state, while the cycle
 * and most questions read the current one.
 */
#include "common/graph_manager.h"

#include <regex.h>

#include <algorithm>
#include <cassert>
#include <cerrno>
#include <cstdlib>
#include <cstring>

#include "common/log.h"

namespace {

/// An extended regular expression; matches everything when there is none.
class Pattern {
 public:
  // The members are set in the order of their declaration: fEmpty is known before fGood decides
  // whether to compile. A text that doesn't compile leaves fGood false and matches nothing.
  // Matching isn't anchored, so "capture" also finds "system:capture_1".
  explicit Pattern(const char* text)
      : fEmpty(!text || !*text),
        fGood(fEmpty || regcomp(&fRegex, text, REG_EXTENDED | REG_NOSUB) == 0) {}
  ~Pattern() {
    // fRegex holds something to free only after regcomp succeeded.
    if (!fEmpty && fGood) {
      regfree(&fRegex);
    }
  }
  // A copy would free the same compiled expression a second time.
  Pattern(const Pattern&) = delete;
  Pattern& operator=(const Pattern&) = delete;

  bool Matches(const char* text) const {
    return fEmpty || (fGood && regexec(&fRegex, text, 0, nullptr, 0) == 0);
  }

 private:
  const bool fEmpty;
  regex_t fRegex;
  const bool fGood;
};

/// A copy of a connection list, taken while the graph may change.
struct PortList {
  // Callers loop over this copy while they remove entries from the list itself; a loop over the
  // original would skip some as it shrinks.
  explicit PortList(const JackFixedArray<CONNECTION_NUM>& list) {
    for (int i = 0; i < list.GetItemCount(); i++) {
      // Entries that are no port index are left out, because the loops use the rest in fPortArray
      // without a check.
      if (list.GetItem(i) < PORT_NUM) {
        ports[count++] = list.GetItem(i);
      }
    }
  }
  const jack_int_t* begin() const { return ports; }
  const jack_int_t* end() const { return ports + count; }

  int count = 0;
  jack_int_t ports[CONNECTION_NUM];
};

const char** NewNameList(size_t names) {
  // calloc clears the one extra entry too, which gives the closing null. The caller frees the
  // list, and gets null when memory runs out.
  return static_cast<const char**>(calloc(names + 1, sizeof(char*)));
}

}  // namespace

void JackGraphManager::AssertPort(jack_port_id_t port_index) {
  if (port_index < PORT_NUM) {
    return;
  }
  // Logged first, since the text of the assertion doesn't tell the value.
  JackLog("JackGraphManager::AssertPort port_index = %u\n", port_index);
  assert(port_index < PORT_NUM);
}

JackPort* JackGraphManager::GetPort(jack_port_id_t port_index) {
  AssertPort(port_index);
  return &fPortArray[port_index];
}

const JackPort* JackGraphManager::GetPort(jack_port_id_t port_index) const {
  AssertPort(port_index);
  return &fPortArray[port_index];
}

// Ports come and go.

jack_port_id_t JackGraphManager::AllocatePort(int refnum, const char* port_name, unsigned flags,
                                              const char* client_name) {
  // Port 0 is never handed out: GetOutputBuffer uses its buffer as silence. The search takes the
  // lowest free index, so that of a released port is soon used again.
  jack_port_id_t port_index = 1;
  while (port_index < PORT_NUM && fPortArray[port_index].IsUsed()) {
    port_index++;
  }
  if (port_index == PORT_NUM) {
    return NO_PORT;
  }
  JackLog("JackGraphManager::AllocatePortAux port_index = %u name = %s\n", port_index, port_name);
  // The port is marked as used before it enters its owner's list. If the list refuses it,
  // ReleasePort below gives the index back.
  fPortArray[port_index].Allocate(refnum, port_name, flags, client_name);

  JackConnectionManager* manager = WriteNextStateStart();
  const int result = flags & JackPortIsOutput ? manager->AddOutputPort(refnum, port_index)
                                              : manager->AddInputPort(refnum, port_index);
  WriteNextStateStop();
  if (result == 0) {
    return port_index;
  }
  ReleasePort(port_index);
  return NO_PORT;
}

void JackGraphManager::ReleasePort(jack_port_id_t port_index) {
  GetPort(port_index)->Release();
  // A tie is only an index. If it stayed, the tied port would give out the sound of whichever port
  // gets this index next.
  for (JackPort& port : fPortArray) {
    if (port.GetTied() == port_index) {
      port.UnTie();
    }
  }
}

int JackGraphManager::RemovePort(int refnum, jack_port_id_t port_index) {
  const bool output = GetPort(port_index)->Flags() & JackPortIsOutput;
  JackConnectionManager* manager = WriteNextStateStart();
  // Another client's port keeps its connections.
  const bool mine = output ? manager->GetOutputPorts(refnum).CheckItem(port_index)
                           : manager->GetInputPorts(refnum).CheckItem(port_index);
  // The connections go while the port still is in its owner's list; the removal from that list
  // comes after.
  if (mine) {
    DisconnectAllAux(manager, port_index);
  }
  // For a port that isn't the client's, this result is what tells the caller.
  const int result = output ? manager->RemoveOutputPort(refnum, port_index)
                            : manager->RemoveInputPort(refnum, port_index);
  WriteNextStateStop();
  return result;
}

std::vector<jack_port_id_t> JackGraphManager::RemoveAllPorts(int refnum) {
  JackLog("JackGraphManager::RemoveAllPorts ref = %d\n", refnum);
  std::vector<jack_port_id_t> ports;
  JackConnectionManager* manager = WriteNextStateStart();
  // Opens a nested pair and works on the same written state, so the disconnecting and the removals
  // below become one change.
  DisconnectAllPorts(refnum);
  // Goes over a copy, since RemoveInputPort takes entries out of the list. The answer holds the
  // inputs first, then the outputs.
  for (const jack_port_id_t port : PortList(manager->GetInputPorts(refnum))) {
    manager->RemoveInputPort(refnum, port);
    ReleasePort(port);
    ports.push_back(port);
  }
  for (const jack_port_id_t port : PortList(manager->GetOutputPorts(refnum))) {
    manager->RemoveOutputPort(refnum, port);
    ReleasePort(port);
    ports.push_back(port);
  }
  WriteNextStateStop();
  return ports;
}

// Connections.

int JackGraphManager::Connect(jack_port_id_t port_src, jack_port_id_t port_dst) {
  JackLog("JackGraphManager::Connect port_src = %u port_dst = %u\n", port_src, port_dst);
  const JackPort *src = GetPort(port_src), *dst = GetPort(port_dst);
  if (!src->IsUsed()) {
    jack_error("JackGraphManager::Connect: port_src not %u used name = %s", port_src,
               src->GetName());
    return -1;
  }
  if (!dst->IsUsed()) {
    jack_error("JackGraphManager::Connect: port_dst not %u used name = %s", port_dst,
               dst->GetName());
    return -1;
  }

  // What could fail is looked at first, so that both ports' lists and the edges always agree.
  const JackConnectionManager* written = ReadWrittenState();
  if (written->IsConnected(port_src, port_dst)) {
    jack_error("JackGraphManager::Connect already connected port_src = %u port_dst = %u", port_src,
               port_dst);
    return EEXIST;
  }
  // A port without an owner has refnum -1 and can't give an edge between two clients.
  const bool owned =
      written->GetOutputRefNum(port_src) >= 0 && written->GetInputRefNum(port_dst) >= 0;
  // Asked before the connection is entered, and only when both owners are known.
  const bool loop = owned && written->IsLoopPath(port_src, port_dst);
  // Each end needs a free place, as the connection is entered in both lists. A loop also needs
  // room among the feedback connections.
  if (!owned || written->GetConnections(port_src).IsFull() ||
      written->GetConnections(port_dst).IsFull() ||
      (loop && !written->HasFeedbackRoom(port_src, port_dst))) {
    jack_error("JackGraphManager::Connect failed port_src = %u port_dst = %u", port_src, port_dst);
    return -1;
  }

  JackConnectionManager* manager = WriteNextStateStart();
  // Both directions are stored, so GetConnections works from either end: an output lists its
  // destinations, an input its sources.
  manager->Connect(port_src, port_dst);
  manager->Connect(port_dst, port_src);
  // An edge that closes a loop is kept apart from the direct ones, which make one client wait for
  // another. If A feeds B already, B to A becomes feedback; as a direct edge it would have both
  // wait for each other.
  if (loop) {
    JackLog("JackGraphManager::Connect: LOOP detected\n");
    manager->IncFeedbackConnection(port_src, port_dst);
  } else {
    manager->IncDirectConnection(port_src, port_dst);
  }
  WriteNextStateStop();
  return 0;
}

int JackGraphManager::Disconnect(jack_port_id_t port_src, jack_port_id_t port_dst) {
  JackLog("JackGraphManager::Disconnect port_src = %u port_dst = %u\n", port_src, port_dst);
  const JackPort *src = GetPort(port_src), *dst = GetPort(port_dst);
  if (!src->IsUsed()) {
    jack_error("JackGraphManager::Disconnect: port_src not %u used name = %s", port_src,
               src->GetName());
    return -1;
  }
  if (!dst->IsUsed()) {
    jack_error("JackGraphManager::Disconnect: port_dst not %u used name = %s", port_dst,
               dst->GetName());
    return -1;
  }
  // Without this check DisconnectAux would take away an edge that no connection had added.
  if (!ReadWrittenState()->IsConnected(port_src, port_dst)) {
    jack_error("JackGraphManager::Disconnect not connected port_src = %u port_dst = %u", port_src,
               port_dst);
    return -1;
  }
  DisconnectAux(WriteNextStateStart(), port_src, port_dst);
  WriteNextStateStop();
  return 0;
}

void JackGraphManager::DisconnectAux(JackConnectionManager* manager, jack_port_id_t port_src,
                                     jack_port_id_t port_dst) {
  manager->Disconnect(port_src, port_dst);
  manager->Disconnect(port_dst, port_src);
  // Looks up how the edge was counted instead of searching for a loop again: other connections may
  // have changed since, and the wrong count would go down.
  if (manager->IsFeedbackConnection(port_src, port_dst)) {
    JackLog("JackGraphManager::Disconnect: FEEDBACK removed\n");
    manager->DecFeedbackConnection(port_src, port_dst);
  } else {
    manager->DecDirectConnection(port_src, port_dst);
  }
}

void JackGraphManager::DisconnectAllAux(JackConnectionManager* manager, jack_port_id_t port_index) {
  // The flags tell which end this port is, because DisconnectAux wants the source first.
  const bool output = GetPort(port_index)->Flags() & JackPortIsOutput;
  JackLog("JackGraphManager::DisconnectAll%s port_index = %u \n", output ? "Output" : "Input",
          port_index);
  // The copy is needed here, as DisconnectAux shortens this very list.
  for (const jack_port_id_t other : PortList(manager->GetConnections(port_index))) {
    output ? DisconnectAux(manager, port_index, other) : DisconnectAux(manager, other, port_index);
  }
}

void JackGraphManager::DisconnectAll(jack_port_id_t port_index) {
  DisconnectAllAux(WriteNextStateStart(), port_index);
  WriteNextStateStop();
}

void JackGraphManager::DisconnectAllPorts(int refnum) {
  JackLog("JackGraphManager::DisconnectAllPorts ref = %d\n", refnum);
  // RemoveAllPorts and Deactivate call this inside a pair of their own.
  JackConnectionManager* manager = WriteNextStateStart();
  for (const jack_port_id_t port : PortList(manager->GetInputPorts(refnum))) {
    DisconnectAllAux(manager, port);
  }
  for (const jack_port_id_t port : PortList(manager->GetOutputPorts(refnum))) {
    DisconnectAllAux(manager, port);
  }
  WriteNextStateStop();
}

std::vector<JackGraphManager::Connection> JackGraphManager::GetConnectionsOf(int refnum) const {
  // Reads the written state, so the answer includes connections that take effect only at the next
  // cycle. The names are copied into strings and stay good after the ports are released.
  const JackConnectionManager* written = ReadWrittenState();
  std::vector<Connection> connections;
  const auto add = [&](jack_port_id_t src, jack_port_id_t dst) {
    connections.push_back({fPortArray[src].GetName(), fPortArray[dst].GetName()});
  };
  for (const jack_port_id_t port : PortList(written->GetOutputPorts(refnum))) {
    for (const jack_port_id_t other : PortList(written->GetConnections(port))) {
      add(port, other);
    }
  }
  for (const jack_port_id_t port : PortList(written->GetInputPorts(refnum))) {
    for (const jack_port_id_t other : PortList(written->GetConnections(port))) {
      // With ports 5 and 6 of one client connected, the loop above has added 5 to 6, and this one
      // leaves it out.
      if (written->GetOutputRefNum(other) != refnum) {  // else it is in the list already
        add(other, port);
      }
    }
  }
  return connections;
}

int JackGraphManager::GetOutputRefNum(jack_port_id_t port_index) const {
  AssertPort(port_index);
  // From the written state, so a port has its owner as soon as AllocatePort is done.
  return ReadWrittenState()->GetOutputRefNum(port_index);
}

int JackGraphManager::GetInputRefNum(jack_port_id_t port_index) const {
  AssertPort(port_index);
  return ReadWrittenState()->GetInputRefNum(port_index);
}

// Clients.

void JackGraphManager::InitRefNum(int refnum) {
  WriteNextStateStart()->InitRefNum(refnum);
  WriteNextStateStop();
}

void JackGraphManager::DirectConnect(int ref1, int ref2) {
  JackConnectionManager* manager = WriteNextStateStart();
  JackLog("JackGraphManager::ConnectRefNum cur_index = %u ref1 = %d ref2 = %d\n", GetCurrentIndex(),
          ref1, ref2);
  manager->DirectConnect(ref1, ref2);
  WriteNextStateStop();
}

void JackGraphManager::DirectDisconnect(int ref1, int ref2) {
  JackConnectionManager* manager = WriteNextStateStart();
  JackLog("JackGraphManager::DisconnectRefNum cur_index = %u ref1 = %d ref2 = %d\n",
          GetCurrentIndex(), ref1, ref2);
  manager->DirectDisconnect(ref1, ref2);
  WriteNextStateStop();
}

bool JackGraphManager::IsDirectConnection(int ref1, int ref2) const {
  // Answers for the running cycle: an edge made by DirectConnect shows here only after the switch.
  // Deactivate must know sooner and asks the written state itself.
  return ReadCurrentState()->IsDirectConnection(ref1, ref2);
}

void JackGraphManager::Activate(int refnum) {
  // The outer pair joins both edges into one change. With only the first, the client would run but
  // the cycle's end wouldn't wait for it.
  WriteNextStateStart();
  DirectConnect(CYCLE_DRIVER, refnum);
  DirectConnect(refnum, CYCLE_DRIVER);
  WriteNextStateStop();
}

void JackGraphManager::Deactivate(int refnum) {
  const JackConnectionManager* manager = WriteNextStateStart();
  // Edges that come from ports go first; those that Activate made follow.
  DisconnectAllPorts(refnum);
  const int edges[][2] = {{refnum, CYCLE_DRIVER}, {CYCLE_DRIVER, refnum}};
  for (const auto [ref1, ref2] : edges) {
    if (!manager->IsDirectConnection(ref1, ref2)) {
      JackLog("JackServer::Deactivate: client = %d was not activated \n", refnum);
    }
    // The same edge may have been added several times, and each call takes away one. `manager` is
    // the state that the nested calls change, so the condition sees their effect.
    while (manager->IsDirectConnection(ref1, ref2)) {
      DirectDisconnect(ref1, ref2);
    }
  }
  WriteNextStateStop();
}

// The cycle.

bool JackGraphManager::RunNextGraph() {
  // The switch comes before the reset, so that the activations are counted from the connections
  // this cycle will use.
  const bool switched = TrySwitchState();
  RunCurrentGraph();
  return switched;
}

// Doesn't try to switch, so written changes go on waiting.
void JackGraphManager::RunCurrentGraph() { ReadCurrentState()->ResetGraph(fClientTiming); }

bool JackGraphManager::IsFinishedGraph() const {
  // Activate gives a client an edge to CYCLE_DRIVER, so this count reaches 0 when those clients
  // have resumed.
  return ReadCurrentState()->GetActivation(CYCLE_DRIVER) == 0;
}

int JackGraphManager::SuspendRefNum(int refnum, JackSynchro** table, long time_out_usecs) {
  return ReadCurrentState()->SuspendRefNum(refnum, table, fClientTiming, time_out_usecs);
}

int JackGraphManager::ResumeRefNum(int refnum, JackSynchro** table) {
  return ReadCurrentState()->ResumeRefNum(refnum, table, fClientTiming);
}

void JackGraphManager::SilenceOutputs(int refnum) {
  for (const jack_port_id_t port : PortList(ReadCurrentState()->GetOutputPorts(refnum))) {
    // Clears the whole buffer, since the length of the period isn't known here.
    std::fill_n(GetBuffer(port), BUFFER_SIZE_MAX, 0.0f);
  }
}

jack_default_audio_sample_t* JackGraphManager::GetBuffer(jack_port_id_t port_index) {
  return GetPort(port_index)->GetBuffer();
}

jack_default_audio_sample_t* JackGraphManager::GetBuffer(jack_port_id_t port_index,
                                                         jack_nframes_t nframes) {
  // A port's buffer has room for BUFFER_SIZE_MAX samples, and mixing writes nframes of them.
  if (nframes > BUFFER_SIZE_MAX) {
    JackLog("JackGraphManager::AssertBufferSize frames = %u\n", nframes);
    assert(nframes <= BUFFER_SIZE_MAX);
  }
  JackPort* port = GetPort(port_index);
  // Ties and released ports are dealt with in GetOutputBuffer; only an input in use has sources to
  // collect.
  if (!port->IsUsed() || port->Flags() & JackPortIsOutput) {
    return GetOutputBuffer(port_index, nframes);
  }

  const auto& sources = ReadCurrentState()->GetConnections(port_index);
  const int count = sources.GetItemCount();
  // A single source is handed out without copying. The caller must not write to it: it is the
  // output's own buffer, and other inputs may read it too.
  if (count == 1) {
    return GetOutputBuffer(sources.GetItem(0), nframes);
  }
  jack_default_audio_sample_t* mix = port->GetBuffer();
  if (count == 0) {
    std::fill_n(mix, nframes, 0.0f);
  } else {
    // The first source is copied over what the last cycle left and the others are added: with
    // three sources, one copy and two mixes.
    std::copy_n(GetOutputBuffer(sources.GetItem(0), nframes), nframes, mix);
    for (int i = 1; i < count; i++) {
      JackPort::MixBuffer(mix, GetOutputBuffer(sources.GetItem(i), nframes), nframes);
    }
  }
  return mix;
}

/// `port_index` may come from a list that is being written.
jack_default_audio_sample_t* JackGraphManager::GetOutputBuffer(jack_port_id_t port_index,
                                                               jack_nframes_t nframes) {
  // Follows the ties to the port that makes the sound: if 7 is tied to 5 and 5 to 3, all three
  // give the buffer of 3. The limit on hops ends the walk even if the ties form a ring, and the
  // index is checked before each use.
  for (int hops = 0; hops < PORT_NUM && port_index < PORT_NUM; hops++) {
    const jack_port_id_t tied = fPortArray[port_index].GetTied();
    if (tied == NO_PORT) {
      break;
    }
    port_index = tied;
  }
  // The walk may have ended on an index out of range, so that is checked once more before the
  // array is read.
  if (port_index < PORT_NUM && fPortArray[port_index].IsUsed()) {
    return fPortArray[port_index].GetBuffer();
  }
  JackLog("JackGraphManager::GetBuffer : port = %u is released state\n", port_index);
  // Cleared each time: a client may write where it has no port any more.
  jack_default_audio_sample_t* silence = fPortArray[0].GetBuffer();
  std::fill_n(silence, nframes, 0.0f);
  return silence;
}

// Questions.

jack_port_id_t JackGraphManager::GetPort(const char* name) const {
  for (jack_port_id_t i = 0; i < PORT_NUM; i++) {
    // A released port may still have a name, so only ports in use count.
    if (fPortArray[i].IsUsed() && strcmp(fPortArray[i].GetName(), name) == 0) {
      return i;
    }
  }
  return NO_PORT;
}

const char** JackGraphManager::GetPorts(const char* port_name_pattern,
                                        const char* type_name_pattern, unsigned long flags) const {
  const Pattern name(port_name_pattern), type(type_name_pattern);
  // Audio is the only type there is, so one test of the pattern decides for all ports.
  if (!type.Matches(JACK_DEFAULT_AUDIO_TYPE)) {
    return nullptr;
  }
  for (;;) {
    // The names are gathered between two looks at the index. If the state was switched in between,
    // the list is thrown away and gathered anew.
    const uint16_t index = GetCurrentIndex();
    const char** names = NewNameList(PORT_NUM);
    if (!names) {
      return nullptr;
    }
    int count = 0;
    for (const JackPort& port : fPortArray) {
      // All the wanted flags must be set: output and physical together leave out an output that
      // isn't physical. With 0 any port passes.
      if (port.IsUsed() && (port.Flags() & flags) == flags && name.Matches(port.GetName())) {
        names[count++] = port.GetName();
      }
    }
    if (index == GetCurrentIndex() && count > 0) {
      return names;
    }
    free(names);
    // An empty list counts as an answer only if the state stayed the same.
    if (index == GetCurrentIndex()) {
      return nullptr;
    }
    JackLog("JackGraphManager::GetPorts retry... \n");
  }
}

const char** JackGraphManager::GetConnections(jack_port_id_t port_index) const {
  AssertPort(port_index);
  // Only the list is copied inside the consistent read; memory and names come afterwards, so
  // repeating the read would leak nothing.
  const PortList ports = ReadConsistent([&](const JackConnectionManager& manager) {
    return PortList(manager.GetConnections(port_index));
  });
  const char** names = ports.count > 0 ? NewNameList(CONNECTION_NUM) : nullptr;
  if (names) {
    // Writes as many names as there are ports; the cleared entries after them close the list.
    std::transform(ports.begin(), ports.end(), names,
                   [&](jack_int_t port) { return fPortArray[port].GetName(); });
  }
  return names;
}

int JackGraphManager::GetConnectionsNum(jack_port_id_t port_index) const {
  AssertPort(port_index);
  return ReadCurrentState()->GetConnections(port_index).GetItemCount();
}

bool JackGraphManager::ConnectedTo(jack_port_id_t port_src, const char* port_name) const {
  JackLog("JackGraphManager::ConnectedTo port_src = %u port_name = %s\n", port_src, port_name);
  AssertPort(port_src);
  const jack_port_id_t port_dst = GetPort(port_name);
  // NO_PORT is no index and must not reach IsConnected.
  if (port_dst == NO_PORT) {
    jack_error("Unknown destination port port_name = %s", port_name);
    return false;
  }
  // Reads the current state: a new connection is seen only after the switch.
  return ReadCurrentState()->IsConnected(port_src, port_dst);
}

jack_nframes_t JackGraphManager::GetTotalLatency(jack_port_id_t port_index) const {
  JackLog("JackGraphManager::GetTotalLatency port_index = %u\n", port_index);
  AssertPort(port_index);
  return ReadConsistent([&](const JackConnectionManager& manager) {
    return GetTotalLatencyAux(manager, port_index);
  });
}

/// The longest way on from a port has at most 8 hops, ends at a terminal port and never turns back.
/// So each port needs its longest way, and the longest one that begins with another neighbour, for
/// each number of hops that are left.
jack_nframes_t JackGraphManager::GetTotalLatencyAux(const JackConnectionManager& manager,
                                                    jack_port_id_t port_index) const {
  struct Ways {
    jack_nframes_t longest = 0, other = 0;
    jack_port_id_t first = NO_PORT;  // where the longest one begins
  };
  // With no hops left there is no way on, so all start at 0.
  Ways ways[PORT_NUM];
  for (int hops = 1; hops <= 8; hops++) {
    // A round reads only the results of the one before. Written in place, a way could grow by
    // several hops in one round.
    Ways longer[PORT_NUM];
    for (jack_port_id_t port = 0; port < PORT_NUM; port++) {
      Ways& best = longer[port];
      for (const jack_port_id_t next : PortList(manager.GetConnections(port))) {
        jack_nframes_t latency = fPortArray[next].GetLatency();
        if (!(fPortArray[next].Flags() & JackPortIsTerminal)) {
          // Lists hold both directions, so the neighbour's longest way may lead back here; then
          // its second one counts. With 1 - 2 - 3 in a row and latencies 10, 20 and 30, port 1
          // gets 20 + 30 = 50 on from it and 60 in all, however many rounds follow.
          latency += ways[next].first == port ? ways[next].other : ways[next].longest;
        }
        // The first neighbour is taken even with a latency of 0; otherwise `first` would stay
        // empty and turning back would go unnoticed.
        if (best.first == NO_PORT || latency > best.longest) {
          // The old longest way moves to second place. It begins with another neighbour, as each
          // one is looked at once.
          best = {latency, best.longest, next};
        } else {
          best.other = std::max(best.other, latency);
        }
      }
    }
    std::copy(std::begin(longer), std::end(longer), ways);
  }
  // The port's own latency isn't part of its ways and is added here.
  return fPortArray[port_index].GetLatency() + ways[port_index].longest;
}

int JackGraphManager::RequestMonitor(jack_port_id_t port_index, bool onoff) {
  JackPort* port = GetPort(port_index);
  port->RequestMonitor(onoff);
  if (port->Flags() & JackPortIsInput) {
    // Goes one step only: the sources are asked directly, not through this method, and an output
    // asks nobody else.
    for (const jack_port_id_t source : PortList(ReadCurrentState()->GetConnections(port_index))) {
      fPortArray[source].RequestMonitor(onoff);
    }
  }
  return 0;
}

int JackGraphManager::TiePort(jack_port_id_t port_src, jack_port_id_t port_dst) {
  JackPort* dst = GetPort(port_dst);
  // Only if both ports have the output flag does it survive the two ands.
  bool good = GetPort(port_src)->Flags() & dst->Flags() & JackPortIsOutput;
  jack_port_id_t port = port_src;
  for (int hops = 0; good && port < PORT_NUM; hops++) {
    // Walks the ties on from the source and refuses if it meets the destination. With 5 tied to 7,
    // tying 7 to 5 goes from 5 to 7 and stops; tying a port to itself fails at the first step.
    // NO_PORT ends the walk, as it isn't below PORT_NUM.
    good = port != port_dst && hops < PORT_NUM;
    port = fPortArray[port].GetTied();
  }
  if (good) {
    return dst->Tie(port_src);
  }
  jack_error("Cannot tie port %s to port %s", dst->GetName(), fPortArray[port_src].GetName());
  return -1;
}

int JackGraphManager::CheckPort(jack_port_id_t port_index) const {
  const JackPort* port = GetPort(port_index);
  // Only reports the lock. Disconnect and DisconnectAll don't look at it, so a caller that must
  // respect locks asks here first.
  if (!port->IsLocked()) {
    return 0;
  }
  jack_error("Port %s is locked against connection changes", port->GetName());
  return -1;
}

int JackGraphManager::CheckPorts(jack_port_id_t port_src, jack_port_id_t port_dst) const {
  const JackPort *src = GetPort(port_src), *dst = GetPort(port_dst);
  // Connect checks neither directions nor locks, so this comes before it. Only the first reason
  // found is reported, directions before locks.
  if (!(dst->Flags() & JackPortIsInput)) {
    jack_error("Destination port in attempted (dis)connection of %s and %s is not an input port",
               src->GetName(), dst->GetName());
  } else if (!(src->Flags() & JackPortIsOutput)) {
    jack_error("Source port in attempted (dis)connection of %s and %s is not an output port",
               src->GetName(), dst->GetName());
  } else if (src->IsLocked()) {
    jack_error("Source port %s is locked against connection changes", src->GetName());
  } else if (dst->IsLocked()) {
    jack_error("Destination port %s is locked against connection changes", dst->GetName());
  } else {
    return 0;
  }
  return -1;
}

int JackGraphManager::CheckPorts(const char* port_src_name, const char* port_dst_name,
                                 jack_port_id_t* port_src, jack_port_id_t* port_dst) const {
  JackLog("JackGraphManager::CheckConnect src_name = %s dst_name = %s\n", port_src_name,
          port_dst_name);
  *port_src = GetPort(port_src_name);
  // On this return `port_dst` hasn't been set.
  if (*port_src == NO_PORT) {
    jack_error("Unknown source port in attempted (dis)connection src_name [%s] dst_name [%s]",
               port_src_name, port_dst_name);
    return -1;
  }
  *port_dst = GetPort(port_dst_name);
  if (*port_dst == NO_PORT) {
    jack_error("Unknown destination port in attempted (dis)connection src_name [%s] dst_name [%s]",
               port_src_name, port_dst_name);
    return -1;
  }
  // Both indexes are set by now, even if this check refuses the pair.
  return CheckPorts(*port_src, *port_dst);
}

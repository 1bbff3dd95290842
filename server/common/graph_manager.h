#pragma once

#include <jack/types.h>

#include <string>
#include <vector>

#include "common/atomic_state.h"
#include "common/connection_manager.h"
#include "common/constants.h"
#include "common/port.h"
#include "common/shm.h"

/// The process graph that the server shares with its clients: the ports, and two copies of their
/// connections. The server changes one copy, at the next cycle everybody goes over to it.
///
/// Port indexes must be below PORT_NUM and refnums below CLIENT_NUM: that is asserted. Answers are
/// 0, or -1 after reporting the reason.
class JackGraphManager : public JackShmMem, public JackAtomicState<JackConnectionManager> {
 public:
  // Changes, by one thread of the server at a time. They take effect at the next cycle.

  /// Answers NO_PORT when there is no room. The rest is as in JackPort::Allocate.
  jack_port_id_t AllocatePort(int refnum, const char* port_name, unsigned flags,
                              const char* client_name = "");
  void ReleasePort(jack_port_id_t port_index);
  /// Disconnects the port and takes it from its owner `refnum`; ReleasePort follows.
  int RemovePort(int refnum, jack_port_id_t port_index);
  /// Removes and releases them, and answers which they were.
  std::vector<jack_port_id_t> RemoveAllPorts(int refnum);

  /// Answers EEXIST when the ports are connected already.
  int Connect(jack_port_id_t port_src, jack_port_id_t port_dst);
  int Disconnect(jack_port_id_t port_src, jack_port_id_t port_dst);
  void DisconnectAll(jack_port_id_t port_index);
  void DisconnectAllPorts(int refnum);
  /// The connections of all ports of a client.
  struct Connection {
    std::string src, dst;  // full names
  };
  std::vector<Connection> GetConnectionsOf(int refnum) const;

  void InitRefNum(int refnum);
  /// `ref1` must finish before `ref2` runs, whatever their ports.
  void DirectConnect(int ref1, int ref2);
  void DirectDisconnect(int ref1, int ref2);
  bool IsDirectConnection(int ref1, int ref2) const;
  /// Puts the client into the cycle, after its start and before its end.
  void Activate(int refnum);
  void Deactivate(int refnum);

  /// The refnum of the port's owner, or -1.
  int GetOutputRefNum(jack_port_id_t port_index) const;
  int GetInputRefNum(jack_port_id_t port_index) const;

  // The driver's thread.

  /// Begins a cycle with the connections as they are written now; answers whether they changed.
  bool RunNextGraph();
  /// Begins a cycle with the connections of the one before.
  void RunCurrentGraph();
  bool IsFinishedGraph() const;

  // The clients' real-time threads. `table` holds the wake-up objects by refnum.

  /// Waits until it's the client's turn; -1 when it isn't within the time-out.
  int SuspendRefNum(int refnum, JackSynchro** table, long time_out_usecs);
  /// The client is done with this cycle: wakes those that wait for it.
  int ResumeRefNum(int refnum, JackSynchro** table);
  /// This cycle's samples of a port: the sum of what is connected to an input, or an output's own.
  jack_default_audio_sample_t* GetBuffer(jack_port_id_t port_index, jack_nframes_t nframes);
  /// For a cycle that the client doesn't play in.
  void SilenceOutputs(int refnum);

  // Any thread of any process.

  JackClientTiming* GetClientTiming(int refnum) { return &fClientTiming[refnum]; }
  JackPort* GetPort(jack_port_id_t port_index);
  const JackPort* GetPort(jack_port_id_t port_index) const;
  /// The port of that full name, or NO_PORT.
  jack_port_id_t GetPort(const char* name) const;
  jack_default_audio_sample_t* GetBuffer(jack_port_id_t port_index);

  /// A list for free() of names that belong to the ports, closed by a null; null when there is no
  /// match. Patterns are extended regular expressions, null or empty ones match all.
  const char** GetPorts(const char* port_name_pattern, const char* type_name_pattern,
                        unsigned long flags) const;
  /// The same for the ports that are connected to this one.
  const char** GetConnections(jack_port_id_t port_index) const;
  int GetConnectionsNum(jack_port_id_t port_index) const;
  bool ConnectedTo(jack_port_id_t port_src, const char* port_name) const;

  /// The port's latency and that of the longest way on from it.
  jack_nframes_t GetTotalLatency(jack_port_id_t port_index) const;
  /// Also asks what is connected to an input port.
  int RequestMonitor(jack_port_id_t port_index, bool onoff);
  /// `dst` gives out the sound of `src`, both output ports. Refuses a ring.
  int TiePort(jack_port_id_t port_src, jack_port_id_t port_dst);

  /// Whether the connection of these ports may be changed.
  int CheckPorts(jack_port_id_t port_src, jack_port_id_t port_dst) const;
  /// Also looks up the names.
  int CheckPorts(const char* port_src_name, const char* port_dst_name, jack_port_id_t* port_src,
                 jack_port_id_t* port_dst) const;
  /// Whether the port's connections may be changed.
  int CheckPort(jack_port_id_t port_index) const;

 private:
  static void AssertPort(jack_port_id_t port_index);
  void DisconnectAux(JackConnectionManager* manager, jack_port_id_t port_src,
                     jack_port_id_t port_dst);
  void DisconnectAllAux(JackConnectionManager* manager, jack_port_id_t port_index);
  jack_default_audio_sample_t* GetOutputBuffer(jack_port_id_t port_index, jack_nframes_t nframes);
  jack_nframes_t GetTotalLatencyAux(const JackConnectionManager& manager,
                                    jack_port_id_t port_index) const;

  JackPort fPortArray[PORT_NUM];
  JackClientTiming fClientTiming[CLIENT_NUM];
};

#pragma once

#include <jack/types.h>

#include <atomic>
#include <functional>
#include <memory>
#include <mutex>

#include "common/channels.h"
#include "common/client_interface.h"
#include "common/constants.h"
#include "common/control.h"
#include "common/graph_manager.h"
#include "common/synchro.h"
#include "core/engine_timing.h"
#include "core/stand_in.h"

class JackExternalClient;

/// The server's bookkeeper of clients, and the step that the master driver runs once a period.
///
/// Process() and NotifyXRun(jack_time_t) belong to the driver's thread: they take no lock and never
/// wait. Every other call may come from any thread; GetLock() lets one in at a time, and a caller
/// that needs several calls to belong together holds it around them. Calls answer 0, or -1 (or the
/// graph's own error number) after reporting the reason.
class JackEngine {
 public:
  /// `clientLeft` is called with the lock held when a client has gone or was given up.
  JackEngine(JackGraphManager* manager, JackSynchro** table, JackEngineControl* control,
             std::function<void(int refnum)> clientLeft);
  ~JackEngine();

  /// Connects to the server's own request socket, which must listen already.
  int Open();
  int Close();

  /// What the server goes by. Changes are for the time in which no driver runs.
  const JackEngineSettings& GetSettings() const { return fSettings; }
  /// Also tells the clients' processes.
  void SetSettings(const JackEngineSettings& settings);

  bool ClientCheckName(const char* name) const;
  /// True when `refnum` is one of the table's and in use.
  bool IsClient(int refnum) const;

  /// Opens a client of another process; hands back the registry indexes of its shared records.
  int ClientExternalOpen(const char* name, int* refnum, int* sharedEngine, int* sharedClient,
                         int* sharedGraphManager);
  int ClientExternalClose(int refnum);

  /// Opens a driver or a client inside this process. `client` stays its owner's.
  int ClientInternalOpen(const char* name, int* refnum, JackEngineControl** control,
                         JackGraphManager** manager, JackClientInterface* client);
  int ClientInternalClose(int refnum);
  /// The same without waiting for a cycle, for drivers.
  int ClientInternalCloseIm(int refnum);

  int ClientActivate(int refnum);
  int ClientDeactivate(int refnum);
  /// Takes a client out of the graph whose process has ended, and closes it.
  void ClientDied(int refnum);

  /// `portIndex` becomes NO_PORT on failure. `bufferSize` is not used.
  int PortRegister(int refnum, const char* name, unsigned flags, unsigned bufferSize,
                   jack_port_id_t* portIndex);
  int PortUnRegister(int refnum, jack_port_id_t portIndex);
  int PortConnect(int refnum, const char* src, const char* dst);
  int PortConnect(int refnum, jack_port_id_t src, jack_port_id_t dst);
  int PortDisconnect(int refnum, const char* src, const char* dst);
  /// A `dst` of 0xffff means every connection of `src`.
  int PortDisconnect(int refnum, jack_port_id_t src, jack_port_id_t dst);

  int SetTimebaseCallback(int refnum, int conditional);
  int ReleaseTimebase(int refnum);

  /// One period. False while the graph of an earlier period is still waited for: then the clients
  /// are not to be started.
  bool Process(jack_time_t callbackUsecs);
  /// Before the device plays what the clients have made: who isn't done is silent, or the period
  /// before would sound again.
  void SilenceLate();
  /// Until when all drivers together wait for the clients of the present period; microseconds of
  /// the monotonic clock.
  jack_time_t GetDeadline() const { return fDeadline; }
  /// For the driver's thread, while it waits for the clients.
  void LookForIdleClients() { fStandIn.LookForIdle(); }
  /// After the device lost sound; tells the clients by way of the request thread.
  void NotifyXRun(jack_time_t callbackUsecs);

  void NotifyXRun(int refnum);  // ALL_CLIENTS for everybody
  void NotifyGraphReorder();
  void NotifyBufferSize(jack_nframes_t frames);
  void NotifyFreewheel(bool onoff);
  void NotifyPortRegistation(jack_port_id_t portIndex, bool onoff);
  void NotifyActivate(int refnum);
  void ZombifyClient(int refnum);

  /// Whether a driver runs the cycle. Without one nobody waits for it.
  void SetRunning(bool running);

  std::recursive_mutex& GetLock() { return fLock; }

  void PrintState() const;

  static constexpr int ALL_CLIENTS = -1;

 private:
  int Allocate() const;
  /// A refnum for a new client of that name, or -1.
  int BeginClient(const char* name);
  int ExternalOpenAux(JackExternalClient* client, const char* name, int refnum, int* sharedClient);
  void EnterClient(int refnum, JackClientInterface* client, int process);
  void ClientCloseAux(int refnum, bool wait);
  int CloseInternal(int refnum, bool wait);
  /// Waits until the graph runs as it is written now; the driver's thread no longer uses what was
  /// taken out of it. False when that thread hangs.
  bool WaitForSwitch();
  /// The same; false after `usecs` microseconds.
  bool WaitForSwitch(jack_time_t usecs);
  bool IsActivated(int refnum) const { return (fActivated >> refnum & 1) != 0; }
  /// Takes a member out of the graph, from the next cycle on.
  void LeaveGraph(int refnum);

  /// Tells one client about another one and answers what it answers; 0 for one that has ended. One
  /// that ignores a newcomer, or has read nothing for so long that it can't be told more, is given
  /// up.
  int Tell(int receiver, int refnum, const char* name, int event, int sync, int value);
  /// Lets the others go on without a client that has not gone.
  void GiveUp(int refnum);
  void NotifyClient(int refnum, int event, int sync, int value);
  void NotifyClients(int event, int sync, int value);
  int NotifyAddClient(JackClientInterface* newClient, const char* name, int refnum);

  void ProcessNext(jack_time_t callbackUsecs);
  void ProcessCurrent(jack_time_t callbackUsecs);
  void CheckXRun(jack_time_t callbackUsecs);

  JackGraphManager* const fGraphManager;
  JackEngineControl* const fEngineControl;
  JackSynchro** const fSynchroTable;
  JackEngineSettings fSettings;

  // The clients by refnum. Their records say the same, but they can write there.
  JackClientInterface* fClientTable[CLIENT_NUM] = {};
  char fNames[CLIENT_NUM][CLIENT_NAME_SIZE] = {};
  std::atomic<uint64_t> fActivated = 0;  // members of the graph, a bit each; without the drivers
  uint64_t fGivenUp = 0;                 // the same for those that don't answer any more

  const std::function<void(int refnum)> fClientLeft;
  std::unique_ptr<JackServerNotifyChannelInterface> fChannel;
  std::unique_ptr<JackSyncInterface> fSignal;  // once a cycle
  std::unique_ptr<JackEngineTiming> fEngineTiming;
  StandIn fStandIn;
  std::atomic<jack_time_t> fLastSwitchUsecs = 0;
  std::atomic<uint32_t> fCycle = 0;  // graphs started
  jack_time_t fDeadline = 0;         // the driver's thread's
  bool fRunning = false;             // a driver runs the cycle
  mutable std::recursive_mutex fLock;
};

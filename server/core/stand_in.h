#pragma once

#include <atomic>
#include <memory>
#include <mutex>

#include "common/channels.h"
#include "common/constants.h"
#include "common/control.h"
#include "common/graph_manager.h"

/// Plays the part of clients that don't play it themselves, in silence. So a process that is killed
/// or stopped in the middle of a period costs the others nothing, and one that hangs a single
/// time-out. A client that comes back plays on.
class StandIn : public JackRunnableInterface {
 public:
  StandIn(JackGraphManager* manager, JackSynchro** table);
  ~StandIn() override;

  /// With a `priority` above 0 in real time.
  int Start(int priority);
  void Stop();

  /// Takes over from this client as soon as its process has ended; 0 stands for this process.
  void Watch(int refnum, JackClientControl* control, int process);
  /// Leaves the client alone from now on; its record may go.
  void Forget(int refnum);
  /// The clients for whom somebody else has to play at present, a bit each. Takes no lock.
  uint64_t GetAbsent() const { return fAbsent; }

  /// Takes over until the client wakes the next time.
  void TakeOver(int refnum);
  /// For the driver's thread, when a period has not been finished in time: remembers the clients
  /// that it waits for. Before the graph is started or armed anew, which hides them.
  void NoteLate();
  /// For the driver's thread, before it gives up the period: takes over from them.
  void TakeOverLate();
  /// For the driver's thread, while a period takes long: takes over from clients whose real-time
  /// thread has been killed, as on a busy machine their processes end much later, or stopped.
  void LookForIdle();

 private:
  struct Client {
    JackClientControl* control = nullptr;
    int id = 0;              // of its process
    int process = -1;        // a descriptor that becomes readable at its end
    jack_time_t absent = 0;  // since when; 0: it plays itself
  };

  bool Execute() override;
  void WakeUp() override;
  static bool IsIdle(const Client& client);

  // With fLock held.
  void Hear(int event);
  void HearDriver();
  /// Plays for the client from now on, until it wakes after the time `since`.
  void Replace(int refnum, jack_time_t since);
  void GiveBack(int refnum);
  /// If it's the client's turn.
  void Play(int refnum);

  JackGraphManager* const fGraphManager;
  JackSynchro** const fSynchroTable;
  const std::unique_ptr<JackThread> fThread;
  const int fEvents;  // epoll: fWake, the ends of processes, and the turns of who is absent
  const int fWake;
  std::atomic<uint64_t> fLate = 0;  // refnums, from the driver's thread
  std::atomic<bool> fLook = false;
  std::atomic<uint64_t> fAbsent = 0;  // for the driver's thread
  uint64_t fAwaited = 0;              // the same, the driver's thread's own
  std::mutex fLock;                   // guards fClients
  Client fClients[CLIENT_NUM];
};

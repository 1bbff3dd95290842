/*
 * Runs one client on three kinds of threads. Application threads send requests through the channel
 * and get the answer in place; the real-time thread passes through Init once and then repeats
 * Execute, which waits for the graph, plays and wakes the next ones; the notifying thread enters
 * at ClientNotify and calls the application back. They meet in the client's control record and in
 * flags such as fLeaving, fClosing, fAsked and fCatchesUp. Activation starts the thread before the
 * server is asked to add the client, and deactivation takes the client out of the graph before the
 * thread is stopped.
 */
#include "common/client.h"

#include <unistd.h>

#include <cerrno>
#include <string>
#include <thread>
#include <utility>

#include "basics/denormals.h"
#include "common/control.h"
#include "common/graph_manager.h"
#include "common/log.h"
#include "common/synchro.h"
#include "common/time.h"

namespace {

constexpr long kForever = -1;
constexpr size_t kLongestPortName = 255;

// The client whose callback this thread is in, and the one whose real-time thread this is.
thread_local const JackClient* callback_client = nullptr;
thread_local const JackClient* real_time_client = nullptr;

// Puts the earlier client back rather than null, because scopes nest: ShutDown opens a second one
// inside ClientNotify, and after it InNotification must still be true.
struct CallbackScope {
  explicit CallbackScope(const JackClient* client)
      : before(std::exchange(callback_client, client)) {}
  ~CallbackScope() { callback_client = before; }
  const JackClient* const before;
};

/// The real-time thread may be about to call the old callback: it must never see that one with the
/// new argument, nor the other way round.
template <typename Callback>
void Replace(std::atomic<Callback>& callback, Callback value, std::atomic<void*>& arg,
             void* value_arg) {
  callback = nullptr;
  arg = value_arg;
  callback = value;
}

/// A callback and its argument as they belong together; empty while they change.
template <typename Callback>
std::pair<Callback, void*> Load(const std::atomic<Callback>& callback,
                                const std::atomic<void*>& arg) {
  // The second look at the callback, after the argument, catches a Replace in between. If A with
  // argument 1 gives way to B with argument 2, the reads may yield A and 2, but then the callback
  // is null or B by now, and the caller gets null.
  const Callback value = callback;
  void* const value_arg = arg;
  return {callback == value ? value : nullptr, value_arg};
}

}  // namespace

JackClient::JackClient(JackSynchro** table)
    : fSynchroTable(table), fThread(JackGlobals::fInstance->MakeThread(this)) {}

JackClient::~JackClient() = default;

int JackClient::GetRefNum() const {
  const JackClientControl* control = GetClientControl();
  // -1 stands for a client that has no control record yet or any more.
  return control ? static_cast<int>(control->fRefNum) : -1;
}

bool JackClient::IsActive() const {
  const JackClientControl* control = GetClientControl();
  return control && control->fActive;
}

pthread_t JackClient::GetThreadID() { return fThread->GetThreadID(); }

bool JackClient::InCallback() const { return callback_client == this || real_time_client == this; }

bool JackClient::InRealTimeThread() { return real_time_client != nullptr; }

bool JackClient::InNotification() { return callback_client != nullptr; }

template <typename Send>
int JackClient::Request(Send send) {
  // A channel method that returns without touching the result thus counts as failed.
  int result = -1;
  send(GetRefNum(), &result);
  return result;
}

int JackClient::Close() {
  // The first caller does the work and later ones wait for its result. A callback or the client's
  // real-time thread must not wait, as it could hold up the very close it waits for; it gets the
  // result as it stands.
  if (fClosing.exchange(true)) {
    if (!InCallback()) {
      fClosed.wait(false);
    }
    return fCloseResult;
  }
  JackLog("JackClient::Close ref = %ld\n", static_cast<long>(GetRefNum()));
  Deactivate();
  // Deactivate stops the thread of an active client only, so one that was left over from earlier
  // is stopped here, before the server drops the client.
  StopThread();
  fCloseResult = Request([this](int ref, int* result) { fChannel->ClientClose(ref, result); });
  fChannel->Stop();
  fChannel->Close();
  // Set after the result is stored and the channel is closed, since this is what releases the
  // waiting callers and WaitForThreads.
  fClosed = true;
  fClosed.notify_all();
  return fCloseResult;
}

void JackClient::WaitForThreads() {
  // Returns only after some thread has gone through Close. If that was the real-time thread, it
  // could not kill itself, so StopThread runs again from here. Taking both locks then lets a
  // running activation and a running notification finish.
  fClosed.wait(false);
  StopThread();
  fChannel->Stop();
  const std::scoped_lock last_calls(fActivating, fNotifying);
}

// The real-time thread.

int JackClient::StartThread() {
  JackEngineControl* control = GetEngineControl();
  JackLog("JackClient::StartThread : period = %ld computation = %ld constraint = %ld\n",
          static_cast<long>(control->fPeriod / 1000),
          static_cast<long>(control->fComputation / 1000),
          static_cast<long>(control->fConstraint / 1000));
  if (real_time_client == this) {  // Deactivated by its own callback, which now thinks again.
    // Execute looks at this flag after each wake-up. Clearing it keeps the present thread in its
    // loop, so no second one is started.
    fLeaving = false;
    return 0;
  }
  // Who deactivated it while another thread was activating it may have been too early. The graph
  // would wait for a signal that is lost with the old thread.
  LeaveGraph();
  const std::lock_guard lock(fThreadLock);
  fThread->Kill();  // One that ended by itself.
  fLeaving = false;
  fSynchroTable[GetRefNum()]->Discard();
  fThread->SetParams(control->fPeriod, control->fComputation, control->fConstraint);
  if (fThread->Start() < 0) {
    jack_error("Start thread error");
    return -1;
  }
  // Remembers that freewheel mode was on, even if it ends before the client hears of it; JoinGraph
  // uses this to decide whether there is something to catch up on.
  fFreewheels = fFreewheels || control->fFreewheel;
  // Without real-time priority the client still works, so a failure is reported and the start goes
  // on.
  if (control->fRealTime && AcquireRealTime() < 0) {
    jack_error("AcquireRealTime error");
  }
  if (control->fMemoryLock) {
    JackGlobals::fInstance->MakeMemoryLocker()->LockJackMemory();
  }
  fThreadRuns.acquire();  // nobody shall wait for it in its first cycle
  return 0;
}

int JackClient::AcquireRealTime() {
  // One step below the engine's own value: an fPriority of 10 gives the client 9.
  return fThread->AcquireRealTime(GetEngineControl()->fPriority - 1);
}

void JackClient::StopThread() {
  // Raised before the kill, so that a thread which wakes up meanwhile leaves Execute instead of
  // playing. The real-time thread can't kill itself and relies on this flag alone.
  fLeaving = true;
  if (real_time_client != this) {
    const std::lock_guard lock(fThreadLock);
    fThread->Kill();
  }
}

void JackClient::WakeUp() { fSynchroTable[GetRefNum()]->Signal(); }

bool JackClient::Init() {
  real_time_client = this;
  GetClientControl()->fThread = gettid();
  // Lets StartThread return. By now the thread is marked as this client's and its id is recorded,
  // but the application's init callback is still to come, so a slow one doesn't delay the
  // activation.
  fThreadRuns.release();
  FlushDenormals();
  CallInitCallback();
  return true;
}

// Called from Init on the real-time thread and for kActivateClient on the notifying thread, so the
// application's callback runs in both and can prepare each of them.
void JackClient::CallInitCallback() {
  if (fInit && !fClosing) {
    JackLog("JackClient::Init calling client thread init callback\n");
    fInit(fInitArg);
  }
}

// One cycle: waits until the graph wakes this client, plays or stays silent, then wakes those that
// depend on it. False means that the thread is done.
bool JackClient::Execute() {
  JackClientControl* control = GetClientControl();
  const bool woken = GetGraphManager()->SuspendRefNum(GetRefNum(), fSynchroTable, kForever) >= 0;
  // Tested before the outcome of the wait, since a thread that is being stopped may come out of it
  // either way and that is no error to report.
  if (fLeaving) {
    return false;
  }
  if (!woken) {
    jack_error("SuspendRefNum error");
    jack_error("JackClient::Execute error name = %s", control->fName);
    fThread->DropRealTime();
    ShutDown();
    return false;
  }

  // Opens a new cycle for FinishCycle. A process callback that deactivates its client ends the
  // cycle early in LeaveGraph, and the call further down then does nothing.
  fFinished = false;
  bool go_on = true;
  // One that was stopped while the period changed may wake before its notification thread, and the
  // application isn't ready for the new length.
  if (control->fActive && !fCatchesUp && GetEngineControl()->fBufferSize == fFrames) {
    // Sync goes first so that the process callback finds the client's transport state settled;
    // timebase goes last because it fills in the position of the next cycle.
    CallSyncCallback();
    go_on = CallProcessCallback();
    CallTimebaseCallback();
  } else {
    JackLog("Process called for an inactive client\n");
    GetGraphManager()->SilenceOutputs(GetRefNum());  // else the last period would sound again
  }
  FinishCycle();  // A client that ends still lets the others go on.
  // The process callback asked to end. The cycle has been finished already, so nobody waits while
  // this thread closes the client, which it does for good.
  if (!go_on) {
    JackLog("JackClient::Execute end name = %s\n", control->fName);
    fThread->DropRealTime();
    Close();
  }
  return go_on;
}

void JackClient::FinishCycle() {
  // Wakes the next clients at most once per cycle, whether the cycle ends in Execute or earlier in
  // LeaveGraph. A second wake-up would count as one for a cycle that hasn't come.
  if (!fFinished) {
    fFinished = true;
    if (GetGraphManager()->ResumeRefNum(GetRefNum(), fSynchroTable) < 0) {
      jack_error("ResumeRefNum error");
    }
  }
}

// A missing callback counts as success; any answer but 0 makes Execute close the client.
bool JackClient::CallProcessCallback() { return !fProcess || fProcess(fFrames, fProcessArg) == 0; }

void JackClient::CallSyncCallback() {
  JackTransportEngine& transport = GetEngineControl()->fTransport;
  auto& state = GetClientControl()->fTransportState;
  const auto [sync, arg] = Load(fSync, fSyncArg);
  jack_position_t pos = {};

  // Moves the client's own transport state along with the engine's. A client without a sync
  // callback is ready at once. One with a callback is asked in each cycle while its state is
  // Starting: if it answers 0, 0 and 1, it becomes Rolling in the third.
  switch (const jack_transport_state_t engine_state = transport.GetState()) {
    case JackTransportStarting:
    case JackTransportRolling:
      if (!sync) {
        if (engine_state == JackTransportStarting) {
          state = JackTransportRolling;
        }
      } else if (state == JackTransportStarting) {
        transport.ReadCurrentPos(&pos);
        if (sync(engine_state, &pos, arg)) {
          state = JackTransportRolling;
        }
      }
      break;
    case JackTransportSynching:
      if (sync) {
        transport.ReadCurrentPos(&pos);
        // Here the callback is merely told of the new position; its answer isn't looked at, and
        // the client counts as stopped.
        sync(JackTransportStopped, &pos, arg);
        state = JackTransportStopped;
      }
      break;
    default:
      break;
  }
}

void JackClient::CallTimebaseCallback() {
  JackTransportEngine& transport = GetEngineControl()->fTransport;
  const auto [timebase, arg] = Load(fTimebase, fTimebaseArg);
  // Having a callback isn't enough: the server may have made another client the master since, and
  // two writers of the next position would overwrite each other.
  if (!timebase || transport.GetTimebaseMaster() != GetRefNum()) {
    return;
  }
  const jack_transport_state_t state = transport.GetState();
  if (state != JackTransportRolling && state != JackTransportSynching) {
    return;
  }
  // In the Synching state the callback is told that the transport is stopped and that the position
  // is new, so that it computes its fields afresh instead of continuing from the last period.
  const bool new_pos = state == JackTransportSynching;
  jack_position_t pos = {};
  transport.ReadNextPos(&pos);
  timebase(new_pos ? JackTransportStopped : JackTransportRolling, GetEngineControl()->fBufferSize,
           &pos, new_pos, arg);
  transport.WriteNextPos(pos);
}

// Notifications.

int JackClient::ClientNotify(int refnum, const char* name, int notify, int sync, int value) {
  // Keeps notifications one at a time. The scope below marks this thread, so that Activate and
  // Close, when the application calls them from a callback, don't wait for others.
  const std::lock_guard lock(fNotifying);
  const CallbackScope scope(this);
  switch (notify) {
    case kAddClient:
    case kRemoveClient:
      return ClientNotifyImp(refnum, name, notify, sync, value);
    case kActivateClient:
      JackLog("JackClient::kActivateClient name = %s ref = %ld \n", name,
              static_cast<long>(refnum));
      // The client was activated during freewheel mode or had missed its end. It hears the present
      // mode first, and only then does clearing fCatchesUp let Execute play.
      if (fCatchesUp && IsActive() && !fClosing) {
        NotifyActive(GetEngineControl()->fFreewheel ? kStartFreewheel : kStopFreewheel, 0);
      }
      fCatchesUp = false;
      CallInitCallback();
      return 0;
    case kStartFreewheel:
    case kStopFreewheel:
      // Done for inactive clients too, unlike the callback, because the table must fit the mode
      // when they are activated later.
      SetupDriverSync(notify == kStartFreewheel);
      break;
    case kZombifyClient:
      JackLog("JackClient::kZombifyClient name = %s ref = %ld \n", name, static_cast<long>(refnum));
      break;
    default:
      break;
  }
  const int result = IsActive() && !fClosing ? NotifyActive(notify, value) : 0;
  if (notify == kBufferSizeCallback) {
    // Stored after the application's callback has returned, since Execute takes equality with the
    // engine's size as the sign that the application is ready. An inactive client follows as well.
    fFrames = value;
  }
  return result;
}

int JackClient::ClientNotifyImp(int /*refnum*/, const char* /*name*/, int /*notify*/, int /*sync*/,
                                int /*value*/) {
  return 0;
}

// For xruns, graph order and buffer size the application's answer is passed back; the other
// notices yield 0 whatever happens.
int JackClient::NotifyActive(int notify, int value) {
  switch (notify) {
    case kXRunCallback:
      JackLog("JackClient::kXRunCallback\n");
      return fXrun ? fXrun(fXrunArg) : 0;
    case kGraphOrderCallback:
      JackLog("JackClient::kGraphOrderCallback\n");
      return fGraphOrder ? fGraphOrder(fGraphOrderArg) : 0;
    case kBufferSizeCallback:
      JackLog("JackClient::kBufferSizeCallback buffer_size = %ld\n", static_cast<long>(value));
      return fBufferSize ? fBufferSize(value, fBufferSizeArg) : 0;
    case kStartFreewheel:
      JackLog("JackClient::kStartFreewheel\n");
      // Tells a later JoinGraph which mode the application heard last. Real-time priority is given
      // up before the application hears of the start, and taken back after it has heard of the
      // end.
      fFreewheels = true;
      {
        // Released before the application's callback, which may deactivate the client and would
        // then need this lock in StopThread.
        const std::lock_guard lock(fThreadLock);
        fThread->DropRealTime();
      }
      if (fFreewheel) {
        fFreewheel(1, fFreewheelArg);
      }
      return 0;
    case kStopFreewheel: {
      JackLog("JackClient::kStopFreewheel\n");
      fFreewheels = false;
      if (fFreewheel) {
        fFreewheel(0, fFreewheelArg);
      }
      const std::lock_guard lock(fThreadLock);
      if (GetEngineControl()->fRealTime) {
        AcquireRealTime();
      }
      return 0;
    }
    case kPortRegistrationOn:
    case kPortRegistrationOff: {
      const bool on = notify == kPortRegistrationOn;
      JackLog("JackClient::kPortRegistration%s port_index = %ld\n", on ? "On" : "Off",
              static_cast<long>(value));
      if (fPortRegistration) {
        fPortRegistration(value, on, fPortRegistrationArg);
      }
      return 0;
    }
    case kZombifyClient:
      ShutDown();
      return 0;
    default:
      return 0;
  }
}

void JackClient::ShutDown() {
  JackLog("ShutDown\n");
  if (fClosing) {
    return;
  }
  // The exchange makes sure that the callback runs once, even if the server's notice and a failed
  // wait in Execute come together. The client is marked inactive first, so the application finds
  // it so inside the callback.
  if (const JackShutdownCallback shutdown = fShutdown.exchange(nullptr)) {
    const CallbackScope scope(this);
    if (JackClientControl* control = GetClientControl()) {
      control->fActive = false;
    }
    shutdown(fShutdownArg);
  }
}

void JackClient::SetupDriverSync(bool freewheel) {
  // Freewheel mode overrides the engine's setting: with fSyncMode off, the drivers' entries are in
  // flush mode in normal operation and leave it for as long as freewheeling lasts.
  const bool wait = freewheel || GetEngineControl()->fSyncMode;
  JackLog("JackClient::SetupDriverSync driver sem in %s mode\n", wait ? "normal" : "flush");
  for (int refnum = 0; refnum < DRIVER_NUM; refnum++) {
    fSynchroTable[refnum]->SetFlush(!wait);
  }
}

// The client's place in the server.

int JackClient::Activate() {
  JackLog("JackClient::Activate \n");
  if (IsActive()) {
    return 0;
  }
  // A callback or real-time thread, of whichever client, must not block on the lock or on a
  // running Deactivate. It leaves a request in fAsked, so 0 may mean that the activation is still
  // to come.
  if (InNotification() || InRealTimeThread()) {
    fAsked = true;
    return ActivateAsked();
  }
  {
    const std::lock_guard activating(fActivating);
    // Joining while a Deactivate is under way would let that call stop the new thread, so this
    // waits until the count is 0. Another thread may have joined meanwhile, hence the second
    // IsActive test.
    while (const int calls = fDeactivating) {
      fDeactivating.wait(calls);
    }
    if (const int result = IsActive() ? 0 : JoinGraph(); result < 0) {
      return result;
    }
  }
  // Serves a callback that asked while this thread held the lock. The lock must be free by now,
  // because ActivateAsked tries to take it itself.
  return ActivateAsked();
}

int JackClient::ActivateAsked() {
  int result = 0;
  while (fAsked && fDeactivating == 0) {
    const std::unique_lock activating(fActivating, std::try_to_lock);
    // Whoever holds the lock calls or repeats this loop after releasing it and will find fAsked
    // still set, so the request isn't lost. Likewise, with a Deactivate running, the last one to
    // end picks it up.
    if (!activating) {
      return 0;
    }
    if (fAsked.exchange(false) && !IsActive()) {
      result = JoinGraph();
    }
  }
  return result;
}

int JackClient::JoinGraph() {
  jack_nframes_t unknown = 0;
  // Takes the engine's size only while fFrames is still 0, on the first activation. Later the size
  // comes from ClientNotify, so that a change the application hasn't heard of isn't hidden.
  fFrames.compare_exchange_strong(unknown, GetEngineControl()->fBufferSize);
  if (fClosing || StartThread() < 0) {
    return -1;
  }
  // From here on it hears what the server tells, which may come before jack_activate returns. Only
  // active clients hear when freewheel mode begins or ends. One that has missed it must know before
  // it plays.
  GetClientControl()->fActive = true;
  fCatchesUp = GetEngineControl()->fFreewheel || fFreewheels;
  const int result =
      Request([this](int ref, int* result) { fChannel->ClientActivate(ref, result); });
  // The server refused: the thread was started ahead of the request and has to be stopped again.
  if (result < 0) {
    GetClientControl()->fActive = false;
    StopThread();
    return result;
  }
  // Callbacks set before the activation were merely stored. Setting them again, now that the
  // client is active, puts its transport state to Synching and asks the server for the timebase. A
  // refused timebase doesn't undo the activation.
  if (const auto [sync, arg] = Load(fSync, fSyncArg); sync) {
    SetSyncCallback(sync, arg);
  }
  if (const auto [timebase, arg] = Load(fTimebase, fTimebaseArg); timebase) {
    SetTimebaseCallback(fConditionnal, timebase, arg);
  }
  return 0;
}

int JackClient::Deactivate() {
  JackLog("JackClient::Deactivate \n");
  // Withdraws an activation that was asked for and not served yet. The count then holds off new
  // ones until this call is through.
  fAsked = false;
  fDeactivating++;
  int result = 0;
  if (IsActive()) {
    GetClientControl()->fActive = false;
    // The thread must go on until the server has taken the client out, or the graph would wait for
    // a client that no longer answers. Hence StopThread comes after.
    result = LeaveGraph();
    JackLog("JackClient::Deactivate res = %ld \n", static_cast<long>(result));
    StopThread();
  }
  fDeactivating--;
  fDeactivating.notify_all();
  ActivateAsked();
  return result;
}

int JackClient::LeaveGraph() {
  const auto leave = [this] {
    return Request([this](int ref, int* result) { fChannel->ClientDeactivate(ref, result); });
  };
  if (real_time_client != this) {
    return leave();
  }
  // The others wait for this thread in every cycle until the server has taken it out.
  FinishCycle();
  int result = -1;
  std::atomic<bool> left = false;
  // The request needs a thread of its own, since this one has to keep answering the graph until
  // the server is done. It plays silent cycles meanwhile.
  std::thread asking([&] {
    result = leave();
    // Set before the wake-up, so that the loop, once woken, sees it and ends. The loop tests it
    // again after waiting, because this wake-up is no cycle and must not be passed on to the
    // others.
    left = true;
    WakeUp();
  });
  while (!left) {
    if (GetGraphManager()->SuspendRefNum(GetRefNum(), fSynchroTable, kForever) >= 0 && !left) {
      GetGraphManager()->SilenceOutputs(GetRefNum());
      GetGraphManager()->ResumeRefNum(GetRefNum(), fSynchroTable);
    }
  }
  asking.join();
  return result;
}

int JackClient::SetBufferSize(jack_nframes_t frames) {
  // Just asks; fFrames changes when the server's kBufferSizeCallback notice arrives.
  return Request([=, this](int, int* result) { fChannel->SetBufferSize(frames, result); });
}

int JackClient::SetFreeWheel(int onoff) {
  return Request([=, this](int, int* result) { fChannel->SetFreewheel(onoff, result); });
}

// Ports.

int JackClient::PortRegister(const char* port_name, const char* /*port_type*/, unsigned long flags,
                             unsigned long buffer_size) {
  // Returns 0 for each failure here, and the port's index otherwise.
  if (!*port_name) {
    jack_error("port_name is empty.");
    return 0;
  }
  const char* client_name = GetClientControl()->fName;
  const std::string name = std::string(client_name) + ":" + port_name;
  // The limit covers the client's name and the colon too: a client called "synth" has 255 - 5 - 1
  // = 249 characters left for the port.
  if (name.size() > kLongestPortName) {
    jack_error(
        "\"%s:%s\" is too long to be used as a JACK port name.\nPlease use %lu characters or less.",
        client_name, port_name, static_cast<unsigned long>(kLongestPortName));
    return 0;
  }
  if (GetGraphManager()->GetPort(name.c_str()) != NO_PORT) {
    jack_error("port_name \"%s\" already exists.", port_name);
    return 0;
  }
  JackLog("JackClient::PortRegister ref = %ld  name = %s \n", static_cast<long>(GetRefNum()),
          name.c_str());
  jack_port_id_t port = NO_PORT;
  const int result = Request([&](int ref, int* result) {
    fChannel->PortRegister(ref, name.c_str(), flags, buffer_size, &port, result);
  });
  JackLog("JackClient::PortRegister port_index = %ld \n", static_cast<long>(port));
  if (result != 0) {
    return 0;
  }
  const std::lock_guard lock(fPortLock);
  fPortList.push_back(port);
  return port;
}

int JackClient::PortUnRegister(jack_port_id_t port) {
  JackLog("JackClient::PortUnRegister port_index = %ld\n", static_cast<long>(port));
  bool own;
  {
    const std::lock_guard lock(fPortLock);
    // Removing the port under the lock lets just one of two simultaneous calls reach the server;
    // the other finds nothing and gets -1.
    own = fPortList.remove(port) > 0;
  }
  if (!own) {
    jack_error("unregistering a port %ld that is not own by the client", static_cast<long>(port));
    return -1;
  }
  return Request([=, this](int ref, int* result) { fChannel->PortUnRegister(ref, port, result); });
}

int JackClient::PortConnect(const char* src, const char* dst) {
  JackLog("JackClient::Connect src = %s dst = %s\n", src, dst);
  return Request([=, this](int ref, int* result) { fChannel->PortConnect(ref, src, dst, result); });
}

int JackClient::PortDisconnect(const char* src, const char* dst) {
  JackLog("JackClient::Disconnect src = %s dst = %s\n", src, dst);
  return Request(
      [=, this](int ref, int* result) { fChannel->PortDisconnect(ref, src, dst, result); });
}

int JackClient::PortConnect(jack_port_id_t src, jack_port_id_t dst) {
  JackLog("JackClient::PortConnect src = %ld dst = %ld\n", static_cast<long>(src),
          static_cast<long>(dst));
  return Request([=, this](int ref, int* result) { fChannel->PortConnect(ref, src, dst, result); });
}

int JackClient::PortDisconnect(jack_port_id_t src) {
  JackLog("JackClient::PortDisconnect src = %ld\n", static_cast<long>(src));
  return Request(
      [=, this](int ref, int* result) { fChannel->PortDisconnect(ref, src, ALL_PORTS, result); });
}

int JackClient::PortIsMine(jack_port_id_t port) {
  return GetGraphManager()->GetPort(port)->GetRefNum() == GetRefNum();
}

// The transport.

int JackClient::ReleaseTimebase() {
  const int result =
      Request([this](int ref, int* result) { fChannel->ReleaseTimebase(ref, result); });
  // If the server refuses, the callback stays in place.
  if (result == 0) {
    Replace<JackTimebaseCallback>(fTimebase, nullptr, fTimebaseArg, nullptr);
  }
  return result;
}

int JackClient::SetSyncCallback(JackSyncCallback callback, void* arg) {
  Replace(fSync, callback, fSyncArg, arg);
  if (IsActive()) {
    // An inactive client's state is left alone; JoinGraph calls this again after the activation.
    // With Synching, the engine's next synchronisation reaches the new callback.
    GetClientControl()->fTransportState = callback ? JackTransportSynching : JackTransportStopped;
  }
  return 0;
}

int JackClient::SetSyncTimeout(jack_time_t usecs) {
  GetEngineControl()->fTransport.SetSyncTimeout(usecs);
  return 0;
}

int JackClient::SetTimebaseCallback(int conditional, JackTimebaseCallback callback, void* arg) {
  // Stored without asking the server, so 0 doesn't mean that the client is the master. JoinGraph
  // sends the request later with the stored condition.
  if (!IsActive()) {
    fConditionnal = conditional;
    Replace(fTimebase, callback, fTimebaseArg, arg);
    return 0;
  }
  const int result = Request(
      [=, this](int ref, int* result) { fChannel->SetTimebaseCallback(ref, conditional, result); });
  JackLog("SetTimebaseCallback result = %ld\n", static_cast<long>(result));
  // A refusal also removes a callback that was set earlier, as null replaces it below.
  if (result != 0) {
    callback = nullptr;
    arg = nullptr;
  }
  Replace(fTimebase, callback, fTimebaseArg, arg);
  JackLog("SetTimebaseCallback OK result = %ld\n", static_cast<long>(result));
  return result;
}

void JackClient::TransportStart() {
  GetEngineControl()->fTransport.SetCommand(TransportCommandStart);
}

void JackClient::TransportStop() {
  GetEngineControl()->fTransport.SetCommand(TransportCommandStop);
}

jack_transport_state_t JackClient::TransportQuery(jack_position_t* pos) {
  const JackTransportEngine& transport = GetEngineControl()->fTransport;
  if (pos) {
    *pos = {};  // There is none before the first period.
    transport.ReadCurrentPos(pos);
  }
  return transport.GetState();
}

jack_nframes_t JackClient::GetCurrentTransportFrame() {
  jack_position_t pos = {};
  if (TransportQuery(&pos) != JackTransportRolling) {
    return pos.frame;
  }
  const jack_time_t now = GetMicroSeconds();
  // The position may carry a time later than now; the unsigned difference would then wrap to a
  // huge number, so it counts as no time elapsed.
  const jack_time_t elapsed = now > pos.usecs ? now - pos.usecs : 0;
  // Carries the period's start forward to now: frame 48000 at a rate of 48000, read 10000
  // microseconds later, gives 48000 + 480 = 48480.
  return pos.frame + elapsed * pos.frame_rate / 1000000;
}

int JackClient::TransportLocate(jack_nframes_t frame) {
  JackLog("TransportLocate pos = %ld\n", static_cast<long>(frame));
  jack_position_t pos = {};
  // Its valid field stays 0, so the request carries a frame and no bar or timecode data.
  pos.frame = frame;
  return GetEngineControl()->fTransport.RequestNewPos(pos) ? 0 : -1;
}

int JackClient::TransportReposition(const jack_position_t* pos) {
  JackLog("TransportReposition pos = %ld\n", static_cast<long>(pos->frame));
  // Any flag besides these two is refused with the positive EINVAL, while a request that can't be
  // placed gives -1.
  if (pos->valid & ~(JackPositionBBT | JackPositionTimecode)) {
    return EINVAL;
  }
  return GetEngineControl()->fTransport.RequestNewPos(*pos) ? 0 : -1;
}

// Callbacks.

template <typename Callback>
int JackClient::SetCallback(Callback value, void* value_arg, Callback& callback, void*& arg) {
  // These members are plain and read by the other threads without a lock, so they may change only
  // while the client is inactive. The sync and timebase callbacks go through Replace instead and
  // can change at any time.
  if (IsActive()) {
    jack_error("You cannot set callbacks on an active client");
    return -1;
  }
  callback = value;
  arg = value_arg;
  return 0;
}

void JackClient::OnShutdown(JackShutdownCallback callback, void* arg) {
  // SetCallback needs a plain variable, but fShutdown is atomic because ShutDown may take it from
  // another thread. The argument is stored first, so the callback never becomes visible before it.
  JackShutdownCallback value = nullptr;
  if (SetCallback(callback, arg, value, fShutdownArg) == 0) {
    fShutdown = value;
  }
}

int JackClient::SetProcessCallback(JackProcessCallback callback, void* arg) {
  return SetCallback(callback, arg, fProcess, fProcessArg);
}

int JackClient::SetXRunCallback(JackXRunCallback callback, void* arg) {
  return SetCallback(callback, arg, fXrun, fXrunArg);
}

int JackClient::SetInitCallback(JackThreadInitCallback callback, void* arg) {
  return SetCallback(callback, arg, fInit, fInitArg);
}

int JackClient::SetGraphOrderCallback(JackGraphOrderCallback callback, void* arg) {
  JackLog("SetGraphOrderCallback \n");
  return SetCallback(callback, arg, fGraphOrder, fGraphOrderArg);
}

int JackClient::SetBufferSizeCallback(JackBufferSizeCallback callback, void* arg) {
  // The callback's answer travels back through ClientNotify as the notification's result.
  return SetCallback(callback, arg, fBufferSize, fBufferSizeArg);
}

int JackClient::SetFreewheelCallback(JackFreewheelCallback callback, void* arg) {
  // Called with 1 when freewheel mode begins and 0 when it ends; on activation NotifyActive may
  // also call it to catch up.
  return SetCallback(callback, arg, fFreewheel, fFreewheelArg);
}

int JackClient::SetPortRegistrationCallback(JackPortRegistrationCallback callback, void* arg) {
  // Gets the port's index and then 1 for a registration or 0 for a removal.
  return SetCallback(callback, arg, fPortRegistration, fPortRegistrationArg);
}

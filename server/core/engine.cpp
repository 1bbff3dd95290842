#include "core/engine.h"

#include <unistd.h>

#include <cstdio>
#include <cstring>

#include "common/log.h"
#include "common/messages.h"
#include "common/time.h"
#include "core/external_client.h"

namespace {

uint64_t Bit(int refnum) { return uint64_t{1} << refnum; }

/// Whether the client has ended and only waits to be closed.
bool IsLost(const JackClientInterface* client) {
  const auto* external = dynamic_cast<const JackExternalClient*>(client);
  return external && external->GetProcess() == 0;
}

}  // namespace

JackEngine::JackEngine(JackGraphManager* manager, JackSynchro** table, JackEngineControl* control,
                       std::function<void(int refnum)> clientLeft)
    : fGraphManager(manager),
      fEngineControl(control),
      fSynchroTable(table),
      fSettings(*control),
      fClientLeft(std::move(clientLeft)),
      fChannel(JackGlobals::fInstance->MakeServerNotifyChannel()),
      fSignal(JackGlobals::fInstance->MakeInterProcessSync()),
      fEngineTiming(std::make_unique<JackEngineTiming>(manager, control, fSettings)),
      fStandIn(manager, table) {}

JackEngine::~JackEngine() = default;

int JackEngine::Open() {
  JackLog("JackEngine::Open\n");
  if (fChannel->Open() < 0) {
    jack_error("Cannot connect to server");
    return -1;
  }
  return fStandIn.Start(fSettings.fRealTime ? int{fSettings.fPriority} : 0);
}

void JackEngine::SetSettings(const JackEngineSettings& settings) {
  fSettings = settings;
  static_cast<JackEngineSettings&>(*fEngineControl) = settings;
}

int JackEngine::Close() {
  JackLog("JackEngine::Close\n");
  std::lock_guard lock(fLock);
  fChannel->Close();
  for (int i = 0; i < CLIENT_NUM; i++) {
    if (JackClientInterface* client = fClientTable[i]) {
      JackLog("JackEngine::Close remaining client %d\n", i);
      ClientCloseAux(i, false);
      client->Close();
      delete dynamic_cast<JackExternalClient*>(client);  // the others have owners of their own
    }
  }
  fStandIn.Stop();
  fSignal->Destroy();
  return 0;
}

// Clients

bool JackEngine::IsClient(int refnum) const {
  return refnum >= 0 && refnum < CLIENT_NUM && fClientTable[refnum];
}

bool JackEngine::ClientCheckName(const char* name) const {
  std::lock_guard lock(fLock);
  for (int i = 0; i < CLIENT_NUM; i++) {
    if (fClientTable[i] && strcmp(fNames[i], name) == 0) {
      return true;
    }
  }
  return false;
}

int JackEngine::Allocate() const {
  for (int i = 0; i < CLIENT_NUM; i++) {
    if (!fClientTable[i]) {
      JackLog("JackEngine::AllocateRefNum ref = %d\n", i);
      return i;
    }
  }
  return -1;
}

int JackEngine::BeginClient(const char* name) {
  if (ClientCheckName(name)) {
    jack_error("client %s already registered", name);
    return JackClientOpenResult::kNameTaken;
  }
  const int refnum = Allocate();
  if (refnum < 0) {
    jack_error("No more refnum available");
    return -1;
  }
  snprintf(fNames[refnum], CLIENT_NAME_SIZE, "%s", name);
  return refnum;
}

void JackEngine::EnterClient(int refnum, JackClientInterface* client, int process) {
  fGraphManager->InitRefNum(refnum);
  fGivenUp &= ~Bit(refnum);
  fStandIn.Watch(refnum, client->GetClientControl(), process);
  SetClient(fClientTable, refnum, client);
  fEngineTiming->ResetRollingUsecs();
}

int JackEngine::ClientExternalOpen(const char* name, int* refnum, int* sharedEngine,
                                   int* sharedClient, int* sharedGraphManager) {
  JackLog("JackEngine::ClientOpen: name = %s \n", name);
  std::lock_guard lock(fLock);
  const int ref = BeginClient(name);
  if (ref < 0) {
    return ref;
  }
  auto client = std::make_unique<JackExternalClient>();
  if (ExternalOpenAux(client.get(), name, ref, sharedClient) < 0) {
    ClientCloseAux(ref, false);
    client->Close();
    return -1;
  }
  const int process = client->GetProcess();
  EnterClient(ref, client.release(), process);
  *refnum = ref;
  *sharedEngine = fEngineControl->GetShmIndex();
  *sharedGraphManager = fGraphManager->GetShmIndex();
  return 0;
}

int JackEngine::ExternalOpenAux(JackExternalClient* client, const char* name, int refnum,
                                int* sharedClient) {
  if (!fSynchroTable[refnum]->Allocate(name, 0)) {
    jack_error("Cannot allocate synchro");
    return -1;
  }
  if (client->Open(name, refnum, sharedClient) < 0) {
    jack_error("Cannot open client");
    return -1;
  }
  if (!fRunning ||
      !fSignal->TimedWait(kPatience, [this, cycle = fCycle.load()] { return fCycle != cycle; })) {
    jack_error("Driver is not running");
    return -1;
  }
  if (NotifyAddClient(client, name, refnum) < 0) {
    jack_error("Cannot notify add client");
    return -1;
  }
  return 0;
}

int JackEngine::ClientInternalOpen(const char* name, int* refnum, JackEngineControl** control,
                                   JackGraphManager** manager, JackClientInterface* client) {
  JackLog("JackEngine::ClientInternalNew: name = %s\n", name);
  std::lock_guard lock(fLock);
  const int ref = BeginClient(name);
  if (ref < 0) {
    return ref;
  }
  if (!fSynchroTable[ref]->Allocate(name, 0)) {
    jack_error("Cannot allocate synchro");
    return -1;
  }
  if (NotifyAddClient(client, name, ref) < 0) {
    jack_error("Cannot notify add client");
    fSynchroTable[ref]->Destroy();
    return -1;
  }
  EnterClient(ref, client, 0);
  *refnum = ref;
  *control = fEngineControl;
  *manager = fGraphManager;
  return 0;
}

int JackEngine::ClientExternalClose(int refnum) {
  std::lock_guard lock(fLock);
  if (!IsClient(refnum)) {
    return -1;
  }
  std::unique_ptr<JackClientInterface> client(fClientTable[refnum]);
  ClientCloseAux(refnum, true);
  client->Close();
  return 0;
}

int JackEngine::CloseInternal(int refnum, bool wait) {
  std::lock_guard lock(fLock);
  if (!IsClient(refnum)) {
    return -1;
  }
  ClientCloseAux(refnum, wait);
  return 0;
}

int JackEngine::ClientInternalClose(int refnum) { return CloseInternal(refnum, true); }

int JackEngine::ClientInternalCloseIm(int refnum) { return CloseInternal(refnum, false); }

void JackEngine::ClientCloseAux(int refnum, bool wait) {
  JackLog("JackEngine::ClientCloseAux ref = %d name = %s\n", refnum, fNames[refnum]);
  fEngineControl->fTransport.ResetTimebase(refnum);
  SetClient(fClientTable, refnum, nullptr);
  if (IsActivated(refnum)) {
    LeaveGraph(refnum);
  }
  const std::vector<jack_port_id_t> ports = fGraphManager->RemoveAllPorts(refnum);
  if (wait) {  // not while the server ends
    if (!WaitForSwitch()) {
      jack_error("JackEngine::ClientCloseAux wait error ref = %d", refnum);
    }
    for (const jack_port_id_t port : ports) {
      NotifyPortRegistation(port, false);
    }
  }
  fStandIn.Forget(refnum);
  for (int i = 0; i < CLIENT_NUM; i++) {
    if (fClientTable[i]) {
      Tell(i, refnum, fNames[refnum], kRemoveClient, true, 0);
    }
  }
  fSynchroTable[refnum]->Destroy();
  fEngineTiming->ResetRollingUsecs();
  fClientLeft(refnum);
}

// The graph

void JackEngine::LeaveGraph(int refnum) {
  fGraphManager->Deactivate(refnum);
  fActivated &= ~Bit(refnum);
}

int JackEngine::ClientActivate(int refnum) {
  std::lock_guard lock(fLock);
  if (!IsClient(refnum) || (fGivenUp & Bit(refnum)) != 0) {
    return -1;
  }
  JackLog("JackEngine::ClientActivate ref = %d name = %s\n", refnum, fNames[refnum]);
  if (!IsActivated(refnum)) {
    fGraphManager->Activate(refnum);
    fActivated |= Bit(refnum);
  }
  if (!WaitForSwitch()) {
    jack_error("JackEngine::ClientActivate wait error ref = %d name = %s", refnum, fNames[refnum]);
    LeaveGraph(refnum);  // It won't play, so nobody may wait for it.
    return -1;
  }
  NotifyActivate(refnum);
  return 0;
}

int JackEngine::ClientDeactivate(int refnum) {
  std::lock_guard lock(fLock);
  if (!IsClient(refnum)) {
    return -1;
  }
  JackLog("JackEngine::ClientDeactivate ref = %d name = %s\n", refnum, fNames[refnum]);
  if (!IsActivated(refnum)) {
    return 0;
  }
  LeaveGraph(refnum);
  fLastSwitchUsecs = 0;  // the next cycle switches, finished or not
  if (!WaitForSwitch(2 * fSettings.fPeriodUsecs)) {
    // The cycle may wait for this client, and the client, in its own cycle, for this call.
    fStandIn.TakeOver(refnum);
  }
  if (!WaitForSwitch()) {
    jack_error("JackEngine::ClientDeactivate wait error ref = %d name = %s", refnum,
               fNames[refnum]);
    return -1;
  }
  return 0;
}

void JackEngine::ClientDied(int refnum) {
  std::lock_guard lock(fLock);
  if (!IsClient(refnum)) {
    return;
  }
  if (IsActivated(refnum)) {
    LeaveGraph(refnum);
    if (!WaitForSwitch()) {
      jack_error("JackServer: DeadClient ref = %d cannot be removed from the graph !!", refnum);
    }
  }
  ClientExternalClose(refnum);
}

void JackEngine::SetRunning(bool running) {
  std::lock_guard lock(fLock);
  fRunning = running;
  fEngineControl->fServer = running ? getpid() : 0;
}

bool JackEngine::WaitForSwitch() { return WaitForSwitch(2 * fSettings.fTimeOutUsecs + kPatience); }

bool JackEngine::WaitForSwitch(jack_time_t usecs) {
  return !fRunning ||
         fSignal->TimedWait(usecs, [this] { return !fGraphManager->IsPendingChange(); });
}

// Ports

int JackEngine::PortRegister(int refnum, const char* name, unsigned flags, unsigned bufferSize,
                             jack_port_id_t* portIndex) {
  JackLog("JackEngine::PortRegister ref = %d name = %s flags = %u buffer_size = %u\n", refnum, name,
          flags, bufferSize);
  std::lock_guard lock(fLock);
  *portIndex = NO_PORT;
  if (!IsClient(refnum)) {
    return -1;
  }
  *portIndex = fGraphManager->AllocatePort(refnum, name, flags, fNames[refnum]);
  if (*portIndex == NO_PORT) {
    return -1;
  }
  NotifyPortRegistation(*portIndex, true);
  return 0;
}

int JackEngine::PortUnRegister(int refnum, jack_port_id_t portIndex) {
  JackLog("JackEngine::PortUnRegister ref = %d port_index = %u\n", refnum, portIndex);
  std::lock_guard lock(fLock);
  if (!IsClient(refnum) || (fGraphManager->GetOutputRefNum(portIndex) != refnum &&
                            fGraphManager->GetInputRefNum(portIndex) != refnum)) {
    return -1;
  }
  if (fGraphManager->RemovePort(refnum, portIndex) != 0) {
    return -1;
  }
  fGraphManager->ReleasePort(portIndex);
  NotifyPortRegistation(portIndex, false);
  return 0;
}

int JackEngine::PortConnect(int refnum, const char* src, const char* dst) {
  JackLog("JackEngine::PortConnect src = %s dst = %s\n", src, dst);
  std::lock_guard lock(fLock);
  jack_port_id_t srcIndex, dstIndex;
  if (fGraphManager->CheckPorts(src, dst, &srcIndex, &dstIndex) < 0) {
    return -1;
  }
  return PortConnect(refnum, srcIndex, dstIndex);
}

int JackEngine::PortConnect(int, jack_port_id_t src, jack_port_id_t dst) {
  JackLog("JackEngine::PortConnect src = %u dst = %u\n", src, dst);
  std::lock_guard lock(fLock);
  if (fGraphManager->CheckPorts(src, dst) < 0) {
    return -1;
  }
  for (const int owner :
       {fGraphManager->GetOutputRefNum(src), fGraphManager->GetInputRefNum(dst)}) {
    if (!IsClient(owner)) {
      return -1;
    }
    if (owner >= DRIVER_NUM && !IsActivated(owner)) {
      jack_error("Cannot connect ports owned by inactive clients: \"%s\" is not active",
                 fNames[owner]);
      return -1;
    }
  }
  return fGraphManager->Connect(src, dst);
}

int JackEngine::PortDisconnect(int, const char* src, const char* dst) {
  JackLog("JackEngine::PortDisconnect src = %s dst = %s\n", src, dst);
  std::lock_guard lock(fLock);
  jack_port_id_t srcIndex, dstIndex;
  if (fGraphManager->CheckPorts(src, dst, &srcIndex, &dstIndex) < 0) {
    return -1;
  }
  return fGraphManager->Disconnect(srcIndex, dstIndex);
}

int JackEngine::PortDisconnect(int, jack_port_id_t src, jack_port_id_t dst) {
  JackLog("JackEngine::PortDisconnect src = %u dst = %u\n", src, dst);
  std::lock_guard lock(fLock);
  if (dst == ALL_PORTS) {
    if (fGraphManager->CheckPort(src) < 0) {
      return -1;
    }
    fGraphManager->DisconnectAll(src);
    return 0;
  }
  return fGraphManager->CheckPorts(src, dst) < 0 ? -1 : fGraphManager->Disconnect(src, dst);
}

int JackEngine::SetTimebaseCallback(int refnum, int conditional) {
  std::lock_guard lock(fLock);
  return fEngineControl->fTransport.SetTimebase(refnum, conditional != 0);
}

int JackEngine::ReleaseTimebase(int refnum) {
  std::lock_guard lock(fLock);
  return fEngineControl->fTransport.ResetTimebase(refnum);
}

// The driver's thread

bool JackEngine::Process(jack_time_t callbackUsecs) {
  const jack_nframes_t rate = fSettings.fSampleRate;
  const jack_nframes_t frames = fSettings.fBufferSize;
  JackTransportEngine& transport = fEngineControl->fTransport;

  transport.CycleBegin(rate, callbackUsecs);
  fEngineControl->fFrameTimer.IncFrameTime(frames, callbackUsecs, fSettings.fPeriodUsecs);
  fEngineTiming->UpdateTiming(callbackUsecs, fActivated | (Bit(DRIVER_NUM) - 1));
  fDeadline = callbackUsecs + fSettings.fTimeOutUsecs;

  bool next = true;
  if (!fGraphManager->IsFinishedGraph()) {
    JackLog("Process: graph not finished!\n");
    fStandIn.NoteLate();
    fStandIn.LookForIdle();
    const jack_time_t last = fLastSwitchUsecs;
    const long delta = static_cast<long>(callbackUsecs - last);
    next = callbackUsecs > last + fSettings.fTimeOutUsecs;
    if (next) {
      JackLog("Process: switch to next state delta = %ld\n", delta);
      fStandIn.TakeOverLate();
    } else {
      JackLog("Process: waiting to switch delta = %ld\n", delta);
    }
  }
  next ? ProcessNext(callbackUsecs) : ProcessCurrent(callbackUsecs);

  transport.CycleEnd(fClientTable, fActivated, fStandIn.GetAbsent(), rate, frames);
  return next;
}

void JackEngine::ProcessNext(jack_time_t callbackUsecs) {
  fLastSwitchUsecs = callbackUsecs;
  if (fGraphManager->RunNextGraph()) {
    fChannel->ClientNotify(ALL_CLIENTS, kGraphOrderCallback, 0);
  }
  fCycle++;
  fSignal->SignalAll();
}

void JackEngine::ProcessCurrent(jack_time_t callbackUsecs) {
  if (callbackUsecs < fLastSwitchUsecs + 2 * fSettings.fPeriodUsecs) {
    CheckXRun(callbackUsecs);
  }
  fGraphManager->RunCurrentGraph();
}

void JackEngine::SilenceLate() {
  if (fGraphManager->IsFinishedGraph()) {
    return;
  }
  for (int i = DRIVER_NUM; i < CLIENT_NUM; i++) {
    if (IsActivated(i) && fGraphManager->GetClientTiming(i)->fStatus != Finished) {
      fGraphManager->SilenceOutputs(i);
    }
  }
}

void JackEngine::CheckXRun(jack_time_t callbackUsecs) {
  for (int i = DRIVER_NUM; i < CLIENT_NUM; i++) {
    if (!IsActivated(i)) {
      continue;
    }
    const char* name = fNames[i];
    const JackClientTiming* timing = fGraphManager->GetClientTiming(i);
    const jack_client_timing_status_t status = timing->fStatus;
    if (status == Triggered || status == Running) {
      jack_error("JackEngine::XRun: client = %s was not run: state = %d", name, status);
      fChannel->ClientNotify(ALL_CLIENTS, kXRunCallback, 0);
    } else if (status == Finished && timing->fFinishedAt > callbackUsecs) {
      jack_error("JackEngine::XRun: client %s finished after current callback", name);
      fChannel->ClientNotify(ALL_CLIENTS, kXRunCallback, 0);
    }
  }
}

void JackEngine::NotifyXRun(jack_time_t callbackUsecs) {
  fEngineControl->fFrameTimer.ResetFrameTime(fSettings.fSampleRate, callbackUsecs,
                                             fSettings.fPeriodUsecs);
  fChannel->ClientNotify(ALL_CLIENTS, kXRunCallback, 0);
}

// Notifications

int JackEngine::Tell(int receiver, int refnum, const char* name, int event, int sync, int value) {
  if ((fGivenUp & Bit(receiver)) != 0) {
    return 0;
  }
  JackClientInterface* client = fClientTable[receiver];
  const int answer = client->ClientNotify(refnum, name, event, sync, value);
  const bool lost = IsLost(client);
  if (answer == NO_ANSWER && (event == kAddClient || lost)) {
    GiveUp(receiver);
    return 0;
  }
  return lost ? 0 : answer;
}

void JackEngine::GiveUp(int refnum) {
  jack_error("The client %s does not answer: the others go on without it", fNames[refnum]);
  ClientDeactivate(refnum);
  ZombifyClient(refnum);
  fGivenUp |= Bit(refnum);
  fClientTable[refnum]->GetClientControl()->fZombie = true;
  fEngineControl->fTransport.ResetTimebase(refnum);
  fClientLeft(refnum);
}

void JackEngine::NotifyClient(int refnum, int event, int sync, int value) {
  std::lock_guard lock(fLock);
  if (!IsClient(refnum)) {
    JackLog("JackEngine::NotifyClient: client not available anymore\n");
    return;
  }
  if (Tell(refnum, refnum, fNames[refnum], event, sync, value) < 0) {
    jack_error("NotifyClient fails name = %s event = %d = val = %d", fNames[refnum], event, value);
  }
}

void JackEngine::NotifyClients(int event, int sync, int value) {
  std::lock_guard lock(fLock);
  for (int i = 0; i < CLIENT_NUM; i++) {
    if (fClientTable[i]) {
      NotifyClient(i, event, sync, value);
    }
  }
}

int JackEngine::NotifyAddClient(JackClientInterface* newClient, const char* name, int refnum) {
  for (int i = 0; i < CLIENT_NUM; i++) {
    if (!fClientTable[i]) {
      continue;
    }
    if (Tell(i, refnum, name, kAddClient, true, 0) < 0) {
      jack_error("NotifyAddClient old_client fails name = %s", fNames[i]);
      return -1;
    }
    if (newClient->ClientNotify(i, fNames[i], kAddClient, true, 0) < 0) {
      jack_error("NotifyAddClient new_client fails name = %s", name);
      return -1;
    }
  }
  return 0;
}

void JackEngine::NotifyXRun(int refnum) {
  refnum == ALL_CLIENTS ? NotifyClients(kXRunCallback, false, 0)
                        : NotifyClient(refnum, kXRunCallback, false, 0);
}

void JackEngine::NotifyGraphReorder() { NotifyClients(kGraphOrderCallback, false, 0); }

void JackEngine::NotifyBufferSize(jack_nframes_t frames) {
  NotifyClients(kBufferSizeCallback, true, static_cast<int>(frames));
}

void JackEngine::NotifyFreewheel(bool onoff) {
  NotifyClients(onoff ? kStartFreewheel : kStopFreewheel, true, 0);
}

void JackEngine::NotifyPortRegistation(jack_port_id_t portIndex, bool onoff) {
  NotifyClients(onoff ? kPortRegistrationOn : kPortRegistrationOff, false,
                static_cast<int>(portIndex));
}

void JackEngine::NotifyActivate(int refnum) { NotifyClient(refnum, kActivateClient, true, 0); }

void JackEngine::ZombifyClient(int refnum) {
  std::lock_guard lock(fLock);
  if (IsClient(refnum)) {
    fClientTable[refnum]->ClientNotify(refnum, fNames[refnum], kZombifyClient, false, 0);
  }
}

void JackEngine::PrintState() const {
  std::lock_guard lock(fLock);
  printf("Engine State\n");
  for (int i = 0; i < CLIENT_NUM; i++) {
    if (fClientTable[i]) {
      printf("Client : %s : %d\n", fNames[i], i);
    }
  }
}

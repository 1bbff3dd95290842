#include "core/stand_in.h"

#include <poll.h>
#include <sys/epoll.h>
#include <sys/eventfd.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <string_view>

#include "common/time.h"
#include "core/thread_state.h"

namespace {

constexpr int kWake = -1;
constexpr useconds_t kPatience = 200;  // a small part of a period

void AddEvent(int epoll, int fd, int refnum) {
  epoll_event event = {.events = EPOLLIN, .data = {.fd = refnum}};
  epoll_ctl(epoll, EPOLL_CTL_ADD, fd, &event);
}

}  // namespace

StandIn::StandIn(JackGraphManager* manager, JackSynchro** table)
    : fGraphManager(manager),
      fSynchroTable(table),
      fThread(JackGlobals::fInstance->MakeThread(this)),
      fEvents(epoll_create1(EPOLL_CLOEXEC)),
      fWake(eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK)) {
  AddEvent(fEvents, fWake, kWake);
}

StandIn::~StandIn() {
  close(fWake);
  close(fEvents);
}

int StandIn::Start(int priority) {
  if (fThread->Start() < 0) {
    return -1;
  }
  if (priority > 0) {
    fThread->AcquireRealTime(priority);
  }
  return 0;
}

void StandIn::Stop() { fThread->Stop(); }

void StandIn::WakeUp() { eventfd_write(fWake, 1); }

void StandIn::Watch(int refnum, JackClientControl* control, int process) {
  std::lock_guard lock(fLock);
  Client& client = fClients[refnum];
  client.control = control;
  if (process == 0) {
    return;
  }
  client.id = process;
  client.process = static_cast<int>(syscall(SYS_pidfd_open, process, 0));
  if (client.process >= 0) {
    AddEvent(fEvents, client.process, refnum);
  } else {
    client.dead = true;
    WakeUp();
  }
}

void StandIn::Forget(int refnum) {
  std::lock_guard lock(fLock);
  if (fClients[refnum].process >= 0) {
    close(fClients[refnum].process);
  }
  fClients[refnum] = {};
}

bool StandIn::IsAbsent(int refnum) {
  std::lock_guard lock(fLock);
  return fClients[refnum].dead || fClients[refnum].late != 0;
}

void StandIn::TakeOver(int refnum) {
  fLate |= uint64_t{1} << refnum;
  WakeUp();
}

void StandIn::NoteLate() {
  for (int i = DRIVER_NUM; i < CLIENT_NUM; i++) {
    const jack_client_timing_status_t status = fGraphManager->GetClientTiming(i)->fStatus;
    if (fGraphManager->ReadCurrentState()->GetActivation(i) == 0 &&
        (status == Triggered || status == Running)) {
      fAwaited |= uint64_t{1} << i;
    }
  }
}

void StandIn::TakeOverLate() {
  uint64_t late = 0;
  for (int i = DRIVER_NUM; i < CLIENT_NUM; i++) {
    const JackClientTiming* timing = fGraphManager->GetClientTiming(i);
    if ((fAwaited >> i & 1) != 0 && timing->fFinishedAt < timing->fSignaledAt) {
      late |= uint64_t{1} << i;
    }
  }
  fAwaited = 0;
  if (late != 0) {
    fLate |= late;
    WakeUp();
  }
}

void StandIn::LookForIdle() {
  fLook = true;
  WakeUp();
}

bool StandIn::IsIdle(const Client& client) {
  const int thread = client.process >= 0 ? int{client.control->fThread} : 0;
  return thread != 0 &&
         std::string_view("TtZX").find(GetThreadState(client.id, thread)) != std::string_view::npos;
}

bool StandIn::Execute() {
  const bool busy = PlayAll();
  if (busy) {
    usleep(kPatience);
  }
  epoll_event event;
  if (epoll_wait(fEvents, &event, 1, busy ? 0 : -1) == 1) {
    Hear(event.data.fd);
  }
  return true;
}

void StandIn::Hear(int event) {
  std::lock_guard lock(fLock);
  if (event != kWake) {
    Client& client = fClients[event];
    pollfd process = {.fd = client.process, .events = POLLIN, .revents = 0};
    if (poll(&process, 1, 0) == 1) {  // else the refnum has a new owner by now
      epoll_ctl(fEvents, EPOLL_CTL_DEL, client.process, nullptr);
      client.dead = true;
    }
    return;
  }
  eventfd_t value;
  eventfd_read(fWake, &value);
  const uint64_t late = fLate.exchange(0);
  const bool look = fLook.exchange(false);
  for (int i = 0; i < CLIENT_NUM; i++) {
    Client& client = fClients[i];
    if (client.control && ((late >> i & 1) != 0 || (look && IsIdle(client)))) {
      client.late = GetMicroSeconds();
    }
  }
}

bool StandIn::PlayAll() {
  std::lock_guard lock(fLock);
  bool any = false;
  for (int i = 0; i < CLIENT_NUM; i++) {
    Client& client = fClients[i];
    if (client.late != 0 && fGraphManager->GetClientTiming(i)->fAwakeAt > client.late) {
      client.late = 0;
    }
    if (client.dead || client.late != 0) {
      any = true;
      if (fGraphManager->ReadCurrentState()->GetActivation(i) == 0) {
        Play(i);
      }
    }
  }
  return any;
}

void StandIn::Play(int refnum) {
  if (fGraphManager->GetClientTiming(refnum)->fStatus != Finished) {
    fGraphManager->SilenceOutputs(refnum);
  }
  // Again and again: a client may have been killed when it had woken only some of the others.
  fGraphManager->ResumeRefNum(refnum, fSynchroTable);
}

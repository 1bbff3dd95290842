/*
 * One thread waits on an epoll set for three kinds of events: a wake-up, the end of a client's
 * process, and the turn of a client that is absent. The driver's thread only sets bits and wakes
 * it; the work on fClients is done under fLock. Replace makes a client absent and plays for it,
 * Play silences its outputs and wakes its successors, and GiveBack ends this.
 */
#include "core/stand_in.h"

#include <poll.h>
#include <sys/epoll.h>
#include <sys/eventfd.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <algorithm>

#include "common/process.h"
#include "common/time.h"
#include "core/thread_state.h"

namespace {

// Numbers of events. The end of a client's process has the client's refnum.
constexpr int kWake = -1;
// For refnum 5, event 5 is the end of its process and kTurn + 5 its turn.
constexpr int kTurn = CLIENT_NUM;  // plus the refnum: it's the turn of who is absent

constexpr jack_time_t kForever = UINT64_MAX;

// One word holds a bit per refnum, so refnums must stay below 64.
uint64_t Bit(int refnum) { return uint64_t{1} << refnum; }

void AddEvent(int epoll, int fd, int number, uint32_t kind = EPOLLIN) {
  epoll_event event = {.events = kind, .data = {.fd = number}};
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

// Several calls before the thread reads the counter merge into one event, so what is wanted must
// be stored before the call.
void StandIn::WakeUp() { eventfd_write(fWake, 1); }

void StandIn::Watch(int refnum, JackClientControl* control, int process) {
  std::lock_guard lock(fLock);
  Client& client = fClients[refnum];
  client.control = control;
  // With id left at 0, IsIdle doesn't look at this client either.
  if (process == 0) {
    return;
  }
  client.id = process;
  client.process = static_cast<int>(syscall(SYS_pidfd_open, process, 0));
  // A process that had ended before it could be watched will send no event, so it is replaced at
  // once.
  if (client.process >= 0) {
    AddEvent(fEvents, client.process, refnum);
  } else if (!ProcessLives(process)) {
    Replace(refnum, kForever);
  }
}

void StandIn::Forget(int refnum) {
  std::lock_guard lock(fLock);
  GiveBack(refnum);
  if (fClients[refnum].process >= 0) {
    close(fClients[refnum].process);
  }
  fClients[refnum] = {};
}

void StandIn::TakeOver(int refnum) {
  fLate |= Bit(refnum);
  WakeUp();
}

void StandIn::NoteLate() {
  for (int i = DRIVER_NUM; i < CLIENT_NUM; i++) {
    const jack_client_timing_status_t status = fGraphManager->GetClientTiming(i)->fStatus;
    // An activation of 0 means that it waits for no other client any more: it has its signal but
    // hasn't finished.
    if (fGraphManager->ReadCurrentState()->GetActivation(i) == 0 &&
        (status == Triggered || status == Running)) {
      fAwaited |= Bit(i);
    }
  }
}

void StandIn::TakeOverLate() {
  uint64_t late = 0;
  for (int i = DRIVER_NUM; i < CLIENT_NUM; i++) {
    const JackClientTiming* timing = fGraphManager->GetClientTiming(i);
    // A client signaled at 2000 that last finished at 1400 is still late; one that finished at
    // 2600 has caught up and is left alone.
    if ((fAwaited & Bit(i)) != 0 && timing->fFinishedAt < timing->fSignaledAt) {
      late |= Bit(i);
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
  const int thread = client.id != 0 ? int{client.control->fThread} : 0;
  return thread != 0 && GetThreadState(client.id, thread) != ThreadState::Runs;
}

bool StandIn::Execute() {
  epoll_event event;
  // The wait happens without the lock, so the client may have been forgotten before Hear runs.
  if (epoll_wait(fEvents, &event, 1, -1) == 1) {
    std::lock_guard lock(fLock);
    Hear(event.data.fd);
  }
  return true;
}

void StandIn::Hear(int event) {
  if (event == kWake) {
    HearDriver();
  } else if (event < kTurn) {
    const int fd = fClients[event].process;
    pollfd process = {.fd = fd, .events = POLLIN, .revents = 0};
    if (poll(&process, 1, 0) == 1) {  // else the refnum has a new owner by now
      // The descriptor of an ended process stays readable and would wake the thread again and
      // again.
      epoll_ctl(fEvents, EPOLL_CTL_DEL, fd, nullptr);
      Replace(event, kForever);
    }
  } else if (const int refnum = event - kTurn; fClients[refnum].absent != 0) {
    // If it is absent since 5000 and woke at 5200, it plays itself again. No time is later than
    // kForever, so an ended process stays replaced.
    if (fGraphManager->GetClientTiming(refnum)->fAwakeAt > fClients[refnum].absent) {
      GiveBack(refnum);
    } else {
      Play(refnum);
    }
  }
}

void StandIn::HearDriver() {
  eventfd_t value;
  // The counter is cleared before the bits are fetched. The other way round, a request arriving in
  // between would lose its wake-up.
  eventfd_read(fWake, &value);
  const uint64_t late = fLate.exchange(0);
  const bool look = fLook.exchange(false);
  for (int i = 0; i < CLIENT_NUM; i++) {
    const Client& client = fClients[i];
    if (client.control && ((late & Bit(i)) != 0 || (look && IsIdle(client)))) {
      Replace(i, GetMicroSeconds());
    }
  }
}

void StandIn::Replace(int refnum, jack_time_t since) {
  Client& client = fClients[refnum];
  if (client.absent == 0) {
    // Edge-triggered, so each new signal is reported once even if the descriptor stays readable.
    AddEvent(fEvents, fSynchroTable[refnum]->GetFd(), kTurn + refnum, EPOLLIN | EPOLLET);
    fAbsent |= Bit(refnum);
  }
  // The later time wins, so that a late report can't undo kForever.
  client.absent = std::max(client.absent, since);
  Play(refnum);  // It may have taken its signal and come no further.
}

void StandIn::GiveBack(int refnum) {
  if (fClients[refnum].absent != 0) {
    epoll_ctl(fEvents, EPOLL_CTL_DEL, fSynchroTable[refnum]->GetFd(), nullptr);
    fAbsent &= ~Bit(refnum);
    fClients[refnum].absent = 0;
  }
}

void StandIn::Play(int refnum) {
  // It still waits for others; its turn will come as an event.
  if (fGraphManager->ReadCurrentState()->GetActivation(refnum) > 0) {
    return;
  }
  // What a finished client has written is complete and is kept.
  if (fGraphManager->GetClientTiming(refnum)->fStatus != Finished) {
    fGraphManager->SilenceOutputs(refnum);
  }
  // Also when it has finished: it may have been killed when it had woken only some of the others.
  fGraphManager->ResumeRefNum(refnum, fSynchroTable);
}

#include "core/notify_channel.h"

#include <poll.h>
#include <unistd.h>

#include "common/client_interface.h"
#include "common/files.h"
#include "common/log.h"
#include "common/time.h"
#include "core/thread_state.h"

namespace {

constexpr int kLook = 2;  // milliseconds; who hasn't answered by then may have been stopped

}  // namespace

int JackSocketNotifyChannel::Open(const char* name) {
  JackLog("JackSocketNotifyChannel::Open name = %s\n", name);
  fNotifySocket.SetWriteTimeOut(kPatience / 1'000'000);
  const int result = fNotifySocket.Connect(SERVER_DIR, name, 0);
  // Its file has served, and a client that was killed can't remove it.
  unlink((SERVER_DIR + ("/" + JackFileName(JackFile::Socket, name))).c_str());
  if (result < 0) {
    jack_error("Cannot connect client socket");
    return -1;
  }
  fNotifySocket.SetNonBlocking();
  fLateAnswers = 0;
  fHangs = false;
  return 0;
}

void JackSocketNotifyChannel::Close() {
  JackLog("JackSocketNotifyChannel::Close\n");
  fNotifySocket.Close();
}

int JackSocketNotifyChannel::GetProcess() const { return fNotifySocket.GetPeer(); }

bool JackSocketNotifyChannel::IsStopped() const {
  const int process = GetProcess();
  return GetThreadState(process, process) == ThreadState::Stopped;
}

bool JackSocketNotifyChannel::Await(short event, jack_time_t patience) {
  pollfd socket = {.fd = fNotifySocket.GetFd(), .events = event, .revents = 0};
  const jack_time_t end = GetMicroSeconds() + patience;
  do {
    if (poll(&socket, 1, kLook) > 0) {
      return true;
    }
    if (!fNotifySocket.PeerLives()) {
      fNotifySocket.Shutdown();  // as its end does where no child has the connection
    }
  } while (GetMicroSeconds() < end && !IsStopped());
  return false;
}

void JackSocketNotifyChannel::ClientNotify(int refnum, const char* name, int notify, int sync,
                                           int value, int* result) {
  *result = -1;
  if (fNotifySocket.GetFd() < 0) {
    return;
  }
  JackClientNotification notification(name, refnum, notify, sync, value);
  int written = notification.Write(&fNotifySocket);
  if (written < 0 && fNotifySocket.TimedOut() && Await(POLLOUT, kPatience)) {
    written = notification.Write(&fNotifySocket);
  }
  if (written < 0) {
    jack_error("Could not write notification");
    *result = fNotifySocket.TimedOut() ? NO_ANSWER : -1;
    fNotifySocket.Close();
    return;
  }
  *result = sync ? ReadAnswer(notify) : 0;
}

int JackSocketNotifyChannel::ReadAnswer(int notify) {
  const bool newcomer = notify == kAddClient;
  const bool needed = newcomer || notify == kStartFreewheel;
  jack_time_t patience = fLateAnswers == 0 || newcomer || (needed && !fHangs) ? kPatience : 0;
  while (Await(POLLIN, patience)) {
    JackResult answer;
    if (answer.Read(&fNotifySocket) < 0) {
      jack_error("Could not read result");
      fNotifySocket.Close();
      return -1;
    }
    if (fLateAnswers == 0) {
      return answer.fResult;
    }
    --fLateAnswers;
    // An answer that comes late shows that the client doesn't hang. Nobody has waited yet for what
    // it does next, which may take as long.
    fHangs = false;
    patience = needed ? 2 * kPatience : fLateAnswers == 0 ? kPatience : 0;
  }
  ++fLateAnswers;
  if (IsStopped()) {
    return 0;
  }
  fHangs = fHangs || needed;
  return NO_ANSWER;
}

#include "core/notify_channel.h"

#include <unistd.h>

#include "common/files.h"
#include "common/log.h"

namespace {

constexpr long kPatience = 5;  // seconds

}  // namespace

int JackSocketNotifyChannel::Open(const char* name) {
  JackLog("JackSocketNotifyChannel::Open name = %s\n", name);
  fNotifySocket.SetWriteTimeOut(kPatience);
  const int result = fNotifySocket.Connect(SERVER_DIR, name, 0);
  // Its file has served, and a client that was killed can't remove it.
  unlink((SERVER_DIR + ("/" + JackFileName(JackFile::Socket, name))).c_str());
  if (result < 0) {
    jack_error("Cannot connect client socket");
    return -1;
  }
  fNotifySocket.SetReadTimeOut(kPatience);
  fLateAnswers = 0;
  return 0;
}

void JackSocketNotifyChannel::Close() {
  JackLog("JackSocketNotifyChannel::Close\n");
  fNotifySocket.Close();
}

void JackSocketNotifyChannel::ClientNotify(int refnum, const char* name, int notify, int sync,
                                           int value, int* result) {
  *result = -1;
  if (fNotifySocket.GetFd() < 0) {
    return;
  }
  if (JackClientNotification(name, refnum, notify, sync, value).Write(&fNotifySocket) < 0) {
    jack_error("Could not write notification");
    fNotifySocket.Close();
    return;
  }
  *result = sync ? ReadAnswer() : 0;
}

int JackSocketNotifyChannel::GetProcess() const { return fNotifySocket.GetPeer(); }

int JackSocketNotifyChannel::ReadAnswer() {
  for (;;) {
    JackResult answer;
    if (answer.Read(&fNotifySocket) < 0) {
      jack_error("Could not read result");
      fNotifySocket.Close();
      return -1;
    }
    if (fNotifySocket.TimedOut()) {
      ++fLateAnswers;
      return -1;
    }
    if (fLateAnswers == 0) {
      return answer.fResult;
    }
    --fLateAnswers;
  }
}

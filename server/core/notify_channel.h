#pragma once

#include "common/channels.h"
#include "common/sockets.h"

/// The connection to one client's notification socket. A client that has no more room for
/// notifications or that breaks the connection gets no more; one that only answers late keeps it.
/// Nobody waits for one that has ended, or has been stopped: it answers when it goes on. While one
/// owes an answer nobody waits for it again, except for a newcomer, whom it has to know, and once
/// for the start of freewheel mode, which would go on for minutes without its sound.
class JackSocketNotifyChannel : public JackNotifyChannelInterface {
 public:
  int Open(const char* name) override;
  void Close() override;
  void ClientNotify(int refnum, const char* name, int notify, int sync, int value,
                    int* result) override;
  int GetProcess() const override;

 private:
  /// Waits until the client has read (POLLOUT) or written (POLLIN) something.
  bool Await(short event, jack_time_t patience);
  bool IsStopped() const;
  int ReadAnswer(int notify);

  JackClientSocket fNotifySocket;
  int fLateAnswers = 0;  // will still come, before that to the next question
  bool fHangs = false;   // it has answered nothing since a newcomer or freewheel mode waited for it
};

/*
 * Sends the engine's notices to its own server as requests over a socket, without reading an
 * answer.
 */
#include "core/server_notify_channel.h"

#include "common/files.h"
#include "common/log.h"

int JackSocketServerNotifyChannel::Open() {
  if (fRequestSocket.Connect(SERVER_DIR, 0) < 0) {
    jack_error("Cannot connect to server socket");
    return -1;
  }
  // From here on a write that finds no room fails instead of holding up the caller.
  fRequestSocket.SetNonBlocking();
  return 0;
}

void JackSocketServerNotifyChannel::Close() { fRequestSocket.Close(); }

void JackSocketServerNotifyChannel::ClientNotify(int refnum, int notify, int value) {
  JackClientNotificationRequest request(refnum, notify, value);
  if (request.Write(&fRequestSocket) < 0 && !fRequestSocket.TimedOut()) {
    jack_error("Could not write request type = %ld", static_cast<long>(request.fType));
  }
}

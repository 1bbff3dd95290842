/*
 * Forwards the engine's notifications to a client over its channel and owns the control record
 * shared with it. The channel is connected before the record is made, so a client that can't be
 * reached costs no shared memory.
 */
#include "core/external_client.h"

#include "common/log.h"

JackExternalClient::JackExternalClient() : fChannel(JackGlobals::fInstance->MakeNotifyChannel()) {}

int JackExternalClient::Open(const char* name, int refnum, int* sharedClient) {
  if (fChannel->Open(name) < 0) {
    jack_error("Cannot connect to client name = %s\n", name);
    return -1;
  }
  try {
    fClientControl.reset(new JackClientControl(name, refnum));
  } catch (const std::bad_alloc&) {
    return -1;
  }
  *sharedClient = fClientControl->GetShmIndex();
  JackLog("JackExternalClient::Open name = %s index = %d base = %p\n", name, *sharedClient,
          static_cast<void*>(fClientControl->GetShmAddress()));
  return 0;
}

int JackExternalClient::Close() {
  fChannel->Close();
  fClientControl.reset();
  return 0;
}

int JackExternalClient::ClientNotify(int refnum, const char* name, int notify, int sync,
                                     int value) {
  JackLog("JackExternalClient::ClientNotify ref = %d name = %s notify = %d\n", refnum, name,
          notify);
  // Stays -1 when the channel writes no answer, so silence counts as failure.
  int result = -1;
  fChannel->ClientNotify(refnum, name, notify, sync, value, &result);
  return result;
}

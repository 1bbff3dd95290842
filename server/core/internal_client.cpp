/*
 * Opens and closes clients that call the engine directly, in two ways that differ in who keeps the
 * server alive. OpenClient and DeleteClient pair JackServerGlobals::Init with Destroy, while the
 * two exported functions use a server that must be running already and leave its lifetime alone.
 * Both ways register the client through its channel, which also fills in the engine's control and
 * the graph manager.
 */
#include "core/internal_client.h"

#include <cstdio>

#include "common/log.h"
#include "core/internal_client_channel.h"
#include "core/server_start.h"

// The record starts with an empty name and refnum -1; Open fills in both.
JackInternalClient::JackInternalClient(JackServer* server, JackSynchro** table)
    : JackClient(table), fClientControl(new JackClientControl("", -1)) {
  fChannel = std::make_unique<JackInternalClientChannel>(server);
}

JackInternalClient::~JackInternalClient() = default;

int JackInternalClient::Open(const char* name) {
  JackLog("JackInternalClient::Open name = %s\n", name);
  // A name that is too long is cut here, and the engine gets the cut copy, so both sides know the
  // client by the same name.
  snprintf(fClientControl->fName, sizeof fClientControl->fName, "%s", name);
  int refnum = -1;
  int result = -1;
  fChannel->ClientOpen(fClientControl->fName, &refnum, &fEngineControl, &fGraphManager, this,
                       &result);
  if (result < 0) {
    jack_error("Cannot open client name = %s", fClientControl->fName);
    fChannel->Stop();
    fChannel->Close();
    return result;
  }
  fClientControl->fRefNum = refnum;
  SetupDriverSync(false);
  return 0;
}

// What the API asks of the library that it is built into.

JackGraphManager* GetGraphManager() {
  return JackServer::fInstance ? JackServer::fInstance->GetGraphManager() : nullptr;
}

JackEngineControl* GetEngineControl() {
  return JackServer::fInstance ? JackServer::fInstance->GetEngineControl() : nullptr;
}

JackSynchro** GetSynchroTable() {
  return JackServer::fInstance ? JackServer::fInstance->GetSynchroTable() : nullptr;
}

// A null return with `result` untouched means that there was no server to open the client on.
JackClient* OpenClient(const char* name, int* result) {
  if (!JackServerGlobals::Init()) {
    return nullptr;
  }
  auto client = std::make_unique<JackInternalClient>(JackServer::fInstance, GetSynchroTable());
  *result = client->Open(name);
  if (*result < 0) {
    // The client goes first, since it holds pointers into the server that Destroy may take down.
    client.reset();
    JackServerGlobals::Destroy();
  }
  return client.release();
}

void DeleteClient(JackClient* client) {
  delete client;
  JackServerGlobals::Destroy();
}

// For clients that live inside a server which somebody else has started.

extern "C" __attribute__((visibility("default"))) jack_client_t* my_jack_internal_client_new(
    const char* client_name) {
  JackLog("jack_internal_client_new %s", client_name ? client_name : "");
  if (!client_name || !*client_name) {
    jack_error("jack_internal_client_new called with a NULL client_name");
    return nullptr;
  }
  if (!JackServer::fInstance) {
    jack_error("There is no audio server in this process");
    return nullptr;
  }
  auto client = std::make_unique<JackInternalClient>(JackServer::fInstance, GetSynchroTable());
  if (client->Open(client_name) < 0) {
    return nullptr;
  }
  // The handle must hold the address of the JackClient base, because closing casts it straight
  // back to that type.
  return reinterpret_cast<jack_client_t*>(static_cast<JackClient*>(client.release()));
}

extern "C" __attribute__((visibility("default"))) void my_jack_internal_client_close(
    jack_client_t* handle) {
  JackLog("jack_internal_client_close");
  if (!handle) {
    jack_error("jack_internal_client_close called with a NULL client");
    return;
  }
  auto* client = reinterpret_cast<JackClient*>(handle);
  client->Close();
  // Deleting comes last, so that no thread of the client still runs on a freed object.
  client->WaitForThreads();
  delete client;
  JackLog("jack_internal_client_close OK");
}

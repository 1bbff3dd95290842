/*
 * Opens a client on a server in another process. Open starts the channel, asks the server for the
 * indexes of three shared segments, joins the process's globals, maps the client's own record and
 * connects the wake-up objects. The server may tell of other clients in the meantime; their names
 * wait in fOthers until ConnectSynchros connects them. When a step fails, Open stops and closes
 * the channel and leaves the globals.
 */
#include "client/lib_client.h"

#include <algorithm>

#include "common/channels.h"
#include "common/log.h"
#include "common/messages.h"

namespace {

bool IsRefNum(int refnum) { return refnum >= 0 && refnum < CLIENT_NUM; }

}  // namespace

// The base class gets only the address of fTable here; ConnectSynchros fills it later.
JackLibClient::JackLibClient()
    : JackClient(fTable), fSynchro(JackGlobals::fInstance->MakeSynchro()) {
  JackLog("JackLibClient::JackLibClient table = %p\n", static_cast<void*>(fSynchroTable));
  fChannel = JackGlobals::fInstance->MakeClientChannel();
}

int JackLibClient::Open(const char* name) {
  JackLog("JackLibClient::Open %s\n", name);
  const std::string cut_name = std::string(name).substr(0, CLIENT_NAME_SIZE - 1);
  const int result = OpenAux(cut_name.c_str());
  if (result < 0) {
    fChannel->Stop();
    fChannel->Close();
    LeaveGlobals();
  }
  return result;
}

int JackLibClient::Close() {
  LeaveGlobals();
  return JackClient::Close();
}

void JackLibClient::LeaveGlobals() {
  // Both a failed Open and Close come here; the exchange lets one Join be followed by one Leave at
  // most.
  if (fJoined.exchange(false)) {
    fGlobals->Leave();
  }
}

int JackLibClient::OpenAux(const char* name) {
  int result = fChannel->Open(name, this);
  if (result < 0) {
    if (result != JackClientOpenResult::kNameTaken) {
      jack_error("Cannot connect to the server");
    }
    return result;
  }
  if (fChannel->Start() < 0) {
    jack_error("Cannot start channel");
    return -1;
  }
  int shared_engine = -1;
  int shared_client = -1;
  int shared_graph = -1;
  // Counts as a failure unless ClientOpen stores something else.
  result = -1;
  fChannel->ClientOpen(name, &shared_engine, &shared_client, &shared_graph, &result);
  if (result < 0) {
    jack_error(result == JackClientOpenResult::kNameTaken
                   ? "Cannot open %s client: the name is taken"
                   : "Cannot open %s client",
               name);
    return result;
  }
  fGlobals = JackLibGlobals::Join(shared_engine, shared_graph);
  if (!fGlobals) {
    return -1;
  }
  // Set only after Join has succeeded, so LeaveGlobals never uses a null fGlobals.
  fJoined = true;
  result = fClientControl.Init(shared_client);
  if (result < 0) {
    jack_error("Map shared memory segments exception %d", result);
    return -1;
  }
  const JackEngineControl* const control = GetEngineControl();
  jack_verbose = control->fVerbose;
  if (ConnectSynchros(name) < 0) {
    jack_error("Cannot ConnectSemaphore %s client", name);
    return -1;
  }
  SetupDriverSync(false);
  JackLog("JackLibClient::Open name = %s refnum = %ld\n", name,
          static_cast<long>(GetClientControl()->fRefNum));
  return 0;
}

int JackLibClient::ConnectSynchros(const char* name) {
  const int own = GetClientControl()->fRefNum;
  if (!IsRefNum(own) || !fSynchro->ConnectInput(name)) {
    return -1;
  }
  std::copy_n(fGlobals->GetSynchroTable(), CLIENT_NUM, fTable);
  // Each client waits on an object of its own, so this one entry differs from the process's table.
  fTable[own] = fSynchro.get();

  // Held while the flag changes and the waiting names are connected. A notification thus comes
  // either before, and is found in fOthers, or after, and connects by itself; none falls between.
  const std::lock_guard lock(fOthersLock);
  fKnowsServer = true;
  return std::all_of(fOthers.begin(), fOthers.end(),
                     [this](const auto& other) {
                       return fGlobals->Connect(other.first, other.second.c_str());
                     })
             ? 0
             : -1;
}

/// The server tells of freewheel at any time. What it says before this client knows its records
/// changes nothing: OpenAux finds the mode there.
void JackLibClient::SetupDriverSync(bool freewheel) {
  const std::lock_guard lock(fOthersLock);
  if (fKnowsServer) {
    JackClient::SetupDriverSync(freewheel);
  }
}

int JackLibClient::ClientNotifyImp(int refnum, const char* name, int notify, int /*sync*/,
                                   int /*value*/) {
  if (!IsRefNum(refnum)) {
    return -1;
  }
  const bool add = notify == kAddClient;
  JackLog("JackClient::%sClient name = %s, ref = %ld \n", add ? "Add" : "Remove", name,
          static_cast<long>(refnum));
  const std::lock_guard lock(fOthersLock);
  if (fKnowsServer && add) {
    return fGlobals->Connect(refnum, name) ? 0 : -1;
  }
  if (fKnowsServer) {
    fGlobals->Disconnect(refnum);
  } else if (add) {
    fOthers[refnum] = name;
  } else {
    // A client that went before the records were known is just forgotten, so ConnectSynchros won't
    // try to connect it.
    fOthers.erase(refnum);
  }
  return 0;
}

#include "client/lib_client.h"

#include <algorithm>

#include "common/channels.h"
#include "common/log.h"

namespace {

bool IsRefNum(int refnum) { return refnum >= 0 && refnum < CLIENT_NUM; }

}  // namespace

JackLibClient::JackLibClient()
    : JackClient(fTable), fSynchro(JackGlobals::fInstance->MakeSynchro()) {
  JackLog("JackLibClient::JackLibClient table = %p\n", static_cast<void*>(fSynchroTable));
  fChannel = JackGlobals::fInstance->MakeClientChannel();
}

int JackLibClient::Open(const char* name) {
  JackLog("JackLibClient::Open %s\n", name);
  const std::string cut_name = std::string(name).substr(0, CLIENT_NAME_SIZE - 1);
  if (OpenAux(cut_name.c_str()) < 0) {
    fChannel->Stop();
    fChannel->Close();
    LeaveGlobals();
    return -1;
  }
  return 0;
}

int JackLibClient::Close() {
  LeaveGlobals();
  return JackClient::Close();
}

void JackLibClient::LeaveGlobals() {
  if (fJoined.exchange(false)) {
    fGlobals->Leave();
  }
}

int JackLibClient::OpenAux(const char* name) {
  if (fChannel->Open(name, this) < 0) {
    jack_error("Cannot connect to the server");
    return -1;
  }
  if (fChannel->Start() < 0) {
    jack_error("Cannot start channel");
    return -1;
  }
  int shared_engine = -1;
  int shared_client = -1;
  int shared_graph = -1;
  int result = -1;
  fChannel->ClientOpen(name, &shared_engine, &shared_client, &shared_graph, &result);
  if (result < 0) {
    jack_error("Cannot open %s client", name);
    return -1;
  }
  fGlobals = JackLibGlobals::Join(shared_engine, shared_graph);
  if (!fGlobals) {
    return -1;
  }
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
  fTable[own] = fSynchro.get();

  const std::lock_guard lock(fOthersLock);
  fKnowsServer = true;
  return std::all_of(fOthers.begin(), fOthers.end(),
                     [this](const auto& other) {
                       return fGlobals->Connect(other.first, other.second.c_str());
                     })
             ? 0
             : -1;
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
    fOthers.erase(refnum);
  }
  return 0;
}

/*
 * Lets the clients of this process share one mapping of the server's records and one set of
 * wake-up objects. Join hands out the newest set while it has members and its graph segment is
 * still the same file; otherwise it maps a new set. Clients own their set through shared pointers,
 * so an older one lives on beside the newest. The free functions at the end reach the newest set
 * through an atomic pointer, without a lock.
 */
#include "client/globals.h"

#include <sys/stat.h>

#include <atomic>
#include <mutex>
#include <string>

#include "common/channels.h"
#include "common/client.h"
#include "common/files.h"
#include "common/log.h"

namespace {

std::mutex newest_lock;  // also guards fMembers
// Weak, so that the set goes away with its last client.
std::weak_ptr<JackLibGlobals> newest;
std::atomic<JackLibGlobals*> current = nullptr;  // the same for real-time threads

/// The file of the segment with that registry index, or 0.
ino_t SegmentFile(int index) {
  const std::string path = SERVER_DIR + JackSegmentName(index);
  struct stat status;
  return stat(path.c_str(), &status) == 0 ? status.st_ino : 0;
}

}  // namespace

JackLibGlobals::JackLibGlobals() {
  for (int refnum = 0; refnum < CLIENT_NUM; refnum++) {
    // fSynchros owns the objects; the table repeats their addresses for callers that need a plain
    // array.
    fSynchros[refnum] = JackGlobals::fInstance->MakeSynchro();
    fSynchroTable[refnum] = fSynchros[refnum].get();
  }
}

JackLibGlobals::~JackLibGlobals() {
  JackLog("~JackLibGlobals\n");
  JackLibGlobals* own = this;
  // A newer set may have taken this place already, and then it must stay. A failed exchange
  // overwrites its first argument, hence the local copy of this.
  current.compare_exchange_strong(own, nullptr);
}

JackLibGlobals* JackLibGlobals::Current() { return current; }

int JackLibGlobals::Map(int shared_engine, int shared_graph) {
  // Checked before anything else is mapped: Init refuses a segment smaller than its record, so
  // another version's records could fail there without this clearer message.
  JackShmReadWritePtr<JackRecordsVersion> version;  // the rest may have any size
  if (const int result = version.Init(shared_engine); result < 0) {
    return result;
  }
  if (version.Get()->fVersion != PROTOCOL_VERSION) {
    jack_error(
        "The running audio server and this program's client library don't match: both must "
        "come from the same version");
    return -1;
  }
  fGraphFile = SegmentFile(shared_graph);
  const int result = fEngineControl.Init(shared_engine);
  return result < 0 ? result : fGraphManager.Init(shared_graph);
}

std::shared_ptr<JackLibGlobals> JackLibGlobals::Join(int shared_engine, int shared_graph) {
  const std::lock_guard lock(newest_lock);
  if (std::shared_ptr<JackLibGlobals> same = newest.lock();
      same && same->fMembers > 0 && same->fGraphFile == SegmentFile(shared_graph)) {
    same->fMembers++;
    return same;
  }
  // The constructor is private, which rules out make_shared.
  const std::shared_ptr<JackLibGlobals> globals(new JackLibGlobals);
  if (const int result = globals->Map(shared_engine, shared_graph); result < 0) {
    jack_error("Map shared memory segments exception %d", result);
    return nullptr;
  }
  globals->fMembers = 1;
  newest = globals;
  current = globals.get();
  return globals;
}

void JackLibGlobals::Leave() {
  const std::lock_guard lock(newest_lock);
  fMembers--;
}

bool JackLibGlobals::Connect(int refnum, const char* name) {
  const std::lock_guard lock(fConnectLock);
  // Disconnect only marks the object. The old connection is closed here, when its number goes to a
  // new client.
  if (fAbandoned.test(refnum)) {
    fAbandoned.reset(refnum);
    fSynchros[refnum]->Disconnect();
  }
  return fSynchros[refnum]->Connect(name);
}

void JackLibGlobals::Disconnect(int refnum) {
  // A real-time thread that is late may still signal it. If it were closed now, that could go to
  // another file of the program.
  const std::lock_guard lock(fConnectLock);
  fAbandoned.set(refnum);
}

JackGraphManager* GetGraphManager() {
  const JackLibGlobals* globals = JackLibGlobals::Current();
  return globals ? globals->GetGraphManager() : nullptr;
}

JackEngineControl* GetEngineControl() {
  const JackLibGlobals* globals = JackLibGlobals::Current();
  return globals ? globals->GetEngineControl() : nullptr;
}

JackSynchro** GetSynchroTable() {
  JackLibGlobals* globals = JackLibGlobals::Current();
  return globals ? globals->GetSynchroTable() : nullptr;
}

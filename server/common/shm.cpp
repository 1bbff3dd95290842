/*
 * Hands out numbered shared memory segments and records them, with the running servers, in a
 * registry file that all audio programs of the machine use. The process's own lists are the
 * authority: functions change own_servers or own_segments, and a LockedRegistry copies them into
 * the file when it is built and again when it ends. Locks are taken in one order, process_lock
 * first and then the machine-wide semaphore. JackShmMem builds on this to place C++ objects in
 * segments of their own and finds their records by address.
 */
#include "common/shm.h"

#include <fcntl.h>
#include <sys/ipc.h>
#include <sys/mman.h>
#include <sys/sem.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <cstring>
#include <map>
#include <mutex>
#include <new>
#include <set>
#include <string>

#include "common/log.h"
#include "common/memory_lock.h"
#include "common/process.h"
#include "common/time.h"

namespace {

constexpr char kServerName[] = "default";
constexpr key_t kSemaphoreKey = 0x282929;
constexpr uint32_t kMagic = 0x4a41434b;
constexpr int kMaxServers = 8;
constexpr int kMaxSegments = 256;

enum jack_shmtype_t : int32_t { shm_POSIX = 1, shm_SYSV = 2, shm_WIN32 = 3 };

// The registry's layout is shared with every audio program of the machine.

struct jack_shm_server_t {
  int32_t pid;  // 0: free
  char name[256];
};

struct jack_shm_header_t {
  uint32_t magic;
  uint16_t protocol;
  jack_shmtype_t type;
  int32_t size;
  int32_t hdr_len;
  int32_t entry_len;
  jack_shm_server_t server[kMaxServers];
};

struct jack_shm_registry_t {
  int16_t index;      // the entry's own number
  int32_t allocator;  // the creator's process id; 0: none
  int32_t size;       // bytes; 0: the entry is free
  char id[255];       // the segment's name
};

struct Registry {
  jack_shm_header_t header;
  jack_shm_registry_t entry[kMaxSegments];
};

// The header is 24 bytes and 8 servers of 260, which makes 2104. With 256 entries of 268 bytes the
// file has 70712. Padding counts here, so a changed field type or order breaks the exchange with
// other programs.
static_assert(sizeof(jack_shm_header_t) == 2104 && sizeof(jack_shm_registry_t) == 268 &&
              sizeof(Registry) == 70712);

// Marks an info whose segment isn't mapped in this process; jack_release_shm relies on it.
void* const kNotMapped = reinterpret_cast<void*>(-1);

// Recursive because the functions here call one another while they hold it: operator delete, for
// one, reaches jack_release_shm_info through jack_destroy_shm.
std::recursive_mutex process_lock;  // guards what follows

// What this process has entered in the registry. Every user of the machine may write there, so it
// goes by its own lists.
std::set<std::string> own_servers;
std::map<int16_t, uint32_t> own_segments;  // their sizes by index

// The live records of this process by address.
std::map<const void*, jack_shm_info_t> records;
long segment_num = 0;  // records ever created here

/// The lock that all processes share. The kernel frees it when its holder dies.
class MachineLock {
 public:
  MachineLock();
  ~MachineLock();
  MachineLock(const MachineLock&) = delete;
  MachineLock& operator=(const MachineLock&) = delete;

  bool IsHeld() const { return fHeld; }

 private:
  static int OpenSemaphore();
  bool Take(jack_time_t patience) const;

  const int fSemaphore = OpenSemaphore();
  bool fHeld;
};

MachineLock::MachineLock() {
  // Any user may hold it for as long as he likes. This process waits for him once, and says so.
  static bool in_vain = false;
  // After one failed wait the next tries take no time and report nothing, until one succeeds and
  // restores the full patience. The static flag needs no guard of its own, since the callers hold
  // process_lock.
  const bool again = in_vain;
  fHeld = Take(again ? 0 : kPatience);
  in_vain = !fHeld;
  if (fHeld || again) {
    return;
  }
  if (errno == EAGAIN) {
    jack_error("The registry of the audio servers is locked by process %d",
               semctl(fSemaphore, 0, GETPID));
  } else {
    jack_error("Cannot lock the registry of the audio servers (%s)", strerror(errno));
  }
}

MachineLock::~MachineLock() {
  if (fHeld) {
    // SEM_UNDO here cancels the undo that Take left with the kernel. Without it the kernel would
    // raise the semaphore once more at exit, and two processes could hold the lock together.
    sembuf give = {.sem_num = 0, .sem_op = 1, .sem_flg = SEM_UNDO};
    semop(fSemaphore, &give, 1);
  }
}

int MachineLock::OpenSemaphore() {
  for (;;) {
    int id = semget(kSemaphoreKey, 0, 0);
    if (id >= 0 || errno != ENOENT) {
      return id;
    }
    // A new semaphore starts at 0, which means taken, until its creator raises it to 1. That step
    // goes without SEM_UNDO, or the creator's exit would take it back. EEXIST means that another
    // process was faster, so the loop opens that one's semaphore.
    id = semget(kSemaphoreKey, 1, IPC_CREAT | IPC_EXCL | 0666);
    if (id >= 0) {
      sembuf give = {.sem_num = 0, .sem_op = 1, .sem_flg = 0};
      semop(id, &give, 1);
      return id;
    }
    if (errno != EEXIST) {
      return id;
    }
  }
}

bool MachineLock::Take(jack_time_t patience) const {
  if (fSemaphore < 0) {
    return false;
  }
  const jack_time_t end = GetMicroSeconds() + patience;
  sembuf take = {.sem_num = 0, .sem_op = -1, .sem_flg = SEM_UNDO};
  do {
    // A signal restarts the wait with what is left of the time. 1'500'000 microseconds become 1 s
    // and 500'000'000 ns. Past the end the unsigned difference wraps and turns negative as a long,
    // so max makes it 0, and a try with 0 fails at once with EAGAIN if the lock is taken.
    const long left = std::max<long>(0, end - GetMicroSeconds());
    const timespec time = {.tv_sec = left / 1'000'000, .tv_nsec = left % 1'000'000 * 1000};
    if (semtimedop(fSemaphore, &take, 1, &time) == 0) {
      return true;
    }
  } while (errno == EINTR);
  return false;
}

bool IsOfThisKind(const jack_shm_header_t& header) {
  return header.magic == kMagic && header.type == shm_POSIX && header.size == sizeof(Registry) &&
         header.hdr_len == sizeof(jack_shm_header_t) &&
         header.entry_len == sizeof(jack_shm_registry_t);
}

/// The registry as long as this process holds its lock. What stands there of this process is made
/// to agree with its own lists at the beginning and at the end, when all is written. The file is
/// never mapped, because anybody may cut it.
class LockedRegistry : public Registry {
 public:
  // At most one may exist at a time in a process: a second one would wait for the semaphore that
  // the first holds.
  LockedRegistry();
  ~LockedRegistry();
  LockedRegistry(const LockedRegistry&) = delete;
  LockedRegistry& operator=(const LockedRegistry&) = delete;

  /// False without the lock or the file: then it is empty, and nothing will be written.
  bool IsOpen() const { return fFile >= 0; }
  /// Removes the segments of dead processes.
  void RemoveDead();

 private:
  void Open();
  void EnterOwn();

  // As a member it is released after the destructor's body, thus after the registry is written and
  // closed.
  const MachineLock fLock;
  int fFile = -1;
};

LockedRegistry::LockedRegistry() : Registry() {
  if (!fLock.IsHeld()) {
    return;
  }
  Open();
  Registry& contents = *this;
  // A short, new or differently laid out file is treated as an empty registry and gets a fresh
  // header. EnterOwn then puts this process's entries back.
  if (pread(fFile, &contents, sizeof(contents), 0) != sizeof(contents) || !IsOfThisKind(header)) {
    contents = {};
    header.magic = kMagic;
    header.type = shm_POSIX;
    header.size = sizeof(Registry);
    header.hdr_len = sizeof(jack_shm_header_t);
    header.entry_len = sizeof(jack_shm_registry_t);
  }
  EnterOwn();
}

LockedRegistry::~LockedRegistry() {
  if (!IsOpen()) {
    return;
  }
  EnterOwn();
  const Registry& contents = *this;
  if (pwrite(fFile, &contents, sizeof(contents), 0) != sizeof(contents)) {
    jack_error("Cannot write the shm registry (%s)", strerror(errno));
  }
  close(fFile);
}

void LockedRegistry::Open() {
  fFile = shm_open(kRegistryName, O_RDWR, 0);
  if (fFile < 0 && errno == ENOENT) {
    fFile = shm_open(kRegistryName, O_RDWR | O_CREAT | O_EXCL, 0666);
    fchmod(fFile, 0666);  // It stays for ever and serves every user, whatever this one's umask is.
  }
  if (fFile < 0) {
    jack_error("Cannot open the shm registry (%s)", strerror(errno));
  }
}

// Works in passes: clears the server slots under this process id, fills free slots from
// own_servers, then goes through the segments. An entry with this process id that own_segments
// doesn't know is cleared, as an ended process may have had the same id. Names for which no slot
// is free are left out.
void LockedRegistry::EnterOwn() {
  for (jack_shm_server_t& server : header.server) {
    if (server.pid == getpid()) {
      server = {};
    }
  }
  auto name = own_servers.begin();
  for (jack_shm_server_t& server : header.server) {
    if (server.pid == 0 && name != own_servers.end()) {
      server = {.pid = getpid(), .name = {}};
      // Copies at most 255 characters; the slot was zeroed just before, so the text stays
      // terminated.
      name->copy(server.name, sizeof(server.name) - 1);
      ++name;
    }
  }
  for (int16_t i = 0; i < kMaxSegments; ++i) {
    const auto own = own_segments.find(i);
    if (own != own_segments.end()) {
      entry[i].allocator = getpid();
      entry[i].size = static_cast<int32_t>(own->second);
      snprintf(entry[i].id, sizeof(entry[i].id), "%s", JackSegmentName(i).c_str());
    } else if (entry[i].allocator == getpid()) {
      entry[i] = {};
    }
    entry[i].index = i;
  }
}

void LockedRegistry::RemoveDead() {
  for (jack_shm_registry_t& segment : entry) {
    // The order matters: the file is unlinked only after its creator proved dead. A file that is
    // already gone counts as removed. The index can be relied on, because EnterOwn has set it to
    // the slot's number.
    if (segment.allocator != 0 && !ProcessLives(segment.allocator) &&
        // What another user's server left can't be removed here and keeps its entry.
        (shm_unlink(JackSegmentName(segment.index).c_str()) == 0 || errno == ENOENT)) {
      segment = {.index = segment.index, .allocator = 0, .size = 0, .id = {}};
    }
  }
}

std::string EntryName(const char* server_name) {
  // User 1000 and "default" give "/jack-1000:default:". The cut to 255 characters matches what
  // EnterOwn stores, so that jack_register_server can compare long names too.
  const std::string name = "/jack-" + std::to_string(getuid()) + ":" + server_name + ":";
  return name.substr(0, sizeof(jack_shm_server_t::name) - 1);
}

/// Makes a new file of the given size. Answers 0 or the system's error; EEXIST isn't reported.
int CreateSegment(const char* name, uint32_t size) {
  // O_EXCL makes an existing file fail with EEXIST, which tells jack_shmalloc to try the next
  // number.
  const int fd = shm_open(name, O_RDWR | O_CREAT | O_EXCL, 0666);
  if (fd < 0) {
    const int error = errno;
    if (error != EEXIST) {
      jack_error("Cannot create shm segment %s (%s)", name, strerror(error));
    }
    return error;
  }
  // Takes the memory now: a full /dev/shm must fail here and not in the audio thread.
  int error;
  do {
    // The error comes as the return value, not in errno.
    error = posix_fallocate(fd, 0, size);
  } while (error == EINTR);
  close(fd);
  if (error != 0) {
    jack_error("Cannot set size of engine shm registry 0 (%s)", strerror(error));
    shm_unlink(name);
  }
  return error;
}

int Attach(jack_shm_info_t* info, int open_flags, int protection) {
  if (info->index < 0 || info->index >= kMaxSegments) {
    jack_error("Cannot open shm segment %d (%s)", info->index, strerror(EINVAL));
    return -1;
  }
  const std::string name = JackSegmentName(info->index);
  const int fd = shm_open(name.c_str(), open_flags, 0666);
  if (fd < 0) {
    jack_error("Cannot open shm segment %s (%s)", name.c_str(), strerror(errno));
    return -1;
  }
  struct stat status = {};
  fstat(fd, &status);
  // Size 0 in the info means the whole file, and the size found is stored in the info on success.
  const uint32_t size = info->size > 0 ? info->size : static_cast<uint32_t>(status.st_size);
  void* address = MAP_FAILED;
  // Pages beyond the file's end could be mapped but would raise a bus error when touched, so a
  // file that is too short is refused here.
  if (status.st_size < size) {
    errno = EINVAL;
  } else {
    address = mmap(nullptr, size, protection, MAP_SHARED, fd, 0);
  }
  if (address == MAP_FAILED) {
    jack_error("Cannot mmap shm segment %s (%s)", name.c_str(), strerror(errno));
  } else {
    info->attached_at = address;
    info->size = size;
  }
  // The mapping outlives the descriptor.
  close(fd);
  return address == MAP_FAILED ? -1 : 0;
}

}  // namespace

std::string JackSegmentName(int index) { return "/jack-" + std::to_string(index); }

// Checks the registry without creating, changing or locking it. Answers 0 if the header fits, the
// system's error if the file can't be opened, and -1 for another layout. A missing file gives
// ENOENT without a message.
int jack_initialize_shm(const char* /*server_name*/) {
  const int fd = shm_open(kRegistryName, O_RDONLY, 0);
  if (fd < 0) {
    const int error = errno;
    if (error != ENOENT) {
      jack_error("Cannot open existing shm registry segment (%s)", strerror(error));
    }
    return error;
  }
  jack_shm_header_t header;
  const bool good = pread(fd, &header, sizeof(header), 0) == sizeof(header) && IsOfThisKind(header);
  close(fd);
  if (!good) {
    jack_error("Incompatible shm registry, are the server and its client library in sync?");
  }
  return good ? 0 : -1;
}

int jack_initialize_shm_server() { return jack_initialize_shm(kServerName); }

int jack_initialize_shm_client() { return jack_initialize_shm(kServerName); }

int jack_register_server(const char* server_name) {
  const std::lock_guard guard(process_lock);
  const std::string name = EntryName(server_name);
  LockedRegistry registry;
  if (!registry.IsOpen()) {
    return ENOMEM;
  }
  // A name that this process has entered before needs no further slot.
  bool room = own_servers.contains(name);
  for (jack_shm_server_t& server : registry.header.server) {
    // A free slot has process id 0, for which ProcessLives answers false, so it counts as room
    // like that of a dead server.
    if (!ProcessLives(server.pid)) {
      server = {};
      room = true;
    } else if (server.pid != getpid() &&
               strncmp(server.name, name.c_str(), sizeof(server.name)) == 0) {
      return EEXIST;
    }
  }
  registry.RemoveDead();
  if (room) {
    // Must happen before the registry goes out of scope, since its destructor writes the new name
    // to the file.
    own_servers.insert(name);
  }
  return room ? 0 : ENOSPC;
}

int jack_unregister_server(const char* /*server_name*/) {
  const std::lock_guard guard(process_lock);
  // Drops all server names of this process, whatever name was given. Building and ending the
  // registry object below carries that into the file.
  own_servers.clear();
  const LockedRegistry update;
  return 1;
}

void jack_forget_others() {
  const std::lock_guard guard(process_lock);
  // Empties the whole registry in memory; the destructor then enters this process's servers and
  // segments again. The segment files themselves stay.
  LockedRegistry registry;
  for (jack_shm_server_t& server : registry.header.server) {
    server = {};
  }
  for (jack_shm_registry_t& segment : registry.entry) {
    segment = {};
  }
}

int jack_shmalloc(const char* /*name*/, uint32_t size, jack_shm_info_t* info) {
  // The registry keeps sizes as signed 32-bit numbers.
  if (size == 0 || size > INT32_MAX) {
    return -1;
  }
  const std::lock_guard guard(process_lock);
  const LockedRegistry registry;
  if (!registry.IsOpen()) {
    return -1;
  }
  // Starting with EEXIST lets the loop run and also reports a full registry when this process owns
  // all the numbers. Another error, such as lack of memory, ends the search at once.
  int error = EEXIST;
  for (int16_t i = 0; i < kMaxSegments && error == EEXIST; ++i) {
    if (own_segments.contains(i)) {
      continue;
    }
    const std::string name = JackSegmentName(i);
    // Only the file tells whether a number is free. One that nobody living has entered is a rest.
    if (!ProcessLives(registry.entry[i].allocator)) {
      // This may fail for another user's file; then CreateSegment answers EEXIST and the next
      // number is tried.
      shm_unlink(name.c_str());
    }
    error = CreateSegment(name.c_str(), size);
    if (error == 0) {
      // The registry's destructor writes this entry. The segment isn't mapped yet: that takes a
      // call of jack_attach_shm.
      own_segments[i] = size;
      *info = {.index = i, .size = size, .attached_at = kNotMapped};
    }
  }
  if (error == EEXIST) {
    jack_error("shm registry full");
  }
  return error == 0 ? 0 : -1;
}

int jack_attach_shm(jack_shm_info_t* info) { return Attach(info, O_RDWR, PROT_READ | PROT_WRITE); }

int jack_attach_shm_read(jack_shm_info_t* info) { return Attach(info, O_RDONLY, PROT_READ); }

void jack_release_shm(jack_shm_info_t* info) {
  // The mark makes a second release do nothing.
  if (info->attached_at != kNotMapped) {
    munmap(info->attached_at, info->size);
    info->attached_at = kNotMapped;
  }
}

int jack_destroy_shm(jack_shm_info_t* info) {
  if (info->index < 0 || info->index >= kMaxSegments) {
    return -1;
  }
  // A client may have removed the name already.
  const bool removed = shm_unlink(JackSegmentName(info->index).c_str()) == 0 || errno == ENOENT;
  jack_release_shm_info(info->index);
  return removed ? 0 : -1;
}

void jack_release_shm_info(int16_t index) {
  const std::lock_guard guard(process_lock);
  // A segment that another process created isn't in the list, and its entry stays as it is.
  if (own_segments.erase(index) > 0) {
    const LockedRegistry update;
  }
}

int jack_resize_shm(jack_shm_info_t* info, uint32_t size) {
  // The old contents are lost and the index may change, so whoever else has the segment attached
  // must attach the new one. On failure the info is left unmapped.
  jack_release_shm(info);
  jack_destroy_shm(info);
  if (jack_shmalloc("", size, info) < 0) {
    return -1;
  }
  return jack_attach_shm(info);
}

void jack_cleanup_shm() {
  const std::lock_guard guard(process_lock);
  for (const auto& [index, size] : own_segments) {
    // Removes the names alone; existing mappings stay usable until they are unmapped.
    shm_unlink(JackSegmentName(index).c_str());
  }
  own_segments.clear();
  LockedRegistry().RemoveDead();
}

namespace {

[[noreturn]] void BadAlloc() {
  JackLog("JackShmMem::new bad alloc\n");
  throw std::bad_alloc();
}

}  // namespace

jack_shm_info_t JackShmMem::GetInfo() const {
  const std::lock_guard guard(process_lock);
  // The key is the address that operator new returned. An object that this process didn't create
  // that way has no record and gets a default info.
  const auto record = records.find(this);
  return record == records.end() ? jack_shm_info_t() : record->second;
}

void* JackShmMem::operator new(size_t size) {
  const std::lock_guard guard(process_lock);
  // This name serves the messages only; jack_shmalloc ignores it and names the segment by its
  // index.
  const std::string name = "/jack_shared" + std::to_string(segment_num++);
  jack_shm_info_t info;
  if (jack_shmalloc(name.c_str(), size, &info) < 0) {
    jack_error("cannot create shared memory segment of size = %d", static_cast<int>(size));
    BadAlloc();
  }
  if (jack_attach_shm(&info) < 0) {
    jack_error("cannot attach shared memory segment name = %s err = %s", name.c_str(),
               strerror(errno));
    jack_destroy_shm(&info);
    BadAlloc();
  }
  JackLog("JackShmMem::new index = %ld attached = %p size = %ld \n", static_cast<long>(info.index),
          info.attached_at, static_cast<long>(size));
  records[info.attached_at] = info;
  return info.attached_at;
}

void JackShmMem::operator delete(void* memory, size_t size) {
  const std::lock_guard guard(process_lock);
  const auto record = records.find(memory);
  if (record == records.end()) {
    return;
  }
  // Copied first, because erasing the record ends its life while its index and address are still
  // needed.
  jack_shm_info_t info = record->second;
  records.erase(record);
  JackLog("JackShmMem::delete size = %ld index = %ld\n", static_cast<long>(size),
          static_cast<long>(info.index));
  jack_release_shm(&info);
  jack_destroy_shm(&info);
  // With the last object gone, the cleanup also removes segments that this process got from
  // jack_shmalloc directly.
  if (records.empty()) {
    JackLog("jack_cleanup_shm\n");
    jack_cleanup_shm();
  }
}

// The recorded size is what operator new was asked for, so the parts that derived classes add are
// locked too.
void JackShmMem::LockMemory() { LockMemoryImp(this, GetInfo().size); }

void JackShmMem::UnlockMemory() { UnlockMemoryImp(this, GetInfo().size); }

#include "common/shm.h"

#include <fcntl.h>
#include <signal.h>
#include <sys/ipc.h>
#include <sys/mman.h>
#include <sys/sem.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <map>
#include <mutex>
#include <new>
#include <string>

#include "common/log.h"
#include "common/memory_lock.h"

namespace {

constexpr char kRegistryName[] = "/jack-shm-registry";
constexpr char kServerName[] = "default";
constexpr key_t kSemaphoreKey = 0x282929;
constexpr uint32_t kMagic = 0x4a41434b;
constexpr int kMaxServers = 8;
constexpr int kMaxSegments = 256;
constexpr int16_t kRegistryIndex = -2;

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

static_assert(sizeof(jack_shm_header_t) == 2104 && sizeof(jack_shm_registry_t) == 268 &&
              sizeof(Registry) == 70712);

void* const kNotMapped = reinterpret_cast<void*>(-1);

// This process's mapping of the registry. It stays until the process ends.
jack_shm_info_t registry_info;
Registry* registry = nullptr;
std::string server_prefix;

// The live records of this process by address.
std::map<const void*, jack_shm_info_t> records;
long segment_num = 0;  // records ever created here

std::mutex process_lock;  // guards all of the above

[[noreturn]] void SemaphoreError(const char* step) {
  jack_error("Fatal JACK semaphore error: %s (%s)", step, strerror(errno));
  abort();
}

/// Repeats what a signal interrupted.
void ChangeSemaphore(int id, short change, short flags) {
  sembuf operation = {.sem_num = 0, .sem_op = change, .sem_flg = flags};
  while (semop(id, &operation, 1) < 0) {
    if (errno != EINTR) {
      SemaphoreError("semop");
    }
  }
}

int OpenSemaphore() {
  for (;;) {
    int id = semget(kSemaphoreKey, 0, 0);
    if (id >= 0) {
      return id;
    }
    if (errno != ENOENT) {
      SemaphoreError("semget");
    }
    id = semget(kSemaphoreKey, 1, IPC_CREAT | IPC_EXCL | 0666);
    if (id >= 0) {
      ChangeSemaphore(id, 1, 0);
      return id;
    }
    if (errno != EEXIST) {
      SemaphoreError("semget creation");
    }
  }
}

/// Holds the lock that all processes share. The kernel frees it when its holder dies.
class RegistryLock {
 public:
  RegistryLock() { ChangeSemaphore(Semaphore(), -1, SEM_UNDO); }
  ~RegistryLock() { ChangeSemaphore(Semaphore(), 1, SEM_UNDO); }
  RegistryLock(const RegistryLock&) = delete;
  RegistryLock& operator=(const RegistryLock&) = delete;

 private:
  static int Semaphore() {
    static const int id = OpenSemaphore();
    return id;
  }
};

bool ProcessLives(int pid) { return pid > 0 && (kill(pid, 0) == 0 || errno != ESRCH); }

std::string Prefix(const char* server_name) {
  char prefix[sizeof(jack_shm_server_t::name)];
  snprintf(prefix, sizeof(prefix), "/jack-%d:%s:", static_cast<int>(getuid()), server_name);
  return prefix;
}

int MapRegistry(int fd) {
  void* const address = mmap(nullptr, sizeof(Registry), PROT_READ | PROT_WRITE, MAP_SHARED, fd, 0);
  if (address == MAP_FAILED) {
    jack_error("Cannot mmap shm registry segment (%s)", strerror(errno));
    return EINVAL;
  }
  registry_info = {.index = kRegistryIndex, .size = sizeof(Registry), .attached_at = address};
  registry = static_cast<Registry*>(address);
  return 0;
}

void UnmapRegistry() {
  jack_release_shm(&registry_info);
  registry = nullptr;
}

/// Maps the registry that exists. ENOENT: there is none. EINVAL: it is of another kind.
int AccessRegistry() {
  const int fd = shm_open(kRegistryName, O_RDWR, 0666);
  if (fd < 0) {
    const int error = errno;
    if (error != ENOENT) {
      jack_error("Cannot open existing shm registry segment (%s)", strerror(error));
    }
    return error;
  }
  struct stat status;
  const bool complete =
      fstat(fd, &status) == 0 && status.st_size >= static_cast<off_t>(sizeof(Registry));
  int result = complete ? MapRegistry(fd) : EINVAL;
  close(fd);
  if (result == 0) {
    const jack_shm_header_t& header = registry->header;
    if (header.magic != kMagic || header.type != shm_POSIX || header.size != sizeof(Registry) ||
        header.hdr_len != sizeof(jack_shm_header_t) ||
        header.entry_len != sizeof(jack_shm_registry_t)) {
      UnmapRegistry();
      result = EINVAL;
    }
  }
  return result;
}

int CreateRegistry() {
  const int fd = shm_open(kRegistryName, O_RDWR | O_CREAT | O_EXCL, 0666);
  if (fd < 0) {
    const int error = errno;
    jack_error("Cannot create shm registry segment (%s)", strerror(error));
    return error;
  }
  // It stays for ever and serves every user, whatever this one's umask is.
  fchmod(fd, 0666);
  int result = 0;
  if (ftruncate(fd, sizeof(Registry)) < 0) {
    result = errno;
    jack_error("Cannot set registry size (%s)", strerror(result));
  } else {
    result = MapRegistry(fd);
  }
  close(fd);
  if (result != 0) {
    shm_unlink(kRegistryName);
    return result;
  }
  registry->header.magic = kMagic;
  registry->header.type = shm_POSIX;
  registry->header.size = sizeof(Registry);
  registry->header.hdr_len = sizeof(jack_shm_header_t);
  registry->header.entry_len = sizeof(jack_shm_registry_t);
  for (int16_t i = 0; i < kMaxSegments; ++i) {
    registry->entry[i].index = i;
  }
  return 0;
}

int OpenOrCreateRegistry() {
  int result = AccessRegistry();
  if (result == EINVAL) {
    shm_unlink(kRegistryName);
    result = CreateRegistry();
    if (result != 0) {
      jack_error("incompatible shm registry (%s)", strerror(result));
    }
  } else if (result == ENOENT) {
    result = CreateRegistry();
  }
  return result;
}

void ClearEntry(jack_shm_registry_t& entry) {
  entry.size = 0;
  entry.allocator = 0;
  memset(entry.id, 0, sizeof(entry.id));
}

/// Removes what dead processes left, and this one's segments if `own` is set. The caller holds the
/// registry's lock.
void RemoveSegments(bool own) {
  for (int i = 0; i < kMaxSegments; ++i) {
    jack_shm_registry_t& entry = registry->entry[i];
    if (entry.allocator == 0 ||
        (entry.allocator == getpid() ? !own : ProcessLives(entry.allocator))) {
      continue;
    }
    // What another user's server left can't be removed here and keeps its entry.
    if (shm_unlink(JackSegmentName(i).c_str()) == 0 || errno == ENOENT || errno == EINVAL) {
      ClearEntry(entry);
    }
  }
}

/// Makes a new file of the given size. Answers 0 or the system's error.
int CreateSegment(const char* name, uint32_t size) {
  shm_unlink(name);
  const int fd = shm_open(name, O_RDWR | O_CREAT | O_EXCL, 0666);
  if (fd < 0) {
    const int error = errno;
    jack_error("Cannot create shm segment %s (%s)", name, strerror(error));
    return error;
  }
  // Takes the memory now: a full /dev/shm must fail here and not in the audio thread.
  int error;
  do {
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
  if (!registry || info->index < 0 || info->index >= kMaxSegments) {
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
  const int32_t size = registry->entry[info->index].size;
  void* address = MAP_FAILED;
  if (size <= 0 || fstat(fd, &status) < 0 || status.st_size < size) {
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
  close(fd);
  return address == MAP_FAILED ? -1 : 0;
}

/// The caller holds process_lock.
int InitializeShm(const char* server_name) {
  if (registry) {
    return 0;
  }
  server_prefix = Prefix(server_name);
  const RegistryLock lock;
  const int result = AccessRegistry();
  if (result == EINVAL) {
    jack_error("Incompatible shm registry, are the server and its client library in sync?");
    return -1;
  }
  return result;
}

}  // namespace

std::string JackSegmentName(int index) { return "/jack-" + std::to_string(index); }

int jack_initialize_shm(const char* server_name) {
  const std::lock_guard guard(process_lock);
  return InitializeShm(server_name);
}

int jack_initialize_shm_server() { return jack_initialize_shm(kServerName); }

int jack_initialize_shm_client() { return jack_initialize_shm(kServerName); }

int jack_register_server(const char* server_name) {
  const std::lock_guard guard(process_lock);
  server_prefix = Prefix(server_name);
  const RegistryLock lock;
  if (!registry && OpenOrCreateRegistry() != 0) {
    return ENOMEM;
  }
  for (jack_shm_server_t& server : registry->header.server) {
    if (strncmp(server.name, server_prefix.c_str(), sizeof(server.name)) != 0) {
      continue;
    }
    if (server.pid == getpid()) {
      return 0;
    }
    if (ProcessLives(server.pid)) {
      return EEXIST;
    }
    server = {};
  }
  RemoveSegments(false);
  for (jack_shm_server_t& server : registry->header.server) {
    if (server.pid == 0) {
      server.pid = getpid();
      server_prefix.copy(server.name, sizeof(server.name) - 1);
      return 0;
    }
  }
  return ENOSPC;
}

int jack_unregister_server(const char* /*server_name*/) {
  const std::lock_guard guard(process_lock);
  if (registry) {
    const RegistryLock lock;
    for (jack_shm_server_t& server : registry->header.server) {
      if (server.pid == getpid()) {
        server = {};
      }
    }
  }
  return 1;
}

int jack_shmalloc(const char* /*name*/, uint32_t size, jack_shm_info_t* info) {
  if (!registry || size == 0 || size > INT32_MAX) {
    return -1;
  }
  const RegistryLock lock;
  bool full = true;
  for (int16_t i = 0; i < kMaxSegments; ++i) {
    jack_shm_registry_t& entry = registry->entry[i];
    if (entry.size != 0) {
      continue;
    }
    full = false;
    const std::string name = JackSegmentName(i);
    const int error = CreateSegment(name.c_str(), size);
    if (error == 0) {
      ClearEntry(entry);
      entry.size = static_cast<int32_t>(size);
      entry.allocator = getpid();
      name.copy(entry.id, sizeof(entry.id) - 1);
      *info = {.index = i, .size = size, .attached_at = kNotMapped};
      return 0;
    }
    // The name may belong to another user's file; no other name helps when memory is short.
    if (error != EEXIST) {
      break;
    }
  }
  if (full) {
    jack_error("shm registry full");
  }
  return -1;
}

int jack_attach_shm(jack_shm_info_t* info) { return Attach(info, O_RDWR, PROT_READ | PROT_WRITE); }

int jack_attach_shm_read(jack_shm_info_t* info) { return Attach(info, O_RDONLY, PROT_READ); }

void jack_release_shm(jack_shm_info_t* info) {
  if (info->attached_at != kNotMapped) {
    munmap(info->attached_at, info->size);
    info->attached_at = kNotMapped;
  }
}

int jack_destroy_shm(jack_shm_info_t* info) {
  if (!registry || info->index < 0 || info->index >= kMaxSegments) {
    return -1;
  }
  // A client may have removed the name already.
  const bool removed = shm_unlink(JackSegmentName(info->index).c_str()) == 0 || errno == ENOENT;
  jack_release_shm_info(info->index);
  return removed ? 0 : -1;
}

void jack_release_shm_info(int16_t index) {
  if (!registry || index < 0 || index >= kMaxSegments) {
    return;
  }
  const RegistryLock lock;
  jack_shm_registry_t& entry = registry->entry[index];
  if (entry.allocator == getpid()) {
    ClearEntry(entry);
  }
}

int jack_resize_shm(jack_shm_info_t* info, uint32_t size) {
  jack_release_shm(info);
  jack_destroy_shm(info);
  if (jack_shmalloc("", size, info) < 0) {
    return -1;
  }
  return jack_attach_shm(info);
}

void jack_cleanup_shm() {
  if (registry) {
    const RegistryLock lock;
    RemoveSegments(true);
  }
}

namespace {

[[noreturn]] void BadAlloc() {
  JackLog("JackShmMem::new bad alloc\n");
  throw std::bad_alloc();
}

}  // namespace

jack_shm_info_t JackShmMem::GetInfo() const {
  const std::lock_guard guard(process_lock);
  const auto record = records.find(this);
  return record == records.end() ? jack_shm_info_t() : record->second;
}

void* JackShmMem::operator new(size_t size) {
  const std::lock_guard guard(process_lock);
  const std::string name = "/jack_shared" + std::to_string(segment_num++);
  if (records.empty()) {
    JackLog("jack_initialize_shm\n");
  }
  if (InitializeShm(kServerName) != 0) {
    jack_error("cannot initialize shm");
    BadAlloc();
  }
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
  jack_shm_info_t info = record->second;
  records.erase(record);
  JackLog("JackShmMem::delete size = %ld index = %ld\n", static_cast<long>(size),
          static_cast<long>(info.index));
  jack_release_shm(&info);
  jack_destroy_shm(&info);
  if (records.empty()) {
    JackLog("jack_cleanup_shm\n");
    jack_cleanup_shm();
  }
}

void JackShmMem::LockMemory() { LockMemoryImp(this, GetInfo().size); }

void JackShmMem::UnlockMemory() { UnlockMemoryImp(this, GetInfo().size); }

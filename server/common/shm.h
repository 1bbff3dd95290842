#pragma once

#include <cstddef>
#include <cstdint>
#include <string>

// Shared memory. A registry, itself a shared segment, lists all segments of the machine's audio
// servers by a small index, so that a client needs only the index to map one. It also lists the
// servers. The registry outlives all processes; one System V semaphore guards it. Every user may
// write into it and hold the semaphore, so a server believes only what it has entered itself, and
// waits no longer than 5 seconds.

/// The registry's name, and that of the segment with an index: both are files in SERVER_DIR.
constexpr char kRegistryName[] = "/jack-shm-registry";
std::string JackSegmentName(int index);

/// One mapped segment, as this process sees it.
struct jack_shm_info_t {
  int16_t index = -1;                               // in the registry; -1: none
  uint32_t size = 0;                                // bytes; 0: as many as there are
  void* attached_at = reinterpret_cast<void*>(-1);  // all ones: not mapped
};

// For outside programs; nothing here needs them. They answer 0 when there is a registry of this
// kind, ENOENT when no server ever ran, or another failure. `server_name` is not used.
int jack_initialize_shm(const char* server_name);
int jack_initialize_shm_server();
int jack_initialize_shm_client();

/// Creates or repairs the registry and enters this process as the user's server. Answers 0, EEXIST
/// when another process is that already, ENOSPC or ENOMEM.
int jack_register_server(const char* server_name);
int jack_unregister_server(const char* server_name);
/// Forgets what other processes have entered; living ones enter theirs again. For who knows that no
/// server runs, whatever the registry says.
void jack_forget_others();

/// Creates a segment filled with zeros; it isn't mapped yet. `name` is not used. Answers 0 or -1.
int jack_shmalloc(const char* name, uint32_t size, jack_shm_info_t* info);
/// Maps the segment `info->index`, which may come from another process, and sets its size.
int jack_attach_shm(jack_shm_info_t* info);
int jack_attach_shm_read(jack_shm_info_t* info);  // for outside programs
inline void* jack_shm_addr(const jack_shm_info_t* info) { return info->attached_at; }
/// Unmaps the segment in this process.
void jack_release_shm(jack_shm_info_t* info);
/// Removes the segment's name, so that it vanishes with its last mapping, and frees its registry
/// entry if this process created it.
int jack_destroy_shm(jack_shm_info_t* info);
void jack_release_shm_info(int16_t index);
/// For outside programs. The contents are lost.
int jack_resize_shm(jack_shm_info_t* info, uint32_t size);
/// Destroys the segments of this process and of dead ones.
void jack_cleanup_shm();

/// Base of every record that the server shares with its clients. `new` puts the record into a
/// segment of its own, filled with zeros, and throws std::bad_alloc when it can't. No record may
/// have virtual functions: their hidden pointer is another process's address. Locals and members
/// work too and have no segment.
///
/// The functions below are for the process that created the record. They don't read it: others can
/// write there.
class JackShmMem {
 public:
  JackShmMem() = default;
  JackShmMem(const JackShmMem&) = delete;
  JackShmMem& operator=(const JackShmMem&) = delete;

  static void* operator new(size_t size);
  static void operator delete(void* memory, size_t size);

  /// What clients attach to; -1 when the record has no segment.
  int GetShmIndex() const { return GetInfo().index; }
  char* GetShmAddress() const { return static_cast<char*>(GetInfo().attached_at); }

  // For outside programs.
  void LockMemory();
  void UnlockMemory();

 private:
  jack_shm_info_t GetInfo() const;
};

#pragma once

#include <atomic>

#include "common/log.h"
#include "common/shm.h"

/// A record that the server shares, mapped into this process as long as this object lives.
template <class T>
class JackShmReadWritePtr {
 public:
  JackShmReadWritePtr() = default;
  ~JackShmReadWritePtr() { jack_release_shm(&fInfo); }
  JackShmReadWritePtr(const JackShmReadWritePtr&) = delete;
  JackShmReadWritePtr& operator=(const JackShmReadWritePtr&) = delete;

  /// Maps the segment of that registry index. Answers 0, or -2 when there is none or it can't hold
  /// the record. What the registry says of it doesn't matter: every user can write there.
  int Init(int index) {
    JackLog("JackShmReadWritePtr::Init %ld %ld\n", static_cast<long>(index),
            static_cast<long>(fInfo.index));
    fInfo.index = static_cast<int16_t>(index);
    if (jack_attach_shm(&fInfo) < 0) {
      return -2;
    }
    if (fInfo.size < sizeof(T)) {
      jack_release_shm(&fInfo);
      return -2;
    }
    fRecord = static_cast<T*>(jack_shm_addr(&fInfo));
    return 0;
  }

  /// Null until Init has succeeded.
  T* Get() const { return fRecord; }

 protected:
  jack_shm_info_t fInfo;

 private:
  std::atomic<T*> fRecord = nullptr;
};

/// The same for a record of this process and the server alone: its segment loses its name, and so
/// vanishes when both are done with it.
template <class T>
class JackShmReadWritePtr1 : public JackShmReadWritePtr<T> {
 public:
  int Init(int index) {
    const int result = JackShmReadWritePtr<T>::Init(index);
    if (result == 0) {
      jack_destroy_shm(&this->fInfo);
    }
    return result;
  }
};

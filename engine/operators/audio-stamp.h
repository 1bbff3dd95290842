// Stamps: copies of the audio that last passed a point of a chain, for controllers that follow it.
#pragma once

#include <map>
#include <memory>

#include "base/samplebuffer.h"

/// Keeps the last buffer. All but construction and registering happens in the engine thread.
class AUDIO_STAMP {
 public:
  AUDIO_STAMP() = default;
  /// A copy is a new stamp, without the other's id and audio.
  AUDIO_STAMP(const AUDIO_STAMP&) : AUDIO_STAMP() {}
  AUDIO_STAMP& operator=(const AUDIO_STAMP&) = delete;

  int id() const { return id_; }
  void set_id(int id) { id_ = id; }

  void store_stamp(const SAMPLE_BUFFER* source);
  /// The target takes the stamp's length and channel count; both are 0 before the first one.
  void fetch_stamp(SAMPLE_BUFFER* target) const;

 protected:
  /// Makes room for buffers like this one, so that storing them allocates nothing.
  void reserve_stamp(const SAMPLE_BUFFER& like);

 private:
  friend class AUDIO_STAMP_SERVER;

  /// Owned here alone; the servers only look whether it is still there.
  const std::shared_ptr<SAMPLE_BUFFER> stamp_ = std::make_shared<SAMPLE_BUFFER>();
  int id_ = 0;
};

/// A chain setup's stamps by their ids.
class AUDIO_STAMP_SERVER {
 public:
  /// Under the id that it has now; one with the same id is replaced. The stamp may be deleted at
  /// any time.
  void register_stamp(AUDIO_STAMP* stamp);
  /// Silences the target when there is no such stamp.
  void fetch_stamp(int id, SAMPLE_BUFFER* target) const;

 private:
  std::map<int, std::weak_ptr<const SAMPLE_BUFFER>> stamps_;
};

/// Base of controller sources that read a stamp.
class AUDIO_STAMP_CLIENT {
 public:
  int id() const { return id_; }
  void set_id(int id) { id_ = id; }

  void register_server(AUDIO_STAMP_SERVER* server) { server_ = server; }
  /// Silences the target when there is no server or no such stamp.
  void fetch_stamp(SAMPLE_BUFFER* target) const;

 private:
  int id_ = 0;
  AUDIO_STAMP_SERVER* server_ = nullptr;
};

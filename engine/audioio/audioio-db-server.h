#pragma once

#include <atomic>
#include <chrono>
#include <condition_variable>
#include <cstdint>
#include <memory>
#include <mutex>
#include <thread>
#include <vector>

#include "audioio/audioio-db-buffer.h"

class AUDIO_IO;

/// The disk thread: reads ahead of the engine and writes behind it, for every object that is
/// registered. The engine's thread only touches the rings.
///
/// Whatever an output's ring holds reaches the object before the server stops, before the object is
/// sought and before it is unregistered. What found no room in the ring becomes silence there.
class AUDIO_IO_DB_SERVER {
 public:
  class PAUSE;

  AUDIO_IO_DB_SERVER();
  ~AUDIO_IO_DB_SERVER();
  AUDIO_IO_DB_SERVER(const AUDIO_IO_DB_SERVER&) = delete;
  AUDIO_IO_DB_SERVER& operator=(const AUDIO_IO_DB_SERVER&) = delete;

  /// Slots in a ring, and samples in a slot, for objects registered from now on. The ring of an
  /// output holds so much time at least.
  void set_buffer_defaults(int count, int buffersize, std::chrono::seconds output_time = {});

  /// The object must be open, and stay so until it is unregistered. Its mode tells the ring's
  /// direction.
  void register_client(AUDIO_IO* object);
  void unregister_client(AUDIO_IO* object);
  /// None when the object isn't registered.
  AUDIO_IO_DB_BUFFER* get_client_buffer(const AUDIO_IO* object) const;
  /// Moves the object to another position and empties its ring.
  void seek_client(AUDIO_IO* object, int64_t position);
  /// Flushes the object with all that its ring holds.
  void flush_client(AUDIO_IO* object, bool ended);

  /// Whether a device or an audio server sets the engine's pace, which is so at first. Clients
  /// don't wait for the disk then; otherwise they do, and lose nothing.
  void set_paced(bool paced) { paced_ = paced; }
  bool is_paced() const { return paced_; }

  void start();
  /// Asks the thread to stop, which it does when all outputs are written.
  void stop();
  bool is_running() const;
  void wait_for_stop();
  /// Until the ring's client can go on: there is a slot to read or, for an output, to write.
  /// Answers at once while the server stands still.
  void wait_for_slot(const AUDIO_IO_DB_BUFFER& ring, bool is_input);
  // These wait for 5 seconds at most.
  /// Until there is nothing left to read ahead or to write.
  void wait_for_full();
  /// Until all inputs can go on after a seek: their rings hold some slots, and fill up while those
  /// are read. Doesn't wait while the server stands still.
  void wait_for_input();

  /// Writes out what the outputs' rings hold, then empties all rings.
  void flush();

  /// To be called after each change to a ring. Doesn't block.
  void signal_client_activity();

 private:
  struct CLIENT {
    AUDIO_IO* object;
    std::unique_ptr<AUDIO_IO_DB_BUFFER> ring;
    /// How many the disk thread may move before it looks at the engine's side of the ring again.
    int slots = 0;
    int reported_xruns = 0;
  };

  std::vector<CLIENT>::iterator find(const AUDIO_IO* object);
  template <typename Done>
  void wait(const char* what, Done done);
  void run();
  bool serve_clients(bool outputs_only);
  void write_out(CLIENT& client);
  static void report_xruns(CLIENT& client);

  /// Changed only while the disk thread pauses.
  std::vector<CLIENT> clients_;
  int buffercount_ = 32;
  int buffersize_ = 1024;
  std::chrono::seconds output_time_{};
  std::thread thread_;
  std::atomic<bool> paced_ = true;

  /// The disk thread sets 1 before the pass after which it sleeps if there was nothing to do.
  /// Whoever gives it something to do sets 0 and wakes it. Both exchange the value, so that one of
  /// them sees what the other has done.
  std::atomic<int> drowsy_ = 0;

  /// Guards what follows; never held while an object reads or writes.
  mutable std::mutex mutex_;
  std::condition_variable changed_;
  bool running_ = false;
  bool stop_request_ = false;
  bool exit_request_ = false;
  bool serving_ = false;  ///< the disk thread is at the rings
  int pauses_ = 0;
  int idle_passes_ = 0;  ///< passes over all rings, one after the other, that moved nothing
};

/// While one exists, the disk thread is at no ring and no object. Around several changes, it is
/// waited for only once.
class AUDIO_IO_DB_SERVER::PAUSE {
 public:
  explicit PAUSE(AUDIO_IO_DB_SERVER& server);
  ~PAUSE();
  PAUSE(const PAUSE&) = delete;
  PAUSE& operator=(const PAUSE&) = delete;

 private:
  AUDIO_IO_DB_SERVER& server_;
};

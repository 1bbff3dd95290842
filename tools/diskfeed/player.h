#pragma once

#include <sndfile.h>

#include <atomic>
#include <memory>
#include <vector>

#include "tools/common/audio_client.h"

/// Reads a sound file ahead of the audio thread, which plays it. Whatever fails ends the program.
class Player {
 public:
  /// Opens the file. The ring between disk and sound holds about `ring_frames`; it is filled up
  /// whenever `min_frames` of them are free.
  Player(const char* path, int ring_frames, int min_frames);

  /// Answers when the last frame was heard, or when the program shall end.
  void play();

 private:
  void read_ahead();
  void process(jack_nframes_t frames);
  bool has_listeners(jack_nframes_t frames);

  struct FileCloser {
    void operator()(SNDFILE* file) const { sf_close(file); }
  };
  SF_INFO info_ = {};
  std::unique_ptr<SNDFILE, FileCloser> file_;
  size_t frame_bytes_, ring_bytes_, min_bytes_;
  std::vector<float> read_buffer_;      // the main thread's
  std::vector<float> transfer_buffer_;  // the audio thread's
  Ring ring_;
  Ports ports_;
  jack_nframes_t patience_ = 0;         // frames that may go by before the first one is played
  std::atomic<bool> all_read_ = false;  // the ring has the file's last frame
  std::atomic<bool> all_heard_ = false;
};

#pragma once

#include <atomic>
#include <string>
#include <string_view>
#include <vector>

#include "basics/relaxed.h"
#include "tools/common/audio_client.h"
#include "tools/lumetrace/picture.h"

/// Draws the last stretch of its inputs again and again. The command line sets it up, OSC messages
/// change it while it runs. Whatever fails ends the program.
class Scope {
 public:
  static constexpr int LONGEST = 1 << 16;  // frames

  int channels = 1;  // 1 to 4
  int size = 512;    // pixels
  int frames = 512;
  float delay_ms = 100;
  int embed = 6;
  float increment = 1;
  int port = 57140;
  std::string image_dir;  // empty: no files

  /// They print a message and change nothing when there is no such name.
  void scope_set_mode(std::string_view name);
  void scope_set_style(std::string_view name);

  /// Answers when the program shall end.
  void run();

 private:
  void receive(std::string_view packet);
  void set_delay(float ms);
  void draw(Picture& picture) const;
  void process(jack_nframes_t frames);

  // The main thread's.
  enum class Mode { signal, embed } mode_ = Mode::signal;
  Style style_ = Style::dot;
  int draw_frames_;
  jack_nframes_t sample_rate_;

  // The audio thread's.
  Ports ports_;
  std::vector<float> ring_;
  size_t ring_pos_ = 0;
  uint64_t frame_count_ = 0;  // since the last capture

  Relaxed<uint32_t> delay_frames_;
  std::vector<float> capture_;  // the main thread's while `captured_`, else the audio's
  std::atomic<bool> captured_ = false;
};

#pragma once

#include "tools/vcdmux/audio.h"
#include "tools/vcdmux/sector_file.h"
#include "tools/vcdmux/video.h"

/// Joins film and sound into a system stream of MPEG-1, a pack in each sector, so that a player
/// with the small buffers of a Video CD has each picture and sound in time. The film is read twice.
class Multiplexer {
 public:
  Multiplexer(VideoStream& video, AudioStream& audio, SectorFile& output);

  /// Works until the film ends.
  void run();

 private:
  /// What is known of a picture before it is sent.
  struct Plan {
    bool is_reference;  // I or P: decoded before it is seen
    int64_t decoding_time;
    int64_t end;       // in bytes from the film's start
    int64_t deadline;  // for its last byte, so that all that follows is in time, too
  };

  void plan_pictures();
  int64_t sending_time(int64_t bytes) const;  // of the film
  void add_mux_rate();
  void begin_pack();
  void write_system_headers();
  bool audio_is_due() const;
  int64_t audio_time() const;
  void write_audio();
  bool video_must_wait();
  bool write_video();
  void stamp_picture();

  VideoStream& video_;
  AudioStream& audio_;
  SectorFile& output_;

  bool pads_ = false;       // fills up to the rate of a Video CD
  int mux_rate_ = 0;        // in units of 50 bytes a second
  int64_t step_ = 0;        // of the clock, a sector
  int64_t video_step_ = 0;  // the same for a sector of film, with the sound that comes between

  // Times are in 1/90000 s.
  int64_t clock_;
  int sector_ = 1;
  bool pad_next_ = false;
  int64_t audio_bytes_ = 0;
  bool audio_ended_ = false;
  std::vector<Plan> plan_;
  size_t decoded_ = 0;       // pictures
  int64_t video_bytes_ = 0;  // sent
  Picture picture_;
  size_t written_ = 0;  // bytes of the picture
  int64_t last_decoding_time_;
  int64_t largest_lead_ = 0;  // of that time over the clock
  int64_t seconds_done_ = 0;
};

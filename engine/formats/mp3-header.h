#pragma once

#include <cstdint>
#include <optional>
#include <string>

/// What the first frames of an MPEG audio file tell.
struct MP3_STREAM_INFO {
  int layer;
  int bitrate;  ///< of the first frame, in bits per second
  int rate;
  int samples_per_frame;
  int64_t frames;  ///< in the whole file, if all are like the first one
};

/// None when there are no frames near the beginning of the file, behind its tags.
std::optional<MP3_STREAM_INFO> scan_mp3_header(const std::string& file_name);

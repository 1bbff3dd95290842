#pragma once

#include <cstdint>
#include <optional>
#include <string>

/// What the frames of an MPEG audio file tell.
struct MP3_STREAM_INFO {
  int rate = 0;
  int samples_per_frame = 1;
  int delay = 0;       ///< samples that decoding puts before the sound, when the file names them
  int64_t length = 0;  ///< of the sound, in samples
};

/// None when there are no frames near the beginning of the file, behind its tags.
std::optional<MP3_STREAM_INFO> scan_mp3_header(const std::string& file_name);

#include "tools/vcdmux/multiplexer.h"

#include <algorithm>
#include <array>
#include <cinttypes>
#include <cstdio>
#include <limits>

namespace {

enum { AUDIO = 0xc0, VIDEO = 0xe0 };  // streams

// The clock's start, the time of the first picture and sound, and how far ahead of its time a
// picture may be there.
constexpr int64_t CLOCK_START = 36000, PRESENTATION_START = 72000, LONGEST_LEAD = 45000;
constexpr int64_t AUDIO_IN_SECTOR = 2279, VIDEO_IN_SECTOR = 2305;
constexpr int64_t TIME_STAMPS = 12;  // bytes, for each picture
constexpr int64_t AUDIO_BUFFER = 4096, VIDEO_BUFFER = 46 * 1024;
// What is left of a picture goes into the next one's first sector when it is shorter.
constexpr size_t SHORTEST_REST = 2291;

}  // namespace

Multiplexer::Multiplexer(VideoStream& video, AudioStream& audio, SectorFile& output)
    : video_(video),
      audio_(audio),
      output_(output),
      clock_(CLOCK_START),
      last_decoding_time_(PRESENTATION_START) {
  int sectors = 75;
  pads_ = video.bit_rate() == 2880 && audio.kbits() == 224;
  if (pads_) {
    std::puts("Input has VCD Bitrates - Creating 75 sectors/sec with padding");
  } else {
    const int bits = video.bit_rate() * 400 + audio.kbits() * 1000;
    sectors = (bits / 18400 + 5) / 5 * 5;
    std::printf("Creating %d sectors/sec without padding\n", sectors);
  }
  mux_rate_ = sectors * 2352 / 50;
  std::printf("Muxrate = %d Bit/s\n", mux_rate_ * 400);
  step_ = 90000 / sectors;
  video_step_ = 90000 * AUDIO_IN_SECTOR / (sectors * AUDIO_IN_SECTOR - audio.kbits() * 125);
  plan_pictures();
}

void Multiplexer::plan_pictures() {
  bool has_b_pictures = false;
  for (int64_t begin = 0; video_.read_picture(picture_); begin += picture_.bytes.size()) {
    has_b_pictures |= picture_.type == 3;
    const bool is_reference = picture_.type == 1 || picture_.type == 2;
    const int64_t place = is_reference ? picture_.decode_index : picture_.display_index;
    plan_.push_back({is_reference, PRESENTATION_START + video_.ticks(place),
                     begin + static_cast<int64_t>(picture_.size), 0});
  }
  if (video_.is_cut_off()) std::fputs("Unexpected EOF in MPEG video stream\n", stderr);
  video_.rewind();
  picture_ = {};

  int64_t deadline = std::numeric_limits<int64_t>::max();
  for (size_t i = plan_.size(); i-- > 0;) {
    Plan& plan = plan_[i];
    // A B picture is decoded when it is seen, and the reference before it one picture earlier.
    if (has_b_pictures && plan.is_reference) plan.decoding_time -= video_.ticks(1);
    plan.deadline = std::min(plan.decoding_time, deadline);
    const int64_t bytes = TIME_STAMPS + plan.end - (i == 0 ? 0 : plan_[i - 1].end);
    deadline = std::max(plan.deadline - sending_time(bytes), plan.decoding_time - LONGEST_LEAD);
  }
}

int64_t Multiplexer::sending_time(int64_t bytes) const {
  return bytes * video_step_ / VIDEO_IN_SECTOR;
}

void Multiplexer::run() {
  write_system_headers();
  for (bool running = true; running; clock_ += step_, ++sector_) {
    // Where there is no padding, only time passes.
    while (!pads_ && !audio_is_due() && video_must_wait()) clock_ += step_;
    begin_pack();
    if (pad_next_ || (!audio_is_due() && video_must_wait())) {
      output_.finish_sector(true);
      std::printf("Inserted padding sector %d\n", sector_);
      pad_next_ = false;
    } else if (audio_is_due()) {
      write_audio();
    } else {
      running = write_video();
    }
  }
  output_.add({0, 0, 1, 0xb9});
  output_.finish_sector(false);
  output_.close();
  std::printf("Max buffer required: %" PRId64 " KB\n",
              largest_lead_ / 1200 * static_cast<int64_t>(SectorFile::SECTOR) / 1024);
}

void Multiplexer::add_mux_rate() {
  output_.add({0x80 | mux_rate_ >> 15, mux_rate_ >> 7, mux_rate_ << 1 | 1});
}

void Multiplexer::begin_pack() {
  output_.add({0, 0, 1, 0xba});
  output_.add_time(2, clock_);
  add_mux_rate();
}

/// One sector for each stream.
void Multiplexer::write_system_headers() {
  struct Header {
    int audio_bound, video_bound, stream, buffer_scale, buffer_size;
  };
  for (const Header& header :
       {Header{1, 0, AUDIO, 0, AUDIO_BUFFER / 128}, Header{0, 1, VIDEO, 1, VIDEO_BUFFER / 1024}}) {
    begin_pack();
    output_.add({0, 0, 1, 0xbb, 0, 9});
    add_mux_rate();
    output_.add({header.audio_bound << 2, 0x20 | header.video_bound, 0xff, header.stream,
                 0xc0 | header.buffer_scale << 5, header.buffer_size});
    output_.finish_sector(true);
    clock_ += step_;
    ++sector_;
  }
}

/// Whether the player's buffer has room for another sector of sound.
bool Multiplexer::audio_is_due() const {
  if (audio_ended_) return false;
  if (sector_ == 6 && audio_bytes_ == 0) return true;
  const int bytes_per_millisecond = audio_.kbits() / 8;
  return audio_time() - clock_ <= 90 * (AUDIO_BUFFER - AUDIO_IN_SECTOR) / bytes_per_millisecond;
}

int64_t Multiplexer::audio_time() const {
  return PRESENTATION_START + 90 * (audio_bytes_ / (audio_.kbits() / 8));
}

void Multiplexer::write_audio() {
  output_.add({0, 0, 1, AUDIO, 0, 0, 0x40, 0x20});
  output_.add_time(2, audio_time());
  std::array<uint8_t, AUDIO_IN_SECTOR> sound;
  const size_t size = audio_.read(sound);
  output_.add(std::span(sound).first(size));
  output_.finish_sector(false);
  if (size < sound.size()) {
    audio_ended_ = true;
    std::printf("------ Audio EOF at %" PRId64 " secs %" PRId64 " bytes -------\n",
                audio_bytes_ / (audio_.kbits() * 125), audio_bytes_ + static_cast<int64_t>(size));
  }
  audio_bytes_ += AUDIO_IN_SECTOR;
}

/// Whether the player's buffer has no room for another sector of film. Being in time goes first: a
/// picture that is too large for the buffer is sent all the same.
bool Multiplexer::video_must_wait() {
  while (decoded_ < plan_.size() && plan_[decoded_].decoding_time < clock_) ++decoded_;
  const int64_t decoded_bytes = decoded_ == 0 ? 0 : plan_[decoded_ - 1].end;
  if (video_bytes_ + VIDEO_IN_SECTOR - decoded_bytes <= VIDEO_BUFFER) return false;
  // Sound may come first, and what is left of the picture goes with the next one.
  const Plan& plan = plan_[picture_.decode_index];
  return clock_ + sending_time(plan.end - video_bytes_ + 2 * VIDEO_IN_SECTOR) < plan.deadline;
}

/// False when that was the last sector.
bool Multiplexer::write_video() {
  output_.add({0, 0, 1, VIDEO, 0, 0});
  const auto rest = std::span<const uint8_t>(picture_.bytes).subspan(written_);
  if (rest.size() >= SHORTEST_REST) {
    output_.add({0x0f});
    // One byte at least stays for the sector in which the next picture begins.
    const size_t size = std::min(rest.size() - 1, output_.free());
    output_.add(rest.first(size));
    written_ += size;
    video_bytes_ += size;
    output_.finish_sector(false);
    return true;
  }

  const std::vector<uint8_t> end(rest.begin(), rest.end());
  // The file may have grown since the pictures were planned.
  if (!video_.read_picture(picture_) || picture_.decode_index >= std::ssize(plan_)) {
    output_.add({0x0f});
    output_.add(end);
    output_.add({0, 0, 1, 0xb7});
    output_.finish_sector(false);
    return false;
  }
  stamp_picture();
  output_.add(end);
  written_ = std::min(picture_.bytes.size(), output_.free());
  output_.add(std::span(picture_.bytes).first(written_));
  video_bytes_ += end.size() + written_;
  output_.finish_sector(false);

  const int64_t lead = last_decoding_time_ - clock_;
  largest_lead_ = std::max(largest_lead_, lead);
  if (lead > LONGEST_LEAD) {
    if (pads_)
      pad_next_ = true;
    else
      clock_ += step_;
  }
  return true;
}

void Multiplexer::stamp_picture() {
  if (clock_ >= last_decoding_time_) {
    std::fputs("***** BUFFER underrun - output may not play correctly *****\n", stderr);
  }
  const Plan& plan = plan_[picture_.decode_index];
  last_decoding_time_ = plan.decoding_time;
  const int64_t display_time = video_.ticks(picture_.display_index);
  if (plan.is_reference) {
    output_.add({0x60, VIDEO_BUFFER / 1024});
    output_.add_time(3, PRESENTATION_START + display_time);
    output_.add_time(1, last_decoding_time_);
  } else {
    output_.add_time(2, last_decoding_time_);
  }
  if (display_time / 90000 > seconds_done_ + 10) {
    seconds_done_ += 10;
    std::printf("%4" PRId64 " seconds done\n", seconds_done_);
  }
}

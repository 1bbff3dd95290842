/*
 * Collects the inputs in a ring on the audio thread and draws them on the main thread. When the
 * delay has gone by, process() copies the ring in order of time to `capture_`, sets `captured_`
 * and wakes run(), which draws the copy, clears the flag, shows the picture and may write it to a
 * file. While the flag is set the audio thread leaves the copy alone. OSC messages are handled by
 * the same loop as the drawing, so most settings need no protection; the delay alone is passed on
 * to the audio thread.
 */
#include "tools/lumetrace/scope.h"

#include <algorithm>
#include <array>
#include <cstdio>

#include "tools/common/osc.h"
#include "tools/common/program.h"
#include "tools/common/udp.h"
#include "tools/lumetrace/ximg.h"

namespace {

// One for each channel, so their number is also the limit for `channels`.
constexpr std::array<Colour, 4> COLOURS = {
    {{128, 32, 32}, {32, 32, 128}, {128, 224, 224}, {224, 224, 128}}};

}  // namespace

// The beginning is enough, so "signals" is a mode as well. Styles have to match as a whole: "dots"
// is none.
void Scope::scope_set_mode(std::string_view name) {
  if (name.starts_with("signal")) {
    mode_ = Mode::signal;
  } else if (name.starts_with("embed")) {
    mode_ = Mode::embed;
  } else {
    std::fprintf(stderr, "Lumetrace: illegal mode, %s\n", printable(name).c_str());
  }
}

void Scope::scope_set_style(std::string_view name) {
  if (name == "dot") {
    style_ = Style::dot;
  } else if (name == "fill") {
    style_ = Style::fill;
  } else if (name == "line") {
    style_ = Style::line;
  } else {
    std::fprintf(stderr, "Lumetrace: illegal style, %s\n", printable(name).c_str());
  }
}

void Scope::run() {
  const int socket = socket_udp();
  bind_inet(socket, port);
  ximg window(size, "Lumetrace");
  Picture picture(size);
  draw_frames_ = frames;
  // Sized once, before the client is active: process() writes here and never makes it longer.
  // Messages can therefore only shorten what is drawn.
  ring_ = xmalloc<float>(frames * channels);
  capture_ = xmalloc<float>(frames * channels);

  const Client client = client_open_unique("Lumetrace");
  client_set_process<&Scope::process>(client, this);
  sample_rate_ = jack_get_sample_rate(client.get());
  // Needs the sample rate from the line above, and `delay_frames_` must be set before process()
  // first runs.
  set_delay(delay_ms);
  ports_ = ports_register(client, channels, JackPortIsInput);
  client_activate(client);

  // Enough for the messages known here: "/lmq_fs" takes 8 bytes with its padding, ",i" 4 and the
  // number 4, which makes 16.
  std::array<char, 32> buffer;
  int image_count = 0;
  while (wait_for_events({socket})) {
    // The wait ends for a packet as well as for a capture, so each is checked for itself.
    if (const auto packet = receive_datagram(socket, buffer)) receive(*packet);
    if (!captured_) continue;
    draw(picture);
    // Only after draw(), the last to read `capture_`, and before the slower rest, so that the
    // audio thread can already fill it again.
    captured_ = false;
    window.blit(picture);
    if (!image_dir.empty()) {
      // The usual name takes 22 bytes with its end; a count of ten digits would take 26.
      char name[32];
      std::snprintf(name, sizeof name, "/Lumetrace.%06d.ppm", image_count);
      ppm_write(picture, image_dir + name);
    }
    ++image_count;
  }
}

void Scope::receive(std::string_view packet) {
  std::array<osc_slot, 1> argument;
  const osc_slot& value = argument[0];
  // Fills `argument` when address and types fit, so `value` may be read only after a match.
  const auto is = [&](const char* address, const char* dsc) {
    return osc_parse_message(address, dsc, packet, argument) > 0;
  };
  if (is("/lmq_fs", ",i")) {
    // `capture_` has no more than `frames` frames. With 0 the signal is drawn as silence.
    draw_frames_ = std::clamp(value.i, 0, frames);
  } else if (is("/lmq_ef", ",i")) {
    embed = std::clamp(value.i, 0, frames);
  } else if (is("/lmq_ei", ",f")) {
    increment = value.f;
  } else if (is("/lmq_md", ",s")) {
    scope_set_mode(value.s);
  } else if (is("/lmq_st", ",s")) {
    scope_set_style(value.s);
  } else if (is("/lmq_ri", ",f")) {
    set_delay(value.f);
  } else {
    std::fprintf(stderr, "Lumetrace: dropped packet: %8s\n", printable(packet).c_str());
  }
}

// 100 ms at 48000 frames a second are 4800 frames. A delay of 0 allows a capture in each period.
void Scope::set_delay(float ms) {
  const double frames = ms / 1000.0 * sample_rate_;
  // Written so that "nan" gives the shortest.
  delay_frames_ = frames > 0 ? static_cast<uint32_t>(std::min<double>(frames, UINT32_MAX)) : 0;
}

void Scope::draw(Picture& picture) const {
  scope_clear(picture);
  mode_ == Mode::signal ? scope_grid_signal(picture) : scope_grid_embed(picture);
  for (int channel = 0; channel < channels; ++channel) {
    // Starts at the channel's first sample and steps over the others: of two channels, the second
    // has the samples 1, 3, 5.
    const Signal signal = {&capture_[channel], draw_frames_, channels};
    if (mode_ == Mode::signal) {
      scope_draw_signal(picture, signal, COLOURS[channel], style_);
    } else {
      // Finer steps than this would take long and show nothing new.
      const float step = increment > 0 ? std::max(increment, 0.01f) : 1;
      scope_draw_embed(picture, signal, COLOURS[channel], embed, step);
    }
  }
}

void Scope::process(jack_nframes_t frames) {
  std::array<const float*, COLOURS.size()> in;
  for (int i = 0; i < channels; ++i) {
    in[i] = static_cast<const float*>(jack_port_get_buffer(ports_[i], frames));
  }
  bool handed_over = false;  // One copy a period is enough, however short the delay is.
  for (jack_nframes_t frame = 0; frame < frames; ++frame) {
    for (int i = 0; i < channels; ++i) ring_[ring_pos_++] = in[i][frame];
    // The length is a multiple of `channels`, so the end is met exactly between two frames.
    if (ring_pos_ == ring_.size()) ring_pos_ = 0;
    // Counts first, whatever the other conditions say. If the main thread was busy when the delay
    // ended, the next capture follows as soon as it is done.
    if (++frame_count_ < delay_frames_ || handed_over || captured_) continue;
    // `ring_pos_` is at the oldest frame: a ring of 5 6 3 4 with position 2 is copied as 3 4 5 6.
    std::rotate_copy(ring_.begin(), ring_.begin() + ring_pos_, ring_.end(), capture_.begin());
    frame_count_ = 0;
    handed_over = true;
    // After the copy, which the main thread may read from here on, and before the waking, or it
    // could find nothing and sleep again.
    captured_ = true;
    wake_up();
  }
}

/*
 * Streams a sound file to the audio server through a ring buffer. The thread in play() fills the
 * ring from disk, and process(), called by the server for each period, empties it and wakes that
 * thread up again. `all_read_` tells process() that nothing more will come, and `all_heard_` tells
 * play() that it may end.
 */
#include "tools/diskfeed/player.h"

#include <unistd.h>

#include <algorithm>
#include <cstdio>

#include "tools/common/program.h"

Player::Player(const char* path, int ring_frames, int min_frames)
    : file_(sf_open(path, SFM_READ, &info_)) {
  // Without a file there is no handle to ask; null gives the reason for the last failed opening.
  if (!file_) fail("sf_open() failed\n%s\n", sf_strerror(nullptr));
  if (info_.channels < 1 || info_.channels > 32) {
    fail("Diskfeed: illegal number of channels in file: %d\n", info_.channels);
  }
  frame_bytes_ = info_.channels * sizeof(float);
  ring_bytes_ = ring_frames * frame_bytes_;
  // For 4096 stereo frames the ring takes 32768 bytes, and a minimum of 32 frames is 256 bytes. At
  // most half the ring is allowed, so that reading starts again well before the ring is empty.
  min_bytes_ = std::clamp(min_frames, 1, std::max(ring_frames / 2, 1)) * frame_bytes_;
  read_buffer_ = xmalloc<float>(ring_bytes_ / sizeof(float));
  transfer_buffer_ = xmalloc<float>(ring_bytes_ / sizeof(float));
  ring_ = ring_create(ring_bytes_);
}

void Player::play() {
  // Fills the ring before the first period can ask for anything.
  read_ahead();
  const Client client = client_open_unique("Diskfeed");
  client_set_process<&Player::process>(client, this);
  // One second in frames. Like the ports, it has to be set before the client is activated, because
  // process() uses both.
  patience_ = jack_get_sample_rate(client.get());
  if (patience_ != static_cast<jack_nframes_t>(info_.samplerate)) {
    std::fputs("Diskfeed: sample rate of file not that of server\n", stderr);
  }
  ports_ = ports_register(client, info_.channels, JackPortIsOutput);
  client_activate(client);
  while (!all_heard_ && wait_for_events()) read_ahead();
}

void Player::read_ahead() {
  while (!all_read_) {
    size_t space = jack_ringbuffer_write_space(ring_.get());
    if (space < min_bytes_) return;
    if (space > ring_bytes_) {  // its size is the next power of two
      try_print(STDERR_FILENO, "Diskfeed: impossible condition , write space.\n");
      space = ring_bytes_;
    }
    const sf_count_t frames =
        sf_readf_float(file_.get(), read_buffer_.data(), space / frame_bytes_);
    if (sf_error(file_.get())) fail("sndlib failed: %s\n", sf_strerror(file_.get()));
    jack_ringbuffer_write(ring_.get(), reinterpret_cast<const char*>(read_buffer_.data()),
                          frames * frame_bytes_);
    // The end shows only in a read that brings nothing, so by then all frames are in the ring.
    all_read_ = frames == 0;
  }
}

/// Who connects the ports when they appear needs a moment, in which the file's beginning would be
/// lost. From the first period on that is played, the answer stays.
bool Player::has_listeners(jack_nframes_t frames) {
  const auto is_connected = [](const jack_port_t* port) { return jack_port_connected(port) > 0; };
  if (std::all_of(ports_.begin(), ports_.end(), is_connected)) patience_ = 0;
  if (patience_ == 0) return true;
  // At 44100 Hz and 1024 frames a period, 44 periods stay silent before the file plays
  // unconnected. The minimum keeps the unsigned number from wrapping around in the last of them.
  patience_ -= std::min(patience_, frames);
  return false;
}

void Player::process(jack_nframes_t frames) {
  const size_t bytes = frames * frame_bytes_;
  jack_nframes_t ready = 0;
  if (bytes >= ring_bytes_) {
    report([](int, int) { fail("Diskfeed: period size exceeds limit\n"); });
  } else if (has_listeners(frames)) {
    // Must be fetched before the ring is read. Fetched afterwards, it could already be true for
    // frames that arrived in between, and an empty read would cut them off.
    const bool ending = all_read_;
    ready =
        jack_ringbuffer_read(ring_.get(), reinterpret_cast<char*>(transfer_buffer_.data()), bytes) /
        frame_bytes_;
    all_heard_ = ending && ready == 0;  // The period before this one has been played by now.
    // Too few frames are normal at the end of the file; before that the disk was too slow.
    if (ready < frames && !ending) {
      report(
          [](int ready, int frames) {
            try_print(STDERR_FILENO, "Diskfeed: disk thread late (%d < %d)\n", ready, frames);
          },
          ready, frames);
    }
  }
  // `ready` is 0 while the player waits for listeners, so nothing from the buffer counts as sound
  // then.
  ports_write(ports_, frames, transfer_buffer_.data(), ready);
  wake_up();
}

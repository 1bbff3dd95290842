#include "tools/wirefeed/link.h"

#include <endian.h>
#include <sys/socket.h>

#include <algorithm>
#include <array>
#include <cerrno>
#include <cstdio>

#include "tools/common/program.h"
#include "tools/common/udp.h"

namespace {

/// What goes over the line, all numbers big-endian. The stream is cut without regard to frames.
struct Packet {
  uint32_t number;  // from 1
  uint16_t channels;
  uint16_t frames;
  std::array<uint32_t, 256> samples;

  char* bytes() { return reinterpret_cast<char*>(samples.data()); }
};
static_assert(sizeof(Packet) == 1032);

/// Turns so many samples around, those of whole frames. What is left travels in the sender's order.
void swap_samples(Packet& packet, size_t count) {
  count = std::min(count, packet.samples.size());
  for (size_t i = 0; i < count; ++i) packet.samples[i] = htobe32(packet.samples[i]);
}

}  // namespace

Link::Link(int channels, int ring_frames)
    : channels_(channels),
      frame_bytes_(channels * sizeof(float)),
      ring_bytes_(ring_frames * frame_bytes_),
      buffer_(xmalloc<float>(ring_bytes_ / sizeof(float))),
      ring_(ring_create(ring_bytes_)) {}

void Link::send(const char* host, int port) {
  const int socket = socket_udp("socket() failed");
  const auto address = init_sockaddr_in(host, port);
  if (!address) fail("gethostbyname() faile: %s.\n", host);

  const Client client = client_open_unique("Wirefeed");
  client_set_process<&Link::process_send>(client, this);
  ports_ = ports_register(client, channels_, JackPortIsInput);
  client_activate(client);

  Packet packet;
  const int frames = packet.samples.size() / channels_;
  packet.channels = htobe16(channels_);
  packet.frames = htobe16(frames);
  uint32_t number = 0;
  while (wait_for_events()) {
    while (jack_ringbuffer_read_space(ring_.get()) >= sizeof packet.samples) {
      packet.number = htobe32(++number);
      jack_ringbuffer_read(ring_.get(), packet.bytes(), sizeof packet.samples);
      swap_samples(packet, channels_ * frames);
      // Not `connect` and `send`: they fail when a firewall on the way has refused a packet.
      if (sendto(socket, &packet, sizeof packet, 0, reinterpret_cast<const sockaddr*>(&*address),
                 sizeof *address) < 0) {
        fail("sendto() failed: %m\n");
      }
    }
  }
}

void Link::process_send(jack_nframes_t frames) {
  const size_t bytes = frames * frame_bytes_;
  if (bytes > std::min(ring_bytes_, jack_ringbuffer_write_space(ring_.get()))) {
    report([](int, int) { std::puts("Wirefeed send: buffer overflow error (UDP thread late)"); });
    return;
  }
  ports_read(ports_, frames, buffer_.data());
  jack_ringbuffer_write(ring_.get(), reinterpret_cast<const char*>(buffer_.data()), bytes);
  wake_up();
}

void Link::receive(int port) {
  const int socket = socket_udp("socket() failed");
  bind_inet(socket, port, "bind() failed");

  const Client client = client_open_unique("Wirefeed");
  client_set_process<&Link::process_receive>(client, this);
  ports_ = ports_register(client, channels_, JackPortIsOutput);
  client_activate(client);

  while (wait_for_events({socket})) {
    Packet packet;
    const ssize_t size = recv(socket, &packet, sizeof packet, MSG_DONTWAIT | MSG_TRUNC);
    if (size < 0 && errno == EAGAIN) continue;
    if (size < 0) fail("recv() failed: %m\n");
    if (size != sizeof packet) {
      fail("recv_exactly: partial recv (%zd != %zu)\n", size, sizeof packet);
    }
    const int channels = be16toh(packet.channels);
    if (channels != channels_) {
      fail("Wirefeed recv: channel mismatch packet arrival (%d != %d)\n", channels, channels_);
    }
    swap_samples(packet, channels * be16toh(packet.frames));
    const size_t space = jack_ringbuffer_write_space(ring_.get());
    if (space >= sizeof packet.samples) {
      jack_ringbuffer_write(ring_.get(), packet.bytes(), sizeof packet.samples);
    } else {
      std::fprintf(stderr, "Wirefeed recv: buffer overflow (%zu > %zu)\n", sizeof packet.samples,
                   space);
    }
  }
}

void Link::process_receive(jack_nframes_t frames) {
  const size_t bytes = frames * frame_bytes_;
  const size_t ready = jack_ringbuffer_read_space(ring_.get());
  if (bytes >= ring_bytes_) {
    report([](int, int) { fail("Wirefeed recv: JACK buffer size exceeds limit\n"); });
    ports_write(ports_, frames, nullptr, 0);
  } else if (ready < bytes) {
    report(
        [](int needed, int ready) {
          std::fprintf(stderr, "Wirefeed recv: buffer underflow (%d > %d)\n", needed, ready);
        },
        bytes, ready);
    ports_write(ports_, frames, nullptr, 0);
  } else {
    jack_ringbuffer_read(ring_.get(), reinterpret_cast<char*>(buffer_.data()), bytes);
    ports_write(ports_, frames, buffer_.data(), frames);
  }
}

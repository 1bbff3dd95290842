/*
 * Takes one datagram at a time, tries it against the known requests and edits the subscribers,
 * answers the sender or moves the transport. Requests that register another host are tried here
 * with a numeric address first; if that fails, the whole packet goes over a socket pair to a
 * detached thread, which may wait for a name server. Both threads edit the same Subscribers
 * object, which does its own locking.
 */
#include "tools/tickora/requests.h"

#include <sys/socket.h>

#include <array>
#include <cstdint>
#include <cstdio>
#include <cstring>
#include <thread>

#include "tools/common/osc.h"
#include "tools/common/program.h"
#include "tools/common/udp.h"

namespace {

using Buffer = std::array<char, 64>;  // longer than any request

/// "/tkq_ra": flags, port and host of somebody else. False when the host is unknown.
bool register_other(Subscribers& subscribers, std::span<const osc_slot, 3> request, bool numeric) {
  const auto address = init_sockaddr_in(request[2].s, request[1].i, numeric);
  if (address) subscribers.edit_client_register(*address, request[0].i);
  return address.has_value();
}

/// A name server may take its time, and nobody else shall wait for it: a thread of its own carries
/// out the requests that name a host. Answers the socket that takes them.
int start_lookup_thread(const std::shared_ptr<Subscribers>& subscribers) {
  int ends[2];
  // Datagrams keep the requests apart, so one recv() gets one whole packet.
  if (socketpair(AF_UNIX, SOCK_DGRAM, 0, ends) < 0) fail("socketpair() failed: %m\n");
  // The thread is never joined, so it holds a shared pointer of its own instead of a reference.
  std::thread([subscribers, socket = ends[1]] {
    Buffer buffer;
    std::array<osc_slot, 3> request;
    for (ssize_t size; (size = recv(socket, buffer.data(), buffer.size(), 0)) >= 0;) {
      // The result needs no check: only packets that matched the same pattern in serve_requests()
      // are sent here.
      osc_parse_message("/tkq_ra", ",iis", {buffer.data(), static_cast<size_t>(size)}, request);
      if (!register_other(*subscribers, request, false)) {
        std::fprintf(stderr, "init_sockaddr_in: unknown host: %s.\n",
                     printable(request[2].s).c_str());
      }
    }
  }).detach();
  return ends[0];
}

}  // namespace

void serve_requests(int socket, Clock& clock, const std::shared_ptr<Subscribers>& subscribers) {
  const int lookups = start_lookup_thread(subscribers);
  Buffer buffer;
  while (wait_for_events({socket})) {
    sockaddr_in sender;
    const auto packet = receive_datagram(socket, buffer, &sender);
    if (!packet) continue;

    std::array<osc_slot, 3> arguments;
    // True if address and types match; the values are then in `arguments`. That is why each branch
    // may read only the slots its own pattern names.
    const auto is = [&](const char* address, const char* dsc) {
      return osc_parse_message(address, dsc, *packet, arguments) > 0;
    };
    const auto reply = [&](const char* address, const char* dsc,
                           std::initializer_list<osc_slot> values) {
      std::array<char, 256> message;
      const size_t length = osc_construct_message(address, dsc, values, message);
      if (const int error = send_datagram(socket, std::span(message).first(length), sender)) {
        std::fprintf(stderr, "sendto() failed: %s\n", strerror(error));
      }
    };
    // One copy for the whole request, so that the values of a reply belong to the same period.
    const clock_state now = clock.state();
    if (is("/tkq_rn", ",i")) {
      subscribers->edit_client_register(sender, arguments[0].i);
    } else if (is("/tkq_ra", ",iis")) {
      // Without waiting, send() fails when the thread is behind and its queue is full. The request
      // is then dropped, and the others go on being served.
      if (!register_other(*subscribers, arguments, true) &&
          send(lookups, packet->data(), packet->size(), MSG_DONTWAIT) < 0) {
        std::fputs("edit_client_register: client dropped, too many clients\n", stderr);
      }
    } else if (is("/tkq_rs", ",")) {
      reply("/tkq_st", ",ddddi",
            {now.sample_rate, now.tempo, now.beats_per_bar, now.beat_type, now.rolling});
    } else if (is("/tkq_ru", ",")) {
      reply(
          "/tkq_tk", ",tdhhd",
          {now.ntp_time, now.time_seconds, now.frame_count, now.transport_frame, now.beat_counter});
    } else if (is("/tkq_rt", ",i")) {
      // A value other than 0 starts the transport, 0 stops it.
      arguments[0].i ? jack_transport_start(clock.client()) : jack_transport_stop(clock.client());
    } else if (is("/tkq_rl", ",f") && arguments[0].f >= 0 &&
               arguments[0].f * now.sample_rate <= UINT32_MAX) {
      // Seconds to frames: 2.5 at 48000 Hz is 120000. The condition above keeps out negative
      // numbers, NaN and what a 32-bit frame number cannot hold; those end as dropped packets.
      jack_transport_locate(clock.client(), arguments[0].f * now.sample_rate);
    } else {
      std::fprintf(stderr, "Tickora: dropped packet: %8s\n", printable(*packet).c_str());
    }
  }
}

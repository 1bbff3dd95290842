#pragma once

#include <sound/asequencer.h>
#include <sys/ioctl.h>

#include <cstdint>

/// What a program that opened /dev/snd/seq and the hub say to each other.
///
/// The program connects to the hub's SOCK_SEQPACKET socket, whose path stands in the environment
/// variable SEQUENCER_HUB. The hub answers with one byte and two descriptors: the one from which
/// the program reads its events, and an eventfd that can be read while there is room for output.
/// From then on each packet is a request, answered by one reply.
namespace sequencer {

constexpr char kHubVariable[] = "SEQUENCER_HUB";
constexpr uint32_t kMaxPayload = 64 * 1024;

/// `command` is an ioctl's number with its record as payload, or kWrite with events as payload.
constexpr uint32_t kWrite = 0;

struct Request {
  uint32_t command;
  char payload[kMaxPayload];
};

/// `result` is what the system call answers: 0 or more, or a negative error number.
struct Reply {
  int32_t result;
  char payload[1024];
};

}  // namespace sequencer

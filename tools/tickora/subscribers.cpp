/*
 * Keeps the subscribers in a fixed table of atomic entries, so that the audio thread can send
 * while others edit. Editors take a lock among themselves; the sender loads each entry as a whole
 * and takes none.
 */
#include "tools/tickora/subscribers.h"

#include <algorithm>
#include <cstdio>
#include <cstring>

#include "tools/common/program.h"
#include "tools/common/udp.h"

void Subscribers::edit_client_register(const sockaddr_in& address, int flags) {
  // Without it two threads could pick the same free place, or enter one address twice.
  const std::lock_guard lock(editing_);
  const auto same = [&](const AtomicEntry& candidate) {
    const Entry entry = candidate;
    return entry.active && entry.address == address.sin_addr.s_addr &&
           entry.port == address.sin_port;
  };
  // An address that is known keeps its place, and its old flags are replaced, not added to.
  auto place = std::find_if(entries_.begin(), entries_.end(), same);
  if (flags < 0) {
    if (place == entries_.end()) {
      std::fputs("edit_client_register: unregister request for unregistered client\n", stderr);
    } else {
      *place = Entry();
    }
    return;
  }
  if (place == entries_.end()) {
    place = std::find_if(entries_.begin(), entries_.end(),
                         [](const AtomicEntry& entry) { return !entry.load().active; });
  }
  if (place == entries_.end()) {
    std::fputs("edit_client_register: client dropped, too many clients\n", stderr);
  } else {
    *place = Entry{address.sin_addr.s_addr, address.sin_port, static_cast<uint8_t>(flags), true};
  }
}

void Subscribers::client_register_send(std::span<const char> message, MessageClass message_class) {
  for (AtomicEntry& place : entries_) {
    Entry entry = place;
    if (!entry.active || !(entry.flags & message_class)) continue;
    sockaddr_in address = {};
    address.sin_family = AF_INET;
    address.sin_addr.s_addr = entry.address;
    address.sin_port = entry.port;
    if (const int error = send_datagram(socket_, message, address)) {
      report([](int error, int) { std::fprintf(stderr, "sendto() failed: %s\n", strerror(error)); },
             error);
      // Removes the entry only if it is still the one that failed: if an editor has changed it
      // since the load, the new one stays.
      place.compare_exchange_strong(entry, Entry());
    }
  }
}

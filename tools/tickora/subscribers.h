#pragma once

#include <netinet/in.h>

#include <array>
#include <atomic>
#include <mutex>
#include <span>

/// What subscribers can ask for; they add up the bits.
enum MessageClass {
  STATUS = 1,
  PULSE = 2,
  DRIFT_CORRECTION = 4,
  METER = 8,
  TEMPO = 16,
  ROLLING = 32,
  FRAME_RATE = 64
};

/// Who gets the clock's messages: up to 16 addresses.
class Subscribers {
 public:
  explicit Subscribers(int socket) : socket_(socket) {}

  /// Adds an address or changes what it gets; negative flags remove it. What cannot be done is said
  /// on standard error.
  void edit_client_register(const sockaddr_in& address, int flags);

  /// For the audio thread; waits for nobody. A subscriber that cannot be reached is removed.
  void client_register_send(std::span<const char> message, MessageClass message_class);

 private:
  struct Entry {
    in_addr_t address;  // both in network order
    in_port_t port;
    uint8_t flags;
    bool active;
  };
  using AtomicEntry = std::atomic<Entry>;
  static_assert(AtomicEntry::is_always_lock_free);

  const int socket_;
  std::array<AtomicEntry, 16> entries_ = {};
  std::mutex editing_;  // among those who add; the audio thread only removes
};

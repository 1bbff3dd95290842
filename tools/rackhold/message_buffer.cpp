/*
 * Hands texts through a ring of 16 slots to a printing thread, without a lock: each side advances
 * only its own counter, and the difference is what waits.
 */
#include "tools/rackhold/message_buffer.h"

#include <atomic>
#include <cstdio>
#include <cstring>
#include <mutex>
#include <thread>

namespace {

constexpr unsigned SLOTS = 16;

char buffer[SLOTS][256];
std::atomic<unsigned> in_buffer = 0, out_buffer = 0;  // all messages so far

void mb_thread_func(const char* prefix) {
  // A slot counts as free only after it has been printed.
  for (;; ++out_buffer) {
    in_buffer.wait(out_buffer);
    std::printf("%s%s", prefix, buffer[out_buffer % SLOTS]);
  }
}

}  // namespace

void add_message(const char* text) {
  if (in_buffer - out_buffer == SLOTS) return;
  char(&slot)[256] = buffer[in_buffer % SLOTS];
  std::strncpy(slot, text, sizeof slot - 1);
  ++in_buffer;
  in_buffer.notify_one();
}

void mb_init(const char* prefix) {
  static std::once_flag once;
  std::call_once(once, [prefix] { std::thread(mb_thread_func, prefix).detach(); });
}

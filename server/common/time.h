#pragma once

#include <jack/types.h>

#include <ctime>

/// Microseconds after which somebody hangs and isn't only slow, also on a busy machine. The server
/// waits so long for a client's answer and for its driver's next period, a client for the server's
/// next period and for its own callbacks to end, and both for who holds the registry or has just
/// registered there.
constexpr jack_time_t kPatience = 5'000'000;

/// Microseconds of the monotonic clock, which all processes share.
inline jack_time_t GetMicroSeconds() {
  timespec now;
  clock_gettime(CLOCK_MONOTONIC, &now);
  return jack_time_t(now.tv_sec) * 1000000 + now.tv_nsec / 1000;
}

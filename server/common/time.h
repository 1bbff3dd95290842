#pragma once

#include <jack/types.h>

#include <ctime>

/// Microseconds of the monotonic clock, which all processes share.
inline jack_time_t GetMicroSeconds() {
  timespec now;
  clock_gettime(CLOCK_MONOTONIC, &now);
  return jack_time_t(now.tv_sec) * 1000000 + now.tv_nsec / 1000;
}

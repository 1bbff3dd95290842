// What a small program's main thread needs: its options, its end, and word from the audio thread.
#pragma once

#include <csignal>
#include <cstddef>
#include <initializer_list>
#include <limits>
#include <new>
#include <vector>

#include "basics/number_text.h"

/// Prints a message and ends the program with status 1, from any thread. Nothing is cleaned up,
/// since other threads may still use it.
[[noreturn, gnu::format(printf, 1, 2)]] void fail(const char* format, ...);

/// Prints a message, unless that has to wait: a terminal that is stopped must not stop the sound.
/// For all threads.
[[gnu::format(printf, 2, 3)]] void try_print(int file, const char* format, ...);

/// That many zeros. The program ends when there isn't as much memory.
template <typename T>
std::vector<T> xmalloc(size_t count) try {
  return std::vector<T>(count);
} catch (const std::bad_alloc&) {
  fail("malloc() failed: %zu\n", count * sizeof(T));
}

/// The number that an option's argument spells. `usage`, which ends the program, is called when it
/// is none or lies outside the limits.
template <typename Number>
Number read_argument(const char* text, void (*usage)(),
                     Number min = std::numeric_limits<Number>::lowest(),
                     Number max = std::numeric_limits<Number>::max()) {
  const auto number = ReadNumber<Number>(text, min, max);
  if (!number) usage();
  return *number;
}

/// From now on these signals let `wait_for_events` answer false. Should the program hang, in a call
/// to an audio server that has stopped, say, it ends ten seconds later, or with a second signal of
/// the same kind, but for HUP, at once. Other signals that would end it are ignored.
void signal_setup(std::initializer_list<int> end_signals = {SIGHUP, SIGINT, SIGQUIT, SIGPIPE,
                                                            SIGTERM});

/// Where the main thread sleeps until somebody calls `wake_up`, one of these files and sockets can
/// be read, or the time is over (-1: never). It may also wake for nothing. False when the program
/// shall end.
bool wait_for_events(std::initializer_list<int> sources = {}, int milliseconds = -1);

/// The signal that ends the program; 0 when none has come.
int end_signal();

/// For the audio thread; waits for nobody.
void wake_up();

/// For the audio thread, which may not print, and for no other: lets the main thread call
/// `print(first, second)` in `wait_for_events`. When it doesn't come to that for long, further
/// messages are lost.
void report(void (*print)(int first, int second), int first = 0, int second = 0);

#pragma once

#include <sys/types.h>

/// Minimises or maximises the first window of a program that is about to start. Made before the
/// program starts, since the window may come at once. A program that opens its window through one
/// that runs already is left as it is.
class FirstWindow {
 public:
  /// Does nothing for a normal window, or without an X server.
  explicit FirstWindow(int show);
  /// Gives up, unless `wait_for_it` was called.
  ~FirstWindow();
  FirstWindow(const FirstWindow&) = delete;
  FirstWindow& operator=(const FirstWindow&) = delete;

  /// Goes on for a minute, also when this program has ended.
  void wait_for_it() { watcher_ = 0; }

 private:
  pid_t watcher_ = 0;  ///< a process
};

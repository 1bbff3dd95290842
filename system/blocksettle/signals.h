#pragma once

#include <csignal>

/// Signals that would end the program can be made to wait until this object's end, and act then.
class Signals {
 public:
  Signals();
  ~Signals();
  Signals(const Signals&) = delete;
  Signals& operator=(const Signals&) = delete;

  /// From now on they wait.
  void hold();
  /// Whether one waits.
  bool is_waiting() const;
  /// Those that are held: not what is ignored anyway.
  const sigset_t& set() const { return set_; }

 private:
  sigset_t set_, mask_before_;
};

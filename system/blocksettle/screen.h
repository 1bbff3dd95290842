#pragma once

#include <chrono>
#include <csignal>
#include <string>
#include <vector>

#include "system/blocksettle/display.h"
#include "system/blocksettle/signals.h"

/// A map of the device on the whole terminal, with legend, figures and a line for messages. The
/// object's end restores the terminal and repeats the warnings there.
class Screen : public Display {
 public:
  /// `attend` throws it.
  struct Interrupted {};

  /// Holds the signals, and ignores the interrupt key. Throws a Failure when the terminal is too
  /// small.
  Screen(int blocks, Signals& signals);
  ~Screen() override;
  Screen(const Screen&) = delete;
  Screen& operator=(const Screen&) = delete;

  void progress(const std::string& line) override;
  void warn(const std::string& line) override;
  void table(const std::string& title, const std::vector<std::string>& lines) override;
  void mark(int block, Mark mark) override { marks_[block] = mark; }
  void draw() override;
  void attend() override;

  /// Returns with the next key or signal.
  void wait_for_key();

 private:
  void handle_terminal_signals();
  void draw_all();
  void draw_status() const;
  /// Answers how many blocks each cell stands for.
  int draw_map(int lines, int columns) const;
  void draw_table(int top, int columns, int blocks_per_cell) const;

  Signals& signals_;
  sigset_t terminal_signals_;
  std::chrono::steady_clock::time_point next_draw_;
  std::vector<Mark> marks_;
  std::string status_ = "  Please  wait...  ";
  std::string title_;
  std::vector<std::string> table_, warnings_;
};

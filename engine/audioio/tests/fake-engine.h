/*
 * Gives a driver the engine interface it expects, on plain fields that a test sets and reads. A
 * run advances whenever the driver waits: wait_for_commands() then takes one step, which usually
 * posts commands, and the driver runs these through check_command_queue(). So what a step posts
 * has taken effect by the time of a later step, not within the same one. There are no locks, so a
 * test has to keep its calls in order.
 */
#pragma once

#include <deque>
#include <functional>
#include <utility>

#include "audioio/vmr-engine-driver.h"

/// An engine without threads and sound: the test says what it does, and what its user wants.
struct FAKE_ENGINE : VMR_DRIVEN_ENGINE {
  // Has to be set before a run: the posted start, stop and exit go through it.
  VMR_ENGINE_DRIVER* driver = nullptr;
  bool prepared = false, running = false, batch = false, hold = false, live = false, files = true;
  /// Instead of stopped or running.
  int result = engine_status_stopped;
  int64_t position = 0, length = 0, loop = 0;  ///< 0: there is none
  int period = 1024;
  std::function<void()> iteration = [] {};
  /// What the user wants.
  std::deque<std::function<void()>> commands;
  /// What happens while the engine's thread has nothing to do, one each time. After the last one
  /// the run ends.
  std::deque<std::function<void()>> steps;
  bool is_woken = false;

  void post(std::function<void()> command) { commands.push_back(std::move(command)); }
  void post_start() {
    post([this] { driver->start(); });
  }
  void post_stop() {
    post([this] { driver->stop(); });
  }
  void post_seek(int64_t target) {
    post([this, target] { position = target; });
  }

  // A result other than stopped wins over running, so a test can report an end or an error while
  // the engine still runs.
  int status() const override {
    return result == engine_status_stopped && running ? int{engine_status_running} : result;
  }
  bool is_running() const override { return running; }
  bool is_prepared() const override { return prepared; }
  bool batch_mode() const override { return batch; }
  bool transport_hold() const override { return hold; }
  int64_t current_position_in_samples() const override { return position; }
  // Frame 2500 in a loop of 1000 is 500; without a loop the frame stays as it is.
  int64_t looped(int64_t frame) const override { return loop > 0 ? frame % loop : frame; }
  bool records_live() const override { return live; }
  bool has_files() const override { return files; }
  bool has_finite_length() const override { return length > 0; }
  int64_t length_in_samples() const override { return length; }

  void check_command_queue() override {
    // A command is removed only after it has run. It may post others, which run in the same call.
    for (; !commands.empty(); commands.pop_front()) commands.front()();
  }
  bool wait_for_commands() override {
    // A wake-up counts once and is used up here, even if commands are waiting as well. No step is
    // taken in either case.
    if (!std::exchange(is_woken, false) && commands.empty()) {
      if (steps.empty())
        post([this] { driver->exit(); });
      else
        std::exchange(steps.front(), nullptr)(), steps.pop_front();
    }
    return true;
  }
  void wake_up() override { is_woken = true; }
  void set_freewheeling(bool) override {}

  void prepare_operation() override { prepared = true; }
  void start_operation() override { running = true; }
  void stop_operation() override { prepared = running = false; }
  void set_position_samples(int64_t target) override { set_position_live(target); }
  // A seek also takes back a finished or failed result, so the engine can start again.
  void set_position_live(int64_t target) override {
    position = target;
    result = engine_status_stopped;
  }
  void engine_iteration() override {
    // Runs before the position moves on, so a test sees where its period begins.
    iteration();
    position += period;
  }
  void check_stop_conditions() override {}
  void compute_recording_offset() override {}
  void init_engine_state() override { result = engine_status_stopped; }
};

#pragma once

#include <sys/wait.h>
#include <unistd.h>

#include <chrono>
#include <csignal>
#include <ctime>
#include <string>
#include <thread>

/// What a benchmark compares: processor time in milliseconds.
inline double ProcessorTime(clockid_t clock = CLOCK_PROCESS_CPUTIME_ID) {
  timespec time;
  clock_gettime(clock, &time);
  return time.tv_sec * 1e3 + time.tv_nsec / 1e6;
}

/// What a program takes in a second, once it has started. `line` is for the shell.
inline double ProcessorTimeASecond(const std::string& line) {
  const pid_t program = fork();
  if (program == 0) {
    execl("/bin/sh", "sh", "-c", ("exec " + line).c_str(), nullptr);
    _exit(1);
  }
  std::this_thread::sleep_for(std::chrono::seconds(1));
  clockid_t clock;
  clock_getcpuclockid(program, &clock);
  const double before = ProcessorTime(clock);
  std::this_thread::sleep_for(std::chrono::seconds(2));
  const double time = ProcessorTime(clock) - before;
  kill(program, SIGTERM);
  waitpid(program, nullptr, 0);
  return time / 2;
}

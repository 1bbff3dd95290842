#pragma once

#include <getopt.h>

/// Lets this process's getopt read another command line, silently, and gives it back as it was.
class GetoptGuard {
 public:
  GetoptGuard() {
    optind = 0;  // also forgets where in a group of letters it was
    opterr = 0;
  }
  ~GetoptGuard() {
    optind = fOptind;
    opterr = fOpterr;
    optopt = fOptopt;
    optarg = fOptarg;
  }
  GetoptGuard(const GetoptGuard&) = delete;
  GetoptGuard& operator=(const GetoptGuard&) = delete;

 private:
  const int fOptind = optind, fOpterr = opterr, fOptopt = optopt;
  char* const fOptarg = optarg;
};

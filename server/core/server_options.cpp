/*
 * Reads the server's command line with getopt_long up to the driver's name and leaves the rest to
 * the driver. ParseServerOptions fills the options one by one and stops at the first bad one.
 * DropForbiddenOptions then tries out what the process may do, by asking the kernel for it and
 * undoing it at once, and switches off what was refused.
 */
#include "core/server_options.h"

#include <pthread.h>
#include <sys/mman.h>
#include <sys/resource.h>
#include <unistd.h>

#include <charconv>
#include <cstdio>
#include <cstring>

#include "core/getopt_guard.h"

namespace {

constexpr option kLongOptions[] = {{"driver", required_argument, nullptr, 'd'},
                                   {"verbose", no_argument, nullptr, 'v'},
                                   {"help", no_argument, nullptr, 'h'},
                                   {"port-max", required_argument, nullptr, 'p'},
                                   {"no-mlock", no_argument, nullptr, 'm'},
                                   {"name", required_argument, nullptr, 'n'},
                                   {"unlock", no_argument, nullptr, 'u'},
                                   {"realtime", no_argument, nullptr, 'R'},
                                   {"loopback", required_argument, nullptr, 'L'},
                                   {"realtime-priority", required_argument, nullptr, 'P'},
                                   {"timeout", required_argument, nullptr, 't'},
                                   {"temporary", no_argument, nullptr, 'T'},
                                   {"version", no_argument, nullptr, 'V'},
                                   {"silent", no_argument, nullptr, 's'},
                                   {"sync", no_argument, nullptr, 'S'},
                                   {}};

struct Range {
  char letter;
  int min, max;
};
constexpr Range kRanges[] = {{'L', 0, 256}, {'P', 1, 99}, {'t', 0, 60'000}, {'p', 1, 1'000'000}};

/// Reads optarg as a number that is allowed for the option.
bool ReadNumber(int letter, int* number) {
  // A letter without a range ends in false with no message, so an option read with this function
  // needs a row in kRanges.
  for (const Range& range : kRanges) {
    if (range.letter == letter) {
      const char* end = optarg + strlen(optarg);
      // The number has to fill the whole argument: "12x" stops before end and fails. For -P, 100
      // is read but lies above 99. It has been stored by then, so callers must go by the result.
      const auto [rest, error] = std::from_chars(optarg, end, *number);
      if (error == std::errc() && rest == end && *number >= range.min && *number <= range.max) {
        return true;
      }
      fprintf(stderr, "tessaly: option -%c needs a number from %d to %d, not '%s'\n", letter,
              range.min, range.max, optarg);
    }
  }
  return false;
}

bool MayRunRealTime(int priority) {
  sched_param param = {};
  int policy;
  // The policy is kept first, because the trial changes the calling thread itself.
  pthread_getschedparam(pthread_self(), &policy, &param);
  sched_param wanted = {};
  wanted.sched_priority = priority;
  if (pthread_setschedparam(pthread_self(), SCHED_RR, &wanted) != 0) {
    return false;
  }
  pthread_setschedparam(pthread_self(), policy, &param);
  return true;
}

/// Asks for one page more than the limit, without touching it: a limit that isn't reached yet is no
/// help, because later allocations would fail.
bool MayLockAllMemory() {
  rlimit limit;
  // Without a limit there is nothing to try, and adding a page to RLIM_INFINITY would wrap round
  // to 4095.
  if (getrlimit(RLIMIT_MEMLOCK, &limit) == 0 && limit.rlim_cur == RLIM_INFINITY) {
    return true;
  }
  const size_t size = limit.rlim_cur + 4096;
  // This takes addresses only: PROT_NONE and MAP_NORESERVE keep a large limit from costing memory.
  void* memory = mmap(nullptr, size, PROT_NONE, MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE, -1, 0);
  if (memory == MAP_FAILED) {
    return false;
  }
  // MLOCK_ONFAULT counts the whole range against the limit but brings no page in. With a limit of
  // 8388608 bytes it asks for 8392704, which only a process that may exceed the limit gets.
  const bool may = mlock2(memory, size, MLOCK_ONFAULT) == 0;
  munmap(memory, size);
  return may;
}

}  // namespace

ServerCommand ParseServerOptions(const std::vector<std::string>& arguments,
                                 ServerOptions* options) {
  std::vector<char*> argv;
  for (const std::string& argument : arguments) {
    argv.push_back(const_cast<char*>(argument.c_str()));
  }
  const int argc = static_cast<int>(argv.size());
  argv.push_back(nullptr);

  // getopt keeps its position in global variables, and a client's process that starts a server may
  // be using them for its own arguments.
  const GetoptGuard guard;
  int letter;
  int portMax;
  // The loop ends once a driver is named, so its options are not taken for the server's. The
  // leading '-' in the letters keeps argv in order and reports a stray word as option 1, which
  // ends in the default case.
  while (options->driver.empty() &&
         (letter = getopt_long(argc, argv.data(), "-ad:P:uvshVRL:STFl:t:mn:p:", kLongOptions,
                               nullptr)) != -1) {
    bool valid = true;
    switch (letter) {
      case 'd':
        options->driver.push_back(optarg);
        // After "-d portaudio -p 512", optind points at "-p", and driver becomes "portaudio",
        // "-p", "512".
        options->driver.insert(options->driver.end(), argv.data() + optind, argv.data() + argc);
        break;
      case 'v':
        options->verbose = true;
        break;
      case 'h':
        return ServerCommand::Help;
      case 'p':
        valid = ReadNumber(letter, &portMax);
        if (valid) {
          fprintf(stderr,
                  "tessaly: -p before -d is the number of ports, which is fixed; the frames of a "
                  "period go behind the driver's name: -d DRIVER -p %d\n",
                  portMax);
        }
        break;
      case 'm':
        options->memoryLock = false;
        break;
      case 'R':
        options->realtime = true;
        break;
      case 'L':
        valid = ReadNumber(letter, &options->loopback);
        break;
      case 'P':
        valid = ReadNumber(letter, &options->priority);
        break;
      case 't':
        valid = ReadNumber(letter, &options->timeout);
        break;
      case 'S':
        options->sync = true;
        break;
      case 'n':  // there is one server on a machine
      case 'u':
      case 'T':
      case 'V':
      case 's':
        break;
      default:
        fprintf(stderr, "unknown option character %c\n", letter == '?' ? optopt : letter);
        return ServerCommand::Bad;
    }
    if (!valid) {
      return ServerCommand::Bad;
    }
  }
  return ServerCommand::Start;
}

void DropForbiddenOptions(ServerOptions* options) {
  // Both flags mean "wanted but refused"; what wasn't asked for isn't tried and brings no warning.
  const bool realtime = options->realtime && !MayRunRealTime(options->priority);
  const bool memoryLock = options->memoryLock && !MayLockAllMemory();
  if (realtime || memoryLock) {
    fprintf(stderr, "tessaly: this user has no right to %s: the sound may drop out under load\n",
            !memoryLock ? "real-time scheduling"
            : !realtime ? "locked memory"
                        : "real-time scheduling and locked memory");
  }
  options->realtime &= !realtime;
  options->memoryLock &= !memoryLock;
}

// A daemon that writes the disk buffers back in time.

#include <getopt.h>
#include <sys/syscall.h>
#include <sys/types.h>
#include <syslog.h>
#include <unistd.h>

#include <climits>
#include <csignal>
#include <cstdio>
#include <cstdlib>

namespace {

// This is a format for `printf`: a percent sign in the text would have to be doubled.
constexpr char HELP[] =
    "Usage: %s [OPTION]\n\n"
    "  -S, --use-sync             force use of sync(2) instead of flushing\n"
    "  -s, --sync-interval SECS   call sync this often (default 30)\n"
    "  -f, --flush-interval SECS  flush some buffers this often (default 5)\n"
    "      --help                 display this text and exit\n"
    "      --version              output version information and exit\n\n"
    "--sync-interval implies --use-sync.\n";

// The letters of help and version aren't among the short options that `main` gives to getopt_long,
// so `-h` is refused like an unknown one. The empty entry ends the table.
constexpr option OPTIONS[] = {{"use-sync", no_argument, nullptr, 'S'},
                              {"sync-interval", required_argument, nullptr, 's'},
                              {"flush-interval", required_argument, nullptr, 'f'},
                              {"help", no_argument, nullptr, 'h'},
                              {"version", no_argument, nullptr, 'v'},
                              {}};

int read_interval(const char* text, const char* program, const char* refusal) {
  // Text without a number reads as 0, and so is refused like 0 and -3.
  const long seconds = std::strtol(text, nullptr, 10);
  if (seconds < 1 || seconds > INT_MAX) {
    std::fprintf(stderr, refusal, program);
    std::exit(2);
  }
  return static_cast<int>(seconds);
}

[[noreturn]] void refuse(const char* program) {
  std::fprintf(stderr, "Try `%s --help' for more information.\n", program);
  std::exit(2);
}

/// Asks the kernel to flush some buffers. Newer ones do so by themselves, and refuse.
long bdflush([[maybe_unused]] int function, [[maybe_unused]] long data) {
#ifdef SYS_bdflush
  return syscall(SYS_bdflush, function, data);
#else
  // The same answer as from a kernel that refuses, so `main` logs it and ends.
  return -1;
#endif
}

}  // namespace

int main(int argc, char** argv) {
  int sync_interval = 30, flush_interval = 5;
  bool use_sync = false;
  // Keeps getopt_long silent, so that the line from `refuse` is the whole message.
  opterr = 0;
  for (int letter; (letter = getopt_long(argc, argv, "Ss:f:", OPTIONS, nullptr)) != -1;) {
    switch (letter) {
      case 's':
        sync_interval = read_interval(optarg, argv[0], "%s: argument must be positive integer\n");
        [[fallthrough]];
      case 'S':
        use_sync = true;
        break;
      case 'f':
        flush_interval =
            read_interval(optarg, argv[0], "%s: argument must be a positive integer\n");
        break;
      case 'h':
        std::printf(HELP, argv[0]);
        return 0;
      case 'v':
        std::puts("update 2.11");
        return 0;
      default:
        refuse(argv[0]);
    }
  }
  if (optind != argc) refuse(argv[0]);

  // Set before the fork, so that the child has it from its first moment.
  std::signal(SIGTERM, SIG_IGN);
  std::signal(SIGINT, SIG_IGN);
  const pid_t child = fork();
  if (child < 0) {
    std::perror(argv[0]);
    return 1;
  }
  if (child > 0) return 0;
  // A child of `fork` leads no process group, so this works, and it leaves the terminal.
  setsid();
  // Otherwise the folder that it was started in could not be unmounted.
  if (chdir("/") != 0) return 1;
  // Standard error goes, too, so from here on `syslog` is the way to say something.
  for (int descriptor = 0; descriptor < 256; ++descriptor) close(descriptor);
  for (;;) {
    // With `use_sync`, `flush_interval` plays no part and the loop has no end.
    if (use_sync) {
      sleep(sync_interval);
      sync();
      continue;
    }
    sleep(flush_interval);
    if (bdflush(1, 0) < 0) {
      openlog("update", LOG_CONS, LOG_DAEMON);
      syslog(LOG_INFO, "This kernel does not need update(8). Exiting.");
      closelog();
      return 0;
    }
  }
}

/*
 * Runs the audio server in the foreground. The signals that end it are blocked first, then the
 * command line is read and the server started, and the main thread sleeps in sigwait until one of
 * them comes and it can stop the server.
 */
#include <csignal>
#include <cstdio>
#include <string>
#include <vector>

#include "core/server_start.h"

namespace {

constexpr char kUsage[] =
    "Usage: tessaly [OPTION...] -d DRIVER [DRIVER'S OPTION...]\n"
    "Runs the audio server until it is interrupted. Example: tessaly -S -d timer -p 1024 -r 48000\n"
    "  -d, --driver NAME             the audio driver; -d NAME -h shows its options\n"
    "  -S, --sync                    play what the clients make in the same period\n"
    "  -R, --realtime                real-time scheduling\n"
    "  -P, --realtime-priority N     its priority, 1 to 99 (10)\n"
    "  -t, --timeout MILLISECONDS    how long a period waits for its clients\n"
    "  -L, --loopback CHANNELS       ports that give back what they get\n"
    "  -m, --no-mlock                do not lock memory\n"
    "  -v, --verbose                 say what happens\n"
    "  -h, --help                    this text\n";

}  // namespace

int main(int argc, char** argv) {
  // Blocked in every thread, so that sigwait gets them at any moment.
  sigset_t signals;
  sigemptyset(&signals);
  sigaddset(&signals, SIGINT);
  sigaddset(&signals, SIGTERM);
  // Under nohup it is ignored, but sigwait would get it all the same.
  struct sigaction hang_up;
  if (sigaction(SIGHUP, nullptr, &hang_up) == 0 && hang_up.sa_handler != SIG_IGN) {
    sigaddset(&signals, SIGHUP);
  }
  // Threads inherit the mask of the one that makes them, so this has to come before anything that
  // may start a thread. A signal that arrives during the start stays pending and ends the wait
  // below at once.
  sigprocmask(SIG_BLOCK, &signals, nullptr);

  ServerOptions options;
  switch (ParseServerOptions(std::vector<std::string>(argv, argv + argc), &options)) {
    case ServerCommand::Help:
      fputs(kUsage, stdout);
      printf("Drivers: %s\n", jack_driver_names(JackServerGlobals::GetDrivers()).c_str());
      return 0;
    case ServerCommand::Bad:
      fputs(kUsage, stderr);
      return 1;
    case ServerCommand::Start:
      break;
  }
  if (const int status = JackServerGlobals::Start(options); status != 0) {
    return status;
  }
  if (JackServerGlobals::fServer) {
    int signal;
    // The signal arrives here as a plain value and not in a handler, so Stop may lock and allocate
    // like other code.
    sigwait(&signals, &signal);
    JackServerGlobals::Stop();
  }
  return 0;
}

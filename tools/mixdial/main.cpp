// Shows the levels of a sound card on the whole terminal, and changes them by keys.

#include <poll.h>
#include <unistd.h>

#include <algorithm>
#include <clocale>
#include <csignal>
#include <cstdio>
#include <cstring>
#include <new>
#include <utility>

#include "tools/common/keys.h"
#include "tools/mixdial/mixer.h"
#include "tools/mixdial/screen.h"

namespace {

void usage() {
  std::puts(
      "Mixdial v1.00\n"
      "Usage: mixdial [-h] [-c <card: 0...7 or id>] [-D <mixer device>] [-g] [-s]");
  std::exit(0);
}

// Handlers do no more than set these, and zero means that nothing has come. The type is one that a
// handler may write while the program reads it.
volatile sig_atomic_t end_signal, resized;

/// From now on these signals come only while `wait_for_input` waits, and end it.
void catch_signals() {
  // No destructor runs after a crash, so the handler itself restores the terminal before it
  // writes. `_exit` skips the exit handlers and stdio buffers, whose state is unknown by then.
  std::signal(SIGSEGV, [](int) {
    Terminal::abandon();
    constexpr char TEXT[] = "\nSegmentation fault.\n";
    (void)!write(STDERR_FILENO, TEXT, sizeof TEXT - 1);
    _exit(11);
  });
  sigset_t signals;
  sigemptyset(&signals);
  for (const int signal : {SIGHUP, SIGINT, SIGTRAP, SIGQUIT, SIGBUS, SIGPIPE, SIGTERM}) {
    std::signal(signal, [](int signal) { end_signal = signal; });
    sigaddset(&signals, signal);
  }
  // A stopped program is not told of a new size.
  for (const int signal : {SIGWINCH, SIGCONT}) std::signal(signal, [](int) { resized = 1; });
  sigaddset(&signals, SIGWINCH);
  // While blocked, a signal that comes during drawing stays pending until `ppoll` lifts the mask.
  // Otherwise it could slip in between a test of the flags and the wait, and go unnoticed until
  // the next input.
  sigprocmask(SIG_BLOCK, &signals, nullptr);
}

/// Takes a key, or waits for one, a signal or a change of the mixer by others. False when the
/// program shall end.
bool wait_for_input(Mixer& mixer, Terminal& terminal, Controls& controls) {
  std::vector<pollfd> sources = mixer.poll_descriptors();
  // Standard input goes last, so that the mixer's own descriptors can be handed back below as all
  // but the last.
  sources.push_back({.fd = STDIN_FILENO, .events = POLLIN, .revents = 0});
  const int key = read_key(stdscr);
  constexpr timespec NO_TIME = {};
  sigset_t none;
  sigemptyset(&none);
  // With a key in hand this just looks, without waiting, so that mixer events are still taken in.
  // Without one it waits without limit; if a key ends the wait, the next call reads it.
  if (ppoll(sources.data(), sources.size(), key == ERR ? nullptr : &NO_TIME, &none) < 0) {
    // A failed call, such as one that a signal ended, reports no events, so none may be passed on.
    for (pollfd& source : sources) source.revents = 0;
  }
  if (end_signal != 0) {
    // Thrown rather than exiting here, so that unwinding restores the terminal before `main`
    // prints the message.
    throw Failure{3,
                  std::string("mixdial: aborting due to signal `") + strsignal(end_signal) + "'\n"};
  }
  if (std::exchange(resized, 0)) terminal.resize();
  mixer.handle_events({sources.data(), sources.size() - 1});
  return key == ERR ? !terminal_is_gone() : controls.press(key, terminal.lines());
}

void run(Mixer& mixer, bool colour, bool small) {
  catch_signals();
  Screen screen(colour, small);
  Controls controls;
  // `main` has made sure that there is a column, so this is at least 0, as the clamp below
  // requires.
  const int last = mixer.columns().size() - 1;
  do {
    controls.focus = std::clamp(controls.focus, 0, last);
    if (controls.page == Page::MIXER) {
      // Taking the changes out makes them happen once, although the loop also comes round for
      // signals and mixer events.
      mixer.apply(mixer.columns()[controls.focus], std::exchange(controls.changes, {}));
    }
    screen.draw(mixer, controls);
  } while (wait_for_input(mixer, screen.terminal(), controls));
}

}  // namespace

int main(int argc, char** argv) {
  // Needed for decoding names in the user's character set. Other categories, such as number
  // formats, stay as they are.
  std::setlocale(LC_CTYPE, "");
  std::string device = "default";
  bool colour = true, small = false;
  // Keeps `getopt` from printing its own message, since an unknown option leads to `usage`.
  opterr = 0;
  for (int option; (option = getopt(argc, argv, "c:D:shg")) != -1;) {
    switch (option) {
      case 'c': {
        const int card = snd_card_get_index(optarg);
        if (card < 0 || card > 31) {
          std::fprintf(stderr, "wrong -c argument '%s'\n", optarg);
          return 0;
        }
        device = "hw:" + std::to_string(card);
        break;
      }
      case 'D':
        device = std::string(optarg).substr(0, 63);
        break;
      case 'g':
        colour = !colour;
        break;
      case 's':
        small = true;
        break;
      default:
        usage();
    }
  }

  Failure failure;
  try {
    Mixer mixer(device);
    if (mixer.columns().empty()) {
      std::fputs("No mixer elems found\n", stderr);
      return 0;
    }
    run(mixer, colour, small);
    std::puts("");
    return 0;
  } catch (const Failure& caught) {
    failure = caught;
  } catch (const std::bad_alloc&) {
    failure = function_failure("malloc", -ENOMEM);
  }
  // Unwinding has left the screen by now. The line break is flushed first, so that the message on
  // the other stream follows it.
  std::puts("");
  std::fflush(stdout);
  std::fputs(failure.message.c_str(), stderr);
  return failure.status;
}

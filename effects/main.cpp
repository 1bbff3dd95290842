#include <fcntl.h>
#include <unistd.h>

#include <QApplication>
#include <QFile>
#include <QSocketNotifier>
#include <clocale>
#include <csignal>
#include <iostream>

#include "base/vmr-error.h"
#include "base/vmr-version.h"
#include "qzinterface.h"
#include "stompra-version.h"

namespace {

/// For use in a handler of all exceptions.
void PrintException() {
  try {
    throw;
  } catch (const VMR_ERROR& error) {
    std::cerr << "---\nlibvolmira error while processing event: [" << error.section() << "] : \""
              << error.message() << "\"\n\n";
  } catch (...) {
    std::cerr << "---\nCaught an unknown exception!\n";
  }
}

/// Exceptions must not reach the event loop, which they could pass only through C code.
class Application : public QApplication {
 public:
  using QApplication::QApplication;

  bool notify(QObject* receiver, QEvent* event) override {
    try {
      return QApplication::notify(receiver, event);
    } catch (...) {
      PrintException();
      // Also when the event loop hasn't begun yet.
      QMetaObject::invokeMethod(
          this, [] { exit(1); }, Qt::QueuedConnection);
      return true;
    }
  }
};

/// Prints what the first option asks for. False when there is none.
bool AnswerOptions(int argc, char** argv) {
  for (int i = 1; i < argc; ++i) {
    const std::string_view word = argv[i];
    if (word == "--version") {
      std::cout << "stompra v" << STOMPRA_VERSION << " (libvolmira v" << VMR_LIBRARY_VERSION
                << ")\n";
      return true;
    }
    if (word == "--help") {
      std::cout << "USAGE: stompra [options] [<input> <output>]\n"
                   "    --version   print version info\n"
                   "    --help      show this help\n"
                   "\n"
                   "For a more detailed documentation, see stompra(1) man page.\n"
                   "Report bugs to whoever installed this system.\n";
      return true;
    }
  }
  return false;
}

int signal_pipe[2];

/// What ends the program from outside, such as Ctrl+C in its terminal, waits until the window has
/// stopped: a take would lose its last second, and the audio server's transport would go on. The
/// second time it doesn't wait.
void StopBeforeSignals(QZInterface& window) {
  if (pipe2(signal_pipe, O_CLOEXEC) != 0) return;
  auto* notifier = new QSocketNotifier(signal_pipe[0], QSocketNotifier::Read, &window);
  QObject::connect(notifier, &QSocketNotifier::activated, &window, [&window] {
    char signal = 0;
    if (read(signal_pipe[0], &signal, 1) != 1) return;
    window.stop_processing();
    std::raise(signal);
  });
  const auto hand_over = [](int signal) {
    std::signal(signal, SIG_DFL);
    const char byte = static_cast<char>(signal);
    if (write(signal_pipe[1], &byte, 1) != 1) std::raise(signal);
  };
  for (const int signal : {SIGHUP, SIGINT, SIGTERM})
    if (std::signal(signal, hand_over) == SIG_IGN) std::signal(signal, SIG_IGN);
}

int Run(int argc, char** argv) {
  Application application(argc, argv);
  // Qt takes over the user's decimal comma, which separates arguments in the engine's options.
  std::setlocale(LC_NUMERIC, "C");

  QZInterface window;
  StopBeforeSignals(window);
  if (argc > 1) window.set_input_name(QFile::decodeName(argv[1]));
  if (argc > 2) window.set_output_name(QFile::decodeName(argv[2]));
  window.setup_chainsetup();
  if (window.input_name().contains("jack") || window.output_name().contains("jack"))
    window.start_processing(true);
  window.show();
  return Application::exec();
}

}  // namespace

int main(int argc, char** argv) {
  std::signal(SIGPIPE, SIG_IGN);
  if (AnswerOptions(argc, argv)) return 0;
  try {
    return Run(argc, argv);
  } catch (...) {
    PrintException();
    return 1;
  }
}

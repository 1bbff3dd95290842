#include <QApplication>
#include <QFile>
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

int Run(int argc, char** argv) {
  Application application(argc, argv);
  // Qt takes over the user's decimal comma, which separates arguments in the engine's options.
  std::setlocale(LC_NUMERIC, "C");

  QZInterface window;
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

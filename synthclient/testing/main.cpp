// Stands in for the synthesizer engine, for those who want to try its clients: has some believable
// plug-ins, makes no sound. Ends with the clients' "quit", too.
//   fake-engine [PORT]   0: any free one; says which
#include <signal.h>

#include <iostream>

#include "basics/number_text.h"
#include "synthclient/testing/fake_engine.h"

int main(int argc, char** argv) {
  sigset_t signals;
  sigemptyset(&signals);
  sigaddset(&signals, SIGTERM);
  sigaddset(&signals, SIGINT);
  pthread_sigmask(SIG_BLOCK, &signals, nullptr);

  const auto port = ReadNumber<int>(argc > 1 ? argv[1] : "16180", 0, 65535);
  if (argc > 2 || !port) {
    std::cerr << "Usage: fake-engine [PORT]\n";
    return 1;
  }
  try {
    FakeEngine engine(*port);
    if (*port == 0) std::cout << engine.url() << std::endl;
    const timespec second = {1, 0};
    while (sigtimedwait(&signals, nullptr, &second) < 0) {
      for (const FakeEngine::Request& request : engine.forget_requests()) {
        if (request.text == "/pelo/engine/quit") return 0;
      }
    }
  } catch (const std::exception& error) {
    std::cerr << error.what() << "\n";
    return 1;
  }
}

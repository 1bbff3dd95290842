// Loads patch files into a running synthesizer engine, one after another.
//   pelo_patch_loader [OPTIONS]... [FILES]...
#include <atomic>
#include <chrono>
#include <iostream>
#include <thread>

#include "synthclient/library/options.hh"
#include "synthclient/library/osc_controller.hh"
#include "synthclient/library/patch_librarian.hh"

using namespace LibPeloClient;
using namespace std::chrono_literals;

namespace {

/// Of all that the engine tells, only its refusals matter here.
struct ErrorPrinter : EmptyClientHooks {
  void error(const std::string& text) override {
    std::cerr << text + "\n";
    called = true;
  }
  std::atomic<bool> called = false;
};

}  // namespace

int main(int argc, char** argv) {
  const Options options = read_options(
      argc, argv,
      "pelo_patch_loader - A command line patch loading client for the Pelo realtime modular "
      "synthesizer",
      "[FILES]...");

  ErrorPrinter errors;
  OSCController engine(&errors);
  engine.attach(options.engine_url, options.client_port);
  engine.activate();
  engine.register_client(0);
  const int id = engine.next_id();
  engine.set_wait_response_id(id);
  engine.load_plugins(id);
  engine.wait_for_response(1min);  // their answer may be lost; the patches will show

  PatchLibrarian librarian("", engine, errors);
  for (const std::string& file : options.words) {
    PatchModel patch("", 1);
    patch.filename = file;
    librarian.load_patch(patch);
  }
  while (librarian.finish_loads()) std::this_thread::sleep_for(10ms);
  engine.detach();               // after which nothing more is reported
  return errors.called ? 1 : 0;  // also when only a part is missing, such as a subpatch's file
}

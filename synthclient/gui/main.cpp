// pelo_gtk shows and edits the patches of a modular synthesizer engine, which it talks to over OSC.

#include <gtkmm/main.h>
#include <libxml/parser.h>

#include <cstdlib>
#include <iostream>
#include <memory>

#include "synthclient/gui/app.hh"
#include "synthclient/gui/controller.hh"
#include "synthclient/gui/glade_factory.hh"
#include "synthclient/gui/state_manager.hh"
#include "synthclient/library/options.hh"

using namespace PeloGtk;

namespace {

/// Makes what one of the program's pointers points to.
template <typename Object>
std::unique_ptr<Object> make(Object*& pointer) {
  auto object = std::make_unique<Object>();
  pointer = object.get();
  return object;
}

template <typename Object>
void end(std::unique_ptr<Object>& object, Object*& pointer) {
  object.reset();
  pointer = nullptr;
}

std::unique_ptr<PeloGtkApp> make_app() {
  try {
    return make(program.app);
  } catch (const Glib::Exception&) {  // the description's, which is printed already
  } catch (const std::exception& error) {
    std::cerr << error.what() << std::endl;
  }
  exit(1);
}

}  // namespace

int main(int argc, char** argv) {
  gtk_parse_args(&argc, &argv);  // needs no display, as --help shouldn't
  const Options options =
      read_options(argc, argv, "pelo_gtk - A GUI client for the Pelo realtime modular synthesizer");

  auto glade = make(program.glade);
  auto controller = make(program.controller);
  // GTK ends the program at once when the display goes.
  std::atexit([] {
    if (program.controller) program.controller->finish_saves();
  });
  auto settings = make(program.settings);
  settings->load();
  {
    Gtk::Main gtk(argc, argv);
    auto app = make_app();

    app->engine_enabled(true);  // which the engine will have nobody to tell yet
    controller->attach(options.engine_url, options.client_port);
    Gtk::Main::run(app->main_window());

    end(app, program.app);
    end(controller, program.controller);
    end(settings, program.settings);
    end(glade, program.glade);
  }
  xmlCleanupParser();
}

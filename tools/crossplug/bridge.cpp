/*
 * Relays between a DSSI host, reached by OSC messages, and a plug-in that writes into a FIFO. One
 * thread does it all: run() waits for both sides, serve_host() lets liblo call
 * osc_message_handler(), and readFromPlugin() turns the plug-in's messages into OSC for the host.
 * Both sides end the loop through `exiting_`. `ready_` lifts the time limit for the plug-in's
 * first contact and is never reset, so a plug-in may leave and come back later.
 */
#include "tools/crossplug/bridge.h"

#include <poll.h>

#include <cstdio>

#include "tools/common/osc.h"
#include "tools/common/program.h"
#include "tools/crossplug/rdwr.h"

namespace {

constexpr std::chrono::seconds LONGEST_START(15);

void osc_error(int number, const char* message, const char* path) {
  std::fprintf(stderr, "Error: liblo server error %d in path \"%s\": %s\n", number,
               printable(path ? path : "(null)").c_str(), message);
}

}  // namespace

Bridge::Bridge(const OscUrl& host)
    : host_(host),
      hostaddr_(lo_address_new(host.host.c_str(), host.port.c_str())),
      oscserver_(open_osc_server(osc_error)) {
  if (!oscserver_) fail("Failed to open an OSC port\n");
  // Null for path and types matches every message, so one handler sees them all, unknown ones
  // included.
  lo_server_add_method(
      oscserver_.get(), nullptr, nullptr,
      [](const char* path, const char* types, lo_arg** arguments, int, lo_message, void* bridge) {
        return static_cast<Bridge*>(bridge)->osc_message_handler(path, types, arguments);
      },
      this);
  const std::string url = osc_server_url(oscserver_);
  std::printf("created lo server (url is %s) - update path is %s/update\n", url.c_str(),
              host_.path.c_str());
  // Tells the host where to send its messages; the handler expects their paths to begin with
  // /dssi.
  send("/update", "s", (url + "dssi").c_str());
}

void Bridge::run() {
  while (!exiting_) {
    // Until the plug-in is ready, the wait ends at least once a second so that miss_plugin() can
    // look at the clock. After that there is nothing to time.
    serve_host({lo_server_get_socket_fd(oscserver_.get()), fifo_.descriptor()}, ready_ ? -1 : 1000);
    // A hang-up makes poll() answer, too. The read then finds the end of the pipe, and the FIFO is
    // reopened.
    pollfd plugin = {.fd = fifo_.descriptor(), .events = POLLIN, .revents = 0};
    // What the plug-in has written counts, also when this program was held up meanwhile.
    poll(&plugin, 1, 0) > 0 ? readFromPlugin() : miss_plugin();
  }
}

void Bridge::serve_host(std::initializer_list<int> sources, int milliseconds) {
  if (!wait_for_events(sources, milliseconds)) exiting_ = true;
  lo_server_recv_noblock(oscserver_.get(), 0);
}

void Bridge::miss_plugin() {
  if (!ready_ && std::chrono::steady_clock::now() > start_ + LONGEST_START) {
    std::fputs("crossplug_gui: No contact from plugin -- timed out on startup\n", stderr);
    send("/exiting", "");
    exiting_ = true;
  }
}

// Path and types must both fit: "/dssi/control" with "ff" ends up in the last branch. There 1
// tells liblo that the message wasn't handled.
int Bridge::osc_message_handler(std::string_view path, std::string_view types, lo_arg** arguments) {
  if (path == "/dssi/control" && types == "if") {
    std::fprintf(stderr, "crossplug_gui: control_handler %d\n", controls_++);
  } else if (path == "/dssi/program" && types == "ii") {
    std::fputs("crossplug_gui: program_handler\n", stderr);
  } else if (path == "/dssi/configure" && types == "ss") {
    std::fputs("crossplug_gui: configure_handler, returning 0\n", stderr);
  } else if (path == "/dssi/show" && types.empty()) {
    std::fputs("crossplug_gui: show_handler\n", stderr);
    // Showing passes on the FIFO's path, under which the plug-in can reach this program; hiding
    // sends an empty text under the same key.
    send("/configure", "ss", "guiVisible", fifo_.path().c_str());
  } else if (path == "/dssi/hide" && types.empty()) {
    std::fputs("crossplug_gui: hide_handler\n", stderr);
    send("/configure", "ss", "guiVisible", "");
  } else if (path == "/dssi/quit" && types.empty()) {
    std::fputs("quit_handler\n", stderr);
    exiting_ = true;
  } else {
    std::fputs("Warning: unhandled OSC message in GUI:\n", stderr);
    for (size_t i = 0; i < types.size(); ++i) {
      std::fprintf(stderr, "arg %zu: type '%c': ", i, types[i]);
      print_argument(stderr, types[i], arguments[i]);
      std::fputc('\n', stderr);
    }
    std::fprintf(stderr, "(path is <%s>)\n", printable(path).c_str());
    return 1;
  }
  return 0;
}

void Bridge::readFromPlugin() try {
  std::fputs("crossplug_gui: something to read from plugin\n", stderr);
  // The plug-in may take its time for the rest of a message, the host shall not notice.
  const auto wait = [this] {
    // The FIFO is not among the sources, so the caller tries it again after 20 milliseconds at the
    // latest, or sooner when the host has spoken.
    serve_host({lo_server_get_socket_fd(oscserver_.get())}, 20);
    miss_plugin();
    // Leaves the read loop from within; otherwise a plug-in that stops halfway through a message
    // would keep the program from ending.
    if (exiting_) throw RemotePluginClosedException();
  };
  switch (const int32_t opcode = rdwr_readInt(fifo_.descriptor(), wait)) {
    case OpTerminate:
      std::fputs("crossplug_gui: asked to terminate\n", stderr);
      send("/exiting", "");
      exiting_ = true;
      break;
    case OpParameterChange: {
      const int32_t index = rdwr_readInt(fifo_.descriptor(), wait);
      const float value = rdwr_readFloat(fifo_.descriptor(), wait);
      std::fprintf(stderr, "crossplug_gui: sending (%d,%g) to host\n", index, value);
      send("/control", "if", index, value);
      break;
    }
    // Only this opcode counts as contact. A plug-in that sends just parameter changes still runs
    // into the time limit.
    case OpReady:
      ready_ = true;
      break;
    default:
      std::fprintf(stderr, "WARNING: crossplug_gui: unexpected opcode %d\n", opcode);
  }
} catch (const RemotePluginClosedException&) {
  // What was read of an unfinished message is dropped, so an index without its value never reaches
  // the host.
  fifo_.reopen();
}

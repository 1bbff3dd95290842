/*
 * Speaks OSC with the plugins' GUIs: it starts them, takes their messages and tells them what has
 * changed in the host. Each plugin instance has a `Link` that joins it to its path, to the GUI
 * that has announced itself and to the program started for it. The messages all arrive in
 * `osc_message_handler`, which finds the link by the path and calls the handler for the method. A
 * GUI becomes known by its "update" message, which is answered with the whole state; after that
 * `send_news` passes on changes, until "exiting" clears the link or the destructor asks the GUIs
 * to quit.
 */
#include "tools/rackhold/gui_server.h"

#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <cmath>
#include <csignal>
#include <utility>

#include "basics/number_text.h"
#include "basics/osc_argument.h"
#include "tools/common/osc.h"
#include "tools/common/program.h"
#include "tools/common/udp.h"
#include "tools/rackhold/say.h"
#include "tools/rackhold/start_gui.h"

namespace {

constexpr int BURST = 50;  // messages, after which a GUI gets time to read them
constexpr useconds_t PAUSE = 300000;
constexpr useconds_t LONGEST_END = 1000000, STEP = 10000;  // while GUIs end by themselves

void osc_error(int number, const char* message, const char* path) {
  say(stderr, "liblo server error %d in path %s: %s\n", number,
      printable(path ? path : "(null)").c_str(), message);
}

/// A sender, in numbers.
std::string host_and_port(lo_address sender) {
  return lo_address_get_hostname(sender) + (":" + std::string(lo_address_get_port(sender)));
}

}  // namespace

GuiServer::GuiServer(Rack& rack, const std::string& projectDirectory)
    : rack_(rack), projectDirectory_(projectDirectory), server_(open_osc_server(osc_error)) {
  if (!server_) {
    fail("\n%s: Error: Failed to open an OSC port\n", program_invocation_short_name);
  }
  // Null for path and types makes liblo hand over every message. The server keeps the bare `this`,
  // so the object must not move while messages can arrive.
  lo_server_add_method(
      server_.get(), nullptr, nullptr,
      [](const char* path, const char* types, lo_arg** arguments, int count, lo_message message,
         void* server) {
        return static_cast<GuiServer*>(server)->osc_message_handler(path, types, arguments, count,
                                                                    message);
      },
      this);
  url_ = osc_server_url(server_) + "dssi";
  if (verbose) say(stdout, "registering %s\n", url_.c_str());
  for (host_instance_t& instance : rack_.instances) {
    // The slash at the end keeps an instance from getting messages for another whose name merely
    // begins with its own.
    links_.push_back({instance, server_.get(), "/dssi/" + instance.friendly_name + "/"});
    if (verbose) {
      say(stdout, "instance %d: URL: %s/%s\n", instance.number, url_.c_str(),
          instance.friendly_name.c_str());
    }
  }
}

// The GUIs are asked to quit and get up to a second for it, looked at every 10 ms, so 100 times at
// most. The wait ends as soon as no program is left.
GuiServer::~GuiServer() {
  for (const Link& link : links_) link.send(link.gui, "/quit", "");
  const auto is_alive = [](Link& link) { return link.is_program_alive(); };
  for (useconds_t waited = 0; waited < LONGEST_END; waited += STEP) {
    if (std::none_of(links_.begin(), links_.end(), is_alive)) return;
    usleep(STEP);
  }
  for (Link& link : links_) {
    // A negative number means the whole process group, so what the GUI program has started itself
    // gets the signal as well.
    if (link.is_program_alive()) kill(-*link.program, SIGHUP);
  }
}

void GuiServer::start_guis() {
  for (Link& link : links_) {
    const host_instance_t& instance = link.instance;
    link.program = startGUI(instance.plugin, url_ + "/" + instance.friendly_name,
                            "channel " + std::to_string(instance.channel));
  }
}

// A sender counts as the GUI if its address is the one the update came from, or if its port is the
// one the GUI listens on. Before the first update nobody does.
bool GuiServer::Link::is_from_gui(lo_address sender) const {
  // Somebody may name a host as the GUI, even this one. Hosts send from the port that they listen
  // on: so nothing goes round in a circle.
  return gui.uiTarget &&
         (host_and_port(sender) == gui.uiSource ||
          std::string_view(lo_address_get_port(sender)) == lo_address_get_port(gui.uiTarget.get()));
}

bool GuiServer::Link::is_program_alive() {
  if (!program) return false;
  waitpid(*program, nullptr, WNOHANG);  // The dead belong to their group until then.
  // Signal 0 sends nothing and only tells whether the group still exists. The number is forgotten
  // once it doesn't, since the system may give it to a stranger later.
  if (kill(-*program, 0) != 0) program.reset();
  return program.has_value();
}

bool GuiServer::Link::is_from_program(lo_address sender) {
  const auto port = ReadNumber<unsigned>(lo_address_get_port(sender));
  return is_program_alive() && port && has_port(*program, *port);
}

// The place is taken only while the program started here is alive. Once that has ended, any sender
// may become the GUI with its next update.
bool GuiServer::Link::has_other_gui(lo_address sender) {
  return gui.uiTarget && !is_from_gui(sender) && is_program_alive() && !is_from_program(sender);
}

void GuiServer::send_news() {
  for (const Link& link : links_) {
    if (link.instance.program_is_news()) link.send_program(link.gui);
  }
  int index = 0;
  for (const Link& link : links_) {
    for (ControlIn& control : link.instance.controls) {
      // Reading and clearing are one step, so a change that another thread notes in between isn't
      // lost. The number holds controller and value: 996 is controller 7 with value 100, as 7 *
      // 128 + 100.
      if (const int news = control.pluginPortUpdated.exchange(0)) {
        if (verbose) {
          say(stdout, "%s MIDI controller %d=%d -> control in %d=%f\n",
              link.instance.friendly_name.c_str(), news / 128, news % 128, index, control.get());
        }
        link.send_control(link.gui, control);
      }
      // This counts through the controls of all instances, not from zero for each.
      ++index;
    }
  }
}

// It takes an "exiting" message for each instance to make this true.
bool GuiServer::exiting() const {
  return std::all_of(links_.begin(), links_.end(), [](const Link& link) { return link.inactive; });
}

// Zero tells liblo that the message is dealt with. A message for no instance, with an unknown
// method or with other argument types is printed instead, and so is one whose handler answers
// false.
int GuiServer::osc_message_handler(const char* path, const char* types, lo_arg** arguments,
                                   int count, lo_message message) {
  // Method and types must both fit exactly, so the handlers can read their arguments without
  // looking at the count or the types again.
  constexpr struct {
    std::string_view method, types;
    bool (GuiServer::*handler)(Link&, lo_arg**, lo_address sender);
  } handlers[] = {{"configure", "ss", &GuiServer::osc_configure_handler},
                  {"control", "if", &GuiServer::osc_control_handler},
                  {"midi", "m", &GuiServer::osc_midi_handler},
                  {"program", "ii", &GuiServer::osc_program_handler},
                  {"update", "s", &GuiServer::osc_update_handler},
                  {"exiting", "", &GuiServer::osc_exiting_handler}};

  const lo_address sender = lo_message_get_source(message);
  const std::string_view whole = path;
  for (Link& link : links_) {
    if (!whole.starts_with(link.path) || whole == link.path) continue;
    const std::string_view method = whole.substr(link.path.size());
    // When somebody other than the GUI changes something, the GUI is told, so that it shows the
    // same. Its own messages don't come back to it. This happens before the handler looks at the
    // values.
    if (link.gui.uiTarget && !link.is_from_gui(sender) &&
        (method == "control" || method == "program" || method == "configure")) {
      lo_send_message_from(link.gui.uiTarget.get(), server_.get(),
                           (link.gui.ui_osc_path + "/" + std::string(method)).c_str(), message);
    }
    for (const auto& known : handlers) {
      if (method == known.method && types == known.types &&
          (this->*known.handler)(link, arguments, sender)) {
        return 0;
      }
    }
    break;
  }

  say(stdout, "got unhandled OSC message:\npath: <%s>\n", printable(path).c_str());
  for (int i = 0; i < count; ++i) {
    say(stdout, "arg %d '%c' ", i, types[i]);
    print_argument(stdout, types[i], arguments[i]);
    std::putchar('\n');
  }
  std::printf("%s:\n", program_invocation_short_name);
  return 1;
}

bool GuiServer::osc_control_handler(Link& link, lo_arg** arguments, lo_address /*sender*/) {
  const char* const name = link.instance.friendly_name.c_str();
  const int port = osc_number<int32_t>(arguments[0]);
  const float value = osc_number<float>(arguments[1]);
  if (!std::isfinite(value)) return false;  // It would sound for ever in a filter or an echo.
  // Handlers answer true for what they have already complained about, so that it isn't printed a
  // second time as unhandled.
  if (port < 0 || static_cast<unsigned long>(port) >= link.instance.plugin.ladspa().PortCount) {
    say(stderr, "OSC: %s port number (%d) is out of range\n", name, port);
    return true;
  }
  auto& controls = link.instance.controls;
  // The number counts all the plugin's ports, not just its control inputs, so it can't serve as an
  // index: the first control may well be port 2.
  const auto control = std::find_if(controls.begin(), controls.end(), [port](const ControlIn& in) {
    return in.port == static_cast<unsigned long>(port);
  });
  if (control == controls.end()) {
    say(stderr, "OSC: %s port %d is not a control in\n", name, port);
    return true;
  }
  control->set(value);
  if (verbose) say(stdout, "OSC: %s port %d = %f\n", name, port, value);
  return true;
}

bool GuiServer::osc_program_handler(Link& link, lo_arg** arguments, lo_address /*sender*/) {
  const Program wanted = {osc_number<int32_t>(arguments[0]), osc_number<int32_t>(arguments[1])};
  // Negative numbers are refused here. A program that merely has no name is reported and requested
  // all the same.
  if (wanted.bank < 0 || wanted.program < 0) return false;
  const char* const name = link.instance.friendly_name.c_str();
  if (const char* const program = link.instance.name_of(wanted); !program) {
    say(stdout,
        "OSC: %s UI requested unknown program: bank %d, program %d: sending to plugin anyway "
        "(plugin should ignore it)\n",
        name, wanted.bank, wanted.program);
  } else if (verbose) {
    say(stdout, "OSC: %s setting bank %d, program %d, name %s\n", name, wanted.bank, wanted.program,
        program);
  }
  link.instance.request(wanted);
  return true;
}

bool GuiServer::osc_configure_handler(Link& link, lo_arg** arguments, lo_address sender) {
  const host_plugin_t& plugin = link.instance.plugin;
  if (!plugin.descriptor.configure) return true;
  const std::string key = osc_text(arguments[0]), value = osc_text(arguments[1]);
  const char* const name = link.instance.friendly_name.c_str();
  if (key.starts_with(DSSI_RESERVED_CONFIGURE_PREFIX)) {
    say(stderr,
        "OSC: UI for plugin '%s' attempted to use reserved configure key \"%s\", ignoring\n", name,
        printable(key).c_str());
    return true;
  }
  const bool global = key.starts_with(DSSI_GLOBAL_CONFIGURE_PREFIX);
  for (Link& other : links_) {
    // An ordinary key concerns this instance alone. A global one goes to all instances of the same
    // plugin, which are recognised by sharing one `host_plugin_t` object.
    if (&other != &link && !(global && &other.instance.plugin == &plugin)) continue;
    if (const auto complaint = other.instance.configure(key.c_str(), value.c_str())) {
      say(stdout, "on configure '%s' '%s', plugin '%s' returned error '%s'\n",
          printable(key).c_str(), printable(value).c_str(), name, complaint->c_str());
    }
    // The GUI of `link` is left out, because it either sent the message or had it passed on by
    // `osc_message_handler`. The sender's own GUI is spared for the other instances, too.
    if (&other != &link && !other.is_from_gui(sender)) {
      other.send(other.gui, "/configure", "ss", key.c_str(), value.c_str());
    }
    // A plugin may offer other programs after a configure call, so the list is fetched anew.
    other.instance.query_programs();
  }
  return true;
}

bool GuiServer::osc_midi_handler(Link& link, lo_arg** arguments, lo_address /*sender*/) {
  const char* const name = link.instance.friendly_name.c_str();
  // The first byte is a port, which means nothing here.
  const auto* const midi = reinterpret_cast<const uint8_t*>(arguments[0]);
  if (verbose) {
    say(stdout, "OSC: got midi request for %s (%02x %02x %02x %02x)\n", name, midi[0], midi[1],
        midi[2], midi[3]);
  }
  // The coder is made for the first MIDI message and kept. If that fails, this message is dropped
  // and the next one tries again.
  if (!coder_) {
    snd_midi_event_t* coder;
    if (snd_midi_event_new(10, &coder) < 0) {
      say(stderr, "Failed to initialise ALSA MIDI coder!\n");
      return true;
    }
    coder_.reset(coder);
  }
  MidiEvent next = {};
  // The coder remembers bytes between calls, so without this an incomplete message would mix with
  // the next one.
  snd_midi_event_reset_encode(coder_.get());
  snd_midi_event_encode(coder_.get(), midi + 1, 3, &next.event);
  // Only channel messages, such as notes and controllers, go on to the plugin; system messages end
  // here without a word.
  if (!snd_seq_ev_is_channel_type(&next.event)) return true;

  next.event.data.control.channel = link.instance.channel;  // in its place for notes, too
  // For a note these bytes are something else, which does no harm, as the type is tested before
  // the number is used.
  const unsigned controller = next.event.data.control.param;
  if (next.event.type == SND_SEQ_EVENT_CONTROLLER && (controller == 0 || controller == 32)) {
    say(stderr,
        "Warning: %s UI sent bank select controller (should use /program OSC call), ignoring\n",
        name);
  } else if (next.event.type == SND_SEQ_EVENT_PGMCHANGE) {
    say(stderr, "Warning: %s UI sent program change (should use /program OSC call), ignoring\n",
        name);
  } else if (!rack_.osc_events.add(next)) {
    // The event is lost then. Nothing waits here until the audio thread has made room.
    say(stderr, "Warning: MIDI event buffer overflow!\n");
  }
  return true;
}

// The answer follows a fixed order: project directory, program, controls and, if it is due,
// "/show". Whoever asks gets the state, but only a sender that `has_other_gui` doesn't turn away
// becomes the link's GUI.
bool GuiServer::osc_update_handler(Link& link, lo_arg** arguments, lo_address sender) {
  const char* const text = osc_text(arguments[0]);
  if (verbose) say(stdout, "OSC: got update request from <%s>\n", printable(text).c_str());
  const auto url = read_osc_url(text);
  if (!url) return false;
  // The GUI names its own computer. A name server may take a minute to find that, but the message
  // has come from there.
  const bool number = init_sockaddr_in(url->host.c_str(), 0, true).has_value();
  const char* const host = number ? url->host.c_str() : lo_address_get_hostname(sender);
  Gui asker = {LoAddress(lo_address_new(host, url->port.c_str())), host_and_port(sender),
               url->path};
  // This must be decided before `link.gui` is replaced, because the sender is compared with the
  // GUI known so far.
  const bool is_gui = !link.has_other_gui(sender);
  if (is_gui) link.gui = std::move(asker);
  // After the move `asker` is empty, so the new GUI has to be reached through the link. Somebody
  // who only asks is answered through `asker` and forgotten afterwards.
  const Gui& gui = is_gui ? link.gui : asker;

  if (!projectDirectory_.empty()) {
    link.send(gui, "/configure", "ss", DSSI_PROJECT_DIRECTORY_KEY, projectDirectory_.c_str());
  }
  link.send_program(gui);
  int sent = 0;
  for (ControlIn& control : link.instance.controls) {
    link.send_control(gui, control);
    // With 120 controls there is a pause after the 50th and the 100th, 0.6 seconds in all.
    if (++sent % BURST == 0) usleep(PAUSE);
  }
  if (is_gui && !link.ui_initial_show_sent) {
    // If the program started here is alive and this sender isn't it, the flag stays false, so that
    // the program still gets its own "/show" later.
    link.send(gui, "/show", "");
    // Somebody may ask before the program does that was started here.
    link.ui_initial_show_sent = !link.is_program_alive() || link.is_from_program(sender);
  }
  return true;
}

bool GuiServer::osc_exiting_handler(Link& link, lo_arg** /*arguments*/, lo_address sender) {
  if (verbose) say(stdout, "OSC: got exiting notification for instance %d\n", link.instance.number);
  // A visitor that leaves must not end the GUI's link, so its message counts as handled and
  // changes nothing.
  if (link.has_other_gui(sender)) return true;
  // Without a target, `is_from_gui` is false for everybody and `osc_message_handler` passes
  // nothing on.
  link.gui = {};
  link.inactive = true;
  if (verbose && exiting()) say(stdout, "That was the last remaining plugin, exiting...\n");
  return true;
}

#pragma once

#include <alsa/asoundlib.h>

#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "tools/common/liblo.h"
#include "tools/rackhold/rack.h"

/// Talks with the plug-ins' GUIs, programs of their own, by OSC over UDP. Whoever knows its port
/// may send messages, so nothing in them is trusted. All functions are for the main thread.
class GuiServer {
 public:
  /// The program ends when it gets no port. `projectDirectory` may be empty.
  GuiServer(Rack& rack, const std::string& projectDirectory);
  /// Ends the GUIs.
  ~GuiServer();

  /// Starts the GUI of each plug-in that has one.
  void start_guis();

  /// Readable when a message has come, which `receive` handles.
  int socket() const { return lo_server_get_socket_fd(server_.get()); }
  void receive() { lo_server_recv_noblock(server_.get(), 0); }

  /// Tells the GUIs what MIDI has changed.
  void send_news();

  /// Whether the GUIs of all plug-ins have said that they end.
  bool exiting() const;

 private:
  struct CoderFreer {
    void operator()(snd_midi_event_t* coder) const { snd_midi_event_free(coder); }
  };

  /// An instance and its GUI, once that has said where it is.
  struct Link {
    host_instance_t& instance;
    lo_server server;
    std::string path;  // what all messages for the instance begin with
    LoAddress uiTarget = {};
    std::string uiSource = {};     // where the GUI's own messages come from
    std::string ui_osc_path = {};  // what all messages for the GUI begin with
    bool ui_initial_show_sent = false;
    bool inactive = false;

    // Nothing happens while no GUI is known.
    template <class... Values>
    void send(const char* method, const char* types, Values... values) const {
      if (!uiTarget) return;
      lo_send_from(uiTarget.get(), server, LO_TT_IMMEDIATE, (ui_osc_path + method).c_str(), types,
                   values...);
    }
    void send_program() const {
      const Program program = instance.program();
      send("/program", "ii", program.bank, program.program);
    }
    void send_control(ControlIn& control) const {
      send("/control", "if", static_cast<int>(control.port), control.get());
    }
    bool is_from_gui(lo_address sender) const;
  };

  int osc_message_handler(const char* path, const char* types, lo_arg** arguments, int count,
                          lo_message message);

  // Each answers false when it refuses the message.
  bool osc_control_handler(Link& link, lo_arg** arguments, lo_address sender);
  bool osc_program_handler(Link& link, lo_arg** arguments, lo_address sender);
  bool osc_configure_handler(Link& link, lo_arg** arguments, lo_address sender);
  bool osc_midi_handler(Link& link, lo_arg** arguments, lo_address sender);
  bool osc_update_handler(Link& link, lo_arg** arguments, lo_address sender);
  bool osc_exiting_handler(Link& link, lo_arg** arguments, lo_address sender);

  Rack& rack_;
  const std::string projectDirectory_;
  std::vector<Link> links_;
  std::unique_ptr<snd_midi_event_t, CoderFreer> coder_;
  LoServer server_;
  std::string url_;
  std::vector<pid_t> programs_;  // the process groups of those that were started here
};

#pragma once

#include <alsa/asoundlib.h>

#include <memory>
#include <optional>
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

  /// A program that has asked for an instance's state, and where it is.
  struct Gui {
    LoAddress uiTarget = {};
    std::string uiSource = {};     // where its own messages come from
    std::string ui_osc_path = {};  // what all messages for it begin with
  };

  /// An instance and its GUI.
  struct Link {
    host_instance_t& instance;
    lo_server server;
    std::string path;                   // what all messages for the instance begin with
    Gui gui = {};                       // nobody until it has asked
    std::optional<pid_t> program = {};  // the process group of a GUI that was started here
    bool ui_initial_show_sent = false;
    bool inactive = false;

    // Nothing happens while no GUI is known.
    template <class... Values>
    void send(const Gui& gui, const char* method, const char* types, Values... values) const {
      if (!gui.uiTarget) return;
      lo_send_from(gui.uiTarget.get(), server, LO_TT_IMMEDIATE, (gui.ui_osc_path + method).c_str(),
                   types, values...);
    }
    void send_program(const Gui& gui) const {
      const Program program = instance.program();
      send(gui, "/program", "ii", program.bank, program.program);
    }
    void send_control(const Gui& gui, ControlIn& control) const {
      send(gui, "/control", "if", static_cast<int>(control.port), control.get());
    }
    bool is_from_gui(lo_address sender) const;
    /// Whether the program is alive, or another one that it has started.
    bool is_program_alive();
    bool is_from_program(lo_address sender);
    /// Whether a living program that was started here keeps the place from this sender, who gets
    /// an answer, but nothing more.
    bool has_other_gui(lo_address sender);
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
};

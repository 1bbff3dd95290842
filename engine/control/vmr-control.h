#pragma once

#include <functional>
#include <string>
#include <vector>

#include "control/vmr-control-dump.h"
#include "control/vmr-control-objects.h"
#include "control/vmr-iamode-parser.h"

class VMR_OBJECT_MAP;

/// Drives the engine by lines of text, such as "cs-add live" or "-ea:120", and holds all operations
/// behind them. A program makes one over its session, uses it from one thread and deletes it before
/// the session.
///
/// No line ends the program or throws. What it has left is read from the last value; an error has
/// the type "e".
class VMR_CONTROL : public VMR_IAMODE_PARSER, public VMR_CONTROL_OBJECTS {
 public:
  explicit VMR_CONTROL(VMR_SESSION* session) : VMR_CONTROL_OBJECTS(session), dump_rep(*this) {}
  virtual ~VMR_CONTROL() = default;

  /// One command with its argument, or one option.
  void command(const std::string& line);
  void command_with_number(const std::string& name, double value);
  /// A command by its id, with the argument that was set before.
  void action(int id);
  /// Obsolete.
  void action(int id, const std::vector<std::string>& args);

  void set_action_argument(const std::string& text);
  void set_action_argument(double number);
  void clear_action_arguments() { set_action_argument(""); }
  const std::string& action_argument() const { return action_argument_rep; }
  /// 0 when there is no number.
  double action_argument_as_float() const;
  /// These read the text only.
  int action_argument_as_int() const;
  int64_t action_argument_as_long() const;

  // Reports on the selected chain setup; the last one covers all of them.

  std::string aio_status();
  std::string chain_status() const;
  std::string chain_operator_status() const;
  std::string controller_status() const;
  std::string chainsetup_status() const;

  // What can be asked for; the text becomes the last string.

  void list_registered_audio_objects();
  void list_registered_chain_operators();
  void list_registered_controllers();
  void list_registered_ladspa_plugins();
  void list_registered_presets();
  /// For programs: one line of fields for each object.
  void map_description_list(VMR_OBJECT_MAP& map);

  std::string last_value_to_string() const;
  void print_last_value() const;

  /// Messages and printed values become records for a program that reads them.
  void set_wellformed_mode();
  VMR_CONTROL_DUMP& dump() { return dump_rep; }

 private:
  /// Brings about the state that the command needs. Else it leaves an error and answers false.
  bool prepare_action(int id);
  /// Connects the selected chain setup. Else it leaves the reason with `consequence` behind it, and
  /// answers false.
  bool connect_or_say_why(const std::string& consequence);
  /// Connects the chain setup again that was disconnected for the command.
  void reconnect();
  /// What the command needs and nobody can bring about: an error, or an empty text.
  std::string missing_for(unsigned needs);
  void interpret_option_command(const std::string& line);
  /// Exceptions become the last error.
  void catch_errors(const std::function<void()>& work);

  std::string action_argument_rep;
  double action_number_rep = 0;
  bool action_number_given_rep = false;
  /// The chain setup was disconnected for the present command, and whether it was running then.
  bool temporarily_disconnected_rep = false;
  bool was_running_rep = false;
  bool wellformed_mode_rep = false;
  VMR_CONTROL_DUMP dump_rep;
};

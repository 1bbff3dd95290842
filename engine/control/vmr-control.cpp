/*
 * Takes a line of text, finds the command's id and keeps the rest as the argument, then brings the
 * chain setup into the state that the command's table entry asks for and runs it. Results and
 * errors both end up in the last value, which is cleared before a command runs. The argument is
 * stored in the object and not passed along, so it has to be set before action(id). A chain setup
 * that was disconnected for a command is connected again afterwards, even when the command failed.
 */
#include "control/vmr-control.h"

#include <algorithm>
#include <exception>

#include "audioio/audioio.h"
#include "base/dbc.h"
#include "base/hxu_utils.h"
#include "base/vmr-error.h"
#include "base/vmr-logger.h"
#include "control/vmr-iamode-commands.h"
#include "setup/vmr-chain.h"
#include "setup/vmr-chainsetup.h"
#include "setup/vmr-object-factory.h"
#include "setup/vmr-object-map.h"
#include "setup/vmr-session.h"

namespace {

constexpr char kUnit[] = "vmr-control";
constexpr MODULE_LOG Log(kUnit);

using enum VMR_IAMODE_COMMAND::NEED;

}  // namespace

// The argument.

void VMR_CONTROL::set_action_argument(const std::string& text) {
  action_argument_rep = text;
  // A new text discards an earlier number, so a number from the last command can't win over it in
  // action_argument_as_float.
  action_number_rep = 0;
  action_number_given_rep = false;
}

void VMR_CONTROL::set_action_argument(double number) {
  // The text stays as it was. command_with_number therefore clears the argument first; the other
  // way round, clearing would remove the number.
  action_number_rep = number;
  action_number_given_rep = true;
}

double VMR_CONTROL::action_argument_as_float() const {
  return action_number_given_rep ? action_number_rep : hxu_string_to_double(action_argument_rep);
}

int VMR_CONTROL::action_argument_as_int() const { return hxu_string_to_int(action_argument_rep); }

int64_t VMR_CONTROL::action_argument_as_long() const {
  return hxu_string_to_int64(action_argument_rep);
}

// Commands.

void VMR_CONTROL::command(const std::string& line) {
  // Both are cleared before the line is looked at, so an empty line leaves no value and no
  // argument from the line before it.
  clear_last_values();
  clear_action_arguments();
  std::vector<std::string> words = hxu_split_words_quoted(line);
  if (words.empty()) return;

  const int id = command_id(words.front());
  if (id == 0 && words.front().starts_with('-')) {
    // Adding an operator or controller doesn't pass through action(), so its exceptions have to be
    // caught here.
    catch_errors([&] { interpret_option_command(hxu_remove_surrounding_spaces(line)); });
  } else if (id == 1) {
    show_command_reference();
  } else if (words.front() == "cs-option") {
    // Options are split once more, so they keep their quotes until then.
    const std::string text = hxu_remove_surrounding_spaces(line);
    // Takes the text from the first blank on. Without a blank, find_first_of answers npos and
    // substr would throw, so the position is limited to the size and the argument becomes empty.
    set_action_argument(text.substr(std::min(text.find_first_of(" \t"), text.size())));
    action(id);
  } else {
    words.erase(words.begin());
    // "c-select a,b" leaves "a,b". An unknown command comes here too, and action() turns its id 0
    // into an error.
    set_action_argument(hxu_join_strings(words, " "));
    action(id);
  }
}

void VMR_CONTROL::interpret_option_command(const std::string& line) {
  const std::string keyword = hxu_get_option_keyword(line);
  const auto one_chain = [this](const char* what) {
    // The chain setup is checked first, so a missing one is named as such and not reported as a
    // wrong number of chains. No selected chain fails as well as two.
    std::string error = missing_for(kSelectedChainsetup);
    if (error.empty() && selected_chains().size() != 1)
      error = std::string("When adding ") + what + ", only one chain can be selected.";
    if (!error.empty()) set_last_error(error);
    return error.empty();
  };
  // These two keywords are named here so that they count as chain operators whether or not the map
  // has them.
  if (keyword == "el" || keyword == "pn" ||
      VMR_OBJECT_FACTORY::chain_operator_map().has_keyword(keyword)) {
    if (one_chain("chain operators")) add_chain_operator(line);
  } else if (VMR_OBJECT_FACTORY::controller_map().has_keyword(keyword)) {
    if (one_chain("controllers")) add_controller(line);
  } else {
    // The whole line with its dash becomes the argument of "cs-option", and action() prepares the
    // chain setup for it as for any command.
    set_action_argument(line);
    action(command_id("cs-option"));
  }
}

void VMR_CONTROL::command_with_number(const std::string& name, double value) {
  clear_action_arguments();
  set_action_argument(value);
  action(command_id(name));
}

void VMR_CONTROL::action(int id, const std::vector<std::string>& args) {
  Log(VMR_LOGGER::INFO, "WARNING: VMR_CONTROL::action() method is obsolete.\n");
  set_action_argument(hxu_join_strings(args, " "));
  action(id);
}

void VMR_CONTROL::action(int id) {
  clear_last_values();
  const auto commands = vmr_iamode_commands();
  if (id < 1 || static_cast<size_t>(id) > commands.size()) {
    // Ids count from 1, and 0 stands for a name that wasn't found. Other ids outside the table are
    // ignored without an error.
    if (id == 0) set_last_error("Unknown command!");
    return;
  }
  // Flags left from the previous command would make this one reconnect or start a chain setup
  // without cause.
  temporarily_disconnected_rep = was_running_rep = false;
  catch_errors([&] {
    if (prepare_action(id)) commands[id - 1].run(*this);
  });
  // Stands outside the first catch_errors, so it also happens after an exception from the command.
  // Its own exceptions become the last error.
  if (temporarily_disconnected_rep) catch_errors([&] { reconnect(); });
  if (!session_repp->connected_chainsetup()) sync_files();  // the music has ended
}

void VMR_CONTROL::catch_errors(const std::function<void()>& work) {
  try {
    work();
  } catch (const VMR_ERROR& error) {
    // The two specific types come before std::exception, so that their message() is used even if
    // they derive from it.
    set_last_error(error.message());
  } catch (const AUDIO_IO::SETUP_ERROR& error) {
    set_last_error(error.message());
  } catch (const std::exception& error) {
    set_last_error(error.what());
  }
}

bool VMR_CONTROL::prepare_action(int id) {
  // Passes on whether there was nothing to complain about: an empty error gives true and leaves
  // the last value alone.
  const auto fail = [this](const std::string& error) {
    if (!error.empty()) set_last_error(error);
    return error.empty();
  };
  if (needs_argument(id) && !action_number_given_rep && action_argument_rep.empty())
    return fail("Can't perform requested action; argument omitted.");

  if (needs_selected_chainsetup(id) && !is_selected()) {
    if (!is_connected()) return fail("Can't perform requested action; no chainsetup selected.");
    Log(VMR_LOGGER::INFO,
        "WARNING: No chainsetup selected. Connected chainsetup will be selected.");
    // Has to come before missing_for, which looks at the selected chain setup and its chains.
    select_chainsetup(connected_chainsetup());
  }
  const unsigned needs = vmr_iamode_commands()[id - 1].needs;
  if (!fail(missing_for(needs))) return false;

  if (needs_connected_chainsetup(id) && !is_connected()) {
    if (!is_selected()) return fail("Can't perform requested action; no chainsetup connected.");
    if (selected_chainsetup_repp->is_valid())
      Log(VMR_LOGGER::INFO,
          "WARNING: No chainsetup connected. Trying to connect currently selected chainsetup.");
    if (!connect_or_say_why(
            " Selected chainsetup cannot be connected. Can't perform requested action. "))
      return false;
  }

  if (needs_selected_not_connected(id) && is_selected() &&
      session_repp->connected_chainsetup() == selected_chainsetup_repp) {
    // Asked before anything is stopped, so a refusal leaves the chain setup connected and the
    // engine as it was.
    if (!require_reconnectable()) return false;
    Log(VMR_LOGGER::INFO,
        "WARNING: This operation requires that chainsetup is disconnected. Temporarily "
        "disconnecting...");
    was_running_rep = stop_for_edit();
    close_chainsetup();
    // Set last: if stopping or closing throws, no reconnection is tried.
    temporarily_disconnected_rep = true;
  }
  if ((needs & kCommandsDone) != 0) wait_for_commands();
  return true;
}

std::string VMR_CONTROL::missing_for(unsigned needs) {
  const auto need = [needs](unsigned which) { return (needs & which) != 0; };
  const std::string missing = "Can't perform requested action; no ";
  if (need(kInput) && !get_audio_input()) return missing + "audio input selected.";
  if (need(kOutput) && !get_audio_output()) return missing + "audio output selected.";
  // Needs for operators, controllers and their parameters are looked at only together with
  // kOneChain or kChains. kSelectedChainsetup ends the checks before the chains, so an entry
  // shouldn't combine it with those.
  if (!need(kSelectedChainsetup | kOneChain | kChains)) return "";
  if (!is_selected()) return missing + "chainsetup selected.";
  if (need(kSelectedChainsetup)) return "";

  const VMR_CHAINSETUP& csetup = *selected_chainsetup_repp;
  const size_t index = csetup.first_selected_chain();
  // An index past the last chain means that none is selected.
  if (index >= csetup.chains.size()) return missing + "chain selected.";
  if (need(kOneChain) && csetup.selected_chains().size() != 1)
    return "Can't perform requested action; only one chain can be selected.";

  // With kChains several chains may be selected; the checks below then look at the first of them.
  const CHAIN& chain = *csetup.chains[index];
  if (need(kChainOperator) && !chain.get_selected_chain_operator())
    return missing + "chain operator selected.";
  if (need(kOperatorParameter) && chain.selected_chain_operator_parameter() < 1)
    return missing + "chain operator parameter selected.";
  if (need(kController) && !chain.get_selected_controller())
    return missing + "controller selected.";
  if (need(kControllerParameter) && chain.selected_controller_parameter() < 1)
    return missing + "controller parameter selected.";
  return "";
}

void VMR_CONTROL::reconnect() {
  if (!is_selected()) return;  // the command has removed it
  // This connects whichever chain setup is selected now, and starts it only if the engine ran
  // before the command.
  if (connect_or_say_why(" Can't reconnect chainsetup.") && was_running_rep) {
    DBC_CHECK(!is_running(), "is_running() != true");
    start();
  }
}

bool VMR_CONTROL::connect_or_say_why(const std::string& consequence) {
  std::string reason;
  if (is_valid()) {
    connect_chainsetup();
    reason = last_error();
  } else {
    reason = hxu_join_strings(selected_chainsetup_repp->connection_problems(), " ");
  }
  // Success is judged by what is connected now and not by the last error, which may be there for
  // another reason.
  if (session_repp->connected_chainsetup() == selected_chainsetup_repp) return true;
  set_last_error(reason + consequence);
  return false;
}

// The last value.

std::string VMR_CONTROL::last_value_to_string() const {
  const std::string& type = last_value_type();
  if (type == "e") return last_error();
  if (type == "s") return last_string();
  if (type == "S")
    return hxu_join_strings(hxu_replace_all_in_each(last_string_list(), ",", "\\,"), ",");
  if (type == "i") return hxu_number_to_string(last_integer());
  if (type == "li") return hxu_number_to_string(last_long_integer());
  if (type == "f") return float_to_string(last_float());
  return "";
}

void VMR_CONTROL::print_last_value() const {
  const std::string text = (last_value_type() == "e" ? "ERROR: " : "") + last_value_to_string();
  VMR_LOGGER_INTERFACE& logger = VMR_LOGGER::instance();
  // In this mode a record is written even for an empty text, with the type in front, as in "i 3".
  // Otherwise an empty text prints nothing.
  if (wellformed_mode_rep)
    logger.log_message(VMR_LOGGER::IAMODE, kUnit, last_value_type() + " " + text);
  else if (!text.empty())
    logger.log_message(VMR_LOGGER::IAMODE, kUnit, text);
}

void VMR_CONTROL::set_wellformed_mode() {
  // print_last_value asks for the logger instance on each call and so picks up the new one.
  // Nothing resets the flag, so the mode lasts as long as the control.
  VMR_LOGGER::attach_logger(std::make_unique<VMR_LOGGER_WELLFORMED>());
  wellformed_mode_rep = true;
}

/*
 * Holds the table of commands: names separated by blanks, the needs as bits, and a function that
 * works on the control. A command's id is its position counted from 1, so an entry put in the
 * middle shifts the ids of all behind it. VMR_CONTROL::action sees to the needs and then calls the
 * function, which is why many functions use the selected object without testing it. They read the
 * argument that the control holds and leave their answer as its last value, whose type depends on
 * the setter they use. The helpers in front of the table serve entries that need more than a call
 * or two.
 */
#include "control/vmr-iamode-commands.h"

#include <algorithm>
#include <limits>

#include "audioio/audioio-loop.h"
#include "base/hxu_utils.h"
#include "base/vmr-logger.h"
#include "base/vmr-version.h"
#include "control/vmr-control.h"
#include "operators/generic-controller.h"
#include "setup/vmr-chainsetup.h"
#include "setup/vmr-object-factory.h"
#include "setup/vmr-preset-map.h"

namespace {

using C = VMR_CONTROL;

// The argument "a,b" gives the names a and b. Commands whose argument may itself hold commas pass
// it on whole and don't use this.
std::vector<std::string> Names(const C& c) { return hxu_split_on_char(c.action_argument(), ','); }

/// An operator's value: a float that isn't infinite.
float Value(double value) {
  constexpr double kMost = std::numeric_limits<float>::max();
  // The limit has to come before the cast, because a double beyond the range of float has no
  // defined result there. 1e300 becomes the largest float, about 3.4e38, and -1e300 its negative.
  return static_cast<float>(std::clamp(value, -kMost, kMost));
}

void SelectChainsToo(C& c) {
  std::vector<std::string> names = Names(c);
  // The present selection is added to the new names before select_chains gets the list: with a and
  // b selected, the argument "c" hands over c, a, b. A chain that is named and already selected is
  // in the list twice.
  const std::vector<std::string> selected = c.selected_chains();
  names.insert(names.end(), selected.begin(), selected.end());
  c.select_chains(names);
}

void RenameChain(C& c) {
  // The table entry doesn't ask for kOneChain, so the number of chains is checked here, and none
  // fails like several. The new name is the whole argument; it isn't split at commas.
  if (c.selected_chains().size() == 1)
    c.rename_chain(c.action_argument());
  else
    c.set_last_error("When renaming chains, only one chain canbe selected.");
}

/// `option` is "-i" or "-o": a loop device is both.
void DescribeAudioObject(C& c, const AUDIO_IO* object, const char* option) {
  // The loop device can't tell from itself on which side it is being described, so the caller says
  // it. An input loop with the id 1 gives " -i:loop,1", with a blank in front. All other objects
  // are left to the factory.
  const auto* loop = dynamic_cast<const LOOP_DEVICE*>(object);
  c.set_last_string(loop ? (STRING_BUILDER() << " " << option << ":loop," << loop->id()).text()
                         : VMR_OBJECT_FACTORY::audio_object_to_option(object));
}

// The answer has three parts, such as "s16_le,2,44100" for format, channels and samples per
// second. The object is used untested, so the entries that call this have to ask for kInput or
// kOutput.
void GetFormat(C& c, const AUDIO_IO* object) {
  c.set_last_string((STRING_BUILDER() << object->format_string() << "," << object->channels() << ","
                                      << object->samples_per_second())
                        .text());
}

void SetOperatorParameter(C& c) {
  // The argument "2,1,50" sets parameter 1 of chain operator 2 to 50. Words after the third are
  // ignored.
  const std::vector<std::string> words = Names(c);
  if (words.size() < 3) {
    c.set_last_error("Not enough parameters!");
    return;
  }
  const int chainop = hxu_string_to_int(words[0]), param = hxu_string_to_int(words[1]);
  // Both numbers count from 1, so this turns away 0 and negative numbers before the selection is
  // touched.
  if (chainop < 1 || param < 1) {
    c.set_last_error("Chain operator indexing starts from 1.");
    return;
  }
  // Selecting reports nothing here, so the selection is read back to see whether the operator
  // exists. The parameter is selected only after that, else it would be chosen on the operator
  // that was selected before.
  c.select_chain_operator(chainop);
  if (c.selected_chain_operator() == chainop) c.select_chain_operator_parameter(param);
  // The value is set on whatever is selected, so both numbers must have been accepted first. The
  // new selection stays in force after the command, and an accepted operator stays selected even
  // when the parameter is refused.
  if (c.selected_chain_operator() == chainop && c.selected_chain_operator_parameter() == param)
    c.set_chain_operator_parameter(Value(hxu_string_to_double(words[2])));
  else
    c.set_last_error("Can't perform requested action; no such chain operator parameter.");
}

void SetDebugLevel(C& c) {
  const int mask = c.action_argument_as_int();
  // The number is handed over as a mask, so levels are combined by adding their bits.
  VMR_LOGGER::instance().set_level_mask(mask);
  c.set_last_string("Debug level set to " + hxu_number_to_string(mask) + ".");
}

using enum VMR_IAMODE_COMMAND::NEED;

// clang-format off
constexpr VMR_IAMODE_COMMAND kCommands[] = {
  // Entry 1 is answered before the table is asked.
  {"help ? h", kNothing, [](C&) {}},
  {"quit q", kNothing, [](C& c) { c.quit(); }},
  {"start t", kConnected, [](C& c) { c.start(); }},
  {"stop s", kNothing, [](C& c) { if (c.is_engine_busy()) c.stop(); }},
  {"run", kConnected, [](C& c) { c.run(true); }},
  {"debug", kArgument, SetDebugLevel},
  {"engine-status", kNothing, [](C& c) { c.set_last_string(c.engine_status()); }},
  {"engine-launch", kConnected, [](C& c) { if (!c.is_engine_started()) c.launch_engine(); }},
  {"engine-halt", kNothing, [](C& c) { c.halt_engine(); }},

  // 10: chain setups.
  {"cs-add", kArgument, [](C& c) { c.add_chainsetup(c.action_argument()); }},
  {"cs-remove", kSomeChainsetup | kDisconnected, [](C& c) { c.remove_chainsetup(); }},
  {"cs-list", kNothing, [](C& c) { c.set_last_string_list(c.chainsetup_names()); }},
  {"cs-select", kArgument, [](C& c) { c.select_chainsetup(c.action_argument()); }},
  {"cs-selected", kNothing, [](C& c) { c.set_last_string(c.selected_chainsetup()); }},
  {"cs-index-select cs-iselect", kArgument, [](C& c) {
     // The index is read from the text only. A number given through command_with_number counts as
     // an argument but leaves the text empty, and then nothing is selected.
     if (!c.action_argument().empty()) c.select_chainsetup_by_index(c.action_argument_as_int());
   }},
  {"cs-load", kArgument, [](C& c) { c.load_chainsetup(c.action_argument()); }},
  {"cs-save", kSomeChainsetup, [](C& c) { c.save_chainsetup(""); }},
  {"cs-save-as", kArgument | kSomeChainsetup, [](C& c) { c.save_chainsetup(c.action_argument()); }},
  {"cs-edit", kSomeChainsetup, [](C& c) { c.edit_chainsetup(); }},
  {"cs-is-valid", kSomeChainsetup, [](C& c) { c.set_last_integer(c.is_valid()); }},
  {"cs-connect", kSomeChainsetup, [](C& c) {
     // An invalid chain setup isn't tried at all; its problems are joined into one error with the
     // consequence behind them. This entry connects on request, so it doesn't ask for kConnected,
     // which would have connected already.
     if (c.is_valid())
       c.connect_chainsetup();
     else
       c.set_last_error(
           hxu_join_strings(c.selected_chainsetup_object()->connection_problems(), " ") +
           " Can't connect; chainsetup not valid!");
   }},
  {"cs-connected", kNothing, [](C& c) { c.set_last_string(c.connected_chainsetup()); }},
  {"cs-disconnect", kNothing, [](C& c) { c.disconnect_chainsetup(); }},
  {"cs-set-param", kArgument | kSomeChainsetup | kDisconnected, [](C& c) {
     // The argument goes on unsplit. kDisconnected has a connected chain setup taken off for the
     // change and connected again afterwards.
     c.set_chainsetup_parameter(c.action_argument());
   }},
  {"cs-set-audio-format", kArgument | kSelectedChainsetup, [](C& c) {
     // Without kDisconnected the chain setup stays connected while the default format is changed.
     c.set_default_audio_format(c.action_argument());
   }},
  {"cs-status status st", kNothing, [](C& c) { c.set_last_string(c.chainsetup_status()); }},
  {"cs-rewind rewind rw", kArgument | kSomeChainsetup, [](C& c) {
     // Rewinding is moving forward by the negated number: "rw 5" changes the position by -5.
     c.change_chainsetup_position(-c.action_argument_as_float());
   }},
  {"cs-forward forward fw", kArgument | kSomeChainsetup, [](C& c) {
     // This and rewinding are relative and don't ask for a connection, unlike the commands below
     // that set an absolute position.
     c.change_chainsetup_position(c.action_argument_as_float());
   }},
  {"cs-setpos cs-set-position setpos set-position", kArgument | kSomeChainsetup | kConnected,
   [](C& c) {
     // kConnected has the selected chain setup connected first if nothing is.
     c.set_chainsetup_position(c.action_argument_as_float());
   }},
  {"cs-set-position-samples", kSomeChainsetup | kConnected, [](C& c) {
     // Samples are read as 64 bits: at 48000 samples per second a 32-bit int would end after
     // 2147483647 / 48000 = 44739 seconds, about 12.4 hours. They come from the text only, so a
     // number from command_with_number isn't seen.
     c.set_chainsetup_position_samples(c.action_argument_as_long());
   }},
  {"cs-getpos cs-get-position getpos get-position", kSomeChainsetup | kCommandsDone, [](C& c) {
     // kCommandsDone makes prepare_action wait for earlier commands first, so a position set just
     // before shows in the answer.
     c.set_last_float(c.position_in_seconds());
   }},
  {"cs-get-position-samples", kSomeChainsetup | kCommandsDone, [](C& c) {
     // Sample counts are answered as long integers, with the type "li" and not "i".
     c.set_last_long_integer(c.position_in_samples());
   }},
  {"cs-get-length get-length", kSomeChainsetup, [](C& c) {
     c.set_last_float(c.length_in_seconds());
   }},
  {"cs-get-length-samples", kSomeChainsetup, [](C& c) {
     c.set_last_long_integer(c.length_in_samples());
   }},
  {"cs-set-length", kArgument | kSomeChainsetup | kDisconnected, [](C& c) {
     // The length is changed on a disconnected chain setup. If it was running, it is started again
     // after the command.
     c.set_processing_length(c.action_argument_as_float());
   }},
  {"cs-set-length-samples", kArgument | kSomeChainsetup | kDisconnected, [](C& c) {
     // The same change in samples, which are taken from the text as 64 bits.
     c.set_processing_length_samples(c.action_argument_as_long());
   }},
  {"cs-toggle-loop", kSomeChainsetup | kDisconnected, [](C& c) { c.toggle_looping(); }},
  {"cs-option", kArgument | kSomeChainsetup | kDisconnected, [](C& c) {
     // command() has left the quotes in this argument, so an option with a quoted blank is still
     // one word here. Had it been split before, a file name with a blank would fall apart into two
     // options.
     c.set_chainsetup_options(hxu_split_words_quoted(c.action_argument()));
   }},

  // 39: chains.
  {"c-add", kArgument | kSelectedChainsetup | kDisconnected, [](C& c) { c.add_chains(Names(c)); }},
  {"c-remove", kSomeChainsetup | kChains | kDisconnected, [](C& c) { c.remove_chains(); }},
  {"c-list", kSomeChainsetup, [](C& c) { c.set_last_string_list(c.chain_names()); }},
  {"c-select", kArgument | kSomeChainsetup, [](C& c) { c.select_chains(Names(c)); }},
  {"c-selected", kSelectedChainsetup, [](C& c) { c.set_last_string_list(c.selected_chains()); }},
  {"c-select-all", kSelectedChainsetup, [](C& c) { c.select_all_chains(); }},
  {"c-select-add", kArgument | kSelectedChainsetup, SelectChainsToo},
  {"c-index-select c-iselect", kArgument | kSelectedChainsetup, [](C& c) {
     // The argument "1,3" gives the numbers 1 and 3, so several chains can be chosen at once.
     c.select_chains_by_index(hxu_split_on_char_to_ints(c.action_argument(), ','));
   }},
  {"c-deselect", kArgument | kSelectedChainsetup, [](C& c) { c.deselect_chains(Names(c)); }},
  {"c-clear", kSomeChainsetup | kDisconnected, [](C& c) { c.clear_chains(); }},
  {"c-rename", kArgument | kSomeChainsetup | kDisconnected, RenameChain},
  {"c-muting c-mute", kSomeChainsetup | kChains, [](C& c) { c.toggle_chain_muting(); }},
  {"c-bypass", kSomeChainsetup | kChains, [](C& c) { c.toggle_chain_bypass(); }},
  {"c-status cs", kSomeChainsetup | kCommandsDone, [](C& c) {
     // Muting and bypass may just have been toggled by other commands, so the entry waits for
     // these before the chains are read.
     c.set_last_string(c.chain_status());
   }},

  // 53: audio objects.
  {"aio-register", kNothing, [](C& c) { c.list_registered_audio_objects(); }},
  {"aio-status fs", kSomeChainsetup, [](C& c) { c.set_last_string(c.aio_status()); }},

  // 55: inputs.
  {"ai-add", kArgument | kSomeChainsetup | kDisconnected, [](C& c) {
     // The whole argument goes on with its commas, since they can be part of the description of
     // one object.
     c.add_audio_input(c.action_argument());
   }},
  {"ai-describe", kInput, [](C& c) { DescribeAudioObject(c, c.get_audio_input(), "-i"); }},
  {"ai-remove", kSomeChainsetup | kDisconnected | kInput, [](C& c) { c.remove_audio_input(); }},
  {"ai-list", kSelectedChainsetup, [](C& c) { c.set_last_string_list(c.audio_input_names()); }},
  {"ai-select", kArgument | kSomeChainsetup, [](C& c) {
     c.select_audio_input(c.action_argument());
   }},
  {"ai-selected", kSomeChainsetup | kInput, [](C& c) {
     // The input is used without a test, which kInput makes possible: without a selected input the
     // command has failed before this.
     c.set_last_string(c.get_audio_input()->label());
   }},
  {"ai-index-select ai-iselect", kArgument | kSomeChainsetup, [](C& c) {
     // As with the chain setups, an empty text selects nothing, because the index is read from the
     // text.
     if (!c.action_argument().empty()) c.select_audio_input_by_index(c.action_argument_as_int());
   }},
  {"ai-attach", kSomeChainsetup | kDisconnected | kInput, [](C& c) { c.attach_audio_input(); }},
  {"ai-status", kSomeChainsetup, [](C& c) { c.set_last_string(c.aio_status()); }},
  {"ai-forward", kArgument | kSomeChainsetup | kDisconnected | kInput, [](C& c) {
     // audio_object_forward takes no object, so it has to be told first that the selected input is
     // meant. Without this call it could move an output that an earlier command had chosen. The
     // commands below that move, set or edit an input start the same way.
     c.audio_input_as_selected();
     c.audio_object_forward(c.action_argument_as_float());
   }},
  {"ai-rewind", kArgument | kSomeChainsetup | kDisconnected | kInput, [](C& c) {
     c.audio_input_as_selected();
     c.audio_object_rewind(c.action_argument_as_float());
   }},
  {"ai-setpos ai-set-position", kArgument | kSomeChainsetup | kDisconnected | kInput, [](C& c) {
     c.audio_input_as_selected();
     // This reads the argument as a float, so a number from command_with_number works too.
     c.set_audio_object_position(c.action_argument_as_float());
   }},
  {"ai-set-position-samples", kArgument | kSomeChainsetup | kDisconnected | kInput, [](C& c) {
     c.audio_input_as_selected();
     // The samples come from the text, so a number from command_with_number isn't seen here.
     c.set_audio_object_position_samples(c.action_argument_as_long());
   }},
  {"ai-getpos ai-get-position", kSomeChainsetup | kInput, [](C& c) {
     // The position is read straight from the object and not through the control, and without
     // waiting for earlier commands.
     c.set_last_float(c.get_audio_input()->position().seconds());
   }},
  {"ai-get-position-samples", kSomeChainsetup | kInput, [](C& c) {
     // The same position counted in samples, as a long integer, so no precision is lost to
     // seconds.
     c.set_last_long_integer(c.get_audio_input()->position_in_samples());
   }},
  {"ai-get-length", kSomeChainsetup | kInput, [](C& c) {
     c.set_last_float(c.get_audio_input()->length().seconds());
   }},
  {"ai-get-length-samples", kSomeChainsetup | kInput, [](C& c) {
     c.set_last_long_integer(c.get_audio_input()->length_in_samples());
   }},
  {"ai-get-format", kSomeChainsetup | kInput, [](C& c) { GetFormat(c, c.get_audio_input()); }},
  {"ai-wave-edit", kSomeChainsetup | kDisconnected | kInput, [](C& c) {
     c.audio_input_as_selected();
     // The object is edited while its chain setup is disconnected; kDisconnected also brings the
     // connection back afterwards.
     c.wave_edit_audio_object();
   }},

  // 74: outputs.
  {"ao-add", kArgument | kSomeChainsetup | kDisconnected, [](C& c) {
     // The text can be empty when the argument came as a number, because that satisfies kArgument.
     // The default output is added then.
     if (c.action_argument().empty())
       c.add_default_output();
     else
       c.add_audio_output(c.action_argument());
   }},
  {"ao-add-default", kSomeChainsetup | kChains | kDisconnected, [](C& c) {
     // Unlike "ao-add", this asks for a selected chain, so it fails with an error when there is
     // none.
     c.add_default_output();
   }},
  {"ao-describe", kOutput, [](C& c) { DescribeAudioObject(c, c.get_audio_output(), "-o"); }},
  {"ao-remove", kSomeChainsetup | kDisconnected | kOutput, [](C& c) { c.remove_audio_output(); }},
  {"ao-list", kSelectedChainsetup, [](C& c) { c.set_last_string_list(c.audio_output_names()); }},
  {"ao-select", kArgument | kSomeChainsetup, [](C& c) {
     c.select_audio_output(c.action_argument());
   }},
  {"ao-selected", kSomeChainsetup | kOutput, [](C& c) {
     // kOutput has made sure that there is a selected output to ask for its label.
     c.set_last_string(c.get_audio_output()->label());
   }},
  {"ao-index-select ao-iselect", kArgument | kSomeChainsetup, [](C& c) {
     // The index has to come from the text here as well, and an empty one leaves the selection as
     // it is.
     if (!c.action_argument().empty()) c.select_audio_output_by_index(c.action_argument_as_int());
   }},
  {"ao-attach", kSomeChainsetup | kDisconnected | kOutput, [](C& c) { c.attach_audio_output(); }},
  {"ao-status", kSomeChainsetup, [](C& c) { c.set_last_string(c.aio_status()); }},
  {"ao-forward", kArgument | kSomeChainsetup | kDisconnected | kOutput, [](C& c) {
     // Turns the shared object commands to the selected output, as the input commands do for
     // theirs. It has to stand before the move, here and in the entries below.
     c.audio_output_as_selected();
     c.audio_object_forward(c.action_argument_as_float());
   }},
  {"ao-rewind", kArgument | kSomeChainsetup | kDisconnected | kOutput, [](C& c) {
     c.audio_output_as_selected();
     c.audio_object_rewind(c.action_argument_as_float());
   }},
  {"ao-setpos ao-set-position", kArgument | kSomeChainsetup | kDisconnected | kOutput, [](C& c) {
     c.audio_output_as_selected();
     c.set_audio_object_position(c.action_argument_as_float());
   }},
  {"ao-set-position-samples", kArgument | kSomeChainsetup | kDisconnected | kOutput, [](C& c) {
     c.audio_output_as_selected();
     // A 64-bit sample position from the text, set on the output just chosen.
     c.set_audio_object_position_samples(c.action_argument_as_long());
   }},
  {"ao-getpos ao-get-position", kSomeChainsetup | kOutput, [](C& c) {
     // Answers from the output object itself, as the input command does.
     c.set_last_float(c.get_audio_output()->position().seconds());
   }},
  {"ao-get-position-samples", kSomeChainsetup | kOutput, [](C& c) {
     c.set_last_long_integer(c.get_audio_output()->position_in_samples());
   }},
  {"ao-get-length", kSomeChainsetup | kOutput, [](C& c) {
     c.set_last_float(c.get_audio_output()->length().seconds());
   }},
  {"ao-get-length-samples", kSomeChainsetup | kOutput, [](C& c) {
     c.set_last_long_integer(c.get_audio_output()->length_in_samples());
   }},
  {"ao-get-format", kSomeChainsetup | kOutput, [](C& c) { GetFormat(c, c.get_audio_output()); }},
  {"ao-wave-edit", kSomeChainsetup | kDisconnected | kOutput, [](C& c) {
     c.audio_output_as_selected();
     c.wave_edit_audio_object();
   }},

  // 94: operators.
  {"cop-add", kArgument | kSomeChainsetup | kOneChain, [](C& c) {
     // The entry doesn't ask for kDisconnected, so the operator is added without a disconnection.
     // An option such as "-ea:120" makes the same call from interpret_option_command, which checks
     // for one chain by itself.
     c.add_chain_operator(c.action_argument());
   }},
  {"cop-describe", kOneChain | kCommandsDone, [](C& c) {
     // kChainOperator isn't asked for, so there may be no operator. The answer is then an empty
     // text and not an error.
     const CHAIN_OPERATOR* chainop = c.get_chain_operator();
     c.set_last_string(chainop ? VMR_OBJECT_FACTORY::chain_operator_to_option(chainop) : "");
   }},
  {"cop-remove", kOneChain | kChainOperator, [](C& c) { c.remove_chain_operator(); }},
  {"cop-list", kSomeChainsetup | kOneChain, [](C& c) {
     c.set_last_string_list(c.chain_operator_names());
   }},
  {"cop-select cop-index-select cop-iselect", kArgument | kSomeChainsetup | kOneChain, [](C& c) {
     // The operator is chosen by number only, although other lists in this table can also be
     // selected by name.
     c.select_chain_operator(c.action_argument_as_int());
   }},
  {"cop-selected", kSomeChainsetup | kOneChain, [](C& c) {
     c.set_last_integer(c.selected_chain_operator());
   }},
  {"cop-set", kArgument | kSomeChainsetup | kOneChain, SetOperatorParameter},
  {"cop-status es", kSomeChainsetup | kCommandsDone, [](C& c) {
     // Waits for earlier commands, so parameters that were just set appear with their new values.
     c.set_last_string(c.chain_operator_status());
   }},
  {"cop-register", kNothing, [](C& c) { c.list_registered_chain_operators(); }},
  {"copp-list", kSomeChainsetup | kOneChain, [](C& c) {
     c.set_last_string_list(c.chain_operator_parameter_names());
   }},
  {"copp-select copp-index-select copp-iselect", kArgument | kSomeChainsetup | kOneChain, [](C& c) {
     // The parameter is chosen on the selected operator, so the operator has to be selected first.
     c.select_chain_operator_parameter(c.action_argument_as_int());
   }},
  {"copp-selected", kSomeChainsetup | kOneChain | kChainOperator, [](C& c) {
     c.set_last_integer(c.selected_chain_operator_parameter());
   }},
  {"copp-set", kArgument | kSomeChainsetup | kOneChain | kChainOperator | kOperatorParameter,
   [](C& c) {
     // The needs guarantee one chain, a selected operator and a selected parameter; the value goes
     // to that parameter. "cop-set" makes the same call, but chooses both from its argument first.
     c.set_chain_operator_parameter(Value(c.action_argument_as_float()));
   }},
  {"copp-get", kOneChain | kCommandsDone, [](C& c) {
     // After "copp-set" this waits until the change is done and then reads the value.
     c.set_last_float(c.get_chain_operator_parameter());
   }},
  {"ladspa-register", kNothing, [](C& c) { c.list_registered_ladspa_plugins(); }},
  {"preset-register", kNothing, [](C& c) { c.list_registered_presets(); }},

  // 110: controllers.
  {"ctrl-add", kArgument | kSomeChainsetup | kChains, [](C& c) {
     // kChains accepts several selected chains here. A controller given as an option is stricter:
     // interpret_option_command insists on exactly one.
     c.add_controller(c.action_argument());
   }},
  {"ctrl-describe", kOneChain | kCommandsDone, [](C& c) {
     // No selected controller is an empty answer and not an error, as with chain operators.
     const GENERIC_CONTROLLER* controller = c.get_controller();
     c.set_last_string(controller ? VMR_OBJECT_FACTORY::controller_to_option(controller) : "");
   }},
  {"ctrl-remove", kOneChain | kController, [](C& c) { c.remove_controller(); }},
  {"ctrl-list", kOneChain, [](C& c) { c.set_last_string_list(c.controller_names()); }},
  {"ctrl-select ctrl-index-select ctrl-iselect", kArgument | kSomeChainsetup | kOneChain, [](C& c) {
     c.select_controller(c.action_argument_as_int());
   }},
  {"ctrl-selected", kSomeChainsetup | kOneChain, [](C& c) {
     c.set_last_integer(c.selected_controller());
   }},
  {"ctrl-status", kSomeChainsetup | kCommandsDone, [](C& c) {
     c.set_last_string(c.controller_status());
   }},
  {"ctrl-register", kNothing, [](C& c) { c.list_registered_controllers(); }},
  {"ctrlp-list", kOneChain | kController, [](C& c) {
     c.set_last_string_list(c.controller_parameter_names());
   }},
  {"ctrlp-select", kOneChain, [](C& c) {
     // The parameter belongs to the selected controller, and "ctrlp-set" and "ctrlp-get" then work
     // on it.
     c.select_controller_parameter(c.action_argument_as_int());
   }},
  {"ctrlp-selected", kOneChain | kController, [](C& c) {
     c.set_last_integer(c.selected_controller_parameter());
   }},
  {"ctrlp-set", kOneChain | kController | kControllerParameter, [](C& c) {
     // The value is held within the range of float, as for chain operators. kControllerParameter
     // has ruled out that no parameter is selected.
     c.set_controller_parameter(Value(c.action_argument_as_float()));
   }},
  {"ctrlp-get", kOneChain | kCommandsDone, [](C& c) {
     // Waits for earlier commands, so a value from "ctrlp-set" is in place when it is read.
     c.set_last_float(c.get_controller_parameter());
   }},
  {"ctrl-get-target", kOneChain | kController, [](C& c) {
     c.set_last_integer(c.selected_controller_target());
   }},

  // 124: the interpreter.
  {"int-cmd-list", kNothing, [](C& c) { c.set_last_string_list(C::registered_commands()); }},
  {"int-log-history", kNothing, [](C& c) {
     // The log history is joined into one string, so its type is "s" and not that of a list.
     c.set_last_string_joined(VMR_LOGGER::instance().log_history());
   }},
  {"int-output-mode-wellformed", kNothing, [](C& c) { c.set_wellformed_mode(); }},
  {"int-set-float-to-string-precision", kArgument, [](C& c) {
     // float_to_string also writes the last float and the parameter values in the status reports,
     // so this changes how those look.
     c.set_float_to_string_precision(c.action_argument_as_int());
   }},
  {"int-set-log-history-length", kNothing, [](C& c) {
     VMR_LOGGER::instance().set_log_history_length(c.action_argument_as_int());
   }},
  {"int-version-string", kNothing, [](C& c) { c.set_last_string(VMR_LIBRARY_VERSION); }},
  {"int-version-lib-current", kNothing, [](C& c) { c.set_last_integer(16); }},
  {"int-version-lib-revision", kNothing, [](C& c) { c.set_last_integer(0); }},
  {"int-version-lib-age", kNothing, [](C& c) { c.set_last_integer(0); }},
  {"map-cop-list", kNothing, [](C& c) {
     // The map commands give one line of comma-separated fields for each object, in contrast to
     // the numbered lists of the register commands.
     c.map_description_list(VMR_OBJECT_FACTORY::chain_operator_map());
   }},
  {"map-preset-list", kNothing, [](C& c) {
     c.map_description_list(VMR_OBJECT_FACTORY::preset_map());
   }},
  {"map-ladspa-list", kNothing, [](C& c) {
     c.map_description_list(VMR_OBJECT_FACTORY::ladspa_plugin_map());
   }},
  {"map-ladspa-id-list", kNothing, [](C& c) {
     // Differs from "map-ladspa-list" in the map it goes through, and so in the keyword that opens
     // each line.
     c.map_description_list(VMR_OBJECT_FACTORY::ladspa_plugin_id_map());
   }},
  {"map-ctrl-list", kNothing, [](C& c) {
     c.map_description_list(VMR_OBJECT_FACTORY::controller_map());
   }},

  // 138: records for programs.
  {"dump-target", kArgument, [](C& c) {
     // The name is the whole argument. If opening fails, the error repeats it in quotes.
     if (!c.dump().open(c.action_argument()))
       c.set_last_error("Unable to open file \"" + c.action_argument() + "\".");
   }},
  {"dump-status", kNothing, [](C& c) { c.dump().status(); }},
  {"dump-position", kCommandsDone, [](C& c) { c.dump().position(); }},
  {"dump-length", kNothing, [](C& c) { c.dump().length(); }},
  {"dump-cs-status", kNothing, [](C& c) { c.dump().chainsetup_status(); }},
  {"dump-c-selected", kNothing, [](C& c) { c.dump().selected_chains(); }},
  {"dump-ai-selected", kNothing, [](C& c) { c.dump().label("ai", c.get_audio_input()); }},
  {"dump-ai-position", kNothing, [](C& c) { c.dump().position("ai", c.get_audio_input()); }},
  {"dump-ai-length", kNothing, [](C& c) { c.dump().length("ai", c.get_audio_input()); }},
  {"dump-ai-open-state", kNothing, [](C& c) { c.dump().open_state("ai", c.get_audio_input()); }},
  {"dump-ao-selected", kNothing, [](C& c) { c.dump().label("ao", c.get_audio_output()); }},
  {"dump-ao-position", kNothing, [](C& c) { c.dump().position("ao", c.get_audio_output()); }},
  {"dump-ao-length", kNothing, [](C& c) { c.dump().length("ao", c.get_audio_output()); }},
  {"dump-ao-open-state", kNothing, [](C& c) { c.dump().open_state("ao", c.get_audio_output()); }},
  {"dump-cop-value", kArgument | kCommandsDone, [](C& c) {
     // The two numbers are separated by a blank, as in "2 1", and not by a comma as for "cop-set".
     // With fewer than two words no record is written.
     const std::vector<std::string> words = hxu_split_words_quoted(c.action_argument());
     if (words.size() > 1)
       c.dump().chain_operator_value(hxu_string_to_int(words[0]), hxu_string_to_int(words[1]));
   }},
};
// clang-format on
static_assert(std::size(kCommands) == 152);

}  // namespace

// The table is a constant with static storage, so the span stays valid for the whole program.
// Element 0 belongs to id 1. The asserted size has to be changed along with the table.
std::span<const VMR_IAMODE_COMMAND> vmr_iamode_commands() { return kCommands; }

// The chain setup as options, for files.
#include <algorithm>

#include "audioio/audioio-loop.h"
#include "audioio/audioio.h"
#include "audioio/midi-server.h"
#include "audioio/midiio.h"
#include "base/hxu_utils.h"
#include "base/vmr-logger.h"
#include "setup/vmr-buffering-parameters.h"
#include "setup/vmr-chain.h"
#include "setup/vmr-chainsetup-parser.h"
#include "setup/vmr-chainsetup.h"
#include "setup/vmr-object-factory.h"
#include "setup/vmr-option-text.h"

namespace {

constexpr MODULE_LOG Log("vmr-chainsetup-parser");

/// "-a:1,2", as a word.
std::string SelectChains(const std::vector<std::string>& names) {
  std::vector<std::string> arguments;
  // Each name is prepared by itself before the commas go in, so that the separators aren't handled
  // as part of a name. The finished option is then prepared as a word.
  for (const std::string& name : names) arguments.push_back(vmr_option_argument(name));
  return vmr_option_word("-a:" + hxu_join_strings(arguments, ","));
}

using CONNECTED = int (CHAIN::*)() const;

// `connected` picks the side, input or output. The names come in the order of csetup.chains, which
// ChainsAsMentioned() relies on.
std::vector<std::string> ChainsAt(const VMR_CHAINSETUP& csetup, CONNECTED connected, size_t index) {
  std::vector<std::string> names;
  for (const auto& chain : csetup.chains)
    if (((*chain).*connected)() == static_cast<int>(index)) names.push_back(chain->name());
  return names;
}

/// `option` is "-i" or "-o".
std::string AudioObjects(const VMR_CHAINSETUP& csetup, const std::string& option,
                         CONNECTED connected, const std::vector<AUDIO_IO*>& objects,
                         const std::vector<double>& start_positions,
                         const std::vector<VMR_AUDIO_FORMAT>& formats) {
  std::vector<std::string> lines;
  // The three vectors run in parallel: start_positions and formats need an entry for every object,
  // at the same index.
  for (size_t n = 0; n < objects.size(); ++n) {
    // A loop device is an input and an output at once, which only the list tells apart.
    const auto* loop = dynamic_cast<const LOOP_DEVICE*>(objects[n]);
    // The chains come first, since the options after "-a" are meant for the chains it selects. A
    // loop device is written by its label and second parameter, with the option of the list it was
    // found in.
    lines.push_back(SelectChains(ChainsAt(csetup, connected, n)) + " " +
                    VMR_OBJECT_FACTORY::audio_object_format_to_option(&formats[n]) + " " +
                    (loop ? " " + option + ":" + loop->label() + "," + loop->get_parameter(2)
                          : VMR_OBJECT_FACTORY::audio_object_to_option(objects[n])));
    // Has to follow its object, because "-y" is for the one added last. A start at 0 is left out.
    if (start_positions[n] != 0) lines.back() += " -y:" + vmr_option_seconds(start_positions[n]);
  }
  return hxu_join_strings(lines, "\n");
}

/// The chains in the order in which the other lines would create them.
std::vector<std::string> ChainsAsMentioned(const VMR_CHAINSETUP& csetup) {
  // Example: chains "1" and "2", with the first input on "2" and the second on "1". The input
  // lines name "2" before "1", so this gives 2, 1 where the chain setup has 1, 2.
  std::vector<std::string> names;
  const auto mention = [&](const std::vector<std::string>& chains) {
    for (const std::string& name : chains)
      if (std::find(names.begin(), names.end(), name) == names.end()) names.push_back(name);
  };
  // Inputs, outputs and then operators: this must stay the order in which those lines stand in a
  // file, or the comparison in general_options_to_string() means nothing.
  for (size_t n = 0; n < csetup.inputs.size(); ++n)
    mention(ChainsAt(csetup, &CHAIN::connected_input, n));
  for (size_t n = 0; n < csetup.outputs.size(); ++n)
    mention(ChainsAt(csetup, &CHAIN::connected_output, n));
  for (const auto& chain : csetup.chains)
    if (chain->number_of_chain_operators() > 0) mention({chain->name()});
  return names;
}

/// Only what the user has set: the rest is for each machine to find out.
std::string BufferingOptions(const VMR_CHAINSETUP& csetup) {
  // Each value can be unset, which is different from being set to false or 0; an unset one yields
  // no option.
  const VMR_BUFFERING_PARAMETERS& set = csetup.override_buffering_parameters();
  const int mode = csetup.buffering_mode_rep;
  STRING_BUILDER text;
  if (mode != VMR_CHAINSETUP::bmode_auto)
    text << " -B:"
         << (mode == VMR_CHAINSETUP::bmode_nonrt ? "nonrt"
             : mode == VMR_CHAINSETUP::bmode_rt  ? "rt"
                                                 : "rtlowlatency");
  if (set.buffersize()) text << " -b:" << *set.buffersize();
  // -1 is written for a mode that was switched off, because the parser takes a negative priority
  // as that.
  if (set.raised_priority())
    text << " -r:" << (*set.raised_priority() ? csetup.sched_priority() : -1);
  if (set.max_buffers()) text << (*set.max_buffers() ? " -z:intbuf" : " -z:nointbuf");
  if (set.double_buffering()) {
    if (*set.double_buffering())
      text << " -z:db," << csetup.double_buffer_size();
    else
      text << " -z:nodb";
  }
  // Every piece brought a space in front, and the first of them is cut off: " -B:rt -b:512"
  // becomes "-B:rt -b:512".
  return text.text().empty() ? " -B:auto" : text.text().substr(1);
}

}  // namespace

std::string VMR_CHAINSETUP_PARSER::general_options_to_string() const {
  const VMR_CHAINSETUP& csetup = *csetup_repp;
  Log(VMR_LOGGER::SYSTEM, "genopts tostring - ",
      csetup.override_buffering_parameters().number_of_set_values(), " overridden parameters.");

  STRING_BUILDER text;
  text << BufferingOptions(csetup);
  text << " " << vmr_option_word("-n:" + vmr_option_argument(csetup.name()));
  text << (csetup.output_openmode_rep == AUDIO_IO::io_write ? " -x" : " -X");
  // Without an override nothing is written, so that reading the options back doesn't count as a
  // choice by the user.
  if (csetup.multitrack_mode_override_rep) {
    text << (csetup.multitrack_mode_rep ? " -z:multitrack" : " -z:nomultitrack");
    // -1 is what the parser stores when no offset was given. An offset of 500 becomes
    // "-z:multitrack,500".
    if (csetup.multitrack_mode_rep && csetup.multitrack_offset_rep != -1)
      text << "," << csetup.multitrack_offset_rep;
  }
  text << (csetup.ignore_xruns_rep ? " -z:noxruns" : " -z:xruns");
  // This and the mix mode are written even when they are at their defaults, since set_defaults()
  // takes those from resources that may differ between machines.
  text << (csetup.precise_sample_rates_rep ? " -z:psr" : " -z:nopsr");
  text << (csetup.mixmode_rep != VMR_CHAINSETUP::mixmode_avg ? " -z:mixmode,sum"
                                                             : " -z:mixmode,avg");
  if (csetup.max_length_is_set())
    text << " -t:" << vmr_option_seconds(csetup.max_length_in_seconds());
  if (csetup.is_looping()) text << " -tl";
  for (const auto& [manager, options] : csetup.manager_options())
    text << " " << vmr_option_word("-G:" + manager + "," + options);
  // The chains are listed up front only when the other lines would create them in another order or
  // miss one, such as a chain without connections and operators.
  if (ChainsAsMentioned(csetup) != csetup.chain_names())
    text << " " << SelectChains(csetup.chain_names());
  return text.text();
}

std::string VMR_CHAINSETUP_PARSER::midi_to_string() const {
  const MIDI_SERVER& server = *csetup_repp->midi_server_repp;
  std::vector<std::string> words;
  // An id of 0 means that no receiving id is set.
  if (server.mmc_receive_id() != 0)
    words.push_back("-Mmr:" + hxu_number_to_string(server.mmc_receive_id()));
  for (const int id : server.mmc_send_ids()) words.push_back("-Mms:" + hxu_number_to_string(id));
  if (server.receive_midi_sync()) words.push_back("-Msr");
  if (server.send_midi_sync()) words.push_back("-Mss");
  for (const auto& device : csetup_repp->midi_devices) {
    std::vector<std::string> values;
    // Parameters are numbered from 1. All of a device's values go into one "-Md:", in the order of
    // its parameter names.
    for (int n = 1; n <= hxu_count_arguments(device->parameter_names()); ++n)
      values.push_back(vmr_option_argument(device->get_parameter(n)));
    words.push_back(vmr_option_word("-Md:" + hxu_join_strings(values, ",")));
  }
  return hxu_join_strings(words, " ");
}

std::string VMR_CHAINSETUP_PARSER::inputs_to_string() const {
  return AudioObjects(*csetup_repp, "-i", &CHAIN::connected_input, csetup_repp->inputs,
                      csetup_repp->input_start_pos_rep, csetup_repp->input_formats_rep);
}

std::string VMR_CHAINSETUP_PARSER::outputs_to_string() const {
  return AudioObjects(*csetup_repp, "-o", &CHAIN::connected_output, csetup_repp->outputs,
                      csetup_repp->output_start_pos_rep, csetup_repp->output_formats_rep);
}

std::string VMR_CHAINSETUP_PARSER::chains_to_string() const {
  std::string text;
  for (const auto& chain : csetup_repp->chains) {
    const std::string options = chain->to_string();
    // A chain without options needs no line here; its connections are in the input and output
    // lines.
    if (options.empty()) continue;
    text += SelectChains({chain->name()}) + " " + options;
    if (chain != csetup_repp->chains.back()) text += "\n";
  }
  return text;
}

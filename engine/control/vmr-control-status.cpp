// What the status commands show.
#include "audioio/audioio.h"
#include "base/dbc.h"
#include "base/hxu_utils.h"
#include "control/vmr-control.h"
#include "operators/generic-controller.h"
#include "setup/vmr-chain.h"
#include "setup/vmr-chainsetup.h"
#include "setup/vmr-session.h"

namespace {

constexpr char kUnit[] = "vmr-control";

// For the title "Chain status" and a chain setup named live this gives "### Chain status
// (chainsetup 'live') ###" and a line end.
std::string Title(const char* title, const VMR_CHAINSETUP& csetup) {
  return std::string("### ") + title + " (chainsetup '" + csetup.name() + "') ###\n";
}

/// The texts of all elements with line ends between them.
template <typename Elements, typename Text>
std::string Lines(const Elements& elements, Text text) {
  std::vector<std::string> lines;
  // `text` is called once for each element and in their order. The callers below rely on that,
  // because their callbacks count up a number as they go. There is no line end after the last
  // element, and no elements give an empty text.
  for (const auto& element : elements) lines.push_back(text(element));
  return hxu_join_strings(lines, "\n");
}

std::string ParameterValues(const AUDIO_IO& object) {
  std::vector<std::string> values;
  // The number of values follows from the parameter names, and the values are then fetched by
  // position, counting from 1.
  const int count = hxu_count_arguments(object.parameter_names());
  for (int n = 1; n <= count; ++n) values.push_back(object.get_parameter(n));
  return hxu_join_strings(values, ",");
}

/// "[1] gain-% 50.000, [2] ..."; `before` stands before each of them.
std::string Parameters(const VMR_CONTROL_BASE& control, const OPERATOR& object,
                       const std::string& before) {
  std::vector<std::string> parameters;
  int n = 0;
  for (const std::string& name : hxu_get_arguments(object.parameter_names())) {
    ++n;
    // float_to_string is called on the control, which is why the control has to be passed in. The
    // number in brackets is the same one that get_parameter takes.
    parameters.push_back(before + "[" + hxu_number_to_string(n) + "] " + name + " " +
                         control.float_to_string(object.get_parameter(n)));
  }
  return hxu_join_strings(parameters, ", ");
}

}  // namespace

std::string VMR_CONTROL::aio_status() {
  DBC_REQUIRE(is_selected(), "is_selected() == true");
  // The selected chain setup is dereferenced just below, so without one the answer is an empty
  // text.
  if (!is_selected()) return "";
  const VMR_CHAINSETUP& csetup = *selected_chainsetup_repp;
  // `describe` holds this counter by reference and raises it on each call, so inputs and outputs
  // can share the lambda.
  int number = 0;
  const auto describe = [&](const char* side, const AUDIO_IO* object, const AUDIO_IO* selected,
                            const std::string& chains) {
    // The selected object is recognised by its address, so two objects with the same name can't
    // both be marked. The error gets a line of its own, and only when there is one.
    return std::string(side) + " (" + hxu_number_to_string(++number) + "): \"" +
           ParameterValues(*object) + "\" - [" + object->name() + "]" +
           (object == selected ? " [selected]" : "") + "\n -> connected to chains \"" + chains +
           "\": " + object->status() + (object->error().empty() ? "" : "\n -> " + object->error());
  };

  std::string text = Title("Audio input/output status", csetup);
  // Each input ends its own line, because the outputs are appended straight behind them.
  for (const AUDIO_IO* object : csetup.inputs)
    text += describe("Input", object, get_audio_input(), input_chains_text(object)) + "\n";
  // Outputs count from 1 again. This has to happen after the inputs and before Lines calls
  // `describe` for the first output.
  number = 0;
  return text + Lines(csetup.outputs, [&](const AUDIO_IO* object) {
           return describe("Output", object, get_audio_output(), output_chains_text(object));
         });
}

std::string VMR_CONTROL::chain_status() const {
  DBC_REQUIRE(is_selected(), "is_selected() == true");
  if (!is_selected()) return "";
  const std::vector<std::string>& selected = selected_chainsetup_repp->selected_chains();
  return Title("Chain status", *selected_chainsetup_repp) +
         Lines(selected_chainsetup_repp->chains, [&](const auto& chain) {
           // A muted and selected chain a with two operators reads: Chain "a" [muted] [selected]
           // "Amp" -> "Reverb".
           std::string text = "Chain \"" + chain->name() + "\" ";
           if (chain->is_muted()) text += "[muted] ";
           if (!chain->is_processing()) text += "[bypassed] ";
           // The selection is a list of names, so a chain is looked up in it by its name.
           if (std::count(selected.begin(), selected.end(), chain->name())) text += "[selected] ";
           std::vector<std::string> names;
           for (const auto& chainop : chain->chain_operators())
             names.push_back("\"" + chainop->name() + "\"");
           return text + hxu_join_strings(names, " -> ");
         });
}

std::string VMR_CONTROL::chain_operator_status() const {
  DBC_REQUIRE(is_selected(), "is_selected() == true");
  if (!is_selected()) return "";
  return Title("Chain operator status", *selected_chainsetup_repp) +
         Lines(selected_chainsetup_repp->chains, [this](const auto& chain) {
           // The counter lives in the callback for one chain, so the operators of each chain count
           // from 1.
           int number = 0;
           // The heading ends its own line. A chain without operators therefore leaves an empty
           // line in front of the next chain.
           return "Chain \"" + chain->name() + "\":\n" +
                  Lines(chain->chain_operators(), [&](const auto& chainop) {
                    const std::string parameters = Parameters(*this, *chainop, "");
                    const std::string status = chainop->status();
                    return "\t" + hxu_number_to_string(++number) + ". " + chainop->name() +
                           (parameters.empty() ? "" : ": " + parameters) +
                           (status.empty() ? "" : "\n\tStatus info:\n" + status);
                  });
         });
}

std::string VMR_CONTROL::controller_status() const {
  DBC_REQUIRE(is_selected(), "is_selected() == true");
  if (!is_selected()) return "";
  return Title("Controller status", *selected_chainsetup_repp) +
         Lines(selected_chainsetup_repp->chains, [this](const auto& chain) {
           int number = 0;
           return "Chain \"" + chain->name() + "\":\n" +
                  Lines(chain->controllers(), [&](const auto& controller) {
                    const std::string status = controller->status();
                    // Each parameter starts on a new, indented line, because Parameters puts
                    // "\n\t\t" before every one of them. The operators' report passes an empty
                    // text there and keeps them on one line.
                    return "\t" + hxu_number_to_string(++number) + ". " + controller->name() +
                           ": " + Parameters(*this, *controller, "\n\t\t") +
                           (status.empty() ? "" : "\n\t -- Status info: " + status);
                  });
         });
}

// This needs no selected chain setup, as it goes through all that the session holds.
std::string VMR_CONTROL::chainsetup_status() const {
  int number = 0;
  return "### Chainsetup status ###\n" +
         Lines(session_repp->chainsetups(), [&](const auto& csetup) {
           std::string text =
               "Chainsetup (" + hxu_number_to_string(++number) + ") \"" + csetup->name() + "\" ";
           // Both marks compare addresses. They are independent: one chain setup can have both,
           // and the selected one need not be the connected one.
           if (csetup.get() == selected_chainsetup_repp) text += "[selected] ";
           if (csetup.get() == session_repp->connected_chainsetup()) text += "[connected] ";
           return text + "\n -> Objects: " + hxu_number_to_string(csetup->inputs.size()) +
                  " inputs, " + hxu_number_to_string(csetup->outputs.size()) + " outputs, " +
                  hxu_number_to_string(csetup->chains.size()) + " chains\n -> State:   " +
                  (csetup->is_valid() ? "valid (can be connected)"
                                      : "not valid (cannot be connected)") +
                  "\n -> Options: " + csetup->general_options_to_string();
         });
}

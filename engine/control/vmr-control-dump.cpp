/*
 * Answers each query with one line: "dump-" and a key, a space and the value. The queries build
 * their value from the control object or from the object given and hand it to write(), which takes
 * the file that open() has set, else standard output. What is absent still gets its line, with
 * nothing after the space, so a reader can match lines to requests. Numbers go through
 * float_to_string() of the control object and so share its precision.
 */
#include "control/vmr-control-dump.h"

#include <iostream>

#include "audioio/audioio.h"
#include "base/hxu_utils.h"
#include "base/vmr-operator.h"
#include "control/vmr-control-objects.h"
#include "setup/vmr-chain.h"

bool VMR_CONTROL_DUMP::open(const std::string& filename) {
  auto file = std::make_unique<std::ofstream>(filename);
  if (!file->is_open()) return false;
  file_ = std::move(file);
  return true;
}

// std::endl flushes, so a program that reads along gets the line at once.
void VMR_CONTROL_DUMP::write(const std::string& name, const std::string& value) {
  (file_ ? *file_ : std::cout) << "dump-" << name << " " << value << std::endl;
}

void VMR_CONTROL_DUMP::status() { write("status", control_.engine_status()); }

void VMR_CONTROL_DUMP::position() {
  write("position",
        control_.is_selected() ? control_.float_to_string(control_.position_in_seconds()) : "");
}

void VMR_CONTROL_DUMP::length() {
  write("length",
        control_.is_selected() ? control_.float_to_string(control_.length_in_seconds()) : "");
}

// Connected is tested first: a chain setup that is both would otherwise be told as "selected".
void VMR_CONTROL_DUMP::chainsetup_status() {
  write("cs-status", control_.is_connected()  ? "connected"
                     : control_.is_selected() ? "selected"
                                              : "");
}

void VMR_CONTROL_DUMP::selected_chains() {
  write("c-selected",
        control_.is_selected() ? hxu_join_strings(control_.selected_chains(), ",") : "");
}

void VMR_CONTROL_DUMP::chain_operator_value(int chainop, int param) {
  std::string value;
  const CHAIN* chain = control_.is_selected() ? control_.get_chain() : nullptr;
  // With 3 operators, chainop 3 reads element 2, while 0 and 4 leave the value empty and the
  // selection as it was.
  if (chain && chainop > 0 && chainop <= chain->number_of_chain_operators()) {
    control_.select_chain_operator(chainop);
    const CHAIN_OPERATOR& selected = *chain->chain_operators()[chainop - 1];
    if (param > 0 && param <= selected.number_of_params())
      value = control_.float_to_string(selected.get_parameter(param));
  }
  write("cop-value", value);
}

void VMR_CONTROL_DUMP::label(const std::string& side, const AUDIO_IO* object) {
  write(side + "-selected", object ? object->label() : "");
}

void VMR_CONTROL_DUMP::position(const std::string& side, const AUDIO_IO* object) {
  write(side + "-position", object ? control_.float_to_string(object->position().seconds()) : "");
}

void VMR_CONTROL_DUMP::length(const std::string& side, const AUDIO_IO* object) {
  write(side + "-length", object ? control_.float_to_string(object->length().seconds()) : "");
}

void VMR_CONTROL_DUMP::open_state(const std::string& side, const AUDIO_IO* object) {
  write(side + "-open-state", !object ? "" : object->is_open() ? "open" : "closed");
}

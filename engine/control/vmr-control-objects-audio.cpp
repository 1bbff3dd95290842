// Inputs and outputs.
#include "audioio/audioio.h"
#include "control/vmr-control-objects-impl.h"
#include "setup/vmr-object-factory.h"
#include "setup/vmr-session.h"

namespace {

// The search goes on after a match, so the last of several equal labels wins: for "a", "b", "a" it
// is the third. Without a match the answer is nullptr.
AUDIO_IO* LastWithLabel(const std::vector<AUDIO_IO*>& objects, const std::string& label) {
  AUDIO_IO* found = nullptr;
  for (AUDIO_IO* object : objects)
    if (object->label() == label) found = object;
  return found;
}

AUDIO_IO* Numbered(const std::vector<AUDIO_IO*>& objects, int number) {
  DBC_REQUIRE(number > 0, "index_number > 0");
  // Counts from 1: with 2 objects, 2 gives element 1 and 3 gives nullptr. The test against 0 is
  // needed beside the one for the size, which 0 would pass and then index in front of the first
  // element.
  return number > 0 && static_cast<size_t>(number) <= objects.size() ? objects[number - 1]
                                                                     : nullptr;
}

}  // namespace

std::vector<std::string> VMR_CONTROL_OBJECTS::audio_input_names() const {
  DBC_REQUIRE(is_selected(), "is_selected() == true");
  return is_selected() ? selected_chainsetup_repp->audio_input_names() : std::vector<std::string>();
}

std::vector<std::string> VMR_CONTROL_OBJECTS::audio_output_names() const {
  DBC_REQUIRE(is_selected(), "is_selected() == true");
  return is_selected() ? selected_chainsetup_repp->audio_output_names()
                       : std::vector<std::string>();
}

// Selection.

AUDIO_IO* VMR_CONTROL_OBJECTS::get_audio_input() {
  // The stored pointer may belong to another chain setup or to an object that has been removed. It
  // is looked up in the selected chain setup and forgotten when it isn't there, so ask here before
  // using selected_audio_input_repp.
  if (!is_selected() || !selected_chainsetup_repp->has_audio_object(selected_audio_input_repp))
    selected_audio_input_repp = nullptr;
  return selected_audio_input_repp;
}

AUDIO_IO* VMR_CONTROL_OBJECTS::get_audio_output() {
  // The same check as for the input: a pointer that the selected chain setup doesn't know is
  // dropped.
  if (!is_selected() || !selected_chainsetup_repp->has_audio_object(selected_audio_output_repp))
    selected_audio_output_repp = nullptr;
  return selected_audio_output_repp;
}

bool VMR_CONTROL_OBJECTS::require_audio_input() {
  DBC_REQUIRE(get_audio_input() != nullptr, "get_audio_input() != 0");
  // After true, selected_audio_input_repp can be used directly, because get_audio_input() has just
  // checked it.
  if (get_audio_input()) return true;
  set_last_error("Can't perform requested action; no audio input selected.");
  return false;
}

bool VMR_CONTROL_OBJECTS::require_audio_output() {
  DBC_REQUIRE(get_audio_output() != nullptr, "get_audio_output() != 0");
  if (get_audio_output()) return true;
  set_last_error("Can't perform requested action; no audio output selected.");
  return false;
}

// A name that no input has clears the selection and leaves no error; the next command that needs
// an input does that.
void VMR_CONTROL_OBJECTS::select_audio_input(const std::string& name) {
  if (require_selected())
    selected_audio_input_repp = LastWithLabel(selected_chainsetup_repp->inputs, name);
}

void VMR_CONTROL_OBJECTS::select_audio_output(const std::string& name) {
  if (require_selected())
    selected_audio_output_repp = LastWithLabel(selected_chainsetup_repp->outputs, name);
}

// A number out of range clears the selection, as an unknown name does.
void VMR_CONTROL_OBJECTS::select_audio_input_by_index(int index_number) {
  if (require_selected())
    selected_audio_input_repp = Numbered(selected_chainsetup_repp->inputs, index_number);
}

void VMR_CONTROL_OBJECTS::select_audio_output_by_index(int index_number) {
  if (require_selected())
    selected_audio_output_repp = Numbered(selected_chainsetup_repp->outputs, index_number);
}

// Adding, attaching and removing. The new object is the last one.

void VMR_CONTROL_OBJECTS::add_audio_input(const std::string& filename) {
  DBC_REQUIRE(!filename.empty(), "filename.empty() == false");
  // The lines below use the selected chain setup without a test of their own, so this check has to
  // cover a missing one too.
  if (!require_not_connected()) return;
  // Cleared before the attempt, so that after a failure no input is selected, rather than the
  // former one. The file name becomes an option: "a.wav" is read as "-i:a.wav".
  selected_audio_input_repp = nullptr;
  if (!interpret_object_option("-i:" + filename)) return;
  selected_audio_input_repp = selected_chainsetup_repp->inputs.back();
  Log(VMR_LOGGER::INFO, "Added audio input \"", filename, "\".");
}

void VMR_CONTROL_OBJECTS::add_audio_output(const std::string& filename) {
  DBC_REQUIRE(!filename.empty(), "filename.empty() == false");
  if (!require_not_connected()) return;
  // Cleared first, as for an input; add_default_output() relies on it.
  selected_audio_output_repp = nullptr;
  if (!interpret_object_option("-o:" + filename)) return;
  selected_audio_output_repp = selected_chainsetup_repp->outputs.back();
  Log(VMR_LOGGER::INFO, "Added audio output \"", filename, "\".");
}

void VMR_CONTROL_OBJECTS::add_default_output() {
  if (!require_not_connected()) return;
  DBC_REQUIRE(!selected_chains().empty(), "selected_chains().size() > 0");
  add_audio_output(VMR_OBJECT_FACTORY::probe_default_output());
  // add_audio_output() clears the selection before it tries, so an output found here is the new
  // one and not one that was selected earlier.
  if (get_audio_output()) Log(VMR_LOGGER::INFO, "Added default output to selected chains.");
}

void VMR_CONTROL_OBJECTS::attach_audio_input() {
  // The connection is tested first, so with a connected chain setup the error is about that and
  // not about a missing input.
  if (!require_not_connected() || !require_audio_input()) return;
  selected_chainsetup_repp->attach_input_to_selected_chains(selected_audio_input_repp);
  Log(VMR_LOGGER::INFO, "Attached audio input \"", selected_audio_input_repp->label(),
      "\" to selected chains.");
}

void VMR_CONTROL_OBJECTS::attach_audio_output() {
  if (!require_not_connected() || !require_audio_output()) return;
  selected_chainsetup_repp->attach_output_to_selected_chains(selected_audio_output_repp);
  Log(VMR_LOGGER::INFO, "Attached audio output \"", selected_audio_output_repp->label(),
      "\" to selected chains.");
}

void VMR_CONTROL_OBJECTS::remove_audio_input() {
  if (!require_not_connected() || !require_audio_input()) return;
  // Logged before the removal, because the label is read from the object itself.
  Log(VMR_LOGGER::INFO, "Removing selected audio input \"", selected_audio_input_repp->label(),
      "\" from selected chains.");
  // The input may also be the selected audio object. Both pointers have to be cleared, or one
  // would still point to the removed object.
  if (selected_audio_object_repp == selected_audio_input_repp) selected_audio_object_repp = nullptr;
  selected_chainsetup_repp->remove_audio_input(selected_audio_input_repp);
  selected_audio_input_repp = nullptr;
}

void VMR_CONTROL_OBJECTS::remove_audio_output() {
  if (!require_not_connected() || !require_audio_output()) return;
  Log(VMR_LOGGER::INFO, "Removing selected audio output \"", selected_audio_output_repp->label(),
      "\" from selected chains.");
  // As for an input, the second pointer to the same object goes too.
  if (selected_audio_object_repp == selected_audio_output_repp)
    selected_audio_object_repp = nullptr;
  selected_chainsetup_repp->remove_audio_output(selected_audio_output_repp);
  selected_audio_output_repp = nullptr;
}

VMR_AUDIO_FORMAT VMR_CONTROL_OBJECTS::get_audio_format(AUDIO_IO* aobj) const {
  DBC_REQUIRE(aobj != nullptr, "aobj != 0");
  if (!aobj) return {};
  // Remembered so that an object that was open stays open, and one that is opened just for this
  // question is closed again.
  const bool was_open = aobj->is_open();
  if (!was_open) {
    try {
      // Opening may replace the format that was set by the one the file really has. A SETUP_ERROR
      // is swallowed; other exceptions reach the caller.
      aobj->open();
    } catch (const AUDIO_IO::SETUP_ERROR&) {
      // What it was told to be is the best answer then.
    }
  }
  const VMR_AUDIO_FORMAT format(aobj->channels(), aobj->samples_per_second(), aobj->sample_format(),
                                aobj->interleaved_channels());
  if (!was_open) aobj->close();
  return format;
}

// The selected audio object.

void VMR_CONTROL_OBJECTS::audio_input_as_selected() {
  // Goes through the checking getter, so an input that is no longer there gives no audio object
  // instead of a stale pointer.
  selected_audio_object_repp = get_audio_input();
}

void VMR_CONTROL_OBJECTS::audio_output_as_selected() {
  selected_audio_object_repp = get_audio_output();
}

bool VMR_CONTROL_OBJECTS::require_audio_object() {
  if (!require_not_connected()) return false;
  DBC_REQUIRE(get_audio_input() || get_audio_output(),
              "get_audio_input() != 0 || get_audio_output() != 0");
  // The answer depends on selected_audio_object_repp alone. A selected input or output isn't
  // enough: audio_input_as_selected() or audio_output_as_selected() has to be called first. The
  // lookup also catches an object that the selected chain setup no longer has.
  if (selected_chainsetup_repp->has_audio_object(selected_audio_object_repp)) return true;
  set_last_error("Can't perform requested action; no audio object selected.");
  return false;
}

void VMR_CONTROL_OBJECTS::set_audio_object_position(double seconds) {
  if (require_audio_object()) selected_audio_object_repp->seek_position_in_seconds(seconds);
}

void VMR_CONTROL_OBJECTS::set_audio_object_position_samples(int64_t samples) {
  if (require_audio_object()) selected_audio_object_repp->seek_position_in_samples(samples);
}

void VMR_CONTROL_OBJECTS::audio_object_forward(double seconds) {
  // Relative to the present position: at 10 seconds, 2.5 leads to 12.5. The check has to come
  // first, since the position is read from the object before set_audio_object_position() checks
  // again.
  if (require_audio_object())
    set_audio_object_position(selected_audio_object_repp->position_in_seconds() + seconds);
}

// Going back is going forward by a negative time: 4 seconds back from 10 leads to 6.
void VMR_CONTROL_OBJECTS::audio_object_rewind(double seconds) { audio_object_forward(-seconds); }

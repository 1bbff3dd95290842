// The log, /proc, device files, the hardware and the clock.

#include <cerrno>

#include "drivers/kern/internal.h"
#include "drivers/kload/commands.h"

namespace kload {
namespace {

kern::Model& NextModel(Line& line) {
  const uint32_t number = line.number();
  if (number >= models.size()) throw Refusal{ENODEV};
  return *models[number];
}

// The main loop ends each answer with a newline of its own, so a second one would show as an empty
// line.
std::string WithoutLastNewline(std::string text) {
  if (text.ends_with('\n')) text.pop_back();
  return text;
}

std::string Log(Line&) { return WithoutLastNewline(kern::take_log()); }

std::string Echo(Line& line) { return line.rest(); }

std::string Cat(Line& line) {
  std::string text;
  check(kern::read_proc(line.word(), text));
  return WithoutLastNewline(text);
}

std::string Put(Line& line) {
  // Read in a statement of its own, because the order in which a call's arguments are evaluated
  // isn't fixed and `rest` must come second.
  const std::string path = line.word();
  check(kern::write_proc(path, line.rest()));
  return {};
}

/// Answers the call's result, and the record as it is afterwards.
std::string Ioctl(Line& line) {
  const uint32_t command = line.number(16);
  const Bytes bytes = parse_hex(line.word());
  std::string record(bytes.begin(), bytes.end());
  // Not passed to `check`: a negative result is answered too, together with the record.
  const int result = kern::control_device(command, record);
  return std::to_string(result) + " " +
         hex({reinterpret_cast<const uint8_t*>(record.data()), record.size()});
}

std::string Dump(Line& line) { return WithoutLastNewline(NextModel(line).dump()); }

/// "freeze N" and "vanish N" end any device after N more accesses; the other events are the models'
/// own.
std::string Poke(Line& line) {
  kern::Model& model = NextModel(line);
  const std::string event = line.word();
  // Handled before the test for silence, so they are accepted for a device that is silent already.
  if (event == "freeze" || event == "vanish") {
    kern::silence(model, event == "freeze" ? kern::Silence::FROZEN : kern::Silence::GONE,
                  line.number());
    return {};
  }
  if (kern::is_silent(model)) throw Refusal{EIO};
  // Events that the model schedules meanwhile are booked to it, and are dropped if it falls silent
  // before they come.
  const kern::AtWork working(&model);
  if (!model.poke(event)) throw Refusal{EINVAL};
  return {};
}

// With a word of hexadecimal digits the model receives that frame; without one the answer lists
// the frames it has sent, one a line.
std::string Wire(Line& line) {
  kern::Model& model = NextModel(line);
  if (const std::string text = line.word(); !text.empty()) {
    const kern::AtWork working(&model);
    if (!model.receive(parse_hex(text))) throw Refusal{EINVAL};
    return {};
  }
  std::string frames;
  for (const Bytes& frame : model.sent()) frames += hex(frame) + "\n";
  return WithoutLastNewline(frames);
}

std::string Io(Line&) { return std::to_string(kern::take_access_count()); }

std::string Run(Line& line) {
  // Widened before multiplying: 5000000 milliseconds are 5000000000 microseconds, too many for 32
  // bits.
  const uint64_t microseconds = uint64_t{line.number()} * 1000;
  // The condition never holds, so the whole time passes, with devices, timers and processes
  // running in it.
  kern::sleep_until([] { return false; }, microseconds, "run", kern::Place::current());
  return {};
}

std::string Unload(Line&) {
  kern::unload_modules();
  const std::vector<std::string> left = kern::notes();
  // Each note left becomes a finding, which also decides the program's exit code.
  for (const std::string& note : left) kern::finding("left after unloading: %s", note.c_str());
  return left.empty() ? "clean" : std::to_string(left.size()) + " left";
}

constexpr Command COMMANDS[] = {
    {"log", Log},   {"echo", Echo}, {"cat", Cat}, {"put", Put}, {"ioctl", Ioctl},   {"dump", Dump},
    {"poke", Poke}, {"wire", Wire}, {"io", Io},   {"run", Run}, {"unload", Unload},
};

}  // namespace

std::span<const Command> machine_commands() { return COMMANDS; }

}  // namespace kload

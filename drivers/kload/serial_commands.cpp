// Serial ports: "tty N" and what shall be done.

#include <cctype>
#include <cerrno>
#include <cstdio>

#include "drivers/kern/internal.h"
#include "drivers/kern/serial.h"
#include "drivers/kload/commands.h"

namespace kload {
namespace {

/// "115200 8N1", then any of "rtscts", "local", "inpck", "parmrk", "ignpar", "ignbrk", "brkint".
kern::SerialSettings ParseSettings(Line& line) {
  kern::SerialSettings settings;
  settings.baud = line.number();
  const std::string format = line.word();
  // The size is tested first, so that the three characters can be indexed. "8N1" gives 8 data
  // bits, no parity and one stop bit, "7E2" gives 7, even parity and two; "9N1" is refused.
  if (format.size() != 3 || format[0] < '5' || format[0] > '8' ||
      (format[2] != '1' && format[2] != '2'))
    throw Refusal{EINVAL};
  settings.data_bits = format[0] - '0';
  settings.two_stop_bits = format[2] == '2';
  // Lower case is taken too, as in "8n1". The cast matters because toupper is undefined for a
  // negative char.
  const int parity = std::toupper(static_cast<unsigned char>(format[1]));
  if (parity != 'N' && parity != 'E' && parity != 'O') throw Refusal{EINVAL};
  settings.parity = parity != 'N';
  settings.odd_parity = parity == 'O';
  // The pointers lead into `settings` above, so they hold only while this function runs. A further
  // word needs only a further pair here.
  const std::pair<const char*, bool*> words[] = {
      {"rtscts", &settings.rts_cts_flow},       {"local", &settings.local},
      {"inpck", &settings.checks_input_parity}, {"parmrk", &settings.marks_parity},
      {"ignpar", &settings.ignores_parity},     {"ignbrk", &settings.ignores_break},
      {"brkint", &settings.break_interrupts}};
  // An empty word ends the loop. A repeated word just sets its flag again, and an unknown one
  // refuses the whole line.
  for (std::string word = line.word(); !word.empty(); word = line.word()) {
    bool* flag = nullptr;
    for (const auto& [name, value] : words) {
      if (word == name) flag = value;
    }
    if (!flag) throw Refusal{EINVAL};
    *flag = true;
  }
  return settings;
}

/// Characters as they are; those with an error as "<FLAG:HEX>".
std::string Read(int number) {
  std::vector<kern::SerialCharacter> characters;
  check(kern::read_terminal(number, characters));
  std::string text;
  for (const auto& [character, flag] : characters) {
    if (flag == kern::CHAR_NORMAL) {
      text += static_cast<char>(character);
    } else {
      char mark[12];
      // A flag of 1 on the character 0x0A gives "<1:0A>". Whatever the flag, snprintf stays within
      // `mark`.
      std::snprintf(mark, sizeof mark, "<%d:%02X>", flag, character);
      text += mark;
    }
  }
  return text;
}

std::string Tty(Line& line) {
  const auto number = static_cast<int>(line.number());
  const std::string action = line.word();
  if (action == "open") {
    check(kern::open_terminal(number));
  } else if (action == "close") {
    check(kern::close_terminal(number));
  } else if (action == "set") {
    // The settings are parsed before the call, so a refused line leaves the port as it was.
    check(kern::set_terminal(number, ParseSettings(line)));
  } else if (action == "write") {
    check(kern::write_terminal(number, line.rest()));
  } else if (action == "read") {
    return Read(number);
  } else {
    throw Refusal{EINVAL};
  }
  // Only "read" has text to give back; the other actions end here with an empty string.
  return {};
}

constexpr Command COMMANDS[] = {{"tty", Tty}};

}  // namespace

// The array has static lifetime, so the span stays valid for whoever keeps it.
std::span<const Command> serial_commands() { return COMMANDS; }

}  // namespace kload

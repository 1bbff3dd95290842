// Network interfaces: "if NAME" and what shall be done.

#include <cerrno>

#include "drivers/kern/internal.h"
#include "drivers/kern/net.h"
#include "drivers/kload/commands.h"

namespace kload {
namespace {

/// "02:00:5e:..." or plain hexadecimal digits.
Bytes parse_address(std::string text) {
  // "02:00:5e" becomes "02005e" and so three bytes. The length isn't checked here.
  std::erase(text, ':');
  return parse_hex(text);
}

/// Addresses, and the words "promisc" and "allmulti".
int SetMulticast(const std::string& name, Line& line) {
  std::vector<Bytes> addresses;
  uint32_t flags = 0;
  // Reads up to the end of the line and passes everything on in one call. A line without words
  // gives an empty list and no flags.
  for (std::string word = line.word(); !word.empty(); word = line.word()) {
    if (word == "promisc") {
      flags |= kern::IF_PROMISCUOUS;
    } else if (word == "allmulti") {
      flags |= kern::IF_ALL_MULTICAST;
    } else {
      addresses.push_back(parse_address(word));
    }
  }
  return kern::set_interface_multicast(name, addresses, flags);
}

// Errors leave through `check` as a Refusal. Actions that only change something keep the answer
// empty, which is printed as "0"; so is "got" when no frame has come.
std::string If(Line& line) {
  // The two are initialised from left to right, so the name is the first word.
  const std::string name = line.word(), action = line.word();
  std::string answer;
  if (action == "up" || action == "down") {
    check(kern::change_interface(name, action == "up"));
  } else if (action == "show") {
    check(kern::describe_interface(name, answer));
  } else if (action == "mac") {
    check(kern::set_interface_address(name, parse_address(line.word())));
  } else if (action == "mcast") {
    check(SetMulticast(name, line));
  } else if (action == "send") {
    check(kern::send_on_interface(name, parse_hex(line.word())));
  } else if (action == "got") {
    std::vector<Bytes> frames;
    check(kern::take_received(name, frames));
    // One frame a line; the last newline is removed below.
    for (const Bytes& frame : frames) answer += hex(frame) + "\n";
  } else {
    throw Refusal{EINVAL};
  }
  if (answer.ends_with('\n')) answer.pop_back();
  return answer;
}

constexpr Command COMMANDS[] = {{"if", If}};

}  // namespace

std::span<const Command> net_commands() { return COMMANDS; }

}  // namespace kload

// Gives the chosen interrupt lines, an audio card's for instance, the highest priority.

#include <sys/io.h>

#include <cstdio>
#include <cstdlib>

#include "system/picrank/priorities.h"

namespace {

[[noreturn]] void refuse(const char* message, int status) {
  std::fputs(message, stderr);
  std::exit(status);
}

}  // namespace

// The arguments are checked before the privileges are asked for, so a wrong call is explained to
// any user. The status tells the cases apart: 3 for the number of arguments, 2 for a line out of
// range, 1 without privileges.
int main(int argc, char** argv) {
  if (argc != 3) refuse("syntax: Picrank master slave\n", 3);
  const int master = std::atoi(argv[1]), slave = std::atoi(argv[2]);
  if (master < 0 || master > 7) refuse("master top priority device not between 0 and 7\n", 2);
  if (slave < 8 || slave > 15) refuse("slave top priority device not between 8 and 15\n", 2);
  // Without this right, the first port instruction would kill the process.
  if (iopl(3) != 0) {
    std::perror("cannot get i/o privileges");
    return 1;
  }
  set_priorities(master, slave, [](uint8_t value, uint16_t port) { outb_p(value, port); });
  std::printf("i8259 interrupt priorities:");
  for (const int line : priority_order(master, slave)) std::printf(" %d", line);
  std::printf("\n");
}

/*
 * Turns the two chosen lines into one command for each controller, and works out the order of
 * service that follows from them.
 */
#include "system/picrank/priorities.h"

namespace {

constexpr uint16_t MASTER_PORT = 0x20, SLAVE_PORT = 0xA0;
constexpr uint8_t SET_LOWEST = 0xC0;  // the line after it becomes the highest

}  // namespace

void set_priorities(int master, int slave, void (*write_port)(uint8_t value, uint16_t port)) {
  // The command names the lowest line, which is the one before the chosen: 0 gives (0 - 1) & 7 =
  // 7, so 0xC7 is written.
  write_port(SET_LOWEST + ((master - 1) & 7), MASTER_PORT);
  write_port(SET_LOWEST + ((slave - 9) & 7), SLAVE_PORT);
}

std::vector<int> priority_order(int master, int slave) {
  std::vector<int> order;
  for (int i = 0; i < 8; ++i) {
    const int line = (master + i) % 8;
    if (line != 2) {
      order.push_back(line);
      continue;
    }
    // For slave 15 this gives 15, 8, 9 and so on to 14.
    for (int j = 0; j < 8; ++j) order.push_back(8 + (slave + j) % 8);
  }
  return order;
}

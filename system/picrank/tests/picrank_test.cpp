/*
 * Checks the computed order and the written commands by calling the functions directly, with a
 * recorder in place of the ports, and the refusals by running the program, which needs no
 * privileges for them.
 */
#include <gmock/gmock.h>

#include "support/command.h"
#include "system/picrank/priorities.h"

using testing::ElementsAre;

TEST(Picrank, OrderOfTheLines) {
  EXPECT_THAT(priority_order(3, 8), ElementsAre(3, 4, 5, 6, 7, 0, 1, 8, 9, 10, 11, 12, 13, 14, 15));
  EXPECT_THAT(priority_order(0, 15),
              ElementsAre(0, 1, 15, 8, 9, 10, 11, 12, 13, 14, 3, 4, 5, 6, 7));
}

TEST(Picrank, TellsBothControllers) {
  // Static, because a lambda that becomes a plain function pointer can't capture a local variable.
  static std::vector<std::pair<int, int>> written;
  set_priorities(0, 15, [](uint8_t value, uint16_t port) { written.emplace_back(port, value); });
  EXPECT_THAT(written, ElementsAre(std::pair(0x20, 0xC7), std::pair(0xA0, 0xC6)));
}

// The second number printed is the exit status.
TEST(Picrank, RefusesOtherLines) {
  EXPECT_EQ(house::Run("Picrank 3; echo $?").output, "syntax: Picrank master slave\n3\n");
  EXPECT_EQ(house::Run("Picrank 8 8; echo $?").output,
            "master top priority device not between 0 and 7\n2\n");
  EXPECT_EQ(house::Run("Picrank 7 7; echo $?").output,
            "slave top priority device not between 8 and 15\n2\n");
}

// The order in which a PC's two interrupt controllers (8259) serve their lines.
#pragma once

#include <cstdint>
#include <vector>

/// Writes the commands that make `master` (0 to 7) and `slave` (8 to 15) the highest lines of their
/// controllers.
void set_priorities(int master, int slave, void (*write_port)(uint8_t value, uint16_t port));

/// All lines then, the highest first. The slave's stand where the master has its line 2.
std::vector<int> priority_order(int master, int slave);

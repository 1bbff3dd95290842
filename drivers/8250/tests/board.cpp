// A board with serial ports of its own: one in memory without an interrupt, and one that is no
// port. Then somebody else asks for a port that is known already.

#include "drivers/8250/8250.h"

KERN_MODULE_INFO("license", "GPL");
KERN_MODULE_INFO("depends", "8250");

namespace {

constexpr uint32_t CLOCK = 1843200;

plat_serial8250_port ports[] = {
    {.physical_base = 0xE0000000,
     .clock = CLOCK,
     .io_type = kern::IO_MEM,
     .flags = kern::PORT_MAP_MEMORY},
    {.io_base = 0x100, .irq = 5, .clock = 0, .flags = kern::PORT_SKIP_TEST},
    {},
};
kern::PlatformDevice* board;

}  // namespace

int init_module() {
  board = kern::allocate_platform_device("serial8250", 1);
  if (!board) return -ENOMEM;
  board->data = ports;
  if (const int error = kern::add_platform_device(board); error != 0) {
    kern::remove_platform_device(board);
    return error;
  }
  kern::SerialPort known;
  known.io_base = 0x3F8;
  known.irq = 4;
  known.clock = CLOCK;
  kern::log("<6>board: line %d\n", serial8250_register_port(&known));
  return 0;
}

void cleanup_module() { kern::remove_platform_device(board); }

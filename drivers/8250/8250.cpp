// The ports: their registers, who has them, and how other drivers add theirs.

#include "drivers/8250/8250.h"

#include "drivers/kern/io.h"
#include "drivers/kern/irq.h"
#include "drivers/kern/undo.h"

KERN_MODULE_INFO("license", "GPL");
KERN_MODULE_INFO("description", "Generic 8250/16x50 serial driver $Revision: 1.90 $");
KERN_MODULE_INFO("alias", "char-major-4-*");
KERN_MODULE_INFO("depends", "serial_core");

namespace uart8250 {

const TypeConfig uart_config[TYPE_COUNT] = {
    {"unknown", 1, 1, 0x00, 0},
    {"8250", 1, 1, 0x00, 0},
    {"16450", 1, 1, 0x00, 0},
    {"16550", 1, 1, 0x00, 0},
    {"16550A", 16, 16, 0x81, HAS_FIFO},
    {"Cirrus", 1, 1, 0x00, 0},
    {"ST16650", 1, 1, 0x00, HAS_FIFO | HAS_EFR | HAS_SLEEP},
    {"ST16650V2", 32, 16, 0x41, HAS_FIFO | HAS_EFR | HAS_SLEEP},
    {"TI16750", 64, 64, 0xA1, HAS_FIFO | HAS_SLEEP | HAS_AUTO_FLOW},
    {"Startech", 1, 1, 0x00, 0},
    {"16C950/954", 128, 128, 0x81, HAS_FIFO},
    {"ST16654", 64, 32, 0x61, HAS_FIFO | HAS_EFR | HAS_SLEEP},
    {"XR16850", 128, 128, 0x81, HAS_FIFO | HAS_EFR | HAS_SLEEP},
    {"RSA", 2048, 2048, 0xC1, HAS_FIFO},
    {"NS16550A", 16, 16, 0x81, HAS_FIFO | IS_NATSEMI},
    {"XScale", 32, 32, 0x81, HAS_FIFO | NEEDS_UNIT_BIT},
};

namespace {

unsigned share_irqs = 0, nr_uarts = MOST_PORTS;
KERN_PARAMETER(share_irqs, 0, "Share IRQs with other non-8250/16x50 devices (unsafe)");
KERN_PARAMETER(nr_uarts, 0, "Maximum number of UARTs supported. (1-4)");

constexpr uint32_t RSA_CLOCK = 115200 * 16;

struct LegacyPort {
  uint32_t io_base;
  int irq;
  uint32_t flags;
};
constexpr LegacyPort old_serial_port[] = {
    {0x3F8, 4, 0x10000040}, {0x2F8, 3, 0x10000040}, {0x3E8, 4, 0x10000040}, {0x2E8, 3, 0x10000000}};

Port serial8250_ports[MOST_PORTS];
bool has_ports = false;  ///< whether they are filled in
kern::SerialDriver serial8250_reg = {"serial", "ttyS", 4, 64, MOST_PORTS};
kern::PlatformDevice* serial8250_isa_devs = nullptr;
kern::Mutex serial_mutex;

// Ranges of ports and memory.

uint32_t region_size(const Port& port) { return 8u << port.register_shift; }

constexpr uint32_t LARGE_REGION = 0x100000;

int serial8250_request_std_resource(Port& port) {
  const uint32_t size = port.io_type == kern::IO_AU ? LARGE_REGION : region_size(port);
  switch (port.io_type) {
    case kern::IO_AU:
    case kern::IO_MEM:
      if (port.physical_base == 0) return 0;
      if (!kern::claim_device_memory(port.physical_base, size, "serial")) return -EBUSY;
      if (!(port.flags & kern::PORT_MAP_MEMORY)) return 0;
      port.mapped_base = kern::map_device_memory(port.physical_base, size);
      if (port.mapped_base != 0) return 0;
      kern::release_device_memory(port.physical_base, size);
      return -ENOMEM;
    case kern::IO_HUB6:
    case kern::IO_PORT:
      return kern::claim_ports(port.io_base, size, "serial") ? 0 : -EBUSY;
    default:
      return 0;
  }
}

void serial8250_release_std_resource(Port& port) {
  const uint32_t size = port.io_type == kern::IO_AU ? LARGE_REGION : region_size(port);
  switch (port.io_type) {
    case kern::IO_AU:
    case kern::IO_MEM:
      if (port.physical_base == 0) return;
      if (port.flags & kern::PORT_MAP_MEMORY) {
        kern::unmap_device_memory(port.mapped_base);
        port.mapped_base = 0;
      }
      kern::release_device_memory(port.physical_base, size);
      return;
    case kern::IO_HUB6:
    case kern::IO_PORT:
      kern::release_ports(port.io_base, size);
      return;
    default:
      return;
  }
}

bool has_rsa_range(const Port& port) {
  return port.io_type == kern::IO_PORT || port.io_type == kern::IO_HUB6;
}

int serial8250_request_rsa_resource(const Port& port) {
  if (!has_rsa_range(port)) return -EINVAL;
  const uint32_t size = region_size(port);
  return kern::claim_ports(port.io_base - size, size, "serial-rsa") ? 0 : -EBUSY;
}

void serial8250_release_rsa_resource(const Port& port) {
  if (has_rsa_range(port)) kern::release_ports(port.io_base - region_size(port), region_size(port));
}

int serial8250_request_port(kern::SerialPort* core) {
  Port& port = port_of(core);
  int error = serial8250_request_std_resource(port);
  if (error == 0 && port.type == T_RSA) {
    error = serial8250_request_rsa_resource(port);
    if (error != 0) serial8250_release_std_resource(port);
  }
  return error;
}

void serial8250_release_port(kern::SerialPort* core) {
  Port& port = port_of(core);
  if (port.type == T_RSA) serial8250_release_rsa_resource(port);
  serial8250_release_std_resource(port);
}

void serial8250_config_port(kern::SerialPort* core, int flags) {
  constexpr int TYPE = 1, INTERRUPT = 2;
  Port& port = port_of(core);
  if (serial8250_request_std_resource(port) != 0) return;
  const bool has_rsa = serial8250_request_rsa_resource(port) == 0;
  const bool is_there = port.io_base || port.physical_base || port.mapped_base;
  if ((flags & TYPE) && is_there) autoconfig(port);
  if ((flags & INTERRUPT) && port.type != UNKNOWN) port.irq = autoconfig_irq(port);
  if (has_rsa && port.type != T_RSA) serial8250_release_rsa_resource(port);
  if (port.type == UNKNOWN) serial8250_release_std_resource(port);
}

int serial8250_verify_port(kern::SerialPort*, int type, int irq, uint32_t base_rate) {
  const bool is_known =
      type >= UNKNOWN && type < TYPE_COUNT && type != T_CIRRUS && type != T_STARTECH;
  return irq < 0 || irq >= kern::IRQ_COUNT || base_rate < 9600 || !is_known ? -EINVAL : 0;
}

const char* serial8250_type(kern::SerialPort* port) {
  return uart_config[port->type >= 0 && port->type < TYPE_COUNT ? port->type : UNKNOWN].name;
}

constexpr kern::SerialOperations serial8250_pops = {.tx_empty = serial8250_tx_empty,
                                                    .set_mctrl = serial8250_set_mctrl,
                                                    .get_mctrl = serial8250_get_mctrl,
                                                    .stop_tx = serial8250_stop_tx,
                                                    .start_tx = serial8250_start_tx,
                                                    .stop_rx = serial8250_stop_rx,
                                                    .enable_ms = serial8250_enable_ms,
                                                    .break_ctl = serial8250_break_ctl,
                                                    .startup = serial8250_startup,
                                                    .shutdown = serial8250_shutdown,
                                                    .set_termios = serial8250_set_termios,
                                                    .pm = serial8250_pm,
                                                    .type = serial8250_type,
                                                    .release_port = serial8250_release_port,
                                                    .request_port = serial8250_request_port,
                                                    .config_port = serial8250_config_port,
                                                    .verify_port = serial8250_verify_port};

// The table of ports.

/// Once for each load of the module.
void init_ports() {
  if (has_ports) return;
  has_ports = true;
  for (int i = 0; i < MOST_PORTS; ++i) {
    Port& port = serial8250_ports[i];
    port.line = i;
    port.timer.set_up(serial8250_timeout, &port);
    port.operations = &serial8250_pops;
    const LegacyPort& legacy = old_serial_port[i];
    port.io_base = legacy.io_base;
    port.irq = legacy.irq == 2 ? 9 : legacy.irq;
    port.clock = RSA_CLOCK;
    port.flags = legacy.flags | (share_irqs ? kern::PORT_SHARE_IRQ : 0);
  }
}

/// Where it is, and what is there.
void copy_description(Port& port, const kern::SerialPort& from) {
  port.io_base = from.io_base;
  port.mapped_base = from.mapped_base;
  port.physical_base = from.physical_base;
  port.irq = from.irq;
  port.clock = from.clock;
  port.fifo_size = from.fifo_size;
  port.register_shift = from.register_shift;
  port.io_type = from.io_type;
  port.hub6 = from.hub6;
  port.flags = from.flags;
  if (from.device) port.device = from.device;
}

Port* find_match_or_unused(const kern::SerialPort& wanted) {
  const auto first = [](auto condition) -> Port* {
    for (unsigned i = 0; i < nr_uarts; ++i) {
      if (condition(serial8250_ports[i])) return &serial8250_ports[i];
    }
    return nullptr;
  };
  Port* port = first([&](const Port& own) { return kern::is_same_port(own, wanted); });
  if (!port) port = first([](const Port& own) { return own.type == UNKNOWN && own.io_base == 0; });
  if (!port) port = first([](const Port& own) { return own.type == UNKNOWN; });
  return port;
}

Port* find_line(int line) {
  return line >= 0 && line < static_cast<int>(nr_uarts) ? &serial8250_ports[line] : nullptr;
}

// The platform driver: ports that boards describe.

int serial8250_probe(kern::PlatformDevice* device) {
  const auto* description = static_cast<const plat_serial8250_port*>(device->data);
  for (int i = 0; description && description->flags != 0; ++description, ++i) {
    kern::SerialPort port;
    port.io_base = description->io_base;
    port.mapped_base = description->mapped_base;
    port.physical_base = description->physical_base;
    port.irq = description->irq;
    port.clock = description->clock;
    port.register_shift = description->register_shift;
    port.io_type = description->io_type;
    port.hub6 = description->hub6;
    port.flags = description->flags | (share_irqs ? kern::PORT_SHARE_IRQ : 0);
    port.device = device;
    const int error = serial8250_register_port(&port);
    if (error >= 0) continue;
    kern::log("<3>%s %s: unable to register port at index %d (IO%x MEM%x IRQ%d): %d\n",
              "serial8250", device->name, i, port.io_base, port.physical_base, port.irq, error);
  }
  return 0;
}

template <typename Function>
int for_ports_of(const kern::PlatformDevice* device, Function function) {
  for (unsigned i = 0; i < nr_uarts; ++i) {
    if (serial8250_ports[i].device == device) function(serial8250_ports[i]);
  }
  return 0;
}

void serial8250_remove(kern::PlatformDevice* device) {
  for_ports_of(device, [](const Port& port) { serial8250_unregister_port(port.line); });
}

int serial8250_suspend(kern::PlatformDevice* device) {
  return for_ports_of(device, [](Port& port) {
    if (port.type != UNKNOWN) kern::suspend_serial_port(&serial8250_reg, &port);
  });
}

int serial8250_resume(kern::PlatformDevice* device) {
  return for_ports_of(device, [](Port& port) {
    if (port.type != UNKNOWN) kern::resume_serial_port(&serial8250_reg, &port);
  });
}

kern::PlatformDriver serial8250_isa_driver = {.name = "serial8250",
                                              .probe = serial8250_probe,
                                              .remove = serial8250_remove,
                                              .suspend = serial8250_suspend,
                                              .resume = serial8250_resume};

void remove_ports(unsigned count) {
  while (count-- > 0) kern::remove_serial_port(&serial8250_reg, &serial8250_ports[count]);
}

int serial8250_init() {
  if (nr_uarts > MOST_PORTS) nr_uarts = MOST_PORTS;
  kern::log("<6>Serial: 8250/16550 driver $Revision: 1.90 $ %d ports, IRQ sharing %sabled\n",
            nr_uarts, share_irqs ? "en" : "dis");
  init_chains();
  int error = kern::register_serial_driver(&serial8250_reg);
  if (error != 0) return error;
  kern::Undo unregister([] { kern::unregister_serial_driver(&serial8250_reg); });
  serial8250_isa_devs = kern::allocate_platform_device("serial8250", -1);
  if (!serial8250_isa_devs) return -ENOMEM;
  kern::Undo remove_device([] { kern::remove_platform_device(serial8250_isa_devs); });
  error = kern::add_platform_device(serial8250_isa_devs);
  if (error != 0) return error;

  init_ports();
  unsigned added = 0;
  kern::Undo remove_added([&] { remove_ports(added); });
  for (; added < nr_uarts; ++added) {
    serial8250_ports[added].device = serial8250_isa_devs;
    error = kern::add_serial_port(&serial8250_reg, &serial8250_ports[added]);
    if (error != 0) return error;
  }
  error = kern::register_platform_driver(&serial8250_isa_driver);
  if (error != 0) return error;
  kern::keep_all(unregister, remove_device, remove_added);
  return 0;
}

void serial8250_exit() {
  kern::PlatformDevice* const device = serial8250_isa_devs;
  serial8250_isa_devs = nullptr;  // what is unregistered now isn't added again
  kern::unregister_platform_driver(&serial8250_isa_driver);
  kern::remove_platform_device(device);
  remove_ports(nr_uarts);
  kern::unregister_serial_driver(&serial8250_reg);
  has_ports = false;
}

}  // namespace

// Registers.

uint8_t serial_in(const Port& port, uint32_t place) {
  const uint32_t offset = place << port.register_shift;
  switch (port.io_type) {
    case kern::IO_HUB6:
      kern::out8(static_cast<uint8_t>(port.hub6 - 1 + offset), port.io_base);
      return kern::in8(port.io_base + 1);
    case kern::IO_MEM:
      return kern::read8(port.mapped_base + offset);
    case kern::IO_MEM32:
      return static_cast<uint8_t>(kern::read32(port.mapped_base + offset));
    case kern::IO_TSI:
      if (place == IIR) return static_cast<uint8_t>(kern::read32(port.mapped_base) >> 8);
      return kern::read8(port.mapped_base + offset);
    default:
      return kern::in8(port.io_base + offset);
  }
}

void serial_out(const Port& port, uint32_t place, uint8_t value) {
  const uint32_t offset = place << port.register_shift;
  switch (port.io_type) {
    case kern::IO_HUB6:
      kern::out8(static_cast<uint8_t>(port.hub6 - 1 + offset), port.io_base);
      kern::out8(value, port.io_base + 1);
      break;
    case kern::IO_MEM:
      kern::write8(value, port.mapped_base + offset);
      break;
    case kern::IO_MEM32:
      kern::write32(value, port.mapped_base + offset);
      break;
    case kern::IO_TSI:
      if (place != IER || !(value & IER_UNIT)) kern::write8(value, port.mapped_base + offset);
      break;
    default:
      kern::out8(value, port.io_base + offset);
  }
}

void write_indexed(Port& port, IndexedRegister place, uint8_t value) {
  serial_out(port, SCR, place);
  serial_out(port, ICR, value);
}

uint8_t read_indexed(Port& port, IndexedRegister place) {
  write_indexed(port, ACR, port.acr | ACR_READ_INDEXED);
  serial_out(port, SCR, place);
  const uint8_t value = serial_in(port, ICR);
  write_indexed(port, ACR, port.acr);
  return value;
}

void read_all(const Port& port) {
  for (const uint32_t place : {LSR, RX, IIR, MSR}) serial_in(port, place);
}

void clear_fifos(const Port& port) {
  if (!(port.capabilities & HAS_FIFO)) return;
  serial_out(port, FCR, FCR_ENABLE);
  serial_out(port, FCR, FCR_ENABLE | FCR_CLEAR);
  serial_out(port, FCR, 0);
}

}  // namespace uart8250

using namespace uart8250;

int serial8250_register_port(kern::SerialPort* wanted) {
  if (wanted->clock == 0 || wanted->irq < 0 || wanted->irq >= kern::IRQ_COUNT) return -EINVAL;
  const kern::Locked locked(serial_mutex);
  Port* const port = find_match_or_unused(*wanted);
  if (!port) return -ENOSPC;
  kern::remove_serial_port(&serial8250_reg, port);
  copy_description(*port, *wanted);
  port->flags |= kern::PORT_AUTOCONFIGURE;
  const int error = kern::add_serial_port(&serial8250_reg, port);
  return error == 0 ? port->line : error;
}

void serial8250_unregister_port(int line) {
  Port* const port = find_line(line);
  if (!port) return;
  const kern::Locked locked(serial_mutex);
  kern::remove_serial_port(&serial8250_reg, port);
  if (serial8250_isa_devs) {
    port->flags &= ~kern::PORT_AUTOCONFIGURE;
    port->type = UNKNOWN;
    port->device = serial8250_isa_devs;
    kern::add_serial_port(&serial8250_reg, port);
  } else {
    port->device = nullptr;
  }
}

void serial8250_suspend_port(int line) {
  if (Port* const port = find_line(line)) kern::suspend_serial_port(&serial8250_reg, port);
}

void serial8250_resume_port(int line) {
  if (Port* const port = find_line(line)) kern::resume_serial_port(&serial8250_reg, port);
}

int early_serial_setup(kern::SerialPort* port) {
  if (port->line < 0 || port->line >= MOST_PORTS) return -ENODEV;
  init_ports();
  copy_description(serial8250_ports[port->line], *port);
  serial8250_ports[port->line].type = port->type;
  return 0;
}

int init_module() { return serial8250_init(); }
void cleanup_module() { serial8250_exit(); }

// Finds out which of the many UARTs is there, by what each does differently.

#include "drivers/8250/8250.h"
#include "drivers/kern/io.h"
#include "drivers/kern/irq.h"

namespace uart8250 {
namespace {

// Identifies the UART behind a port by writing registers and watching what reads back, and can
// find the interrupt that it raises. autoconfig first makes sure that something answers, then
// narrows the type down by the FIFO bits of IIR and hands chips with working FIFOs to
// autoconfig_16550a for finer probes. Several registers share an offset and LCR decides which of
// them is seen, so the order of LCR writes gives the accesses between them their meaning. The type
// found picks the row of uart_config from which sizes and capabilities are taken.
constexpr uint32_t PAUSE_PORT = 0x80;

/// The divisor after zeros were written: some chips answer with their ID.
uint16_t autoconfig_read_divisor_id(const Port& port) {
  const uint8_t lcr = serial_in(port, LCR);
  serial_out(port, LCR, LCR_DLAB);
  const uint8_t low = serial_in(port, DLL), high = serial_in(port, DLM);
  serial_out(port, DLL, 0);
  serial_out(port, DLM, 0);
  // The low byte comes from DLL and the high one from DLM: 0x01 and 0x02 make 0x0201, which
  // autoconfig_16550a looks for. A chip without an ID reads back the zeros.
  const auto id = static_cast<uint16_t>(serial_in(port, DLL) | serial_in(port, DLM) << 8);
  serial_out(port, DLL, low);
  serial_out(port, DLM, high);
  serial_out(port, LCR, lcr);
  return id;
}

/// How many characters the receiver keeps, by sending them to itself.
int size_fifo(const Port& port) {
  const uint8_t lcr = serial_in(port, LCR);
  serial_out(port, LCR, 0);
  const uint8_t fcr = serial_in(port, FCR), mcr = serial_in(port, MCR);
  serial_out(port, FCR, FCR_ENABLE | FCR_CLEAR);
  serial_out(port, MCR, MCR_LOOP);
  serial_out(port, LCR, LCR_DLAB);
  const uint8_t low = serial_in(port, DLL), high = serial_in(port, DLM);
  serial_out(port, DLL, 1);
  serial_out(port, DLM, 0);
  serial_out(port, LCR, LCR_8_BITS);
  // In loop mode these come straight back to the receiver. More are sent than the FIFO holds and
  // the surplus is lost, so the number that can still be read is its size.
  for (int i = 0; i < 256; ++i) serial_out(port, TX, static_cast<uint8_t>(i));
  kern::delay_milliseconds(20);
  int count = 0;
  for (; (serial_in(port, LSR) & LSR_READY) && count < 256; ++count) serial_in(port, RX);
  serial_out(port, FCR, fcr);
  serial_out(port, MCR, mcr);
  serial_out(port, LCR, LCR_DLAB);
  serial_out(port, DLL, low);
  serial_out(port, DLM, high);
  serial_out(port, LCR, lcr);
  return count;
}

/// A chip with the enhanced registers.
void autoconfig_has_efr(Port& port) {
  port.capabilities |= HAS_EFR | HAS_SLEEP;
  port.acr = 0;
  serial_out(port, LCR, LCR_EXTENDED);
  serial_out(port, EFR, EFR_ENHANCED);
  serial_out(port, LCR, 0);
  const uint8_t id1 = read_indexed(port, ID1), id2 = read_indexed(port, ID2);
  const uint8_t id3 = read_indexed(port, ID3), revision = read_indexed(port, REV);
  if (id1 == 0x16 && id2 == 0xC9 && (id3 == 0x50 || id3 == 0x52 || id3 == 0x54)) {
    port.type = T_16C950;
    if (id3 == 0x52 && revision == 0x01) port.quirks |= NO_ZERO_DIVISOR;
    return;
  }
  const int divisor_id = autoconfig_read_divisor_id(port) >> 8;
  if (divisor_id == 0x10 || divisor_id == 0x12 || divisor_id == 0x14) {
    port.type = T_16850;
  } else {
    port.type = size_fifo(port) == 64 ? T_16654 : T_16650V2;
  }
}

/// National Semiconductor's chips have more banks of registers.
bool is_natsemi(Port& port) {
  serial_out(port, LCR, 0);
  const uint8_t mcr = serial_in(port, MCR);
  serial_out(port, LCR, LCR_BANK_2);
  const uint8_t first = serial_in(port, 2);
  // In this bank, register 2 of such a chip mirrors the loop bit of MCR. It must agree now and
  // again after the bit is flipped, so a chance match isn't enough.
  if ((mcr ^ first) & MCR_LOOP) return false;
  serial_out(port, LCR, 0);
  serial_out(port, MCR, mcr ^ MCR_LOOP);
  serial_out(port, LCR, LCR_BANK_2);
  const uint8_t second = serial_in(port, 2);
  serial_out(port, LCR, 0);
  serial_out(port, MCR, mcr);
  if (!((mcr ^ second) & MCR_LOOP)) return false;

  serial_out(port, LCR, LCR_BANK_2);
  // Eight times the divisor suits the clock set below: 12 becomes 96, and 14745600 / 16 / 96 is
  // 9600 baud, just as 1843200 / 16 / 12 is.
  const int divisor = (serial_in(port, DLM) << 8 | serial_in(port, DLL)) << 3;
  serial_out(port, 4, static_cast<uint8_t>((serial_in(port, 4) & 0x4F) | 0x10));
  serial_out(port, DLL, static_cast<uint8_t>(divisor));
  serial_out(port, DLM, static_cast<uint8_t>(divisor >> 8));
  serial_out(port, LCR, 0);
  port.clock = 921600 * 16;
  port.type = T_NS16550A;
  port.capabilities |= IS_NATSEMI;
  return true;
}

/// Its large FIFO can be turned on only with access to the divisor.
bool is_ti16750(const Port& port) {
  constexpr uint8_t LARGE_FIFO = FCR_ENABLE | FCR_64_BYTES;
  serial_out(port, LCR, 0);
  serial_out(port, FCR, LARGE_FIFO);
  const int without = serial_in(port, IIR) >> 5;
  serial_out(port, FCR, FCR_ENABLE);
  serial_out(port, LCR, LCR_DLAB);
  serial_out(port, FCR, LARGE_FIFO);
  const int with = serial_in(port, IIR) >> 5;
  serial_out(port, FCR, FCR_ENABLE);
  serial_out(port, LCR, 0);
  // The top three bits of IIR are 110 with ordinary FIFOs and 111 with the 64-byte one, so 6 and
  // then 7 means that LCR_DLAB made the difference.
  return without == 6 && with == 7;
}

// Tells the chip by IER_UNIT, which must read back both cleared and set. On success the bit stays
// set; on failure the old IER is restored.
bool is_xscale(const Port& port) {
  const uint8_t ier = serial_in(port, IER);
  serial_out(port, IER, ier & static_cast<uint8_t>(~IER_UNIT));
  if (!(serial_in(port, IER) & IER_UNIT)) {
    serial_out(port, IER, ier | IER_UNIT);
    if (serial_in(port, IER) & IER_UNIT) return true;
  }
  serial_out(port, IER, ier);
  return false;
}

void autoconfig_16550a(Port& port) {
  port.type = T_16550A;
  port.capabilities |= HAS_FIFO;
  serial_out(port, LCR, LCR_DLAB);
  // A plain chip still shows IIR here, whose FIFO bits aren't zero. A zero therefore hints at an
  // EFR, and reading back something of 0xA8 settles it.
  if (serial_in(port, EFR) == 0) {
    serial_out(port, EFR, 0xA8);
    if (serial_in(port, EFR) != 0) {
      port.type = T_16650;
      port.capabilities |= HAS_EFR | HAS_SLEEP;
    }
    serial_out(port, EFR, 0);
    return;
  }
  serial_out(port, LCR, LCR_EXTENDED);
  const bool has_efr = serial_in(port, EFR) == 0;
  // One chip has the register, and it doesn't work.
  if (has_efr && !(autoconfig_read_divisor_id(port) == 0x0201 && size_fifo(port) == 16)) {
    autoconfig_has_efr(port);
    return;
  }
  if (is_natsemi(port)) return;
  if (is_ti16750(port)) {
    port.type = T_16750;
    port.capabilities |= HAS_AUTO_FLOW | HAS_SLEEP;
  } else if (is_xscale(port)) {
    port.type = T_XSCALE;
    port.capabilities |= NEEDS_UNIT_BIT;
  }
}

/// Whether something there behaves like the interrupt-enable register.
bool has_uart(const Port& port) {
  const uint8_t ier = serial_in(port, IER);
  serial_out(port, IER, 0);
  // The byte sent between write and read is unlike the one expected, so a bus that merely keeps
  // its last value fails the test.
  kern::out8(0xFF, PAUSE_PORT);
  const uint8_t none = serial_in(port, IER);
  serial_out(port, IER, 0x0F);
  kern::out8(0, PAUSE_PORT);
  const uint8_t all = serial_in(port, IER);
  serial_out(port, IER, ier);
  return none == 0 && all == 0x0F;
}

// 0xA5 and 0x5A are complements, so each bit has to hold a one and a zero.
bool has_scratch_register(const Port& port) {
  const uint8_t scratch = serial_in(port, SCR);
  bool is_kept = true;
  for (const uint8_t pattern : {uint8_t{0xA5}, uint8_t{0x5A}}) {
    serial_out(port, SCR, pattern);
    is_kept &= serial_in(port, SCR) == pattern;
  }
  serial_out(port, SCR, scratch);
  return is_kept;
}

}  // namespace

void autoconfig(Port& port) {
  const kern::LockedIrq locked(port.lock);
  port.capabilities = port.quirks = 0;
  if (!(port.flags & kern::PORT_BUGGY_UART) && !has_uart(port)) return;
  const uint8_t mcr = serial_in(port, MCR), lcr = serial_in(port, LCR);
  if (!(port.flags & kern::PORT_SKIP_TEST)) {
    // Loop mode feeds OUT2 back as carrier and RTS as CTS, so a UART must show 0x80 | 0x10 = 0x90
    // in the upper half of MSR.
    serial_out(port, MCR, MCR_LOOP | MCR_OUT2 | MCR_RTS);
    const uint8_t looped = serial_in(port, MSR) & 0xF0;
    serial_out(port, MCR, mcr);
    if (looped != (MSR_CARRIER | MSR_CTS)) return;
  }

  serial_out(port, LCR, LCR_EXTENDED);
  serial_out(port, EFR, 0);
  serial_out(port, LCR, 0);
  serial_out(port, FCR, FCR_ENABLE);
  switch (serial_in(port, IIR) >> 6) {
    case 0:
      port.type = has_scratch_register(port) ? T_16450 : T_8250;
      break;
    case 1:
      port.type = UNKNOWN;
      break;
    case 2:
      port.type = T_16550;
      break;
    case 3:
      autoconfig_16550a(port);
      break;
  }
  serial_out(port, LCR, lcr);

  const TypeConfig& config = uart_config[port.type];
  // What the probes gathered serves only for this check. The table's values replace it below, so a
  // new capability has to be entered in uart_config too.
  if (port.capabilities != config.capabilities) {
    kern::log("<4>ttyS%d: detected caps %08x should be %08x\n", port.line, port.capabilities,
              config.capabilities);
  }
  port.fifo_size = config.fifo_size;
  port.capabilities = config.capabilities;
  port.load_size = config.load_size;
  if (port.type == UNKNOWN) return;
  serial_out(port, MCR, mcr);
  clear_fifos(port);
  serial_in(port, RX);
  serial_out(port, IER, port.capabilities & NEEDS_UNIT_BIT ? IER_UNIT : 0);
}

// The ports of one board share this address: 0x1A0, 0x1A8, 0x1B0 and 0x1B8 all give 0x1BF.
uint32_t fourport_control(const Port& port) { return (port.io_base & 0xFE0) | 0x1F; }

// Provokes an interrupt while the kernel watches for one: the sources are enabled, old causes are
// read away and a character is sent. MCR, IER and the board's control are put back afterwards.
int autoconfig_irq(Port& port) {
  const bool is_fourport = port.flags & kern::PORT_FOURPORT;
  uint8_t control = 0;
  if (is_fourport) {
    control = kern::in8_pause(fourport_control(port));
    kern::out8_pause(0x80, fourport_control(port));
  }
  kern::forget_pending_irqs();
  const uint8_t mcr = serial_in(port, MCR), ier = serial_in(port, IER);
  serial_out(port, MCR, MCR_OUT1 | MCR_OUT2);
  kern::start_irq_probe();
  serial_out(port, MCR, 0);
  kern::delay_microseconds(10);
  serial_out(port, MCR, is_fourport ? MCR_DTR | MCR_RTS : MCR_DTR | MCR_RTS | MCR_OUT2);
  serial_out(port, IER, 0x0F);
  read_all(port);
  serial_out(port, TX, 0xFF);
  kern::delay_microseconds(20);
  const int irq = kern::end_irq_probe();
  serial_out(port, MCR, mcr);
  serial_out(port, IER, ier);
  if (is_fourport) kern::out8_pause(control, fourport_control(port));
  return irq > 0 ? irq : 0;
}

}  // namespace uart8250

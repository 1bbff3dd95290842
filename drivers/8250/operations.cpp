// Open ports: characters between the UART and the kernel, by interrupts or by polling.

#include "drivers/8250/8250.h"
#include "drivers/kern/io.h"
#include "drivers/kern/irq.h"

namespace uart8250 {
namespace {

using kern::LockedIrq;
using kern::SerialPort;
using kern::SerialSettings;

// Moves characters between open ports and the kernel, and carries out requests about modem lines,
// speed and power. Work arrives through serial8250_interrupt, which walks the ring of ports on one
// interrupt line, or through serial8250_timeout for ports whose irq is 0. Both end in handle_port,
// which receives, looks at the modem lines and transmits under the port's lock. serial8250_startup
// joins a port to one of the two ways, and serial8250_shutdown takes it off again. The port keeps
// copies of IER, LCR and the lasting bits of MCR, and decisions are made from these.
constexpr int MOST_PASSES = 256, MOST_RECEIVED = 256;
constexpr uint32_t WAKE_BELOW = 256;  // characters that wait

/// The ports that share an interrupt line, as a ring.
struct Chain {
  kern::SpinLock lock;
  Port* head;
};
Chain irq_lists[kern::IRQ_COUNT];

// Other methods test port.ier and not the register, so a change that should last has to go through
// here.
void write_ier(Port& port, uint8_t value) {
  port.ier = value;
  serial_out(port, IER, value);
}

// Reading MSR clears its change bits, which is why serial8250_get_mctrl comes through here too: a
// change that it happens to see is still counted and acted on, provided that IER_MODEM is on.
uint8_t check_modem_status(Port& port) {
  const uint8_t status = serial_in(port, MSR);
  if (!(status & MSR_ANY_CHANGED) || !(port.ier & IER_MODEM)) return status;
  if (status & MSR_RING_ENDED) ++port.counters.rings;
  if (status & MSR_DSR_CHANGED) ++port.counters.dsr;
  if (status & MSR_CARRIER_CHANGED) {
    ++port.counters.carriers;
    if (port.checks_carrier) {
      if (status & MSR_CARRIER) {
        kern::wake_carrier_waiters(&port);
      } else {
        kern::hang_up(&port);
      }
    }
  }
  if (status & MSR_CTS_CHANGED) {
    ++port.counters.cts;
    const bool may_send = status & MSR_CTS;
    // True only when the stop state contradicts CTS: stopped while CTS is on, or sending while it
    // is off. Otherwise there is nothing to switch.
    if (port.has_cts_flow && port.is_hardware_stopped == may_send) {
      port.is_hardware_stopped = !may_send;
      if (may_send) {
        serial8250_start_tx(&port);
        kern::wake_writers(&port);
      } else {
        serial8250_stop_tx(&port);
      }
    }
  }
  kern::wake_status_waiters(&port);
  return status;
}

/// Counts what is wrong with a character, and answers the status without what nobody wants to know.
uint8_t judge(Port& port, uint8_t status) {
  if (!(status & (LSR_BREAK | LSR_PARITY | LSR_FRAMING | LSR_OVERRUN))) return status;
  if (status & LSR_BREAK) {
    // A break also looks like a character with bad framing or parity, and should count as a break
    // alone.
    status &= static_cast<uint8_t>(~(LSR_PARITY | LSR_FRAMING));
    ++port.counters.breaks;
    if (port.flags & kern::PORT_ATTENTION_KEY) kern::handle_attention_key(&port);
  } else if (status & LSR_PARITY) {
    ++port.counters.parity_errors;
  } else if (status & LSR_FRAMING) {
    ++port.counters.framing_errors;
  }
  if (status & LSR_OVERRUN) ++port.counters.overruns;
  return static_cast<uint8_t>(status & port.read_status_mask);
}

kern::CharacterFlag flag_of(uint8_t status) {
  if (status & LSR_BREAK) return kern::CHAR_BREAK;
  if (status & LSR_PARITY) return kern::CHAR_PARITY;
  return status & LSR_FRAMING ? kern::CHAR_FRAME : kern::CHAR_NORMAL;
}

/// Answers the last line status. The port's lock is free for a moment.
uint8_t receive_chars(Port& port, uint8_t status) {
  int more = MOST_RECEIVED;
  do {
    const uint8_t character = serial_in(port, RX);
    ++port.counters.received;
    const uint8_t judged = judge(port, status);
    const uint32_t ignored = judged & port.ignore_status_mask;
    // LSR_READY in the ignore mask, set for a port that doesn't receive, drops characters here. An
    // overrun alone doesn't, since this character arrived whole; the loss gets an entry of its own
    // after it.
    if (!(ignored & static_cast<uint32_t>(~LSR_OVERRUN)))
      kern::insert_character(&port, character, flag_of(judged));
    if ((judged & LSR_OVERRUN) && !(ignored & LSR_OVERRUN))
      kern::insert_character(&port, 0, kern::CHAR_OVERRUN);
    status = serial_in(port, LSR);
  } while ((status & LSR_READY) && more-- > 0);
  // push_characters runs without the lock, so what was known of the port before may be stale
  // afterwards. The lock must be held again on return, because handle_port's guard releases it.
  port.lock.unlock();
  kern::push_characters(&port);
  port.lock.lock();
  return status;
}

void transmit_chars(Port& port) {
  // Goes out before the ring, and even while output is stopped. Zero means that none waits, so a
  // zero character can't be sent this way.
  if (port.pending_character) {
    serial_out(port, TX, port.pending_character);
    ++port.counters.sent;
    port.pending_character = 0;
    return;
  }
  if (port.is_stopped || port.is_hardware_stopped) {
    serial8250_stop_tx(&port);
    return;
  }
  kern::TransmitRing& ring = port.transmit;
  // LSR isn't read between characters, so load_size must not exceed what an empty transmitter
  // takes. With 20 characters waiting and a load of 16, the first call sends 16 and keeps IER_TX;
  // the second sends 4 and turns it off.
  for (uint32_t i = 0; i < port.load_size && !ring.empty(); ++i) {
    serial_out(port, TX, ring.take());
    ++port.counters.sent;
  }
  if (ring.count() < WAKE_BELOW) kern::wake_writers(&port);
  if (ring.empty() && (port.ier & IER_TX))
    write_ier(port, port.ier & static_cast<uint8_t>(~IER_TX));
}

/// `interrupt` is what the chip reported, which is only the most urgent.
void handle_port(Port& port, uint8_t interrupt) {
  const kern::Locked locked(port.lock);
  // Most interrupts say that more can be sent. All else reports itself, but CTS must be known
  // first.
  if ((interrupt & IIR_CAUSE) == IIR_TX_ROOM && !port.has_cts_flow) {
    transmit_chars(port);
    return;
  }
  uint8_t status = serial_in(port, LSR);
  if (status & LSR_READY) status = receive_chars(port, status);
  check_modem_status(port);
  if (status & LSR_TX_ROOM) transmit_chars(port);
}

/// Goes round until every port of the line was found idle in a row: an interrupt that comes in
/// between would have no edge of its own.
bool serial8250_interrupt(int irq, void* context) {
  Chain& chain = *static_cast<Chain*>(context);
  const kern::Locked locked(chain.lock);
  bool handled = false;
  Port* port = chain.head;
  // The first port of the current idle run. With ports A and B: A idle sets it to A, B busy clears
  // it, A idle sets it again, B idle leaves it, and coming back to A ends the walk.
  const Port* end = nullptr;
  int passes = 0;
  do {
    const uint8_t interrupt = serial_in(*port, IIR);
    if (!(interrupt & IIR_NONE)) {
      handle_port(*port, interrupt);
      handled = true;
      end = nullptr;
    } else if (!end) {
      end = port;
    }
    port = port->next_on_line;
    // Counts full rounds and gives up after the 257th, so that a source that never falls silent
    // can't keep the loop running.
    if (port == chain.head && ++passes > MOST_PASSES) {
      kern::log("<3>serial8250: too much work for irq%d\n", irq);
      break;
    }
  } while (port != end);
  return handled;
}

// Only the first port of a line requests the interrupt, so its flag alone decides about sharing.
// Later ones go in right after the head: A, B becomes A, C, B.
int link_irq_chain(Port& port) {
  Chain& chain = irq_lists[port.irq];
  {
    const LockedIrq locked(chain.lock);
    if (chain.head) {
      port.next_on_line = chain.head->next_on_line;
      chain.head->next_on_line = &port;
      return 0;
    }
    port.next_on_line = chain.head = &port;
  }
  const bool shared = port.flags & kern::PORT_SHARE_IRQ;
  // The handler follows chain.head without testing it, so the ring must stand before the request
  // is made.
  const int error = kern::request_irq(port.irq, serial8250_interrupt, shared, "serial", &chain);
  if (error != 0) chain.head = nullptr;
  return error;
}

void unlink_irq_chain(Port& port) {
  Chain& chain = irq_lists[port.irq];
  // Comes before the head is cleared, for the same reason: the handler must not meet a null head.
  if (port.next_on_line == &port) kern::free_irq(port.irq, &chain);
  const LockedIrq locked(chain.lock);
  if (port.next_on_line == &port) {
    chain.head = nullptr;
    return;
  }
  Port* previous = port.next_on_line;
  while (previous->next_on_line != &port) previous = previous->next_on_line;
  previous->next_on_line = port.next_on_line;
  if (chain.head == &port) chain.head = port.next_on_line;
}

// Somewhat less than half the timeout: 20 gives 8 ticks. Small values get 1, because 2 / 2 - 2
// would fall below zero and wrap.
uint32_t poll_interval(const Port& port) { return port.timeout > 6 ? port.timeout / 2 - 2 : 1; }

void set_outputs(Port& port, uint32_t set, uint32_t cleared) {
  port.modem_lines = (port.modem_lines | set) & ~cleared;
  serial8250_set_mctrl(&port, port.modem_lines);
}

/// Reads the divisor's limits off the port, and what one chip can't have.
uint32_t divisor_of(const Port& port, uint32_t baud) {
  uint32_t divisor = kern::get_divisor(port, baud);
  if (port.flags & kern::PORT_MAGIC_DIVISORS) {
    if (baud == port.clock / 4) divisor = 0x8001;
    if (baud == port.clock / 8) divisor = 0x8002;
  }
  // 0x0100 becomes 0x0101, which shifts the speed by less than half a percent.
  if ((port.quirks & NO_ZERO_DIVISOR) && (divisor & 0xFF) == 0) ++divisor;
  return divisor;
}

// 8 data bits without parity give 3; 7 with even parity give 2 | 0x08 | 0x10 = 0x1A. data_bits
// must be 5 to 8, or the difference spills into other bits.
uint8_t lcr_of(const SerialSettings& settings) {
  auto lcr = static_cast<uint8_t>(settings.data_bits - 5);
  if (settings.two_stop_bits) lcr |= LCR_STOP;
  if (settings.parity) lcr |= LCR_PARITY;
  if (!settings.odd_parity) lcr |= LCR_EVEN;
  if (settings.stick_parity) lcr |= LCR_STICK;
  return settings.parity ? lcr : lcr & static_cast<uint8_t>(~LCR_EVEN);
}

// read_status_mask says which errors may mark a character, ignore_status_mask which of them drop
// it. Overruns are ignored only if breaks and parity errors both are.
void set_status_masks(Port& port, const SerialSettings& settings) {
  port.read_status_mask = LSR_OVERRUN | LSR_TX_ROOM | LSR_READY;
  if (settings.checks_input_parity) port.read_status_mask |= LSR_FRAMING | LSR_PARITY;
  if (settings.break_interrupts || settings.marks_parity || settings.ignores_break)
    port.read_status_mask |= LSR_BREAK;
  port.ignore_status_mask = 0;
  if (settings.ignores_parity) port.ignore_status_mask |= LSR_PARITY | LSR_FRAMING;
  if (settings.ignores_break) {
    port.ignore_status_mask |= LSR_BREAK;
    if (settings.ignores_parity) port.ignore_status_mask |= LSR_OVERRUN;
  }
  if (!settings.receives) port.ignore_status_mask |= LSR_READY;
}

}  // namespace

void init_chains() {
  for (Chain& chain : irq_lists) chain.head = nullptr;
}

void serial8250_timeout(void* context) {
  Port& port = *static_cast<Port*>(context);
  const uint8_t interrupt = serial_in(port, IIR);
  if (!(interrupt & IIR_NONE)) handle_port(port, interrupt);
  // The interval is worked out afresh each time, so a new timeout counts from the next poll.
  port.timer.start(kern::ticks() + poll_interval(port));
}

bool serial8250_tx_empty(SerialPort* core) {
  Port& port = port_of(core);
  const LockedIrq locked(port.lock);
  return serial_in(port, LSR) & LSR_TX_EMPTY;
}

void serial8250_set_mctrl(SerialPort* core, uint32_t lines) {
  Port& port = port_of(core);
  uint8_t mcr = 0;
  if (lines & kern::LINE_RTS) mcr |= MCR_RTS;
  if (lines & kern::LINE_DTR) mcr |= MCR_DTR;
  if (lines & kern::LINE_OUT1) mcr |= MCR_OUT1;
  if (lines & kern::LINE_OUT2) mcr |= MCR_OUT2;
  if (lines & kern::LINE_LOOP) mcr |= MCR_LOOP;
  // The mask limits only the requested lines. Forced bits and port.mcr, which holds automatic flow
  // control, are added whatever was asked.
  serial_out(port, MCR, static_cast<uint8_t>((mcr & port.mcr_mask) | port.mcr_force | port.mcr));
}

uint32_t serial8250_get_mctrl(SerialPort* core) {
  const uint8_t status = check_modem_status(port_of(core));
  uint32_t lines = 0;
  if (status & MSR_CARRIER) lines |= kern::LINE_CARRIER;
  if (status & MSR_RING) lines |= kern::LINE_RING;
  if (status & MSR_DSR) lines |= kern::LINE_DSR;
  if (status & MSR_CTS) lines |= kern::LINE_CTS;
  return lines;
}

void serial8250_stop_tx(SerialPort* core) {
  Port& port = port_of(core);
  if (port.ier & IER_TX) write_ier(port, port.ier & static_cast<uint8_t>(~IER_TX));
  // Without IER_TX a chip asks for no more but still sends what it holds. The 16C950 can also be
  // stopped by ACR_TX_OFF, which serial8250_start_tx takes back.
  if (port.type != T_16C950) return;
  port.acr |= ACR_TX_OFF;
  write_indexed(port, ACR, port.acr);
}

void serial8250_start_tx(SerialPort* core) {
  Port& port = port_of(core);
  if (!(port.ier & IER_TX)) {
    write_ier(port, port.ier | IER_TX);
    // Such a chip stays silent when IER_TX is turned on over an empty transmitter, so the first
    // load has to be sent from here.
    if (port.quirks & NO_TX_INTERRUPT) {
      const uint8_t status = serial_in(port, LSR), interrupt = serial_in(port, IIR);
      if ((status & LSR_TX_EMPTY) && (interrupt & IIR_NONE)) transmit_chars(port);
    }
  }
  if (port.type != T_16C950 || !(port.acr & ACR_TX_OFF)) return;
  port.acr &= static_cast<uint8_t>(~ACR_TX_OFF);
  write_indexed(port, ACR, port.acr);
}

void serial8250_stop_rx(SerialPort* core) {
  Port& port = port_of(core);
  port.read_status_mask &= ~uint32_t{LSR_READY};
  write_ier(port, port.ier & static_cast<uint8_t>(~IER_LINE));
}

void serial8250_enable_ms(SerialPort* core) {
  Port& port = port_of(core);
  if (!(port.quirks & BAD_MODEM_STATUS)) write_ier(port, port.ier | IER_MODEM);
}

void serial8250_break_ctl(SerialPort* core, int state) {
  Port& port = port_of(core);
  const LockedIrq locked(port.lock);
  // -1 begins a break and any other state ends it. serial8250_set_termios replaces port.lcr, so
  // new settings end a break too.
  port.lcr = state == -1 ? port.lcr | LCR_BREAK : port.lcr & static_cast<uint8_t>(~LCR_BREAK);
  serial_out(port, LCR, port.lcr);
}

int serial8250_startup(SerialPort* core) {
  Port& port = port_of(core);
  port.capabilities = uart_config[port.type].capabilities;
  port.mcr = 0;
  if (port.type == T_16C950) {  // wakes it up
    port.acr = 0;
    serial_out(port, LCR, LCR_EXTENDED);
    serial_out(port, EFR, EFR_ENHANCED);
    serial_out(port, IER, 0);
    serial_out(port, LCR, 0);
    write_indexed(port, CSR, 0);
    serial_out(port, LCR, LCR_EXTENDED);
    serial_out(port, EFR, EFR_ENHANCED);
    serial_out(port, LCR, 0);
  }
  clear_fifos(port);
  read_all(port);
  // All ones is what an address with nothing behind it commonly reads. At this point neither timer
  // nor interrupt is set up, so nothing has to be undone.
  if (!(port.flags & kern::PORT_BUGGY_UART) && serial_in(port, LSR) == 0xFF) {
    kern::log("ttyS%d: LSR safety check engaged!\n", port.line);
    return -ENODEV;
  }
  if (port.type == T_16850) {  // its trigger levels
    serial_out(port, LCR, LCR_EXTENDED);
    // Bit 7 is cleared first, so that the writes of 0x30 and 0xB0 differ in it alone and each is
    // followed by its own level.
    const uint8_t control = serial_in(port, 1) & 0x7F;
    serial_out(port, 1, control | 0x30);
    serial_out(port, 0, 0x60);
    serial_out(port, 1, control | 0xB0);
    serial_out(port, 0, 0x60);
    serial_out(port, LCR, 0);
  }

  if (port.irq == 0) {
    port.timer.start(kern::ticks() + poll_interval(port));
  } else if (const int error = link_irq_chain(port); error != 0) {
    return error;
  }
  // Clears LCR_DLAB as well; with it, the accesses to IER below would reach the divisor.
  serial_out(port, LCR, LCR_8_BITS);
  {
    const LockedIrq locked(port.lock);
    if (port.flags & kern::PORT_FOURPORT) {
      set_outputs(port, port.irq == 0 ? kern::LINE_OUT1 : 0, 0);
    } else {
      // On PC boards OUT2 connects the UART to its interrupt line, so a polled port doesn't ask
      // for it.
      set_outputs(port, port.irq != 0 ? kern::LINE_OUT2 : 0, 0);
    }
    // An empty transmitter should interrupt as soon as it may.
    serial_out(port, IER, IER_TX);
    // The test bypasses write_ier, so port.ier doesn't see it. If LSR reports an empty transmitter
    // and IIR still reports nothing, serial8250_start_tx must begin sending by itself.
    const uint8_t status = serial_in(port, LSR), interrupt = serial_in(port, IIR);
    serial_out(port, IER, 0);
    if ((status & LSR_TX_EMPTY) && (interrupt & IIR_NONE)) {
      port.quirks |= NO_TX_INTERRUPT;
    } else {
      port.quirks &= static_cast<uint16_t>(~NO_TX_INTERRUPT);
    }
  }
  write_ier(port, IER_RX | IER_LINE);
  if (port.flags & kern::PORT_FOURPORT) {
    kern::out8_pause(0x80, fourport_control(port));
    kern::in8_pause(fourport_control(port));
  }
  read_all(port);
  return 0;
}

void serial8250_shutdown(SerialPort* core) {
  Port& port = port_of(core);
  // The chip's interrupts go off first, while the port is still in its ring; it leaves the ring or
  // stops its timer last.
  write_ier(port, 0);
  {
    const LockedIrq locked(port.lock);
    if (port.flags & kern::PORT_FOURPORT) {
      kern::in8(fourport_control(port));
      set_outputs(port, kern::LINE_OUT1, 0);
    } else {
      set_outputs(port, 0, kern::LINE_OUT2);
    }
  }
  serial_out(port, LCR, serial_in(port, LCR) & static_cast<uint8_t>(~LCR_BREAK));
  clear_fifos(port);
  serial_in(port, RX);
  if (port.irq == 0) {
    port.timer.stop();
  } else {
    unlink_irq_chain(port);
  }
}

void serial8250_set_termios(SerialPort* core, const SerialSettings& settings,
                            const SerialSettings* previous) {
  Port& port = port_of(core);
  const uint8_t lcr = lcr_of(settings);
  const uint32_t baud = kern::get_baud_rate(port, settings, previous, 0, port.clock / 16);
  const uint32_t divisor = divisor_of(port, baud);
  uint8_t fcr = 0;
  if ((port.capabilities & HAS_FIFO) && port.fifo_size > 1) {
    // Below 2400 baud only the enable bit is set, without a higher trigger level, so that slow
    // characters don't wait for others to arrive.
    fcr = baud < 2400 ? FCR_ENABLE : uart_config[port.type].fcr;
    if (port.type == T_16750) fcr |= FCR_64_BYTES;  // its load and its time-out count on them
  }
  if ((port.capabilities & HAS_AUTO_FLOW) && port.fifo_size >= 32) {
    // Only the copy changes here; serial8250_set_mctrl at the end writes it to MCR.
    port.mcr = settings.rts_cts_flow ? port.mcr | MCR_AUTO_FLOW
                                     : port.mcr & static_cast<uint8_t>(~MCR_AUTO_FLOW);
  }

  const LockedIrq locked(port.lock);
  kern::update_timeout(&port, settings, baud);
  set_status_masks(port, settings);
  uint8_t ier = port.ier & static_cast<uint8_t>(~IER_MODEM);
  const bool watches_modem =
      (port.flags & kern::PORT_HARDPPS) || settings.rts_cts_flow || !settings.local;
  if (watches_modem && !(port.quirks & BAD_MODEM_STATUS)) ier |= IER_MODEM;
  if (port.capabilities & NEEDS_UNIT_BIT) ier |= IER_UNIT | IER_RX_TIMEOUT;
  write_ier(port, ier);
  if (port.capabilities & HAS_EFR) {
    serial_out(port, LCR, LCR_EXTENDED);
    serial_out(port, EFR, settings.rts_cts_flow ? EFR_AUTO_CTS : 0);
  }
  serial_out(port, LCR, port.capabilities & IS_NATSEMI ? LCR_BANK_2 : lcr | LCR_DLAB);
  serial_out(port, DLL, static_cast<uint8_t>(divisor));
  serial_out(port, DLM, static_cast<uint8_t>(divisor >> 8));
  // The 16750 accepts its 64-byte FIFO only while LCR_DLAB is set, as is_ti16750 relies on, so FCR
  // must be written before LCR goes back. Other chips get theirs afterwards.
  if (port.type == T_16750) serial_out(port, FCR, fcr);
  serial_out(port, LCR, lcr);
  port.lcr = lcr;
  if (port.type != T_16750) {
    if (fcr & FCR_ENABLE) serial_out(port, FCR, FCR_ENABLE);
    serial_out(port, FCR, fcr);
  }
  serial8250_set_mctrl(&port, port.modem_lines);
}

void serial8250_pm(SerialPort* core, unsigned state, unsigned previous) {
  Port& port = port_of(core);
  if (port.capabilities & HAS_SLEEP) {
    const auto write_efr = [&](uint8_t value) {
      if (!(port.capabilities & HAS_EFR)) return;
      serial_out(port, LCR, LCR_EXTENDED);
      serial_out(port, EFR, value);
      serial_out(port, LCR, 0);
    };
    write_efr(EFR_ENHANCED);
    // On chips with an EFR, the enhanced bit has to be on while IER_SLEEP changes. write_efr
    // leaves LCR at 0, so that offset 1 is IER here.
    serial_out(port, IER, state != 0 ? IER_SLEEP : 0);
    write_efr(0);
  }
  if (port.power_hook) port.power_hook(&port, state, previous);
}

}  // namespace uart8250

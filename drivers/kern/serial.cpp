/*
 * Keeps a terminal for each serial port and moves characters between programs and the port's
 * driver. What a program writes goes into a queue without a limit and from there into the port's
 * transmit ring, which the driver empties and asks to have refilled. Characters that arrive are
 * collected first and can be read only after the driver pushes them. A port must be added before
 * its terminal can be opened, and opening, suspending, resuming, closing and removing share one
 * pair of start and stop steps.
 */
#include "drivers/kern/serial.h"

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <deque>
#include <memory>
#include <utility>

#include "drivers/kern/internal.h"
#include "drivers/kern/machine.h"
#include "drivers/kern/time.h"

namespace kern {
namespace {

// With 255 bytes in the ring wake_writers refills it; with 256 it does nothing.
constexpr uint32_t HALF_FULL = 256;

/// A port as programs see it.
struct Terminal {
  SerialDriver* driver;
  SerialPort* port;
  bool is_open = false, is_suspended = false, is_hung_up = false;
  SerialSettings settings;
  std::deque<uint8_t> unsent;  ///< beyond what the ring takes
  // From insert_character; programs can't read these until push_characters moves them to
  // `received`.
  std::vector<std::pair<uint8_t, CharacterFlag>> inserted;
  std::vector<SerialCharacter> received;
};

// Holds pointers so that a Terminal keeps its address while others come and go: close_terminal
// uses one across its sleeps.
std::vector<std::unique_ptr<Terminal>> terminals;

Terminal* Find(const SerialPort* port) {
  for (const auto& terminal : terminals) {
    if (terminal->port == port) return terminal.get();
  }
  return nullptr;
}

Terminal* Find(int line) {
  for (const auto& terminal : terminals) {
    if (terminal->port->line == line) return terminal.get();
  }
  return nullptr;
}

// Takes the port's lock itself, so callers must not hold it. The remembered lines and the driver's
// change together under it.
void SetLines(SerialPort& port, uint32_t lines) {
  const LockedIrq locked(port.lock);
  port.modem_lines = lines;
  port.operations->set_mctrl(&port, lines);
}

/// Moves what waits into the ring, and tells the driver.
void FillRing(Terminal& terminal) {
  SerialPort& port = *terminal.port;
  const LockedIrq locked(port.lock);
  TransmitRing& ring = port.transmit;
  // One place stays free: with all 4096 filled, `head` would equal `tail` and the full ring would
  // look empty. It takes at most 4095 bytes, and the rest stays in `unsent`.
  while (!terminal.unsent.empty() && ring.count() < TransmitRing::SIZE - 1) {
    ring.bytes[ring.head] = terminal.unsent.front();
    ring.head = (ring.head + 1) % TransmitRing::SIZE;
    terminal.unsent.pop_front();
  }
  // A stopped port still gets its ring filled, but the driver isn't told to send.
  if (!ring.empty() && !port.is_stopped && !port.is_hardware_stopped)
    port.operations->start_tx(&port);
}

/// Gives the driver the terminal's settings, and looks whether the other side takes characters.
void Apply(Terminal& terminal, const SerialSettings* previous) {
  SerialPort& port = *terminal.port;
  const SerialSettings& settings = terminal.settings;
  port.has_cts_flow = settings.rts_cts_flow;
  port.checks_carrier = !settings.local;
  port.operations->set_termios(&port, settings, previous);
  {
    // The lock covers only this block, because FillRing takes it again and `set_termios` is called
    // without it.
    const LockedIrq locked(port.lock);
    const bool takes = port.operations->get_mctrl(&port) & LINE_CTS;
    port.is_hardware_stopped = settings.rts_cts_flow && !takes;
  }
  FillRing(terminal);
}

// DTR and RTS go up last, when the UART already has its settings. If `startup` fails, neither
// settings nor lines are touched.
int Start(Terminal& terminal) {
  SerialPort& port = *terminal.port;
  port.operations->pm(&port, 0, 3);
  if (const int error = port.operations->startup(&port); error != 0) return error;
  Apply(terminal, nullptr);
  SetLines(port, port.modem_lines | LINE_DTR | LINE_RTS);
  return 0;
}

void Stop(Terminal& terminal) {
  SerialPort& port = *terminal.port;
  SetLines(port, port.modem_lines & ~(LINE_DTR | LINE_RTS));
  port.operations->shutdown(&port);
  port.operations->pm(&port, 3, 0);
}

}  // namespace

int register_serial_driver(SerialDriver* driver, Place place) {
  if (acquisition_fails()) return -ENOMEM;
  take_note("serial driver", key_of(driver), driver->name, place);
  return 0;
}

void unregister_serial_driver(SerialDriver* driver) {
  for (const auto& terminal : terminals) {
    if (terminal->driver == driver) finding("line %d has a port still", terminal->port->line);
  }
  drop_note("serial driver", key_of(driver));
}

int add_serial_port(SerialDriver* driver, SerialPort* port, Place place) {
  // Both checks come before the terminal is stored, so an error leaves nothing to undo.
  if (acquisition_fails()) return -ENOMEM;
  if (Find(port->line)) return -EBUSY;
  terminals.push_back(std::make_unique<Terminal>());
  terminals.back()->driver = driver;
  terminals.back()->port = port;
  take_note("serial port", key_of(port), std::to_string(port->line), place);
  const bool is_there = port->io_base || port->mapped_base || port->physical_base;
  if (is_there && (port->flags & PORT_AUTOCONFIGURE)) {
    // If the driver finds nothing, the type stays 0 and open_terminal answers -EIO.
    port->type = 0;
    port->operations->config_port(port, 1);
  }
  if (port->type != 0) port->operations->pm(port, 3, 0);  // asleep until it is opened
  return 0;
}

int remove_serial_port(SerialDriver*, SerialPort* port) {
  Terminal* const terminal = Find(port);
  if (!terminal) return -EINVAL;
  // Shut down first, while the driver still has the port's resources; `release_port` gives them
  // up.
  if (terminal->is_open) Stop(*terminal);
  if (port->type != 0) port->operations->release_port(port);
  port->type = 0;
  drop_note("serial port", key_of(port));
  std::erase_if(terminals, [&](const auto& other) { return other.get() == terminal; });
  return 0;
}

bool is_same_port(const SerialPort& a, const SerialPort& b) {
  if (a.io_type != b.io_type) return false;
  switch (a.io_type) {
    case IO_PORT:
      return a.io_base == b.io_base;
    case IO_HUB6:
      return a.io_base == b.io_base && a.hub6 == b.hub6;
    default:
      return a.physical_base == b.physical_base;
  }
}

int suspend_serial_port(SerialDriver*, SerialPort* port) {
  Terminal* const terminal = Find(port);
  // A second suspend does nothing. `is_open` stays as it was, which tells resume_serial_port
  // whether to start the port again.
  if (!terminal || std::exchange(terminal->is_suspended, true)) return 0;
  if (terminal->is_open) Stop(*terminal);
  return 0;
}

int resume_serial_port(SerialDriver*, SerialPort* port) {
  Terminal* const terminal = Find(port);
  if (!terminal || !std::exchange(terminal->is_suspended, false)) return 0;
  return terminal->is_open ? Start(*terminal) : 0;
}

uint32_t get_baud_rate(const SerialPort&, const SerialSettings& settings,
                       const SerialSettings* previous, uint32_t least, uint32_t most) {
  const auto fits = [&](uint32_t baud) { return baud != 0 && baud >= least && baud <= most; };
  if (fits(settings.baud)) return settings.baud;
  if (previous && fits(previous->baud)) return previous->baud;
  // Neither rate fits, so 9600 is moved into the limits: with 19200 to 115200 the answer is 19200.
  // Limits of 0 count as 1, which keeps the result above 0.
  return std::clamp(9600u, std::max(least, 1u), std::max(most, 1u));
}

uint32_t get_divisor(const SerialPort& port, uint32_t baud) {
  // Adding half of the denominator rounds to the nearest divisor: a clock of 1843200 at 115200
  // baud gives 2764800 / 1843200, thus 1. `baud` must not be 0.
  return std::max(1u, (port.clock + 8 * baud) / (16 * baud));
}

void update_timeout(SerialPort* port, const SerialSettings& settings, uint32_t baud) {
  // The 2 is the start bit and the first stop bit, so 8 data bits without parity make 10 bits a
  // character.
  const auto bits =
      static_cast<uint32_t>(settings.data_bits + 2 + settings.two_stop_bits + settings.parity);
  // Multiplies before it divides, to keep fractions: 16 characters of 10 bits at 9600 baud take a
  // sixtieth of a second, and a fiftieth is added as a margin.
  port->timeout = TICKS_PER_SECOND * bits * port->fifo_size / baud + TICKS_PER_SECOND / 50;
}

void insert_character(SerialPort* port, uint8_t character, CharacterFlag flag) {
  if (Terminal* const terminal = Find(port)) terminal->inserted.emplace_back(character, flag);
}

void push_characters(SerialPort* port) {
  if (port->lock.is_locked()) finding("characters are pushed up with the port's lock held");
  Terminal* const terminal = Find(port);
  if (!terminal) return;
  for (const auto& [character, flag] : terminal->inserted)
    terminal->received.push_back({character, flag});
  terminal->inserted.clear();
}

void handle_attention_key(SerialPort*) {}

void wake_writers(SerialPort* port) {
  // FillRing takes the port's lock, which the caller may hold, so a process of its own does the
  // work. It looks the terminal up again, since the port may be gone by then.
  start_process([port] {
    Terminal* const terminal = Find(port);
    if (terminal && terminal->is_open && port->transmit.count() < HALF_FULL) FillRing(*terminal);
  });
}

void wake_carrier_waiters(SerialPort*) {}
void wake_status_waiters(SerialPort*) {}

void hang_up(SerialPort* port) {
  if (Terminal* const terminal = Find(port)) terminal->is_hung_up = true;
}

// What the loader calls.

int open_terminal(int line) {
  Terminal* const terminal = Find(line);
  if (!terminal) return -ENODEV;
  // Opens aren't counted: opening twice succeeds, and the first close shuts the port.
  if (terminal->is_open) return 0;
  if (terminal->port->type == 0) return -EIO;  // no UART was found there
  terminal->port->transmit.head = terminal->port->transmit.tail = 0;
  if (const int error = Start(*terminal); error != 0) return error;
  terminal->is_open = true;
  terminal->is_hung_up = false;
  return 0;
}

int close_terminal(int line) {
  Terminal* const terminal = Find(line);
  if (!terminal || !terminal->is_open) return -EIO;
  SerialPort& port = *terminal->port;
  // What was written is sent, as long as the other side takes some of it.
  const auto left = [&] { return terminal->unsent.size() + port.transmit.count(); };
  // Goes on only while each wait gets something sent. If 5000 bytes shrink to 3000 it waits again;
  // if 3000 are still there after that, it gives up.
  for (size_t before = 0; left() > 0 && left() != before;) {
    before = left();
    sleep_until([&] { return left() == 0; }, 30'000'000, "closing a terminal", Place::current());
  }
  // An empty ring isn't enough: the UART may still hold the last characters, and Stop would cut
  // them off.
  sleep_until([&] { return port.operations->tx_empty(&port); }, uint64_t{port.timeout} * 2000,
              "closing a terminal", Place::current());
  Stop(*terminal);
  terminal->is_open = false;
  // Otherwise the next open would send these leftovers; the ring itself is reset there.
  terminal->unsent.clear();
  return 0;
}

int set_terminal(int line, const SerialSettings& settings) {
  Terminal* const terminal = Find(line);
  if (!terminal || !terminal->is_open) return -EIO;
  // The old settings go along so that a driver can fall back on their rate, as get_baud_rate does.
  const SerialSettings previous = std::exchange(terminal->settings, settings);
  Apply(*terminal, &previous);
  return 0;
}

int write_terminal(int line, const std::string& text) {
  Terminal* const terminal = Find(line);
  if (!terminal || !terminal->is_open || terminal->is_hung_up) return -EIO;
  // Takes the whole text at once and never waits for room, however much is queued already.
  terminal->unsent.insert(terminal->unsent.end(), text.begin(), text.end());
  FillRing(*terminal);
  return 0;
}

int read_terminal(int line, std::vector<SerialCharacter>& characters) {
  Terminal* const terminal = Find(line);
  if (!terminal || !terminal->is_open) return -EIO;
  // Replaces what the caller had in `characters` and empties the queue. Without input the result
  // is empty and still a success.
  characters = std::exchange(terminal->received, {});
  return 0;
}

}  // namespace kern

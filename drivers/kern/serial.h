// Serial ports: the terminals that programs open, and what drives their UARTs.
#pragma once

#include <cstddef>
#include <cstdint>

#include "drivers/kern/device.h"
#include "drivers/kern/lock.h"
#include "drivers/kern/place.h"

namespace kern {

struct SerialPort;

/// What the port's user wants.
struct SerialSettings {
  uint32_t baud = 9600;
  int data_bits = 8;
  bool two_stop_bits = false;
  bool parity = false, odd_parity = false, stick_parity = false;
  bool rts_cts_flow = false;
  bool local = false;  ///< the carrier doesn't matter
  bool receives = true;
  // What becomes of bad characters.
  bool checks_input_parity = false, marks_parity = false;
  bool ignores_parity = false;
  bool ignores_break = false, break_interrupts = false;
};

/// Characters that wait to be sent. Empty when both indexes are equal; they wrap at SIZE.
struct TransmitRing {
  static constexpr uint32_t SIZE = 4096;
  uint8_t bytes[SIZE];
  uint32_t head, tail;
  bool empty() const { return head == tail; }
  uint32_t count() const { return (head - tail) % SIZE; }
  uint8_t take() {
    const uint8_t byte = bytes[tail];
    tail = (tail + 1) % SIZE;
    return byte;
  }
};

/// What came, and how it came.
struct SerialCounters {
  uint32_t received, sent, breaks, parity_errors, framing_errors, overruns;
  uint32_t rings, dsr, carriers, cts;
};

// Modem lines: those that we set, and those that the other side does.
constexpr uint32_t LINE_DTR = 0x002, LINE_RTS = 0x004, LINE_OUT1 = 0x2000, LINE_OUT2 = 0x4000,
                   LINE_LOOP = 0x8000;
constexpr uint32_t LINE_CTS = 0x020, LINE_CARRIER = 0x040, LINE_RING = 0x080, LINE_DSR = 0x100;

// SerialPort::flags
constexpr uint32_t PORT_FOURPORT = 0x02, PORT_ATTENTION_KEY = 0x04, PORT_SKIP_TEST = 0x40,
                   PORT_HARDPPS = 0x800, PORT_BUGGY_UART = 0x4000, PORT_MAGIC_DIVISORS = 0x10000,
                   PORT_SHARE_IRQ = 0x1000000, PORT_AUTOCONFIGURE = 0x10000000,
                   PORT_MAP_MEMORY = 0x80000000;

enum SerialIoType : uint8_t { IO_PORT, IO_HUB6, IO_MEM, IO_MEM32, IO_AU, IO_TSI };

/// Called with the port's lock held, unless it says otherwise. Null for what the driver hasn't.
struct SerialOperations {
  bool (*tx_empty)(SerialPort* port);  ///< without the lock
  void (*set_mctrl)(SerialPort* port, uint32_t lines);
  uint32_t (*get_mctrl)(SerialPort* port);
  void (*stop_tx)(SerialPort* port);
  void (*start_tx)(SerialPort* port);
  void (*stop_rx)(SerialPort* port);
  void (*enable_ms)(SerialPort* port);
  // Without the lock.
  void (*break_ctl)(SerialPort* port, int state);
  int (*startup)(SerialPort* port);
  void (*shutdown)(SerialPort* port);
  void (*set_termios)(SerialPort* port, const SerialSettings& settings,
                      const SerialSettings* previous);
  void (*pm)(SerialPort* port, unsigned state, unsigned previous);
  const char* (*type)(SerialPort* port);
  void (*release_port)(SerialPort* port);
  int (*request_port)(SerialPort* port);
  /// `flags`: 1 find out the type, 2 the interrupt line.
  void (*config_port)(SerialPort* port, int flags);
  /// Whether a user may set this type, line and base rate. 0 or a negative error number.
  int (*verify_port)(SerialPort* port, int type, int irq, uint32_t base_rate);
};

struct SerialPort {
  SpinLock lock;
  uint32_t io_base = 0;
  uintptr_t mapped_base = 0;
  uint32_t physical_base = 0;
  int irq = 0;
  uint32_t clock = 0;
  uint32_t fifo_size = 0;
  uint8_t pending_character = 0;  ///< for flow control; 0: none
  uint8_t register_shift = 0;
  SerialIoType io_type = IO_PORT;
  uint8_t hub6 = 0;
  uint32_t read_status_mask = 0, ignore_status_mask = 0;
  uint32_t flags = 0;
  uint32_t modem_lines = 0;  ///< that we have set
  uint32_t timeout = 0;      ///< ticks for a FIFO of characters
  int type = 0;
  int line = 0;
  const SerialOperations* operations = nullptr;
  Device* device = nullptr;
  SerialCounters counters = {};
  // Ours, for the driver to read.
  TransmitRing transmit = {};
  bool is_stopped = false;           ///< by a character
  bool is_hardware_stopped = false;  ///< by the modem's lines
  bool checks_carrier = false, has_cts_flow = false;
};

struct SerialDriver {
  const char* name;
  const char* device_name;  ///< "ttyS": its ports are ttyS0, ttyS1, ...
  int major, first_minor, count;
};

/// 0, or a negative error number.
int register_serial_driver(SerialDriver* driver, Place place = Place::current());
void unregister_serial_driver(SerialDriver* driver);
/// Configures the port if its flags want that.
int add_serial_port(SerialDriver* driver, SerialPort* port, Place place = Place::current());
/// Hangs its user up first.
int remove_serial_port(SerialDriver* driver, SerialPort* port);
/// Whether both mean the same hardware.
bool is_same_port(const SerialPort& a, const SerialPort& b);
int suspend_serial_port(SerialDriver* driver, SerialPort* port);
int resume_serial_port(SerialDriver* driver, SerialPort* port);

/// The wanted rate within the limits, or the one before. Never 0.
uint32_t get_baud_rate(const SerialPort& port, const SerialSettings& settings,
                       const SerialSettings* previous, uint32_t least, uint32_t most);
uint32_t get_divisor(const SerialPort& port, uint32_t baud);
void update_timeout(SerialPort* port, const SerialSettings& settings, uint32_t baud);

enum CharacterFlag : uint8_t { CHAR_NORMAL, CHAR_BREAK, CHAR_FRAME, CHAR_PARITY, CHAR_OVERRUN };
void insert_character(SerialPort* port, uint8_t character, CharacterFlag flag);
/// Hands the inserted ones to the reader; not with the port's lock.
void push_characters(SerialPort* port);
/// The user has pressed a key that the kernel itself obeys.
void handle_attention_key(SerialPort* port);
/// The ring has room again.
void wake_writers(SerialPort* port);
void wake_carrier_waiters(SerialPort* port);
void wake_status_waiters(SerialPort* port);
void hang_up(SerialPort* port);

}  // namespace kern

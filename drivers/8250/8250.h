// Serial ports with an 8250 or one of its many descendants.
#pragma once

#include <initializer_list>

#include "drivers/kern/device.h"
#include "drivers/kern/list.h"
#include "drivers/kern/lock.h"
#include "drivers/kern/module.h"
#include "drivers/kern/serial.h"
#include "drivers/kern/time.h"

namespace uart8250 {

constexpr int MOST_PORTS = 4;

/// By their number; several are others when they are written, or with a bit of LCR set.
enum Register : uint32_t {
  RX = 0,
  TX = 0,
  DLL = 0,  ///< divisor, with LCR_DLAB
  DLM = 1,
  IER = 1,
  IIR = 2,
  FCR = 2,  ///< written
  EFR = 2,  ///< with LCR 0xBF
  LCR = 3,
  MCR = 4,
  LSR = 5,
  MSR = 6,
  SCR = 7,
  // 16C950: an index is written to SCR, and its register is at LSR.
  ICR = 5
};
enum IndexedRegister : uint8_t {
  ACR = 0x00,
  ID1 = 0x08,
  ID2 = 0x09,
  ID3 = 0x0A,
  REV = 0x0B,
  CSR = 0x0C
};

constexpr uint8_t IER_RX = 0x01, IER_TX = 0x02, IER_LINE = 0x04, IER_MODEM = 0x08, IER_SLEEP = 0x10,
                  IER_UNIT = 0x40, IER_RX_TIMEOUT = 0x10;
constexpr uint8_t IIR_NONE = 0x01, IIR_CAUSE = 0x0F, IIR_TX_ROOM = 0x02;
constexpr uint8_t FCR_ENABLE = 0x01, FCR_CLEAR = 0x06, FCR_64_BYTES = 0x20;
constexpr uint8_t LCR_8_BITS = 0x03, LCR_STOP = 0x04, LCR_PARITY = 0x08, LCR_EVEN = 0x10,
                  LCR_STICK = 0x20, LCR_BREAK = 0x40, LCR_DLAB = 0x80, LCR_EXTENDED = 0xBF,
                  LCR_BANK_2 = 0xE0;
constexpr uint8_t MCR_DTR = 0x01, MCR_RTS = 0x02, MCR_OUT1 = 0x04, MCR_OUT2 = 0x08, MCR_LOOP = 0x10,
                  MCR_AUTO_FLOW = 0x20;
constexpr uint8_t LSR_READY = 0x01, LSR_OVERRUN = 0x02, LSR_PARITY = 0x04, LSR_FRAMING = 0x08,
                  LSR_BREAK = 0x10, LSR_TX_ROOM = 0x20, LSR_TX_EMPTY = 0x40;
constexpr uint8_t MSR_CTS_CHANGED = 0x01, MSR_DSR_CHANGED = 0x02, MSR_RING_ENDED = 0x04,
                  MSR_CARRIER_CHANGED = 0x08, MSR_ANY_CHANGED = 0x0F, MSR_CTS = 0x10,
                  MSR_DSR = 0x20, MSR_RING = 0x40, MSR_CARRIER = 0x80;
constexpr uint8_t EFR_ENHANCED = 0x10, EFR_AUTO_CTS = 0x80;
constexpr uint8_t ACR_TX_OFF = 0x02, ACR_READ_INDEXED = 0x40;

enum Capability : uint16_t {
  HAS_FIFO = 0x100,
  HAS_EFR = 0x200,
  HAS_SLEEP = 0x400,
  HAS_AUTO_FLOW = 0x800,
  NEEDS_UNIT_BIT = 0x1000,
  IS_NATSEMI = 0x08
};
enum Quirk : uint16_t { NO_ZERO_DIVISOR = 1, NO_TX_INTERRUPT = 2, BAD_MODEM_STATUS = 4 };

/// By the kernel's numbers of UART types.
enum Type : int {
  UNKNOWN,
  T_8250,
  T_16450,
  T_16550,
  T_16550A,
  T_CIRRUS,
  T_16650,
  T_16650V2,
  T_16750,
  T_STARTECH,
  T_16C950,
  T_16654,
  T_16850,
  T_RSA,
  T_NS16550A,
  T_XSCALE,
  TYPE_COUNT
};
struct TypeConfig {
  const char* name;
  uint32_t fifo_size, load_size;
  uint8_t fcr;
  uint16_t capabilities;
};
extern const TypeConfig uart_config[TYPE_COUNT];

/// The kernel's record comes first, so that its pointers are ours too.
struct Port : kern::SerialPort {
  kern::Timer timer;   ///< in place of an interrupt
  Port* next_on_line;  ///< the ring of ports that share an interrupt
  uint16_t capabilities, quirks;
  uint32_t load_size;          ///< characters for each transmit interrupt
  uint8_t acr, ier, lcr, mcr;  ///< as they were written
  uint8_t mcr_mask = 0xFF, mcr_force = 0;
  void (*power_hook)(kern::SerialPort* port, unsigned state, unsigned previous);
};
inline Port& port_of(kern::SerialPort* port) { return *static_cast<Port*>(port); }

// 8250.cpp

uint8_t serial_in(const Port& port, uint32_t place);
void serial_out(const Port& port, uint32_t place, uint8_t value);
uint8_t read_indexed(Port& port, IndexedRegister place);
void write_indexed(Port& port, IndexedRegister place, uint8_t value);
/// Reads every register whose reading ends an interrupt.
void read_all(const Port& port);
/// Enables the FIFOs, empties them and turns them off again.
void clear_fifos(const Port& port);

// detect.cpp

/// Finds out what is there; leaves `type` as it is when nothing answers.
void autoconfig(Port& port);
/// 0 when none answers.
int autoconfig_irq(Port& port);
/// The interrupt control of boards with four ports.
uint32_t fourport_control(const Port& port);

// operations.cpp

void init_chains();
void serial8250_timeout(void* port);
bool serial8250_tx_empty(kern::SerialPort* port);
void serial8250_set_mctrl(kern::SerialPort* port, uint32_t lines);
uint32_t serial8250_get_mctrl(kern::SerialPort* port);
void serial8250_stop_tx(kern::SerialPort* port);
void serial8250_start_tx(kern::SerialPort* port);
void serial8250_stop_rx(kern::SerialPort* port);
void serial8250_enable_ms(kern::SerialPort* port);
void serial8250_break_ctl(kern::SerialPort* port, int state);
int serial8250_startup(kern::SerialPort* port);
void serial8250_shutdown(kern::SerialPort* port);
void serial8250_set_termios(kern::SerialPort* port, const kern::SerialSettings& settings,
                            const kern::SerialSettings* previous);
void serial8250_pm(kern::SerialPort* port, unsigned state, unsigned previous);

}  // namespace uart8250

/// What boards say of their ports; a list ends with an entry without flags.
struct plat_serial8250_port {
  uint32_t io_base = 0;
  uintptr_t mapped_base = 0;
  uint32_t physical_base = 0;
  int irq = 0;
  uint32_t clock = 0;
  uint8_t register_shift = 0;
  kern::SerialIoType io_type = kern::IO_PORT;
  uint8_t hub6 = 0;
  uint32_t flags = 0;
};

// For other drivers. The line, or a negative error number.
KERN_EXPORT int serial8250_register_port(kern::SerialPort* port);
KERN_EXPORT void serial8250_unregister_port(int line);
KERN_EXPORT void serial8250_suspend_port(int line);
KERN_EXPORT void serial8250_resume_port(int line);
/// Before the module is initialised.
KERN_EXPORT int early_serial_setup(kern::SerialPort* port);

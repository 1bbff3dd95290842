// The Intel i82596 Ethernet controller of Apricot boards. It works in our memory: it follows a
// chain of commands, and fills a ring of receive buffers. Ports only call its attention.

#include "drivers/kern/io.h"
#include "drivers/kern/irq.h"
#include "drivers/kern/lock.h"
#include "drivers/kern/memory.h"
#include "drivers/kern/module.h"
#include "drivers/kern/net.h"
#include "drivers/kern/time.h"
#include "drivers/kern/undo.h"

KERN_MODULE_INFO("description", "i82596 driver");
KERN_MODULE_INFO("license", "GPL");

namespace {

using kern::Frame;
using kern::NetDevice;
using kern::NetStatistics;

// Of the bits named in DebugMask, the default 6 contains only PROBE. A negative debug means that
// it was not given, and then i596_debug stays as it is.
int i596_debug = 6, irq = 10, debug = -1;
KERN_PARAMETER(i596_debug, 0, "i82596 debug mask");
KERN_PARAMETER(irq, 0, "Apricot IRQ number");
KERN_PARAMETER(debug, 0, "i82596 debug mask");

enum DebugMask : int {
  INIT = 0x0001,
  PROBE = 0x0002,
  ERRORS = 0x0008,
  MULTICAST = 0x0010,
  CABLE_TEST = 0x0020,
  OPENING = 0x0040,
  RESETS = 0x0080,
  ADDING = 0x0100,
  STATUS = 0x0200,
  TX_CALLS = 0x0400,
  RX_ADDRESSES = 0x0800,
  TX_ADDRESSES = 0x1000,
  RX_RING = 0x2000,
  INTERRUPTS = 0x4000,
  STRUCTURES = 0x8000
};
bool traces(DebugMask mask) { return i596_debug & mask; }

// The board.
constexpr uint32_t IO_BASE = 0x300, PORTS = 17;
constexpr int IO_IRQ = 10;
// The highest offset is 0x10, which is why 17 ports are claimed, 0x300 to 0x310.
constexpr uint32_t CHIP_PORT = 0, ATTENTION = 4, PROM = 8, BOARD_CONTROL = 0x0F, BOARD_LATCH = 0x10;
constexpr uint32_t PORT_RESET = 0, PORT_NEW_SCP = 2;  // beside the address

// The control block's status and command.
constexpr uint16_t COMMAND_DONE = 0x8000, FRAME_RECEIVED = 0x4000, COMMANDS_STOPPED = 0x2000,
                   RECEIVER_STOPPED = 0x1000, ALL_EVENTS = 0xF000;
// These lie below the event bits, so that one command word can acknowledge events and start a
// unit: 0xA000 with START_COMMANDS is 0xA100.
constexpr uint16_t START_COMMANDS = 0x0100, START_RECEIVER = 0x0010, ABORT_BOTH = 0x0440;

// Commands.
enum CommandType : uint16_t {
  // The types fit into the low three bits, which is_type compares; the flags below lie above them.
  // No type is 0, because a command word of 0 marks a command as free.
  SET_ADDRESS = 1,
  CONFIGURE = 2,
  SET_MULTICAST = 3,
  TRANSMIT = 4,
  TEST_CABLE = 5
};
// The chip stops after a command with END_OF_LIST, even when its link leads on to another one.
constexpr uint16_t FLEXIBLE = 0x0008, INTERRUPT_DONE = 0x2000, SUSPEND = 0x4000,
                   END_OF_LIST = 0x8000;
// Both the commands and the received frames report with these bits.
constexpr uint16_t COMPLETE = 0x8000, OK = 0x2000;  // status

// Stands for no link, and in a receive frame for no buffer attached.
constexpr uint32_t NO_ADDRESS = 0xFFFFFFFF;
// TX_RING is also the number of frames that can wait for the chip at once, since a frame holds its
// slot until its command is finished.
constexpr int RING = 16, TX_RING = 64, MAX_MULTICAST = 64;
// A received frame of up to COPY_BREAK bytes is copied, so that its large buffer can stay in the
// ring. SHORTEST is the least length of an Ethernet frame without its checksum.
constexpr uint32_t BUFFER_SIZE = 1536, COPY_BREAK = 100, SHORTEST = 60;
// The two flags share a word with the length. For example 0xC05A has both set, and 0xC05A & COUNT
// is 0x5A, a frame of 90 bytes.
constexpr uint16_t END_OF_FRAME = 0x8000, FILLED = 0x4000, COUNT = 0x3FFF;

// What the chip reads and writes. Links are bus addresses.

struct CommandHeader {
  uint32_t unused;
  // Volatile because the chip writes it while we poll.
  volatile uint16_t status;
  // Type and flags. It is also our mark of ownership: nonzero from the time that the command is
  // filled in until it is finished or given up.
  uint16_t command;
  uint32_t next;  ///< of the next command's status
};
struct AddressCommand {
  CommandHeader header;
  // Six bytes are filled in; eight keep the size of the structure a multiple of four.
  uint8_t address[8];
};
struct ConfigureCommand {
  CommandHeader header;
  uint8_t bytes[16];
};
struct CableTestCommand {
  CommandHeader header;
  volatile uint16_t result;
  uint16_t unused;
};
struct MulticastCommand {
  CommandHeader header;
  uint16_t size;
  // Six bytes for each address, without gaps: 64 of them take 384 bytes.
  uint8_t addresses[MAX_MULTICAST * 6];
  uint16_t unused;
};
struct TransmitCommand {
  CommandHeader header;
  uint32_t buffer;
  uint16_t size, pad;
  uint32_t unused;
};
struct TransmitBuffer {
  uint16_t size, pad;
  // The address of the frame's own data: the chip reads it from there, so the frame must live
  // until the command is done.
  uint32_t next, data;
};
struct ReceiveFrame {
  volatile uint16_t status;
  uint16_t command;
  // The chip stores in `buffer` which receive buffer it began to fill, and i596_rx compares that
  // with the one it expects.
  uint32_t next, buffer;
  uint16_t count, size;
  uint32_t unused[2];
};
struct ReceiveBuffer {
  // Length and flags, written by the chip. We set it to 0 before the buffer is used again.
  volatile uint16_t count;
  uint16_t reserved;
  uint32_t next, data;
  uint16_t size, reserved_2;
  uint32_t unused[4];
};
static_assert(sizeof(CommandHeader) == 12 && sizeof(MulticastCommand) == 400 &&
              sizeof(TransmitCommand) == 24 && sizeof(TransmitBuffer) == 12 &&
              sizeof(ReceiveFrame) == 24 && sizeof(ReceiveBuffer) == 32);

/// All of it, in one page.
struct SharedArea {
  // The chip finds the rest from here: `pointer` leads to `busy`, and the word after that one to
  // the control block.
  uint32_t system_bus, reserved, pointer;  // the system configuration pointer
  volatile uint32_t busy;                  // the intermediate pointer
  uint32_t control_block;
  volatile uint16_t status, command;  // the control block
  uint32_t commands, frames;
  uint32_t errors[6];
  uint32_t timers;
  AddressCommand set_address;
  ConfigureCommand configure;
  CableTestCommand cable_test;
  MulticastCommand multicast;
  // Fills the gap from 524 to 648, where the receive frames begin. Up to the end of the transmit
  // buffers it makes 3848 bytes.
  uint32_t unused[31];
  ReceiveFrame rx_frames[RING];
  ReceiveBuffer rx_buffers[RING];
  TransmitCommand tx_commands[TX_RING];
  TransmitBuffer tx_buffers[TX_RING];
};
static_assert(sizeof(SharedArea) <= kern::PAGE_SIZE && offsetof(SharedArea, status) == 20 &&
              offsetof(SharedArea, set_address) == 60 && offsetof(SharedArea, multicast) == 124 &&
              offsetof(SharedArea, rx_frames) == 648);

constexpr uint8_t INIT_SETUP[14] = {0x8E, 0xC8, 0x80, 0x2E, 0x00, 0x60, 0x00,
                                    0xF2, 0x00, 0x00, 0x40, 0xFF, 0x00, 0x7F};
constexpr int PROMISCUOUS_BYTE = 8, MULTICAST_BYTE = 11;
constexpr uint8_t PROMISCUOUS_BIT = 0x01, NOT_ALL_MULTICAST = 0x20;

/// What only we need of the device.
struct i596_private {
  SharedArea* shared;
  uint32_t address;  ///< of `shared`, for the chip
  // The frame at an index belongs to the receive buffer with the same index, whose `data` points
  // into it. The two must change together, as give_buffer does.
  Frame* rx_frames[RING];
  // Owned from i596_start_xmit until free_transmit; null where nothing is waiting.
  Frame* tx_frames[TX_RING];
  /// The commands that the chip has, in order.
  CommandHeader* queue[TX_RING + 8];
  int queue_length;
  // Receive frames and receive buffers advance separately, because a frame that failed may not
  // have filled a buffer.
  int next_rx_frame, next_rx_buffer, next_tx;
  NetStatistics stats;
  kern::SpinLock lock;  ///< guards the control block, the chain and the attention port
};

i596_private& private_of(const NetDevice* device) {
  return *static_cast<i596_private*>(device->private_data);
}

// The place must lie inside the shared page. A command is linked by the address of its status, 4
// bytes into it: for `set_address` at offset 60 that is our bus address plus 64.
uint32_t address_of(const i596_private& own, const volatile void* place) {
  const auto offset = static_cast<const volatile uint8_t*>(place) -
                      reinterpret_cast<const volatile uint8_t*>(own.shared);
  return own.address + static_cast<uint32_t>(offset);
}

// The chip's attention.

void CA(const NetDevice* device) { kern::out16(0, device->base + ATTENTION); }

// The port is 32 bits wide and takes the low half first. An address 0x00123000 with PORT_NEW_SCP
// goes out as 0x3002 and then 0x0012.
void write_port(const NetDevice* device, uint32_t value) {
  kern::out16(static_cast<uint16_t>(value), device->base + CHIP_PORT);
  kern::out16(static_cast<uint16_t>(value >> 16), device->base + CHIP_PORT + 2);
}

void clear_latch(const NetDevice* device) {
  // The value is thrown away; the access is made for its effect on the board.
  kern::in8(device->base + BOARD_LATCH);
  kern::out8(4, device->base + BOARD_CONTROL);
}

// About 1 ms and 10 ms. They are spent spinning, partly with the lock held.
constexpr int SHORT_WAIT = 99, LONG_WAIT = 999;  // polls of 10 us
// About 100 ms. 64 frames of 1514 bytes last about 77.5 ms at 10 Mbit/s.
constexpr int RING_WAIT = 9'999;                 // until a full ring is sent

/// False, after saying so, when the chip doesn't take the control block's command.
bool wait_cmd(const NetDevice* device, int polls, const char* reason) {
  // The chip clears the command word once it has taken it. A new command must not be written
  // before that, or the old one would be lost.
  const SharedArea& shared = *private_of(device).shared;
  while (shared.command && polls-- > 0) kern::delay_microseconds(10);
  // Tested again, so that a command taken during the last delay still counts as success.
  if (!shared.command) return true;
  kern::log("<3>%s: %s, status %4.4x, cmd %4.4x.\n", device->name, reason, shared.status,
            shared.command);
  return false;
}

// Used at the start only: the chip clears `busy` when it has read where the control block is.
bool wait_istat(const NetDevice* device, int polls, const char* reason) {
  const SharedArea& shared = *private_of(device).shared;
  while (shared.busy && polls-- > 0) kern::delay_microseconds(10);
  if (!shared.busy) return true;
  kern::log("<3>%s: %s, status %4.4x, cmd %4.4x.\n", device->name, reason, shared.status,
            shared.command);
  return false;
}

// Needs the 14 bytes of an Ethernet header. The source, bytes 6 to 11, is printed before the
// destination.
void print_eth(const uint8_t* frame, const char* what) {
  kern::log("<7>i596 %p, ", static_cast<const void*>(frame));
  for (int i = 6; i < 12; ++i) kern::log(" %02X", frame[i]);
  kern::log(" -->");
  for (int i = 0; i < 6; ++i) kern::log(" %02X", frame[i]);
  kern::log(" %02X%02X, %s\n", frame[12], frame[13], what);
}

// Receive rings.

void remove_rx_bufs(i596_private& own) {
  // Works on a half-filled ring as well, since empty places are null, and can be repeated.
  for (Frame*& frame : own.rx_frames) {
    if (frame) kern::free_frame(frame);
    frame = nullptr;
  }
}

/// Gives a descriptor a new frame to fill. False when there is no memory.
bool give_buffer(i596_private& own, int index) {
  Frame* const frame = kern::allocate_frame(BUFFER_SIZE);
  // Nothing has been changed yet, so on failure the descriptor keeps its old frame and stays
  // usable.
  if (!frame) return false;
  own.rx_frames[index] = frame;
  own.shared->rx_buffers[index].data = kern::bus_address(frame->data);
  return true;
}

bool init_rx_bufs(i596_private& own) {
  SharedArea& shared = *own.shared;
  for (int i = 0; i < RING; ++i) {
    if (!give_buffer(own, i)) {
      // Gives back the frames of the earlier rounds, so the caller has nothing to free after a
      // failure.
      remove_rx_bufs(own);
      return false;
    }
    shared.rx_buffers[i].count = 0;
    shared.rx_buffers[i].size = BUFFER_SIZE;
    // The remainder closes the ring: the buffer after 15 is 0.
    shared.rx_buffers[i].next = address_of(own, &shared.rx_buffers[(i + 1) % RING]);
    shared.rx_frames[i].next = address_of(own, &shared.rx_frames[(i + 1) % RING]);
  }
  return true;
}

/// All descriptors are empty, and the last one ends the ring.
void rebuild_rx_bufs(i596_private& own) {
  SharedArea& shared = *own.shared;
  // The links and the data addresses from init_rx_bufs stay; only what the chip changes is put
  // back. The chip must not be receiving meanwhile.
  for (ReceiveFrame& frame : shared.rx_frames) {
    frame.status = 0;
    frame.count = 0;
    frame.buffer = NO_ADDRESS;
    frame.command = FLEXIBLE;
  }
  for (ReceiveBuffer& buffer : shared.rx_buffers) buffer.count = 0;
  shared.rx_frames[RING - 1].command = END_OF_LIST | FLEXIBLE;
  own.next_rx_frame = own.next_rx_buffer = 0;
  shared.frames = address_of(own, &shared.rx_frames[0]);
  // Only the first frame gets a buffer from us. The chip attaches the following buffers to the
  // other frames as it goes.
  shared.rx_frames[0].buffer = address_of(own, &shared.rx_buffers[0]);
}

/// Hands a filled buffer up, or a copy of a short one.
void take_frame(NetDevice* device, int index, uint32_t length) {
  i596_private& own = private_of(device);
  Frame* const filled = own.rx_frames[index];
  Frame* frame = nullptr;
  if (length > COPY_BREAK) {
    // The ring gets its new frame before the filled one is given away. Without memory the packet
    // is dropped instead, and the old frame remains, so the ring never has a hole.
    if (give_buffer(own, index)) {
      frame = filled;
      kern::append(frame, length);
    }
  } else if ((frame = kern::allocate_frame(length + 2))) {
    // Two bytes in front of the 14 of the Ethernet header put what follows it on a multiple of
    // four. The allocation above includes them.
    kern::reserve(frame, 2);
    uint8_t* const data = kern::append(frame, length);
    for (uint32_t i = 0; i < length; ++i) data[i] = filled->data[i];
  }
  if (!frame) {
    kern::log("<4>%s: i596_rx Memory squeeze, dropping packet.\n", device->name);
    ++own.stats.rx_dropped;
    return;
  }
  frame->device = device;
  // The data must be in the frame by now, as the protocol is taken from its header.
  frame->protocol = kern::ethernet_protocol(frame);
  kern::receive_frame(frame);
  device->last_receive = kern::ticks();
  ++own.stats.rx_packets;
  // Uses the length noted before, since the frame is no longer ours after receive_frame.
  own.stats.rx_bytes += length;
}

void count_rx_error(NetDevice* device, uint16_t status) {
  NetStatistics& stats = private_of(device).stats;
  if (traces(ERRORS)) kern::log("<7>%s: Error, rfd.stat = 0x%04x\n", device->name, status);
  ++stats.rx_errors;
  // One frame can raise several of these counters, but `rx_errors` only once.
  if (status & 0x0001) ++stats.collisions;
  if (status & (0x0080 | 0x1000)) ++stats.rx_length_errors;
  if (status & 0x0100) ++stats.rx_over_errors;
  if (status & 0x0200) ++stats.rx_fifo_errors;
  if (status & 0x0400) ++stats.rx_frame_errors;
  if (status & 0x0800) ++stats.rx_crc_errors;
}

// Goes on from where it last stopped and ends at the first frame that the chip has not completed.
// The callers hold the lock, which also guards the two positions.
void i596_rx(NetDevice* device) {
  i596_private& own = private_of(device);
  SharedArea& shared = *own.shared;
  while (shared.rx_frames[own.next_rx_frame].status & COMPLETE) {
    ReceiveFrame& frame = shared.rx_frames[own.next_rx_frame];
    ReceiveBuffer* buffer = nullptr;
    const int index = own.next_rx_buffer;
    if (frame.buffer == address_of(own, &shared.rx_buffers[index])) {
      buffer = &shared.rx_buffers[index];
    } else if (frame.buffer != NO_ADDRESS) {
      kern::log("<2>%s: rbd chain broken!\n", device->name);
    }
    // Without a buffer the length is 0, and the frame is counted as an error below.
    const uint32_t length = buffer ? buffer->count & COUNT : 0;
    // The length comes from the chip, so it is checked against the buffer before anything is
    // copied or appended.
    if (buffer && (frame.status & OK) && length <= BUFFER_SIZE) {
      if (traces(RX_ADDRESSES)) print_eth(own.rx_frames[index]->data, "received");
      take_frame(device, index, length);
    } else {
      count_rx_error(device, frame.status);
    }
    // A buffer that was not filled keeps its turn, so the next frame is expected to use it.
    if (buffer && (buffer->count & FILLED)) {
      buffer->count = 0;
      own.next_rx_buffer = (index + 1) % RING;
    }
    // It ends the ring now, and the one before no longer does.
    frame.buffer = NO_ADDRESS;
    // Without this the loop would take the same frame again after a full round.
    frame.status = 0;
    frame.command = END_OF_LIST | FLEXIBLE;
    frame.count = 0;
    // The new end is set before the old one is removed, so the chip meets an end at all times. For
    // frame 0 the one before is (0 + 15) % 16 = 15, which rebuild_rx_bufs had made the end.
    shared.rx_frames[(own.next_rx_frame + RING - 1) % RING].command = FLEXIBLE;
    own.next_rx_frame = (own.next_rx_frame + 1) % RING;
    shared.frames = address_of(own, &shared.rx_frames[own.next_rx_frame]);
  }
}

// The command chain.

int tx_index(const i596_private& own, const CommandHeader* command) {
  // Valid only for transmit commands: the header comes first in them, so both have the same
  // address. One that starts 48 bytes into the array has index 48 / 24 = 2.
  const auto* const transmit = reinterpret_cast<const TransmitCommand*>(command);
  return static_cast<int>(transmit - own.shared->tx_commands);
}

bool is_type(const CommandHeader* command, CommandType type) {
  return (command->command & 7) == type;
}

/// Whether the next frame's command is still in use.
bool is_ring_full(const i596_private& own) {
  // Slots are used in order, so the next one is the oldest. After 64 frames with none finished, it
  // is slot 0 again, and its word is still set. Volatile because the handler clears it.
  const volatile uint16_t& next = own.shared->tx_commands[own.next_tx].header.command;
  return next != 0;
}

// The queue must not be empty. The command word is left alone, since the caller still needs the
// type; the caller clears it when it is through.
CommandHeader* take_first(i596_private& own) {
  CommandHeader* const first = own.queue[0];
  --own.queue_length;
  for (int i = 0; i < own.queue_length; ++i) own.queue[i] = own.queue[i + 1];
  first->next = NO_ADDRESS;
  return first;
}

void free_transmit(i596_private& own, CommandHeader* command) {
  const int index = tx_index(own, command);
  if (own.tx_frames[index]) kern::free_frame(own.tx_frames[index]);
  own.tx_frames[index] = nullptr;
}

/// The chip has forgotten its commands. Every one of them is free again.
void i596_cleanup_cmd(NetDevice* device) {
  i596_private& own = private_of(device);
  while (own.queue_length > 0) {
    CommandHeader* const command = take_first(own);
    if (is_type(command, TRANSMIT)) {
      free_transmit(own, command);
      ++own.stats.tx_errors;
      ++own.stats.tx_aborted_errors;
    }
    // Comes last: from here on i596_start_xmit may use the slot again.
    command->command = 0;
  }
  wait_cmd(device, SHORT_WAIT, "i596_cleanup_cmd timed out");
  own.shared->commands = NO_ADDRESS;
}

// Takes the lock itself, so the caller must not hold it. The command must have its type set and
// must not be in the queue already, as its status and link are overwritten.
void i596_add_cmd(NetDevice* device, CommandHeader* command) {
  i596_private& own = private_of(device);
  SharedArea& shared = *own.shared;
  if (traces(ADDING)) kern::log("<7>%s: i596_add_cmd\n", device->name);
  command->status = 0;
  // As the last of the chain it stops the chip and interrupts, which brings finish_commands into
  // play.
  command->command |= END_OF_LIST | INTERRUPT_DONE;
  command->next = NO_ADDRESS;
  const kern::LockedIrq locked(own.lock);
  const uint32_t address = address_of(own, &command->status);
  if (own.queue_length > 0) {
    // The chip is not told. It stops at the command before, which still ends its list, and the
    // handler then starts it again with this one.
    own.queue[own.queue_length - 1]->next = address;
  } else {
    wait_cmd(device, SHORT_WAIT, "i596_add_cmd timed out");
    shared.commands = address;
    shared.command = START_COMMANDS;
    CA(device);
  }
  // There is no check for room. 64 transmits and the four setup commands make 68 of 72 places, as
  // long as none of them is queued twice.
  own.queue[own.queue_length++] = command;
}

// Starting the chip.

void queue_configure(NetDevice* device) {
  // The earlier configure command must be finished, which wait_cfg finds out.
  ConfigureCommand& configure = private_of(device).shared->configure;
  configure.header.command = CONFIGURE;
  i596_add_cmd(device, &configure.header);
}

void queue_multicast(NetDevice* device);

/// The chip forgets our memory, and what it has reported there.
void reset_chip(const NetDevice* device) {
  SharedArea& shared = *private_of(device).shared;
  write_port(device, PORT_RESET);
  shared.status = 0;
  shared.command = 0;
}

// Brings the chip from reset to receiving: it learns where the control block is, then gets its
// configuration, address and cable test as commands, and last the receiver is started. The receive
// rings must have been filled by init_rx_bufs, and the lock must be free, since i596_add_cmd takes
// it.
bool init_i596_mem(NetDevice* device) {
  i596_private& own = private_of(device);
  SharedArea& shared = *own.shared;
  kern::delay_microseconds(100);
  write_port(device, PORT_RESET);
  write_port(device, PORT_RESET);
  kern::out8(4, device->base + BOARD_CONTROL);
  // The page begins at a multiple of its size, so the low bits of its address are free for the
  // function.
  write_port(device, own.address | PORT_NEW_SCP);

  shared.system_bus = 0x00440000;
  shared.pointer = address_of(own, &shared.busy);
  shared.control_block = address_of(own, &shared.status);
  // Set before the attention: the chip clears it as its answer, which wait_istat waits for.
  shared.busy = 1;
  shared.commands = NO_ADDRESS;
  clear_latch(device);
  CA(device);

  const auto fail = [&] {
    kern::log("<2>%s: Failed to initialise 82596\n", device->name);
    reset_chip(device);
    return false;
  };
  if (!wait_istat(device, LONG_WAIT, "initialization timed out")) return fail();
  // Only now, as the receiver is still idle and the old contents of the rings no longer count.
  rebuild_rx_bufs(own);
  shared.command = 0;
  queue_configure(device);
  // Copied at each start, so a changed device address takes effect with the next one.
  for (int i = 0; i < 6; ++i) shared.set_address.address[i] = device->address[i];
  shared.set_address.header.command = SET_ADDRESS;
  i596_add_cmd(device, &shared.set_address.header);
  shared.cable_test.header.command = TEST_CABLE;
  i596_add_cmd(device, &shared.cable_test.header);
  {
    const kern::LockedIrq locked(own.lock);
    // The start of the command chain may still stand in the same word. The lock keeps the handler
    // from writing there in between.
    if (!wait_cmd(device, LONG_WAIT, "timed out waiting to issue RX_START")) return fail();
    shared.command = START_RECEIVER;
    CA(device);
  }
  // When the wait fails, `fail` resets the chip and makes the result false.
  return wait_cmd(device, LONG_WAIT, "RX_START not processed") || fail();
}

/// Ends the work of both units. The lock is kept until nothing is left, which the handler would
/// start again.
void stop_chip(NetDevice* device, const char* reason, const char* second_reason) {
  SharedArea& shared = *private_of(device).shared;
  wait_cmd(device, SHORT_WAIT, reason);
  shared.command = ABORT_BOTH;
  CA(device);
  wait_cmd(device, LONG_WAIT, second_reason);
}

/// What was queued is lost, but for the settings. The queue stays stopped when the chip doesn't
/// come up: then the watchdog tries again.
void i596_reset(NetDevice* device) {
  i596_private& own = private_of(device);
  if (traces(RESETS)) kern::log("<7>%s: i596_reset\n", device->name);
  {
    const kern::LockedIrq locked(own.lock);
    kern::stop_queue(device);
    stop_chip(device, "i596_reset timed out", "i596_reset 2 timed out");
    i596_cleanup_cmd(device);
    // Frames that were complete before the abort are still handed up; init_i596_mem would wipe
    // them.
    i596_rx(device);
    reset_chip(device);
  }
  if (!init_i596_mem(device)) return;
  // The configuration and the address are sent again by init_i596_mem, but not this list. Its size
  // is 0 until a list has been set once.
  if (own.shared->multicast.size > 0) queue_multicast(device);
  kern::wake_queue(device);
}

// The interface.

int i596_start_xmit(Frame* frame, NetDevice* device) {
  i596_private& own = private_of(device);
  SharedArea& shared = *own.shared;
  if (traces(TX_CALLS)) {
    kern::log("<7>%s: i596_start_xmit(%x,%p) called\n", device->name, frame->length,
              static_cast<void*>(frame->data));
  }
  device->last_transmit = kern::ticks();
  frame = kern::pad_frame(frame, SHORTEST);
  // Without a frame nothing has been claimed, and the queue keeps running.
  if (!frame) return 0;
  // Stopped before the ring is examined, so that a wake by the handler in the meantime isn't
  // undone later.
  kern::stop_queue(device);
  const int index = own.next_tx;
  TransmitCommand& command = shared.tx_commands[index];
  own.next_tx = (index + 1) % TX_RING;
  TransmitBuffer& buffer = shared.tx_buffers[index];
  // The length and the end flag share a word: 60 bytes give 0x803C. The whole frame lies in this
  // one buffer.
  buffer = {static_cast<uint16_t>(frame->length | END_OF_FRAME), 0, NO_ADDRESS,
            kern::bus_address(frame->data)};
  command.buffer = address_of(own, &buffer);
  command.size = command.pad = 0;
  // Makes the word nonzero, and the slot is taken.
  command.header.command = TRANSMIT | FLEXIBLE;
  own.tx_frames[index] = frame;
  if (traces(TX_ADDRESSES)) print_eth(frame->data, "tx-queued");
  // Counted when queued, not when sent, and before i596_add_cmd, as the handler may free the frame
  // soon after.
  ++own.stats.tx_packets;
  own.stats.tx_bytes += frame->length;
  i596_add_cmd(device, &command.header);
  if (!is_ring_full(own)) kern::start_queue(device);  // else `finish_commands` wakes it
  return 0;
}

// Reads the status before the frame is freed. A failed transmit raises `tx_errors` once and may
// raise several of the others.
void finish_transmit(i596_private& own, CommandHeader* command) {
  NetStatistics& stats = own.stats;
  const uint16_t status = command->status;
  if (!(status & OK)) {
    ++stats.tx_errors;
    if (status & 0x0020) ++stats.collisions;
    if (!(status & 0x0040)) ++stats.tx_heartbeat_errors;
    if (status & 0x0400) ++stats.tx_carrier_errors;
    if (status & 0x0800) ++stats.collisions;
    if (status & 0x1000) ++stats.tx_aborted_errors;
  } else if (traces(TX_ADDRESSES)) {
    print_eth(own.tx_frames[tx_index(own, command)]->data, "tx-done");
  }
  free_transmit(own, command);
}

void report_cable(const NetDevice* device, uint16_t result) {
  // The other bits are looked at only when this one is missing.
  if (result & 0x8000) {
    if (traces(CABLE_TEST)) kern::log("<6>%s: link ok.\n", device->name);
    return;
  }
  if (result & 0x4000) kern::log("<3>%s: Transceiver problem.\n", device->name);
  if (result & 0x2000) kern::log("<3>%s: Termination problem.\n", device->name);
  if (result & 0x1000) kern::log("<3>%s: Short circuit.\n", device->name);
  if (traces(CABLE_TEST)) kern::log("<6>%s: Time %d.\n", device->name, result & 0x7FF);
}

/// Takes the completed commands from the head, and lets the chip go on with the others.
uint16_t finish_commands(NetDevice* device, uint16_t acknowledge) {
  i596_private& own = private_of(device);
  // Only the head is tested, because the chip works in the order of the queue. The caller holds
  // the lock.
  while (own.queue_length > 0 && (own.queue[0]->status & COMPLETE)) {
    CommandHeader* const command = take_first(own);
    if (is_type(command, TRANSMIT)) {
      finish_transmit(own, command);
    } else if (is_type(command, TEST_CABLE)) {
      report_cable(device, own.shared->cable_test.result);
    }
    // Frees the command for i596_start_xmit and wait_cfg, so its frame and its type must be dealt
    // with before.
    command->command = 0;
  }
  if (!is_ring_full(own)) kern::wake_queue(device);
  // Commands linked while the chip was busy each still end the list. With A, B and C left, A and B
  // lose their flags, so the chip runs through them and only stops and interrupts after C.
  for (int i = 0; i + 1 < own.queue_length; ++i)
    own.queue[i]->command &= static_cast<uint16_t>(~(END_OF_LIST | SUSPEND | INTERRUPT_DONE));
  if (own.queue_length > 0) acknowledge |= START_COMMANDS;
  // Must be right before the caller writes START_COMMANDS, as the chip begins from this address.
  own.shared->commands = own.queue_length > 0 ? address_of(own, &own.queue[0]->status) : NO_ADDRESS;
  return acknowledge;
}

bool i596_interrupt(int number, void* context) {
  auto* const device = static_cast<NetDevice*>(context);
  if (!device) {
    kern::log("<3>i596_interrupt(): irq %d for unknown device.\n", number);
    return false;
  }
  i596_private& own = private_of(device);
  SharedArea& shared = *own.shared;
  const kern::Locked locked(own.lock);
  // The word for the acknowledgement must be free before it is written below.
  wait_cmd(device, SHORT_WAIT, "i596 interrupt, timeout");
  const uint16_t status = shared.status;
  if (traces(INTERRUPTS))
    kern::log("<7>%s: i596 interrupt, IRQ %d, status %4.4x.\n", device->name, number, status);
  // An event is acknowledged by writing its bit back at the same place, so the status can be used
  // as it is.
  uint16_t acknowledge = status & ALL_EVENTS;
  if (acknowledge == 0) {
    // The latch is cleared even when the chip has nothing to report.
    clear_latch(device);
    return false;
  }
  if (status & (COMMAND_DONE | COMMANDS_STOPPED))
    acknowledge = finish_commands(device, acknowledge);
  // While the device is being closed the receiver is left stopped.
  if ((status & RECEIVER_STOPPED) && kern::is_running(device)) {
    if (traces(ERRORS)) kern::log("<3>%s: i596 interrupt receive unit inactive\n", device->name);
    // What was received is taken first, because rebuild_rx_bufs empties the whole ring.
    i596_rx(device);
    ++own.stats.rx_errors;
    ++own.stats.rx_fifo_errors;
    rebuild_rx_bufs(own);
    acknowledge |= START_RECEIVER;
  }
  // One word acknowledges and starts: status 0xA000 with commands left over gives 0xA100, and a
  // restarted receiver adds 0x0010.
  shared.command = acknowledge;
  clear_latch(device);
  CA(device);
  if (status & FRAME_RECEIVED) {
    // The chip doesn't report again what arrives until it has taken the acknowledgement.
    wait_cmd(device, SHORT_WAIT, "i596 interrupt, timeout");
    i596_rx(device);
  }
  return true;
}

void i596_tx_timeout(NetDevice* device) {
  i596_private& own = private_of(device);
  if (traces(ERRORS)) {
    kern::log("<3>%s: transmit timed out, status resetting.\n", device->name);
    kern::log("<3>Resetting board.\n");
  }
  ++own.stats.tx_errors;
  i596_reset(device);
  // Gives the restarted chip a full period before the watchdog looks again.
  device->last_transmit = kern::ticks();
}

// Points at the live counters, which go away with the device.
NetStatistics* i596_get_stats(NetDevice* device) { return &private_of(device).stats; }

/// Waits until the chip is through with an earlier setting. False, after saying so, if it isn't.
bool wait_cfg(const NetDevice* device, const CommandHeader& command, const char* reason) {
  // Volatile because finish_commands clears the word from the interrupt. The caller must not hold
  // the lock, or the handler could never get there.
  const volatile uint16_t& word = command.command;
  for (int i = 0; word && i < RING_WAIT; ++i) kern::delay_microseconds(10);
  if (!word) return true;
  kern::log("<3>%s: %s.\n", device->name, reason);
  return false;
}

/// Changes a bit of the configuration; answers whether it was another one.
bool set_bit(uint8_t& byte, uint8_t bit, bool on) {
  // The cast is needed because the operators work on int. Switching 0x20 off in 0xFF gives 0xDF.
  const auto changed = static_cast<uint8_t>(on ? byte | bit : byte & ~bit);
  if (changed == byte) return false;
  byte = changed;
  return true;
}

void queue_multicast(NetDevice* device) {
  MulticastCommand& command = private_of(device).shared->multicast;
  command.header.command = SET_MULTICAST;
  i596_add_cmd(device, &command.header);
}

// Changes the shared command blocks in place, so each must be out of the chip's hands first. If
// that takes too long, it leaves with the settings as they are.
void set_multicast_list(NetDevice* device) {
  SharedArea& shared = *private_of(device).shared;
  const bool promiscuous = device->flags & kern::IF_PROMISCUOUS;
  const bool all = device->flags & kern::IF_ALL_MULTICAST;
  int count = 0;
  for (const auto* entry = device->multicast; entry; entry = entry->next) ++count;
  if (traces(MULTICAST)) {
    kern::log("<7>%s: set multicast list, %d entries, promisc %s, allmulti %s\n", device->name,
              count, promiscuous ? "ON" : "OFF", all ? "ON" : "OFF");
  }
  if (!wait_cfg(device, shared.configure.header, "config change request timed out")) return;
  const bool first =
      set_bit(shared.configure.bytes[PROMISCUOUS_BYTE], PROMISCUOUS_BIT, promiscuous);
  // Computed on its own line: inside the condition below, || would skip this change whenever the
  // first bit had changed.
  const bool second = set_bit(shared.configure.bytes[MULTICAST_BYTE], NOT_ALL_MULTICAST, !all);
  if (first || second) queue_configure(device);

  // Addresses beyond the 64th are left out.
  if (count > MAX_MULTICAST) {
    count = MAX_MULTICAST;
    kern::log("<3>%s: Only %d multicast addresses supported", device->name, count);
  }
  if (count == 0) return;
  MulticastCommand& command = shared.multicast;
  // The chip may still be reading the earlier list from the same memory.
  if (!wait_cfg(device, command.header, "multicast list change request timed out")) return;
  // The chip wants bytes, not entries: three addresses give 18.
  command.size = static_cast<uint16_t>(count * 6);
  uint8_t* out = command.addresses;
  const kern::MulticastAddress* entry = device->multicast;
  for (; count > 0; --count, entry = entry->next, out += 6) {
    const uint8_t* const a = entry->address;
    for (int i = 0; i < 6; ++i) out[i] = a[i];
    if (i596_debug > 1 && traces(MULTICAST)) {
      kern::log("<6>%s: Adding address %02x:%02x:%02x:%02x:%02x:%02x\n", device->name, a[0], a[1],
                a[2], a[3], a[4], a[5]);
    }
  }
  queue_multicast(device);
}

int i596_open(NetDevice* device) {
  i596_private& own = private_of(device);
  if (traces(OPENING)) kern::log("<7>%s: i596_open() irq %d.\n", device->name, device->irq);
  if (kern::request_irq(device->irq, i596_interrupt, false, "i82596", device) != 0) {
    kern::log("<3>%s: IRQ %d not free\n", device->name, device->irq);
    return -EAGAIN;
  }
  // Runs on every return before keep_all, so the failures below need not release the line
  // themselves.
  kern::Undo free_line([&] { kern::free_irq(device->irq, device); });
  if (!init_rx_bufs(own)) return -EAGAIN;
  kern::Undo free_buffers([&] { remove_rx_bufs(own); });
  kern::start_queue(device);
  if (!init_i596_mem(device)) {
    kern::stop_queue(device);
    // Marks the queued setup commands as free again; otherwise they would look busy at the next
    // attempt.
    i596_cleanup_cmd(device);
    return -EAGAIN;
  }
  kern::keep_all(free_line, free_buffers);
  return 0;
}

// Called with the lock held, so the queue and the rings don't change while they are printed.
void dump_structures(const i596_private& own) {
  const SharedArea& shared = *own.shared;
  const auto pointer = [&](const volatile void* place) { return const_cast<const void*>(place); };
  kern::log("<3>lp and scp at %p, .sysbus = %08x, .iscp = %p\n", pointer(&shared),
            shared.system_bus, pointer(&shared.busy));
  kern::log("<3>iscp at %p, iscp.stat = %08x, .scb = %p\n", pointer(&shared.busy), shared.busy,
            pointer(&shared.status));
  kern::log("<3>scb at %p, scb.status = %04x, .command = %04x, .cmd = %p, .rfd = %p\n",
            pointer(&shared.status), shared.status, shared.command,
            pointer(own.queue_length > 0 ? own.queue[0] : nullptr),
            pointer(&shared.rx_frames[own.next_rx_frame]));
  const uint32_t* const errors = shared.errors;
  kern::log("<3>   errors: crc %x, align %x, resource %x, over %x, rcvdt %x, short %x\n", errors[0],
            errors[1], errors[2], errors[3], errors[4], errors[5]);
  for (int i = 0; i < own.queue_length; ++i) {
    const CommandHeader& command = *own.queue[i];
    kern::log("<3>cmd at %p, .status = %04x, .command = %04x, .b_next = %#x\n", pointer(&command),
              command.status, command.command, command.next);
  }
  kern::log("<3>rfd_head = %p\n", pointer(&shared.rx_frames[own.next_rx_frame]));
  for (const ReceiveFrame& frame : shared.rx_frames) {
    kern::log("<3>   %p .stat %04x, .cmd %04x, b_next %#x, rbd %#x, count %04x\n", pointer(&frame),
              frame.status, frame.command, frame.next, frame.buffer, frame.count);
  }
  kern::log("<3>rbd_head = %p\n", pointer(&shared.rx_buffers[own.next_rx_buffer]));
  for (const ReceiveBuffer& buffer : shared.rx_buffers) {
    kern::log("<3>   %p .count %04x, b_next %#x, b_data %#x, size %04x\n", pointer(&buffer),
              buffer.count, buffer.next, buffer.data, buffer.size);
  }
}

int i596_close(NetDevice* device) {
  i596_private& own = private_of(device);
  kern::stop_queue(device);
  if (traces(INIT)) {
    kern::log("<7>%s: Shutting down ethercard, status was %4.4x.\n", device->name,
              own.shared->status);
  }
  {
    const kern::LockedIrq locked(own.lock);
    stop_chip(device, "close1 timed out", "close2 timed out");
    // Must come before the cleanup, which empties the queue that is printed here.
    if (traces(STRUCTURES)) dump_structures(own);
    i596_cleanup_cmd(device);
    reset_chip(device);
  }
  // The handler uses the receive frames, so its line goes before they do.
  kern::free_irq(device->irq, device);
  remove_rx_bufs(own);
  return 0;
}

/// The station's address, if the board is there.
bool read_prom(uint8_t address[8]) {
  unsigned sum = 0;
  for (uint32_t i = 0; i < 8; ++i) {
    address[i] = kern::in8(IO_BASE + PROM + i);
    sum += address[i];
  }
  // The sum of all eight bytes must be a multiple of 256. The required start 00 00 49 gives 73, so
  // the other five must add up to 183, or 183 plus a multiple of 256.
  return sum % 256 == 0 && address[0] == 0x00 && address[1] == 0x00 && address[2] == 0x49;
}

NetDevice* dev_82596 = nullptr;

int i82596_probe() {
  // There is one board at a fixed address, so a second device is refused.
  if (dev_82596) return -ENODEV;
  NetDevice* const device =
      kern::allocate_net_device(sizeof(i596_private), "eth%d", kern::ether_setup);
  if (!device) return -ENOMEM;
  // This guard and the two below run in reverse order on each early return, so a failure gives
  // back just what was obtained.
  kern::Undo free_device([&] { kern::free_net_device(device); });
  if (!kern::claim_ports(IO_BASE, PORTS, "82596")) {
    kern::log("<3>82596: IO address 0x%04x in use\n", IO_BASE);
    return -EBUSY;
  }
  kern::Undo release([] { kern::release_ports(IO_BASE, PORTS); });
  uint8_t address[8];
  if (!read_prom(address)) return -ENODEV;
  device->base = IO_BASE;
  device->irq = IO_IRQ;
  for (int i = 0; i < 6; ++i) device->address[i] = address[i];

  i596_private& own = private_of(device);
  own.shared = static_cast<SharedArea*>(kern::allocate_page(kern::Wait::MAY_SLEEP));
  if (!own.shared) return -ENOMEM;
  kern::Undo free_shared([&] { kern::free_page(own.shared); });
  // Zero has a meaning here: the command words are free, the multicast list is empty, and the last
  // two configuration bytes, which INIT_SETUP doesn't cover, are defined.
  for (size_t i = 0; i < kern::PAGE_SIZE; ++i) reinterpret_cast<uint8_t*>(own.shared)[i] = 0;
  own.address = kern::bus_address(own.shared);
  own.shared->commands = own.shared->frames = NO_ADDRESS;
  // Copied, as set_multicast_list changes bits in it. Bytes 8 and 11 start as 0x00 and 0xFF, so
  // both promiscuous mode and all-multicast are off.
  for (int i = 0; i < 14; ++i) own.shared->configure.bytes[i] = INIT_SETUP[i];

  device->open = i596_open;
  device->stop = i596_close;
  device->transmit = i596_start_xmit;
  device->statistics = i596_get_stats;
  device->set_multicast_list = set_multicast_list;
  device->transmit_timeout = i596_tx_timeout;
  device->watchdog_ticks = 100;  // a full ring takes 77
  // Comes after the page and the methods are in place, since the device can be opened from here
  // on.
  if (const int error = kern::register_net_device(device); error != 0) return error;
  if (traces(PROBE)) {
    kern::log("<6>%s: 82596 at %#3lx,", device->name, static_cast<unsigned long>(IO_BASE));
    for (int i = 0; i < 6; ++i) kern::log(" %2.2X", device->address[i]);
    kern::log(" IRQ %d.\n", device->irq);
    kern::log("<6>82596.c $Revision: 1.5 $\n");
  }
  // From here the device, the ports and the page belong to cleanup_module.
  kern::keep_all(free_device, release, free_shared);
  dev_82596 = device;
  return 0;
}

}  // namespace

int init_module() {
  // A `debug` of 0 or more wins over i596_debug, so 0 silences the traces altogether.
  if (debug >= 0) i596_debug = debug;
  return i82596_probe();
}

void cleanup_module() {
  // Has to be first, so that nobody can call into the driver while its memory goes away.
  kern::unregister_net_device(dev_82596);
  // Must come before the device is freed, as the pointer to the page is in the device's private
  // data.
  kern::free_page(private_of(dev_82596).shared);
  kern::release_ports(IO_BASE, PORTS);
  kern::free_net_device(dev_82596);
  dev_82596 = nullptr;
}

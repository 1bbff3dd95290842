// ISA host adapters with the NCR 53c406a chip. It does one command at a time, and the processor
// moves the data through a FIFO.

#include "drivers/kern/io.h"
#include "drivers/kern/irq.h"
#include "drivers/kern/lock.h"
#include "drivers/kern/module.h"
#include "drivers/kern/scsi.h"
#include "drivers/kern/time.h"
#include "drivers/kern/undo.h"

KERN_MODULE_INFO("license", "GPL");

namespace {

using kern::ScsiCommand;

// Build settings.
constexpr uint32_t PORT_BASE = 0;  ///< 0: look for it
constexpr int IRQ_LEVEL = -1;      ///< -1: find it out

/// By their distance from the port base. Two banks of registers share most ports.
enum Register : uint32_t {
  TC_LSB = 0x0,  ///< transfer counter
  TC_MSB = 0x1,
  SCSI_FIFO = 0x2,
  CMD_REG = 0x3,
  STAT_REG = 0x4,  ///< when it is read
  DEST_ID = 0x4,   ///< when it is written
  INT_REG = 0x5,
  SRTIMOUT = 0x5,
  SYNCPRD = 0x6,
  SYNCOFF = 0x7,
  CONFIG1 = 0x8,
  CLKCONV = 0x9,
  CONFIG2 = 0xB,
  CONFIG3 = 0xC,
  BANK = 0xD,
  TC_HIGH = 0xE,
  // Bank 1.
  PIO_FIFO = 0x4,
  PIO_STATUS = 0x8,
  PIO_FLAG = 0xB,
  SIGNATURE = 0xE
};
constexpr uint8_t BANK_0 = 0x04, BANK_1 = 0xB6;
constexpr uint32_t PORTS = 16, FIFO_SIZE = 128;

enum ChipCommand : uint8_t {
  CHIP_NOP = 0x00,
  FLUSH_FIFO = 0x01,
  CHIP_RESET = 0x02,
  SCSI_RESET = 0x03,
  INIT_CMD_COMPLETE = 0x11,
  MSG_ACCEPT = 0x12,
  SET_ATN = 0x1A,
  SELECT_NO_ATN = 0x41,
  XFER_INFO_DMA = 0x90,
  INVALID = 0xFF
};

constexpr uint8_t INTERRUPT_PENDING = 0x80, GROSS_ERROR = 0x40, PARITY_ERROR = 0x20;  // STAT_REG
constexpr uint8_t BUS_WAS_RESET = 0x80, DISCONNECTED = 0x20, BUS_SERVICE = 0x10;      // INT_REG
constexpr uint8_t PIO_STOPPED = 0x80, PIO_INTERRUPT = 0x40;                           // PIO_STATUS

/// Where a command is; kept with it.
enum Phase : uint8_t {
  IDLE,
  DATA_OUT,
  DATA_IN,
  COMMAND_PHASE,
  STATUS_PHASE,
  MESSAGE_OUT,
  MESSAGE_IN
};
struct Progress {
  Phase phase;
  uint8_t status, message;
  bool has_moved_all;  ///< of the command's data
};

constexpr uint32_t RESULT_NO_CONNECT = 0x10000, RESULT_PARITY = 0x60000, RESULT_ERROR = 0x70000,
                   RESULT_RESET = 0x80000;

uint32_t port_base = PORT_BASE;
int irq_level = IRQ_LEVEL;
ScsiCommand* current_SC = nullptr;
char info_msg[256];

constexpr uint32_t PORT_LIST[] = {0x230, 0x330, 0x280, 0x290, 0x330,
                                  0x340, 0x300, 0x310, 0x348, 0x350};

Progress& progress_of(ScsiCommand* command) {
  return *reinterpret_cast<Progress*>(command->scratch);
}

uint8_t read(Register place) { return kern::in8(port_base + place); }
void write(Register place, uint8_t value) { kern::out8(value, port_base + place); }

void chip_init() {
  write(BANK, BANK_1);
  write(PIO_STATUS, 0x01);
  write(PIO_FLAG, 0x00);
  write(BANK, BANK_0);
  write(CONFIG3, 0x20);
  write(CONFIG2, 0x48);
  write(CONFIG1, 0x07);  // our own SCSI ID
  write(CLKCONV, 0x05);
  write(SRTIMOUT, 0x9C);
  write(SYNCPRD, 0x05);
  write(SYNCOFF, 0x00);  // asynchronous
}

void reset_chip() {
  write(CMD_REG, CHIP_RESET);
  write(CMD_REG, CHIP_NOP);
}

/// Ends whatever goes on at the bus.
void reset_bus() {
  write(BANK, BANK_0);
  reset_chip();
  write(CMD_REG, SCSI_RESET);
  chip_init();
  // The chip reports its own reset, which must not end the next command.
  for (int i = 0; i < 100 && !(read(STAT_REG) & INTERRUPT_PENDING); ++i)
    kern::delay_microseconds(10);
  read(INT_REG);
}

// Finding the adapter.

/// The signature register toggles with each access.
bool is_chip_at(uint32_t base) {
  kern::out8(BANK_1, base + BANK);
  const auto signature = [&] { return kern::in8(base + SIGNATURE); };
  for (int i = 0; i < 2; ++i) {
    const uint8_t first = signature();
    if ((first ^ signature()) != 0x07) return false;
  }
  return (signature() & 0xF8) == 0x58;
}

/// Reserves the ports. 0: there is none.
uint32_t find_ports() {
  if (PORT_BASE != 0) return kern::claim_ports(PORT_BASE, PORTS, "NCR53c406a") ? PORT_BASE : 0;
  for (const uint32_t base : PORT_LIST) {
    if (!kern::claim_ports(base, PORTS, "NCR53c406a")) continue;
    if (is_chip_at(base)) return base;
    kern::release_ports(base, PORTS);
  }
  return 0;
}

/// Lets the chip interrupt once. -1 when nothing came.
int probe_irq() {
  constexpr uint32_t LONGEST = 5 * kern::TICKS_PER_SECOND;
  read(INT_REG);
  kern::start_irq_probe();
  write(BANK, BANK_0);
  write(CMD_REG, INVALID);
  const uint32_t end = kern::ticks() + LONGEST;
  bool came = false;
  while (!came && !kern::is_after(kern::ticks(), end)) {
    came = (read(STAT_REG) & INTERRUPT_PENDING) != 0;
    kern::delay_microseconds(10);
  }
  const int level = kern::end_irq_probe();
  if (!came) return -1;
  reset_chip();
  chip_init();
  return level;
}

// Moving data.

/// How many bytes the FIFO takes or has, by its level code.
int fifo_room(uint8_t status, bool is_read) {
  switch (status >> 1 & 0x0F) {
    case 0:
      return is_read ? 1 : 84;
    case 4:
      return 42;
    case 6:
      return is_read ? 84 : 1;
    case 7:
      return is_read ? 128 : 0;
    case 8:
      return is_read ? 0 : 128;
    default:
      return 0;
  }
}

/// False when the target wants no more, or has stood still for about half a second: then nothing
/// may follow, and error handling finds the command later.
bool move_data(uint8_t* bytes, uint32_t length, bool is_read) {
  constexpr int MOST_POLLS = 500000;
  const uint32_t fifo = port_base + PIO_FIFO;
  int polls = 0;
  write(BANK, BANK_1);
  while (length > 0) {
    const uint8_t status = read(PIO_STATUS);
    if (status & PIO_STOPPED) return false;
    uint32_t count = static_cast<uint32_t>(fifo_room(status, is_read));
    if (count == 0 && ((status & PIO_INTERRUPT) || ++polls == MOST_POLLS)) return false;
    if (count > 0) polls = 0;
    if (count > length) count = length;
    if (count >= 4) {
      count = count / 4 * 4;  // the rest waits for the next turn
      if (is_read) {
        kern::in32_block(fifo, bytes, count / 4);
      } else {
        kern::out32_block(fifo, bytes, count / 4);
      }
    } else {
      for (uint32_t i = 0; i < count; ++i) {
        if (is_read) {
          bytes[i] = kern::in8(fifo);
        } else {
          kern::out8(bytes[i], fifo);
        }
      }
    }
    bytes += count;
    length -= count;
  }
  return true;
}

void start_transfer(uint32_t length) {
  write(CMD_REG, FLUSH_FIFO);
  write(TC_LSB, static_cast<uint8_t>(length));
  write(TC_MSB, static_cast<uint8_t>(length >> 8));
  write(TC_HIGH, static_cast<uint8_t>(length >> 16));
  write(CMD_REG, XFER_INFO_DMA);
}

/// False when the target wants less than all.
bool transfer(const ScsiCommand* command, bool is_read) {
  start_transfer(command->length);
  bool is_whole = true;
  if (command->segment_count == 0)
    is_whole = move_data(static_cast<uint8_t*>(command->buffer), command->length, is_read);
  for (int i = 0; i < command->segment_count && is_whole; ++i) {
    const kern::Segment& segment = command->segments[i];
    is_whole = move_data(static_cast<uint8_t*>(segment.memory), segment.length, is_read);
  }
  write(BANK, BANK_0);
  return is_whole;
}

/// Takes data that nobody has room for, a FIFO at a time.
void drop_data() {
  uint8_t surplus[FIFO_SIZE];
  start_transfer(FIFO_SIZE);
  move_data(surplus, FIFO_SIZE, true);
  write(BANK, BANK_0);
}

// Commands.

void complete(uint32_t result) {
  ScsiCommand* const command = current_SC;
  current_SC = nullptr;
  progress_of(command).phase = IDLE;
  command->result = result;
  command->done(command);
}

/// For errors in the middle of a command. The target may still want to go on with it, and would
/// get the next one's data.
void give_up(uint32_t result) {
  reset_bus();
  complete(result);
}

void follow_data_phase(bool is_read) {
  ScsiCommand* const command = current_SC;
  Progress& progress = progress_of(command);
  const bool is_first = progress.phase == COMMAND_PHASE;
  progress.phase = is_read ? DATA_IN : DATA_OUT;
  if (is_first && command->length > 0) {
    progress.has_moved_all = transfer(command, is_read);
  } else if (is_read && progress.has_moved_all) {
    drop_data();
  } else {
    give_up(RESULT_ERROR);
  }
}

void follow_phase(uint8_t status, uint8_t interrupt) {
  Progress& progress = progress_of(current_SC);
  switch (status & 0x07) {
    case 0:
    case 1:
      if (interrupt & BUS_SERVICE) follow_data_phase(status & 1);
      break;
    case 2:
      progress.phase = COMMAND_PHASE;
      kern::log("NCR53c406a: Warning: Unknown interrupt occurred in command phase!\n");
      break;
    case 3:
      progress.phase = STATUS_PHASE;
      write(CMD_REG, FLUSH_FIFO);
      write(CMD_REG, INIT_CMD_COMPLETE);
      break;
    case 6:
      progress.phase = MESSAGE_OUT;
      write(CMD_REG, SET_ATN);  // rejects it
      write(CMD_REG, MSG_ACCEPT);
      break;
    case 7:
      progress.phase = MESSAGE_IN;
      progress.status = read(SCSI_FIFO);
      progress.message = read(SCSI_FIFO);
      if (progress.message == 2 || progress.message == 4) write(CMD_REG, SET_ATN);
      write(CMD_REG, MSG_ACCEPT);
      break;
    default:
      kern::log("NCR53c406a: WARNING: Reserved phase!!!\n");
  }
}

/// False for an interrupt without a cause of ours.
bool do_NCR53c406a_intr(int, void* context) {
  const kern::Locked locked(*static_cast<kern::ScsiHost*>(context)->lock);
  write(BANK, BANK_1);
  const uint8_t pio_status = read(PIO_STATUS);
  write(BANK, BANK_0);
  const uint8_t status = read(STAT_REG);
  const uint8_t interrupt = read(INT_REG);  // acknowledges it
  if (!(status & INTERRUPT_PENDING)) return false;
  if (!current_SC) return true;

  if (interrupt & BUS_WAS_RESET) {
    complete(RESULT_RESET);
  } else if (pio_status & PIO_STOPPED) {
    kern::log("NCR53C406A: Warning: PIO error!\n");
    give_up(RESULT_ERROR);
  } else if (status & PARITY_ERROR) {
    kern::log("NCR53c406a: Warning: parity error!\n");
    give_up(RESULT_PARITY);
  } else if (status & GROSS_ERROR) {
    kern::log("NCR53c406a: Warning: gross error!\n");
    give_up(RESULT_ERROR);
  } else if (interrupt & DISCONNECTED) {
    const Progress& progress = progress_of(current_SC);
    complete(progress.phase == MESSAGE_IN ? uint32_t{progress.message} << 8 | progress.status
                                          : RESULT_NO_CONNECT);
  } else {
    follow_phase(status, interrupt);
  }
  return true;
}

int NCR53c406a_queue(ScsiCommand* command, void (*done)(ScsiCommand*)) {
  current_SC = command;
  command->done = done;
  progress_of(command) = {COMMAND_PHASE, 0, 0, true};
  write(BANK, BANK_0);
  read(INT_REG);  // a reset while nothing ran isn't this command's
  write(DEST_ID, static_cast<uint8_t>(command->device->id));
  write(CMD_REG, FLUSH_FIFO);
  for (int i = 0; i < command->cdb_length; ++i) write(SCSI_FIFO, command->cdb[i]);
  write(CMD_REG, SELECT_NO_ATN);
  return 0;
}

int NCR53c406a_host_reset(ScsiCommand* command) {
  const kern::LockedIrq locked(*command->device->host->lock);
  reset_bus();
  current_SC = nullptr;
  return kern::SCSI_SUCCESS;
}

const char* NCR53c406a_info(kern::ScsiHost*) { return info_msg; }

int NCR53c406a_biosparm(kern::ScsiDevice*, kern::BlockDevice*, uint32_t sectors,
                        kern::DiskGeometry* out) {
  *out = {64, 32, static_cast<int>(sectors / 2048)};
  if (out->cylinders > 1024) *out = {255, 63, static_cast<int>(sectors / 16065)};
  return 0;
}

/// Answers how many adapters there are: none or one.
int NCR53c406a_detect(kern::HostTemplate* self) {
  port_base = find_ports();
  if (port_base == 0) {
    kern::log("NCR53c406a: no available ports found\n");
    return 0;
  }
  kern::Undo release([] { kern::release_ports(port_base, PORTS); });
  chip_init();
  irq_level = IRQ_LEVEL < 0 ? probe_irq() : IRQ_LEVEL;
  if (irq_level < 0) {
    kern::log("NCR53c406a: IRQ problem, irq_level=%d, giving up\n", irq_level);
    return 0;
  }
  kern::ScsiHost* const host = kern::register_scsi_host(self, 0);
  if (!host) {
    kern::log("NCR53c406a: Unable to register host, giving up.\n");
    return 0;
  }
  kern::Undo unregister([&] { kern::unregister_scsi_host(host); });
  if (irq_level == 0) {
    kern::log("NCR53c406a driver no longer supports polling interface\n");
    kern::log("Please ask the makers of this system if you need it.\n");
    return 0;
  }
  if (kern::request_irq(irq_level, do_NCR53c406a_intr, false, "NCR53c406a", host) != 0) {
    kern::log("NCR53c406a: unable to allocate IRQ %d\n", irq_level);
    return 0;
  }
  host->can_queue = 1;
  host->io_port = port_base;
  host->io_port_count = PORTS;
  host->irq = irq_level;
  kern::format(info_msg, sizeof info_msg, "NCR53c406a at 0x%x, IRQ %d, fast PIO mode.", port_base,
               irq_level);
  kern::keep_all(release, unregister);
  return 1;
}

int NCR53c406a_release(kern::ScsiHost* host) {
  kern::free_irq(host->irq, host);
  kern::release_ports(host->io_port, host->io_port_count);
  kern::unregister_scsi_host(host);
  return 0;
}

kern::HostTemplate driver_template = {
    .name = "NCR53c406a",
    .proc_name = "NCR53c406a",
    .info = NCR53c406a_info,
    .queue = NCR53c406a_queue,
    .host_reset = NCR53c406a_host_reset,
    .bios_param = NCR53c406a_biosparm,
    .detect = NCR53c406a_detect,
    .release = NCR53c406a_release,
    .can_queue = 1,
    .this_id = 7,
    .segment_limit = 32,
    .commands_per_lun = 1,
    .isa_dma = true,
    .joins_segments = true,
};

/// Removes the hosts up to that one (null: all), and releases every one.
void release_hosts(const kern::ScsiHost* end) {
  for (kern::ScsiHost* host = kern::next_scsi_host(&driver_template, nullptr); host && host != end;
       host = kern::next_scsi_host(&driver_template, host))
    kern::remove_scsi_host(host);
  while (kern::ScsiHost* const host = kern::next_scsi_host(&driver_template, nullptr))
    driver_template.release(host);
}

}  // namespace

int init_module() {
  if (driver_template.detect(&driver_template) == 0) return -ENODEV;
  for (kern::ScsiHost* host = kern::next_scsi_host(&driver_template, nullptr); host;
       host = kern::next_scsi_host(&driver_template, host)) {
    if (const int error = kern::add_scsi_host(host, nullptr); error != 0) {
      release_hosts(host);
      return error;
    }
    kern::scan_scsi_host(host);
  }
  return 0;
}

void cleanup_module() { release_hosts(nullptr); }

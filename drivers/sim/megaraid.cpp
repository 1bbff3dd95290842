// A RAID controller whose firmware takes commands through one mailbox in the driver's memory. Its
// logical drives are the disks; each lies on one physical disk, which hides behind it.
//
// Keys: bar=ports, where registers are device memory otherwise; drives=8 for the older firmware;
// commands=N at a time; boot=HEX, what the BIOS says about its drive; cluster=ID of the controller
// in one; version=TEXT of the firmware; subsystem=HEX, the card's vendor and device.

#include <algorithm>
#include <map>
#include <optional>
#include <set>

#include "drivers/sim/dma.h"
#include "drivers/sim/models.h"

namespace sim {
namespace {

constexpr uint32_t MEMORY = 128, PORTS = 0x20;

// Device memory.
constexpr uint32_t INBOUND = 0x20, OUTBOUND = 0x2C;
// The mailbox is aligned to 16 bytes, so the low bits of its address are free to carry these two.
constexpr uint32_t IS_READY = 1, IS_TAKEN = 2;  // beside the mailbox's address
constexpr uint32_t REPORTS = 0x10001234;

// Ports.
constexpr uint32_t MAILBOX_PORT = 4, ENABLE_PORT = 0x0B, COMMAND_PORT = 0x10, TOGGLE_PORT = 0x11,
                   STATUS_PORT = 0x1A;
constexpr uint8_t ISSUE = 0x10, ACKNOWLEDGE = 0x08, INTERRUPTS_ON = 0xC0, IS_VALID = 0x40;

// The mailbox.
constexpr uint32_t HEAD_SIZE = 15, SEGMENT_64 = 8;
constexpr uint32_t BUSY = 15, COUNT = 16, STATUS = 17, IDS = 18, POLL = 64, ACKNOWLEDGED = 65;
// NONE in COUNT means that no count is there yet; without ports the driver has to put it back
// between reports. BLOCKING is an id, and POLLED goes into POLL and is answered in ACKNOWLEDGED.
constexpr uint8_t NONE = 0xFF, POLLED = 0x77, BLOCKING = 0xFE;
// IDS + 46 = 64: the ids end just before POLL.
constexpr size_t MOST_IDS = 46;

// What commands end with.
constexpr uint8_t DONE = 0, FAILED = 1, IS_BUSY = 8, ABSENT = 0xF0;

constexpr uint32_t MOST_PIECES = 64;
constexpr uint8_t CHANNELS = 2;

/// Where the two kinds of firmware have things in their inquiry data.
struct Layout {
  size_t size, rebuild_rate, battery, count, sizes, states, devices, most_drives;
};
// Sizes take 4 bytes a drive, states and devices one each: in the older data 28 + 8 * 4 = 60 stays
// below the states at 68, and 68 + 8 = 76 is where the devices begin.
constexpr Layout NEW_LAYOUT{1024, 132, 136, 137, 153, 353, 393, 40};
constexpr Layout OLD_LAYOUT{166, 1, 22, 24, 28, 68, 76, 8};

/// Where the two kinds of records for SCSI commands have theirs.
struct RecordLayout {
  size_t size, cdb, most_cdb, cdb_length, sense_length, sense, count, status, address;
};
// The first four bytes are used alike in both, so they have no member here. The data's length
// follows its address, so a record ends at address + 8: 52 + 8 = 60 and 60 + 8 = 68.
constexpr RecordLayout RECORD{60, 6, 10, 16, 17, 18, 50, 51, 52};
constexpr RecordLayout LONG_RECORD{68, 8, 16, 6, 26, 27, 24, 25, 60};

void PutText(Bytes& bytes, size_t at, std::string_view text) {
  std::copy(text.begin(), text.end(), bytes.begin() + static_cast<ptrdiff_t>(at));
}

class Megaraid : public kern::Model {
 public:
  // layout_ refers to one of the two constants, not to a copy, so it stays valid as long as the
  // controller.
  explicit Megaraid(ModelOptions& options)
      : disks_(options),
        has_ports_(take_text(options, "bar", "memory") == "ports"),
        layout_(take_number(options, "drives", 40) == 8 ? OLD_LAYOUT : NEW_LAYOUT),
        most_commands_(static_cast<uint8_t>(take_number(options, "commands", 200))),
        boot_(take_number(options, "boot", UINT32_MAX, 16)),
        cluster_id_(take_number(options, "cluster", UINT32_MAX)),
        version_(take_text(options, "version", "1.00")) {
    kern::PciDevice device =
        kern::place_pci_device(0x8086, 0x1960, {{0, has_ports_ ? PORTS : MEMORY, !has_ports_}});
    const uint32_t subsystem = take_number(options, "subsystem", 0x101E0493, 16);
    device.subsystem_vendor = static_cast<uint16_t>(subsystem >> 16);
    device.subsystem_device = static_cast<uint16_t>(subsystem);
    base_ = device.resources[0].start;
    irq_ = device.irq;
    kern::occupy(*this, base_, device.resources[0].size);
    kern::add_pci_device(device, {{0xA0, 0x3344}});
  }

  uint32_t read(uint32_t address, int size) override {
    const uint32_t place = address - base_;
    if (!has_ports_ && size == 4) {
      if (place == INBOUND) return 0;  // the firmware is quick to take it
      if (place == OUTBOUND) return has_report_ ? REPORTS : 0;
    }
    if (has_ports_ && size == 1 && place == STATUS_PORT) return has_report_ ? IS_VALID : 0;
    kern::finding("the RAID controller has no register of %d bytes to read at %#x", size, place);
    return 0;
  }

  void write(uint32_t address, int size, uint32_t value) override {
    const uint32_t place = address - base_;
    if (!has_ports_ && size == 4 && place == INBOUND) {
      // One write can carry both bits. The acknowledgement goes first, as it still concerns the
      // old mailbox_, before the address changes.
      if (value & IS_TAKEN) TakeAcknowledgement();
      if (value & IS_READY) {
        mailbox_ = value & ~3u;
        TakeMailbox();
      }
    } else if (!has_ports_ && size == 4 && place == OUTBOUND && value == REPORTS) {
      // Writing back the value that was read takes the interrupt away; the report itself stays
      // open until IS_TAKEN.
      SetReport(false);
    } else if (!has_ports_ || size != 1 || !WritePort(place, static_cast<uint8_t>(value))) {
      kern::finding("the RAID controller doesn't take %#x at %#x", value, place);
    }
  }

  std::string dump() override {
    return std::to_string(running_.size()) + " running, " + std::to_string(ended_.size()) +
           " to report\n";
  }

  /// "bogus": a command is reported that nobody has sent.
  bool poke(std::string_view event) override {
    if (event == "bogus") {
      ended_.emplace_back(200, DONE);
      Report();
      return true;
    }
    if (event == "reset") {  // what was under way on the bus has to be sent again
      // Only marks them: they stay in running_, and End() turns the mark into IS_BUSY when their
      // time comes.
      for (auto& [id, command] : running_) command.was_reset = true;
      return true;
    }
    if (event == "stray") {
      kern::stray_interrupt(irq_);
      return true;
    }
    return disks_.poke(event);
  }

 private:
  struct Command {
    // A copy, since the driver may refill the mailbox as soon as BUSY is 0.
    Bytes head;
    uint32_t address;  ///< of the data, a list or a record
    bool was_reset = false;

    uint8_t opcode() const { return head[0]; }
    uint8_t code() const { return head[2]; }
    uint8_t further_code() const { return head[3]; }
  };

  // The mailbox.

  bool WritePort(uint32_t place, uint8_t value) {
    if (place >= MAILBOX_PORT && place < MAILBOX_PORT + 4) {
      const uint32_t shift = 8 * (place - MAILBOX_PORT);
      mailbox_ = (mailbox_ & ~(0xFFu << shift)) | uint32_t{value} << shift;
    } else if (place == ENABLE_PORT && value == 0) {
      is_registered_ = true;
    } else if (place == COMMAND_PORT && value == ISSUE) {
      if (!is_registered_) kern::finding("the mailbox is used before it is registered");
      TakeMailbox();
    } else if (place == COMMAND_PORT && value == ACKNOWLEDGE) {
      TakeAcknowledgement();
    } else if (place == TOGGLE_PORT && (value == INTERRUPTS_ON || value == 0)) {
      interrupts_on_ = value != 0;
      // Nothing new to report: this puts the line in step with interrupts_on_, so a report that
      // was held back interrupts now.
      SetReport(has_report_);
    } else if (place == STATUS_PORT && value == IS_VALID) {
      SetReport(false);
    } else {
      return false;
    }
    return true;
  }

  uint8_t MailboxByte(uint32_t place) const { return read_bytes(mailbox_ + place, 1)[0]; }
  void SetMailboxByte(uint32_t place, uint8_t value) const {
    kern::write_memory(mailbox_ + place, &value, 1);
  }

  /// Whether there is something to say, which is an interrupt where they are wanted.
  void SetReport(bool has_report) {
    // Kept even while interrupts are off, because STATUS_PORT shows it to a driver that polls.
    // Only the variant with ports can switch them off.
    has_report_ = has_report;
    kern::set_interrupt(*this, irq_, has_report && (!has_ports_ || interrupts_on_),
                        kern::Trigger::LEVEL);
  }

  /// The driver has filled the mailbox. The firmware reads it at once, or a bit later.
  void TakeMailbox() {
    if (mailbox_ % 16 != 0) kern::finding("the mailbox isn't aligned: %#x", mailbox_);
    if (has_mail_) kern::finding("the mailbox is filled before its command is taken");
    has_mail_ = true;
    if (MailboxByte(BUSY) != 1) kern::finding("the mailbox holds a command but isn't busy");
    // Three times in four there is no delay, else a random one. The head is read now and again
    // later, so a driver that changes it without waiting for BUSY to fall is noticed.
    kern::after(disks_.random(4) == 0 ? disks_.random(40) : 0,
                [this, head = read_bytes(mailbox_, HEAD_SIZE)] {
                  if (read_bytes(mailbox_, HEAD_SIZE) != head)
                    kern::finding("the mailbox is changed before its command is taken");
                  // Falls before BUSY does, so a driver that fills the mailbox again on seeing 0
                  // doesn't run into the check in TakeMailbox().
                  has_mail_ = false;
                  SetMailboxByte(BUSY, 0);
                  Start(head);
                });
  }

  void Start(const Bytes& head) {
    if (head[14] != 0) kern::finding("the mailbox's reserved byte is %#x", head[14]);
    Command command{head, get_number(head, 8, 4)};
    // All ones stand for a 64-bit address in the 8 bytes before the mailbox, lower half first. Its
    // upper half has to be 0, as a command keeps 32 bits.
    if (command.address == UINT32_MAX) {
      const Bytes segment = read_bytes(mailbox_ - SEGMENT_64, SEGMENT_64);
      command.address = get_number(segment, 0, 4);
      if (get_number(segment, 4, 4) != 0) kern::finding("there is no memory above 4 GB");
    }
    const uint8_t id = head[1];
    if (id == BLOCKING) {
      is_blocking_ = true;
      kern::after(20, [this, command] { EndBlocking(Execute(command)); });
    } else if (!running_.emplace(id, std::move(command)).second) {
      // With an id in use, emplace() leaves the command that is already there, and the second one
      // is dropped.
      kern::finding("command %d is sent again while it runs", id);
    } else if (IsForDisks(running_.at(id))) {
      // Only the id is captured: End() looks up the command then, with the mark it may have got
      // meanwhile.
      disks_.schedule([this, id] { End(id); });
    } else {
      kern::after(100, [this, id] { End(id); });
    }
  }

  static bool IsForDisks(const Command& command) {
    return command.opcode() <= 0x03 || command.opcode() == 0xE3;
  }

  void End(uint8_t id) {
    // Taken out before Execute(), so that a deletion finds running_ empty when nothing else runs,
    // and the id is free again.
    const Command command = std::move(running_.extract(id).mapped());
    const bool was_reset = command.was_reset && IsForDisks(command);
    // A disk command hit by a reset isn't carried out at all; the driver gets IS_BUSY and has to
    // send it again.
    ended_.emplace_back(id, was_reset ? IS_BUSY : Execute(command));
    Report();
  }

  /// Only one report at a time, of commands that have all ended in the same way.
  void Report() {
    // Called whenever something ends or is acknowledged. While a report is open, ended_ just
    // grows, and TakeAcknowledgement() calls again.
    if (is_reporting_ || ended_.empty()) return;
    if (!has_ports_ && MailboxByte(COUNT) != NONE)
      kern::finding("the mailbox still has a count when commands are reported");
    is_reporting_ = true;
    const uint8_t status = ended_.front().second;
    Bytes ids;
    // Takes the commands with the oldest one's status, 46 at most, and leaves the others in order.
    // From (1, 0), (2, 0xF0), (3, 0) it reports 1 and 3 now and 2 after the acknowledgement.
    std::erase_if(ended_, [&](const auto& ended) {
      if (ended.second != status || ids.size() == MOST_IDS) return false;
      ids.push_back(ended.first);
      return true;
    });
    // Ids and status come before the count, as the count tells the driver that the rest is there.
    kern::write_memory(mailbox_ + IDS, ids.data(), ids.size());
    SetMailboxByte(STATUS, status);
    const auto count = static_cast<uint8_t>(ids.size());
    if (has_ports_ || disks_.random(2) == 0) {
      SetMailboxByte(COUNT, count);
    } else {  // the interrupt is quicker than the mailbox
      // The driver has to wait for COUNT to leave NONE and can't go by the interrupt alone.
      SetMailboxByte(COUNT, NONE);
      kern::after(3, [this, count] { SetMailboxByte(COUNT, count); });
    }
    SetReport(true);
  }

  /// A command that the driver polls for. The mailbox's bytes are written one after the other.
  void EndBlocking(uint8_t status) {
    // Status and count have to be in place before POLL, which the driver watches. With ports POLL
    // isn't written; STATUS_PORT shows the end.
    SetMailboxByte(STATUS, status);
    SetMailboxByte(COUNT, 1);
    if (has_ports_) return SetReport(true);
    kern::after(5, [this] { SetMailboxByte(POLL, POLLED); });
  }

  void TakeAcknowledgement() {
    // A polled command comes first, even when a report is open too; that one then needs an
    // acknowledgement of its own.
    if (is_blocking_) {
      if (!has_ports_ && MailboxByte(ACKNOWLEDGED) != POLLED)
        kern::finding("a polled command isn't acknowledged in the mailbox");
      is_blocking_ = false;
    } else if (is_reporting_) {
      // The order is to clear the report at OUTBOUND or STATUS_PORT first and to acknowledge the
      // mailbox after that.
      if (has_report_) kern::finding("a report is acknowledged that nobody has seen");
      is_reporting_ = false;
    } else if (!has_ports_) {
      kern::finding("the RAID controller has said nothing that could be acknowledged");
    }
    Report();
  }

  // Commands.

  /// To where a command wants its answer.
  static uint8_t Answer(const Command& command, const Bytes& answer) {
    // An address of 0 means that no answer is wanted, which still counts as done.
    if (command.address != 0) kern::write_memory(command.address, answer.data(), answer.size());
    return DONE;
  }

  uint8_t Execute(const Command& command) {
    // The number of drives tells the two kinds of firmware apart. Each refuses the other's
    // inquiries with FAILED, by which a driver can find out which it has: 0xA1 fails on the older
    // one, 0x04 and 0x07 on the newer.
    const bool is_new = layout_.most_drives == NEW_LAYOUT.most_drives;
    switch (command.opcode()) {
      case 0x01:
      case 0x02:
        return Transfer(command);
      case 0x03:
        return PassThrough(command.address, RECORD);
      case 0xE3:
        return PassThrough(command.address, LONG_RECORD);
      case 0x04:
        return is_new ? FAILED : Answer(command, Inquiry());
      case 0x07:
        // A header, the records and a rest that stays zero: 4 + 8 * 200 = 1604 of 2204 bytes. In
        // the newer form it is 4 + 40 * 584 = 23364 of 23964.
        return is_new ? FAILED : Answer(command, Configuration(2204, 200));
      case 0x0A:  // the cache is empty
      case 0xFE:
        return DONE;
      case 0x40:
        return Answer(command, BiosData());
      case 0x62:
        return Answer(command, {1});
      case 0x6E:
        // Without the cluster option this fails, like 0x7D, so a driver sees that there is no
        // cluster.
        return cluster_id_ != UINT32_MAX && command.code() >= 1 && command.code() <= 4 ? DONE
                                                                                       : FAILED;
      case 0x7D: {
        if (cluster_id_ == UINT32_MAX) return FAILED;
        Bytes id(4);
        put_number(id, 0, 4, cluster_id_);
        return Answer(command, id);
      }
      case 0xA1:
        if (!is_new) return FAILED;
        if (command.code() == 0x0F && command.further_code() == 2)
          return Answer(command, Inquiry());
        if (command.code() == 0x0E) return Answer(command, ProductInformation());
        return command.code() == 0x04 ? Answer(command, Configuration(23964, 584)) : FAILED;
      case 0xA4:
        return Manage(command);
      case 0xA9:
        return Answer(command, {0xFF});  // RAID on all channels
      default:
        return FAILED;
    }
  }

  uint8_t Manage(const Command& command) {
    const bool is_new = layout_.most_drives == NEW_LAYOUT.most_drives;
    switch (command.code()) {
      case 0x01:
        return is_new ? Answer(command, {100}) : FAILED;
      case 0x16:
      case 0x2A:
        return is_new ? DONE : FAILED;
      case 0x1C:
        if (!running_.empty()) kern::finding("a drive is deleted while commands run");
        return DriveExists(command.further_code()) && deleted_.insert(command.further_code()).second
                   ? DONE
                   : FAILED;
      default:
        return FAILED;
    }
  }

  bool DriveExists(unsigned drive) {
    return drive < layout_.most_drives && disks_.at(drive) && !deleted_.contains(drive);
  }

  /// After a deletion, drives keep their numbers only with the highest bit; without it, they have
  /// moved up.
  std::optional<unsigned> DriveOf(uint8_t number) {
    if (number & 0x80) {
      if (deleted_.empty()) kern::finding("drive %#x is named before any was deleted", number);
      number &= 0x7F;
    } else {
      // The set is in ascending order, which this needs. With 1 and 3 deleted, number 2 becomes 3
      // at the first and 4 at the second, since 0, 2 and 4 are what is left.
      for (const unsigned drive : deleted_)
        number = static_cast<uint8_t>(number + (drive <= number));
    }
    if (!DriveExists(number)) return {};
    return number;
  }

  uint8_t Transfer(const Command& command) {
    const auto drive = DriveOf(command.head[12]);
    if (!drive) return ABSENT;
    const bool writes = command.opcode() == 0x02;
    const uint32_t sectors = get_number(command.head, 2, 2), length = sectors * SECTOR;
    const uint8_t count = command.head[13];
    // A count of 0 means that the address is that of the data itself, in one piece.
    const std::vector<Piece> pieces = count > 0 ? ReadList(command.address, count)
                                                : std::vector<Piece>{{command.address, length}};
    if (length_of(pieces) != length)
      kern::finding("a list has %u bytes for %u sectors", length_of(pieces), sectors);
    const auto byte = [&](size_t at) { return command.head[at]; };
    // READ(10) or WRITE(10). The mailbox has the sector's number with its lowest byte first, a CDB
    // with its highest: 45 23 01 00 in bytes 4 to 7 become 00 01 23 45.
    const uint8_t cdb[] = {static_cast<uint8_t>(writes ? 0x2A : 0x28),
                           0,
                           byte(7),
                           byte(6),
                           byte(5),
                           byte(4),
                           0,
                           byte(3),
                           byte(2),
                           0};
    const Disk::Outcome outcome =
        disks_.execute(*drive, cdb, writes ? gather(pieces, length) : Bytes());
    scatter(pieces, outcome.data);
    return outcome.status;
  }

  static std::vector<Piece> ReadList(uint32_t address, uint32_t count) {
    if (count > MOST_PIECES) kern::finding("a list has %u entries", count);
    return read_list(address, count);
  }

  /// A SCSI command for a logical drive or a device on one of the buses.
  uint8_t PassThrough(uint32_t address, const RecordLayout& layout) {
    Bytes record = read_bytes(address, layout.size);
    // Byte 1 is the drive's number when bit 7 is set in byte 0. Otherwise bytes 2 and 3 name the
    // device, and byte 1 has to be 0.
    const bool is_logical = record[0] & 0x80;
    // The newer firmware has one row of targets.
    const unsigned target = record[2] * 16u + record[3];
    if (!is_logical && layout_.most_drives == NEW_LAYOUT.most_drives && record[2] != 0)
      kern::finding("channel %d is named to a firmware that knows only one", record[2]);
    const unsigned drive = is_logical ? record[1] & 0x7Fu : target;
    if (!DriveExists(drive) || (!is_logical && record[1] != 0)) return ABSENT;

    const uint8_t cdb_length = record[layout.cdb_length];
    if (cdb_length == 0 || cdb_length > layout.most_cdb)
      kern::finding("a record has a CDB of %d bytes", cdb_length);
    const std::span cdb(&record[layout.cdb], layout.most_cdb);
    const uint32_t data = get_number(record, layout.address, 4),
                   length = get_number(record, layout.address + 4, 4);
    const std::vector<Piece> pieces = record[layout.count] > 0
                                          ? ReadList(data, record[layout.count])
                                          : std::vector<Piece>{{data, length}};
    if (length_of(pieces) != length) kern::finding("a record's list has another length");
    const Disk::Outcome outcome =
        disks_.execute(drive, cdb, gather(pieces, disks_.at(drive)->data_out_length(cdb)));
    scatter(pieces, outcome.data);
    // The status goes into the record as well as into the mailbox. After ABSENT the record stays
    // as it was.
    kern::write_memory(address + static_cast<uint32_t>(layout.status), &outcome.status, 1);
    // Sense data are fetched only when the driver has asked for them by bit 3 of byte 0, and are
    // cut to the room it gives.
    if (outcome.status == CHECK_CONDITION && record[0] & 0x08) {
      const auto sense = disks_.at(drive)->take_sense();
      kern::write_memory(address + static_cast<uint32_t>(layout.sense), sense.data(),
                         std::min<size_t>(sense.size(), record[layout.sense_length]));
    }
    return outcome.status;
  }

  // What the firmware says of itself.

  uint8_t DriveCount() const { return static_cast<uint8_t>(disks_.count() - deleted_.size()); }

  Bytes Inquiry() {
    Bytes data(layout_.size);
    if (layout_.most_drives == OLD_LAYOUT.most_drives) {
      data[0] = most_commands_;
      data[3] = CHANNELS;
      data[11] = 16;  // MB
      PutText(data, 4, version_);
      PutText(data, 13, "2.00");
    }
    data[layout_.rebuild_rate] = 30;
    data[layout_.battery] = 0x11;
    data[layout_.count] = DriveCount();
    for (unsigned drive = 0; drive < layout_.most_drives; ++drive) {
      // Missing and deleted drives keep a size and state of 0; numbers aren't moved up here,
      // unlike in DriveOf().
      if (!DriveExists(drive)) continue;
      put_number(data, layout_.sizes + 4 * drive, 4, disks_.at(drive)->sectors());
      data[layout_.states + drive] = 2;   // optimal
      data[layout_.devices + drive] = 3;  // online
    }
    return data;
  }

  Bytes ProductInformation() const {
    Bytes data(1024);
    put_number(data, 0, 4, 1024);
    PutText(data, 8, version_);
    PutText(data, 24, "2.00");
    PutText(data, 40, "Simulated RAID");
    data[120] = most_commands_;
    data[121] = CHANNELS;
    data[128] = 64;  // MB
    return data;
  }

  /// Every drive has another stripe size, from 128 (0) on.
  Bytes Configuration(size_t size, size_t record) const {
    Bytes data(size);
    for (size_t drive = 0; drive < layout_.most_drives; ++drive) {
      // Records start behind a header of 4 bytes: drive 2 of the older firmware has its own at 4 +
      // 2 * 200 = 404. Drives that don't exist get one too.
      uint8_t* const parameters = &data[4 + drive * record];
      parameters[0] = 1;                                 // spans
      // A byte holds it, so after 7 * 32 = 224 it starts again at 0 with drive 8.
      parameters[3] = static_cast<uint8_t>(drive * 32);  // stripe
      parameters[5] = parameters[6] = 1;
      parameters[7] = 1;  // disks in a row
    }
    return data;
  }

  /// From which drive the machine starts; erased memory when that isn't known.
  Bytes BiosData() const {
    if (boot_ == UINT32_MAX) return Bytes(16, 0xFF);
    Bytes data(16);
    data[1] = static_cast<uint8_t>(boot_);
    // Negated and cut to 16 bits: 0x80 gives 0xFF80, stored as 80 FF.
    put_number(data, 14, 2, 0u - boot_);
    return data;
  }

  DiskSet disks_;
  const bool has_ports_;
  const Layout& layout_;
  const uint8_t most_commands_;
  const uint32_t boot_, cluster_id_;
  const std::string version_;
  uint32_t base_;
  int irq_;

  uint32_t mailbox_ = 0;
  bool is_registered_ = false, interrupts_on_ = false;
  bool has_mail_ = false;      ///< that the firmware hasn't taken
  bool has_report_ = false;    ///< that the driver hasn't seen
  bool is_reporting_ = false;  ///< until the driver acknowledges it
  bool is_blocking_ = false;
  std::map<uint8_t, Command> running_;              ///< by their ids
  std::vector<std::pair<uint8_t, uint8_t>> ended_;  ///< ids with their status
  std::set<unsigned> deleted_;                      ///< drives
};

}  // namespace

std::unique_ptr<kern::Model> make_megaraid(ModelOptions& options) {
  return std::make_unique<Megaraid>(options);
}

}  // namespace sim

// A host adapter with firmware of its own, which takes commands through two rings of mailboxes in
// the driver's memory. On the PCI bus, or an older one on the ISA bus.

#include <algorithm>
#include <array>
#include <cstdio>
#include <cstdlib>
#include <deque>
#include <map>
#include <utility>

#include "drivers/sim/dma.h"
#include "drivers/sim/models.h"

namespace sim {
namespace {

constexpr uint32_t PORTS = 4;
constexpr uint8_t HARD_RESET = 0x80, SOFT_RESET = 0x40, INTERRUPT_RESET = 0x20;  // control
constexpr uint8_t IS_INVALID = 0x01, HAS_DATA = 0x04, IS_BUSY = 0x08, IS_READY = 0x10,
                  HAS_NO_MAILBOXES = 0x20, HAS_FAILED = 0x40, IS_TESTING = 0x80;        // status
constexpr uint8_t INCOMING = 0x01, COMPLETE = 0x04, BUS_RESET = 0x08, IS_VALID = 0x80;  // interrupt
constexpr uint8_t EXTENDED_TRANSLATION = 0x80;                                          // geometry

constexpr std::array<uint32_t, 6> ISA_PORTS = {0x330, 0x334, 0x230, 0x234, 0x130, 0x134};
// One past the last index, 6, stands for no ISA address, both when the driver sets one and when it
// asks for the current one.
constexpr uint8_t NO_ISA_PORT = ISA_PORTS.size();

// Of a card on the ISA bus, and the DMA controller there, which must let it by.
constexpr int IRQ = 11, CHANNEL = 5;
constexpr uint32_t CHANNEL_MASK = 0xD4, CHANNEL_MODE = 0xD6;
// For channel 5 the driver must write 0xC0 | 1 = 0xC1 to the mode port and 1 to the mask port, as
// the controller counts its own channels from 0 to 3.
constexpr uint8_t CASCADE = 0xC0;

/// A command to the firmware: the bytes after it, those of its reply, and since when there is one.
struct Opcode {
  uint8_t code;
  size_t parameters, reply;
  const char* since;
};
// FETCH_RAM with the parameters 64 and 32 gets 32 bytes, from offset 64 on.
constexpr size_t AS_ASKED = SIZE_MAX;  ///< the last parameter is the reply's length
enum : uint8_t { START = 0x02, FETCH_RAM = 0x91, SET_ISA_PORT = 0x95 };
// The versions are compared as text: "4.25J" is at least "4.25", and "0" comes before whatever
// begins with a digit.
constexpr Opcode OPCODES[] = {
    {0x04, 0, 4, "0"},         {0x0A, 0, 8, "0"},
    {0x0B, 0, 3, "0"},         {0x0D, 1, AS_ASKED, "0"},
    {0x24, 0, 2, "4.25"},      {0x81, 5, 0, "0"},
    {0x84, 0, 1, "1"},         {0x85, 0, 1, "3.3"},
    {0x86, 0, 4, "4"},         {0x8B, 1, AS_ASKED, "2"},
    {0x8C, 1, AS_ASKED, "3"},  {0x8D, 1, AS_ASKED, "0"},
    {0x8F, 1, 0, "3.31"},      {FETCH_RAM, 2, AS_ASKED, "4"},
    {SET_ISA_PORT, 1, 0, "4"}, {0x96, 1, 0, "4"},
};

// Mailboxes, and the control blocks that they name.
constexpr uint32_t MAILBOX = 8, BLOCK = 40;
constexpr uint8_t TAKE = 1, DONE = 1, FAILED = 4;
constexpr uint8_t WITH_LIST = 2, TAG_BITS = 0xE0;
constexpr uint8_t NOBODY = 0x11, OVERRUN = 0x12, BUS_WAS_RESET = 0x23;

[[noreturn]] void Refuse(const char* why) {
  std::fprintf(stderr, "kload: %s\n", why);
  std::exit(2);
}

/// The key "port", or the first address that no other card has. 0: none is left.
uint32_t TakeIsaPort(ModelOptions& options) {
  // Shared by all cards of the process, so that the next one without a "port" key gets another
  // address: 0x230 once 0x330 and 0x334 are taken.
  static std::vector<uint32_t> taken;
  const auto free = std::ranges::find_if(
      ISA_PORTS, [](uint32_t port) { return std::ranges::count(taken, port) == 0; });
  taken.push_back(take_number(options, "port", free != ISA_PORTS.end() ? *free : 0, 16));
  return taken.back();
}

// The driver reaches it in two ways. Bytes written to a register form commands to the firmware,
// from TakeByte through Execute to Finish. START instead sends it to the mailboxes: TakeMailboxes,
// Start, a delay of the disks, Execute with an address, and End, which answers in an incoming
// mailbox.
class Multimaster : public kern::Model {
 public:
  explicit Multimaster(ModelOptions& options)
      : disks_(options),
        is_isa_(take_text(options, "bus", "pci") == "isa"),
        card_(take_text(options, "card", is_isa_ ? "545C" : "958")),
        firmware_(take_text(options, "firmware", is_isa_ ? "4.25J" : "5.06L")),
        fails_(take_text(options, "diagnostics", "pass") == "fail"),
        isa_port_(TakeIsaPort(options)) {
    if (is_isa_ && isa_port_ == 0) Refuse("no address is left on the ISA bus");
    if (!is_isa_ && firmware_ < "4") Refuse("cards on the PCI bus have firmware 4 or newer");
    card_.resize(5, ' ');
    // Execute picks single characters up to index 4 and returns the card's name whole, so both
    // texts need exactly five, padded with spaces or cut.
    firmware_.resize(5, ' ');
    // A card on the PCI bus can answer at an ISA address too, with the same registers. SetIsaPort
    // can move or drop that address later.
    if (isa_port_ != 0) kern::occupy(*this, isa_port_, PORTS);
    if (is_isa_) {
      kern::occupy(*this, CHANNEL_MASK, 1);
      kern::occupy(*this, CHANNEL_MODE, 1);
      return;
    }
    const kern::PciDevice device =
        kern::place_pci_device(0x104B, 0x1040, {{0, PORTS, false}, {0, 4096, true}});
    irq_ = device.irq;
    kern::occupy(*this, device.resources[0].start, PORTS);
    kern::add_pci_device(device);
  }

  uint32_t read(uint32_t address, int size) override {
    if (size != 1) kern::finding("the adapter's registers are read with %d bytes", size);
    switch (address % PORTS) {
      case 0:
        return Status();
      case 1:
        return ReadReply();
      case 2:
        // Reading leaves the causes in place; the driver clears them with INTERRUPT_RESET.
        // INCOMING and COMPLETE together read as 0x85.
        return interrupt_ ? interrupt_ | IS_VALID : 0;
      default:
        return EXTENDED_TRANSLATION;
    }
  }

  void write(uint32_t address, int size, uint32_t value) override {
    const auto byte = static_cast<uint8_t>(value);
    if (size != 1) kern::finding("the adapter's registers are written with %d bytes", size);
    // The DMA ports are compared first: 0xD4 % 4 is 0 and would pass for the control register. Any
    // other byte written to them takes the permission back.
    if (address == CHANNEL_MODE) {
      is_cascaded_ = byte == (CASCADE | (CHANNEL & 3));
    } else if (address == CHANNEL_MASK) {
      is_unmasked_ = byte == (CHANNEL & 3);
    } else if (address % PORTS == 1) {
      TakeByte(byte);
    } else if (address % PORTS == 0 && byte == INTERRUPT_RESET) {
      interrupt_ = 0;
      Update();
    } else if (address % PORTS == 0 && (byte == HARD_RESET || byte == SOFT_RESET)) {
      Reset(byte == HARD_RESET);
    } else {
      kern::finding("the adapter doesn't take %#x at %#x", value, address);
    }
  }

  std::string dump() override {
    return std::to_string(running_.size()) + " running, " + std::to_string(count_) + " mailboxes\n";
  }

  bool poke(std::string_view event) override {
    if (event == "reset") {  // some commands come back, the others don't
      // Both branches erase the entry, so each turn starts anew from begin(). When the disks call
      // back for an erased command, they find no entry and nothing happens.
      while (!running_.empty()) {
        const uint32_t block = running_.begin()->first;
        if (disks_.random(2) == 0) {
          End(block, BUS_WAS_RESET, GOOD);
        } else {
          running_.erase(block);
        }
      }
      Raise(BUS_RESET);
    } else if (event == "stray") {
      kern::stray_interrupt(irq_);
    } else {
      return disks_.poke(event);
    }
    return true;
  }

 private:
  // The block is a copy from the start, which Execute compares with the driver's memory. The
  // number tells a command from a later one whose block has the same address.
  struct Running {
    Bytes block;
    uint64_t number;  ///< of all commands
  };

  // Registers.

  void Update() {
    // On the PCI bus the line stays up until the driver clears the causes; on the ISA bus only its
    // rise counts.
    kern::set_interrupt(*this, irq_, interrupt_ != 0,
                        is_isa_ ? kern::Trigger::EDGE : kern::Trigger::LEVEL);
  }
  /// What is raised while the driver hasn't cleared the last one is no interrupt of its own.
  void Raise(uint8_t cause) {
    interrupt_ |= cause;
    Update();
  }

  /// Unless the adapter is reset before.
  template <typename Function>
  void After(uint64_t microseconds, Function function) {
    // The count is copied now and compared when the time comes. A Reset in between has raised
    // resets_, and the function isn't called.
    kern::after(microseconds, [this, function, resets = resets_] {
      if (resets == resets_) function();
    });
  }

  bool IsResetting() const { return kern::now() < ready_at_; }

  uint8_t Status() const {
    const uint64_t now = kern::now();
    // After a hard reset at time 0 this gives IS_READY until 50, IS_TESTING until 300050 and 0
    // until 300550. A driver that looks too early still sees the card ready.
    if (IsResetting()) return now < tests_at_ ? IS_READY : now < tested_at_ ? IS_TESTING : 0;
    uint8_t status = count_ == 0 ? HAS_NO_MAILBOXES : 0;
    if (!reply_.empty() && now >= data_at_) status |= HAS_DATA;
    if (now < taken_at_) status |= IS_BUSY;
    if (is_invalid_) status |= IS_INVALID;
    return status | (has_failed_ ? HAS_FAILED : opcode_ ? 0 : IS_READY);
  }

  /// Its own tests begin a moment later, and it can't be used right after them.
  void Reset(bool hard) {
    // Drops what After still has waiting. The callbacks of the disks aren't covered by it; they
    // stop because running_ is empty.
    ++resets_;
    running_.clear();
    request_.clear();
    reply_.clear();
    opcode_ = nullptr;
    count_ = interrupt_ = 0;
    has_new_format_ = is_invalid_ = false;
    Update();
    tests_at_ = kern::now() + 50;
    tested_at_ = tests_at_ + (hard ? 300'000 : 2000);
    ready_at_ = tested_at_ + 500;
    has_failed_ = fails_;
    // This byte belongs to no command: opcode_ is null, so reading it leads to no interrupt.
    if (has_failed_) reply_ = {23};
  }

  // Commands to the firmware.

  void TakeByte(uint8_t byte) {
    if (IsResetting()) kern::finding("the adapter gets %#x while it is reset", byte);
    // A parameter may have the value of START. After 0x0D, the byte 0x02 is the reply's length and
    // not a call to the mailboxes.
    const bool wants_more = opcode_ && request_.size() < opcode_->parameters;
    if (byte == START && !wants_more) {
      if (count_ == 0) kern::finding("the adapter shall look into mailboxes that it doesn't know");
      // START is taken even while another command is under way, and leaves opcode_ and the reply
      // alone.
      After(disks_.random(50), [this] { TakeMailboxes(); });
      return;
    }
    if ((opcode_ && !wants_more) || kern::now() < taken_at_)
      kern::finding("the adapter gets %#x while it is busy", byte);
    taken_at_ = kern::now() + disks_.random(20);
    if (wants_more) {
      request_.push_back(byte);
    } else {
      // Static, because opcode_ points to it after this call has returned. With no parameters and
      // no reply, an unknown command ends in COMPLETE like others, but with IS_INVALID in the
      // status.
      static constexpr Opcode UNKNOWN = {0, 0, 0, ""};
      request_.clear();
      const auto found = std::find_if(std::begin(OPCODES), std::end(OPCODES), [&](const Opcode& o) {
        return o.code == byte && firmware_ >= o.since;
      });
      opcode_ = found != std::end(OPCODES) ? found : &UNKNOWN;
      is_invalid_ = opcode_ == &UNKNOWN;
    }
    if (request_.size() < opcode_->parameters) return;
    if (opcode_->code == SET_ISA_PORT) return SetIsaPort(request_[0]);
    const bool asks_targets = opcode_->code == 0x0A || opcode_->code == 0x24;
    After(asks_targets ? 1'000'000 : 1 + disks_.random(300), [this] {
      const size_t size = opcode_->reply == AS_ASKED ? request_.back() : opcode_->reply;
      Bytes reply = Execute();
      // Cuts the answer to the length asked for or fills it up with zeros: the 34 bytes of Setup
      // become 4 if the driver asks for 4.
      reply.resize(size);
      reply_.assign(reply.begin(), reply.end());
      // A command with a reply ends in ReadReply, after its last byte. Without one there is no
      // such read, so it must end here.
      if (reply_.empty()) Finish();
    });
  }

  uint8_t ReadReply() {
    if (reply_.empty() || kern::now() < data_at_) {
      kern::finding("a reply of the adapter is read before it is there");
      return 0;
    }
    const uint8_t byte = reply_.front();
    reply_.pop_front();
    data_at_ = kern::now() + disks_.random(4);
    // Finish reads through opcode_, which is null for the byte that failed tests leave.
    if (reply_.empty() && opcode_) After(1 + disks_.random(20), [this] { Finish(); });
    return byte;
  }

  /// There is an interrupt after every command but two.
  void Finish() {
    const bool is_silent = opcode_->code == FETCH_RAM || opcode_->code == SET_ISA_PORT;
    // Cleared before the interrupt is raised, so that the status is ready again for the handler's
    // next command.
    opcode_ = nullptr;
    if (!is_silent) Raise(COMPLETE);
  }

  // Codes 0 to 5 index ISA_PORTS, so 2 moves the card to 0x230; 6 means none, and anything above
  // only sets IS_INVALID. The old address is given up before the new one is occupied, so the same
  // one can be set again.
  void SetIsaPort(uint8_t code) {
    is_invalid_ = code > NO_ISA_PORT;
    if (!is_invalid_ && isa_port_ != 0) kern::vacate(isa_port_, PORTS);
    if (!is_invalid_) isa_port_ = code == NO_ISA_PORT ? 0 : ISA_PORTS[code];
    if (!is_invalid_ && isa_port_ != 0) kern::occupy(*this, isa_port_, PORTS);
    Finish();
  }

  Bytes Execute() {
    // Firmware "4.25J" gives '4' and '2' for command 0x04, '5' for 0x84 and 'J' for 0x85.
    const auto digit = [&](size_t at) { return static_cast<uint8_t>(firmware_[at]); };
    switch (opcode_->code) {
      case 0x04:
        return {'A', 'A', digit(0), digit(2)};
      case 0x0A:
        return Targets(8);
      case 0x0B:
        // IRQ 9 is bit 0, so IRQ 11 gives 1 << 2 = 4. A number below 9 has no bit and gives 0.
        return {1 << CHANNEL, static_cast<uint8_t>(irq_ < 9 ? 0 : 1 << (irq_ - 9)), 7};
      case 0x0D:
        return Setup();
      case 0x24:
        return {Mask(0), Mask(8)};
      case 0x81:
        // The outgoing ring lies first, the incoming one right behind it. With 32 mailboxes at
        // 0x1000, the incoming ones begin at 0x1000 + 32 * 8 = 0x1100.
        count_ = request_[0];
        rings_ = get_number(request_, 1, 4);
        next_outgoing_ = next_incoming_ = 0;
        if (count_ == 0) kern::finding("the adapter gets no mailboxes");
        return {};
      case 0x84:
        return {digit(3)};
      case 0x85:
        return {digit(4)};
      case 0x86: {
        // An address that isn't in the table, or none, gives the distance to its end: 6, which is
        // NO_ISA_PORT.
        const auto port = std::find(ISA_PORTS.begin(), ISA_PORTS.end(), isa_port_);
        return {static_cast<uint8_t>(port - ISA_PORTS.begin()), 0, 0x83, 0};
      }
      case 0x8B:
        return Bytes(card_.begin(), card_.end());
      case 0x8D:
        return ExtendedSetup();
      case 0x96:
        has_new_format_ = request_[0] == 1;
        return {};
      case FETCH_RAM: {
        Bytes ram = Ram();
        // The offset is a single byte, at most 255, and so stays within the 512. TakeByte then
        // cuts the rest to request_[1] bytes.
        ram.erase(ram.begin(), ram.begin() + request_[0]);
        return ram;
      }
      default:
        return {};
    }
  }

  // What the firmware knows.

  uint8_t Mask(unsigned first) {
    uint8_t mask = 0;
    // Targets 0 and 3 give 0x09. With first = 8, bit 0 is target 8.
    for (unsigned i = 0; i < 8; ++i)
      mask |= static_cast<uint8_t>((disks_.at(first + i) != nullptr) << i);
    return mask;
  }

  Bytes Targets(unsigned count) {
    Bytes targets(count);
    for (unsigned i = 0; i < count; ++i) targets[i] = disks_.at(i) ? 1 : 0;
    return targets;
  }

  Bytes Setup() {
    Bytes data(34);
    data[0] = 0x03;
    if (!is_isa_) data[21] = Mask(0), data[33] = Mask(8);
    return data;
  }

  Bytes ExtendedSetup() const {
    Bytes data(14);
    data[0] = is_isa_ ? 'A' : 'E';
    data[1] = 0xDC;
    // The limit told to the driver here is the one that Execute holds its lists to.
    put_number(data, 2, 2, MostPieces());
    if (!is_isa_) data[9] = 0x40, data[13] = 0x0D;
    return data;
  }

  uint32_t MostPieces() const { return is_isa_ ? 64 : 8192; }

  /// The BIOS's first drive is ours; everything is permitted.
  Bytes Ram() const {
    Bytes ram(512);
    ram[0x11] = 0x18;
    uint8_t* const settings = &ram[64];
    settings[15] = 0x27;
    for (const int mask : {21, 23, 25, 27, 34}) settings[mask] = settings[mask + 1] = 0xFF;
    // Must follow the loop, which sets these two bytes to 0xFF for every card.
    if (is_isa_) settings[21] = settings[22] = 0;
    settings[42] = 0x0C;
    settings[45] = 0x01;
    return ram;
  }

  // Commands for disks.

  void TakeMailboxes() {
    if (is_isa_ && !(is_cascaded_ && is_unmasked_))
      kern::finding("the adapter isn't let to the ISA bus's memory");
    // Goes on where the last START ended, so the driver must fill the ring in order: the first
    // free mailbox ends the loop. Each one taken is freed, so even a full ring ends it after one
    // turn.
    for (;;) {
      const uint32_t place = rings_ + next_outgoing_ * MAILBOX;
      const Bytes mailbox = read_bytes(place, MAILBOX);
      if (mailbox[7] == 0) return;
      if (mailbox[7] != TAKE || get_number(mailbox, 4, 3) != 0)
        kern::finding("an outgoing mailbox holds what the adapter doesn't know");
      const uint8_t free = 0;
      kern::write_memory(place + 7, &free, 1);
      next_outgoing_ = (next_outgoing_ + 1) % count_;
      Start(get_number(mailbox, 0, 4));
    }
  }

  void Start(uint32_t address) {
    const Bytes block = read_bytes(address, BLOCK);
    const uint64_t number = ++last_number_;
    // The key is the block's address, so a block can run only once at a time. If it is sent again
    // too early, the first run goes on with its own copy.
    if (!running_.try_emplace(address, Running{block, number}).second) {
      kern::finding("the control block at %#x is sent again while it runs", address);
      return;
    }
    const uint8_t tag_place = has_new_format_ ? 17 : 1;  // where there must be none
    // The SCSI command has bytes 18 to 29, hence a length of 1 to 12 in byte 2, and the next
    // fields from 30 on.
    if ((block[0] != 0 && block[0] != WITH_LIST) || block[1] & 0x07 ||
        block[tag_place] & TAG_BITS || block[2] == 0 || block[2] > 12 ||
        get_number(block, 12, 4) != 0 || get_number(block, 30, 4) != 0 ||
        get_number(block, 34, 2) != 0)
      kern::finding("the control block at %#x isn't valid", address);
    // The disks choose the time, and a reset doesn't cancel the call. If the same block was sent
    // again since, its number is another one, and the old call does nothing.
    disks_.schedule([this, address, number] {
      const auto found = running_.find(address);
      if (found != running_.end() && found->second.number == number) Execute(address);
    });
  }

  void Execute(uint32_t address) {
    // A reference into running_, which dangles once End has erased the entry. So End comes last on
    // every path.
    const Bytes& block = running_.at(address).block;
    const uint8_t target = block[16];
    Disk* const disk = disks_.at(target);
    if (!disk || (block[17] & 0x1F) != 0) return End(address, NOBODY, GOOD);
    if (read_bytes(address, BLOCK) != block)
      kern::finding("the control block at %#x is changed while it runs", address);

    const uint32_t length = get_number(block, 4, 4), data = get_number(block, 8, 4);
    std::vector<Piece> pieces = {{data, length}};
    // Now the length counts the bytes of the list, eight for each piece: 24 means three pieces.
    if (block[0] == WITH_LIST) {
      if (length % 8 != 0 || length / 8 > MostPieces())
        kern::finding("a scatter/gather list has %u bytes", length);
      pieces = read_list(data, length / 8);
      for (Piece& piece : pieces) std::swap(piece.address, piece.length);  // the length comes first
    }
    const std::span cdb(&block[18], 12);
    const uint32_t sends = disk->data_out_length(cdb);
    const Disk::Outcome outcome = disks_.execute(target, cdb, gather(pieces, sends));
    // 0x08 is for data that comes in, 0x10 for data that goes out, and 0x18 is never right. With 0
    // the driver names no direction, and none is checked.
    const uint8_t direction = block[1] & 0x18;
    if (direction == 0x18 || (direction == 0x08 && sends > 0) ||
        (direction == 0x10 && !outcome.data.empty()))
      kern::finding("the control block at %#x names the wrong direction", address);
    scatter(pieces, outcome.data);
    if (outcome.status == CHECK_CONDITION) {
      const auto sense = disk->take_sense();
      // Byte 3 is the room that the driver has for sense data; what is longer is cut.
      kern::write_memory(get_number(block, 36, 4), sense.data(),
                         std::min<size_t>(sense.size(), block[3]));
    }
    // If the disk returns 512 bytes for pieces of 256, the result is OVERRUN, while the SCSI
    // status is passed on unchanged.
    End(address, outcome.data.size() > length_of(pieces) ? OVERRUN : 0, outcome.status);
  }

  void End(uint32_t address, uint8_t result, uint8_t status) {
    // Erased before the driver learns of the end, since it may then send the same block again at
    // once.
    running_.erase(address);
    const uint32_t place = rings_ + (count_ + next_incoming_) * MAILBOX;
    // The driver frees an incoming mailbox by clearing byte 7, and must do so before the ring
    // comes round to it.
    if (read_bytes(place, MAILBOX)[7] != 0)
      kern::finding("the adapter finds an incoming mailbox that isn't free");
    next_incoming_ = (next_incoming_ + 1) % count_;
    Bytes mailbox(MAILBOX);
    put_number(mailbox, 0, 4, address);
    mailbox[4] = result;
    mailbox[5] = status;
    mailbox[7] = result == 0 && status == GOOD ? DONE : FAILED;
    // The mailbox is filled before the interrupt that makes the driver look for it.
    kern::write_memory(place, mailbox.data(), mailbox.size());
    Raise(INCOMING);
  }

  DiskSet disks_;
  // Stands before card_ and firmware_ because their defaults depend on it, and members are
  // initialised in the order of declaration.
  const bool is_isa_;
  std::string card_, firmware_;
  const bool fails_;   ///< its own tests
  uint32_t isa_port_;  ///< 0: none
  int irq_ = IRQ;
  bool is_cascaded_ = false, is_unmasked_ = false;  ///< the DMA channel

  uint8_t interrupt_ = 0;
  unsigned resets_ = 0;
  uint64_t tests_at_ = 0, tested_at_ = 0, ready_at_ = 0;  ///< after a reset
  bool has_failed_ = false, is_invalid_ = false;

  const Opcode* opcode_ = nullptr;  ///< under way
  Bytes request_;
  std::deque<uint8_t> reply_;
  uint64_t taken_at_ = 0, data_at_ = 0;  ///< the last byte, the next one

  uint32_t count_ = 0, rings_ = 0;  ///< of mailboxes
  uint32_t next_outgoing_ = 0, next_incoming_ = 0;
  bool has_new_format_ = false;  ///< of control blocks
  std::map<uint32_t, Running> running_;
  // Not set back by a reset, so that no old callback can match a new command.
  uint64_t last_number_ = 0;
};

}  // namespace

std::unique_ptr<kern::Model> make_multimaster(ModelOptions& options) {
  return std::make_unique<Multimaster>(options);
}

}  // namespace sim

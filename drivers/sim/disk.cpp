/*
 * Simulates SCSI disks in memory, with the delays and faults of their commands. An adapter passes
 * schedule() a callback, and from there calls DiskSet::execute(), which hands an armed error on to
 * the disk and lets it decode the command against `content_`. A failure leaves its reason in
 * `sense_`, to be fetched once by take_sense() or REQUEST SENSE before another command clears it.
 * Delays come from one seeded generator, which adapters share through random(), so an additional
 * call changes the luck of all later commands.
 */
#include "drivers/sim/disk.h"

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <utility>

namespace sim {
namespace {

constexpr size_t NEW_SECTORS = 64 << 11;
constexpr uint64_t STALL = 40'000'000, LONGEST = 3000;  // microseconds

enum SenseKey : uint8_t { MEDIUM_ERROR = 3, HARDWARE_ERROR = 4, ILLEGAL_REQUEST = 5 };

/// A number with its highest byte first.
uint32_t Number(std::span<const uint8_t> bytes) {
  uint32_t number = 0;
  for (const uint8_t byte : bytes) number = number << 8 | byte;
  return number;
}

void Put(std::span<uint8_t> bytes, uint32_t number) {
  for (size_t i = bytes.size(); i > 0; --i, number >>= 8)
    bytes[i - 1] = static_cast<uint8_t>(number);
}

/// Where a command reads or writes, in sectors.
struct Extent {
  uint32_t first = 0, count = 0;
};

bool IsWrite(uint8_t opcode) { return opcode == 0x0A || opcode == 0x2A || opcode == 0xAA; }

/// Of reads and writes of 6, 10 and 12 bytes; nothing of other commands.
Extent ExtentOf(std::span<const uint8_t> cdb) {
  switch (cdb[0]) {
    case 0x08:
    case 0x0A:
      // The top three bits of byte 1 aren't part of the address, and a count of 0 means 256 here;
      // in the longer commands 0 stays 0.
      return {Number(cdb.subspan(1, 3)) & 0x1FFFFF, cdb[4] ? cdb[4] : 256u};
    case 0x28:
    case 0x2A:
      return {Number(cdb.subspan(2, 4)), Number(cdb.subspan(7, 2))};
    case 0xA8:
    case 0xAA:
      return {Number(cdb.subspan(2, 4)), Number(cdb.subspan(6, 4))};
    default:
      return {};
  }
}

Bytes Inquiry() {
  Bytes data(36);
  data[2] = data[3] = 2;  // SCSI-2
  data[4] = 31;
  data[7] = 0x32;  // wide, synchronous, takes tags
  // Vendor, product and revision, padded to 8, 16 and 4 characters: 28 in all, from byte 8 to the
  // end.
  constexpr std::string_view NAMES = "SIM     DISK            1.00";
  std::copy(NAMES.begin(), NAMES.end(), data.begin() + 8);
  return data;
}

}  // namespace

Disk::Disk(const std::string& file) : file_(file) {
  if (!file.empty()) {
    std::ifstream stream(file, std::ios::binary);
    // A character file may have no end. A folder opens, too.
    if (!stream || std::filesystem::is_character_file(file) ||
        std::filesystem::is_directory(file)) {
      std::fprintf(stderr, "kload: %s can't be read\n", file.c_str());
      std::exit(2);
    }
    content_.assign(std::istreambuf_iterator<char>(stream), {});
    // A partial sector at the end is left out: 1300 bytes give 2 sectors.
    content_.resize(content_.size() / SECTOR * SECTOR);
    return;
  }
  content_.resize(NEW_SECTORS * SECTOR);
  for (uint32_t i = 0; i < NEW_SECTORS; ++i) Put({&content_[size_t{i} * SECTOR], 4}, i);
}

bool Disk::Save(uint32_t sector, std::span<const uint8_t> data) const {
  if (file_.empty()) return true;
  // With `in` as well as `out` the file keeps its contents; `out` alone would empty it.
  std::fstream stream(file_, std::ios::binary | std::ios::in | std::ios::out);
  stream.seekp(std::streamoff{sector} * SECTOR);
  stream.write(reinterpret_cast<const char*>(data.data()),
               static_cast<std::streamsize>(data.size()));
  // Closing flushes the buffer, so fail() also covers an error that appears only then.
  stream.close();
  return !stream.fail();
}

uint32_t Disk::data_out_length(std::span<const uint8_t> cdb) const {
  return IsWrite(cdb[0]) ? ExtentOf(cdb).count * SECTOR : 0;
}

Disk::Outcome Disk::execute(std::span<const uint8_t> cdb, std::span<const uint8_t> data_out) {
  // Comes before `sense_` is cleared, and leaves `fails_` for the next other command. A length of
  // 0 asks for 4 bytes.
  if (cdb[0] == 0x03) {
    const auto sense = take_sense();
    const size_t length = std::min<size_t>(sense.size(), cdb[4] ? cdb[4] : 4);
    return {GOOD, Bytes(sense.begin(), sense.begin() + static_cast<ptrdiff_t>(length))};
  }
  sense_ = {};
  const auto fail = [&](SenseKey key, uint8_t code) {
    sense_[0] = 0x70;
    sense_[2] = key;
    sense_[7] = 10;
    sense_[12] = code;
    return Outcome{CHECK_CONDITION, {}};
  };

  Bytes data;
  switch (cdb[0]) {
    case 0x00:  // TEST UNIT READY
    case 0x1B:  // START UNIT
    case 0x35:  // SYNCHRONIZE CACHE
      break;
    case 0x12:
      data = Inquiry();
      data.resize(std::min<size_t>(data.size(), cdb[4]));
      break;
    case 0x1A:  // MODE SENSE: no pages
      data = {3, 0, 0, 0};
      data.resize(std::min<size_t>(data.size(), cdb[4]));
      break;
    case 0x25:
      data.resize(8);
      // The address of the last sector, not their number: 131071 for a new disk.
      Put({data.data(), 4}, sectors() - 1);
      Put({data.data() + 4, 4}, SECTOR);
      break;
    default: {
      const Extent extent = ExtentOf(cdb);
      // ExtentOf() gives 0 sectors for an unknown opcode, but a 10-byte read or write of 0 sectors
      // is valid and moves nothing.
      if (extent.count == 0 && cdb[0] != 0x28 && cdb[0] != 0x2A)
        return fail(ILLEGAL_REQUEST, 0x20);  // unknown command
      // In 64 bits, as 0xFFFFFFFF + 1 would otherwise wrap to 0 and pass.
      if (uint64_t{extent.first} + extent.count > sectors())
        return fail(ILLEGAL_REQUEST, 0x21);  // beyond the end
      const auto begin = content_.begin() + ptrdiff_t{extent.first} * SECTOR;
      const auto end = begin + ptrdiff_t{extent.count} * SECTOR;
      if (!IsWrite(cdb[0])) {
        data.assign(begin, end);
      } else if (data_out.size() != extent.count * SECTOR) {
        return fail(ILLEGAL_REQUEST, 0x4B);  // data phase error
      } else if (!fails_) {
        if (!Save(extent.first, data_out)) return fail(MEDIUM_ERROR, 0x0C);  // write error
        std::copy(data_out.begin(), data_out.end(), begin);
      }
    }
  }
  // Commands refused above return earlier and leave the error armed. A read that fails here still
  // hands over its data.
  if (std::exchange(fails_, false)) {
    fail(HARDWARE_ERROR, 0x44);
    return {CHECK_CONDITION, std::move(data)};
  }
  return {GOOD, std::move(data)};
}

std::array<uint8_t, 18> Disk::take_sense() { return std::exchange(sense_, {}); }

DiskSet::DiskSet(ModelOptions& options) : random_(take_number(options, "seed", 1)) {
  for (size_t id = 0; id < disks_.size(); ++id) {
    const std::string key = "disk" + std::to_string(id);
    if (options.contains(key)) disks_[id] = std::make_unique<Disk>(take_text(options, key, ""));
  }
}

unsigned DiskSet::count() const {
  return static_cast<unsigned>(std::count_if(disks_.begin(), disks_.end(),
                                             [](const auto& disk) { return disk != nullptr; }));
}

Disk::Outcome DiskSet::execute(unsigned id, std::span<const uint8_t> cdb,
                               std::span<const uint8_t> data_out) {
  Disk& disk = *disks_.at(id);
  // REQUEST SENSE doesn't use up the error, which waits for the next other command.
  if (cdb[0] != 0x03 && std::exchange(next_fails_, false)) disk.fail_next();
  return disk.execute(cdb, data_out);
}

void DiskSet::schedule(std::function<void()> complete) {
  const uint64_t now = kern::now();
  // Coarse steps, so that some end at the same time.
  const uint64_t delay = (1 + random(LONGEST / 100)) * 100;
  kern::after(stalled_until_ > now ? stalled_until_ - now + delay : delay,
              [this, complete = std::move(complete)]() mutable {
                // A stall may have begun since this was set up; then the command waits again, with
                // a new delay.
                if (kern::now() < stalled_until_) return schedule(std::move(complete));
                complete();
              });
}

bool DiskSet::poke(std::string_view event) {
  if (event == "error") {
    next_fails_ = true;
  } else if (event == "stall") {
    stalled_until_ = kern::now() + STALL;
  } else {
    return false;
  }
  return true;
}

}  // namespace sim

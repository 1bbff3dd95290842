// Disks, by the mid-layer's addresses HOST:CHANNEL:TARGET:LUN.

#include <cerrno>
#include <cstdio>
#include <fstream>
#include <list>

#include "basics/safe_file.h"
#include "drivers/kern/internal.h"
#include "drivers/kload/commands.h"

namespace kload {
namespace {

constexpr uint32_t SECTOR = 512;
/// What one command can ask for, and what a transfer may hold in memory.
constexpr uint32_t LONGEST_READ = 65535 * SECTOR, MOST_SECTORS = 1 << 19;

kern::ScsiAddress NextAddress(Line& line) {
  kern::ScsiAddress address{};
  char rest;
  // The extra %c catches text after the address: "0:0:2:0x" fills five fields instead of four and
  // is refused.
  if (std::sscanf(line.word().c_str(), "%d:%u:%u:%u%c", &address.host, &address.channel,
                  &address.id, &address.lun, &rest) != 4)
    throw Refusal{EINVAL};
  return address;
}

std::string InHex(uint32_t number) {
  // Eight digits and the terminating zero.
  char text[9];
  std::snprintf(text, sizeof text, "%08X", number);
  return text;
}

std::string Scsi(Line& line) {
  const kern::ScsiAddress address = NextAddress(line);
  const Bytes cdb = parse_hex(line.word());
  if (cdb.empty() || cdb.size() > 16) throw Refusal{EINVAL};
  const std::string reads = line.word();
  uint32_t length = 0;
  if (!reads.empty()) {
    if (reads[0] != 'r') throw Refusal{EINVAL};
    // What follows the "r" is the number of bytes to read, so "r512" asks for 512. Without this
    // word no data is expected.
    length = Line(reads.substr(1)).number();
    if (length > LONGEST_READ) throw Refusal{EINVAL};
  }
  kern::ScsiOutcome outcome;
  // Refuses only when the command couldn't be sent; what the device reports is in the result and
  // the sense data.
  check(kern::send_scsi(address, cdb, length, outcome));
  return "result " + InHex(outcome.result) + " sense " + hex(outcome.sense) + " data " +
         hex(outcome.data);
}

/// A transfer between a disk and a file.
struct Transfer {
  Bytes data;
  std::string file;  ///< empty for a write
  bool ended = false;
  std::string answer;

  // Called when the transfer is over. A successful read is written to its file here, and if that
  // fails the error number replaces the "ok".
  void End(uint32_t result) {
    ended = true;
    answer = result == 0 ? "ok" : "error " + InHex(result);
    if (result != 0 || file.empty()) return;
    const std::error_code error =
        ReplaceFile(file, {reinterpret_cast<const char*>(data.data()), data.size()});
    if (error) answer = std::to_string(-error.value());
  }
};
// A list, because the callback keeps a reference to its element, which must stay in place while
// others are added and removed.
std::list<Transfer> transfers;  ///< started with "&" and not waited for

void WaitFor(const Transfer& transfer) {
  kern::sleep_until([&] { return transfer.ended; }, kern::FOR_EVER, "a transfer",
                    kern::Place::current());
}

std::string Blk(Line& line) {
  const kern::ScsiAddress address = NextAddress(line);
  const std::string direction = line.word();
  const uint32_t sector = line.number(), count = line.number();
  const std::string file = line.word();
  const bool goes_on = line.word() == "&";
  if ((direction != "r" && direction != "w") || file.empty() || count > MOST_SECTORS)
    throw Refusal{EINVAL};
  const bool writes = direction == "w";

  transfers.emplace_back();
  Transfer& transfer = transfers.back();
  try {
    // At most 2^19 sectors of 512 bytes, which is 256 MiB.
    transfer.data.resize(size_t{count} * SECTOR);
    if (writes) {  // a shorter file is filled up with zeros
      std::ifstream stream(file, std::ios::binary);
      if (!stream) throw Refusal{ENOENT};
      stream.read(reinterpret_cast<char*>(transfer.data.data()),
                  static_cast<std::streamsize>(transfer.data.size()));
      // A file that is too short sets only the end and fail bits, so it isn't taken for an error.
      if (stream.bad()) throw Refusal{EIO};
    } else {
      transfer.file = file;
    }
    check(kern::start_block_io(address, writes, sector, transfer.data,
                               [&transfer](uint32_t result) { transfer.End(result); }));
  } catch (const Refusal&) {
    // Left in the list, a transfer that never started would keep "wait" from ever returning.
    transfers.pop_back();
    throw;
  }
  if (goes_on) return NO_ANSWER;
  WaitFor(transfer);
  // Copied first, as the text goes away with the transfer.
  const std::string answer = transfer.answer;
  transfers.pop_back();
  return answer;
}

// Answers one line for each transfer, in the order they were started and not in which they ended.
// With none open the answer is empty.
std::string Wait(Line&) {
  std::string answers;
  for (; !transfers.empty(); transfers.pop_front()) {
    WaitFor(transfers.front());
    answers += (answers.empty() ? "" : "\n") + transfers.front().answer;
  }
  return answers;
}

std::string Geom(Line& line) {
  const kern::ScsiAddress address = NextAddress(line);
  int geometry[3];
  // Throws on failure, so the numbers are read only after they have been filled in.
  check(kern::disk_geometry(address, line.number(), geometry));
  return std::to_string(geometry[0]) + "/" + std::to_string(geometry[1]) + "/" +
         std::to_string(geometry[2]);
}

constexpr Command COMMANDS[] = {{"scsi", Scsi}, {"blk", Blk}, {"wait", Wait}, {"geom", Geom}};

}  // namespace

std::span<const Command> scsi_commands() { return COMMANDS; }

}  // namespace kload

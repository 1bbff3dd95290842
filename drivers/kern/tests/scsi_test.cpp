/*
 * Puts the SCSI mid-layer to work on a small adapter whose disks are simulated. The fixture brings
 * up a host and scans it; the tests then send block transfers and single commands, which reach
 * Queue with the host's lock held. Queue accepts a command and finishes it later from a scheduled
 * function, while Reset forgets those still running. Both find the fixture's object through the
 * global `adapter`. The flags and pokes make commands fail, get lost or come late, and the
 * destructor checks that no findings or notes are left.
 */
#include "drivers/kern/scsi.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <set>

#include "drivers/kern/internal.h"
#include "drivers/kern/time.h"
#include "drivers/sim/disk.h"

namespace {

using kern::ScsiCommand;
using sim::Bytes;

/// The simplest driver: its adapter reads commands straight from memory.
struct Adapter {
  sim::ModelOptions options{{"disk2", ""}};
  sim::DiskSet disks{options};
  // Accepted and not yet finished. The scheduled completion looks here to learn whether a reset
  // has come between.
  std::set<ScsiCommand*> running;
  bool is_deaf = false;      ///< loses commands, until it is reset
  bool is_dead = false;      ///< and can't be reset
  int most = 0, resets = 0;  ///< at a time; of the host
};
Adapter* adapter;

// Copies between `bytes` and the command's memory until either is used up: 1536 bytes over two
// segments of 1024 move as 1024 and 512. A command without segments is treated as having one, made
// from its buffer.
void Move(ScsiCommand* command, Bytes& bytes, bool to_memory) {
  kern::Segment single{command->buffer, command->length, 0};
  const kern::Segment* segment = command->segment_count ? command->segments : &single;
  size_t at = 0;
  for (int i = 0; i < std::max(1, command->segment_count) && at < bytes.size(); ++i, ++segment) {
    const size_t size = std::min<size_t>(segment->length, bytes.size() - at);
    auto* const memory = static_cast<uint8_t*>(segment->memory);
    if (to_memory) {
      std::copy_n(&bytes[at], size, memory);
    } else {
      std::copy_n(memory, size, &bytes[at]);
    }
    at += size;
  }
}

// Refuses beyond five running commands, fewer than the template's limits of 8 and 6, so that the
// mid-layer has to cope with a busy host.
int Queue(ScsiCommand* command, void (*done)(ScsiCommand*)) {
  EXPECT_TRUE(command->device->host->lock->is_locked());
  if (adapter->running.size() >= 5) return kern::SCSI_HOST_BUSY;
  adapter->running.insert(command);
  adapter->most = std::max(adapter->most, static_cast<int>(adapter->running.size()));
  // Accepted but never finished: only a reset gets the command out of `running`.
  if (adapter->is_deaf) return 0;
  adapter->disks.schedule([command, done] {
    // A reset has emptied the set, so the command isn't the adapter's any more and mustn't be
    // finished.
    if (adapter->running.erase(command) == 0) return;
    if (!adapter->disks.at(command->device->id)) {
      command->result = 1 << 16;  // nobody there
      return done(command);
    }
    const std::span cdb(command->cdb, command->cdb_length);
    Bytes out(adapter->disks.at(command->device->id)->data_out_length(cdb));
    Move(command, out, false);
    auto outcome = adapter->disks.execute(command->device->id, cdb, out);
    Move(command, outcome.data, true);
    command->result = outcome.status;
    done(command);
  });
  return 0;
}

int Reset(ScsiCommand*) {
  ++adapter->resets;
  if (adapter->is_dead) return kern::SCSI_FAILED;
  adapter->running.clear();
  adapter->is_deaf = false;
  return kern::SCSI_SUCCESS;
}

// With 16 sectors a command, the 300 sectors of the first test need at least 19 commands.
kern::HostTemplate host_template{.name = "test",
                                 .proc_name = "test",
                                 .queue = Queue,
                                 .host_reset = Reset,
                                 .can_queue = 8,
                                 .this_id = 7,
                                 .segment_limit = 3,
                                 .commands_per_lun = 6,
                                 .max_sectors = 16};

class Scsi : public testing::Test {
 protected:
  Scsi() {
    // Comes before the host is added, as Queue goes through this pointer from then on.
    adapter = &adapter_;
    host_ = kern::allocate_scsi_host(&host_template, 0);
    EXPECT_EQ(kern::add_scsi_host(host_, nullptr), 0);
    kern::scan_scsi_host(host_);
    address_ = {host_->number, 0, 2, 0};
  }
  ~Scsi() override {
    kern::remove_scsi_host(host_);
    kern::drop_scsi_host(host_);
    EXPECT_EQ(kern::findings(), findings_);
    EXPECT_TRUE(kern::notes().empty());
  }
  /// Its result.
  uint32_t Transfer(bool writes, uint32_t sector, Bytes& data) {
    uint32_t result = 1;
    bool ended = false;
    EXPECT_EQ(kern::start_block_io(address_, writes, sector, data,
                                   [&](uint32_t last) {
                                     result = last;
                                     ended = true;
                                   }),
              0);
    // The callback writes to this function's variables, so it mustn't return before the callback
    // has run. The sleep also moves the time on, without which no event would come.
    kern::sleep_until([&] { return ended; }, kern::FOR_EVER, "test", kern::Place::current());
    return result;
  }

  // Initialised before the constructor's body runs, so findings from bringing the host up count as
  // well.
  const int findings_ = kern::findings();
  Adapter adapter_;
  kern::ScsiHost* host_;
  kern::ScsiAddress address_;
};

// 512 * 31 is a multiple of 256, so sector n begins with the byte n % 256. Neighbouring sectors
// differ, and swapped ones show.
Bytes Pattern(size_t size) {
  Bytes bytes(size);
  for (size_t i = 0; i < size; ++i) bytes[i] = static_cast<uint8_t>(i * 31 + i / 512);
  return bytes;
}

}  // namespace

TEST_F(Scsi, WhatIsWrittenIsRead) {
  Bytes written = Pattern(300 * 512), read(written.size());
  EXPECT_EQ(Transfer(true, 1000, written), 0u);
  EXPECT_EQ(Transfer(false, 1000, read), 0u);
  EXPECT_TRUE(read == written);
  EXPECT_EQ(adapter_.most, 5);  // it refuses the sixth

  Bytes number(512);
  EXPECT_EQ(Transfer(false, 999, number), 0u);
  // 999 is 3 * 256 + 231: an unwritten sector holds its own number, and the write from 1000 on has
  // left this one alone.
  EXPECT_EQ(number[2] * 256 + number[3], 999);
  kern::ScsiOutcome outcome;
  EXPECT_EQ(kern::send_scsi({address_.host, 0, 3, 0}, {0, 0, 0, 0, 0, 0}, 0, outcome), -ENODEV);
}

// A block transfer hides a single failure by trying again, whereas send_scsi hands it out: status
// 2 is a check condition, and sense key 4 a hardware error.
TEST_F(Scsi, TriesAgainWhatFails) {
  Bytes written = Pattern(100 * 512), read(written.size());
  adapter_.disks.poke("error");
  EXPECT_EQ(Transfer(true, 5, written), 0u);
  EXPECT_EQ(Transfer(false, 5, read), 0u);
  EXPECT_TRUE(read == written);

  adapter_.disks.poke("error");
  kern::ScsiOutcome outcome;
  ASSERT_EQ(kern::send_scsi(address_, {0, 0, 0, 0, 0, 0}, 0, outcome), 0);
  EXPECT_EQ(outcome.result, 2u);
  EXPECT_EQ(outcome.sense[2], 4);  // asked for by the mid-layer
  Bytes beyond(512);
  EXPECT_EQ(Transfer(false, 1 << 20, beyond), 2u);
}

TEST_F(Scsi, GivesUpADeadHost) {
  adapter_.is_deaf = adapter_.is_dead = true;
  Bytes data = Pattern(64 * 512);
  EXPECT_NE(Transfer(true, 0, data), 0u);
  // Nobody waits for it again.
  const uint32_t start = kern::ticks();
  EXPECT_NE(Transfer(false, 0, data), 0u);
  // No tick may pass: the second transfer has to fail at once, not after another time-out.
  EXPECT_EQ(kern::ticks(), start);
}

TEST_F(Scsi, RecoversLostCommands) {
  adapter_.is_deaf = true;
  const uint32_t start = kern::ticks();
  Bytes data = Pattern(64 * 512);
  EXPECT_EQ(Transfer(true, 0, data), 0u);
  // At least four commands are lost together, and one reset after 30000 ticks, or 30 seconds,
  // recovers them all.
  EXPECT_EQ(adapter_.resets, 1);
  EXPECT_NEAR(kern::ticks() - start, 30000, 100);

  // Held back for longer than the time-out: what comes late is no harm.
  adapter_.disks.poke("stall");
  EXPECT_EQ(Transfer(true, 0, data), 0u);
  EXPECT_EQ(adapter_.resets, 2);
}

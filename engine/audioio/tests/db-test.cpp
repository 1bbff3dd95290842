/*
 * Checks which samples get through double buffering when the engine and the disk work at different
 * speeds. The test's thread plays the engine: it moves blocks through an AUDIO_IO_DB_CLIENT, and
 * the server's thread carries them between that client's ring and a MEMORY_FILE, whose content is
 * in Disk(). Ramps give neighbouring samples different values, so a gap or a shift shows.
 * Recordings are compared after a stop, close or flush, when the disk thread must have written its
 * blocks.
 */
#include <gmock/gmock.h>

#include <atomic>
#include <cstdlib>
#include <new>
#include <semaphore>
#include <stdexcept>
#include <thread>

#include "audioio/audioio-db-client.h"
#include "audioio/audioio-db-server.h"
#include "audioio/tests/memory-file.h"

namespace {
// Per thread, so that what the disk thread allocates isn't counted against the engine's side.
thread_local int allocations = 0;
}

// Not inline, or the compiler sees new and free as a mismatch.
[[gnu::noinline]] void* operator new(size_t size) {
  ++allocations;
  if (void* memory = std::malloc(size)) return memory;
  throw std::bad_alloc();
}
[[gnu::noinline]] void operator delete(void* memory) noexcept { std::free(memory); }
[[gnu::noinline]] void operator delete(void* memory, size_t) noexcept { std::free(memory); }

namespace {

constexpr int kBlock = 4;

class DoubleBuffering : public testing::Test {
 protected:
  // 16 slots hold 15 blocks, since one slot stays empty to tell a full ring from an empty one.
  DoubleBuffering() { server.set_buffer_defaults(16, kBlock); }

  /// Starts the server as the engine does.
  void Start() {
    server.start();
    server.wait_for_full();
  }
  void Stop() {
    server.stop();
    server.wait_for_stop();
  }

  /// Writes blocks of a ramp that begins at sample `first`.
  void Write(AUDIO_IO_DB_CLIENT& client, int first, int blocks) {
    for (int i = 0; i < blocks; ++i) {
      SAMPLE_BUFFER buffer = Buffer(Ramp(kBlock, static_cast<float>(first + i * kBlock)));
      client.write_buffer(&buffer);
    }
  }

  /// Reads to the end, waiting for the disk thread where the engine would have an underrun.
  std::vector<float> ReadAll(AUDIO_IO_DB_CLIENT& client) {
    std::vector<float> result;
    SAMPLE_BUFFER buffer(kBlock, 1);
    const AUDIO_IO_DB_BUFFER* ring = server.get_client_buffer(client.child());
    // A finished ring ends the wait even when it is empty; read_buffer() then lets the client see
    // the end.
    while (!client.finished()) {
      while (ring->read_space() == 0 && !ring->finished()) std::this_thread::yield();
      client.read_buffer(&buffer);
      Append(result, Samples(buffer));
    }
    return result;
  }

  AUDIO_IO_DB_SERVER server;
};

TEST(DoubleBufferRing, CountsSlotsAcrossItsEnd) {
  AUDIO_IO_DB_BUFFER ring(32, 1, 1);
  EXPECT_EQ(ring.read_space(), 0);
  EXPECT_EQ(ring.write_space(), 31);
  for (int i = 0; i < 31; ++i) ring.advance_write_pointer();
  EXPECT_EQ(ring.read_space(), 31);
  EXPECT_EQ(ring.write_space(), 0);
  for (int i = 0; i < 5; ++i) ring.advance_read_pointer();
  for (int i = 0; i < 3; ++i) ring.advance_write_pointer();
  // 31 written - 5 read + 3 written = 29, which leaves 2 of 31 free, though the write position has
  // passed the end and is behind the read position.
  EXPECT_EQ(ring.read_space(), 29);
  EXPECT_EQ(ring.write_space(), 2);
}

/// Holds the disk back until the test lets it go.
class SlowDisk : public DoubleBuffering {
 protected:
  SlowDisk() : file("take", AUDIO_IO::io_write), client(&server, &file) {
    file.before_transfer = [this] {
      if (held) gate.acquire();
    };
    client.open();
    Start();
  }
  void Release() {
    // Cleared before the release, or the disk thread could come back to the gate and wait for a
    // second token that never comes.
    held = false;
    gate.release();
  }

  std::atomic<bool> held = true;
  std::binary_semaphore gate{0};
  MEMORY_FILE file;
  // Declared last and so destroyed first: it uses the file, whose hook uses the gate.
  AUDIO_IO_DB_CLIENT client;
};

TEST_F(SlowDisk, RecordingIsCompleteAfterStop) {
  Write(client, 1, 15);
  server.stop();
  Release();
  server.wait_for_stop();
  EXPECT_FALSE(server.is_running());
  EXPECT_EQ(Disk()["take"], Ramp(15 * kBlock));
  client.close();
  EXPECT_EQ(Disk()["take"], Ramp(15 * kBlock));
}

TEST_F(SlowDisk, RecordingIsCompleteAfterDisconnect) {
  Write(client, 1, 15);
  // close() waits for the disk, so another thread must let it go.
  std::thread disk([this] { Release(); });
  client.close();
  disk.join();
  EXPECT_EQ(Disk()["take"], Ramp(15 * kBlock));
  EXPECT_FALSE(file.is_open());
  EXPECT_TRUE(server.is_running());
}

TEST_F(SlowDisk, RecordingIsCompleteAfterSeek) {
  Write(client, 1, 10);
  std::thread disk([this] { Release(); });
  client.seek_position_in_samples(2 * kBlock);
  disk.join();
  Write(client, 1001, 3);
  client.close();
  std::vector<float> expected = Ramp(10 * kBlock);
  // Samples 8 to 19 are replaced; the 8 before and the 20 after them keep the first ramp.
  std::ranges::copy(Ramp(3 * kBlock, 1001), expected.begin() + 2 * kBlock);
  EXPECT_EQ(Disk()["take"], expected);
}

TEST_F(SlowDisk, RecordingIsCompleteAfterLoopPoints) {
  Release();
  for (int round = 0; round < 50; ++round) {
    Write(client, 1 + 100 * round, 10);
    Stop();
    server.flush();
    client.seek_position_in_samples(round * kBlock);
    Start();
  }
  client.close();
  std::vector<float> expected;
  for (int round = 0; round < 50; ++round) {
    // A round seeks for the one after it: rounds 0 and 1 both start at 0, round 2 at 4. Their
    // values differ by 100, so a block from the wrong round shows.
    const int at = std::max(round - 1, 0) * kBlock;
    expected.resize(at + 10 * kBlock);
    std::ranges::copy(Ramp(10 * kBlock, static_cast<float>(1 + 100 * round)),
                      expected.begin() + at);
  }
  EXPECT_EQ(Disk()["take"], expected);
}

TEST_F(SlowDisk, AnEngineWithoutAClockWaitsForTheDisk) {
  // Unpaced, the client waits for room instead of dropping blocks: 40 go through a ring that takes
  // 15.
  server.set_paced(false);
  std::thread disk([this] {
    // The engine has filled the ring and waits.
    while (server.get_client_buffer(&file)->write_space() > 0) std::this_thread::yield();
    Release();
  });
  Write(client, 1, 40);
  disk.join();
  client.close();
  EXPECT_EQ(Disk()["take"], Ramp(40 * kBlock));
  EXPECT_EQ(client.error(), "");
}

TEST_F(DoubleBuffering, APeriodThatBecameLongerThanTheRingIsWrittenWhole) {
  server.set_buffer_defaults(3, kBlock);
  MEMORY_FILE file("take", AUDIO_IO::io_write);
  AUDIO_IO_DB_CLIENT client(&server, &file);
  client.open();
  server.set_paced(false);
  Start();  // then the disk thread sleeps
  // 40 samples for a ring of 3 slots, of which 2 can be filled with 4 each, so they have to pass
  // in parts while the disk thread empties it.
  SAMPLE_BUFFER stretched = Buffer(Ramp(10 * kBlock));
  client.write_buffer(&stretched);
  client.close();
  EXPECT_EQ(Disk()["take"], Ramp(10 * kBlock));
}

TEST_F(SlowDisk, WhatAStalledDiskMissesIsSilentAndReported) {
  testing::internal::CaptureStderr();
  // The ring takes 15 blocks and the disk may have one more; 5 or 4 find no room.
  Write(client, 1, 20);
  Release();
  server.wait_for_full();
  Write(client, 1 + 20 * kBlock, 2);
  client.flush(true);
  std::vector<float> expected = Ramp(22 * kBlock);
  ASSERT_EQ(Disk()["take"].size(), expected.size());
  // The ramp starts at 1 and has no 0, so zeros are the silence put in for lost blocks.
  const int lost = static_cast<int>(std::ranges::count(Disk()["take"], 0));
  EXPECT_TRUE(lost == 4 * kBlock || lost == 5 * kBlock) << lost;
  // With 4 lost blocks, samples 64 to 79 are silent; the blocks written later still begin at 80,
  // their place in time.
  std::fill_n(expected.begin() + 20 * kBlock - lost, lost, 0.0F);
  EXPECT_EQ(Disk()["take"], expected);
  EXPECT_EQ(client.position_in_samples(), 22 * kBlock);
  EXPECT_EQ(testing::internal::GetCapturedStderr(),
            "(audioio-db-client) WARNING: Overrun in writing to \"take\". Trying to recover.\n");
  EXPECT_THAT(client.error(), testing::StartsWith("The disk was too slow for \"take\": 0.000 s"));
}

TEST_F(DoubleBuffering, ARecordingWaitsForALateDiskAtAnyRate) {
  server.set_buffer_defaults(3, 1000, std::chrono::seconds(2));
  for (const int rate : {44000, 192000}) {
    MEMORY_FILE file("take", AUDIO_IO::io_write);
    file.set_samples_per_second(rate);
    AUDIO_IO_DB_CLIENT client(&server, &file);
    client.open();
    // Two seconds at 44000 Hz are 88 blocks of 1000, so 87 are free; at 192000 Hz it is 383. The
    // time outweighs the 3 slots asked for.
    EXPECT_EQ(server.get_client_buffer(&file)->write_space(), 2 * rate / 1000 - 1);
  }
}

TEST_F(SlowDisk, ATakeThatEndsInAGapHasItsLength) {
  // At most 16 blocks find room, and no later write follows the gap, so close() has to add the
  // silence itself.
  Write(client, 1, 30);
  std::thread disk([this] { Release(); });
  client.close();
  disk.join();
  EXPECT_EQ(Disk()["take"].size(), 30U * kBlock);
}

TEST_F(SlowDisk, FailedDiskIsReported) {
  file.before_transfer = [] { throw std::runtime_error("disk full"); };
  Write(client, 1, 1);
  while (!server.get_client_buffer(&file)->finished()) std::this_thread::yield();
  // The ring knows of the failure first; the client takes it over with its next write.
  EXPECT_FALSE(client.finished());
  Write(client, 5, 1);
  EXPECT_TRUE(client.finished());
}

TEST_F(DoubleBuffering, InputIsDeliveredToItsLastSample) {
  // Three slots and many short files, to meet the moment in which the last block arrives.
  server.set_buffer_defaults(3, kBlock);
  for (int length = 0; length < 300; ++length) {
    Disk()["in"] = Ramp(length);
    MEMORY_FILE file("in");
    AUDIO_IO_DB_CLIENT client(&server, &file);
    client.open();
    // A client that joins a running server has to wait for its own ring to fill.
    if (server.is_running())
      server.wait_for_full();
    else
      Start();
    ASSERT_EQ(ReadAll(client), Ramp(length)) << length;
    EXPECT_EQ(client.position_in_samples(), length);
    EXPECT_EQ(client.xruns(), 0);
  }
}

TEST_F(DoubleBuffering, SeekWhileRunningDeliversTheNewPosition) {
  Disk()["in"] = Ramp(400);
  MEMORY_FILE file("in");
  AUDIO_IO_DB_CLIENT client(&server, &file);
  client.open();
  Start();
  SAMPLE_BUFFER buffer(kBlock, 1);
  // Steps of 13 land inside blocks of 4: a seek to 13 must give 14 to 17 at once, without blocks
  // read ahead from the old place.
  for (int at = 0; at < 390; at += 13) {
    client.seek_position_in_samples(at);
    client.read_buffer(&buffer);
    ASSERT_EQ(Samples(buffer), Ramp(kBlock, static_cast<float>(at + 1)));
  }
  // After the end, too.
  ReadAll(client);
  client.seek_to_beginning();
  EXPECT_FALSE(client.finished());
  EXPECT_EQ(ReadAll(client), Ramp(400));
}

TEST_F(DoubleBuffering, BlocksReadAheadAreCutAtTheEndOfProcessing) {
  Disk()["in"] = Ramp(100);
  MEMORY_FILE file("in");
  AUDIO_IO_DB_CLIENT client(&server, &file);
  client.open();
  Start();
  SAMPLE_BUFFER buffer(kBlock, 1);
  client.read_buffer(&buffer);
  // Blocks of 4 are already in the ring, so the second one, 5 to 8, is cut to 3 samples and the
  // position becomes 7, not 8.
  client.set_buffersize(3);
  client.read_buffer(&buffer);
  EXPECT_EQ(Samples(buffer), Ramp(3, 5));
  EXPECT_EQ(client.position_in_samples(), 7);
  EXPECT_EQ(file.buffersize(), kBlock);
}

TEST_F(DoubleBuffering, WhatComesTooLateIsLeftOutSoThatTheRestIsInTime) {
  Disk()["slow"] = Ramp(18);
  MEMORY_FILE file("slow");
  testing::internal::CaptureStderr();
  {
    // The total is printed when the client goes, so its scope ends before the captured text is
    // taken.
    AUDIO_IO_DB_CLIENT client(&server, &file);
    client.open();
    SAMPLE_BUFFER buffer(kBlock, 1);
    for (int i = 0; i < 2; ++i) {
      // The server hasn't started, so both reads find the ring empty. They are silent, and their 8
      // samples are later skipped: reading goes on with sample 9, and 10 of 18 remain.
      client.read_buffer(&buffer);
      EXPECT_EQ(Samples(buffer), std::vector<float>(kBlock));
      EXPECT_FALSE(client.finished());
    }
    Start();
    EXPECT_EQ(ReadAll(client), Ramp(10, 9));
    EXPECT_NE(client.error(), "");
    client.seek_to_beginning();
    EXPECT_EQ(ReadAll(client), Ramp(18));
  }
  EXPECT_EQ(testing::internal::GetCapturedStderr(),
            "(audioio-db-client) WARNING: Underrun in reading from \"slow\". Trying to recover.\n"
            "(audioio-db-client) There were total 1 xruns.\n");
}

TEST_F(DoubleBuffering, ClientsComeAndGoWhileTheServerRuns) {
  Disk()["in"] = Ramp(200);
  MEMORY_FILE in("in"), out("out", AUDIO_IO::io_write);
  AUDIO_IO_DB_CLIENT input(&server, &in);
  input.open();
  Start();
  {
    AUDIO_IO_DB_CLIENT output(&server, &out);
    output.open();
    Write(output, 1, 5);
  }
  EXPECT_EQ(Disk()["out"], Ramp(5 * kBlock));
  EXPECT_EQ(server.get_client_buffer(&out), nullptr);
  EXPECT_TRUE(server.is_running());
  EXPECT_EQ(ReadAll(input), Ramp(200));
}

TEST_F(DoubleBuffering, EngineSideAllocatesNothing) {
  Disk()["in"] = Ramp(4000);
  MEMORY_FILE in("in"), out("out", AUDIO_IO::io_write);
  AUDIO_IO_DB_CLIENT input(&server, &in), output(&server, &out);
  input.open();
  output.open();
  Start();
  SAMPLE_BUFFER buffer(kBlock, 1), changed(2 * kBlock + 1, 3);
  const AUDIO_IO_DB_BUFFER* from = server.get_client_buffer(&in);
  const AUDIO_IO_DB_BUFFER* to = server.get_client_buffer(&out);
  const int before = allocations;
  while (!input.finished()) {
    while ((from->read_space() == 0 && !from->finished()) || to->write_space() == 0)
      std::this_thread::yield();
    input.read_buffer(&buffer);
    output.write_buffer(&buffer);
  }
  while (to->write_space() < 3) std::this_thread::yield();
  // 9 samples need slots for 4 + 4 + 1, hence the wait for three; splitting them and dropping the
  // extra channels must not allocate either.
  output.write_buffer(&changed);  // what chains may make of a period
  EXPECT_EQ(allocations, before);
  output.close();
  EXPECT_EQ(Disk()["out"].size(), 4000U + 2 * kBlock + 1);
  Disk()["out"].resize(4000);
  EXPECT_EQ(Disk()["out"], Ramp(4000));
}

}  // namespace

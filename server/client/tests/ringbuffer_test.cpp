/*
 * Drives the ring buffer from one thread to check how much it holds and where its pieces lie, then
 * lets a writer and a reader use it at once. Each test creates its own ring and frees it at the
 * end, so none depends on another. In the threaded test both sides work out a byte from its
 * position in the stream, so they share nothing but the ring.
 */
#include <gtest/gtest.h>
#include <jack/ringbuffer.h>

#include <cstdint>
#include <random>
#include <string>
#include <thread>

namespace {

TEST(RingBufferTest, SizesArePowersOfTwo) {
  const struct {
    size_t asked, size;
  } cases[] = {{0, 2}, {1, 2}, {2, 2}, {3, 4}, {1000, 1024}, {1024, 1024}, {1025, 2048}};
  for (const auto [asked, size] : cases) {
    jack_ringbuffer_t* ring = jack_ringbuffer_create(asked);
    EXPECT_EQ(ring->size, size);
    // One byte more than the ring's memory, so the write must be cut short. One byte of a ring
    // stays unused: 1000 asked gives 1024, which hold 1023.
    const std::string bytes(size + 1, 'x');
    EXPECT_EQ(jack_ringbuffer_write_space(ring), size - 1);
    EXPECT_EQ(jack_ringbuffer_write(ring, bytes.data(), bytes.size()), size - 1);
    EXPECT_EQ(jack_ringbuffer_write(ring, bytes.data(), 1), 0);
    EXPECT_EQ(jack_ringbuffer_read_space(ring), size - 1);
    jack_ringbuffer_reset(ring);
    EXPECT_EQ(jack_ringbuffer_read_space(ring), 0);
    jack_ringbuffer_free(ring);
  }
  EXPECT_EQ(jack_ringbuffer_create(SIZE_MAX), nullptr);
}

TEST(RingBufferTest, WrapsInTwoPieces) {
  jack_ringbuffer_t* ring = jack_ringbuffer_create(8);
  char bytes[8] = {};
  jack_ringbuffer_data_t pieces[2];
  jack_ringbuffer_get_read_vector(ring, pieces);
  EXPECT_EQ(pieces[0].len + pieces[1].len, 0);

  jack_ringbuffer_write(ring, "123456", 6);
  EXPECT_EQ(jack_ringbuffer_read(ring, bytes, 5), 5);
  // Reading stands at 5 and writing at 6 of 8, so 8 - 1 - 1 = 6 bytes are free: 2 up to the end
  // and 4 from the start.
  jack_ringbuffer_get_write_vector(ring, pieces);
  EXPECT_EQ(pieces[0].len, 2);
  EXPECT_EQ(pieces[1].len, 4);
  EXPECT_EQ(jack_ringbuffer_write(ring, "789ab", 5), 5);
  jack_ringbuffer_get_read_vector(ring, pieces);
  EXPECT_EQ(std::string(pieces[0].buf, pieces[0].len), "678");
  EXPECT_EQ(std::string(pieces[1].buf, pieces[1].len), "9ab");
  EXPECT_EQ(jack_ringbuffer_peek(ring, bytes, 8), 6);
  EXPECT_EQ(std::string(bytes, 6), "6789ab");
  jack_ringbuffer_read_advance(ring, 3);  // ends exactly at the end
  EXPECT_EQ(jack_ringbuffer_read(ring, bytes, 8), 3);
  EXPECT_EQ(std::string(bytes, 3), "9ab");
  jack_ringbuffer_free(ring);
}

TEST(RingBufferTest, CarriesEveryByteBetweenTwoThreads) {
  constexpr uint32_t BYTES = 1 << 20;
  jack_ringbuffer_t* ring = jack_ringbuffer_create(64);
  std::thread writer([ring] {
    std::minstd_rand random(1);
    char bytes[80];
    for (uint32_t sent = 0; sent < BYTES;) {
      // Up to 79 bytes, more than the 63 that fit, so a write can be cut short. Only written bytes
      // advance `sent`; the rest is worked out again.
      const uint32_t count = std::min<uint32_t>(random() % sizeof bytes, BYTES - sent);
      for (uint32_t i = 0; i < count; i++) bytes[i] = (sent + i) * 7 >> 3;
      const size_t written = jack_ringbuffer_write(ring, bytes, count);
      sent += written;
      if (written == 0) std::this_thread::yield();
    }
  });
  std::minstd_rand random(2);
  char bytes[80];
  uint32_t wrong = 0;
  for (uint32_t received = 0; received < BYTES;) {
    const size_t count = jack_ringbuffer_read(ring, bytes, random() % sizeof bytes);
    // Bytes one lap of 64 apart differ by 56, so data left from the lap before would be noticed.
    for (size_t i = 0; i < count; i++) wrong += bytes[i] != char((received + i) * 7 >> 3);
    received += count;
    if (count == 0) std::this_thread::yield();
  }
  writer.join();
  EXPECT_EQ(wrong, 0);
  jack_ringbuffer_free(ring);
}

}  // namespace

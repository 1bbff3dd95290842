/*
 * A queue of bytes between one reading and one writing thread, without locks. The storage is a
 * power of two in size, so indexes wrap by a mask. Reading and writing limit the count to the
 * space there is, copy one or two pieces and only then move their own index. One byte always stays
 * free, so equal indexes mean empty.
 */
#include <jack/ringbuffer.h>

#include <algorithm>
#include <bit>
#include <cstdint>
#include <cstdlib>
#include <cstring>

// Each index is written by one side only, after the bytes it speaks of were copied.

namespace {

// Pairs with the release in Set: a side that sees the other's new index also sees the bytes copied
// before it.
size_t Get(const volatile size_t& index) { return __atomic_load_n(&index, __ATOMIC_ACQUIRE); }
void Set(volatile size_t& index, size_t value) {
  __atomic_store_n(&index, value, __ATOMIC_RELEASE);
}

/// The `count` bytes from `index` on as one piece, or as two when they pass the end of the storage.
void GetPieces(const jack_ringbuffer_t* ring, size_t index, size_t count,
               jack_ringbuffer_data_t* pieces) {
  // With a size of 8, index 6 and count 5, the pieces are 2 bytes from 6 on and 3 from the start.
  // Without a wrap the second has length 0.
  const size_t first = std::min(count, ring->size - index);
  pieces[0] = {ring->buf + index, first};
  pieces[1] = {ring->buf, count - first};
}

}  // namespace

jack_ringbuffer_t* jack_ringbuffer_create(size_t size) {
  // std::bit_ceil is undefined when the next power of two doesn't fit the type.
  if (size > SIZE_MAX / 2) {
    return nullptr;
  }
  auto* ring = static_cast<jack_ringbuffer_t*>(calloc(1, sizeof(jack_ringbuffer_t)));
  if (!ring) {
    return nullptr;
  }
  // A size of 1000 becomes 1024, with room for 1023 bytes. A size of 1 could hold nothing, hence
  // the minimum of 2.
  ring->size = std::max<size_t>(std::bit_ceil(size), 2);
  ring->size_mask = ring->size - 1;
  ring->buf = static_cast<char*>(calloc(ring->size, 1));
  if (ring->buf) {
    return ring;
  }
  free(ring);
  return nullptr;
}

void jack_ringbuffer_free(jack_ringbuffer_t* ring) {
  if (ring) {
    free(ring->buf);
  }
  free(ring);
}

int jack_ringbuffer_mlock(jack_ringbuffer_t* ring) {
  ring->mlocked = 1;
  return 0;
}

void jack_ringbuffer_reset(jack_ringbuffer_t* ring) {
  // Both sides must be at rest, as the indexes change one after the other.
  Set(ring->read_ptr, 0);
  Set(ring->write_ptr, 0);
}

size_t jack_ringbuffer_read_space(const jack_ringbuffer_t* ring) {
  // The mask also mends a difference below zero: with a size of 8, writing at 2 and reading at 6,
  // it is (2 - 6) & 7 = 4.
  return (Get(ring->write_ptr) - Get(ring->read_ptr)) & ring->size_mask;
}

size_t jack_ringbuffer_write_space(const jack_ringbuffer_t* ring) {
  // The 1 is the byte that stays free: an empty ring of 8 has room for 7.
  return (Get(ring->read_ptr) - Get(ring->write_ptr) - 1) & ring->size_mask;
}

size_t jack_ringbuffer_peek(jack_ringbuffer_t* ring, char* dest, size_t count) {
  count = std::min(count, jack_ringbuffer_read_space(ring));
  jack_ringbuffer_data_t pieces[2];
  GetPieces(ring, Get(ring->read_ptr), count, pieces);
  memcpy(dest, pieces[0].buf, pieces[0].len);
  memcpy(dest + pieces[0].len, pieces[1].buf, pieces[1].len);
  return count;
}

size_t jack_ringbuffer_read(jack_ringbuffer_t* ring, char* dest, size_t count) {
  count = jack_ringbuffer_peek(ring, dest, count);
  jack_ringbuffer_read_advance(ring, count);
  return count;
}

size_t jack_ringbuffer_write(jack_ringbuffer_t* ring, const char* src, size_t count) {
  count = std::min(count, jack_ringbuffer_write_space(ring));
  jack_ringbuffer_data_t pieces[2];
  GetPieces(ring, Get(ring->write_ptr), count, pieces);
  memcpy(pieces[0].buf, src, pieces[0].len);
  memcpy(pieces[1].buf, src + pieces[0].len, pieces[1].len);
  jack_ringbuffer_write_advance(ring, count);
  return count;
}

void jack_ringbuffer_read_advance(jack_ringbuffer_t* ring, size_t count) {
  // The count isn't checked, so it must not exceed the space for reading; the same goes for
  // writing below.
  Set(ring->read_ptr, (Get(ring->read_ptr) + count) & ring->size_mask);
}

void jack_ringbuffer_write_advance(jack_ringbuffer_t* ring, size_t count) {
  Set(ring->write_ptr, (Get(ring->write_ptr) + count) & ring->size_mask);
}

void jack_ringbuffer_get_read_vector(const jack_ringbuffer_t* ring,
                                     jack_ringbuffer_data_t* pieces) {
  // The pieces point into the storage itself. The bytes stay unread until
  // jack_ringbuffer_read_advance is called.
  GetPieces(ring, Get(ring->read_ptr), jack_ringbuffer_read_space(ring), pieces);
}

void jack_ringbuffer_get_write_vector(const jack_ringbuffer_t* ring,
                                      jack_ringbuffer_data_t* pieces) {
  GetPieces(ring, Get(ring->write_ptr), jack_ringbuffer_write_space(ring), pieces);
}

#ifndef JACK_RINGBUFFER_H
#define JACK_RINGBUFFER_H

#include <stddef.h>

#ifdef __cplusplus
extern "C" {
#endif

/* A ring of bytes between one thread that writes and one that reads, without locks. Only create,
   free and reset need that neither side works. */

typedef struct {
  char* buf;
  size_t len;
} jack_ringbuffer_data_t;

typedef struct {
  char* buf;
  volatile size_t write_ptr;
  volatile size_t read_ptr;
  size_t size; /* a power of two */
  size_t size_mask;
  int mlocked;
} jack_ringbuffer_t;

/* A ring of at least `size` bytes, one of which always stays free; null without memory. */
jack_ringbuffer_t* jack_ringbuffer_create(size_t size);
void jack_ringbuffer_free(jack_ringbuffer_t* ring);
int jack_ringbuffer_mlock(jack_ringbuffer_t* ring);
void jack_ringbuffer_reset(jack_ringbuffer_t* ring);

/* For the reader. Read and peek answer how many bytes they copied. */
size_t jack_ringbuffer_read_space(const jack_ringbuffer_t* ring);
size_t jack_ringbuffer_read(jack_ringbuffer_t* ring, char* dest, size_t count);
size_t jack_ringbuffer_peek(jack_ringbuffer_t* ring, char* dest, size_t count);
void jack_ringbuffer_read_advance(jack_ringbuffer_t* ring, size_t count);
/* The readable bytes where they lie: two pieces, the second empty when they don't wrap. */
void jack_ringbuffer_get_read_vector(const jack_ringbuffer_t* ring, jack_ringbuffer_data_t* pieces);

/* For the writer. */
size_t jack_ringbuffer_write_space(const jack_ringbuffer_t* ring);
size_t jack_ringbuffer_write(jack_ringbuffer_t* ring, const char* src, size_t count);
void jack_ringbuffer_write_advance(jack_ringbuffer_t* ring, size_t count);
void jack_ringbuffer_get_write_vector(const jack_ringbuffer_t* ring,
                                      jack_ringbuffer_data_t* pieces);

#ifdef __cplusplus
}
#endif

#endif

// What the parts of libzorbelaudio share.
#pragma once

#include "tools/zorbel/duplexdev.h"

inline bool traces(const duplexDev* dev) { return dev->cflags & DEV_TRACE; }

inline int frame_bytes(const duplexDev* dev) { return 2 * dev->channels; }

// Programs that load the library see only the names in duplexdev.h.
#pragma GCC visibility push(hidden)

/// Gives the record a new transfer buffer, full of zeros, for that many bytes and for a period.
/// False when there isn't as much memory.
bool replace_buffer(duplexDev* dev, int bytes);

int alsa_read(const duplexDev* dev, void* buffer, int frames);
int alsa_write(const duplexDev* dev, const void* buffer, int frames);

#pragma GCC visibility pop

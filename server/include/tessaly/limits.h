// What the audio server's clients may count on; for those that are built with it.
#pragma once

#include <jack/types.h>

/// Frames of the longest period, which may begin while a client runs. jack.h names it for programs
/// that are built elsewhere.
constexpr jack_nframes_t BUFFER_SIZE_MAX = 8192;

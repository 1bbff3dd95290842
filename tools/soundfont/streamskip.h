#pragma once

#include <cstdint>
#include <cstdio>

/// Skips bytes of a stream: by a seek, or by reading them. Stops at the end of the file.
extern "C" void streamskip(uint32_t count, std::FILE* stream, int seekable);

// build/lib/streamskip.o, for outside SoundFont tools; Bankdump has it too.

#include "tools/soundfont/streamskip.h"

#include <algorithm>

extern "C" void streamskip(uint32_t count, std::FILE* stream, int seekable) {
  if (seekable && fseeko(stream, count, SEEK_CUR) == 0) return;
  char block[1024];
  while (count > 0) {
    const size_t read = std::fread(block, 1, std::min<size_t>(count, sizeof block), stream);
    if (read == 0) return;
    count -= static_cast<uint32_t>(read);
  }
}

// Joins a film and its sound, both encoded for a Video CD, into the one file that goes onto it.

#include "tools/common/program.h"
#include "tools/vcdmux/multiplexer.h"

int main(int argc, char** argv) {
  if (argc != 4) fail("Usage:\n   %s in.m1v in.mp2 out.mpg\n", argv[0]);
  SectorFile::refuse_existing(argv[3]);
  VideoStream video(argv[1]);
  AudioStream audio(argv[2]);
  SectorFile output(argv[3]);
  Multiplexer(video, audio, output).run();
}

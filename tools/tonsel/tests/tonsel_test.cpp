/*
 * Runs the recorders and players in a scratch folder against a simulated sound card and examines
 * the files, output and exit status that they leave. Environment variables give the card its
 * speed, the sound it hears and the file it plays to, and a single command can override them.
 * Sound made by sox serves as the reference: raw takes must equal it byte for byte, GSM takes must
 * resemble it. The last test calls the header code directly, with damaged files.
 */
#include <gmock/gmock.h>
#include <unistd.h>

#include <cmath>
#include <cstring>
#include <numeric>
#include <random>
#include <vector>

#include "support/command.h"
#include "support/scratch_folder.h"
#include "tools/tonsel/wavhdr.h"

using testing::EndsWith;
using testing::HasSubstr;

namespace {

// The bytes before the sound in the WAV files that these programs write.
constexpr size_t HEAD = 44;

uint32_t DataSize(const std::string& wav) {
  uint32_t size;
  // The size of the sound is the last field of the head, at bytes 40 to 43. Copied, since a
  // string's bytes need not be aligned for an integer.
  std::memcpy(&size, wav.data() + HEAD - sizeof size, sizeof size);
  return size;
}

std::vector<int16_t> Samples(const std::string& wav) {
  // Takes the sound as 16 bits; an odd last byte is left out.
  std::vector<int16_t> samples((wav.size() - HEAD) / 2);
  std::memcpy(samples.data(), wav.data() + HEAD, 2 * samples.size());
  return samples;
}

/// How alike two sounds are, as far as the first one goes: 1 for the same sound.
double Likeness(const std::vector<int16_t>& a, const std::vector<int16_t>& b) {
  // The cosine of the angle between the two as vectors, so loudness does not matter. Both products
  // run over the length of the first sound, so the second must be at least as long.
  const auto product = [size = a.size()](const auto& a, const auto& b) {
    return std::inner_product(a.begin(), a.begin() + size, b.begin(), 0.0);
  };
  return product(a, b) / std::sqrt(product(a, a) * product(b, b));
}

/// A folder with the sound in.wav (8000 Hz, 16 bits), which the sound card hears five times as fast
/// as others. What it plays goes to out.wav.
class Tonsel : public testing::Test {
 protected:
  Tonsel() {
    setenv("SOUNDCARD_PATIENT", "yes", 1);
    // In millionths above the normal speed: 4000000 makes 1 + 4 = 5 times.
    setenv("SOUNDCARD_PPM", "4000000", 1);
    setenv("SOUNDCARD_CAPTURE", scratch_.path("in.wav").c_str(), 1);
    setenv("SOUNDCARD_PLAYBACK", scratch_.path("out.wav").c_str(), 1);
    // 40000 samples, 80000 bytes. -D keeps sox from adding dither noise, and the rising tone makes
    // a shift in time show up.
    Run("sox -n -D -r 8000 -c 1 -b 16 in.wav synth 5 sine 300:900 vol 0.5");
  }
  house::Outcome Run(const std::string& line) const {
    return house::Run("cd " + scratch_.path() + "; " + line);
  }
  struct Case {
    const char *line, *message;
    int status;
  };
  void Check(std::initializer_list<Case> cases) const {
    for (const auto& [line, message, status] : cases) {
      const house::Outcome run = Run(line);
      EXPECT_EQ(run.status, status) << line;
      EXPECT_THAT(run.output, HasSubstr(message));
    }
  }

  house::ScratchFolder scratch_;
};

}  // namespace

TEST_F(Tonsel, RecordsAndPlays) {
  house::Outcome run = Run("tonsel-rec -d 16 -l 2 -f a.wav -s l");
  EXPECT_EQ(run.status, 0);
  EXPECT_THAT(run.output, HasSubstr("Recording [FILE: a.wav] [LENGTH: 32000]\n"
                                    "[RATE: 8000] [BPS: 16000] [DEPTH: 16] [CHANNELS: 1]\n"));
  EXPECT_THAT(run.output, EndsWith("\r[TIME: 00:00:02]\n"));
  // cmp prints nothing for equal files, so the heads agree with those of sox as well.
  EXPECT_EQ(Run("sox in.wav cut.wav trim 0 2; cmp cut.wav a.wav").output, "");

  run = Run("tonsel-play a.wav");
  EXPECT_EQ(run.status, 0);
  EXPECT_THAT(run.output, HasSubstr("Playing [FILE: a.wav] [LENGTH: 32000]\n"));
  EXPECT_EQ(Run("cmp a.wav out.wav").output, "");
}

TEST_F(Tonsel, RecordsAsTheDriverGrants) {
  // 44100 frames of 2 channels with 2 bytes make 176400 bytes a second.
  EXPECT_THAT(Run("tonsel-rec -c 2 -r 44100 -d 16 -l 2").output,
              HasSubstr("[LENGTH: 352800]\n[RATE: 44100] [BPS: 176400] "));
  EXPECT_EQ(scratch_.read("untitled.wav").size(), HEAD + 352800);
  Run("tonsel-rec -r 1000 -l 1");  // the card begins at 4000
  // The length follows the granted rate: one second is 4000 samples, not the 1000 asked for.
  EXPECT_THAT(Run("sox --i untitled.wav").output, HasSubstr("00:00:01.00 = 4000 samples"));
  // 4000 for 1000 would play four times too fast, so the player refuses.
  EXPECT_THAT(Run("sox -n -r 1000 -b 8 slow.wav trim 0 1; tonsel-play slow.wav").output,
              EndsWith("\nCannot initialize DSP\n"));
}

TEST_F(Tonsel, GsmFiles) {
  // This rate leaves a rest: 2 * 8010 * 2 = 32040 bytes are 100 blocks of 320 and 40 more.
  EXPECT_EQ(Run("tonsel-gsmrec -r 8010 -l 2 -f a.wav").status, 0);
  std::string file = scratch_.read("a.wav");
  EXPECT_EQ(DataSize(file), 32040);
  EXPECT_EQ(file.size(), HEAD + 101 * 33);  // the last frame holds 40 bytes of sound
  const std::vector<int16_t> original = Samples(scratch_.read("in.wav"));

  // The low byte of the field with the bits per sample.
  file[34] = 8;  // what older recorders wrote
  scratch_.write("old.wav", file);
  // 50 whole frames and 10 bytes of the next, which is too short to decode and ends the playing
  // without an error.
  scratch_.write("cut.wav", file.substr(0, HEAD + 50 * 33 + 10));
  for (const auto& [name, frames] : {std::pair("a.wav", 101), {"old.wav", 101}, {"cut.wav", 50}}) {
    const house::Outcome run = Run("tonsel-gsmplay " + std::string(name));
    EXPECT_EQ(run.status, 0);
    EXPECT_THAT(run.output, HasSubstr("[DEPTH: 16]"));
    const std::vector<int16_t> played = Samples(scratch_.read("out.wav"));
    EXPECT_EQ(played.size(), frames * 160);
    // GSM loses detail, so the samples cannot be compared for equality.
    EXPECT_GT(Likeness(played, original), 0.99) << name;
  }
}

TEST_F(Tonsel, InterruptedOrKilled) {
  // The first two are caught, and `record` returns 1. Nothing catches KILL, for which the shell
  // reports 128 + 9.
  const std::pair<const char*, int> cases[] = {{"INT", 1}, {"TERM", 1}, {"KILL", 128 + SIGKILL}};
  for (const char* program : {"tonsel-rec", "tonsel-gsmrec"}) {
    for (const auto& [signal, status] : cases) {
      // The first TIME appears once a block and its head are written, so there is sound to find. A
      // shell without job control starts background programs with SIGINT ignored, so the INT case
      // also shows that the recorder sets that signal up itself.
      const house::Outcome run =
          Run(std::string("rm -f a.wav time; ") + program +
              " -f a.wav 2>time & until grep -qs TIME time; do sleep 0.01; done; kill -" + signal +
              " $!; wait $!");
      EXPECT_EQ(run.status, status);
      const std::string file = scratch_.read("a.wav");
      // The head counts sound, of which 320 bytes take 33 in a GSM file.
      const size_t stored =
          program == std::string("tonsel-rec") ? DataSize(file) : DataSize(file) / 320 * 33;
      EXPECT_GT(stored, 0);
      // KILL can strike between the sound and its head; then the file may be longer than the head
      // says.
      EXPECT_TRUE(file.size() == HEAD + stored || status != 1);
    }
  }
}

TEST_F(Tonsel, AnOldTakeStaysUntilThereIsSound) {
  const std::string old(100000, 'x');
  scratch_.write("a.wav", old);
  // A thousandth of the normal speed, so the signal comes before the first block does.
  EXPECT_EQ(Run("SOUNDCARD_PPM=-999000 tonsel-rec -f a.wav >log &"  // a block takes minutes
                "until grep -qs Recording log; do sleep 0.01; done; kill -KILL $!; wait $!")
                .status,
            128 + SIGKILL);
  EXPECT_TRUE(scratch_.read("a.wav") == old);
  // A block takes a second. Where the signal came later than that, once more.
  Run("cp a.wav old.wav; until [ -e in_time ]; do rm -f log; cp old.wav a.wav;"
      "SOUNDCARD_PPM=-500000 tonsel-rec -f a.wav >log &"
      "until grep -qs Recording log; do sleep 0.01; done; kill -INT $!;"
      "cmp -s a.wav old.wav && touch in_time; wait $!; done");
  EXPECT_TRUE(scratch_.read("a.wav") == old);
  EXPECT_EQ(Run("tonsel-rec -l 1 -f a.wav").status, 0);
  // The 100000 old bytes are gone, not just written over at the front.
  EXPECT_EQ(scratch_.read("a.wav").size(), HEAD + 8000);
}

TEST_F(Tonsel, RecordsWhileTheTerminalIsStopped) {
  // Opened both ways, the pipe has a reader that never reads, and dd fills it to the brim. A
  // recorder that waited to print its time there would hang, and timeout would end it with 124.
  EXPECT_EQ(
      Run("mkfifo full; exec 3<>full; dd if=/dev/zero of=full bs=4096 oflag=nonblock 2>/dev/null;"
          "timeout 30 tonsel-rec -l 1 -f a.wav 2>&3")
          .status,
      0);
  EXPECT_EQ(DataSize(scratch_.read("a.wav")), 8000);
}

TEST_F(Tonsel, WhatGoesWrong) {
  // The head still promises 80000 bytes, but just 956 follow.
  Run("head -c 1000 in.wav > cut.wav");
  // An empty LD_PRELOAD takes the simulated card away. /dev/full can be opened but refuses what is
  // written. 4000000 seconds at 8000 bytes are more than a WAV file holds.
  Check({
      {"tonsel-rec", "USE: tonsel-rec <options> \n", 255},
      {"tonsel-rec -l", "USE: ", 255},
      {"tonsel-rec -l -1", "USE: ", 255},
      {"tonsel-rec -d 12", "USE: ", 255},
      {"tonsel-rec -s x", "USE: ", 255},
      {"tonsel-rec -l 4000000", "USE: ", 255},
      {"tonsel-rec -f /dev/full", "Error writing file: /dev/full\n", 255},
      {"LD_PRELOAD= tonsel-rec -l 1 -f none.wav",
       "Cannot open /dev/dsp.  Do you have permision?\nError initializing DSP\n", 255},
      {"tonsel-rec -l 0 -s c", "Error initializing MIXER\n", 0},  // the card has no CD
      {"tonsel-play", "USE: tonsel-play <file.wav>\n", 255},
      {"tonsel-play none.wav", "Error opening file: none.wav\n", 255},
      {"LD_PRELOAD= tonsel-play in.wav", "Cannot initialize DSP\n", 255},
      {"tonsel-play cut.wav && cmp -n 956 -i 44 cut.wav out.wav", "[LENGTH: 80000]", 0},
  });
}

TEST_F(Tonsel, FullDisksAndStrangeDevices) {
  if (!house::MayMount()) GTEST_SKIP() << "needs the right to mount";
  Run("mkdir small; mount -t tmpfs -o size=16k none small");
  // Neither of the first two has a length, so they run until the 16 KB are used up. The high rate
  // fills them sooner, as GSM stores little.
  Check({
      {"tonsel-rec -f small/a.wav", "Error writing file: small/a.wav\n", 255},
      {"rm small/*; tonsel-gsmrec -r 192000 -f small/a.wav", "Error writing file: ", 255},
      {"unshare -m sh -c 'mount -t tmpfs none /dev; >/dev/dsp; LD_PRELOAD= tonsel-rec -l 1'",
       "\nError initializing DSP\n", 255},  // a device that refuses every setting
  });
  // A folder with something mounted on it cannot be removed.
  Run("umount small");
}

TEST_F(Tonsel, ATakeIsOnTheDiskOrFails) {
  // It is smaller than it says.
  if (Run("mkdir small m; mount -t tmpfs -o size=1M none small; truncate -s 8M small/disk;"
          "/sbin/mke2fs -qt ext4 -O ^has_journal small/disk; mount small/disk m ||"
          "{ umount small; false; }")
          .status != 0)
    GTEST_SKIP() << "needs a loop device";
  // The disk image is sparse, and this takes the room that its blocks would need. Writes to m
  // still succeed in memory, and the failure shows when fsync wants them on the disk.
  Run("dd if=/dev/zero of=small/rest bs=4k");
  Check({{"tonsel-rec -l 1 -f m/a.wav", "Error writing file: m/a.wav\n", 255}});
  // m first, since its image lies in small.
  Run("umount m small");
}

TEST(WavHeader, DamagedFiles) {
  const house::ScratchFolder scratch;
  const std::string path = scratch.path("a.wav");
  WavParams params;
  params.name = path;
  params.total = 4;
  // Fills in the fields that follow from the format, which the head then needs.
  measure_frames(params);
  init_head(params);
  const std::string whole = std::string(params.head.data(), HEAD) + "abcd";
  // A fixed seed, so that a failure can be repeated.
  std::mt19937 random(1);
  int opened = 0;
  for (int i = 0; i < 1000; ++i) {
    std::string damaged = whole;
    // Up to three bytes of the head change, none in about a quarter of the files. One file in
    // eight is also cut short, perhaps to nothing.
    for (unsigned n = random() % 4; n > 0; --n)
      damaged[random() % HEAD] = static_cast<char>(random());
    if (random() % 8 == 0) damaged.resize(random() % damaged.size());
    scratch.write("a.wav", damaged);
    WavParams read;
    if (init_wav_read(path, read) == 0) {
      ++opened;
      // The players divide by both, so a file with a 0 there must not open.
      EXPECT_GT(read.rate, 0);
      EXPECT_GT(read.block_align, 0);
    }
    close(read.file);
  }
  // Shows that the damage led to both outcomes often enough for the checks above to mean
  // something.
  EXPECT_GT(opened, 50);
  EXPECT_LT(opened, 950);
}

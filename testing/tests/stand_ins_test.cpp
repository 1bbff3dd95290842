/*
 * Checks that simulated MIDI, sound and display hardware behaves towards ordinary programs as real
 * hardware would. The MIDI, sound card and mixer tests give shell scripts to RunWithHardware, the
 * OSS test opens the devices from its own process, and the display test calls with-display.
 * Scripts that start a program in the background poll until it is ready, since a fixed pause could
 * be too short on a busy computer. Elapsed time is only checked from below, because a slow
 * computer can stretch it but not shorten it.
 */
#include <fcntl.h>
#include <gmock/gmock.h>
#include <linux/soundcard.h>
#include <sys/ioctl.h>
#include <unistd.h>

#include <array>
#include <chrono>
#include <cstdlib>
#include <fstream>

#include "support/command.h"
#include "support/scratch_folder.h"

using house::RunWithHardware;
using testing::HasSubstr;

namespace {

using Clock = std::chrono::steady_clock;

double Seconds(Clock::time_point since) {
  return std::chrono::duration<double>(Clock::now() - since).count();
}

/// A MIDI file with four notes, an eighth each at 120 beats a minute, and a system-exclusive.
void WriteMidiFile(const std::string& path) {
  std::string track;
  // The first note starts at once, and each later one waits 0x30 ticks after the end of the one
  // before. With 0x60 ticks to a quarter, that is an eighth, or 0.25 s.
  for (char note = 60; note < 64; ++note)
    track += std::string({note > 60 ? '\x30' : '\0', '\x90', note, 100, '\x30', '\x80', note, 0});
  // The 7 counts the bytes behind it, F7 included. FF 2F 00 is the end that each track must have.
  track += std::string({0, '\xf0', 7, 1, 2, 3, 4, 5, 6, '\xf7', 0, '\xff', '\x2f', 0});
  // The length 21 is given because the text has zero bytes inside. It ends with three of the four
  // bytes of the track's length; the last is added below, so a track must stay under 256 bytes.
  // Here it has 4 * 8 + 14 = 46.
  const std::string head{"MThd\0\0\0\6\0\0\0\1\0\x60MTrk\0\0\0", 21};
  std::ofstream(path, std::ios::binary) << head << static_cast<char>(track.size()) << track;
}

TEST(StandIns, MidiArrivesInOrderAndNotEarly) {
  house::ScratchFolder scratch;
  WriteMidiFile(scratch.path("notes.mid"));
  const auto start = Clock::now();
  // The dump is line-buffered so that its log grows while it runs; the loop that waits for
  // "unsubscribed" reads that log. This word comes when aplaymidi disconnects, thus behind the
  // last event.
  const house::Outcome run =
      RunWithHardware("stdbuf -oL aseqdump > " + scratch.path("log") + " & dump=$!\n" +
                      // Its port comes after its name.
                      "until aconnect -l | grep -q \"0 'aseqdump\"; do sleep 0.01; done\n" +
                      "aplaymidi -d 0 -p aseqdump " + scratch.path("notes.mid") + "\n" +
                      "until grep -q unsubscribed " + scratch.path("log") +
                      "; do sleep 0.01; done\n" + "kill $dump; cat " + scratch.path("log"));
  // The last note ends after 7 eighths: 7 * 0.25 s = 1.75 s.
  EXPECT_GE(Seconds(start), 1.75);
  std::string notes;
  // Takes "Note on " or "Note off" and then the number with its comma from behind the lower-case
  // "note ", so that columns and velocities don't matter.
  for (size_t at = 0; (at = run.output.find("Note ", at)) != std::string::npos; ++at)
    notes += run.output.substr(at, 8) + run.output.substr(run.output.find("note ", at) + 5, 3);
  EXPECT_EQ(notes,
            "Note on 60,Note off60,Note on 61,Note off61,Note on 62,Note off62,Note on 63,"
            "Note off63,")
      << run.output;
  EXPECT_THAT(run.output, HasSubstr("F0 01 02 03 04 05 06 F7"));
}

TEST(StandIns, MidiThroughIsRecorded) {
  house::ScratchFolder scratch;
  WriteMidiFile(scratch.path("notes.mid"));
  const std::string taken = scratch.path("taken.mid");
  // The loop is the worst that a user can do to it.
  const house::Outcome run = RunWithHardware(
      "aconnect 14:0 14:0\narecordmidi -p 14:0 " + taken + " & recorder=$!\n" +
      // The last thing before it records is that it catches this signal.
      "until grep -q '^SigCgt:.*[4-7c-f]...$' /proc/$recorder/status; do sleep 0.01; done\n" +
      "aplaymidi -d 0 -p 14:0 " + scratch.path("notes.mid") +
      "\nkill -TERM $recorder; wait $recorder");
  EXPECT_EQ(run.status, 0) << run.output;
  const std::string bytes = scratch.read("taken.mid");
  // Note on, channel 1, note 60, velocity 100: the first note of the file.
  EXPECT_THAT(bytes, HasSubstr("\x90\x3c\x64"));
}

TEST(StandIns, SoundCardPlaysAndRecordsAtItsPace) {
  house::ScratchFolder scratch;
  const std::string in = scratch.path("in.wav"), out = scratch.path("out.wav"),
                    taken = scratch.path("rec.wav");
  auto start = Clock::now();
  // Without -D, sox may add random dither. The files are compared whole, header included.
  house::Outcome run = RunWithHardware("sox -n -D -r 48000 -c 2 -b 16 " + in +
                                       " synth 1 sine 440 vol 0.5\n" + "SOUNDCARD_PLAYBACK=" + out +
                                       " aplay -q -D hw:0 " + in + " && cmp " + in + " " + out);
  EXPECT_EQ(run.status, 0) << run.output;
  EXPECT_GE(Seconds(start), 1.0);

  start = Clock::now();
  // Here the headers may differ, so both files are turned into bare samples before they are
  // compared.
  run = RunWithHardware("SOUNDCARD_CAPTURE=" + in + " arecord -q -f dat -d 1 " + taken +
                        " && sox " + in + " " + scratch.path() + "/a.raw && sox " + taken + " " +
                        scratch.path() + "/b.raw && cmp " + scratch.path() + "/[ab].raw");
  EXPECT_EQ(run.status, 0) << run.output;
  EXPECT_GE(Seconds(start), 1.0);
}

TEST(StandIns, SoundCardFailsOnRequest) {
  // The status is that of aplay, the last in the pipe: 0 means that it got over all three events
  // and played to the end.
  const house::Outcome run = RunWithHardware(
      "sox -n -r 48000 -c 2 -b 16 -t wav - synth 2 sine 440 vol 0.5 |\n"
      "SOUNDCARD_EVENTS='overrun@9600 suspend@60000 short@70000' aplay -D hw:0 -");
  EXPECT_THAT(run.output, HasSubstr("underrun"));
  EXPECT_THAT(run.output, HasSubstr("Suspended"));
  EXPECT_EQ(run.status, 0) << run.output;
}

TEST(StandIns, MixerTellsItsListeners) {
  house::ScratchFolder scratch;
  // The volume is only changed once the listener is ready, or the event could pass before anyone
  // listens.
  const house::Outcome run = RunWithHardware("cd " + scratch.path() + R"sh(
    stdbuf -oL amixer events > events & listener=$!
    until grep -q Ready events; do sleep 0.01; done
    amixer -q sset Master 40%
    until grep -q "event value.*Master Playback Volume" events; do sleep 0.01; done
    kill $listener
    amixer sget Master
)sh");
  EXPECT_THAT(run.output, HasSubstr("Front Right: Playback 40 [40%] [on]"));
}

TEST(StandIns, OssDevicesAnswer) {
  const house::ScratchFolder scratch;
  const std::string in = scratch.path("in.wav"), out = scratch.path("out.wav");
  house::Run("sox -n -D -r 48000 -c 2 -b 16 " + in + " synth 0.5 sine 440 vol 0.5");
  // This process opens the devices itself, so the variables go into its own environment.
  setenv("SOUNDCARD_CAPTURE", in.c_str(), 1);
  setenv("SOUNDCARD_PLAYBACK", out.c_str(), 1);
  // The samples begin behind the 44 bytes of the WAV header: 0.5 s * 48000 * 4 bytes = 96000
  // bytes.
  const std::string sound = scratch.read("in.wav").substr(44);
  // The driver writes back the value that it really took, which may differ from the one asked for.
  const auto set = [](int device, unsigned long command, int value) {
    return ioctl(device, command, &value) == 0 ? value : -1;
  };
  const auto open_card = [&](int direction) {
    const int card = open("/dev/dsp", direction);
    EXPECT_EQ(set(card, SNDCTL_DSP_SETFMT, AFMT_S16_LE), AFMT_S16_LE);
    EXPECT_EQ(set(card, SNDCTL_DSP_CHANNELS, 2), 2);
    EXPECT_EQ(set(card, SNDCTL_DSP_SPEED, 48000), 48000);
    return card;
  };

  const auto start = Clock::now();
  int card = open_card(O_WRONLY);
  EXPECT_EQ(write(card, sound.data(), sound.size()), ssize_t(sound.size()));
  // Waits until all that was written has been played, which the time check below counts on.
  EXPECT_EQ(ioctl(card, SNDCTL_DSP_SYNC), 0);
  close(card);
  EXPECT_EQ(house::Run("cmp " + in + " " + out).output, "");

  card = open_card(O_RDONLY);
  std::string heard;
  std::array<char, 4096> part;
  while (heard.size() < sound.size()) {
    const ssize_t size = read(card, part.data(), part.size());
    // Also ends the loop when the device gives nothing more, which would otherwise never finish.
    ASSERT_GT(size, 0);
    heard.append(part.data(), size);
  }
  close(card);
  // The last read may go past the end of the sound, so only the beginning is compared.
  EXPECT_TRUE(heard.starts_with(sound));
  // Half a second of playing and half a second of recording.
  EXPECT_GE(Seconds(start), 1.0);

  const int mixer = open("/dev/mixer", O_RDWR);
  // The left volume is in the low byte and the right one in the next: 30 + 40 * 256 = 10270.
  EXPECT_EQ(set(mixer, SOUND_MIXER_WRITE_VOLUME, 30 | 40 << 8), 30 | 40 << 8);
  EXPECT_EQ(set(mixer, SOUND_MIXER_READ_VOLUME, 0), 30 | 40 << 8);
  close(mixer);
}

TEST(StandIns, DisplaysNeverMeet) {
  // Each display has a width of its own, and grep prints a line only if the program sees that
  // width. Two programs on one display would make the count fall below 40. wc ends when the last
  // background job has closed the pipe, so it waits for them all.
  const house::Outcome run = house::Run(R"sh(
    for width in $(seq 201 240); do
      with-display ${width}x100 sh -c "xdotool getdisplaygeometry | grep '^$width 100'" &
    done | wc -l
    with-display 640x480 sh -c 'exit 7'
)sh");
  EXPECT_EQ(run.output, "40\n");
  EXPECT_EQ(run.status, 7);
}

}  // namespace

// Sound cards, on their stand-ins: what goes in comes out, whatever happens on the way.
#include <gmock/gmock.h>

#include <chrono>
#include <cstdlib>
#include <fstream>
#include <sstream>
#include <thread>

#include "audioio/audioio-alsa.h"
#include "audioio/audioio-oss.h"
#include "audioio/tests/memory-file.h"
#include "setup/vmr-chainsetup.h"
#include "setup/vmr-engine.h"
#include "support/command.h"
#include "support/scratch_folder.h"

using testing::HasSubstr;
using testing::internal::CaptureStderr;
using testing::internal::GetCapturedStderr;

namespace {

// In frames, so a stereo period has 512 samples and the whole sound has 5120 frames or 10240
// samples.
constexpr int kPeriod = 256, kPeriods = 20, kFrames = kPeriod * kPeriods;

// One row of the test tables. The name becomes the end of the test's name and also picks special
// cases in TellWhyTheyDoNotOpen, so renaming a row changes what is tested.
struct CARD {
  const char* name;
  std::unique_ptr<AUDIO_IO_DEVICE> (*make)();
  bool interleaved;
};

// One plain function for each class, so that CARD can keep a pointer to it and every test can make
// a fresh device.
template <typename Class>
std::unique_ptr<AUDIO_IO_DEVICE> Make() {
  return std::make_unique<Class>();
}

class Cards : public testing::TestWithParam<CARD> {
 protected:
  // Playback and capture share one file: what a test plays is what it can record afterwards. The
  // variables are set anew for each test, and events left by an earlier test are removed, as the
  // environment outlives the fixture.
  Cards() {
    setenv("SOUNDCARD_PLAYBACK", scratch.path("played").c_str(), 1);
    setenv("SOUNDCARD_CAPTURE", scratch.path("played").c_str(), 1);
    unsetenv("SOUNDCARD_EVENTS");
    // The values wrap around in 16 bits, but none of the 10240 is zero: 7 * n + 1 would have to be
    // 65536, and 65535 is no multiple of 7. record() depends on this, because it takes zeros for
    // silence.
    for (int n = 0; n < 2 * kFrames; ++n) sound.push_back(static_cast<int16_t>(n * 7 + 1));
  }

  // Mode, format and period size have to be known before open(), which is where the card accepts
  // or refuses them. The test decides when to prepare and start.
  static std::unique_ptr<AUDIO_IO_DEVICE> open(int mode, bool max_buffers = true) {
    auto device = GetParam().make();
    device->toggle_max_buffers(max_buffers);
    device->set_io_mode(mode);
    device->assign_audio_format({2, 48000, VMR_AUDIO_FORMAT::sfmt_s16_le, GetParam().interleaved});
    device->set_buffersize(kPeriod);
    device->open();
    return device;
  }
  /// Says where the samples begin to differ from the sound.
  testing::AssertionResult is_sound(const std::vector<int16_t>& samples) const {
    // With both ends given, mismatch() stops at the shorter one. Equality therefore needs both
    // iterators at their ends; a recording that is merely too short fails at its own length.
    const auto [here, there] =
        std::mismatch(samples.begin(), samples.end(), sound.begin(), sound.end());
    if (here == samples.end() && there == sound.end()) return testing::AssertionSuccess();
    return testing::AssertionFailure()
           << "differs from sample " << here - samples.begin() << " of " << samples.size();
  }
  /// What the card has played, without the file's header.
  std::vector<int16_t> played() const {
    std::ostringstream text;
    text << std::ifstream(scratch.path("played"), std::ios::binary).rdbuf();
    // The header takes 44 bytes and a sample two. The whole sound makes a file of 20524 bytes, and
    // (20524 - 44) / 2 gives the 10240 samples again.
    std::vector<int16_t> samples((text.str().size() - 44) / 2);
    std::memcpy(samples.data(), text.str().data() + 44, 2 * samples.size());
    return samples;
  }
  /// One period of the sound.
  void fill(SAMPLE_BUFFER& buffer, int period) const {
    // The index counts samples, not frames: period 19, the last one, begins at 2 * 19 * 256 = 9728
    // and ends at 10240, the end of the sound.
    buffer.copy_from_interleaved_bytes(
        reinterpret_cast<const unsigned char*>(&sound[2 * period * kPeriod]), kPeriod,
        VMR_AUDIO_FORMAT::sfmt_s16_le, 2);
  }
  // Writes three periods between prepare() and start(), so that the card has something to play at
  // once, then the other 17. A device that stops by itself ends the loop early, and the caller
  // sees that from finished() or from what was played.
  void play(AUDIO_IO_DEVICE& device) const {
    SAMPLE_BUFFER buffer(kPeriod, 2);
    device.prepare();
    int period = 0;
    for (; period < 3; ++period) {
      fill(buffer, period);
      device.write_buffer(&buffer);
    }
    device.start();
    for (; period < kPeriods && !device.finished(); ++period) {
      fill(buffer, period);
      device.write_buffer(&buffer);
    }
  }
  /// Leaves out the silence that stands for what was lost.
  std::vector<int16_t> record(AUDIO_IO_DEVICE& device) const {
    SAMPLE_BUFFER buffer(kPeriod, 2);
    std::vector<int16_t> recorded;
    std::vector<int16_t> period(2 * kPeriod);
    device.prepare();
    device.start();
    // Silence doesn't count towards the size, so after an overrun the loop reads on until the
    // sound is complete. finished() is the way out for a device that has given up.
    while (recorded.size() < sound.size() && !device.finished()) {
      device.read_buffer(&buffer);
      buffer.copy_to_interleaved_bytes(reinterpret_cast<unsigned char*>(period.data()),
                                       VMR_AUDIO_FORMAT::sfmt_s16_le, 2);
      // Steps by whole frames and drops one only if both channels are zero. Dropping single
      // samples would swap left and right for the rest of the recording.
      for (int n = 0; n < 2 * buffer.length_in_samples(); n += 2)
        if (period[n] != 0 || period[n + 1] != 0)
          recorded.insert(recorded.end(), {period[n], period[n + 1]});
    }
    return recorded;
  }
  house::ScratchFolder scratch;
  std::vector<int16_t> sound;
};

}  // namespace

// The first two rows make the same class and differ only in how the samples are laid out. The
// names may have only letters, digits and underscores, as googletest builds test names from them.
INSTANTIATE_TEST_SUITE_P(All, Cards,
                         testing::Values(CARD{"Alsa", Make<AUDIO_IO_ALSA_PCM>, true},
                                         CARD{"AlsaByChannels", Make<AUDIO_IO_ALSA_PCM>, false},
                                         CARD{"AlsaNamed", Make<AUDIO_IO_ALSA_PCM_NAMED>, true},
                                         CARD{"Oss", Make<OSSDEVICE>, true}),
                         [](const auto& card) { return card.param.name; });

// The output has to be closed before its file is compared and before the input opens the same
// file. If playing fails, the recording can't be right either, so look at the first failure.
TEST_P(Cards, PlayAndRecord) {
  const auto output = open(AUDIO_IO::io_write);
  // play() writes three periods before it starts the card, so there must be room for them.
  EXPECT_GE(output->prefill_space(), 3 * kPeriod);
  EXPECT_EQ(output->delay(), 0);
  play(*output);
  output->close();
  EXPECT_TRUE(is_sound(played()));

  const auto input = open(AUDIO_IO::io_read);
  EXPECT_TRUE(is_sound(record(*input)));
  input->close();
}

// After close() the calls that normally need an open device must still return: reading gives an
// empty buffer, the delay is 0 and the device counts as finished. The first prepare() makes sure
// that it was really in use before.
TEST_P(Cards, TakeAnythingInAnyOrderOnceTheyAreClosed) {
  SAMPLE_BUFFER buffer(kPeriod, 2);
  for (const int mode : {AUDIO_IO::io_read, AUDIO_IO::io_write}) {
    const auto device = open(mode);
    device->prepare();
    device->close();
    device->prepare();
    device->start();
    if (mode == AUDIO_IO::io_read) {
      device->read_buffer(&buffer);
      EXPECT_EQ(buffer.length_in_samples(), 0);
    } else {
      device->write_buffer(&buffer);
    }
    EXPECT_EQ(device->delay(), 0);
    device->stop();
    EXPECT_TRUE(device->finished());
  }
}

TEST_P(Cards, TellWhyTheyDoNotOpen) {
  // Gives the type of the error that open() throws, or -1 if the device opens after all.
  const auto error = [](int mode, const VMR_AUDIO_FORMAT& format, const char* second = nullptr) {
    const auto device = GetParam().make();
    device->set_io_mode(mode);
    device->assign_audio_format(format);
    device->set_buffersize(kPeriod);
    // A path goes into the first parameter and another name into the second: "/dev/dsp7" is set as
    // parameter 1, "hw:0" as parameter 2. Without a name the device keeps its default.
    if (second) device->set_parameter(second[0] == '/' ? 1 : 2, second);
    try {
      device->open();
    } catch (const AUDIO_IO::SETUP_ERROR& error) {
      // A failed open() must not leave the device half open.
      EXPECT_FALSE(device->is_open());
      return error.type();
    }
    return -1;
  };
  using ERROR = AUDIO_IO::SETUP_ERROR;
  const bool interleaved = GetParam().interleaved;
  const std::string name = GetParam().name;
  EXPECT_EQ(error(AUDIO_IO::io_write, {2, 48000, VMR_AUDIO_FORMAT::sfmt_f32_le, interleaved}),
            ERROR::sample_format);
  // The named card would otherwise open "default", the name that AlsaNames shows below; here it
  // asks "hw:0" for the 30 channels.
  EXPECT_EQ(error(AUDIO_IO::io_write, {30, 48000, VMR_AUDIO_FORMAT::sfmt_s16_le, interleaved},
                  name == "AlsaNamed" ? "hw:0" : nullptr),
            ERROR::channels);
  if (name == "Oss" || name == "AlsaNamed") {
    EXPECT_EQ(error(AUDIO_IO::io_read, {2, 48000, VMR_AUDIO_FORMAT::sfmt_s16_le, true},
                    name == "Oss" ? "/dev/dsp7" : "none"),
              ERROR::io_mode);
  }
}

namespace {

// A suite of its own with the same fixture, so that the tests of xruns and suspension get their
// own table of cards and don't run for OSS or for named devices.
class Alsa : public Cards {};

}  // namespace

INSTANTIATE_TEST_SUITE_P(All, Alsa,
                         testing::Values(CARD{"Interleaved", Make<AUDIO_IO_ALSA_PCM>, true},
                                         CARD{"ByChannels", Make<AUDIO_IO_ALSA_PCM>, false}),
                         [](const auto& card) { return card.param.name; });

TEST_P(Alsa, LosesNothingInShortTransfersAndXruns) {
  // Has to be set before open(), and stays for both directions. The same word "overrun" leads to
  // an underrun when the device plays.
  setenv("SOUNDCARD_EVENTS", "overrun@1000 short@2000 overrun@3000", 1);
  // Playback comes first, since the recording that follows reads the file it has left.
  for (const bool reads : {false, true}) {
    CaptureStderr();
    auto device = open(reads ? AUDIO_IO::io_read : AUDIO_IO::io_write);
    if (reads) {
      EXPECT_TRUE(is_sound(record(*device)));
    } else {
      play(*device);
    }
    device->close();
    // The device is destroyed before the captured text is fetched, so that whatever close() or the
    // destructor prints is in it.
    device.reset();
    const std::string printed = GetCapturedStderr();
    EXPECT_THAT(printed, HasSubstr(reads ? "capture overrun" : "playback underrun"));
    EXPECT_THAT(printed, HasSubstr("Break was at least "));
    EXPECT_THAT(printed, HasSubstr(reads ? "While reading from ALSA-pcm device C0D0, there were "
                                         : "While writing to ALSA-pcm device C0D0, there were "));
  }
  EXPECT_TRUE(is_sound(played()));
}

// Reads, stalls for 100 ms and looks at how much the input says it has lost. Alone, it must make
// up for the stall by the clock, about 4800 frames. Beside a card that plays, the loss may be no
// more than the time between the two clock readings and what the buffers of both cards hold, 1536
// frames, because the playing card stood still too.
TEST_P(Alsa, ARecordingKeepsTheTimeOfTheClockOrOfTheCardThatPlays) {
  using Clock = std::chrono::steady_clock;
  constexpr std::chrono::milliseconds kStall(100);
  constexpr int kBuffers = 2 * 3 * kPeriod;  // of both cards
  const auto frames = [](Clock::duration time) {
    return static_cast<int64_t>(std::chrono::duration<double>(time).count() * 48000);
  };
  SAMPLE_BUFFER heard(kPeriod, 2), played(kPeriod, 2);
  for (const bool plays : {false, true}) {
    const auto input = open(AUDIO_IO::io_read, false), output = open(AUDIO_IO::io_write, false);
    if (plays) {
      output->prepare();
      for (int n = 0; n < 3; ++n) output->write_buffer(&played);
      output->start();
    }
    input->prepare();
    input->start();
    const Clock::time_point before = Clock::now();
    input->read_buffer(&heard);
    if (plays) output->write_buffer(&played);
    const Clock::time_point after = Clock::now();
    // What was lost before the stall is subtracted later, and its silence has to be read first.
    // With 512 frames lost already, the loop after the stall reads three periods, at 0, 256 and
    // 512.
    const int64_t already_lost = input->lost_samples();
    std::this_thread::sleep_for(kStall);
    // The card is only asked again behind the silence for what was lost before.
    for (int64_t silent = 0; silent <= already_lost; silent += kPeriod) input->read_buffer(&heard);
    const int64_t lost = input->lost_samples() - already_lost;
    if (plays)
      EXPECT_LE(lost, frames(after - before) + kBuffers);
    else
      EXPECT_GE(lost + kPeriod, frames(kStall));
    // heard already has the first period after the stall, so each round checks one and reads the
    // next. With 4800 lost frames the rounds go from 256 to 4352, 17 in all, and leave out the
    // end, where silence and sound may share a period.
    for (int64_t silent = kPeriod; silent + kPeriod <= lost; silent += kPeriod) {
      EXPECT_EQ(heard.buffer[1][kPeriod - 1], 0);
      input->read_buffer(&heard);
    }
  }
}

// A stall of 100 ms leaves more than two periods of silence to be delivered, and only one period
// is read before stop(). The rest must be forgotten at the next prepare() and start(), or the new
// recording would begin with it.
TEST_P(Alsa, TheNextRecordingBeginsWithoutTheSilenceOfTheLastOne) {
  play(*open(AUDIO_IO::io_write));  // so that something can be recorded
  SAMPLE_BUFFER heard(kPeriod, 2);
  const auto input = open(AUDIO_IO::io_read, false);
  const auto begin = [&] {
    input->prepare();
    input->start();
    input->read_buffer(&heard);
  };
  begin();
  std::this_thread::sleep_for(std::chrono::milliseconds(100));
  input->read_buffer(&heard);
  const int64_t lost = input->lost_samples();
  EXPECT_GT(lost, 2 * kPeriod);
  input->stop();
  begin();
  if (input->lost_samples() == lost) {  // else there was another overrun
    // The sound has no zero sample, so a zero here could only be left-over silence.
    EXPECT_NE(heard.buffer[1][kPeriod - 1], 0);
  }
}

TEST_P(Alsa, StopsWhenItIsToldToOrSuspended) {
  for (const bool reads : {false, true}) {
    for (const bool suspended : {false, true}) {
      setenv("SOUNDCARD_EVENTS", suspended ? "suspend@1000" : "overrun@1000", 1);
      const auto device = open(reads ? AUDIO_IO::io_read : AUDIO_IO::io_write);
      // Xruns are ignored only in the suspended case, which shows that a suspension stops the
      // device even then. In the other case the first xrun has to stop it.
      device->toggle_ignore_xruns(suspended);
      CaptureStderr();
      if (reads) {
        // The event comes at 1000 of 5120 frames, so the recording must end early.
        EXPECT_LT(record(*device).size(), sound.size());
      } else {
        play(*device);
      }
      EXPECT_THAT(GetCapturedStderr(), HasSubstr(suspended ? "Device suspended! Stopping operation!"
                                                 : reads   ? "Overrun! Stopping operation!"
                                                           : "Underrun! Stopping operation!"));
      EXPECT_TRUE(device->finished());
      EXPECT_THAT(device->error(), HasSubstr("Stopping operation!"));
      EXPECT_FALSE(device->is_running());
    }
  }
}

// Half a second of sound goes through a whole engine: 24000 / 48 = 500 ms. If exec() returned as
// soon as the file was read, what is still in the card's buffers would be cut off, and the time
// would be too short.
TEST_P(Cards, AreHeardToTheEndOfTheSong) {
  constexpr int kLength = 24000;
  Disk()["song"] = Ramp(kLength);
  VMR_CHAINSETUP csetup;
  csetup.set_default_audio_format({1, 48000, VMR_AUDIO_FORMAT::sfmt_s16_le, true});
  csetup.add_new_chains({"1"});
  csetup.select_chains({"1"});
  csetup.add_input(std::make_unique<MEMORY_FILE>("song"));
  csetup.add_output(GetParam().make(), true);
  csetup.enable();
  VMR_ENGINE engine(&csetup);
  // Posted beforehand, because exec() only returns when the run is over.
  engine.post_command(VMR_ENGINE::engine_cmd_start, 0);
  const auto start = std::chrono::steady_clock::now();
  engine.exec(true);
  EXPECT_GE(std::chrono::steady_clock::now() - start, std::chrono::milliseconds(kLength / 48));
}

// Asks for 400000 Hz. The precise device must refuse it and stay closed, while the other one opens
// all the same.
TEST(OssRates, AreExactWhenAskedFor) {
  for (const bool precise : {false, true}) {
    OSSDEVICE card("/dev/dsp", precise);
    card.assign_audio_format({2, 400000, VMR_AUDIO_FORMAT::sfmt_s16_le, true});
    card.set_buffersize(kPeriod);
    if (precise) {
      EXPECT_THROW(card.open(), AUDIO_IO::SETUP_ERROR);
    } else {
      card.open();
    }
    EXPECT_EQ(card.is_open(), !precise);
  }
}

TEST(AlsaNames, FollowTheParameters) {
  AUDIO_IO_ALSA_PCM card;
  EXPECT_EQ(card.pcm_name(), "hw:0,0,-1");
  card.set_parameter(1, "alsaplugin");
  card.set_parameter(2, "1");
  // The copy is asked instead of the card, which shows that clone() takes the parameters along:
  // "alsaplugin" turns hw into plughw, and "1" replaces the first number.
  const std::unique_ptr<AUDIO_IO> copy(card.clone());
  EXPECT_EQ(dynamic_cast<AUDIO_IO_ALSA_PCM&>(*copy).pcm_name(), "plughw:1,0,-1");

  AUDIO_IO_ALSA_PCM_NAMED named;
  EXPECT_EQ(named.pcm_name(), "default");
  named.set_parameter(1, "alsa");
  named.set_parameter(2, "surround51");
  EXPECT_EQ(named.pcm_name(), "surround51");
  named.set_parameter(2, "");
  EXPECT_EQ(named.parameter_names() + " " + named.get_parameter(2), "label,pcm_name default");
}

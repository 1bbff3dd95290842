// Damaged files: our own readers answer with an error or with a usable object.
#include <cstdlib>
#include <random>

#include "base/vmr-error.h"
#include "formats/audioio-cdr.h"
#include "formats/audioio-mp3.h"
#include "formats/audioio-raw.h"
#include "formats/audioio-wave.h"
#include "formats/tests/sound-files.h"
#include "formats/tests/wave-wrapper.h"
#include "support/scratch_folder.h"

namespace {

constexpr int kRead = AUDIO_IO::io_read, kUpdate = AUDIO_IO::io_readwrite;

class BrokenFiles : public testing::Test {
 protected:
  /// Changes, removes, repeats or inserts some bytes.
  std::string Damage(std::string bytes) {
    // From 0 to limit - 1. A limit of 0 counts as 1, which avoids a division by zero.
    const auto random = [this](size_t limit) { return random_() % std::max<size_t>(limit, 1); };
    for (size_t changes = random(4) + 1; changes > 0 && !bytes.empty(); --changes) {
      // Damage stays near the beginning, where the headers are; further back it would mostly hit
      // sound, which any reader accepts.
      const size_t at = random(std::min<size_t>(bytes.size(), 120));
      const size_t count = random(8);
      switch (random(5)) {
        case 0:
          bytes[at] = static_cast<char>(random_());
          break;
        case 1:
          // Extreme values, which turn sizes and counts into zero, huge or negative numbers more
          // often than random bytes do.
          bytes[at] = "\0\1\x7F\x80\xFF"[random(5)];
          break;
        case 2:
          bytes.erase(at, count);
          break;
        case 3:
          bytes.insert(at, bytes.substr(random(bytes.size()), count));
          break;
        default:
          // At least one byte is left, as random() stays below the size.
          bytes.resize(bytes.size() - random(bytes.size()));
      }
    }
    return bytes;
  }

  /// Reads from several places. False when the object doesn't open.
  static bool Use(AUDIO_IO& object) {
    // Only these two kinds of error are a proper answer to a damaged file. Anything else that is
    // thrown leaves this function and fails the test.
    try {
      object.open();
    } catch (const AUDIO_IO::SETUP_ERROR&) {
      return false;
    } catch (const VMR_ERROR&) {
      return false;
    }
    EXPECT_GT(object.channels(), 0);
    EXPECT_GT(object.samples_per_second(), 0);
    EXPECT_GE(object.length_in_samples(), 0);
    // The start, the middle, the very end and a place far behind it, too large for 32 bits. What
    // is read isn't compared; it only has to work.
    for (const int64_t position : {int64_t{0}, object.length_in_samples() / 2,
                                   object.length_in_samples(), int64_t{1} << 40}) {
      object.seek_position_in_samples(position);
      Read(object, 1000);
    }
    object.close();
    return true;
  }

  /// BROKEN_FILES in the environment asks for more of them.
  template <typename Try>
  void Repeat(const std::string& bytes, Try test) {
    const char* wanted = std::getenv("BROKEN_FILES");
    int usable = 0;
    for (int i = wanted ? std::atoi(wanted) : 1000; i > 0; --i) usable += test(Damage(bytes));
    // If every variant were refused, nothing behind open() would have been tried. A count of 0 in
    // the environment fails here, too.
    EXPECT_GT(usable, 0);
  }

  // The fixed seed gives the same damage in each run, so a failure can be repeated. Each test has
  // its own fixture and starts the sequence anew.
  std::mt19937 random_{1};
  house::ScratchFolder directory_;
};

TEST_F(BrokenFiles, Wave) {
  // Two channels of 16 bits at 44100 Hz, with an odd chunk and its padding before the format and
  // another chunk behind the samples. The literal is split before the digits because "\0" would
  // take them in as an octal number.
  static constexpr char kWave[] =
      "RIFF\x5C\0\0\0WAVELIST\3\0\0\0abc\0fmt \x10\0\0\0\1\0\2\0\x44\xAC\0\0\x10\xB1\2\0\4\0"
      "\x10\0data\x10\0\0\0"
      "0123456789012345LIST\4\0\0\0abcd";
  // The size is given because the text contains zeros, at which it would end otherwise.
  Repeat(std::string(kWave, sizeof(kWave) - 1), [&](const std::string& damaged) {
    const std::string name = directory_.write("a.wav", damaged);
    const auto mapped = Make<WAVEFILE>(name, kRead);
    mapped->set_parameter(2, "1");
    const bool usable = Use(*Make<WAVEFILE>(name, kRead));
    // Both ways of reading must agree on whether the file is usable. This comes before the update
    // below, which changes the file.
    EXPECT_EQ(Use(*mapped), usable);
    // Nothing but the two sizes may change in a file that is opened for an update.
    if (Use(*Make<WAVEFILE>(name, kUpdate)) && !damaged.empty()) {
      // An empty file is left out, as it gets a whole new header.
      const std::string after = directory_.read("a.wav");
      EXPECT_EQ(after.size(), damaged.size());
      int changes = 0;
      for (size_t i = 0; i < after.size(); ++i) changes += after[i] != damaged[i];
      EXPECT_LE(changes, 8);
    }
    return usable;
  });
}

TEST_F(BrokenFiles, RawAndCdTracks) {
  // There is no header to damage, so mainly the length varies, including lengths that aren't whole
  // frames.
  Repeat(std::string(300, 'x'), [&](const std::string& damaged) {
    const std::string name = directory_.write("a.raw", damaged);
    return Use(*Make<RAWFILE>(name, kRead)) && Use(*Make<CDRFILE>(name, kRead));
  });
}

TEST_F(BrokenFiles, Mp3) {
  // A header for layer 3 with 128 kbit/s at 44100 Hz: 1152 * 125 * 128 / 44100 gives 417 bytes, 4
  // of header and 413 of content.
  const std::string frame = "\xFF\xFB\x90\x04" + std::string(413, '\0');
  MP3FILE::set_mp3_input_cmd("");  // only the headers matter
  // A tag of 10 + 16 = 26 bytes and three frames. Except when the file is cut short, damage ends
  // within the first frame, and the other two still confirm each other.
  Repeat(std::string("ID3\3\0\0\0\0\0\x10 0123456789abcde", 26) + frame + frame + frame,
         [&](const std::string& damaged) {
           return Use(*Make<MP3FILE>(directory_.write("a.mp3", damaged), kRead));
         });
}

TEST_F(BrokenFiles, WaveWrapper) {
  const auto child = Make<WAVEFILE>(directory_.path("a.wav"), kUpdate);
  child->open();
  Write(*child, Ramp(2, 3000));
  child->close();
  const std::string settings =
      "looping = true\noffset = 0.01\nlength = 0.02\nstart-position = 0.01\nsource = ";
  Repeat(settings, [&](const std::string& damaged) {
    // The line break keeps damage at the end of the settings from running into the intact source
    // line.
    const std::string content = damaged + "\nsource = " + directory_.path("a.wav") + "\n";
    return Use(*Make<WRAPPER>(directory_.write("b.vwf", content), kRead));
  });
}

}  // namespace

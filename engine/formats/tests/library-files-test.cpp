// Files through libsndfile and libaudiofile.
#include <sys/resource.h>

#include <csignal>

#include "base/vmr-logger.h"
#include "formats/audioio-af.h"
#include "formats/audioio-sndfile.h"
#include "formats/tests/sound-files.h"
#include "support/scratch_folder.h"

namespace {

using FORMAT = VMR_AUDIO_FORMAT;
using testing::HasSubstr;
using testing::StartsWith;

constexpr int kRead = AUDIO_IO::io_read, kWrite = AUDIO_IO::io_write,
              kUpdate = AUDIO_IO::io_readwrite;
/// Libraries and the engine scale samples a little differently.
constexpr double kOneStep = 1.01 / 32767;

class LibraryFiles : public testing::Test {
 protected:
  /// Writes a file and reads it, both with the class that the keyword stands for.
  template <typename Object>
  SOUND ThereAndBack(const char* keyword, const SOUND& sound, int mode, int sample_format) {
    const VMR_AUDIO_FORMAT format(static_cast<int>(sound.size()), 22050, sample_format, true);
    const auto writer = Make<Object>(keyword, mode, format);
    writer->set_parameter(2, path_);
    for (int run = 0; run < 2; ++run) {  // the second run replaces the first one's file
      writer->open();
      Write(*writer, sound);
      EXPECT_FALSE(writer->finished());
      writer->close();
      writer->set_position_in_samples(0);
    }
    const auto reader = Make<Object>(keyword, kRead, format);
    reader->set_parameter(2, path_);
    reader->open();
    EXPECT_EQ(reader->samples_per_second(), 22050);
    EXPECT_EQ(reader->length_in_samples(), static_cast<int64_t>(sound[0].size()));
    SOUND read = Read(*reader);
    reader->seek_position_in_samples(10);
    EXPECT_EQ(Read(*reader)[0].size() + 10, sound[0].size());
    reader->seek_position_in_samples(100'000);
    EXPECT_EQ(Read(*reader)[0].size(), 0U);
    return read;
  }

  /// Container and encoding, as libsndfile sees them.
  int Kind() const {
    SF_INFO info = {};
    sf_close(sf_open(path_.c_str(), SFM_READ, &info));
    return info.format & (SF_FORMAT_TYPEMASK | SF_FORMAT_SUBMASK);
  }

  house::ScratchFolder directory_;
  std::string path_;
};

struct CASE {
  const char* name;
  int sample_format;
  int kind;
};

TEST_F(LibraryFiles, LibsndfileWritesTheKindThatTheNameTells) {
  const CASE cases[] = {
      {"a.aiff", FORMAT::sfmt_s16_le, SF_FORMAT_AIFF | SF_FORMAT_PCM_16},
      {"a.AIF", FORMAT::sfmt_f32_le, SF_FORMAT_AIFF | SF_FORMAT_FLOAT},
      {"a.aifc", FORMAT::sfmt_s24_be, SF_FORMAT_AIFF | SF_FORMAT_PCM_24},
      {"a.au", FORMAT::sfmt_f32_le, SF_FORMAT_AU | SF_FORMAT_FLOAT},
      {"a.w64", FORMAT::sfmt_s32_le, SF_FORMAT_W64 | SF_FORMAT_PCM_32},
      {"a.paf", FORMAT::sfmt_s16_be, SF_FORMAT_PAF | SF_FORMAT_PCM_16},
      {"a.nist", FORMAT::sfmt_s16_le, SF_FORMAT_NIST | SF_FORMAT_PCM_16},
      {"a.voc", FORMAT::sfmt_s16_le, SF_FORMAT_VOC | SF_FORMAT_PCM_16},
      {"mono.iff", FORMAT::sfmt_s16_le, SF_FORMAT_SVX | SF_FORMAT_PCM_16},
      {"a.snd", FORMAT::sfmt_s16_le, SF_FORMAT_WAV | SF_FORMAT_PCM_16},
      {"a.wav.aiff", FORMAT::sfmt_s16_le, SF_FORMAT_WAV | SF_FORMAT_PCM_16},
      {"a.raw", FORMAT::sfmt_s16_le, 0},
  };
  for (const CASE& c : cases) {
    const SOUND sound = Ramp(c.name[0] == 'm' ? 1 : 2, 2000);
    for (const int mode : {kWrite, kUpdate}) {
      path_ = directory_.path(std::to_string(mode) + c.name);
      EXPECT_TRUE(IsSame(ThereAndBack<SNDFILE_INTERFACE>("sndfile", sound, mode, c.sample_format),
                         sound, kOneStep))
          << c.name;
      EXPECT_TRUE(c.kind == 0 || Kind() == c.kind) << c.name;
    }
  }
  // Other programs know these only in the usual byte order.
  EXPECT_EQ(house::Run("soxi " + directory_.path("*.aifc")).status, 0);
  EXPECT_THAT(house::Run("cat " + directory_.path("*.au")).output, StartsWith(".snd"));
  // The third parameter wins.
  path_ = directory_.path("take.aiff");
  const auto writer = Make<SNDFILE_INTERFACE>(path_, kWrite);
  writer->set_parameter(3, ".voc");
  writer->open();
  writer->close();
  EXPECT_EQ(Kind(), SF_FORMAT_VOC | SF_FORMAT_PCM_16);

  // In this kind the library can't seek while it writes, not even to where it is.
  path_ = directory_.path("b.paf");
  const auto paf = Make<SNDFILE_INTERFACE>(path_, kUpdate, {2, 44100, FORMAT::sfmt_s24_be, true});
  paf->open();
  paf->seek_position_in_samples(0);
  Write(*paf, Ramp(2, 100));
  EXPECT_FALSE(paf->finished());
}

TEST_F(LibraryFiles, LibaudiofileWritesTheKindThatTheNameTells) {
  const CASE cases[] = {
      {"a.aif", FORMAT::sfmt_s16_le, SF_FORMAT_AIFF | SF_FORMAT_PCM_16},
      {"a.aiff", FORMAT::sfmt_s24_be, SF_FORMAT_AIFF | SF_FORMAT_PCM_24},
      {"a.aifc", FORMAT::sfmt_f32_le, SF_FORMAT_AIFF | SF_FORMAT_FLOAT},
      {"a.au", FORMAT::sfmt_s32_le, SF_FORMAT_AU | SF_FORMAT_PCM_32},
      {"a.snd", FORMAT::sfmt_s16_be, SF_FORMAT_AU | SF_FORMAT_PCM_16},
  };
  const SOUND sound = Ramp(2, 2000);
  for (const CASE& c : cases) {
    path_ = directory_.path(c.name);
    EXPECT_TRUE(
        IsSame(ThereAndBack<AUDIOFILE_INTERFACE>("audiofile", sound, kWrite, c.sample_format),
               sound, kOneStep))
        << c.name;
    EXPECT_EQ(Kind(), c.kind) << c.name;
  }
  // Formats that only other programs write.
  for (const char* format : {"-b 8 -e signed", "-b 64 -e float"}) {
    path_ = directory_.path("other.aifc");
    Output("sox -n -r 22050 " + std::string(format) + " -t au - synth 0.1 sine 441 gain -6 > " +
           path_);
    const auto reader = Make<AUDIOFILE_INTERFACE>(path_, kRead);
    reader->open();
    EXPECT_NEAR(Frequency(Read(*reader)[0], 22050), 441, 5) << format;
  }
}

TEST_F(LibraryFiles, AFailedOpenLeavesTheObjectClosedAndTheFileAsItWas) {
  const std::string path = directory_.write("take.wav", "precious");
  EXPECT_EQ(OpenError(*Make<SNDFILE_INTERFACE>(path, kRead)),
            "AUDIOIO-SNDFILE: Can't open file \"" + path + "\" for reading.");
  EXPECT_EQ(OpenError(*Make<SNDFILE_INTERFACE>(path, kUpdate)),
            "AUDIOIO-SNDFILE: Can't open file \"" + path + "\" for updating (read/write).");
  // A WAV can't have the signed 8-bit samples that are asked for.
  EXPECT_EQ(OpenError(*Make<SNDFILE_INTERFACE>(path, kWrite, {2, 44100, FORMAT::sfmt_u8, true})),
            "AUDIOIO-SNDFILE: Can't open file \"" + path + "\" for writing.");
  EXPECT_EQ(OpenError(*Make<AUDIOFILE_INTERFACE>(path, kRead)),
            "AUDIOIO-AF: Can't open file \"" + path + "\" using libaudiofile.");
  EXPECT_EQ(OpenError(*Make<AUDIOFILE_INTERFACE>(path, kUpdate)),
            "AUDIOIO-AF: Simultaneous intput/ouput not supported.");
  EXPECT_EQ(directory_.read("take.wav"), "precious");
}

TEST_F(LibraryFiles, AFullDiskIsAnError) {
  std::signal(SIGXFSZ, SIG_IGN);
  rlimit old;
  getrlimit(RLIMIT_FSIZE, &old);
  const auto sndfile = Make<SNDFILE_INTERFACE>(directory_.path("a.aiff"), kWrite);
  const auto audiofile = Make<AUDIOFILE_INTERFACE>(directory_.path("b.aiff"), kWrite);
  const rlimit full = {200'000, old.rlim_max};
  setrlimit(RLIMIT_FSIZE, &full);
  for (AUDIO_IO* object :
       {static_cast<AUDIO_IO*>(&*sndfile), static_cast<AUDIO_IO*>(&*audiofile)}) {
    object->open();
    for (int i = 0; i < 200 && !object->finished(); ++i) Write(*object, Ramp(2, 1024));
    EXPECT_TRUE(object->finished());
    EXPECT_THAT(VMR_LOGGER::instance().log_history(),
                testing::Contains(HasSubstr("Unable to write")));
    object->close();
  }
  setrlimit(RLIMIT_FSIZE, &old);
}

}  // namespace

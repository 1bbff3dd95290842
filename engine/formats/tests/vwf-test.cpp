// The wave wrapper.
#include "base/hxu_utils.h"
#include "base/vmr-error.h"
#include "formats/audioio-wave.h"
#include "formats/tests/sound-files.h"
#include "formats/tests/wave-wrapper.h"
#include "support/scratch_folder.h"

namespace {

using testing::ElementsAre;
using testing::HasSubstr;

constexpr int kRead = AUDIO_IO::io_read, kWrite = AUDIO_IO::io_write,
              kUpdate = AUDIO_IO::io_readwrite;
constexpr int kRate = 10;  // makes small numbers of 0.1 s

// GoogleTest constructs this anew for each test, with take.wav of 20 samples, which is 2 s at
// kRate. Play() rewrites a.vwf on each call, so a later Open() in the same test sees the settings
// of the last call.
class WaveWrapper : public testing::Test {
 protected:
  /// take.wav gets the samples 1, 2, 3, ...
  WaveWrapper() { Record<WAVEFILE>("take.wav", kWrite, 0, 1, 20); }

  template <typename Object>
  std::unique_ptr<Object> Open(const std::string& name, int mode, int buffersize = 4) {
    auto object = Make<Object>(directory_.path(name), mode,
                               {1, kRate, VMR_AUDIO_FORMAT::sfmt_s16_le, true}, buffersize);
    object->open();
    return object;
  }

  // The position counts in the object's own time, so for a wrapper it includes the offset. With
  // first = 101 and count = 2 the samples 101 and 102 are written.
  template <typename Object>
  void Record(const std::string& name, int mode, int64_t position, int first, int count) {
    const auto object = Open<Object>(name, mode);
    object->seek_position_in_samples(position);
    SOUND sound(1);
    for (int i = 0; i < count; ++i) sound[0].push_back(static_cast<float>(first + i) / 32767);
    Write(*object, sound, 4);
    object->close();
  }

  /// The samples as they were numbered.
  static std::vector<int> Numbers(AUDIO_IO& object, int limit = 1000) {
    std::vector<int> numbers;
    const SOUND sound = Read(object, limit);
    // Undoes the division in Record(). Rounding keeps the number when the float comes back
    // slightly below it.
    for (const float sample : sound[0])
      numbers.push_back(static_cast<int>(std::lround(sample * 32767)));
    return numbers;
  }

  std::vector<int> Play(const std::string& settings, int buffersize, int limit = 1000) {
    directory_.write("a.vwf", "source = " + directory_.path("take.wav") + "\n" + settings);
    // The temporary wrapper lives until Numbers() has returned.
    return Numbers(*Open<WRAPPER>("a.vwf", kRead, buffersize), limit);
  }

  house::ScratchFolder directory_;
};

// At 10 samples a second the offset 0.5 is sample 5, inside the buffer of samples 4 to 7. The
// child's 1, 2 and 3 stay silent there, and it comes in with 4 at sample 8. Its length of 8
// samples ends at sample 13, and zeros fill up the last buffer.
TEST_F(WaveWrapper, TheChildIsHeardWhereItLies) {
  // What lies in the buffer that holds the offset is skipped.
  EXPECT_THAT(Play("offset = 0.5\nlength = 0.8", 4),
              ElementsAre(0, 0, 0, 0, 0, 0, 0, 0, 4, 5, 6, 7, 8, 0, 0, 0));
  EXPECT_THAT(Play("start-position = 1\nlength = 0.6", 4),
              ElementsAre(11, 12, 13, 14, 15, 16, 0, 0));
  // Shorter than one buffer; longer than the child.
  EXPECT_THAT(Play("start-position = 1\nlength = 0.2", 5), ElementsAre(11, 12, 0, 0, 0));
  // The child ends after three samples, long before the length does, and the last buffer comes out
  // short instead of filled up.
  EXPECT_THAT(Play("start-position = 1.7\nlength = 9", 5), ElementsAre(18, 19, 20));
}

TEST_F(WaveWrapper, ALoopHasNoGap) {
  EXPECT_THAT(Play("start-position = 0.2\nlength = 0.5\nlooping = true", 4, 12),
              ElementsAre(3, 4, 5, 6, 7, 3, 4, 5, 6, 7, 3, 4));
  // Without a length the loop runs to the child's end. The single buffer of 7 has to go around
  // twice and begin a third round.
  EXPECT_THAT(Play("start-position = 1.7\nlooping = true", 7, 7),
              ElementsAre(18, 19, 20, 18, 19, 20, 18));
  const auto loop = Open<WRAPPER>("a.vwf", kRead);
  EXPECT_FALSE(loop->finite_length_stream());
  loop->seek_position_in_samples(100);  // 33 times around
  // 100 is 33 * 3 + 1, so reading goes on with the second sample of the loop.
  EXPECT_THAT(Numbers(*loop, 4), ElementsAre(19, 20, 18, 19));
}

TEST_F(WaveWrapper, SeekingFindsTheSamePlaces) {
  Play("offset = 0.8", 4);
  const auto wrapper = Open<WRAPPER>("a.vwf", kRead);
  // 8 samples of offset and 20 of the child.
  EXPECT_EQ(wrapper->length_in_samples(), 28);
  EXPECT_EQ(wrapper->get_parameter(1), directory_.path("a.vwf"));
  wrapper->seek_position_in_samples(20);
  // Sample 20 less the offset of 8 is position 12 in the child, which holds the number 13.
  EXPECT_THAT(Numbers(*wrapper, 4), ElementsAre(13, 14, 15, 16));
  wrapper->seek_position_in_samples(4);
  EXPECT_THAT(Numbers(*wrapper, 8), ElementsAre(0, 0, 0, 0, 1, 2, 3, 4));
}

TEST_F(WaveWrapper, RecordingsKeepTheirPlace) {
  // The folder's name has a dot too.
  std::filesystem::create_directory(directory_.path("song.d"));
  // The child's name is cut at the first dot of the file name, so new.1.vwf gets new.wav.
  Record<WRAPPER>("song.d/new.1.vwf", kUpdate, 12, 1, 8);
  EXPECT_EQ(directory_.read("song.d/new.1.vwf"),
            "source = " + directory_.path("song.d/new.wav") + "\noffset = 1.200000\n");
  // Punched in, over the end, and before the beginning, which is refused.
  Record<WRAPPER>("song.d/new.1.vwf", kUpdate, 16, 101, 2);
  // With the offset at 12, the 16 above is position 4 in the child, where 101 and 102 replace 5
  // and 6. 19 is position 7: 201 replaces the 8, and 202 and 203 make the file longer.
  Record<WRAPPER>("song.d/new.1.vwf", kUpdate, 19, 201, 3);
  const auto early = Open<WRAPPER>("song.d/new.1.vwf", kUpdate);
  // One sample before the offset of 12.
  early->seek_position_in_samples(11);
  Write(*early, {{1}});
  EXPECT_TRUE(early->finished());
  early->close();
  EXPECT_THAT(Numbers(*Open<WAVEFILE>("song.d/new.wav", kRead)),
              ElementsAre(1, 2, 3, 4, 101, 102, 7, 201, 202, 203));

  // A new recording from the beginning replaces old settings and leaves the rest of the file.
  directory_.write("a.vwf", "# mine\nsource = " + directory_.path("b.wav") +
                                "\noffset = 3\nlength = 0.1\nother = 5\n");
  Record<WRAPPER>("a.vwf", kWrite, 0, 1, 8);
  EXPECT_EQ(directory_.read("a.vwf"), "# mine\nsource = " + directory_.path("b.wav") +
                                          "\noffset = 0.000000\nlength = 0.000000\nother = 5\n");
}

TEST_F(WaveWrapper, ARecordingHasItsPlaceFromTheFirstSampleOn) {
  // A name that an option would take apart.
  const std::string name = directory_.path("a,b:c.wav");
  const auto wrapper = Make<WRAPPER>(directory_.path("a,b:c.vwf"), kWrite,
                                     {1, kRate, VMR_AUDIO_FORMAT::sfmt_s16_le, true});
  EXPECT_EQ(wrapper->file_name(), name);
  wrapper->open();
  EXPECT_EQ(wrapper->file_name(), name);
  wrapper->seek_position_in_samples(12);
  Write(*wrapper, {{0.5}});
  // Read before close(): the settings must be there as soon as the first sample is written.
  EXPECT_EQ(directory_.read("a,b:c.vwf"),
            "source = " + hxu_escape_argument(name) + "\noffset = 1.200000\n");
  wrapper->close();
  // 0.5 is 16383.5 steps of 1/32767; the whole number below is expected.
  EXPECT_THAT(Numbers(*Open<WAVEFILE>("a,b:c.wav", kRead)), ElementsAre(16383));
}

TEST_F(WaveWrapper, AWrapperWithoutAChildIsAnError) {
  const auto error = [&](const std::string& settings) {
    directory_.write("a.vwf", settings);
    const auto wrapper = Make<WRAPPER>(directory_.path("a.vwf"), kRead);
    wrapper->file_name();  // must not loop
    return OpenError(*wrapper);
  };
  // Neither ending matches, so MakeChild() returns nullptr.
  EXPECT_EQ(error("source = a.strange"), "AUDIOIO-VWF: Couldn't open child object.");
  // A wrapper that names itself as its source would make children without end.
  EXPECT_THAT(error("source = " + directory_.path("a.vwf")), HasSubstr("Too many"));
  EXPECT_THAT(error("source = /no/b.wav"), HasSubstr("Couldn't open file \"/no/b.wav\""));
  EXPECT_THROW(Make<WRAPPER>(directory_.path("vwf"), kRead)->open(), VMR_ERROR);
}

}  // namespace

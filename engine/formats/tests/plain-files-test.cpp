// RIFF WAVE, raw and CD-R files.
#include <sys/resource.h>
#include <unistd.h>

#include <csignal>
#include <filesystem>

#include "base/hxu_utils.h"
#include "base/vmr-error.h"
#include "base/vmr-logger.h"
#include "formats/audioio-cdr.h"
#include "formats/audioio-raw.h"
#include "formats/audioio-wave.h"
#include "formats/tests/sound-files.h"
#include "support/scratch_folder.h"

namespace {

using FORMAT = VMR_AUDIO_FORMAT;
using testing::HasSubstr;

// Writes and reads WAVE, raw and CD-R files and compares them with sound, with exact bytes and
// with what sox reports. Bytes(), Chunk(), Format(), Extensible() and Wave() build files by hand,
// so that headers of other programs, damaged ones and expected results can be spelled out without
// the code under test. Objects come from Make() and pass through open(), Write() or Read(), and
// close(); sizes in a header are compared after close(). The last test lowers the file size limit
// of the whole process and has to restore it.
constexpr int kRead = AUDIO_IO::io_read, kWrite = AUDIO_IO::io_write,
              kUpdate = AUDIO_IO::io_readwrite;

// Copies the number as it lies in memory, which matches RIFF on a little-endian machine. The type
// decides the width: a plain int gives 4 bytes, so 16-bit fields need Bytes<uint16_t>.
template <typename Number>
std::string Bytes(Number number) {
  return {reinterpret_cast<const char*>(&number), sizeof(number)};
}

// The size counts the content alone. No padding is added after an odd size; callers append the
// '\0' themselves, which lets them leave it out on purpose.
std::string Chunk(const std::string& id, const std::string& content) {
  return id + Bytes<uint32_t>(content.size()) + content;
}

// An `align` of 0 stands for the usual frame size: 2 channels of 16 bits give 4, and 44100 * 4 =
// 176400 bytes per second. Other values describe samples in wider containers or contradictory
// headers. A negative rate wraps, so -5 is stored as 4294967291.
std::string Format(int tag, int channels, int bits, int align = 0, int rate = 44100) {
  if (align == 0) align = channels * bits / 8;
  return Chunk("fmt ", Bytes<uint16_t>(tag) + Bytes<uint16_t>(channels) + Bytes<uint32_t>(rate) +
                           Bytes<uint32_t>(static_cast<uint32_t>(rate) * align) +
                           Bytes<uint16_t>(align) + Bytes<uint16_t>(bits));
}

/// Mono with 16 bits.
std::string Extensible(int tag, const std::string& standard =
                                    std::string("\0\0\0\0\x10\0\x80\0\0\xAA\0\x38\x9B\x71", 14)) {
  // substr(8) drops the id and size of the plain chunk and keeps its 16 bytes of fields. The 22 is
  // the size of what follows it: 2 + 4 + 2 + 14 bytes. The explicit length of `standard` is needed
  // because a literal with zero bytes would otherwise end at the first one.
  return Chunk("fmt ", Format(0xFFFE, 1, 16).substr(8) + Bytes<uint16_t>(22) + Bytes<uint16_t>(16) +
                           Bytes(4) + Bytes<uint16_t>(tag) + standard);
}

// The size includes "WAVE" and so is 8 less than that of the file.
std::string Wave(const std::string& chunks) { return Chunk("RIFF", "WAVE" + chunks); }

// Each test gets its own fixture and with it a new folder. `wav_` has to stay behind `directory_`,
// from which it is initialized.
class PlainFiles : public testing::Test {
 protected:
  house::ScratchFolder directory_;
  const std::string wav_ = directory_.path("take.wav");
};

TEST_F(PlainFiles, WaveFilesOfEachFormatAreReadBackAndByOthers) {
  struct CASE {
    int format;
    const char* others;  // what sox says
  };
  const CASE cases[] = {{FORMAT::sfmt_s16_le, "16-bit Signed Integer PCM"},
                        {FORMAT::sfmt_s16_be, "16-bit Signed Integer PCM"},
                        {FORMAT::sfmt_s24_le, "24-bit Signed Integer PCM"},
                        {FORMAT::sfmt_s32_be, "32-bit Signed Integer PCM"},
                        {FORMAT::sfmt_f32_le, "32-bit Floating Point PCM"}};
  for (const int channels : {1, 2, 5}) {
    for (const CASE& c : cases) {
      // 3001 is neither even nor a multiple of the block size: the last block is short, and 24
      // bits in mono make 9003 bytes, an odd size for the data chunk.
      const SOUND sound = Ramp(channels, 3001);
      const auto writer = Make<WAVEFILE>(wav_, kWrite, {channels, 48000, c.format, true});
      writer->open();
      Write(*writer, sound);
      writer->close();
      EXPECT_EQ(writer->length_in_samples(), 3001);
      for (const char* use_mmap : {"0", "1"}) {
        // Made with the default of 2 channels at 44100 Hz, so the values checked below can only
        // come from the header.
        const auto reader = Make<WAVEFILE>(wav_, kRead);
        reader->set_parameter(2, use_mmap);
        reader->open();
        EXPECT_EQ(reader->samples_per_second(), 48000);
        EXPECT_EQ(reader->length_in_samples(), 3001);
        EXPECT_TRUE(IsSame(Read(*reader), sound)) << c.others;
      }
      const std::string info = Output("sox --info " + wav_);
      EXPECT_THAT(info, HasSubstr(c.others));
      EXPECT_THAT(info, HasSubstr("= 3001 samples"));
    }
  }
}

TEST_F(PlainFiles, AWaveHeaderHasTheSizesOfItsFile) {
  const auto writer = Make<WAVEFILE>(wav_, kWrite);
  writer->open();
  Write(*writer, Ramp(2, 1000));
  writer->close();
  // 4036 = 4 for "WAVE" + 24 for the format chunk + 8 for the head of the data chunk + 4000 for
  // 1000 frames of 4 bytes.
  EXPECT_EQ(directory_.read("take.wav").substr(0, 44),
            "RIFF" + Bytes(4036) + "WAVE" + Format(1, 2, 16) + "data" + Bytes(4000));
}

/// Each sample of the files is 4096 in 16 bits.
TEST_F(PlainFiles, WavesOfOtherProgramsAreReadAsTheyMeanThem) {
  const std::string samples = Bytes<int16_t>(4096) + Bytes<int16_t>(4096) + Bytes<int16_t>(4096);
  const std::string format = Format(1, 1, 16), data = Chunk("data", samples);
  const std::string tags = Chunk("LIST", "INFOISFT");
  // In each case 3 samples have to be found. Tags after the data would add 16 bytes, or 8 samples,
  // if reading went on to the end of the file. Where the size is 0 or -1, though, the end of the
  // file is all that tells the length.
  const std::string cases[] = {
      Wave(format + data),
      Wave(tags + data + format),
      Wave(format + data + tags),                  // not heard as noise
      Wave(Chunk("odd ", "123") + format + data),  // without its padding
      Wave(Chunk("odd ", "123") + std::string(1, '\0') + format + data),
      Wave(Extensible(1) + data),
      "RIFF" + Bytes(0) + "WAVE" + format + "data" + Bytes(0) + samples,  // never completed
      "RIFF" + Bytes(-1) + "WAVE" + format + "data" + Bytes(-1) + samples,
  };
  for (const std::string& bytes : cases) {
    const auto reader = Make<WAVEFILE>(directory_.write("take.wav", bytes), kRead);
    reader->open();
    EXPECT_EQ(reader->length_in_samples(), 3);
    EXPECT_TRUE(IsSame(Read(*reader), SOUND({{0.125f, 0.125f, 0.125f}}))) << bytes;
  }
  // Three mono samples of 8 bits and the padding after them; 24 bits in 4 bytes; an empty file.
  directory_.write("take.wav", Wave(Format(1, 1, 8) + Chunk("data", "\xC0\xC0\xC0") + '\0'));
  auto reader = Make<WAVEFILE>(wav_, kRead);
  reader->open();
  // Four samples would mean that the padding was read as sound.
  EXPECT_EQ(Read(*reader)[0].size(), 3U);
  directory_.write("take.wav", Wave(Format(1, 1, 24, 4) + Chunk("data", Bytes(1 << 28))));
  reader = Make<WAVEFILE>(wav_, kRead);
  reader->open();
  // 1 << 28 in a container of 32 bits is 2^28 / 2^31 = 0.125 of the full scale.
  EXPECT_TRUE(IsSame(Read(*reader), SOUND({{0.125f}})));
  directory_.write("take.wav", Wave(format + Chunk("data", "")));
  for (const char* use_mmap : {"0", "1"}) {
    reader = Make<WAVEFILE>(wav_, kRead);
    reader->set_parameter(2, use_mmap);
    reader->open();
    EXPECT_EQ(Read(*reader)[0].size(), 0U);
  }
}

TEST_F(PlainFiles, ABadWaveIsRefusedWithItsReason) {
  const std::string data = Chunk("data", "1234");
  // Files with a part of the message that must refuse them. Besides wrong ids there are a format
  // chunk that ends after 4 of its 16 bytes, a frame of 5 bytes that fits two 24-bit samples
  // neither packed (6) nor in 4 bytes each (8), and channel counts and rates outside what is
  // accepted.
  const std::pair<std::string, const char*> cases[] = {
      {"", "invalid RIFF-header (read)"},
      {"RIFX1234WAVE" + Format(1, 2, 16) + data, "invalid RIFF-header (read)"},
      {"RF64" + Bytes(-1) + "WAVE" + Format(1, 2, 16) + data, "invalid RIFF-header (read)"},
      {Wave(data), "no riff fmt-block found"},
      {Wave(data + "fmt " + Bytes(16) + "1234"), "no riff fmt-block found"},
      {Wave(Format(0xFFFE, 2, 16) + data), "Only WAVE_FORMAT_PCM and WAVE_FORMAT_IEEE_FLOAT"},
      {Wave(Extensible(6) + data), "Only WAVE_FORMAT_PCM and WAVE_FORMAT_IEEE_FLOAT"},
      {Wave(Extensible(1, "another") + data), "Only WAVE_FORMAT_PCM and WAVE_FORMAT_IEEE_FLOAT"},
      {Wave(Format(1, 2, 24, 5) + data), "Invalid 24bit sample format combination."},
      {Wave(Format(1, 2, 12) + data), "Sample format not supported."},
      {Wave(Format(1, 0, 16) + data), "Invalid number of channels"},
      {Wave(Format(1, 65535, 16) + data), "Invalid number of channels"},
      {Wave(Format(1, 2, 16, 0, 0) + data), "sample rate"},
      {Wave(Format(1, 2, 16, 0, -5) + data), "sample rate"},
  };
  for (const auto& [bytes, reason] : cases) {
    const auto reader = Make<WAVEFILE>(directory_.write("take.wav", bytes), kRead);
    EXPECT_THAT(OpenError(*reader), HasSubstr(reason));
    if (bytes.empty()) continue;  // as good as a new one for an update
    // An update opens the file for writing too, so a refusal must also leave its bytes as they
    // were.
    EXPECT_THAT(OpenError(*Make<WAVEFILE>(wav_, kUpdate)), HasSubstr(reason));
    EXPECT_EQ(directory_.read("take.wav"), bytes);
  }
  // A format without any data chunk. Only the type of the error is checked here, not its text.
  directory_.write("take.wav", Wave(Format(1, 2, 16)));
  EXPECT_THROW(Make<WAVEFILE>(wav_, kRead)->open(), VMR_ERROR);
  EXPECT_EQ(OpenError(*Make<WAVEFILE>("/no/a.wav", kRead)),
            "AUDIOIO-WAVE: Couldn't open file \"/no/a.wav\" for reading.");
  EXPECT_EQ(OpenError(*Make<WAVEFILE>("/no/a.wav", kWrite)),
            "AUDIOIO-WAVE: Couldn't open file \"/no/a.wav\" for writing.");
  EXPECT_EQ(OpenError(*Make<WAVEFILE>("/no/a.wav", kUpdate)),
            "AUDIOIO-WAVE: Couldn't open file \"/no/a.wav\" for read&write.");
}

TEST_F(PlainFiles, AnUpdatedWaveKeepsItsFormatItsSoundAndItsTags) {
  // Odd numbers of bytes: chunks behind the samples start at even positions.
  const std::string tags = Chunk("LIST", "INFOISFT");
  directory_.write("take.wav", Wave(Format(1, 1, 8) + Chunk("data", "\xC0\xC0\xC0") + '\0' + tags));
  const auto writer = Make<WAVEFILE>(wav_, kUpdate);
  writer->open();
  // The object was set up for stereo with 16 bits; for an update the format of the file wins.
  EXPECT_EQ(writer->channels(), 1);
  EXPECT_EQ(writer->length_in_samples(), 3);
  // Replaces the third sample and adds two. The 5 bytes need padding again, and the tags have to
  // move behind it.
  writer->seek_position_in_samples(2);
  Write(*writer, {{0, 0, 0}});
  writer->close();
  EXPECT_EQ(directory_.read("take.wav"),
            Wave(Format(1, 1, 8) + Chunk("data", "\xC0\xC0\x80\x80\x80") + '\0' + tags));
  // A gap is silent wherever the tags have been.
  for (const int64_t position : {10, 100}) {
    // Before the first round the tags begin where sample 6 would be, before the second where
    // sample 12 would be. Both places fall into the new gap, so leftover tag bytes would be heard
    // there.
    writer->open();
    writer->seek_position_in_samples(position);
    Write(*writer, {{0.5}});
    writer->close();
    // In 8 bits 0x80 is silence, and 0.5 is stored as 0xBF. For position 10 the string gets 12
    // bytes, both marks fall on index 10, and the resize leaves 11. For 100 the sample from the
    // first round is still at index 10.
    std::string sound = "\xC0\xC0" + std::string(position, '\x80');
    sound[10] = sound[position] = '\xBF';
    sound.resize(position + 1);
    EXPECT_EQ(directory_.read("take.wav"),
              Wave(Format(1, 1, 8) + Chunk("data", sound) + '\0' + tags));
  }

  // What no program knows counts as sound, but only a sample changes the header.
  const std::string unknown = Wave(Format(1, 1, 8) + Chunk("data", "1234")) + "TAG of another kind";
  directory_.write("take.wav", unknown);
  writer->open();
  writer->flush(true);
  writer->close();
  EXPECT_EQ(directory_.read("take.wav"), unknown);

  // New and empty files get a header.
  for (const char* name : {"new.wav", "empty.wav"}) {
    // Only "empty.wav" exists beforehand; "new.wav" has to be created by open().
    if (name[0] == 'e') directory_.write(name, "");
    const auto created = Make<WAVEFILE>(directory_.path(name), kUpdate);
    created->open();
    created->close();
    EXPECT_EQ(directory_.read(name).size(), 44U);
  }
}

/// Sparse, so it takes no space.
TEST_F(PlainFiles, AWaveMayBeLongerThanItsHeaderCanTell) {
  // 4.8 billion bytes of samples exceed the 4,294,967,295 that a 32-bit size can hold.
  const int64_t position = 1'200'000'000;  // 4 bytes each
  const auto writer = Make<WAVEFILE>(wav_, kWrite);
  writer->open();
  writer->seek_position_in_samples(position);
  Write(*writer, Ramp(2, 10));
  writer->close();
  // The second number is "WAVE" read as a little-endian integer, so the one before it is the RIFF
  // size, held at its maximum instead of wrapping around.
  EXPECT_THAT(Output("head -c 44 " + wav_ + " | od -A d -t u4"),
              HasSubstr("4294967295 1163280727"));
  const auto reader = Make<WAVEFILE>(wav_, kRead);
  reader->open();
  // The header can't give this length, so it has to come from the size of the file.
  EXPECT_EQ(reader->length_in_samples(), position + 10);
  reader->seek_position_in_samples(position);
  EXPECT_TRUE(IsSame(Read(*reader), Ramp(2, 10)));
  // One sample beyond the end: reading gives nothing and finishes instead of failing.
  reader->seek_position_in_samples(position + 11);
  EXPECT_EQ(Read(*reader)[0].size(), 0U);
  EXPECT_TRUE(reader->finished());
}

TEST_F(PlainFiles, RawFilesHaveTheFormatThatTheyAreGiven) {
  const std::string name = directory_.path("take.raw");
  const VMR_AUDIO_FORMAT format = {2, 44100, FORMAT::sfmt_s16_be, true};
  const auto writer = Make<RAWFILE>(name, kUpdate, format);
  writer->open();
  Write(*writer, Ramp(2, 5));
  writer->close();
  writer->open();
  // The fifth frame is replaced and a sixth added, which shows that opening again for an update
  // keeps what is there. The single byte appended later must not count as a seventh.
  writer->seek_position_in_samples(4);
  Write(*writer, Ramp(2, 2));
  writer->close();
  directory_.write("take.raw", directory_.read("take.raw") + "x");  // never a frame
  const auto reader = Make<RAWFILE>(name, kRead, format);
  reader->open();
  EXPECT_EQ(reader->length_in_samples(), 6);
  SOUND expected = Ramp(2, 6);
  for (int c : {0, 1}) std::copy_n(Ramp(2, 2)[c].begin(), 2, expected[c].begin() + 4);
  EXPECT_TRUE(IsSame(Read(*reader), expected));

  EXPECT_EQ(OpenError(*Make<RAWFILE>("", kWrite)), "AUDIOIO-RAW: Couldn't open file  for writing.");
  EXPECT_THAT(OpenError(*Make<RAWFILE>(name, kRead, {0, 44100, FORMAT::sfmt_s16_le, true})),
              HasSubstr("Invalid number of channels"));
}

TEST_F(PlainFiles, AHyphenMeansTheStandardStreams) {
  // Points the descriptor of a standard stream at a file while `action` runs. The first flush
  // keeps text that is already buffered out of the file; the second gets what the action wrote
  // into it before the descriptor is switched back. `saved` is a duplicate of the original target
  // and has to be closed as well.
  const auto with_stream = [&](FILE* stream, const char* mode, const auto& action) {
    std::fflush(stream);
    const int saved = dup(fileno(stream));
    FILE* file = std::fopen(directory_.path("stream").c_str(), mode);
    dup2(fileno(file), fileno(stream));
    action();
    std::fflush(stream);
    dup2(saved, fileno(stream));
    std::fclose(file);
    close(saved);
  };
  with_stream(stdout, "w", [] {
    const auto writer = Make<RAWFILE>("-", kUpdate);
    writer->open();
    Write(*writer, Ramp(2, 5));
    writer->seek_position_in_samples(1);  // moves nothing
    Write(*writer, Ramp(2, 5));
    writer->close();
  });
  // Reads what the first call left in "stream", so the order matters. The length of a stream is
  // unknown and given as 0, yet all 5 + 5 frames arrive. Had the seek been obeyed, there would be
  // 6.
  with_stream(stdin, "r", [] {
    const auto reader = Make<RAWFILE>("stdin", kRead);
    reader->open();
    EXPECT_EQ(reader->length_in_samples(), 0);
    EXPECT_EQ(Read(*reader)[0].size(), 10U);
  });
}

TEST_F(PlainFiles, CdTracksEndWithWholeSectors) {
  const std::string name = directory_.path("take.cdr");
  // A sector has 588 frames of 4 bytes, 2352 in all. 1000 frames take 4000 bytes and are filled up
  // to two sectors, 4704; no frames give no sector. The mono format with 8 bits passed here has no
  // effect on these sizes.
  for (const auto& [frames, bytes] : {std::pair(0, 0U), {1000, 4704U}, {588, 2352U}}) {
    const auto writer = Make<CDRFILE>(name, kWrite, {1, 8000, FORMAT::sfmt_u8, true});
    writer->open();
    if (frames > 0) Write(*writer, Ramp(2, frames));
    writer->close();
    EXPECT_EQ(directory_.read("take.cdr").size(), bytes);
  }
  directory_.write("take.cdr", std::string(4703, '\x10'));
  const auto track = Make<CDRFILE>(name, kUpdate);
  track->open();
  EXPECT_EQ(track->samples_per_second(), 44100);
  // 4703 bytes hold 1175 whole frames and 3 bytes more. Closing fills up the sector although
  // nothing was written.
  EXPECT_EQ(track->length_in_samples(), 1175);
  track->close();
  EXPECT_EQ(directory_.read("take.cdr").size(), 4704U);
}

TEST_F(PlainFiles, AFullDiskIsAnErrorAndWhatIsThereStaysUsable) {
  std::signal(SIGXFSZ, SIG_IGN);
  rlimit old;
  getrlimit(RLIMIT_FSIZE, &old);
  const rlimit full = {200'000, old.rlim_max};
  setrlimit(RLIMIT_FSIZE, &full);
  // The second take is lost while it is still in memory.
  for (const int frames : {200'000, 50'001}) {
    const auto wave = Make<WAVEFILE>(wav_, kWrite);
    const auto raw = Make<RAWFILE>(directory_.path("a.raw"), kWrite);
    for (AUDIO_IO* object : {static_cast<AUDIO_IO*>(&*wave), static_cast<AUDIO_IO*>(&*raw)}) {
      object->open();
      Write(*object, Ramp(2, frames));
      object->flush(true);
      EXPECT_TRUE(object->finished());
      EXPECT_NE(object->take_error(), "");
      object->close();
      EXPECT_EQ(object->take_error(), "");  // told once
      // take_error() hands an error out once, while error() keeps its text even after close().
      EXPECT_EQ(object->error(),
                "Unable to write all of \"" + object->label() + "\": File too large.");
    }
    // (200,000 - 44) / 4 = 49989 frames fit behind the header. That sox agrees shows that the
    // header was still corrected on the full disk, which needs no further room.
    EXPECT_EQ(wave->length_in_samples(), 49989);
    EXPECT_THAT(Output("sox --info " + wav_), HasSubstr("= 49989 samples"));
  }
  // The limit would otherwise stay in force for whatever this process runs next.
  setrlimit(RLIMIT_FSIZE, &old);
}

}  // namespace

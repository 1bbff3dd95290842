// Files through libsndfile and libaudiofile.
#include <sys/resource.h>

#include <csignal>
#include <cstring>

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

// Tests set path_ first; the methods then work on that one file. ThereAndBack() goes through the
// engine's class in both directions, and Kind() asks libsndfile directly, so a mistake that writer
// and reader share still shows.
class LibraryFiles : public testing::Test {
 protected:
  /// Writes a file and reads it, both with the class that the keyword stands for.
  template <typename Object>
  SOUND ThereAndBack(const char* keyword, const SOUND& sound, int mode, int sample_format) {
    // The rate differs from the 44100 Hz used elsewhere, so a reader that ignored the file's
    // header would be noticed.
    const VMR_AUDIO_FORMAT format(static_cast<int>(sound.size()), 22050, sample_format, true);
    const auto writer = Make<Object>(keyword, mode, format);
    writer->set_parameter(2, path_);
    for (int run = 0; run < 2; ++run) {  // the second run replaces the first one's file
      writer->open();
      Write(*writer, sound);
      EXPECT_FALSE(writer->finished());
      writer->close();
      // Goes back to the start, so that the second run covers the first one's sound and isn't
      // written behind it.
      writer->set_position_in_samples(0);
    }
    const auto reader = Make<Object>(keyword, kRead, format);
    reader->set_parameter(2, path_);
    reader->open();
    EXPECT_EQ(reader->samples_per_second(), 22050);
    EXPECT_EQ(reader->length_in_samples(), static_cast<int64_t>(sound[0].size()));
    SOUND read = Read(*reader);
    // The sound has to have at least 10 samples for this check and fewer than 100'000 for the next
    // one.
    reader->seek_position_in_samples(10);
    EXPECT_EQ(Read(*reader)[0].size() + 10, sound[0].size());
    reader->seek_position_in_samples(100'000);
    EXPECT_EQ(Read(*reader)[0].size(), 0U);
    return read;
  }

  /// Container and encoding, as libsndfile sees them.
  int Kind() const {
    // libsndfile wants the format to be 0 when it opens a file for reading. The mask drops the
    // byte order, so that isn't compared.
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
  // The name decides the container and the sample format the encoding. A ".wav" inside the name
  // counts before the ending, as a.wav.aiff shows. Kind 0 marks the raw file: it has no header
  // that could be examined.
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
    // Names that begin with m get one channel, the others two.
    const SOUND sound = Ramp(c.name[0] == 'm' ? 1 : 2, 2000);
    for (const int mode : {kWrite, kUpdate}) {
      // The mode is put before the name, so writing and updating each begin without a file.
      path_ = directory_.path(std::to_string(mode) + c.name);
      EXPECT_TRUE(
          IsSame(ThereAndBack<SNDFILE_INTERFACE>("sndfile", sound, mode, c.sample_format), sound))
          << c.name;
      EXPECT_TRUE(c.kind == 0 || Kind() == c.kind) << c.name;
    }
  }
  // Other programs know these only in the usual byte order.
  EXPECT_EQ(house::Run("soxi " + directory_.path("*.aifc")).status, 0);
  // An AU file in the other byte order would begin with these four letters reversed.
  EXPECT_THAT(house::Run("cat " + directory_.path("*.au")).output, StartsWith(".snd"));
  // The third parameter wins.
  path_ = directory_.path("take.aiff");
  const auto writer = Make<SNDFILE_INTERFACE>(path_, kWrite);
  writer->set_parameter(3, ".voc");
  writer->open();
  // Nothing was written, yet the file must have a complete header of the right kind.
  writer->close();
  EXPECT_EQ(Kind(), SF_FORMAT_VOC | SF_FORMAT_PCM_16);

  // In this kind the library can't seek while it writes, not even to where it is.
  path_ = directory_.path("b.paf");
  const auto paf = Make<SNDFILE_INTERFACE>(path_, kUpdate, {2, 44100, FORMAT::sfmt_s24_be, true});
  paf->open();
  // The object is at 0 already, so this must not reach the library: a failed seek would finish the
  // object before any sound is written.
  paf->seek_position_in_samples(0);
  Write(*paf, Ramp(2, 100));
  EXPECT_FALSE(paf->finished());
}

TEST_F(LibraryFiles, LibaudiofileWritesTheKindThatTheNameTells) {
  // The same ending can mean something else here than with the other class: a.snd becomes an AU
  // file, not a WAV. Floating-point samples need the ending .aifc.
  const CASE cases[] = {
      {"a.aif", FORMAT::sfmt_s16_le, SF_FORMAT_AIFF | SF_FORMAT_PCM_16},
      {"a.aiff", FORMAT::sfmt_s24_be, SF_FORMAT_AIFF | SF_FORMAT_PCM_24},
      {"a.aifc", FORMAT::sfmt_f32_le, SF_FORMAT_AIFF | SF_FORMAT_FLOAT},
      {"b.aifc", FORMAT::sfmt_s16_le, SF_FORMAT_AIFF | SF_FORMAT_PCM_16},
      {"a.au", FORMAT::sfmt_s32_le, SF_FORMAT_AU | SF_FORMAT_PCM_32},
      {"a.snd", FORMAT::sfmt_s16_be, SF_FORMAT_AU | SF_FORMAT_PCM_16},
  };
  const SOUND sound = Ramp(2, 2000);
  for (const CASE& c : cases) {
    path_ = directory_.path(c.name);
    EXPECT_TRUE(IsSame(
        ThereAndBack<AUDIOFILE_INTERFACE>("audiofile", sound, kWrite, c.sample_format), sound))
        << c.name;
    EXPECT_EQ(Kind(), c.kind) << c.name;
    // A third program counts the samples, independently of both libraries.
    EXPECT_EQ(Output("soxi -s " + path_), "2000\n");
  }
  // Formats that only other programs write.
  for (const char* format : {"-b 8 -e signed", "-b 64 -e float"}) {
    path_ = directory_.path("other.aifc");
    // sox writes an AU file, but the name says .aifc: reading has to go by the content.
    Output("sox -n -r 22050 " + std::string(format) + " -t au - synth 0.1 sine 441 gain -6 > " +
           path_);
    const auto reader = Make<AUDIOFILE_INTERFACE>(path_, kRead);
    reader->open();
    // A tenth of a second holds only about 44 periods, hence the wide tolerance.
    EXPECT_NEAR(Frequency(Read(*reader)[0], 22050), 441, 5) << format;
  }
}

/// The same codes in the file as in memory, in each direction.
template <typename Object>
void TestCodes(const std::string& name, int sample_format, int kind) {
  const VMR_AUDIO_FORMAT format(1, 44100, sample_format, true);
  // shift moves a code to the top of 32 bits: 24 for one byte, 16 for two, 8 for three.
  const int bytes = format.bytes_per_sample(), shift = 32 - 8 * bytes;
  constexpr int kCount = 1 << 16;
  std::string codes;
  for (int64_t i = 0; i < kCount; ++i) {
    // Spreads 65536 steps over the whole range. With 2 bytes each code occurs once; with 1 byte
    // each is repeated 256 times; with 3 bytes the codes are 256 apart. The 64-bit i is needed
    // because 65535 << 24 doesn't fit into 32 bits.
    const auto code = static_cast<uint32_t>(i << (8 * bytes) >> 16);
    // Copies the lowest bytes, which come first in the memory of a little-endian machine.
    codes.append(reinterpret_cast<const char*>(&code), bytes);
  }
  SAMPLE_BUFFER buffer;
  buffer.copy_from_interleaved_bytes(reinterpret_cast<unsigned char*>(codes.data()), kCount,
                                     sample_format, 1);
  const auto writer = Make<Object>(name, kWrite, format);
  writer->open();
  writer->write_buffer(&buffer);
  writer->close();
  EXPECT_EQ(writer->format_string(), format.format_string());

  SF_INFO info = {};
  SNDFILE* file = sf_open(name.c_str(), SFM_READ, &info);
  EXPECT_EQ(info.format & SF_FORMAT_SUBMASK, kind);
  std::vector<int> read(kCount);
  // Whatever the width in the file, sf_read_int puts the code into the top bits: 0x1234 is read as
  // 0x12340000.
  EXPECT_EQ(sf_read_int(file, read.data(), kCount), kCount);
  sf_close(file);
  for (int i = 0; i < kCount; ++i) {
    uint32_t code = 0;
    std::memcpy(&code, &codes[i * bytes], bytes);
    // Unsigned bytes have their zero at 0x80 and the file's signed ones at 0; turning the top bit
    // over converts between them.
    if (bytes == 1) code ^= 0x80;
    ASSERT_EQ(static_cast<uint32_t>(read[i]), code << shift) << name << " " << i;
  }

  // The buffer is as long as the file, so the single read_buffer() below has to deliver
  // everything.
  const auto reader = Make<Object>(name, kRead, format, kCount);
  reader->open();
  EXPECT_EQ(reader->format_string(), format.format_string());
  reader->read_buffer(&buffer);
  std::string copy(codes.size(), 0);
  buffer.copy_to_interleaved_bytes(reinterpret_cast<unsigned char*>(copy.data()), sample_format, 1);
  EXPECT_TRUE(copy == codes) << name;
}

TEST_F(LibraryFiles, CopiesHaveTheSameCodes) {
  // The engine's unsigned bytes are stored as signed ones in these files, so the values change in
  // the file but must come back the same.
  const std::pair<int, int> cases[] = {{FORMAT::sfmt_u8, SF_FORMAT_PCM_S8},
                                       {FORMAT::sfmt_s16_le, SF_FORMAT_PCM_16},
                                       {FORMAT::sfmt_s24_le, SF_FORMAT_PCM_24}};
  for (const auto& [sample_format, kind] : cases) {
    TestCodes<SNDFILE_INTERFACE>(directory_.path("a.aiff"), sample_format, kind);
    TestCodes<SNDFILE_INTERFACE>(directory_.path("a.au"), sample_format, kind);
    if (kind != SF_FORMAT_PCM_S8)  // it refuses unsigned bytes
      TestCodes<AUDIOFILE_INTERFACE>(directory_.path("b.aiff"), sample_format, kind);
  }
  // Peaks that are too high don't turn over.
  for (const char* name : {"c.aiff", "c.au", "c.w64"}) {
    path_ = directory_.path(name);
    // 2 and -2 have to become 1 and -1; without a limit they would wrap around to the opposite
    // sign. The zeros bring the sound to 11 samples, because ThereAndBack() seeks to sample 10.
    const SOUND sound = ThereAndBack<SNDFILE_INTERFACE>(
        "sndfile", {{2, -2, 1, -1, 0.5, 0, 0, 0, 0, 0, 0}}, kWrite, FORMAT::sfmt_s32_le);
    EXPECT_TRUE(IsSame(sound, {{1, -1, 1, -1, 0.5, 0, 0, 0, 0, 0, 0}})) << name;
  }
}

TEST_F(LibraryFiles, AFailedOpenLeavesTheObjectClosedAndTheFileAsItWas) {
  // The content is no sound file at all, so reading and updating must fail. Writing fails because
  // of the format, and this has to be found out before the file is emptied.
  const std::string path = directory_.write("take.wav", "precious");
  EXPECT_EQ(OpenError(*Make<SNDFILE_INTERFACE>(path, kRead)),
            "AUDIOIO-SNDFILE: Can't open file \"" + path + "\" for reading.");
  EXPECT_EQ(OpenError(*Make<SNDFILE_INTERFACE>(path, kUpdate)),
            "AUDIOIO-SNDFILE: Can't open file \"" + path + "\" for updating (read/write).");
  // A WAV can't have the signed 8-bit samples that are asked for.
  EXPECT_EQ(OpenError(*Make<SNDFILE_INTERFACE>(path, kWrite, {2, 44100, FORMAT::sfmt_u8, true})),
            "AUDIOIO-SNDFILE: Can't open file \"" + path +
                "\" for writing. The reason is the sample format: it can't hold u8/2ch/44100Hz.");
  EXPECT_EQ(OpenError(*Make<AUDIOFILE_INTERFACE>(path, kRead)),
            "AUDIOIO-AF: Can't open file \"" + path + "\" using libaudiofile.");
  EXPECT_EQ(OpenError(*Make<AUDIOFILE_INTERFACE>(path, kUpdate)),
            "AUDIOIO-AF: Simultaneous intput/ouput not supported.");
  // Checked after all the attempts, so none of them may have changed the file.
  EXPECT_EQ(directory_.read("take.wav"), "precious");
  const std::string aiff = directory_.write("take.aiff", "precious");
  // An .aiff can't take floating-point samples here, although .aifc can.
  EXPECT_THAT(
      OpenError(*Make<AUDIOFILE_INTERFACE>(aiff, kWrite, {2, 44100, FORMAT::sfmt_f32_le, true})),
      HasSubstr("libaudiofile. The reason is the sample format: it can't hold f32_le"));
  EXPECT_EQ(directory_.read("take.aiff"), "precious");
}

/// For an update libsndfile writes a header of its own length, whatever stood there.
TEST_F(LibraryFiles, AnUpdateNeverMovesTheSoundOfOtherPrograms) {
  // All commands that start with "tagged" convert plain.aiff, so that case has to stay first in
  // the list.
  const std::string sox = "sox -D -n -r 22050 -c 2 -b 24 ", sine = " synth 0.1 sine 441 gain -6",
                    tagged = "ffmpeg -v error -i " + directory_.path("plain.aiff") +
                             " -metadata title=Take -write_id3v2 1 -c:a pcm_s24";
  struct {
    const char* name;
    std::string command;  // is followed by the file's name and, for sox, by what it holds
    bool is_updated;
  } const cases[] = {{"plain.aiff", sox, true},
                     {"plain.w64", sox, true},
                     {"comment.aiff", sox + "--comment Take ", true},
                     {"comment.au", sox, false},
                     {"padded.w64", tagged + "le ", false},
                     {"one-block.voc", sox + "-b 16 ", true},
                     {"blocks.voc", tagged + "le -c:a pcm_s16le ", false},
                     {"tag-behind.aiff", tagged + "be ", false},
                     {"long-tag.aiff", sox, false}};
  for (const auto& c : cases) {
    path_ = directory_.path(c.name);
    Output(c.command + path_ + (c.command.starts_with("sox") ? sine : ""));
    std::string bytes = directory_.read(c.name);
    // Puts an ID3 chunk of 60'000 bytes (0xEA60) before the sound, so the sound begins much later
    // than after a header of the library's own.
    if (path_.ends_with("long-tag.aiff")) {  // would overrun the library's memory
      bytes.insert(bytes.find("SSND"),
                   std::string("ID3 \0\0\xEA\x60", 8) + std::string(60'000, 'x'));
      directory_.write(c.name, bytes);
    }
    const auto reader = Make<SNDFILE_INTERFACE>(path_, kRead);
    reader->open();
    SOUND sound = Read(*reader);
    // The comparison below keeps the first 2000 samples. A shorter sound would be filled up with
    // silence there and prove nothing.
    ASSERT_GE(sound[0].size(), 2000U) << c.name;

    const auto file = Make<SNDFILE_INTERFACE>(path_, kUpdate);
    if (!c.is_updated) {
      EXPECT_THAT(OpenError(*file), HasSubstr("Another program has written it")) << c.name;
      // A refused file must be the same to the last byte, since opening for an update could
      // already rewrite its header.
      EXPECT_TRUE(directory_.read(c.name) == bytes) << c.name;
      continue;
    }
    file->open();
    // The file has about 2205 samples, so the new 1000 replace its end and also make it longer.
    file->seek_position_in_samples(2000);
    const SOUND more = Ramp(2, 1000);
    Write(*file, more);
    file->close();
    for (size_t channel = 0; channel < sound.size(); ++channel) {
      sound[channel].resize(2000);
      sound[channel].insert(sound[channel].end(), more[channel].begin(), more[channel].end());
    }
    const auto after = Make<SNDFILE_INTERFACE>(path_, kRead);
    after->open();
    // If the header had grown or shrunk, the first 2000 samples would be shifted or damaged.
    EXPECT_TRUE(IsSame(Read(*after), sound)) << c.name;
  }
}

TEST_F(LibraryFiles, AVocTakeThatWasCutOffCanGoOn) {
  path_ = directory_.path("take.voc");
  const auto file = Make<SNDFILE_INTERFACE>(path_, kWrite, {1, 44100, FORMAT::sfmt_s16_le, true});
  file->open();
  Write(*file, Ramp(1, 2000));
  file->close();
  std::string bytes = directory_.read("take.voc");
  // This is the middle byte of the three that count the first block, which starts after a header
  // of 26 bytes. 4000 bytes of sound need a 15 here; a 1 leaves a count below 512.
  bytes[28] = 1;  // its header counts only some of the sound
  directory_.write("take.voc", bytes);

  file->set_io_mode(kUpdate);
  // Each round may write the header again. Several of them show that the file doesn't lose or
  // shift a little every time.
  for (int n = 0; n < 5; ++n) {
    ASSERT_EQ(OpenError(*file), "") << n;
    file->close();
  }
  const auto reader = Make<SNDFILE_INTERFACE>(path_, kRead);
  reader->open();
  EXPECT_TRUE(IsSame(Read(*reader), Ramp(1, 2000)));
}

TEST_F(LibraryFiles, AFileEndsBeforeItsHeaderCannotCountIt) {
  // The limits are in samples of 4 bytes. A VOC block counts its bytes in 24 bits, and 2^22 * 4 is
  // 2^24; the other two use 32 bits, and 2^30 * 4 is 2^32.
  const std::pair<const char*, int64_t> cases[] = {
      {"a.voc", 1 << 22}, {"a.aiff", 1 << 30}, {"a.snd", 1 << 30}};
  for (const auto& [name, limit] : cases) {
    const auto file = Make<SNDFILE_INTERFACE>(directory_.path(name), kWrite);
    file->open();
    Write(*file, Ramp(2, 1000));
    file->seek_position_in_samples(limit - 300'000);  // leaves a hole
    Write(*file, Ramp(2, 1000));
    EXPECT_FALSE(file->finished());
    // The next 1000 samples would end 500 beyond the limit.
    file->seek_position_in_samples(limit - 500);
    Write(*file, Ramp(2, 1000));
    EXPECT_TRUE(file->finished());
    file->close();
    EXPECT_EQ(file->error(), "Unable to write all of \"" + file->label() +
                                 "\": files of this kind can't be longer.");
    const auto reader = Make<SNDFILE_INTERFACE>(file->label(), kRead);
    reader->open();
    // The last sound that was accepted began at limit - 300'000 and had 1000 samples. The refused
    // write must not have made the file longer, not even by its seek.
    EXPECT_EQ(reader->length_in_samples(), limit - 299'000) << name;
  }
}

TEST_F(LibraryFiles, AFullDiskIsAnError) {
  // Lets a write beyond the size limit fail with an error, where the signal would end the test
  // program.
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
    // 200 rounds would be over 800'000 bytes, four times the limit. The count ends the loop if the
    // failure goes unnoticed.
    for (int i = 0; i < 200 && !object->finished(); ++i) Write(*object, Ramp(2, 1024));
    EXPECT_TRUE(object->finished());
    EXPECT_NE(object->take_error(), "");
    object->close();
    // take_error() has given its message before, and closing must not raise it again; error()
    // still has it afterwards.
    EXPECT_EQ(object->take_error(), "");  // told once
    EXPECT_THAT(object->error(),
                StartsWith("Unable to write all of \"" + object->label() + "\": "));
    EXPECT_THAT(object->error(), HasSubstr("File too large"));
    // 200'000 bytes are 50'000 samples of 4 bytes, less the header. That soxi can count them shows
    // that the header is in order after the failure too.
    EXPECT_NEAR(std::stoi(Output("soxi -s " + object->label())), 50'000, 300);
  }
  setrlimit(RLIMIT_FSIZE, &old);
}

}  // namespace

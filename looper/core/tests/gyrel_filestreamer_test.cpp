/*
 * Plays a looper period by period with a FileStreamer among its processors, then compares the
 * files left in a scratch folder with what the rig heard. A Show sets the looper up, Toggle starts
 * or ends a recording, Run plays, and Read decodes the result into a Sound. Most tests read the
 * files after the Show's scope has closed, as its end finishes the recording. Trouble comes from a
 * replaced write(), a file size limit and a killed process.
 */
#include "looper/core/gyrel_filestreamer.h"

#include <dlfcn.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sys/resource.h>

#include <algorithm>
#include <atomic>
#include <cmath>
#include <csignal>
#include <cstring>
#include <filesystem>
#include <memory>
#include <set>
#include <string>
#include <utility>
#include <vector>

#include "looper/core/gyrel_filenames.h"
#include "looper/core/tests/looper_rig.h"
#include "looper/events/tests/audio_period_watch.h"
#include "support/process.h"
#include "support/scratch_folder.h"
#include "support/wait_for.h"

/// Writing waits while this is set.
static std::atomic<bool> disk_stands = false;

// Takes the place of the C library's write() for dynamically linked callers, so it must keep C
// linkage and stay outside the unnamed namespace. RTLD_NEXT finds the next definition; calling
// write() by name here would recurse.
extern "C" ssize_t write(int descriptor, const void* data, size_t size) {
  static const auto hidden =
      reinterpret_cast<ssize_t (*)(int, const void*, size_t)>(dlsym(RTLD_NEXT, "write"));
  // Returns at once while the flag is false. A blocked thread needs a notify after the store of
  // false.
  disk_stands.wait(true);
  return hidden(descriptor, data, size);
}

namespace {

using testing::ElementsAre;
using testing::IsEmpty;

using Samples = std::vector<sample_t>;

constexpr nframes_t kPeriod = 512;
// At 44100 Hz eight periods give 4096 frames, short of 4410; nine give 4608.
constexpr nframes_t kPiece = 9 * kPeriod;  ///< the first period that makes a tenth of a second full

// The tone follows the running sample count, so it continues across periods. The sides differ and
// the slow term on the left repeats after about 62832 samples, so swapped sides and lost or
// shifted pieces show up in a comparison.
struct Music : Processor {
  using Processor::Processor;

  void process(bool, nframes_t len, AudioBuffers& ab) override {
    for (nframes_t l = 0; l < len; ++l) {
      const double t = static_cast<double>(app_.rp->samplecnt + l);
      ab.out.left[l] += 0.3 * std::sin(t * 0.01) + 0.1 * std::sin(t * 0.0001);
      ab.out.right[l] += 0.3 * std::sin(t * 0.015);
    }
  }
};

struct Sound {
  Samples left, right;

  Sound Cut(size_t begin, size_t len) const {
    const auto cut = [=](const Samples& side) {
      return Samples(side.begin() + begin, side.begin() + begin + len);
    };
    return {cut(left), cut(right)};
  }
  bool operator==(const Sound&) const = default;
};

/// All that a file holds, as long as it isn't damaged.
Sound Read(const std::string& path, codec format) {
  const InputFile file(path);
  const auto decoder = NewFileDecoder(format, file.descriptor(), 44100);
  Sound sound;
  // Without a decoder, count starts at 0 and the Sound stays empty. A block may be short, so count
  // samples are kept, not 4096.
  for (int count = decoder ? 1 : 0; count > 0;) {
    Samples left(4096), right(4096);
    count = decoder->ReadSamples(left.data(), right.data(), 4096);
    EXPECT_GE(count, 0);
    if (count <= 0) break;
    sound.left.insert(sound.left.end(), left.begin(), left.begin() + count);
    sound.right.insert(sound.right.end(), right.begin(), right.begin() + count);
  }
  return sound;
}

/// A looper that makes music, from its start to its end.
class Show {
 public:
  // The rig's chain owns both processors; streamer just points into it. Because of the one period
  // run here, a recording toggled right after construction begins at sample kPeriod of what is
  // heard, not at 0.
  Show(const std::string& folder, codec format) {
    rig.cfg.librarypath = folder;
    rig.cfg.streamoutformat = format;
    streamer =
        rig.app.rp->AddChild(std::make_unique<FileStreamer>(rig.app), ProcessorKind::kOutput);
    rig.app.rp->AddChild(std::make_unique<Music>(rig.app), ProcessorKind::kLoop);
    Run(1);
  }

  // The same event starts and ends recordings, so its effect depends on those before it.
  void Toggle() {
    rig.app.emg->BroadcastEventNow(NewEvent<ToggleDiskOutputEvent>(true), nullptr);
    rig.app.emg->Drain();
  }
  void Run(int periods) {
    for (int i = 0; i < periods; ++i) {
      // The result is dropped: this call clears what gathered between periods, so the next one
      // reports on rig.Run() alone.
      AudioPeriodFaults();
      rig.Run();
      EXPECT_EQ(AudioPeriodFaults(), 0);
    }
  }
  Sound GetHeard() const { return {rig.left, rig.right}; }

  LooperRig rig{kPeriod, {true, false}};
  FileStreamer* streamer;
};

class StreamTest : public testing::Test {
 protected:
  std::set<std::string> Files() const {
    std::set<std::string> names;
    for (const auto& entry : std::filesystem::directory_iterator(folder_.path()))
      names.insert(entry.path().filename());
    return names;
  }
  // Names are gathered before the first removal, so no directory iterator is open while entries
  // vanish.
  void RemoveFiles() const {
    for (const std::string& file : Files()) std::filesystem::remove(folder_.path(file));
  }

  house::ScratchFolder folder_;
};

TEST_F(StreamTest, RecordsWhatIsHeard) {
  struct Case {
    codec format;
    float level, tolerance;
  };
  for (const Case& c : {Case{codec::WAV, 1, 0}, Case{codec::AU, 1, 0}, Case{codec::FLAC, 1, 1e-6f},
                        Case{codec::VORBIS, 0.9f, 0.02f}}) {
    const std::string name = std::string("live1.") + kCodecNames[static_cast<size_t>(c.format)];
    SCOPED_TRACE(name);
    Sound heard;
    {
      Show show(folder_.path(), c.format);
      show.Toggle();
      // Fifty whole pieces and eight periods, which don't fill another. The expected length shows
      // that this rest is left out.
      show.Run(9 * 50 + 8);
      show.Toggle();
      show.Run(9);
      heard = show.GetHeard().Cut(kPeriod, 50 * kPiece);
    }
    EXPECT_THAT(Files(), ElementsAre(name, "live1.wav.usx"));
    const Sound sound = Read(folder_.path(name), c.format);
    ASSERT_EQ(sound.left.size(), heard.left.size());
    float difference = 0;
    for (size_t i = 0; i < sound.left.size(); ++i) {
      difference = std::max({difference, std::abs(sound.left[i] - c.level * heard.left[i]),
                             std::abs(sound.right[i] - c.level * heard.right[i])});
    }
    EXPECT_LE(difference, c.tolerance);
    RemoveFiles();
  }
}

TEST_F(StreamTest, MarksThePulses) {
  Show show(folder_.path(), codec::WAV);
  show.rig.app.rp->AddChild(std::make_unique<Pulse>(show.rig.app, 20000), ProcessorKind::kPulse);
  show.Run(10);
  show.Toggle();
  show.Run(99);
  show.Toggle();
  show.Run(1);
  const std::string head =
      "[Mixer]\n0=1.000000\n1=1.000000\nSource Is Mute=0\nSource Is Solo=0\n\n"
      "[Markers for track 0]\n";
  EXPECT_EQ(head.size(), 87);
  // The pulse starts ten periods, 5120 frames, before the recording: 20000 - 5120 = 14880 and
  // 40000 - 5120 = 34880. The next would be 54880, past the 50688 frames played.
  const std::string marks = "14880=4 0 0.000000 lb1\n34880=4 0 0.000000 lb2\n";
  EXPECT_TRUE(house::WaitFor([&] { return folder_.read("live1.wav.usx") == head + marks; }))
      << folder_.read("live1.wav.usx");
}

TEST_F(StreamTest, NoCommandIsLost) {
  // Either file of a pair takes its number, so live4.wav.usx alone bars 4 and the four recordings
  // get 2, 5, 6 and 7.
  for (const char* const name : {"live1.wav", "live3.wav", "live4.wav.usx"})
    folder_.write(name, "");
  {
    Show show(folder_.path(), codec::WAV);
    for (int i = 0; i < 7; ++i) show.Toggle();  // the last one starts a recording
    show.Run(20);
  }
  EXPECT_THAT(Files(), ElementsAre("live1.wav", "live2.wav", "live2.wav.usx", "live3.wav",
                                   "live4.wav.usx", "live5.wav", "live5.wav.usx", "live6.wav",
                                   "live6.wav.usx", "live7.wav", "live7.wav.usx"));
  EXPECT_EQ(folder_.read("live2.wav.usx").size(), 87);
  EXPECT_THAT(Read(folder_.path("live2.wav"), codec::WAV).left, IsEmpty());
  EXPECT_EQ(Read(folder_.path("live7.wav"), codec::WAV).left.size(), 2 * kPiece);
}

TEST_F(StreamTest, DiskMayStandStill) {
  constexpr int kRoom = 200, kTooMuch = 20;  // pieces
  Sound heard;
  {
    Show show(folder_.path(), codec::WAV);
    disk_stands = true;
    show.Toggle();
    show.Run(9 * (kRoom + kTooMuch));
    disk_stands = false;
    disk_stands.notify_all();
    // The held pieces must be written before the music goes on, or more could be lost than the
    // expected 20.
    ASSERT_TRUE(
        house::WaitFor([&] { return show.streamer->GetStatus().frames == kRoom * kPiece; }));
    show.Run(9 * 50);
    heard = show.GetHeard().Cut(kPeriod, (kRoom + kTooMuch + 50) * kPiece);
  }
  // Lost pieces become silence of equal length, here frames 921600 to 1013760, so later music
  // keeps its place.
  for (Samples* const side : {&heard.left, &heard.right})
    std::fill_n(side->begin() + kRoom * kPiece, kTooMuch * kPiece, 0.0f);
  EXPECT_TRUE(Read(folder_.path("live1.wav"), codec::WAV) == heard);
}

TEST_F(StreamTest, FullDiskKeepsWhatItHas) {
  // By default this signal ends the process; when ignored, write() fails with EFBIG instead, the
  // trouble expected below.
  std::signal(SIGXFSZ, SIG_IGN);
  rlimit unlimited;
  getrlimit(RLIMIT_FSIZE, &unlimited);
  for (const auto& [format, limit] : {std::pair<codec, rlim_t>{codec::WAV, 2'000'000},
                                      {codec::FLAC, 250'000},
                                      {codec::VORBIS, 25'000}}) {
    const std::string name = std::string("live1.") + kCodecNames[static_cast<size_t>(format)];
    SCOPED_TRACE(name);
    {
      Show show(folder_.path(), format);
      // Keeping the hard limit lets an unprivileged process raise the soft one again.
      const rlimit full = {limit, unlimited.rlim_max};
      setrlimit(RLIMIT_FSIZE, &full);
      show.Toggle();
      show.Run(9 * 100);
      EXPECT_TRUE(house::WaitFor([&] {  // it has begun and ended
        std::error_code missing;
        const auto size = std::filesystem::file_size(folder_.path(name), missing);
        // The name is empty before a recording as well as after it; the file's size tells the two
        // apart.
        return !missing && size > 0 && show.streamer->GetStatus().name.empty();
      }));
      EXPECT_EQ(show.streamer->GetStatus().trouble, "The show isn't recorded: File too large");
      setrlimit(RLIMIT_FSIZE, &unlimited);
      // The next command starts another recording.
      show.Run(1);
      show.Toggle();
      show.Run(9);
      EXPECT_TRUE(house::WaitFor([&] { return show.streamer->GetStatus().trouble.empty(); }));
    }
    EXPECT_EQ(Files().size(), 4);
    EXPECT_GT(Read(folder_.path(name), format).left.size(), 50 * kPiece);
    RemoveFiles();
  }
}

TEST_F(StreamTest, KilledProgramLeavesItsRecording) {
  for (const codec format : {codec::WAV, codec::FLAC, codec::VORBIS}) {
    const std::string name = std::string("live1.") + kCodecNames[static_cast<size_t>(format)];
    SCOPED_TRACE(name);
    house::Gate written;
    house::Process program([&] {
      Show show(folder_.path(), format);
      show.Toggle();
      show.Run(9 * 50);
      house::WaitFor([&] { return show.streamer->GetStatus().frames == 50 * kPiece; });
      written.Open();
      // Keeps the Show alive until the kill, so that no destructor finishes the file.
      pause();
    });
    written.Wait();
    program.End(SIGKILL);
    EXPECT_GT(Read(folder_.path(name), format).left.size(), 48 * kPiece);
    if (format == codec::WAV) {
      // Others believe the header, which counts all behind its first 8 bytes.
      const std::string content = folder_.read(name);
      uint32_t size;
      // Copies the bytes in host order; the header's are little-endian, so the machine must be
      // too.
      std::memcpy(&size, content.data() + 4, 4);
      EXPECT_EQ(size + 8, content.size());
    }
    RemoveFiles();
  }
}

}  // namespace

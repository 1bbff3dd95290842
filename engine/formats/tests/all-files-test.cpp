// Every kind of file as a user has it: through a command line, the engine and the installed
// settings.
#include <filesystem>

#include "base/command-line-args.h"
#include "formats/audioio-wave.h"
#include "formats/tests/sound-files.h"
#include "setup/vmr-engine.h"
#include "setup/vmr-session.h"
#include "support/scratch_folder.h"

namespace {

class AllFiles : public testing::Test {
 protected:
  AllFiles() {
    setenv("HOME", directory_.path().c_str(), 1);  // no settings of the user's own
    setenv("LD_LIBRARY_PATH", (house::BuildFolder() + "/lib").c_str(), 1);
#ifdef __SANITIZE_ADDRESS__  // then our libraries need it in outside programs too
    setenv("LD_PRELOAD", "libasan.so.8", 1);
    setenv("ASAN_OPTIONS", "detect_leaks=0", 1);
#endif
    const auto tone = Make<WAVEFILE>(directory_.path("tone.wav"), AUDIO_IO::io_write);
    tone->open();
    Write(*tone, Sine(2, 44100, 441));
    tone->close();
  }

  /// Runs a chain setup until its inputs end. Answers the engine's last status.
  static int Run(const std::vector<std::string>& options) {
    std::vector<std::string> words = {"engine"};
    words.insert(words.end(), options.begin(), options.end());
    VMR_SESSION session{COMMAND_LINE_ARGS(words)};
    session.connect_chainsetup();
    int status = VMR_ENGINE::engine_status_notready;
    {
      VMR_ENGINE engine(session.connected_chainsetup());
      engine.post_command(VMR_ENGINE::engine_cmd_start, 0);
      engine.exec(true);
      status = engine.status();
    }
    session.disconnect_chainsetup();
    return status;
  }

  void ExpectTone(const std::string& path, const std::string& file) {
    const auto wave = Make<WAVEFILE>(path, AUDIO_IO::io_read);
    wave->open();
    const SOUND sound = Read(*wave);
    EXPECT_NEAR(LoudLength(sound[0]), 44100, 1200) << file;
    EXPECT_NEAR(Frequency(sound[0], 44100), 441, 1) << file;
  }

  house::ScratchFolder directory_;
};

TEST_F(AllFiles, EachKindIsWrittenAndRead) {
  const std::string folder = directory_.path();
  for (const char* kind :
       {"a.wav",           "a.raw",  "a.cdr",  "a.mp3",          "a.mp2",
        "a.ogg",           "a.flac", "a.aac",  "a.mp4",          "a.m4a",
        "a.aif",           "a.aiff", "a.au",   "a.snd",          "a.w64",
        "a.voc",           "a.paf",  "a.nist", "sndfile,/b.wav", "audiofile,/b.aif",
        "audiofile,/b.au", "a.vwf"}) {
    // Files are in the test's folder, also when a keyword stands before them.
    std::string object = kind;
    const size_t comma = object.find(",/");
    object.insert(comma == object.npos ? 0 : comma + 1, folder + (comma == object.npos ? "/" : ""));
    for (const char* buffering : {"-z:nodb", "-z:db"}) {
      Run({"-i:" + folder + "/tone.wav", buffering, "-o:" + object});
      std::filesystem::remove(folder + "/back.wav");
      Run({"-i:" + object, buffering, "-o:" + folder + "/back.wav"});
      ExpectTone(folder + "/back.wav", object + " " + buffering);
    }
  }
}

}  // namespace

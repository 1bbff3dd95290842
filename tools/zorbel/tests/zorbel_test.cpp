#include "tools/zorbel/zorbel.h"

#include <fcntl.h>
#include <gmock/gmock.h>
#include <netinet/in.h>
#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>
#include <cstring>
#include <limits>
#include <numeric>
#include <vector>

#include "support/command.h"
#include "support/scratch_folder.h"
#include "tools/zorbel/duplexdev.h"
#include "tools/zorbel/tests/engine.h"

using testing::ElementsAre;
using testing::HasSubstr;
using testing::StartsWith;

namespace {

constexpr int HEADER = 44;

std::string Bytes(const std::vector<int16_t>& samples) {
  return {reinterpret_cast<const char*>(samples.data()), 2 * samples.size()};
}

/// Samples of a WAV file from the first one that isn't silent on.
std::vector<int16_t> Sound(const std::string& file) {
  std::vector<int16_t> samples((file.size() - HEADER) / 2);
  std::memcpy(samples.data(), file.data() + HEADER, 2 * samples.size());
  samples.erase(samples.begin(), std::find_if(samples.begin(), samples.end(),
                                              [](int16_t sample) { return sample != 0; }));
  return samples;
}

/// The stand-in for the sound card, which plays into and records from files of this test.
class SoundCard : public testing::Test {
 protected:
  SoundCard() {
    setenv("SOUNDCARD_PATIENT", "yes", 1);
    setenv("SOUNDCARD_PLAYBACK", scratch_.path("played.wav").c_str(), 1);
    setenv("SOUNDCARD_CAPTURE", scratch_.path("heard.wav").c_str(), 1);
    std::iota(heard_.begin(), heard_.end(), 1);
    duplexDev dev = {};
    dev.writeSampleRate = 8000;
    const int size = static_cast<int>(2 * heard_.size());
    const int fd = openMaster(&dev, MASTER_WAV, scratch_.path("heard.wav").c_str(), 0);
    EXPECT_EQ(writeMaster(&dev, MASTER_WAV, fd, heard_.data(), size), size);
    EXPECT_EQ(closeMaster(&dev, fd, MASTER_WAV, size), 0);
  }
  ~SoundCard() override { unsetenv("SOUNDCARD_EVENTS"); }

  std::vector<int16_t> Played() const { return Sound(scratch_.read("played.wav")); }

  house::ScratchFolder scratch_;
  std::vector<int16_t> heard_ = std::vector<int16_t>(2 * 6000);
};

}  // namespace

/// In place of ALSA's own: the device is gone.
int snd_pcm_status(snd_pcm_t*, snd_pcm_status_t*) { return -ENODEV; }

TEST(Status, OfALostDevice) { EXPECT_EXIT(showstat(nullptr, 5), testing::ExitedWithCode(1), ""); }

TEST_F(SoundCard, EnginePlaysWhatItHears) {
  const std::pair<const char*, int> devices[] = {{"hw:0", 32}, {"/dev/dsp", ZORBEL_OSS}};
  for (const auto& [device, flags] : devices) {
    EXPECT_EQ(play_what_is_heard(device, 300, flags, 24, 20), 0);
    std::vector<int16_t> played = Played();
    played.resize(heard_.size());
    EXPECT_TRUE(played == heard_) << device;
  }
}

TEST_F(SoundCard, GoesOnAfterOverrunAndUnderrun) {
  setenv("SOUNDCARD_EVENTS", "overrun@2000", 1);
  EXPECT_GE(play_what_is_heard("hw:0", 100, 16, 12, 60), 2);  // one in each direction
  // Far more than the buffer holds was heard after it.
  EXPECT_GT(std::ranges::max(Played()), 2 * 4500);
}

TEST_F(SoundCard, WhatIsCutAndCopied) {
  ASSERT_EQ(zorbelAudioOpen("/dev/dsp", 8000, 300, ZORBEL_OSS), 1024);
  dupfd = open(scratch_.path("copy").c_str(), O_WRONLY | O_CREAT, 0600);
  std::vector<float> samples(600);
  testing::internal::CaptureStdout();
  EXPECT_EQ(zorbelAudioWrite(samples.data(), 300), 0);  // silent
  EXPECT_EQ(testing::internal::GetCapturedStdout(), "");
  const float nan = std::numeric_limits<float>::quiet_NaN();
  const std::vector<float> loud = {40000, -40000, 1.9f, -1.9f, 32767, nan};
  testing::internal::CaptureStdout();
  EXPECT_EQ(zorbelAudioWrite(loud.data(), 3), 0);
  EXPECT_EQ(testing::internal::GetCapturedStdout(), "Clipping output\n");
  EXPECT_EQ(zorbelAudioWrite(samples.data(), 301), -EINVAL);
  EXPECT_EQ(zorbelAudioRead(samples.data(), 301), -6);
  close(dupfd);
  dupfd = -1;
  EXPECT_EQ(zorbelAudioClose(), 0);
  EXPECT_EQ(zorbelAudioWrite(samples.data(), 1), -EINVAL);
  EXPECT_EQ(zorbelAudioStart(), -1);

  std::vector<int16_t> period = {32767, -32767, 1, -1, 32767, 0};
  period.resize(600);
  EXPECT_TRUE(scratch_.read("copy") == Bytes(period));
}

TEST_F(SoundCard, OpensAsAsked) {
  const struct {
    int open_flags, flags, cflags;
    bool reads, writes;
  } cases[] = {
      {DEV_OPEN_DUPLEX, DEV_DUPLEX, DEV_FRAGMENTS, true, true},
      {DEV_OPEN_DUPLEX, DEV_DUPLEX, 0, true, true},
      {DEV_OPEN_CAPTURE, DEV_CAPTURES, DEV_FRAGMENTS, true, false},
      {DEV_OPEN_PLAYBACK, DEV_PLAYS, DEV_FRAGMENTS | DEV_CLASSIC, false, true},
      {0x1234, DEV_DUPLEX, DEV_FRAGMENTS, true, true},
  };
  for (const bool alsa : {false, true}) {
    for (const auto& test : cases) {
      duplexDev dev = {};
      std::strcpy(dev.devName, alsa ? "hw:0" : "/dev/dsp");
      dev.siflags = alsa ? DEV_ALSA : 0;
      dev.cflags = test.cflags;
      dev.flags = test.flags;
      dev.samplecount = 256;
      dev.readSampleRate = dev.writeSampleRate = 8000;
      dev.OSegmentSize = dev.fragSize = 4096;
      dev.preLoad = 4;
      testing::internal::CaptureStdout();
      EXPECT_GE(audioOpen(&dev, 0, test.open_flags), 0);
      const std::string printed = testing::internal::GetCapturedStdout();
      EXPECT_EQ(printed.find("\tWHAT WERE THOSE FLAGS: 1234\n") != printed.npos,
                !alsa && test.open_flags == 0x1234);
      std::vector<int16_t> samples(2 * 256, 1);
      EXPECT_EQ(audioWrite(&dev, samples.data(), 256) > 0, test.writes);
      EXPECT_EQ(setAudioStart2(&dev, 0), 0);
      EXPECT_EQ(audioRead(&dev, samples.data(), 256) == 256, test.reads);
      EXPECT_EQ(samples == std::vector<int16_t>(heard_.begin(), heard_.begin() + 512), test.reads);
      EXPECT_EQ(audioClose(&dev), 0);
      EXPECT_EQ(dev.fd, -1);
      EXPECT_EQ(dev.fd2, -1);
      zorbelfree(dev.fragBuf);
    }
  }
  testing::internal::CaptureStdout();
  duplexDev none = {};
  EXPECT_EQ(audioOpen(&none, 0, DEV_OPEN_DUPLEX), -10);
  EXPECT_EQ(testing::internal::GetCapturedStdout(),
            "Failed to open audio device \"\", flags 1024\n");
  none.siflags = DEV_ALSA;
  EXPECT_EQ(audioOpen(&none, 0, DEV_OPEN_DUPLEX), -1);
  none.devID = 32;
  EXPECT_EQ(audioOpen(&none, 0, DEV_OPEN_DUPLEX), -1);
  EXPECT_LT(audioWrite(&none, "", 0), 0);
}

TEST(Master, FilesForOtherPrograms) {
  const house::ScratchFolder scratch;
  duplexDev dev = {};
  dev.writeSampleRate = 44100;
  const auto write = [&](const std::string& name, int type, int size) {
    std::vector<char> sound(size, 0);
    sound[0] = 1;
    const int fd = openMaster(&dev, type, scratch.path(name).c_str(), 0);
    EXPECT_EQ(writeMaster(&dev, type, fd, sound.data(), size), size);
    EXPECT_EQ(closeMaster(&dev, fd, type, size), 0);
    return scratch.read(name);
  };
  for (const int type : {0x200, 0x400}) {
    const std::string wav = write("a.wav", type, 176400);
    uint32_t numbers[HEADER / 4];
    std::memcpy(numbers, wav.data(), HEADER);
    EXPECT_EQ(wav.size(), 176400 + HEADER);
    EXPECT_THAT(numbers, ElementsAre(testing::_, 176436, testing::_, testing::_, 16, 2 << 16 | 1,
                                     44100, 176400, 16 << 16 | 4, testing::_, 176400));
  }
  EXPECT_THAT(house::Run("sox --i " + scratch.path("a.wav")).output,
              HasSubstr("00:00:01.00 = 44100 samples"));
  EXPECT_EQ(write("a.cdr", 0x100, 1000), std::string("\0\1", 2) + std::string(2350, '\0'));
  EXPECT_EQ(write("b.cdr", 0x100, 2352).size(), 2352);
  EXPECT_EQ(write("a.raw", 0, 5), std::string("\1\0\0\0\0", 5));

  char byte = 0;
  EXPECT_EQ(openMaster(&dev, MASTER_WAV, "/dev/full", 0), -1);
  const int fd = openMaster(&dev, MASTER_CDR, "/dev/full", 0);
  EXPECT_EQ(writeMaster(&dev, MASTER_CDR, fd, &byte, 1), -1);
  EXPECT_EQ(closeMaster(&dev, fd, MASTER_CDR, 1), -1);
}

TEST(NetTap, SendsOneDirection) {
  const int ear = socket(AF_INET, SOCK_DGRAM, 0);
  sockaddr_in address = {};
  address.sin_family = AF_INET;
  address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
  socklen_t size = sizeof address;
  ASSERT_EQ(bind(ear, reinterpret_cast<sockaddr*>(&address), size), 0);
  getsockname(ear, reinterpret_cast<sockaddr*>(&address), &size);

  std::vector<char> sound(2000, 7);
  EXPECT_EQ(sendAudioBuffer(sound.data(), 100, 0), 0);
  EXPECT_EQ(initAudioNetTap("a..b", 0, 2), -1);
  EXPECT_EQ(sendAudioBuffer(sound.data(), 100, 2), 0);
  EXPECT_GE(initAudioNetTap("127.0.0.1", ntohs(address.sin_port), 2), 0);
  EXPECT_EQ(sendAudioBuffer(sound.data(), 100, 1), 0);
  EXPECT_EQ(sendAudioBuffer(sound.data(), 2000, 2), 1024);
  EXPECT_EQ(recv(ear, sound.data(), sound.size(), 0), 1024);
  // From now on it hears only itself. Were it closed, another program could get its port.
  ASSERT_EQ(connect(ear, reinterpret_cast<sockaddr*>(&address), size), 0);
  sendAudioBuffer(sound.data(), 100, 2);  // nobody is there: the next one says so
  EXPECT_EQ(sendAudioBuffer(sound.data(), 100, 2), -1);
  EXPECT_EQ(socket_descriptor, -1);
  close(ear);
}

TEST(Buffers, OnlyAsManySamplesAsAsked) {
  std::vector<float> one(21, 1), two(21, 2);
  bufmerge(one.data(), 3, two.data(), 10, 20);
  bufadd(two.data(), 1, 19);
  bufset(two.data(), 5, 18);
  std::vector<float> expected(21, 5);
  expected[18] = 24;
  expected[19] = 23;
  expected[20] = 2;
  EXPECT_EQ(two, expected);
}

TEST(Records, ArePrinted) {
  ZorbelOPSpec spec = {};
  spec.opname = "sine";
  spec.pcount = 1;
  spec.param[0] = {"freq", "in Hz", 1, 20, 20000, 3};
  spec.iocount = 1;
  spec.io[0] = {"out", "sound", 48000, 256, 0x1f, nullptr};
  ZorbelOP* op;
  EXPECT_EQ(zorbelOPinit(&op, 7), op);
  op->specs = &spec;
  testing::internal::CaptureStdout();
  zorbelOPprint(op);
  const std::string printed = testing::internal::GetCapturedStdout();
  EXPECT_THAT(printed, StartsWith("\tindex\t7\n\tflags\t0\n\tnext\t0\n\tlast\t0\n\tspec\t"));
  EXPECT_THAT(printed, HasSubstr("\n\tsize\t0\n\tinit\t0\n\tdest\t0\n\treset\t0\n\tparam\t0\n"
                                 "\toperate\t0\n\tname\tsine\n\tdesc\t\n\tpcount\t1\n"));
  EXPECT_THAT(printed, HasSubstr("\n\tlclsize\t0\n\t\tname\tout\n\t\tdesc\tsound\n\t\trate\t48000\n"
                                 "\t\tcount\t256\n\t\tflags\t1f\n\t\tbuf\t0\n\t\tname\tfreq\n"
                                 "\t\tdesc\tin Hz\n\t\ttype\t1\n\t\tlow\t20\n\t\thigh\t20000\n"
                                 "\t\tflags\t3\n"));
  zorbelOPfree(op);

  ZorbelIO* io;
  ASSERT_EQ(zorbelIOinit(&io, 3, "left", 48000, 5), io);
  bufset(io->bufmem, 1, io->samplecnt);
  zorbelfree(io->bufmem);
  zorbelfree(io);
}

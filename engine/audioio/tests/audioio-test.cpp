/*
 * Checks the state that audio objects share and the devices that need no hardware: sample layouts,
 * positions, silence, mixing in a loop, a clocked null device and a proxy. Sound files are
 * MEMORY_FILE objects whose samples lie in Disk() under the object's label, so a test can fill or
 * inspect them directly. Ramp() supplies samples that count up from 1, so silence can't be
 * mistaken for them.
 */
#include <gmock/gmock.h>

#include "audioio/audioio-loop.h"
#include "audioio/audioio-null.h"
#include "audioio/audioio-proxy.h"
#include "audioio/audioio-rtnull.h"
#include "audioio/tests/memory-file.h"
#include "base/vmr-error.h"

namespace {

using testing::Each;
using testing::ElementsAre;
using testing::FloatEq;

TEST(AudioIo, TellsItsStatus) {
  // 441000 samples at 44100 Hz last 10.000 s, and position 44100 is 1.000 s; before open() the
  // status still shows a length of 0.
  Disk()["take"] = Ramp(441000);
  MEMORY_FILE file("take");
  file.set_sample_format(VMR_AUDIO_FORMAT::sfmt_s16);
  file.set_buffersize(1024);
  EXPECT_EQ(file.status(),
            "position (0.000/0.000) seconds.\n -> closed, s16_le/1ch/44100Hz, buffer 1024.");
  file.set_position_in_samples(44100);
  file.open();
  EXPECT_EQ(file.status(),
            "position (1.000/10.000) seconds.\n -> open, , s16_le/1ch/44100Hz, buffer 1024.");
  EXPECT_EQ(file.format_info(), "(audio-io) Format: s16_le, channels 1, srate 44100, interleaved.");
  file.close();
  file.header_rate = 48000;
  EXPECT_THAT(file.status(),
              testing::EndsWith("closed, audio format not available until object is opened."));
}

// Format and position each take a rate, and setting either must reach both. The position keeps its
// time: second 1 is sample 44100, then 48000, then 96000.
TEST(AudioIo, RateChangesBothItsRates) {
  MEMORY_FILE file;
  file.set_position_in_samples(44100);
  static_cast<VMR_AUDIO_FORMAT&>(file).set_samples_per_second(48000);
  EXPECT_EQ(file.position_in_samples(), 48000);
  static_cast<VMR_AUDIO_POSITION&>(file).set_samples_per_second(96000);
  EXPECT_EQ(file.VMR_AUDIO_FORMAT::samples_per_second(), 96000);
  EXPECT_EQ(file.position_in_samples(), 96000);
}

TEST(AudioIo, CloneTakesTheParameters) {
  MEMORY_FILE file("take");
  file.set_parameter(2, "x");
  // A clone has the parameters, a new instance only the type.
  const std::unique_ptr<AUDIO_IO> copy(file.clone()), fresh(file.new_instance());
  EXPECT_EQ(copy->parameter_names(), "label,option");
  EXPECT_EQ(copy->label(), "take");
  EXPECT_EQ(copy->get_parameter(2), "x");
  EXPECT_EQ(copy->get_parameter(3), "");
  EXPECT_EQ(fresh->get_parameter(2), "");
}

TEST(AudioIoBuffered, ConvertsInEachLayout) {
  for (const bool interleaved : {true, false}) {
    // Emptied, or the second layout would find the first one's samples.
    Disk()["stereo"].clear();
    MEMORY_FILE file("stereo", AUDIO_IO::io_write, 2);
    file.set_interleaved_channels(interleaved);
    file.open();
    SAMPLE_BUFFER buffer(3, 2);
    for (int i = 0; i < 3; ++i) {
      buffer.buffer[0][i] = 0.1F * static_cast<float>(i);
      buffer.buffer[1][i] = -0.5F;
    }
    file.write_buffer(&buffer);
    EXPECT_EQ(file.length_in_samples(), 3);
    // The second channel's first sample is at 1 when frames are interleaved, and after the 3
    // samples of the first channel otherwise.
    EXPECT_EQ(Disk()["stereo"][interleaved ? 1 : 3], -0.5F);
    file.close();

    file.set_io_mode(AUDIO_IO::io_read);
    file.set_position_in_samples(0);
    // More than the file holds, so the read must come back with 3 samples instead of 1024.
    file.set_buffersize(1024);
    file.open();
    SAMPLE_BUFFER read;
    file.read_buffer(&read);
    EXPECT_EQ(read.length_in_samples(), 3);
    EXPECT_EQ(Samples(read, 0), Samples(buffer, 0));
    EXPECT_EQ(Samples(read, 1), Samples(buffer, 1));
    EXPECT_EQ(file.position_in_samples(), 3);
  }
}

TEST(NullObject, IsSilentWithoutEnd) {
  NULLFILE null;
  null.assign_audio_format({2, 44100, VMR_AUDIO_FORMAT::sfmt_s16, true});
  null.set_buffersize(8);
  null.open();
  const std::unique_ptr<AUDIO_IO> copy(null.clone());
  // Starts with sound in it, so the zeros below must come from read_buffer().
  SAMPLE_BUFFER buffer = Buffer(Ramp(8));
  for (AUDIO_IO* object : {static_cast<AUDIO_IO*>(&null), copy.get()}) {
    object->read_buffer(&buffer);
    EXPECT_EQ(buffer.number_of_channels(), 2);
    EXPECT_THAT(Samples(buffer), Each(0));
    EXPECT_EQ(object->position_in_samples(), 8);
    EXPECT_FALSE(object->finished());
    object->close();
  }
}

TEST(LoopDevice, AveragesItsWritersUntilOneEnds) {
  LOOP_DEVICE loop(3);
  EXPECT_EQ(loop.label(), "loop,3");
  loop.assign_audio_format({1, 44100, VMR_AUDIO_FORMAT::sfmt_f32, true});
  loop.register_output();
  loop.register_output();
  loop.register_input();
  loop.open();
  SAMPLE_BUFFER read = Buffer({1, 1});
  loop.read_buffer(&read);
  EXPECT_THAT(Samples(read), Each(0));

  SAMPLE_BUFFER a = Buffer({0.5F, 1}), b = Buffer({0.3F, 0}), end(0, 1);
  for (int cycle = 0; cycle < 2; ++cycle) {
    loop.write_buffer(&a);
    loop.write_buffer(&b);
    loop.read_buffer(&read);
    // (0.5 + 0.3) / 2 = 0.4 and (1 + 0) / 2 = 0.5; the second cycle shows that no sum is carried
    // over.
    EXPECT_THAT(Samples(read), ElementsAre(FloatEq(0.4F), FloatEq(0.5F)));
    EXPECT_FALSE(loop.finished());
  }
  EXPECT_EQ(loop.position_in_samples(), 4);
  loop.forget_sound();
  loop.read_buffer(&read);
  EXPECT_THAT(Samples(read), Each(0));
  loop.write_buffer(&a);
  // An empty buffer tells that this writer has ended. That finishes the loop, and what the other
  // writer gave is dropped.
  loop.write_buffer(&end);
  loop.read_buffer(&read);
  EXPECT_THAT(Samples(read), Each(0));
  EXPECT_TRUE(loop.finished());
}

TEST(RealtimeNull, KeepsTheClocksPace) {
  for (const int mode : {AUDIO_IO::io_read, AUDIO_IO::io_write}) {
    REALTIME_NULL device;
    device.set_io_mode(mode);
    device.toggle_max_buffers(false);
    device.assign_audio_format({1, 48000, VMR_AUDIO_FORMAT::sfmt_u8, true});
    device.set_buffersize(480);
    device.open();
    // Output wants three periods of 480, or 1440 samples, which the loop below writes before
    // start(); input has nothing to fill.
    EXPECT_EQ(device.prefill_space(), mode == AUDIO_IO::io_read ? 0 : 3 * 480);
    device.prepare();
    SAMPLE_BUFFER buffer(480, 1);
    for (int filled = 0; filled < device.prefill_space(); filled += 480)
      device.write_buffer(&buffer);
    device.start();
    for (int i = 0; i < 10; ++i) {
      if (mode == AUDIO_IO::io_read)
        device.read_buffer(&buffer);
      else
        device.write_buffer(&buffer);
      // Below 0 it would have taken more than the clock has given.
      EXPECT_GE(device.delay(), 0);
    }
    // One step of 8-bit sound is 1/128, about 0.008, so the tolerance lets silence be off by one
    // step.
    EXPECT_THAT(Samples(buffer), Each(testing::FloatNear(0, 0.01F)));
    device.stop();
    EXPECT_EQ(device.delay(), 0);
  }
}

TEST(Proxy, KeepsItsChildLikeItself) {
  AUDIO_IO_PROXY proxy;
  EXPECT_EQ(proxy.name(), "Proxy => Null audio object");
  MEMORY_FILE file("take");
  proxy.borrow_child(&file);
  // Set through the base class, as code that knows nothing of the proxy would do it; the child
  // must follow.
  VMR_AUDIO_FORMAT& format = proxy;
  format.set_channels(3);
  format.set_sample_format(VMR_AUDIO_FORMAT::sfmt_s24_be);
  format.set_samples_per_second(8000);
  format.set_interleaved_channels(false);
  proxy.set_buffersize(77);
  EXPECT_EQ(file.format_info(), proxy.format_info());
  EXPECT_EQ(file.format_info(),
            "(audio-io) Format: s24_be, channels 3, srate 8000, noninterleaved.");
  EXPECT_EQ(file.buffersize(), 77);
  EXPECT_THROW(proxy.set_sample_format(99), VMR_ERROR);
  proxy.set_child(std::make_unique<MEMORY_FILE>("own"));
  EXPECT_EQ(proxy.get_parameter(1), "own");
  // The borrowed file belongs to the test and must outlive its replacement.
  EXPECT_EQ(file.label(), "take");
}

}  // namespace

// The engine inside the callback of a real audio server.
#include <jack/jack.h>

#include <algorithm>
#include <chrono>
#include <thread>

#include "audioio/tests/memory-file.h"
#include "setup/tests/setup-fixture.h"
#include "setup/vmr-engine.h"
#include "support/audio_server.h"

namespace {

// Two chains around a JACK server: "play" sends the file "sound" to it, "record" writes what comes
// from it to the file "recording". A second client, the patcher, joins the two ends from outside
// and watches the transport.
class AudioServerTest : public SETUP_TEST {
 protected:
  /// The server waits so many milliseconds for a client: long enough that none misses a period on a
  /// busy machine.
  explicit AudioServerTest(int timeout = 10'000)
      : server(1024, timeout), patcher(jack_client_open("patcher", JackNoStartServer, nullptr)) {
    csetup.set_raised_priority(false);
    // One channel, to match the single pair of ports that patch() connects.
    csetup.set_default_audio_format({1, 48000, VMR_AUDIO_FORMAT::sfmt_f32_le, true});
    csetup.add_new_chains({"play", "record"});
    csetup.select_chains({"play"});
    csetup.add_input(std::make_unique<MEMORY_FILE>("sound"));
    csetup.interpret_object_option("-o:jack");
    csetup.select_chains({"record"});
    csetup.interpret_object_option("-i:jack");
    auto file = std::make_unique<MEMORY_FILE>("recording");
    // Kept before the move; the chain setup owns the file, so this is good as long as `csetup` is.
    output = file.get();
    csetup.add_output(std::move(file), true);
  }
  ~AudioServerTest() override { jack_client_close(patcher); }

  /// Connects the engine's output with its input as soon as they are there.
  void patch() const {
    // The ports appear only once the engine runs, so it has to run in another thread meanwhile.
    // JACK also reports an existing connection as an error, so a second call on the same
    // connection would never return.
    while (jack_connect(patcher, "volmira:out_1", "volmira:in_1") != 0)
      std::this_thread::sleep_for(std::chrono::milliseconds(1));
  }

  jack_nframes_t transport_frame() const {
    jack_position_t position;
    jack_transport_query(patcher, &position);
    return position.frame;
  }

  // Must stay before `patcher`: members are made in this order, and JackNoStartServer keeps the
  // client from starting a server itself.
  house::AudioServer server;
  jack_client_t* patcher;
  VMR_CHAINSETUP csetup;
  MEMORY_FILE* output;
};

// For tests that hold up the engine on purpose: the server gives up on it after half a second
// instead of ten.
class ImpatientAudioServerTest : public AudioServerTest {
 protected:
  ImpatientAudioServerTest() : AudioServerTest(500) {}
};

}  // namespace

TEST_F(AudioServerTest, RecordsWhatItPlaysAndFollowsANewPeriod) {
  const std::vector<float> sound = Disk()["sound"] = Ramp(20000);
  // The server begins with 1024, and each round ends by halving its period, so the second one
  // finds 512.
  for (const int period : {1024, 512}) {
    csetup.enable();
    EXPECT_EQ(csetup.buffersize(), period);
    csetup.seek_position_in_samples(0);
    // The sound comes back late by the way through the server; 30000 leaves up to 10000 samples
    // for that after the 20000 of the sound.
    csetup.set_max_length_in_samples(30000);
    VMR_ENGINE engine(&csetup);
    std::thread thread([&] { engine.exec(false); });
    patch();
    // Starts only after patch(), or the beginning of the sound would be lost.
    engine.post_command(VMR_ENGINE::engine_cmd_start, 0);
    while (engine.status() != VMR_ENGINE::engine_status_finished)
      std::this_thread::sleep_for(std::chrono::milliseconds(1));
    EXPECT_TRUE(engine.wait_for_stop(60));

    // The engine can't change its period, so it ends.
    jack_set_buffer_size(patcher, period / 2);
    thread.join();
    EXPECT_EQ(engine.status(), VMR_ENGINE::engine_status_notready);
    csetup.disable();

    const std::vector<float>& recording = Disk()["recording"];
    // Skips the silence of the delay. This relies on a sound whose first sample isn't zero.
    const auto begin =
        std::find_if(recording.begin(), recording.end(), [](float x) { return x != 0; });
    // Has to stop the test when it fails, because std::equal reads 20000 samples from `begin` on.
    ASSERT_GE(recording.end() - begin, 20000);
    EXPECT_TRUE(std::equal(sound.begin(), sound.end(), begin));
  }
}

TEST_F(AudioServerTest, TheServersPeriodCountsWhileItIsConnected) {
  const int period = static_cast<int>(jack_get_buffer_size(patcher));
  // The wish for 64 is kept and saved with the options, but the server's period goes before it
  // from enable() to disable().
  csetup.set_buffersize(64);
  csetup.enable();
  EXPECT_EQ(csetup.buffersize(), period);
  EXPECT_THAT(csetup.general_options_to_string(), testing::StartsWith("-b:64 "));
  csetup.disable();
  EXPECT_EQ(csetup.buffersize(), 64);
}

TEST_F(ImpatientAudioServerTest, ARecordingGetsItsLengthInSpiteOfMissedPeriods) {
  csetup.set_double_buffering(false);  // the server's thread writes
  csetup.enable();
  csetup.set_max_length_in_samples(30000);
  // At the beginning the engine joins the transport again, at the end it is too late for that.
  for (const int64_t place : {5 * 1024, 28 * 1024}) {
    SCOPED_TRACE(place);
    csetup.seek_position_in_samples(0);
    VMR_ENGINE engine(&csetup);
    // Runs in the server's thread and holds it up just once, when the file reaches `place`. The
    // transport moves on by four periods only when the server stops waiting for the engine.
    output->before_transfer = [&] {
      if (output->position_in_samples() != place) return;
      const jack_nframes_t now = transport_frame();
      while (transport_frame() < now + 4 * 1024) std::this_thread::yield();
    };
    // So that the size below counts this round alone.
    Disk()["recording"].clear();
    engine.post_command(VMR_ENGINE::engine_cmd_start, 0);
    // Nothing is patched here: the recording is silent, and only its length matters.
    engine.exec(true);
    EXPECT_FALSE(engine.has_failed());
    EXPECT_EQ(Disk()["recording"].size(), 30000);
    EXPECT_THAT(csetup.error(), testing::HasSubstr("s are missing"));
    csetup.disable();  // and forget it
    csetup.enable();
  }
}

TEST_F(ImpatientAudioServerTest, ASilentPlaceInAMixOfFilesIsReported) {
  VMR_CHAINSETUP mix;
  mix.set_raised_priority(false);
  mix.set_double_buffering(false);  // the server's thread reads
  mix.set_default_audio_format(csetup.default_audio_format());
  mix.add_new_chains({"mix", "listen"});
  // Both chains read the one file; after that each is selected alone to get its own output.
  mix.select_chains({"mix", "listen"});
  // No sample is zero, so each zero in the recording comes from the gap.
  Disk()["sound"] = std::vector<float>(30000, 0.5f);
  auto file = std::make_unique<MEMORY_FILE>("sound");
  MEMORY_FILE& input = *file;
  mix.add_input(std::move(file));
  mix.select_chains({"mix"});
  mix.add_output(std::make_unique<MEMORY_FILE>("recording"), true);
  mix.select_chains({"listen"});
  mix.interpret_object_option("-o:jack");
  mix.enable();
  VMR_ENGINE engine(&mix);
  input.before_transfer = [&] {
    if (input.position_in_samples() != 5 * 1024) return;
    const jack_nframes_t now = transport_frame();
    while (transport_frame() < now + 4 * 1024) std::this_thread::yield();
  };
  engine.post_command(VMR_ENGINE::engine_cmd_start, 0);
  engine.exec(true);
  const std::vector<float>& recording = Disk()["recording"];
  EXPECT_EQ(recording.size(), 30000);
  EXPECT_GT(std::count(recording.begin(), recording.end(), 0), 0);
  EXPECT_THAT(mix.error(), testing::HasSubstr("s are missing"));
  // Taking the errors also empties the list, as the next line shows.
  EXPECT_THAT(mix.take_errors(), testing::ElementsAre(mix.error()));
  EXPECT_THAT(mix.take_errors(), testing::IsEmpty());
}

TEST_F(AudioServerTest, FilesKeepUpWithAServerThatFreewheels) {
  const std::vector<float> sound = Disk()["sound"] = Ramp(5'000'000, 1, 0.01f);
  csetup.enable();
  // At 48000 samples per second this would last about 106 seconds; a server that freewheels
  // doesn't wait for the clock. The 100000 samples beyond the sound leave room for the delay.
  csetup.set_max_length_in_samples(5'100'000);
  VMR_ENGINE engine(&csetup);
  std::thread thread([&] { engine.exec(true); });
  patch();
  // Comes after patch() and before the start, so the whole sound passes at full speed.
  EXPECT_EQ(jack_set_freewheel(patcher, 1), 0);
  engine.post_command(VMR_ENGINE::engine_cmd_start, 0);
  thread.join();
  EXPECT_EQ(jack_set_freewheel(patcher, 0), 0);
  const std::vector<float>& take = Disk()["recording"];
  const auto begin = std::find_if(take.begin(), take.end(), [](float x) { return x != 0; });
  ASSERT_GE(take.end() - begin, 5'000'000);
  EXPECT_TRUE(std::equal(sound.begin(), sound.end(), begin));
}

// A loop device joins the two chains, so the four cases run from a file or the server to a file or
// the server. A recording is live only when it is made and no file is played.
TEST_F(AudioServerTest, KnowsWhetherAllItsSoundIsLive) {
  for (const bool plays : {false, true}) {
    for (const bool records : {false, true}) {
      VMR_CHAINSETUP setup;
      setup.set_default_audio_format(csetup.default_audio_format());
      setup.add_new_chains({"in", "out"});
      setup.select_chains({"in"});
      if (plays)
        setup.add_input(std::make_unique<MEMORY_FILE>("sound"));
      else
        setup.interpret_object_option("-i:jack");
      setup.interpret_object_option("-o:loop,1");
      setup.select_chains({"out"});
      setup.interpret_object_option("-i:loop,1");
      if (records)
        setup.add_output(std::make_unique<MEMORY_FILE>("recording"), true);
      else
        setup.interpret_object_option("-o:jack");
      setup.enable();
      const VMR_ENGINE engine(&setup);
      EXPECT_EQ(engine.has_files(), plays || records);
      EXPECT_EQ(engine.records_live(), records && !plays);
    }
  }
}

TEST_F(AudioServerTest, KnowsWhereItEnds) {
  Disk()["song"] = Ramp(5000);
  const struct {
    const char* input;
    int64_t set_length;  ///< 0: none
    bool is_looping;
    int64_t end;  ///< 0: nobody knows, or never
  } cases[] = {{"song", 0, false, 5000},
               {"song", 0, true, 0},
               {"stream", 0, false, 0},
               {"stream", 9000, false, 9000}};
  for (const auto& c : cases) {
    VMR_CHAINSETUP setup;
    setup.set_default_audio_format(csetup.default_audio_format());
    setup.add_default_chain();
    setup.add_input(std::make_unique<MEMORY_FILE>(c.input));
    setup.add_output(std::make_unique<MEMORY_FILE>("recording"), true);
    setup.set_looping(c.is_looping);
    setup.enable();
    if (c.set_length > 0) setup.set_max_length_in_samples(c.set_length);
    const VMR_ENGINE engine(&setup);
    // Zero stands for an engine without a finite length, so that one number covers both answers.
    EXPECT_EQ(engine.has_finite_length() ? engine.length_in_samples() : 0, c.end) << c.input;
  }
}

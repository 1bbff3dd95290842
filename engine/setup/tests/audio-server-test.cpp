// The engine inside the callback of a real audio server.
#include <jack/jack.h>

#include <algorithm>
#include <chrono>
#include <thread>

#include "audioio/tests/memory-file.h"
#include "setup/tests/setup-fixture.h"
#include "setup/vmr-engine.h"

namespace {

class AudioServerTest : public SETUP_TEST {
 protected:
  AudioServerTest() : patcher(jack_client_open("patcher", JackNoStartServer, nullptr)) {
    csetup.set_raised_priority(false);
    csetup.set_default_audio_format({1, 48000, VMR_AUDIO_FORMAT::sfmt_f32_le, true});
    csetup.add_new_chains({"play", "record"});
    csetup.select_chains({"play"});
    csetup.add_input(std::make_unique<MEMORY_FILE>("sound"));
    csetup.interpret_object_option("-o:jack");
    csetup.select_chains({"record"});
    csetup.interpret_object_option("-i:jack");
    csetup.add_output(std::make_unique<MEMORY_FILE>("recording"), true);
  }
  ~AudioServerTest() override { jack_client_close(patcher); }

  /// Connects the engine's output with its input as soon as they are there.
  void patch() const {
    while (jack_connect(patcher, "volmira:out_1", "volmira:in_1") != 0)
      std::this_thread::sleep_for(std::chrono::milliseconds(1));
  }

  jack_client_t* patcher;
  VMR_CHAINSETUP csetup;
};

}  // namespace

TEST_F(AudioServerTest, RecordsWhatItPlaysAndFollowsANewPeriod) {
  const std::vector<float> sound = Disk()["sound"] = Ramp(20000);
  for (const int period : {1024, 512}) {
    csetup.enable();
    EXPECT_EQ(csetup.buffersize(), period);
    csetup.seek_position_in_samples(0);
    csetup.set_max_length_in_samples(30000);
    VMR_ENGINE engine(&csetup);
    std::thread thread([&] { engine.exec(false); });
    patch();
    engine.post_command(VMR_ENGINE::engine_cmd_start, 0);
    while (engine.status() != VMR_ENGINE::engine_status_finished)
      std::this_thread::sleep_for(std::chrono::milliseconds(1));
    EXPECT_TRUE(engine.wait_for_stop(60));

    const std::vector<float>& recording = Disk()["recording"];
    const auto begin =
        std::find_if(recording.begin(), recording.end(), [](float x) { return x != 0; });
    ASSERT_GE(recording.end() - begin, 20000);
    EXPECT_TRUE(std::equal(sound.begin(), sound.end(), begin));

    // The engine can't change its period, so it ends.
    jack_set_buffer_size(patcher, period / 2);
    thread.join();
    EXPECT_EQ(engine.status(), VMR_ENGINE::engine_status_notready);
    csetup.disable();
  }
}

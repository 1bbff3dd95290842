// The engine and the audio server: what is played and recorded, and what happens when the server
// changes, dies and comes back.
#include <gmock/gmock.h>
#include <jack/jack.h>
#include <signal.h>

#include <atomic>
#include <thread>

#include "audioio/audioio-jack.h"
#include "audioio/tests/memory-file.h"
#include "setup/tests/setup-fixture.h"
#include "setup/vmr-engine.h"
#include "support/audio_server.h"

using house::WaitFor;
using testing::Contains;
using testing::HasSubstr;

namespace {

/// In milliseconds. The tests count samples: a client may come late, but must not miss a period.
constexpr int kTimeOut = 10'000;

/// Another musician: plays a ramp without end, and keeps what it hears once that isn't silence.
class OTHER_CLIENT {
 public:
  explicit OTHER_CLIENT(const char* name) : client_(jack_client_new(name)) {
    // play() appends to this vector in JACK's realtime thread. With the room reserved here,
    // push_back doesn't have to allocate there.
    heard.reserve(1 << 20);
    in_ = jack_port_register(client_, "in", JACK_DEFAULT_AUDIO_TYPE, JackPortIsInput, 0);
    out_ = jack_port_register(client_, "out", JACK_DEFAULT_AUDIO_TYPE, JackPortIsOutput, 0);
    // JACK wants a plain function pointer, which a lambda without captures converts to, so the
    // object travels as the extra argument.
    jack_set_process_callback(
        client_,
        [](jack_nframes_t frames, void* self) {
          static_cast<OTHER_CLIENT*>(self)->play(frames);
          return 0;
        },
        this);
    // Comes last: from here on play() runs in another thread and uses both ports.
    EXPECT_EQ(jack_activate(client_), 0);
  }
  ~OTHER_CLIENT() { jack_client_close(client_); }
  operator jack_client_t*() const { return client_; }

  std::vector<float> heard;  ///< to be read once the client is deactivated

 private:
  void play(jack_nframes_t frames) {
    const float* const in = static_cast<float*>(jack_port_get_buffer(in_, frames));
    float* const out = static_cast<float*>(jack_port_get_buffer(out_, frames));
    for (jack_nframes_t n = 0; n < frames; ++n) {
      // Leading zeros are dropped but later ones are kept, so a gap within the sound shows up.
      // When the reserved room is full, further samples are ignored.
      if ((in[n] != 0 || !heard.empty()) && heard.size() < heard.capacity()) heard.push_back(in[n]);
      // Runs 1/65536, 2/65536, ... 65535/65536, 0, 1/65536. A float holds these multiples exactly,
      // so tests can compare steps with ==. The counter's own overflow leaves the ramp intact,
      // because 2^32 is a multiple of 65536.
      out[n] = static_cast<float>(++next_ % 65536) / 65536;
    }
  }

  jack_client_t* const client_;
  jack_port_t *in_, *out_;
  uint32_t next_ = 0;
};

// A test selects a chain, adds the objects that belong to it, then calls launch(), which runs the
// engine in its own thread, and stop(), which joins that thread. What was recorded is then in
// Disk().
class Jack : public SETUP_TEST {
 protected:
  Jack() {
    // The disk is shared by the whole process, so what an earlier test left there has to go.
    Disk().clear();
    csetup.set_default_audio_format({1, 48000, VMR_AUDIO_FORMAT::sfmt_f32_le, true});
  }
  ~Jack() override {
    // Destroying a std::thread that is still joinable ends the program. This covers a test that
    // returns early from an ASSERT, and one that leaves its engine running.
    if (thread.joinable()) stop();
  }

  void select(const std::string& chain) {
    csetup.add_new_chains({chain});
    csetup.select_chains({chain});
  }
  static std::unique_ptr<AUDIO_IO_JACK> port(const std::string& client) {
    auto object = std::make_unique<AUDIO_IO_JACK>();
    object->set_parameter(1, "jack_auto");
    object->set_parameter(2, client);
    return object;
  }
  void record(const std::string& client) {
    select("record");
    csetup.add_input(port(client));
    auto take = std::make_unique<MEMORY_FILE>("take");
    // The take calls this before it writes, so a count of 41 means that 40 writes are complete and
    // one may be under way.
    take->before_transfer = [this] { ++recorded; };
    csetup.add_output(std::move(take), true);
  }
  void launch(bool batch) {
    csetup.enable();
    csetup.seek_position_in_samples(0);
    engine = std::make_unique<VMR_ENGINE>(&csetup);
    // Posted before the thread exists, so the command precedes exec().
    engine->post_command(VMR_ENGINE::engine_cmd_start, 0);
    thread = std::thread([this, batch] { engine->exec(batch); });
  }
  /// Ends a run, or waits for one that ends by itself.
  void stop(bool by_itself = false) {
    if (!by_itself) engine->post_command(VMR_ENGINE::engine_cmd_exit, 0);
    // The thread works on the engine, which works on the setup: they have to end in this order.
    // With by_itself, a run that doesn't end blocks here.
    thread.join();
    engine.reset();
    csetup.disable();
  }

  std::atomic<int> recorded = 0;  ///< periods
  VMR_CHAINSETUP csetup;
  std::unique_ptr<VMR_ENGINE> engine;
  std::thread thread;
};

}  // namespace

TEST_F(Jack, PlaysAndRecordsEverySample) {
  house::AudioServer server(256, kTimeOut);
  // The second one would be found by a pattern, and comes first in the alphabet.
  OTHER_CLIENT same_name("volmira"), big_ear("big ear"), ear("ear"), mouth("mouth (Version 3)");
  // Begins at 1/65536 and not at 0, so the ear, which skips leading zeros, keeps the first sample
  // too.
  Disk()["song"] = Ramp(20000);
  select("play");
  csetup.add_input(std::make_unique<MEMORY_FILE>("song"));
  csetup.add_output(port("ear"), true);
  record("mouth (Version 3)");
  // 78 periods of 256 make 19968, so the end lies inside the 79th, and the sizes below are tested
  // as a minimum.
  csetup.set_max_length_in_samples(20000);
  launch(true);
  EXPECT_TRUE(WaitFor([&] { return jack_port_by_name(ear, "volmira_2:out_1") != nullptr; }));
  stop(true);
  EXPECT_EQ(jack_port_by_name(ear, "volmira_2:out_1"), nullptr);

  jack_deactivate(ear);
  ASSERT_GE(ear.heard.size(), 20000u);
  ear.heard.resize(20000);
  EXPECT_TRUE(ear.heard == Disk()["song"]);
  const std::vector<float>& take = Disk()["take"];
  ASSERT_GE(take.size(), 20000u);
  // A normal step gives 1/65536 + 1, and the wrap from 65535/65536 to 0 gives 1/65536; fmod makes
  // them equal. The take may begin anywhere in the ramp, but a lost or repeated sample fails.
  for (size_t n = 1; n < take.size(); ++n)
    ASSERT_EQ(std::fmod(take[n] - take[n - 1] + 1, 1.0f), 1.0f / 65536) << n;
}

TEST_F(Jack, SurvivesTheServer) {
  record("mouth");
  for (const int signal : {SIGKILL, SIGTERM}) {
    recorded = 0;
    house::AudioServer server(256, kTimeOut);
    OTHER_CLIENT mouth("mouth");
    launch(false);
    EXPECT_TRUE(WaitFor([&] { return recorded > 40; }));
    VMR_LOGGER::instance().set_log_history_length(100);
    server.End(signal);
    // Launched without batch and sent no exit command: the loss of the server has to end exec().
    stop(true);
    EXPECT_THAT(VMR_LOGGER::instance().log_history(),
                Contains(HasSubstr("audio-server shutdown, stopping processing")));
    EXPECT_THAT(VMR_LOGGER::instance().log_history(),
                Contains(HasSubstr("Engine has raised an error!")));
    EXPECT_GE(Disk()["take"].size(), 40u * 256);
  }
  // The servers went with their rounds, so there is none to connect to.
  EXPECT_ANY_THROW(csetup.enable());
}

TEST_F(Jack, LeavesAServerWithAnotherPeriod) {
  house::AudioServer server(256, kTimeOut);
  OTHER_CLIENT mouth("mouth");
  record("mouth");
  launch(false);
  EXPECT_TRUE(WaitFor([&] { return engine->current_position_in_samples() > 10000; }));
  VMR_LOGGER::instance().set_log_history_length(100);
  EXPECT_EQ(jack_set_buffer_size(mouth, 512), 0);
  stop(true);
  EXPECT_THAT(VMR_LOGGER::instance().log_history(),
              Contains(HasSubstr("Unable to adapt to the new buffersize")));
  EXPECT_EQ(jack_port_by_name(mouth, "volmira:in_1"), nullptr);

  // The server keeps its 512 frames, which a fresh start has to accept. ~Jack ends this run, after
  // mouth and server are gone.
  launch(false);
  EXPECT_TRUE(WaitFor([&] { return engine->current_position_in_samples() > 10000; }));
}

TEST_F(Jack, OthersStartAndStopALiveTakeButDontMoveIt) {
  house::AudioServer server(256, kTimeOut);
  OTHER_CLIENT mouth("mouth");
  record("mouth");
  launch(false);
  EXPECT_TRUE(WaitFor([&] { return recorded > 40; }));
  jack_transport_locate(mouth, 0);
  EXPECT_TRUE(WaitFor([&] { return recorded > 80; }));
  jack_transport_stop(mouth);
  EXPECT_TRUE(WaitFor([&] { return !engine->is_running(); }));
  jack_transport_locate(mouth, 480000);
  jack_transport_start(mouth);
  EXPECT_TRUE(WaitFor([&] { return recorded > 120; }));
  stop();
  // Had the take followed the moves to 0 and 480000, samples would have been overwritten or a gap
  // left, and the size would differ.
  EXPECT_EQ(Disk()["take"].size(), recorded * 256);
}

TEST_F(Jack, FollowsTheTransport) {
  house::AudioServer server(256, kTimeOut);
  OTHER_CLIENT mouth("mouth");
  record("mouth");
  select("play");
  csetup.add_input(std::make_unique<MEMORY_FILE>("song"));
  csetup.add_output(port("mouth"), true);
  launch(false);
  EXPECT_TRUE(
      WaitFor([&] { return jack_transport_query(mouth, nullptr) == JackTransportRolling; }));
  jack_transport_stop(mouth);
  EXPECT_TRUE(WaitFor([&] { return !engine->is_running(); }));
  jack_transport_locate(mouth, 480000);
  EXPECT_TRUE(WaitFor([&] { return engine->current_position_in_samples() == 480000; }));
  jack_transport_start(mouth);
  EXPECT_TRUE(WaitFor([&] { return engine->current_position_in_samples() > 490000; }));
  engine->post_command(VMR_ENGINE::engine_cmd_set_position_samples, 96000);
  EXPECT_TRUE(WaitFor([&] {
    jack_position_t position;
    // The engine was beyond 490000, so a frame below 480000 proves the jump back, and one above
    // 100000 that the transport rolls on from 96000.
    return jack_transport_query(mouth, &position) == JackTransportRolling &&
           position.frame > 100000 && position.frame < 480000;
  }));
  engine->post_command(VMR_ENGINE::engine_cmd_stop, 0);
  EXPECT_TRUE(
      WaitFor([&] { return jack_transport_query(mouth, nullptr) == JackTransportStopped; }));
}

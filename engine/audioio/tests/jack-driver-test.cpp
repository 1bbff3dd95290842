// Ports, periods and transport of the audio server's manager, one call at a time.
#include <gmock/gmock.h>

#include <limits>
#include <thread>

#include "audioio/audioio-jack-manager.h"
#include "audioio/audioio-jack.h"
#include "audioio/tests/fake-engine.h"
#include "audioio/tests/fake-server.h"

using testing::Each;
using testing::ElementsAre;
using testing::IsEmpty;
using testing::Key;

namespace {

// Each test opens objects on a fresh server and drives the manager through run(), whose steps tick
// the server and post commands to the engine. It all happens in one thread unless a test starts
// another.
class JackDriver : public testing::Test {
 protected:
  JackDriver() {
    // The server is global and would keep ports, callbacks and transport from the test before.
    server = {};
    engine.driver = &manager;
  }

  // The object is registered but still closed, so a test can change it before open(). The manager
  // gets a bare pointer; the test owns the object. The format is deliberately not the server's:
  // open() has to bring the rate from 44100 to 48000.
  std::unique_ptr<AUDIO_IO_JACK> add(int mode, int channels, const std::string& label = "jack",
                                     const std::string& option = "") {
    auto object = std::make_unique<AUDIO_IO_JACK>();
    object->set_parameter(1, label);
    object->set_parameter(2, option);
    object->set_io_mode(mode);
    object->assign_audio_format({channels, 44100, VMR_AUDIO_FORMAT::sfmt_s16_le, true});
    object->set_buffersize(1024);
    manager.register_object(object.get());
    return object;
  }
  int run(std::deque<std::function<void()>> steps) {
    // Drops the calls from opening, so that a test sees only those of this run.
    server.calls.clear();
    engine.steps = std::move(steps);
    return manager.exec(&engine);
  }

  AUDIO_IO_JACK_MANAGER manager;
  FAKE_ENGINE engine;
};

}  // namespace

TEST_F(JackDriver, NamesAndConnectsPorts) {
  // The synth has one port for two channels: out_1 is connected and out_2 stays free.
  server.terminals = {"synth:left"};
  server.latencies = {{"out_1", 10}, {"out_2", 20}};
  const auto card = add(AUDIO_IO::io_read, 2, "jack_alsa"), plain = add(AUDIO_IO::io_read, 1);
  const auto synth = add(AUDIO_IO::io_write, 2, "jack_auto", "synth");
  const auto fx_in = add(AUDIO_IO::io_read, 1, "jack_generic", "fx");
  const auto fx_out = add(AUDIO_IO::io_write, 2, "jack_generic", "fx");
  for (AUDIO_IO* object : {&*card, &*plain, &*synth, &*fx_in, &*fx_out}) object->open();
  EXPECT_EQ(card->samples_per_second(), 48000);
  // Both directions share the names, and a number that is free again isn't enough.
  EXPECT_THAT(server.ports, ElementsAre(Key("fx_3"), Key("fx_4"), Key("fx_5"), Key("in_1"),
                                        Key("in_2"), Key("in_3"), Key("out_1"), Key("out_2")));
  // Even a run without steps activates the client, connects the ports and ends in order.
  run({});
  EXPECT_THAT(server.calls,
              ElementsAre("activate", "alsa_pcm:capture_1 > in_1", "alsa_pcm:capture_2 > in_2",
                          "out_1 > synth:left", "locate 0", "deactivate"));
  EXPECT_EQ(synth->latency(), 10);

  card->close();
  card->open();
  // Closing has freed in_1 and in_2, but in_3 is still in use, so the numbers go on after it.
  EXPECT_TRUE(server.ports.count("in_4"));
  for (AUDIO_IO* object : {&*card, &*plain, &*synth, &*fx_in, &*fx_out}) {
    // The objects share one client. It must stay open until the last of them is closed.
    EXPECT_NE(server.calls.back(), "close");
    object->close();
  }
  EXPECT_EQ(server.calls.back(), "close");
  EXPECT_THAT(server.ports, IsEmpty());
}

TEST_F(JackDriver, RefusesAnotherPeriod) {
  const auto input = add(AUDIO_IO::io_read, 1);
  // The server runs with 1024. The failed open() must also close the client that it opened for the
  // attempt.
  input->set_buffersize(512);
  try {
    input->open();
    ADD_FAILURE();
  } catch (const AUDIO_IO::SETUP_ERROR& error) {
    EXPECT_EQ(error.message(),
              "AUDIOIO-JACK: Cannot connect open connection! Buffersize 512 differs from JACK "
              "server's buffersize of 1024.");
  }
  EXPECT_EQ(server.calls.back(), "close");
  EXPECT_FALSE(manager.is_open());
}

TEST_F(JackDriver, PassesPeriodsThroughTheEngine) {
  manager.set_parameter(2, "streaming");
  const auto input = add(AUDIO_IO::io_read, 2), output = add(AUDIO_IO::io_write, 2);
  input->open();
  output->open();
  const auto played = [](const std::string& port, int from = 0, int to = 1024) {
    const std::vector<float>& samples = server.ports[port];
    return std::vector<float>(samples.begin() + from, samples.begin() + to);
  };
  SAMPLE_BUFFER buffer(1024, 2);
  int frames = 1024;
  // Copies input to output and passes on as many frames as the step has asked for. With 0 it
  // writes nothing, like an engine with nothing to play.
  engine.iteration = [&] {
    input->read_buffer(&buffer);
    if (frames == 0) return;
    buffer.set_length_in_samples(frames);
    output->write_buffer(&buffer);
  };
  run({[this] { engine.post_start(); },
       [&] {
         server.ports["in_1"].assign(8192, 0.25);
         server.ports["in_2"].assign(8192, 0.5);
         server.tick();
         EXPECT_THAT(played("out_1"), Each(0.25));
         EXPECT_THAT(played("out_2"), Each(0.5));
         frames = 100;  // the last block of a file
         server.tick();
         // The 100 frames are played and the other 924 are silent, not left from the period
         // before.
         EXPECT_THAT(played("out_2", 0, 100), Each(0.5));
         EXPECT_THAT(played("out_2", 100), Each(0));
         frames = 0;
         server.tick();
         EXPECT_THAT(played("out_1"), Each(0));
         frames = 1024;
         for (const float broken :
              {std::numeric_limits<float>::quiet_NaN(), -std::numeric_limits<float>::infinity()}) {
           // NaN and infinity must not reach the server. Only the broken sample becomes 0; its
           // neighbour keeps its 0.25.
           server.ports["in_1"][7] = broken;
           server.tick();
           EXPECT_EQ(server.ports["out_1"][7], 0);
           EXPECT_EQ(server.ports["out_1"][8], 0.25);
         }
         server.ports["in_1"].assign(8192, 0.25);
         frames = 5000;  // an effect may give more than there is time for
         server.tick();
         EXPECT_THAT(played("out_2"), Each(0.5));

         // A new period may begin before the server tells of it.
         frames = 1024;
         // Only the server's number changes and resized isn't called. The engine still works in
         // 1024 frames, so the second half of the longer period is silent.
         server.period = 2048;
         server.tick();
         EXPECT_THAT(played("out_1"), Each(0.25));
         EXPECT_THAT(played("out_1", 1024, 2048), Each(0));
         server.period = 256;
         server.tick();
         EXPECT_THAT(played("out_1", 0, 256), Each(0.25));
         // The short period brought only 256 frames, and the rest of the engine's buffer must be
         // silence rather than old input.
         EXPECT_EQ(buffer.buffer[0][256], 0);
         server.period = 1024;
       },
       [&] {
         // While another thread is in the engine there is silence, and no waiting.
         engine.iteration = [&] { std::thread([] { server.tick(); }).join(); };
         // Filled with 1 so that silence has to be written to pass. The inner tick comes from a
         // second thread while the first is inside the engine; if it waited, join() would never
         // return.
         server.ports["out_1"].assign(8192, 1);
         server.tick();
         EXPECT_THAT(played("out_1"), Each(0));
       }});
  EXPECT_THAT(server.calls, ElementsAre("activate", "deactivate"));
}

TEST_F(JackDriver, KnowsWhatTheServerHasPlayedWithoutIt) {
  manager.set_parameter(2, "streaming");
  const auto input = add(AUDIO_IO::io_read, 1), output = add(AUDIO_IO::io_write, 1);
  input->open();
  output->open();
  // Two ticks with the clock moved on in between, as if the server had gone through that many
  // periods without calling.
  const auto miss = [](int periods) {
    server.tick();
    server.time += periods * 1024;
    server.tick();
  };
  run({[&] {
         miss(10);  // nobody plays yet
         engine.post_start();
       },
       [&] {
         miss(2);
         engine.post_stop();
       },
       [&] {
         miss(10);
         engine.post_start();
       },
       [&] { miss(1); }});
  // Only the gaps while the engine ran count: 2 + 1 periods. The two gaps of ten fall before the
  // first start and after the stop, since what a step posts takes effect only after it.
  EXPECT_EQ(input->lost_samples(), 3 * 1024);
  EXPECT_EQ(output->lost_samples(), 0);  // the song has waited
}

// As master the engine's seek, start and stop are passed on to the server in this order. It
// doesn't have to ask whether the engine is ready, hence no sync callback.
TEST_F(JackDriver, LeadsTheTransport) {
  manager.set_parameter(2, "master");
  const auto input = add(AUDIO_IO::io_read, 1);
  input->open();
  run({[this] { engine.post_seek(5000); }, [this] { engine.post_start(); },
       [this] { engine.post_stop(); }});
  EXPECT_THAT(server.calls,
              ElementsAre("activate", "locate 0", "locate 5000", "start", "stop", "deactivate"));
  EXPECT_EQ(server.sync, nullptr);
}

TEST_F(JackDriver, FollowsTheTransport) {
  const auto input = add(AUDIO_IO::io_read, 1), output = add(AUDIO_IO::io_write, 1);
  input->open();
  output->open();
  const auto pass = [](int periods) {
    for (int n = 0; n < periods; ++n) server.tick();
  };
  run({[&] {
         pass(3);
         server.frame = 7000;
         // The engine isn't at 7000 yet, so the answer is no. The seek happens between this step
         // and the next.
         EXPECT_EQ(server.ask(), 0);
         server.tick();
       },
       [&] {
         EXPECT_EQ(engine.position, 7000);
         EXPECT_FALSE(engine.running);
         server.state = JackTransportStarting;
         // At the right place but not prepared to run, so the transport has to wait once more.
         EXPECT_EQ(server.ask(), 0);
         server.tick();
       },
       [&] {
         EXPECT_EQ(server.ask(), 1);
         server.state = JackTransportRolling;
         server.tick();
         EXPECT_EQ(engine.position, 7000 + 1024);
         // The transport is now at 9048 while the engine is at 8024, so the engine can't just go
         // on.
         server.frame += 2 * 1024;  // a period was missed
         server.time += 1024;
         server.tick();
       },
       [&] {
         // It has jumped to 14168, five periods ahead of the transport, and waits there until the
         // transport arrives.
         EXPECT_EQ(engine.position, server.frame + 5 * 1024);
         server.frame += 5 * 1024;
         // Together with the tick this makes five periods, as many as the frame has moved, so
         // nothing new is missed.
         server.time += 4 * 1024;
         server.tick();
         EXPECT_EQ(engine.position, server.frame + 1024);
         // From 8024 to 14168 are 6144 frames: the missed period and the five of the jump.
         EXPECT_EQ(input->lost_samples(), 6 * 1024);  // so much was skipped
         EXPECT_EQ(output->lost_samples(), 6 * 1024);
         server.state = JackTransportStopped;
         pass(4);
       },
       [&] {
         EXPECT_FALSE(engine.running);
         // The transport knows all this already, but not what the user does.
         EXPECT_THAT(server.calls, ElementsAre("activate", "locate 0"));
         engine.post_start();
       },
       [&] { EXPECT_EQ(server.calls.back(), "start"); }});
}

// The transport rolls, but the user holds the engine. Ticks must neither wake the engine nor stop
// the transport for others. Once the hold is gone, the engine follows as usual.
TEST_F(JackDriver, AnEngineThatIsHeldBeforeItStartsLeavesTheTransportAlone) {
  const auto input = add(AUDIO_IO::io_read, 1);
  input->open();
  run({[this] {
         server.state = JackTransportRolling;
         engine.post([this] { engine.hold = true; });
         engine.post_stop();
       },
       [this] {
         server.tick();
         EXPECT_FALSE(engine.is_woken);
         EXPECT_THAT(server.calls, ElementsAre("activate", "locate 0"));
         engine.hold = false;
         for (int n = 0; n < 4; ++n) server.tick();
       },
       [this] { EXPECT_TRUE(engine.running); }});
}

TEST_F(JackDriver, ARecordingThatMissesItsEndStillGetsItsLength) {
  const auto input = add(AUDIO_IO::io_read, 1);
  input->open();
  // The transport jumps to 50000, far behind this end. The engine is put at 8976, so that one more
  // period brings it to exactly 10000.
  engine.length = 10000;
  SAMPLE_BUFFER buffer(1024, 1);
  run({[this] { engine.post_start(); },
       [&] {
         server.state = JackTransportRolling;
         // The port is full of ones, so a 0 in the buffer can only be silence put there for the
         // missed part.
         server.ports["in_1"].assign(8192, 1);
         server.tick();
         server.frame = 50000;
         engine.iteration = [&] {
           EXPECT_EQ(engine.position, 10000 - 1024);
           input->read_buffer(&buffer);
         };
         server.tick();
       },
       [&] {
         EXPECT_EQ(engine.position, 10000);
         EXPECT_EQ(buffer.buffer[0][0], 0);  // not what was heard long ago
       }});
}

TEST_F(JackDriver, EndsWhenTheServerChangesOrGoes) {
  const auto input = add(AUDIO_IO::io_read, 1);
  input->open();
  EXPECT_EQ(run({[this] { engine.post_start(); },
                 [this] {
                   // The same size again is no change and must not end the run; 512 must.
                   server.resized(1024, server.manager);
                   EXPECT_FALSE(engine.is_woken);
                   server.resized(512, server.manager);
                 }}),
            -1);
  EXPECT_THAT(server.calls, ElementsAre("activate", "locate 0", "start", "deactivate"));
  // The old period is still in the open objects, so another run fails as well until they are
  // closed and opened again.
  EXPECT_EQ(run({}), -1);
  input->close();
  EXPECT_EQ(server.calls.back(), "close");

  input->open();
  EXPECT_EQ(run({[] { server.shut_down(server.manager); }}), -1);
  input->close();
  // There is no deactivate: the server had gone, and only the client was left to be closed.
  EXPECT_THAT(server.calls, ElementsAre("activate", "locate 0", "close"));

  input->open();
  server.refuses_activation = engine.batch = true;
  // A client that can't be activated makes exec() fail rather than wait for periods that don't
  // come.
  EXPECT_EQ(run({}), -1);
}

// Ports, periods and transport of the audio server's manager, one call at a time.
#include <gmock/gmock.h>

#include <thread>

#include "audioio/audioio-jack.h"
#include "audioio/tests/fake-server.h"

using testing::Each;
using testing::ElementsAre;
using testing::IsEmpty;
using testing::Key;

namespace {

constexpr int kStart = VMR_ENGINE::engine_cmd_start, kStop = VMR_ENGINE::engine_cmd_stop,
              kSeek = VMR_ENGINE::engine_cmd_set_position_samples,
              kSeekLive = VMR_ENGINE::engine_cmd_set_position_samples_live;

class JackDriver : public testing::Test {
 protected:
  JackDriver() {
    server = {};
    engine = {};
    engine.driver = &manager;
  }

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
    server.calls.clear();
    engine.steps = std::move(steps);
    VMR_ENGINE fake(nullptr);
    return manager.exec(&fake, nullptr);
  }
  static void post(int command, double value = 0) { engine.commands.emplace_back(command, value); }

  AUDIO_IO_JACK_MANAGER manager;
};

}  // namespace

TEST_F(JackDriver, NamesAndConnectsPorts) {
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
  run({});
  EXPECT_THAT(server.calls,
              ElementsAre("activate", "alsa_pcm:capture_1 > in_1", "alsa_pcm:capture_2 > in_2",
                          "out_1 > synth:left", "locate 0", "deactivate"));
  EXPECT_EQ(synth->latency(), 10);

  card->close();
  card->open();
  EXPECT_TRUE(server.ports.count("in_4"));
  for (AUDIO_IO* object : {&*card, &*plain, &*synth, &*fx_in, &*fx_out}) {
    EXPECT_NE(server.calls.back(), "close");
    object->close();
  }
  EXPECT_EQ(server.calls.back(), "close");
  EXPECT_THAT(server.ports, IsEmpty());
}

TEST_F(JackDriver, RefusesAnotherPeriod) {
  const auto input = add(AUDIO_IO::io_read, 1);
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
  engine.iteration = [&] {
    input->read_buffer(&buffer);
    if (frames == 0) return;
    buffer.set_length_in_samples(frames);
    output->write_buffer(&buffer);
  };
  run({[] { post(kStart); },
       [&] {
         server.ports["in_1"].assign(8192, 0.25);
         server.ports["in_2"].assign(8192, 0.5);
         server.tick();
         EXPECT_THAT(played("out_1"), Each(0.25));
         EXPECT_THAT(played("out_2"), Each(0.5));
         frames = 100;  // the last block of a file
         server.tick();
         EXPECT_THAT(played("out_2", 0, 100), Each(0.5));
         EXPECT_THAT(played("out_2", 100), Each(0));
         frames = 0;
         server.tick();
         EXPECT_THAT(played("out_1"), Each(0));

         // A new period may begin before the server tells of it.
         frames = 1024;
         server.period = 2048;
         server.tick();
         EXPECT_THAT(played("out_1"), Each(0.25));
         EXPECT_THAT(played("out_1", 1024, 2048), Each(0));
         server.period = 256;
         server.tick();
         EXPECT_THAT(played("out_1", 0, 256), Each(0.25));
         EXPECT_EQ(buffer.buffer[0][256], 0);
         server.period = 1024;
       },
       [&] {
         // While another thread is in the engine there is silence, and no waiting.
         engine.iteration = [&] { std::thread([] { server.tick(); }).join(); };
         server.ports["out_1"].assign(8192, 1);
         server.tick();
         EXPECT_THAT(played("out_1"), Each(0));
       }});
  EXPECT_THAT(server.calls, ElementsAre("activate", "deactivate"));
}

TEST_F(JackDriver, LeadsTheTransport) {
  manager.set_parameter(2, "master");
  const auto input = add(AUDIO_IO::io_read, 1);
  input->open();
  run({[] { post(kSeek, 5000); }, [] { post(kStart); }, [] { post(kStop); }});
  EXPECT_THAT(server.calls,
              ElementsAre("activate", "locate 0", "locate 5000", "start", "stop", "deactivate"));
  EXPECT_EQ(server.sync, nullptr);
}

TEST_F(JackDriver, StartsAndStopsWithTheTransport) {
  const auto input = add(AUDIO_IO::io_read, 1);
  input->open();
  const auto commands = [](int command) {
    return std::count_if(engine.commands.begin(), engine.commands.end(),
                         [=](const auto& pair) { return pair.first == command; });
  };
  run({[&] {
         // While it stands, the engine goes to each new position once.
         server.frame = 7000;
         EXPECT_EQ(server.ask(), 0);
         EXPECT_EQ(server.ask(), 0);
         EXPECT_EQ(commands(kSeek), 1);
       },
       [&] {
         EXPECT_EQ(engine.position, 7000);
         // It tells each position once, even when the engine is busy then.
         server.frame = 8000;
         engine.iteration = [] { std::thread([] { server.ask(); }).join(); };
         engine.running = true;
         server.state = JackTransportRolling;
         engine.position = 8000;
         server.tick();
         engine.running = false;
         server.state = JackTransportStopped;
         EXPECT_EQ(commands(kSeek), 0);
         server.tick();
         EXPECT_EQ(commands(kSeek), 1);
         server.frame = 9000;
         server.ask();
         EXPECT_EQ(commands(kSeek), 2);
         engine.iteration = [] {};
       },
       [&] {
         server.state = JackTransportStarting;
         EXPECT_EQ(server.ask(), 0);
         EXPECT_EQ(commands(kStart), 1);
       },
       [&] {
         EXPECT_EQ(server.ask(), 1);
         server.state = JackTransportRolling;
         server.tick();
         EXPECT_EQ(engine.position, 9000 + 1024);
         server.state = JackTransportStopped;
         for (int n = 0; n < 3; ++n) server.tick();
         EXPECT_EQ(commands(kStop), 0);
         server.tick();
         EXPECT_EQ(commands(kStop), 1);
       },
       [&] {
         EXPECT_FALSE(engine.running);
         // The transport knows all this already, but not what the user does.
         EXPECT_THAT(server.calls, ElementsAre("activate", "locate 0"));
         post(kStart);
       },
       [&] {
         EXPECT_EQ(server.calls.back(), "start");
         engine.hold = true;
         for (int n = 0; n < 10; ++n) server.tick();
         EXPECT_EQ(commands(kStop), 0);
       }});
}

TEST_F(JackDriver, AUsersSeekTakesTheTransportAlong) {
  const auto input = add(AUDIO_IO::io_read, 1);
  input->open();
  run({[] { post(kStart); },
       [] {
         server.state = JackTransportRolling;
         server.tick();
         post(kSeek, 96000);
       },
       [] {
         EXPECT_EQ(server.calls.back(), "locate 96000");
         server.tick();  // still at the old place
         EXPECT_THAT(engine.commands, IsEmpty());
         server.frame = 96000;
         server.state = JackTransportStarting;
         EXPECT_EQ(server.ask(), 1);
         server.state = JackTransportRolling;
         server.tick();
         EXPECT_EQ(engine.position, 96000 + 1024);
       }});
}

TEST_F(JackDriver, ATransportThatIsToldAPositionDoesNotRoll) {
  const auto input = add(AUDIO_IO::io_read, 1);
  input->open();
  run({[] {
    engine.prepared = true;
    server.state = JackTransportSynching;
    server.tick();
    EXPECT_FALSE(engine.running);
    EXPECT_THAT(engine.commands, IsEmpty());
    post(VMR_ENGINE::engine_cmd_exit);
  }});
}

TEST_F(JackDriver, SendsARunningEngineAheadOfTheTransport) {
  manager.set_parameter(2, "recv");
  const auto input = add(AUDIO_IO::io_read, 1);
  input->open();
  std::vector<int64_t> ahead;
  std::deque<std::function<void()>> steps = {[] { post(kStart); }};
  for (int n = 0; n < 6; ++n)
    steps.push_back([&] {
      server.state = JackTransportRolling;
      server.frame += 1'000'000;  // each time past what the engine was sent to
      server.tick();
      ASSERT_EQ(engine.commands.size(), 1u);
      EXPECT_EQ(engine.commands[0].first, kSeekLive);
      ahead.push_back((static_cast<int64_t>(engine.commands[0].second) - server.frame) / 1024);
    });
  steps.push_back([] {
    for (int n = 0; n < 64; ++n) {
      const int64_t target = engine.position;
      server.tick();
      EXPECT_EQ(engine.position, target) << "played before the transport was there";
      server.frame += 1024;
    }
    EXPECT_THAT(engine.commands, IsEmpty());
    server.tick();
    EXPECT_EQ(engine.position, server.frame + 1024);
    post(VMR_ENGINE::engine_cmd_exit);
  });
  run(std::move(steps));
  EXPECT_THAT(ahead, ElementsAre(5, 10, 20, 40, 80, 64));
}

TEST_F(JackDriver, EndsWhenTheServerChangesOrGoes) {
  const auto input = add(AUDIO_IO::io_read, 1);
  input->open();
  EXPECT_EQ(run({[] { post(kStart); },
                 [] {
                   server.resized(1024, server.manager);
                   EXPECT_THAT(engine.commands, IsEmpty());
                   server.resized(512, server.manager);
                 }}),
            -1);
  EXPECT_THAT(server.calls, ElementsAre("activate", "locate 0", "start", "deactivate"));
  EXPECT_EQ(run({}), -1);
  input->close();
  EXPECT_EQ(server.calls.back(), "close");

  input->open();
  EXPECT_EQ(run({[] { server.shut_down(server.manager); }}), -1);
  input->close();
  EXPECT_THAT(server.calls, ElementsAre("activate", "locate 0", "close"));

  input->open();
  server.refuses_activation = engine.batch = true;
  EXPECT_EQ(run({}), -1);
}

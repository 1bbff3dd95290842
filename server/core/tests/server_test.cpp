/*
 * Runs a whole server inside the test process and checks it mostly through clients that live there
 * as well. ServerTest starts it with the timer driver and one loopback, once synchronous and once
 * asynchronous, and stops it after each test. A Player is such a client: its callback hands the
 * buffers to the test's function, then publishes the period length and the cycle count that tests
 * wait on. Whatever that function captures must outlive the Player. The last test has no fixture
 * and lets the first client bring the server up.
 */
#include "core/server.h"

#include <gmock/gmock.h>
#include <jack/intclient.h>
#include <jack/jack.h>

#include <atomic>
#include <functional>

#include "core/server_start.h"
#include "support/wait_for.h"

using house::WaitFor;

extern "C" {
jack_client_t* my_jack_internal_client_new(const char* name);
void my_jack_internal_client_close(jack_client_t* client);
}

namespace {

using Process = std::function<void(float* in, float* out, jack_nframes_t frames)>;

/// A client inside this process with one port for each direction.
class Player {
 public:
  // Callbacks and ports come before activation, because Run may be called as soon as the client is
  // active and uses both ports. Without a process function the output buffer is left as it is.
  explicit Player(const char* name, Process process = nullptr)
      : process_(std::move(process)), client_(my_jack_internal_client_new(name)), name_(name) {
    jack_set_process_callback(client_, Run, this);
    jack_set_freewheel_callback(
        client_, [](int on, void* arg) { static_cast<Player*>(arg)->freewheel = on; }, this);
    in_ = jack_port_register(client_, "in", JACK_DEFAULT_AUDIO_TYPE, JackPortIsInput, 0);
    out_ = jack_port_register(client_, "out", JACK_DEFAULT_AUDIO_TYPE, JackPortIsOutput, 0);
    EXPECT_EQ(jack_activate(client_), 0);
  }
  // Closes the client while process_ still exists, since Run uses it until then.
  ~Player() { my_jack_internal_client_close(client_); }

  int Connect(const std::string& src, const std::string& dst) {
    return jack_connect(client_, src.c_str(), dst.c_str());
  }
  bool IsConnectedTo(const char* port) const { return jack_port_connected_to(out_, port); }
  // Counts from the cycle reached at the call, so earlier cycles don't help. A failed ASSERT
  // leaves only this method, and the test goes on.
  void AwaitCycles(int count) {
    const int from = cycles;
    ASSERT_TRUE(WaitFor([&] { return cycles - from >= count; }));
  }

  jack_client_t* Get() const { return client_; }

  std::atomic<int> cycles = 0;
  std::atomic<jack_nframes_t> frames = 0;
  std::atomic<int> freewheel = 0;

 private:
  static int Run(jack_nframes_t frames, void* arg) {
    auto* self = static_cast<Player*>(arg);
    auto* in = static_cast<float*>(jack_port_get_buffer(self->in_, frames));
    auto* out = static_cast<float*>(jack_port_get_buffer(self->out_, frames));
    if (self->process_) {
      self->process_(in, out, frames);
    }
    // Stored before the count rises, so whoever has seen a new cycle reads a period length at
    // least as recent.
    self->frames = frames;
    self->cycles++;
    return 0;
  }

  const Process process_;
  jack_client_t* const client_;
  const std::string name_;
  jack_port_t *in_, *out_;
};

struct Mode {
  const char* name;
  bool sync;
};

class ServerTest : public testing::TestWithParam<Mode> {
 protected:
  void SetUp() override {
    ServerOptions options;
    options.sync = GetParam().sync;
    options.memoryLock = false;
    options.loopback = 1;
    options.driver = {"timer", "-p", "256"};
    ASSERT_EQ(JackServerGlobals::Start(options), 0);
  }
  void TearDown() override { JackServerGlobals::Stop(); }
};

INSTANTIATE_TEST_SUITE_P(, ServerTest, testing::Values(Mode{"Sync", true}, Mode{"Async", false}),
                         [](const auto& info) { return info.param.name; });

TEST_P(ServerTest, ClientsHearEachOtherInTheSamePeriod) {
  // Started in the order in which they don't run.
  std::atomic<float> played = 0;
  std::atomic<int> same = 0;
  Player sink("sink", [&](const float* in, float*, jack_nframes_t frames) {
    // Counts a cycle only if the sink ran after the source: when the source has just played 5, the
    // sink must read 5 in the first and last frame, where a period's delay would give 4. The check
    // for 0 leaves out silence before the connection.
    same += in[0] != 0 && in[0] == played && in[frames - 1] == played;
  });
  Player source("source", [&](const float*, float* out, jack_nframes_t frames) {
    played = played + 1;
    std::fill_n(out, frames, played.load());
  });
  ASSERT_EQ(source.Connect("source:out", "sink:in"), 0);
  EXPECT_TRUE(WaitFor([&] { return same >= 20; }));
}

TEST_P(ServerTest, LoopbackGivesBackWhatItGets) {
  std::atomic<int> heard = 0;
  float played = 0;
  Player player("player", [&](const float* in, float* out, jack_nframes_t frames) {
    // Here the signal is one cycle old: if 7 went out last time, 7 must come in now, before 8 is
    // written. The first two cycles don't count, as silence would equal the initial 0.
    heard += played > 1 && in[0] == played;
    std::fill_n(out, frames, ++played);
  });
  ASSERT_EQ(player.Connect("player:out", "loopback:loopback:in1"), 0);
  ASSERT_EQ(player.Connect("loopback:loopback:out1", "player:in"), 0);
  EXPECT_TRUE(WaitFor([&] { return heard >= 20; }));

  // A cycle that waited for the loopback driver would take a time-out each.
  ASSERT_EQ(jack_set_freewheel(player.Get(), 1), 0);
  player.AwaitCycles(1000);
}

TEST_P(ServerTest, FreewheelGivesBackWhatItFound) {
  Player player("player");
  ASSERT_EQ(player.Connect("player:out", "alsa_pcm:playback_1"), 0);
  const int realtime = jack_is_realtime(player.Get());

  ASSERT_EQ(jack_set_freewheel(player.Get(), 1), 0);
  // Read without waiting, so the callback must have run by the time jack_set_freewheel returns.
  EXPECT_EQ(player.freewheel, 1);
  EXPECT_NE(jack_set_freewheel(player.Get(), 1), 0);
  EXPECT_FALSE(player.IsConnectedTo("alsa_pcm:playback_1"));
  player.AwaitCycles(1000);  // much longer than this test may take with a device
  {
    // The visitor leaves before freewheel ends, so the return to normal has to cope with a
    // connection whose client is gone.
    Player visitor("visitor");
    ASSERT_EQ(visitor.Connect("visitor:out", "player:in"), 0);
  }
  Player newcomer("newcomer");
  ASSERT_EQ(newcomer.Connect("newcomer:out", "player:in"), 0);
  // Programs that keep connections do this at once.
  ASSERT_EQ(newcomer.Connect("alsa_pcm:capture_1", "newcomer:in"), 0);
  ASSERT_EQ(newcomer.Connect("player:out", "alsa_pcm:playback_1"), 0);
  newcomer.AwaitCycles(100);

  ASSERT_EQ(jack_set_freewheel(player.Get(), 0), 0);
  EXPECT_EQ(player.freewheel, 0);
  EXPECT_EQ(jack_is_realtime(player.Get()), realtime);
  player.AwaitCycles(5);
  newcomer.AwaitCycles(5);
  EXPECT_TRUE(player.IsConnectedTo("alsa_pcm:playback_1"));
  EXPECT_TRUE(newcomer.IsConnectedTo("player:in"));
  // The function returns the number of connections, and only capture_1 was connected to this port.
  EXPECT_EQ(jack_port_connected(jack_port_by_name(newcomer.Get(), "newcomer:in")), 1);
}

TEST_P(ServerTest, FreewheelEndsWithWhoTurnedItOn) {
  Player player("player");
  ASSERT_EQ(player.Connect("player:out", "alsa_pcm:playback_1"), 0);
  {
    // Locals are destroyed in reverse order: the visitor goes while freewheel is on, then the
    // exporter that turned it on.
    Player exporter("exporter"), visitor("visitor");
    ASSERT_EQ(jack_set_freewheel(exporter.Get(), 1), 0);
  }
  EXPECT_EQ(player.freewheel, 0);
  EXPECT_TRUE(player.IsConnectedTo("alsa_pcm:playback_1"));
  player.AwaitCycles(5);
}

TEST_P(ServerTest, PeriodCanChangeAtAnyTime) {
  Player player("player");
  const auto change = [&](jack_nframes_t frames) {
    ASSERT_EQ(jack_set_buffer_size(player.Get(), frames), 0);
    EXPECT_EQ(jack_get_buffer_size(player.Get()), frames);
    EXPECT_TRUE(WaitFor([&] { return player.frames == frames; }));
    player.AwaitCycles(5);
  };
  change(1024);
  for (const char* port : {"alsa_pcm:playback_1", "loopback:loopback:in1"}) {
    EXPECT_EQ(jack_port_get_latency(jack_port_by_name(player.Get(), port)), 1024u) << port;
  }
  for (const jack_nframes_t wrong : {0u, 8193u}) {
    EXPECT_NE(jack_set_buffer_size(player.Get(), wrong), 0);
  }
  ASSERT_EQ(jack_set_freewheel(player.Get(), 1), 0);
  // A period set during freewheel has to outlast it, so 64 is expected again at the end.
  change(64);
  ASSERT_EQ(jack_set_freewheel(player.Get(), 0), 0);
  player.AwaitCycles(5);
  EXPECT_EQ(player.frames, 64u);
}

TEST_P(ServerTest, StaysStoppedWhateverClientsAskFor) {
  JackServer& server = *JackServerGlobals::fServer;
  // TearDown calls JackServerGlobals::Stop later all the same, so that has to work on a server
  // already stopped.
  ASSERT_EQ(server.Stop(), 0);
  EXPECT_LT(server.SetBufferSize(512), 0);
  EXPECT_LT(server.SetFreewheel(true, DRIVER_NUM), 0);
}

TEST_P(ServerTest, RefusesWhatClientsMustNotDo) {
  Player player("player");
  EXPECT_EQ(my_jack_internal_client_new("player"), nullptr);
  EXPECT_EQ(my_jack_internal_client_new("alsa_pcm"), nullptr);

  JackEngine* engine = JackServer::fInstance->GetEngine();
  Player idle("idle");
  // The client is inactive but still open, which makes its inactivity the reason for the refusal
  // below.
  jack_deactivate(idle.Get());
  EXPECT_NE(player.Connect("player:out", "idle:in"), 0);
  const jack_port_id_t theirs = JackServer::fInstance->GetGraphManager()->GetPort("player:out");
  EXPECT_EQ(engine->PortUnRegister(4, theirs), -1);
  EXPECT_NE(jack_port_by_name(player.Get(), "player:out"), nullptr);
  for (const int refnum : {-1, 63, 64}) {
    EXPECT_EQ(engine->ClientActivate(refnum), -1);
    EXPECT_EQ(engine->ClientDeactivate(refnum), -1);
    EXPECT_EQ(engine->ClientExternalClose(refnum), -1);
  }
}

// The server that comes with the first client of a program and goes with the last one.

TEST(ServerOfAProgram, LivesAsLongAsItsClients) {
  // The second round shows that a server can come up again after the first was taken down.
  for (int round = 0; round < 2; round++) {
    jack_client_t* first = jack_client_new("first");
    ASSERT_NE(first, nullptr);
    jack_client_t* second = jack_client_new("second");
    ASSERT_NE(second, nullptr);
    EXPECT_EQ(jack_get_buffer_size(first), 512u);
    // The refused open must not upset the server's lifetime: it still has to outlive `first` and
    // go with `second`.
    EXPECT_EQ(jack_client_new("second"), nullptr);
    jack_client_close(first);
    EXPECT_EQ(jack_activate(second), 0);
    jack_client_close(second);
    EXPECT_EQ(JackServer::fInstance, nullptr);
  }
}

}  // namespace

/*
 * Runs clients in processes of their own, then kills, stops or stalls them, and checks from a
 * surviving client that the sound goes on. Victim is the usual culprit: it hangs on request inside
 * its process callback and plays samples that tell right from wrong. Tests with a time-out of a
 * minute prove that a time-out isn't what saves the others. In all of them the connection to the
 * survivor or the speakers is made first, so that the graph really depends on the client.
 */
#include <gmock/gmock.h>
#include <sys/mman.h>
#include <sys/syscall.h>

#include <algorithm>
#include <array>
#include <thread>

#include "client/tests/test_server.h"

namespace {

// A period that waited for a dead client would outlast the test.
constexpr int MINUTE = 60'000;

/// A process whose client plays ones, or other numbers in periods of a length that it hasn't been
/// told. It stops in the middle of a period when it is told to.
class Victim {
 public:
  explicit Victim(const std::string& name)
      : process_([this, name] {
          // A signal handler can't capture anything, which is why hang_ is static.
          signal(SIGUSR1, [](int) { hang_ = true; });
          std::atomic<jack_nframes_t> told = 0;
          Player player(name.c_str(), [&, this](auto, float* out, jack_nframes_t frames) {
            // A period of the length that was last told gives 1, another one 2, so a listener can
            // recognise a period that came before its notice was dealt with.
            std::fill_n(out, frames, frames == told ? 1.0f : 2.0f);
            // The byte tells Hang that the callback has been entered and won't finish. The loop is
            // there because pause returns after a handled signal.
            while (hang_) {
              [[maybe_unused]] const ssize_t told = write(pipe_[1], "", 1);
              pause();
            }
            return 0;
          });
          told = jack_get_buffer_size(player);
          jack_set_buffer_size_callback(
              player,
              [](jack_nframes_t frames, void* told) {
                usleep(50'000);  // as long as some periods
                *static_cast<std::atomic<jack_nframes_t>*>(told) = frames;
                // The new length counts only after the delay, so periods played too early would
                // carry a 2.
                return 0;
              },
              &told);
          player.Activate();
          for (;;) pause();
        }) {}

  void Hang() {
    process_.Signal(SIGUSR1);
    char byte;
    // Returns when the victim is stuck in the middle of a period, so a Kill after it strikes just
    // there.
    ASSERT_EQ(read(pipe_[0], &byte, 1), 1);
  }
  void Kill() { process_.End(SIGKILL); }
  void Signal(int signal) { process_.Signal(signal); }

 private:
  inline static std::atomic<bool> hang_ = false;
  // Declared before process_, as members are set up in this order and the process needs the pipe
  // from its start.
  const std::array<int, 2> pipe_ = [] {
    std::array<int, 2> fds;
    EXPECT_EQ(pipe(fds.data()), 0);
    return fds;
  }();
  Process process_;
};

TEST(DeadClients, CostTheOthersNoPeriod) {
  TestServer server(256, MINUTE);
  Victim first("first"), second("second"), third("third");
  Player survivor("survivor");
  ASSERT_TRUE(survivor.Activate());
  for (const char* port : {"first:out", "second:out", "third:out"}) {
    ASSERT_TRUE(WaitFor([&] { return survivor.Connect(port, "survivor:in"); }));
  }
  ASSERT_TRUE(survivor.PlaysOn());

  first.Hang();
  // The graph has already given it the turn, so somebody else has to finish the period.
  first.Kill();
  EXPECT_TRUE(survivor.PlaysOn());

  // Two at once: the server closes one while the graph waits for the other.
  second.Hang();
  second.Kill();
  third.Kill();
  EXPECT_TRUE(survivor.PlaysOn());
  // The port's disappearance shows that the server has closed the client, and its name can be used
  // again.
  EXPECT_TRUE(WaitFor([&] { return !jack_port_by_name(survivor, "third:out"); }));
  Player newcomer("third");
  EXPECT_TRUE(newcomer.Activate());
  EXPECT_TRUE(newcomer.PlaysOn());
}

// On a busy machine a killed process takes longer to end than a period.
TEST(DeadClients, MayHaveAProcessThatStillEnds) {
  TestServer server(256, MINUTE);
  const Process dying([] {
    int periods = 0;
    Player player("dying", [&](auto...) {
      // The raw call ends just the thread that runs the callback, while the main thread keeps the
      // process alive. No end of a process is reported, so the dead thread itself has to be
      // noticed.
      if (++periods == 50) syscall(SYS_exit, 0);  // this thread alone
      return 0;
    });
    player.Activate();
    for (;;) pause();
  });
  Player survivor("survivor");
  ASSERT_TRUE(survivor.Activate());
  ASSERT_TRUE(WaitFor([&] { return survivor.Connect("dying:out", "survivor:in"); }));
  EXPECT_TRUE(survivor.PlaysOn(100));
}

// It holds all connections of its parent.
TEST(DeadClients, MayLeaveAChild) {
  TestServer server(256, MINUTE);
  // The mapping is shared, so the number that the parent stores after its fork can be read here.
  auto* const child = static_cast<std::atomic<pid_t>*>(
      mmap(nullptr, sizeof(pid_t), PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS, -1, 0));
  Process parent([child] {
    Player player("parent");
    player.Activate();
    const pid_t pid = fork();
    if (pid > 0) *child = pid;
    for (;;) pause();
  });
  ASSERT_TRUE(WaitFor([&] { return *child > 0; }));
  // The child still holds copies of the parent's descriptors, so its sockets don't close; the
  // client must be found dead without that.
  parent.End(SIGKILL);
  Player again("parent");
  EXPECT_TRUE(again.Activate() && again.PlaysOn());
  kill(*child, SIGKILL);
}

// The speakers' driver and the graph's end both wait for it.
TEST(DeadClients, HangingOneCostsASingleTimeOut) {
  TestServer server(256, 5000);
  Victim victim("victim");
  Player survivor("survivor");
  ASSERT_TRUE(survivor.Activate());
  ASSERT_TRUE(WaitFor([&] { return survivor.Connect("victim:out", "alsa_pcm:playback_1"); }));
  ASSERT_TRUE(survivor.PlaysOn());
  const jack_nframes_t before = jack_last_frame_time(survivor);
  victim.Hang();
  EXPECT_TRUE(survivor.PlaysOn(10));
  // At 48000 frames a second this allows 9.5 seconds, or 456000 frames. One time-out of 5 seconds
  // fits, two would take 480000.
  EXPECT_LT(jack_last_frame_time(survivor) - before, 9.5 * 48000);
}

TEST(DeadClients, MayHangInANotice) {
  TestServer server;
  static house::Gate hangs;
  const Process deaf([] {
    Player player("deaf");
    const auto hang = [](void*) -> int {
      hangs.Open();
      for (;;) pause();
    };
    jack_set_graph_order_callback(player, hang, nullptr);
    player.Activate();
    for (;;) pause();
  });
  Player survivor("survivor");
  ASSERT_TRUE(survivor.Activate());
  ASSERT_TRUE(WaitFor([&] { return survivor.Connect("deaf:out", "survivor:in"); }));
  // From here the client is known to be stuck in its callback and will answer no further notice.
  hangs.Wait();
  Player newcomer("newcomer");
  EXPECT_TRUE(newcomer.Activate() && newcomer.PlaysOn());
  // The connection must fail, as the ports of a client that was given up are gone.
  EXPECT_FALSE(survivor.Connect("deaf:out", "newcomer:in")) << "it should have been given up";
}

// As one that loads its samples anew.
TEST(DeadClients, MayOnlyBeSlow) {
  TestServer server;
  static house::Gate loaded;
  const Process slow([] {
    Player player("slow", [](auto, float* out, jack_nframes_t frames) {
      std::fill_n(out, frames, 1.0f);
      return 0;
    });
    const auto load = [](jack_nframes_t, void*) {
      loaded.Wait();
      return 0;
    };
    jack_set_buffer_size_callback(player, load, nullptr);
    player.Activate();
    for (;;) pause();
  });
  std::atomic<int> heard = 0;
  Player survivor("survivor", [&](const float* in, auto...) {
    heard += in[0] == 1;
    return 0;
  });
  ASSERT_TRUE(survivor.Activate());
  ASSERT_TRUE(WaitFor([&] { return survivor.Connect("slow:out", "survivor:in"); }));
  ASSERT_TRUE(WaitFor([&] { return heard > 0; }));
  EXPECT_EQ(jack_set_buffer_size(survivor, 512), 0);
  // The gate opens 200 ms later from another thread, while this one is busy bringing in the
  // newcomer.
  std::thread still_loading([] {
    usleep(200'000);
    loaded.Open();
  });
  Player newcomer("newcomer");  // of whom it must know
  still_loading.join();
  // Twenty more periods with its ones prove that the slow client is still connected and plays
  // again.
  EXPECT_TRUE(WaitFor([&, from = heard.load()] { return heard - from >= 20; }));
}

TEST(DeadClients, LeaveNoFreewheelBehind) {
  TestServer server;
  Player survivor("survivor");
  static std::atomic<bool> freewheel = false;
  jack_set_freewheel_callback(
      survivor, [](int on, void*) { freewheel = on; }, nullptr);
  ASSERT_TRUE(survivor.Activate());
  Process exporter([] {
    Player player("exporter");
    // It is never switched off by its owner, so the server has to do that when the process is
    // killed.
    jack_set_freewheel(player, 1);
    for (;;) pause();
  });
  ASSERT_TRUE(WaitFor([] { return freewheel.load(); }));
  exporter.End(SIGKILL);
  EXPECT_TRUE(WaitFor([] { return !freewheel; }));
  EXPECT_TRUE(survivor.PlaysOn());
}

TEST(DeadClients, MayOnlyHaveBeenStopped) {
  TestServer server(256, MINUTE);
  Victim victim("victim");
  std::atomic<int> heard = 0, silent = 0, wrong = 0;
  Player survivor("survivor", [&](const float* in, auto, auto) {
    // The sample is read once and then judged, or one period could pass for neither 1 nor 0.
    const float sample = in[0];  // The victim may go on between two looks.
    (sample == 1 ? heard : sample == 0 ? silent : wrong)++;
    return 0;
  });
  ASSERT_TRUE(survivor.Activate());
  ASSERT_TRUE(WaitFor([&] { return survivor.Connect("victim:out", "survivor:in"); }));
  // The count at the time of the call is the start, so only 20 new periods satisfy it, not old
  // ones.
  const auto grows = [](const std::atomic<int>& count) {
    return WaitFor([&count, from = count.load()] { return count - from >= 20; });
  };
  // Changes that the stopped client misses and has to catch up with; the first round has none, for
  // comparison.
  const std::function<void()> meanwhile[] = {
      [] {},
      [&] { EXPECT_EQ(jack_set_buffer_size(survivor, 512), 0); },
      [&] { EXPECT_EQ(jack_set_freewheel(survivor, 1), 0); },
      [&] { EXPECT_EQ(jack_set_freewheel(survivor, 0), 0); },
      [] { Player visitor("visitor"); },
  };
  for (const auto& change : meanwhile) {
    // From the second round on, this also shows that the victim came back after the change before
    // it.
    EXPECT_TRUE(grows(heard));
    victim.Signal(SIGSTOP);
    EXPECT_TRUE(grows(silent));
    change();
    EXPECT_TRUE(grows(silent));
    victim.Signal(SIGCONT);
  }
  EXPECT_TRUE(grows(heard));
  // A 2 would mean that it played in a new length before it had dealt with the notice.
  EXPECT_EQ(wrong, 0);
}

TEST(DeadClients, MayBeStoppedForTooLong) {
  TestServer server;
  Victim victim("victim");
  Player survivor("survivor");
  ASSERT_TRUE(survivor.Activate());
  ASSERT_TRUE(WaitFor([&] { return survivor.Connect("victim:out", "survivor:in"); }));
  // A stopped process reads nothing, so its notices pile up.
  victim.Signal(SIGSTOP);
  // More notices than it has room for.
  for (int i = 0; i < 500; i++) {
    jack_port_t* const port = jack_port_register(survivor, "more", JACK_DEFAULT_AUDIO_TYPE, 0, 0);
    ASSERT_EQ(jack_port_unregister(survivor, port), 0);
  }
  jack_port_t* const in = jack_port_by_name(survivor, "survivor:in");
  // The connection vanishes when the server gives the victim up, although its process still
  // exists.
  EXPECT_TRUE(WaitFor([&] { return !jack_port_connected(in); }));
  EXPECT_TRUE(survivor.PlaysOn());
}

}  // namespace

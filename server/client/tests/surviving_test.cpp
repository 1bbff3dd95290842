// Clients that end in every way, and servers that do.

#include <gtest/gtest.h>
#include <sys/mman.h>

#include <deque>
#include <fstream>
#include <mutex>
#include <thread>

#include "client/tests/test_server.h"

namespace {

/// What the library reports while this object lives.
class Errors {
 public:
  Errors() {
    Text().clear();
    jack_set_error_function([](const char* text) {
      static std::mutex lock;
      const std::lock_guard guard(lock);
      Text() += std::string(text) + "\n";
    });
  }
  ~Errors() { jack_set_error_function(nullptr); }
  static std::string& Text() {
    static std::string text;
    return text;
  }
};

}  // namespace

TEST(Surviving, WithoutServer) {
  const Errors errors;
  jack_status_t status = {};
  EXPECT_EQ(jack_client_open("x", JackNullOption, &status), nullptr);
  EXPECT_EQ(status, JackFailure);
  EXPECT_EQ(jack_client_open("x", JackLoadName, &status), nullptr);
  EXPECT_EQ(status, JackFailure | JackInvalidOption);
  jack_port_t* const port = jack_port_by_id(nullptr, 1);
  EXPECT_EQ(jack_port_name(port), nullptr);
  EXPECT_EQ(jack_port_get_buffer(port, 64), nullptr);
  EXPECT_EQ(jack_port_connected(port), -1);
  EXPECT_EQ(jack_port_name(jack_port_by_id(nullptr, 600)), nullptr);
  EXPECT_EQ(jack_activate(nullptr), -1);
  EXPECT_NE(errors.Text().find("jack_port_name called with an incorrect port 600"),
            std::string::npos);
  EXPECT_NE(errors.Text().find("jack_activate called with a NULL client"), std::string::npos);
}

// As a library that was installed long ago may find it: its records begin with another number.
TEST(Surviving, ServerOfAnotherVersion) {
  TestServer server;
  for (const char* record : {"/dev/shm/jack-0", "/dev/shm/jack-1"}) {
    std::fstream(record).write("old", 4);
  }
  const Errors errors;
  EXPECT_EQ(jack_client_new("old"), nullptr);
  EXPECT_EQ(errors.Text().find("The running audio server and this program's client library don't"),
            0u)
      << errors.Text();
}

// Their requests are there before the server has started.
TEST(Surviving, ImpatientClients) {
  std::deque<Process> programs;
  for (int i = 0; i < 4; i++) {
    programs.emplace_back([] {
      constexpr sockaddr_un ADDRESS = {.sun_family = AF_UNIX, .sun_path = "/dev/shm/jack_0"};
      const char request[69] = {22, 0, 0, 0, 'x'};
      for (int opened = 0; opened < 20;) {
        const int fd = socket(AF_UNIX, SOCK_STREAM, 0);
        if (connect(fd, reinterpret_cast<const sockaddr*>(&ADDRESS), sizeof(ADDRESS)) == 0) {
          opened += write(fd, request, sizeof(request)) > 0;
        } else {
          close(fd);
        }
      }
      pause();
    });
  }
  TestServer server;
  Player player("player");
  EXPECT_TRUE(player.Activate() && player.PlaysOn());
}

TEST(Surviving, ClientsOutliveTheirServer) {
  for (const int signal : {SIGTERM, SIGKILL}) {
    TestServer server;
    Player one("one");
    Player two("two");
    ASSERT_TRUE(one.Activate() && two.Activate() && one.PlaysOn());
    server.End(signal);
    EXPECT_TRUE(WaitFor([&] { return one.ShutDowns() == 1 && two.ShutDowns() == 1; }));
    {
      const Errors errors;
      EXPECT_LT(jack_connect(one, "one:out", "two:in"), 0);
      one.Close();
      EXPECT_EQ(one.ShutDowns(), 1);
    }

    // The other one stays open on the dead server while the process plays on the next.
    TestServer next(512);
    Player again("again");
    ASSERT_TRUE(again.Activate() && again.PlaysOn());
    EXPECT_EQ(jack_get_buffer_size(again), 512u);
    EXPECT_EQ(jack_get_buffer_size(two), 256u);
    const Errors errors;
    two.Close();
    EXPECT_TRUE(again.PlaysOn());
    EXPECT_EQ(two.ShutDowns(), 1);
  }
}

/// The server's time-out, as in TestServer.
class Others : public testing::TestWithParam<int> {};
INSTANTIATE_TEST_SUITE_P(Surviving, Others, testing::Values(0, 500));

TEST_P(Others, PlayOnWhateverAClientDoes) {
  TestServer server(1024, GetParam());
  auto* const hang = static_cast<std::atomic<bool>*>(
      mmap(nullptr, 1, PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS, -1, 0));
  const auto victim = [hang](const char* name) {
    return [=] {
      Player player(name, [=](auto...) {
        while (*hang && std::string(name) == "hanging") pause();
        return 0;
      });
      player.Activate();
      pause();
    };
  };
  Process killed(victim("killed"));
  Process stopped(victim("stopped"));
  Process hanging(victim("hanging"));
  // Periods that came too late to say that the one before waited for nobody.
  jack_nframes_t last = 0, in_time = 0;
  std::atomic<int> late = 0;
  Player innocent("innocent", [&](auto...) {
    const jack_nframes_t now = jack_last_frame_time(innocent);
    late += last > 0 && now - last > in_time;
    last = now;
    return 0;
  });
  // Without real-time scheduling the server waits half a second, and a busy machine may come late.
  in_time = GetParam() == 0 && jack_is_realtime(innocent) ? 1024 : 12'000;
  ASSERT_TRUE(innocent.Activate());
  for (const char* port : {"killed:out", "stopped:out", "hanging:out"}) {
    EXPECT_TRUE(WaitFor([&] { return innocent.Connect(port, "innocent:in"); }));
  }
  ASSERT_TRUE(innocent.PlaysOn(20));

  killed.End(SIGKILL);
  EXPECT_TRUE(innocent.PlaysOn(20));
  EXPECT_TRUE(WaitFor([&] { return !jack_port_by_name(innocent, "killed:out"); }));

  // The others wait for it once or twice, not in every period.
  const auto late_periods = [&] {
    const int before = late;
    EXPECT_TRUE(innocent.PlaysOn(50));
    return late - before;
  };
  stopped.Signal(SIGSTOP);
  EXPECT_LT(late_periods(), 25);
  *hang = true;
  EXPECT_LT(late_periods(), 25);
  EXPECT_EQ(innocent.ShutDowns(), 0);
  stopped.End(SIGKILL);
}

// It has all that its parent had open in that moment.
TEST(Surviving, ProgramsThatForkWhileTheyOpenAClient) {
  TestServer server;
  const Player other("other");  // the server has accepted all connections before
  server.Signal(SIGSTOP);
  siginfo_t stopped;
  ASSERT_EQ(waitid(P_ALL, 0, &stopped, WSTOPPED), 0);
  std::thread opening([] { Player player("player"); });
  EXPECT_TRUE(WaitFor([] { return access("/dev/shm/jack_player", F_OK) == 0; }));
  const Process helper([] { pause(); });
  server.Signal(SIGCONT);
  opening.join();
  EXPECT_NO_THROW(Player("player")) << "the name is still taken";
}

TEST(Surviving, SixHundredClientsInARow) {
  TestServer server(32);
  for (int i = 0; i < 600; i++) {
    jack_client_t* const client = jack_client_new("again");
    ASSERT_NE(client, nullptr) << i;
    if (i % 10 == 0) {
      ASSERT_EQ(jack_activate(client), 0) << i;
    }
    ASSERT_EQ(jack_client_close(client), 0) << i;
  }
}

TEST(Surviving, CallbacksMayCloseTheirClient) {
  TestServer server;
  Player innocent("innocent");
  ASSERT_TRUE(innocent.Activate());

  // By their answer: the client has left, and is closed once more.
  Player leaving("leaving", [](auto...) { return 1; });
  ASSERT_TRUE(leaving.Activate());
  EXPECT_TRUE(WaitFor([&] { return !jack_port_by_name(innocent, "leaving:in"); }));
  EXPECT_EQ(leaving.Periods(), 1);
  leaving.Close();
  EXPECT_EQ(leaving.ShutDowns(), 0);

  // By the function, in the real-time thread.
  std::atomic<bool> closed = false;
  Player closing("closing", [&](auto...) {
    closing.Close();
    closed = true;
    return 0;
  });
  ASSERT_TRUE(closing.Activate());
  EXPECT_TRUE(WaitFor([&] { return closed.load(); }));

  // And in the thread that hears the server, when that has gone.
  ASSERT_TRUE(innocent.PlaysOn());
  jack_client_t* const handle = innocent;
  innocent.on_shutdown = [&] { innocent.Close(); };
  const Errors errors;
  server.End(SIGKILL);
  EXPECT_TRUE(WaitFor([&] { return innocent.ShutDowns() == 1 && !innocent; }));
  EXPECT_EQ(jack_client_close(handle), -1);  // A second time does nothing.
}

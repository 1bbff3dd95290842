#include <gtest/gtest.h>
#include <sys/socket.h>

#include <deque>
#include <filesystem>
#include <random>
#include <thread>

#include "common/client_interface.h"
#include "common/control.h"
#include "common/files.h"
#include "common/sockets.h"
#include "core/notify_channel.h"
#include "core/server_start.h"
#include "support/process.h"

using house::Gate;
using house::Process;

namespace {

/// A client as the server sees it: a connection for requests, and a notification socket that
/// answers. It plays nothing, and may send anything.
class RawClient {
 public:
  explicit RawClient(const std::string& name) : name_(name) {
    EXPECT_EQ(requests.Connect(SERVER_DIR, 0), 0);
    EXPECT_EQ(listener_.Bind(SERVER_DIR, name.c_str(), 0), 0);
    thread_ = std::thread([this] { AnswerNotifications(); });
    JackClientOpenResult opened;
    EXPECT_EQ(Ask(JackClientOpenRequest(name.c_str()), &opened), 0);
    if (opened.fResult != 0) {
      listener_.Shutdown();
      return;
    }
    EXPECT_EQ(opened.fProtocolVersion, 0u);
    EXPECT_EQ(jack_initialize_shm_client(), 0);
    record_.index = static_cast<int16_t>(opened.fSharedClient);
    engine_.index = static_cast<int16_t>(opened.fSharedEngine);
    EXPECT_EQ(jack_attach_shm(&record_) + jack_attach_shm(&engine_), 0);
    refnum = static_cast<const JackClientControl*>(jack_shm_addr(&record_))->fRefNum;
  }
  ~RawClient() {
    requests.Close();  // the server then closes the other connection
    thread_.join();
    jack_release_shm(&record_);
    jack_release_shm(&engine_);
  }

  /// Fills its own record, to the end of the page, and what the server tells about itself.
  void WriteNonsense() {
    memset(jack_shm_addr(&record_), 0x7f, 4096);
    auto* engine = static_cast<JackEngineControl*>(jack_shm_addr(&engine_));
    memset(static_cast<void*>(static_cast<JackEngineSettings*>(engine)), 0x7f,
           sizeof(JackEngineSettings));
  }

  template <typename Request, typename Result>
  int Ask(Request request, Result* result) {
    EXPECT_EQ(request.Write(&requests), 0);
    EXPECT_EQ(result->Read(&requests), 0);
    return result->fResult;
  }
  template <typename Request>
  int Ask(Request request) {
    JackResult result;
    return Ask(request, &result);
  }

  /// The new port's index, or NO_PORT.
  jack_port_id_t RegisterPort(const std::string& port, int as_refnum,
                              unsigned flags = JackPortIsOutput) {
    JackPortRegisterResult result;
    Ask(JackPortRegisterRequest(as_refnum, (name_ + ":" + port).c_str(), "audio", flags, 0),
        &result);
    return result.fPortIndex;
  }
  bool IsServed() {
    const jack_port_id_t port = RegisterPort("proof", refnum);
    return port != NO_PORT && Ask(JackPortUnRegisterRequest(refnum, port)) == 0;
  }

  JackClientSocket requests;
  int refnum = -1;

 private:
  void AnswerNotifications() {
    const auto socket = listener_.Accept();
    listener_.Close();
    JackClientNotification notification;
    while (socket && notification.Read(socket.get()) == 0) {
      JackResult result;
      result.fResult = 0;
      if (notification.fSync) {
        result.Write(socket.get());
      }
    }
  }

  const std::string name_;
  jack_shm_info_t record_, engine_;
  JackServerSocket listener_;
  std::thread thread_;
};

/// The server runs in a process of its own, so that the clients here are strangers to it. It must
/// still be well at the end of each test.
class RequestsTest : public testing::Test {
 protected:
  void SetUp() override { started_.Wait(); }
  void TearDown() override {
    EXPECT_TRUE(RawClient("last").IsServed());
    end_.Open();
    EXPECT_EQ(server_.Wait(), 0);
    for (const auto& file : std::filesystem::directory_iterator(SERVER_DIR)) {
      const std::string name = file.path().filename();
      EXPECT_TRUE(name == "jack-shm-registry" || !name.starts_with("jack")) << name;
    }
  }

 private:
  int Serve() {
    ServerOptions options;
    options.sync = true;
    options.memoryLock = false;
    options.driver = {"timer", "-p", "256"};
    const int result = JackServerGlobals::Start(options);
    started_.Open();
    end_.Wait();
    JackServerGlobals::Stop();
    return result;
  }

  Gate started_, end_;
  Process server_{[this] { return Serve(); }};
};

TEST_F(RequestsTest, ClientCanOnlyHarmItself) {
  RawClient good("good"), bad("bad");
  const jack_port_id_t port = good.RegisterPort("out", good.refnum);
  ASSERT_NE(port, NO_PORT);
  const jack_port_id_t own = bad.RegisterPort("out", bad.refnum);

  for (const int refnum : {0, 1, 2, good.refnum, -1, 63, 64, 1 << 30}) {
    EXPECT_EQ(bad.Ask(JackActivateRequest(refnum)), -1);
    EXPECT_EQ(bad.Ask(JackDeactivateRequest(refnum)), -1);
    EXPECT_EQ(bad.Ask(JackClientCloseRequest(refnum)), -1);
    EXPECT_EQ(bad.Ask(JackReleaseTimebaseRequest(refnum)), -1);
    EXPECT_EQ(bad.Ask(JackSetTimebaseCallbackRequest(refnum, 0)), -1);
    EXPECT_EQ(bad.Ask(JackPortUnRegisterRequest(refnum, port)), -1);
    EXPECT_EQ(bad.RegisterPort("x", refnum), NO_PORT);
  }
  EXPECT_EQ(bad.Ask(JackPortUnRegisterRequest(bad.refnum, port)), -1);
  for (const jack_port_id_t wrong : {0u, 512u, 600u, EMPTY, NO_PORT, ALL_PORTS, ~0u}) {
    EXPECT_EQ(bad.Ask(JackPortUnRegisterRequest(bad.refnum, wrong)), -1);
    EXPECT_EQ(bad.Ask(JackPortConnectRequest(bad.refnum, own, wrong)), -1);
    EXPECT_EQ(bad.Ask(JackPortConnectRequest(bad.refnum, wrong, own)), -1);
    EXPECT_EQ(bad.Ask(JackPortDisconnectRequest(bad.refnum, wrong, own)), -1);
  }
  EXPECT_EQ(bad.Ask(JackPortDisconnectRequest(bad.refnum, own, ALL_PORTS)), 0);
  EXPECT_EQ(bad.Ask(JackSetBufferSizeRequest(0)), -1);
  EXPECT_EQ(bad.Ask(JackSetBufferSizeRequest(8193)), -1);

  JackClientOpenResult opened;
  EXPECT_EQ(bad.Ask(JackClientOpenRequest("second"), &opened), -1);
  JackPortConnectNameRequest unterminated(bad.refnum, "bad:out", "good:in");
  memset(unterminated.fDst, 'x', sizeof(unterminated.fDst));
  EXPECT_EQ(bad.Ask(unterminated), -1);

  // Notices that only the server's driver may send: no answer comes, and nothing happens.
  for (const int refnum : {0, good.refnum}) {
    JackClientNotificationRequest(refnum, kDeadClient, 0).Write(&bad.requests);
    JackClientNotificationRequest(refnum, kZombifyClient, 0).Write(&bad.requests);
  }
  JackRequest(9).Write(&bad.requests);  // a reserved type is passed over

  EXPECT_TRUE(bad.IsServed());
  EXPECT_EQ(good.Ask(JackPortUnRegisterRequest(good.refnum, port)), 0);
}

TEST_F(RequestsTest, NobodyBelievesWhatAClientWritesIntoSharedRecords) {
  RawClient good("good"), liar("liar"), hanging("hanging");
  const jack_port_id_t out = liar.RegisterPort("out", liar.refnum);
  ASSERT_EQ(good.Ask(JackActivateRequest(good.refnum)), 0);
  ASSERT_EQ(hanging.Ask(JackActivateRequest(hanging.refnum)), 0);
  liar.WriteNonsense();
  hanging.WriteNonsense();
  // It isn't in the graph: the others would wait for it.
  EXPECT_EQ(good.Ask(JackPortConnectRequest(good.refnum, out,
                                            good.RegisterPort("in", good.refnum, JackPortIsInput))),
            -1);
  // A cycle without the hanging client.
  EXPECT_EQ(liar.Ask(JackActivateRequest(liar.refnum)), 0);
  EXPECT_EQ(good.Ask(JackSetFreeWheelRequest(1)), 0);
}

TEST_F(RequestsTest, NothingIsDoneBeforeOpen) {
  JackClientSocket stranger;
  ASSERT_EQ(stranger.Connect(SERVER_DIR, 0), 0);
  JackResult result;
  JackSetBufferSizeRequest(64).Write(&stranger);
  EXPECT_EQ(result.Read(&stranger), 0);
  EXPECT_EQ(result.fResult, -1);
  JackActivateRequest(-1).Write(&stranger);
  EXPECT_EQ(result.Read(&stranger), 0);
  EXPECT_EQ(result.fResult, -1);
}

TEST_F(RequestsTest, HalfARequestHoldsUpNobody) {
  RawClient slow("slow"), other("other");
  const jack_port_id_t port = slow.RegisterPort("out", slow.refnum);
  JackPortUnRegisterRequest request(slow.refnum, port);
  const int words[] = {request.fType, request.fRefNum, static_cast<int>(request.fPortIndex)};
  slow.requests.Write(words, 2);
  EXPECT_TRUE(other.IsServed());
  slow.requests.Write(reinterpret_cast<const char*>(words) + 2, 5);
  EXPECT_TRUE(other.IsServed());
  slow.requests.Write(reinterpret_cast<const char*>(words) + 7, 5);
  JackResult result;
  EXPECT_EQ(result.Read(&slow.requests), 0);
  EXPECT_EQ(result.fResult, 0);
}

TEST_F(RequestsTest, FloodsEndTheFlooderOnly) {
  RawClient other("other");
  {
    // It never reads its answers.
    RawClient flooder("flooder");
    while (JackSetBufferSizeRequest(0).Write(&flooder.requests) == 0) {
    }
  }
  EXPECT_TRUE(other.IsServed());
  std::vector<std::unique_ptr<JackClientSocket>> idle;
  for (int i = 0; i < 400; ++i) {
    idle.push_back(std::make_unique<JackClientSocket>());
    ASSERT_EQ(idle.back()->Connect(SERVER_DIR, 0), 0);
  }
  EXPECT_TRUE(other.IsServed());
  EXPECT_TRUE(RawClient("newcomer").IsServed());
}

// A program that is about to open its client looks like them.
TEST_F(RequestsTest, TheOldestIdleConnectionMakesRoom) {
  std::deque<JackClientSocket> idle(220);
  JackClientSocket innocent;
  for (int i = 0; i < 220; ++i) {
    ASSERT_EQ(idle[i].Connect(SERVER_DIR, 0), 0);
    if (i == 200) {
      ASSERT_EQ(innocent.Connect(SERVER_DIR, 0), 0);
    }
  }
  JackResult result;
  EXPECT_EQ(JackActivateRequest(-1).Write(&innocent), 0);
  EXPECT_EQ(result.Read(&innocent), 0);
}

TEST_F(RequestsTest, SurvivesNoise) {
  // Bytes of a request by type.
  constexpr int kSizes[] = {4, 306, 12, 16, 16, 4, 8, 8, 4,  4, 4,   4,   8,  12,
                            4, 4,   4,  4,  4,  4, 8, 8, 69, 8, 522, 522, 16, 4};
  std::mt19937 random(1);
  const auto any = [&random](int end) { return static_cast<int>(random() % end); };
  for (int round = 0; round < 6; ++round) {
    RawClient client("noise" + std::to_string(round));
    for (int i = 0; i < 300; ++i) {
      // Mostly its own refnum, then small numbers or bytes of any kind; the last one is cut off.
      int words[131];
      do {
        words[0] = any(28);
        // Freewheel waits 10 s for those who don't play.
      } while (words[0] == JackRequest::kSetFreeWheel || words[0] == JackRequest::kClientClose);
      words[1] = any(8) == 0 ? any(70) - 3 : client.refnum;
      const bool small = any(2) == 0;
      for (int w = 2; w < 131; ++w) {
        words[w] = small ? any(520) : static_cast<int>(random());
      }
      const int size = kSizes[words[0]] - (i == 299 ? 3 : 0);
      ASSERT_EQ(send(client.requests.GetFd(), words, size, MSG_NOSIGNAL), size);
    }
    // The server hangs up when it has carried out everything.
    shutdown(client.requests.GetFd(), SHUT_WR);
    char answers[1000];
    while (recv(client.requests.GetFd(), answers, sizeof(answers), 0) > 0) {
    }
  }
}

/// A client that hears the server's notices and answers when the test says so.
class NotifyChannelTest : public testing::Test {
 protected:
  NotifyChannelTest() {
    EXPECT_EQ(listener_.Bind(SERVER_DIR, "client", 0), 0);
    EXPECT_EQ(channel_.Open("client"), 0);
    client_ = listener_.Accept();
  }

  /// What the server takes for the answer.
  int Ask(NotificationType event = kBufferSizeCallback, bool sync = true) {
    int result = 7;
    channel_.ClientNotify(3, "x", event, sync, 64, &result);
    return result;
  }
  void Hear() {
    JackClientNotification notice;
    EXPECT_EQ(notice.Read(client_.get()), 0);
  }
  void Answer(int value) {
    JackResult answer;
    answer.fResult = value;
    EXPECT_EQ(answer.Write(client_.get()), 0);
  }

 private:
  JackServerSocket listener_;
  JackSocketNotifyChannel channel_;
  std::unique_ptr<JackClientSocket> client_;
};

TEST_F(NotifyChannelTest, WhoWasLateOnceIsWaitedForWhenItHasAnswered) {
  constexpr int kQuestions = 200;  // a wait for each would outlast the test
  for (const NotificationType event : {kBufferSizeCallback, kStartFreewheel}) {
    for (int i = 0; i < kQuestions; i++) {
      EXPECT_EQ(Ask(event), NO_ANSWER);
      Hear();
    }
    for (int i = 0; i < kQuestions; i++) {
      Answer(11);
    }
    std::thread slow([this] {
      for (const int answer : {22, 33}) {
        Hear();
        usleep(100'000);  // as one that loads its samples anew
        Answer(answer);
      }
    });
    EXPECT_EQ(Ask(event), 22);
    EXPECT_EQ(Ask(event), 33);
    slow.join();
  }
  EXPECT_EQ(Ask(kBufferSizeCallback, false), 0);
}

// An export would lack it, and a newcomer have it thrown out.
TEST_F(NotifyChannelTest, WhoIsLateIsWaitedForWhereItIsNeeded) {
  EXPECT_EQ(Ask(), NO_ANSWER);
  EXPECT_EQ(Ask(), NO_ANSWER);
  std::thread slow([this] {
    for (const int answer : {11, 22, 33}) {
      Hear();
      usleep(answer == 22 ? 6'000'000 : 0);  // longer than the first question was waited for
      Answer(answer);
    }
  });
  EXPECT_EQ(Ask(kStartFreewheel), 33);
  slow.join();
}

// The child has the connection, but nobody who answers.
TEST(NotifyChannel, HangsUpOnAProcessThatHasOnlyLeftAChild) {
  Gate end;
  Process parent([&end] {
    JackServerSocket listener;
    listener.Bind(SERVER_DIR, "parent", 0);
    if (fork() == 0) {
      end.Wait();
    }
    _exit(0);  // and leaves the socket's file
  });
  parent.Wait();
  JackSocketNotifyChannel channel;
  EXPECT_EQ(channel.Open("parent"), 0);
  int result = 0;
  channel.ClientNotify(3, "x", kBufferSizeCallback, true, 64, &result);
  EXPECT_EQ(result, -1);
  EXPECT_EQ(channel.GetProcess(), 0);
  end.Open();
}

}  // namespace

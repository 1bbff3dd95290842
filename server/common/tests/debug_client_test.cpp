/*
 * Runs a debug client around a stub that answers success and checks the text the wrapper leaves in
 * its log file. Log gives each test a fresh directory as working directory, lets the test's lambda
 * use the client after Open, destroys the client and then returns the file's text. One test makes
 * a clean session and must find no "!!!"; the other makes one mistake after another and looks for
 * the sentence that names each.
 */
#include "common/debug_client.h"

#include <gmock/gmock.h>

#include <filesystem>
#include <fstream>
#include <iterator>

using testing::AllOf;
using testing::HasSubstr;
using testing::Not;

namespace {

/// Does nothing and says that it worked.
class IdleClient : public JackClient {
 public:
  int Open(const char*) override { return 0; }
  int Close() override { return 0; }
  JackGraphManager* GetGraphManager() const override { return nullptr; }
  JackEngineControl* GetEngineControl() const override { return nullptr; }
  JackClientControl* GetClientControl() const override { return nullptr; }
  int Activate() override { return 0; }
  int Deactivate() override { return 0; }
  // Counts up from 1, so the first port a test registers has the number 1 and the second 2. The
  // tests rely on these numbers in later calls.
  int PortRegister(const char*, const char*, unsigned long, unsigned long) override {
    return ++ports;
  }
  int PortUnRegister(jack_port_id_t) override { return 0; }
  // A result other than 0, so that a test can see it both handed through to the caller and named
  // in the log. The overload with port numbers answers 0.
  int PortConnect(const char*, const char*) override { return 17; }
  int PortConnect(jack_port_id_t, jack_port_id_t) override { return 0; }
  int ports = 0;
};

/// What the log says about a client that `use` has used.
std::string Log(const std::function<void(JackClient&)>& use) {
  const auto home = std::filesystem::current_path();
  std::string folder = std::filesystem::temp_directory_path() / "debug-client-XXXXXX";
  // mkdtemp replaces the X's inside `folder` itself, so from here on the string names the real
  // directory. The working directory must change before the client exists, because the log file is
  // looked for there.
  std::filesystem::current_path(mkdtemp(folder.data()));
  {
    // The inner block ends the client's life before the file is read: by then the report about
    // ports and closing is written.
    JackDebugClient client(std::make_unique<IdleClient>());
    client.Open("me");
    use(client);
  }
  std::string log;
  for (const auto& file : std::filesystem::directory_iterator(folder)) {
    EXPECT_THAT(file.path().filename(), testing::StartsWith("JackClientDebug-me-"));
    std::ifstream stream(file.path());
    log.assign(std::istreambuf_iterator<char>(stream), {});
  }
  // Leaves the directory before it is removed; the next call of Log then starts from the old place
  // again.
  std::filesystem::current_path(home);
  std::filesystem::remove_all(folder);
  return log;
}

}  // namespace

TEST(DebugClient, OrderlyClient) {
  const std::string log = Log([](JackClient& client) {
    client.Activate();
    EXPECT_EQ(client.PortRegister("in", "", 0, 0), 1);
    EXPECT_EQ(client.PortConnect("other:out", "me:in"), 17);
    client.PortUnRegister(1);
    client.Deactivate();
    client.Close();
  });
  EXPECT_THAT(log, AllOf(HasSubstr("Open Client with name 'me'."),
                         HasSubstr("Connecting port other:out to me:in. "),
                         HasSubstr("try to do PortConnect but server return 17 ."),
                         HasSubstr("- Name : in\n- idport : 1\n- IsConnected : 1\n"),
                         HasSubstr("- Total number of instantiated port : 1\n")));
  EXPECT_THAT(log, Not(HasSubstr("!!!")));
}

TEST(DebugClient, EveryMistakeIsNamed) {
  const std::string log = Log([](JackClient& client) {
    // Comes before Activate on purpose, and neither 5 nor 6 was ever registered.
    client.PortConnect(5, 6);
    client.PortRegister("in", "", 0, 0);
    // Port 2 is not unregistered, which the final report must mention; port 1 is unregistered
    // twice and then connected.
    client.PortRegister("out", "", 0, 0);
    client.PortUnRegister(1);
    client.PortUnRegister(1);
    client.PortUnRegister(7);
    client.PortConnect(1, 5);
    client.Activate();
    client.Deactivate();
    // Two activations stand against one deactivation, and Close is left out, so the report
    // complains about both.
    client.Activate();
  });
  EXPECT_THAT(
      log,
      AllOf(HasSubstr("Trying to connect port  5 to  6 while the client has not been activated !"),
            HasSubstr("PortConnect : port was not found in debug database !"),
            HasSubstr("deregistering port 'in' that have already been unregistered !"),
            HasSubstr("port 7 was not previously registered !"),
            HasSubstr("Connecting port  1 previoulsy unregistered !"),
            HasSubstr("call activate a new time"), HasSubstr("not perform symetric activation"),
            HasSubstr("have not been closed with jack_client_close()"),
            HasSubstr("- IsUnregistrated : 0\n!!! WARNING !!! Port have not been")));
}

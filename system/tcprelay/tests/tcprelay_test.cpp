#include <gmock/gmock.h>
#include <sys/socket.h>

#include <regex>
#include <thread>

#include "support/command.h"
#include "support/running_program.h"
#include "system/tcprelay/relay.h"

using house::FreePort;
using house::RunningProgram;
using testing::HasSubstr;
using testing::StartsWith;

namespace {

/// Connects to a port of this machine; waits until somebody listens there.
int Connect(const std::string& port) {
  int client = -1;
  house::WaitFor([&] {
    sockaddr_in address = {};
    address.sin_family = AF_INET;
    address.sin_port = htons(static_cast<uint16_t>(std::stoi(port)));
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    client = socket(AF_INET, SOCK_STREAM, 0);
    if (connect(client, reinterpret_cast<sockaddr*>(&address), sizeof address) == 0) return true;
    close(client);
    return false;
  });
  return client;
}

// Even calls that wait for everything return halfway when the process was stopped and goes on.

std::string Receive(int client, size_t size) {
  std::string bytes(size, '\0');
  size_t received = 0;
  while (received < size) {
    const ssize_t part = recv(client, &bytes[received], size - received, 0);
    if (part <= 0) break;
    received += part;
  }
  bytes.resize(received);
  return bytes;
}

/// False when the other side has gone.
bool Send(int client, const std::string& bytes) {
  for (size_t sent = 0; sent < bytes.size();) {
    const ssize_t part = send(client, &bytes[sent], bytes.size() - sent, MSG_NOSIGNAL);
    if (part <= 0) return false;
    sent += part;
  }
  return true;
}

}  // namespace

TEST(Tcprelay, SendsBackWhatComes) {
  const std::string port = FreePort(SOCK_STREAM);
  RunningProgram server("tcprelay -vv -p " + port);
  std::string sent;
  for (int i = 0; i < 3000; ++i) sent += static_cast<char>(i * 7);
  for (int i = 0; i < 3; ++i) {  // each connection has a process of its own
    const int client = Connect(port);
    ASSERT_EQ(write(client, sent.data(), sent.size()), 3000);
    EXPECT_TRUE(Receive(client, sent.size()) == sent);
    close(client);
  }
  EXPECT_TRUE(house::WaitFor([&] { return server.Count("disconnect ") == 3; }));
  const std::string output = server.Output();
  const std::string route = R"( from 127\.0\.0\.1:\d+ to 127\.0\.0\.1:)" + port + "\n";
  for (const std::string line : {"connect         ", "read  1460 bytes", "disconnect      "})
    EXPECT_TRUE(std::regex_search(output, std::regex(" *\\d+: " + line + route))) << output;
  EXPECT_THAT(output, HasSubstr("write 1460 bytes from 127.0.0.1:" + port + " to "));
}

TEST(Tcprelay, RelaysBothWays) {
  const std::string echo_port = FreePort(SOCK_STREAM);
  RunningProgram server("tcprelay -p " + echo_port);
  const int far = Connect(echo_port);  // it listens
  sockaddr_in target;
  socklen_t size = sizeof target;
  ASSERT_EQ(getpeername(far, reinterpret_cast<sockaddr*>(&target), &size), 0);
  close(far);

  int ends[2];
  ASSERT_EQ(socketpair(AF_UNIX, SOCK_STREAM, 0, ends), 0);
  house::Process relaying([&] {
    close(ends[0]);
    relay({ends[1], {}, {}}, target);
  });
  close(ends[1]);
  ASSERT_EQ(write(ends[0], "there and back", 14), 14);
  EXPECT_EQ(Receive(ends[0], 14), "there and back");
  close(ends[0]);
  EXPECT_EQ(relaying.Wait(), 0);
}

TEST(Tcprelay, RelaysToASideThatIsBusyWriting) {
  const int listener = socket(AF_INET, SOCK_STREAM, 0);
  ASSERT_EQ(listen(listener, 1), 0);
  sockaddr_in target;
  socklen_t size = sizeof target;
  ASSERT_EQ(getsockname(listener, reinterpret_cast<sockaddr*>(&target), &size), 0);
  int ends[2];
  ASSERT_EQ(socketpair(AF_UNIX, SOCK_STREAM, 0, ends), 0);
  house::Process relaying([&] {
    close(ends[0]);
    relay({ends[1], {}, {}}, target);
  });
  close(ends[1]);
  const int far = accept(listener, nullptr, nullptr);

  // More than all buffers on the way can hold.
  const std::string much(32 << 20, 'x');
  std::thread far_side([&] {
    EXPECT_TRUE(Send(far, much));
    EXPECT_TRUE(Receive(far, much.size()) == much);
    close(far);
  });
  std::thread writing([&] { EXPECT_TRUE(Send(ends[0], much)); });
  EXPECT_TRUE(Receive(ends[0], much.size()) == much);
  writing.join();
  far_side.join();
  EXPECT_EQ(relaying.Wait(), 0);
  close(ends[0]);
  close(listener);
}

TEST(Tcprelay, DoesNotRelayToItself) {
  const std::string port = FreePort(SOCK_STREAM);
  RunningProgram server("tcprelay -c -vv -p " + port);
  EXPECT_EQ(Receive(Connect(port), 1), "");
  EXPECT_TRUE(server.Says("disconnect "));
  EXPECT_EQ(server.Count("connect  "), 2) << server.Output();
}

TEST(Tcprelay, CommandLine) {
  const struct {
    const char *arguments, *output;
  } cases[] = {{"-p 80x", "bad: -p 80x\n1"},
               {"-p 65536", "bad: -p 65536\n1"},
               {"-V", "tcprelay: version 0.50"},
               {"-h", "usage: tcprelay [-V] [-v] [-h] [-D] [-c] [-p port]\n1"},
               {"-x", "usage: tcprelay [-V] [-v] [-h] [-D] [-c] [-p port]\n1"}};
  for (const auto& [arguments, output] : cases) {
    EXPECT_EQ(house::Run("tcprelay " + std::string(arguments) + "; printf $?").output, output);
  }
  const std::string port = FreePort(SOCK_STREAM);
  char octal[16];
  std::snprintf(octal, sizeof octal, "%#o", std::stoi(port));
  RunningProgram first("tcprelay -p " + std::string(octal));
  close(Connect(port));
  EXPECT_THAT(house::Run("tcprelay -p " + port).output, StartsWith("bind failed 98:"));
}

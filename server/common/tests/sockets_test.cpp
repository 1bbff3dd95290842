/*
 * Checks the server's and the client's sockets in one process, with a child where a server has to
 * die. A connection takes Bind, Connect and Accept in this order; after that, messages run between
 * the client and the accepted socket.
 */
#include "common/sockets.h"

#include <gtest/gtest.h>

#include <filesystem>
#include <thread>

#include "common/files.h"
#include "support/process.h"

using house::Gate;
using house::Process;

namespace {

TEST(SocketsTest, CarriesMessagesBothWays) {
  JackServerSocket server;
  JackClientSocket client;
  EXPECT_EQ(client.Connect(SERVER_DIR, "a/b", 0), -1);
  ASSERT_EQ(server.Bind(SERVER_DIR, "a/b", 0), 0);
  ASSERT_EQ(client.Connect(SERVER_DIR, "a/b", 0), 0);
  const auto accepted = server.Accept();
  ASSERT_TRUE(accepted);
  EXPECT_EQ(JackClientOpenRequest("me").Write(&client), 0);
  JackRequest header;
  JackClientOpenRequest request;
  // One Write is read in two steps: the header first, then the request's own fields.
  EXPECT_EQ(header.Read(accepted.get()), 0);
  EXPECT_EQ(request.Read(accepted.get()), 0);
  EXPECT_STREQ(request.fName, "me");
  EXPECT_EQ(server.Close(), 0);
  EXPECT_EQ(server.Close(), -1);
  // A file name can't contain a slash, so the one in "a/b" is written as %2F. Close removes the
  // file.
  EXPECT_FALSE(std::filesystem::exists("/dev/shm/jack_a%2Fb"));
}

TEST(SocketsTest, LateAnswerKeepsThePresetAndLostPeerFails) {
  JackServerSocket server;
  JackClientSocket client;
  ASSERT_EQ(server.Bind(SERVER_DIR, 7), 0);
  ASSERT_EQ(client.Connect(SERVER_DIR, 7), 0);
  auto accepted = server.Accept();
  // Nothing has been sent, so the read runs into the time-out. It returns 0 all the same;
  // TimedOut() tells the difference, and the preset -5 stays.
  client.SetReadTimeOut(1);
  JackResult result;
  result.fResult = -5;
  EXPECT_EQ(result.Read(&client), 0);
  EXPECT_TRUE(client.TimedOut());
  EXPECT_EQ(result.fResult, -5);

  // Two bytes and then the end of the connection: the result stays incomplete, which is an error
  // and no time-out.
  accepted->Write("ab", 2);
  accepted.reset();
  EXPECT_EQ(result.Read(&client), -1);
  EXPECT_FALSE(client.TimedOut());
  // Without a signal, which would end this process.
  EXPECT_EQ(result.Write(&client), -1);
}

TEST(SocketsTest, ReplacesADeadServersSocketOnly) {
  Gate bound;
  Process dying([&] {
    JackServerSocket server;
    server.Bind(SERVER_DIR, 0);
    bound.Open();
    pause();
    return 0;
  });
  bound.Wait();
  JackServerSocket server;
  // The file exists at both calls of Bind. What decides is whether its server still lives.
  EXPECT_EQ(server.Bind(SERVER_DIR, 0), -1);
  dying.End(SIGKILL);
  EXPECT_TRUE(std::filesystem::exists("/dev/shm/jack_0"));
  EXPECT_EQ(server.Bind(SERVER_DIR, 0), 0);
}

TEST(SocketsTest, ShutdownEndsWaits) {
  JackServerSocket server;
  JackClientSocket client;
  ASSERT_EQ(server.Bind(SERVER_DIR, 1), 0);
  ASSERT_EQ(client.Connect(SERVER_DIR, 1), 0);
  const auto accepted = server.Accept();
  std::thread listener([&] { EXPECT_FALSE(server.Accept()); });
  std::thread reader([&] {
    char byte;
    EXPECT_EQ(accepted->Read(&byte, 1), -1);
  });
  // The threads may not have begun to wait yet. Shutdown must work in either order, or the joins
  // would hang.
  server.Shutdown();
  accepted->Shutdown();
  listener.join();
  reader.join();
}

}  // namespace

/*
 * Drives a server tunnel and a client tunnel, joined back to back, with many connections at once
 * and with one that never reads. Peers make their bytes from position and seed and check them on
 * return, so nothing is stored. Afterwards the descriptors, threads and children must be back at
 * what Holdings counted before the first peer.
 */
#include <gmock/gmock.h>
#include <poll.h>

#include <array>
#include <filesystem>
#include <thread>

#include "peers.h"

namespace {

char ByteAt(size_t position, size_t seed) {
  return static_cast<char>((position + seed) * 0x9e3779b1 >> 13);
}

/// Sends that many bytes while it gets them back. False when others come, or the end.
bool Echoes(int socket, size_t size, size_t seed) {
  std::array<char, 5000> block;
  size_t sent = 0, received = 0;
  while (received < size) {
    // Room to write is asked for only while bytes remain to be sent; otherwise poll would return
    // at once, over and over.
    pollfd end = {socket, static_cast<short>(sent < size ? POLLIN | POLLOUT : POLLIN), 0};
    poll(&end, 1, -1);
    if (end.revents & POLLOUT) {
      const size_t length = std::min(block.size(), size - sent);
      for (size_t i = 0; i < length; ++i) block[i] = ByteAt(sent + i, seed);
      // It mustn't block here: a sender that waits for room reads nothing, and both ends could
      // wait forever. What didn't fit is made again from `sent`.
      const ssize_t part = send(socket, block.data(), length, MSG_DONTWAIT | MSG_NOSIGNAL);
      if (part > 0) sent += part;
    }
    if (end.revents & ~POLLOUT) {
      const ssize_t part = recv(socket, block.data(), block.size(), 0);
      if (part <= 0) return false;
      for (ssize_t i = 0; i < part; ++i)
        if (block[i] != ByteAt(received++, seed)) return false;
    }
  }
  return true;
}

/// What the tunnel's process holds: descriptors, threads, children.
std::array<size_t, 3> Holdings(const Tunnel& tunnel) {
  const std::string log = tunnel.Output();  // "... LOG5[PID:THREAD]: ..."
  const size_t begins = log.find('[') + 1;
  const std::string pid = log.substr(begins, log.find(':', begins) - begins);
  const auto count = [&](const std::string& folder) {
    std::error_code gone;
    const std::filesystem::directory_iterator entries("/proc/" + pid + folder, gone);
    return static_cast<size_t>(std::distance(begin(entries), end(entries)));
  };
  std::string children;
  std::getline(std::ifstream("/proc/" + pid + "/task/" + pid + "/children"), children);
  // The length of the line of process numbers, not their count; it serves for comparing and is 0
  // without children.
  return {count("/fd"), count("/task"), children.size()};
}

}  // namespace

TEST(SealpipeLoad, LosesNothingOfTheOthers) {
  // The first byte says whether the program leaves early. On a socket bash reads ~/.bashrc, too.
  const Tunnel server(
      "-l bash -- bash --norc -c 'read -n 1 k; [ $k = c ] && exec cat; exec head -c 50000'");
  const Tunnel client("-c -r " + At(server.port));
  const auto server_before = Holdings(server), client_before = Holdings(client);
  constexpr size_t SIZE = 300'000;
  std::vector<std::thread> peers;
  std::array<bool, 200> right = {};
  for (size_t i = 0; i < right.size(); ++i) {
    peers.emplace_back([&, i] {
      const int socket = Dial(client.port);
      Send(socket, i % 4 == 1 ? "h" : "c");
      // `head` returns 50000 of 300000 bytes, so a quarter of the peers must fail. Another quarter
      // leaves after half, every second one of these by a reset.
      right[i] = Echoes(socket, i % 4 == 3 ? SIZE / 2 : SIZE, i);
      if (i % 8 == 3) return Reset(socket);
      close(socket);
    });
  }
  for (std::thread& peer : peers) peer.join();
  for (size_t i = 0; i < right.size(); ++i) EXPECT_EQ(right[i], i % 4 != 1) << i;
  EXPECT_TRUE(house::WaitFor([&] { return Holdings(server) == server_before; }));
  EXPECT_TRUE(house::WaitFor([&] { return Holdings(client) == client_before; }));
}

TEST(SealpipeLoad, ForgetsThoseWhoNeverRead) {
  const Tunnel server("-l cat"), client("-c -r " + At(server.port));
  const int socket = Dial(client.port);
  // Until all is full on the way to the program and back.
  const std::string block(50'000, 'x');
  // Ends when there was no room for 100 ms.
  for (pollfd end = {socket, POLLOUT, 0}; poll(&end, 1, 100) > 0;)
    send(socket, block.data(), block.size(), MSG_DONTWAIT | MSG_NOSIGNAL);
  close(socket);
  EXPECT_TRUE(client.Says(" finished ("));
  EXPECT_TRUE(server.Says(" finished ("));
}

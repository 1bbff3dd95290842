/*
 * Checks the sending and the receiving end of Wirefeed as running programs, from the outside.
 * Audio goes in and out through a `TestClient`, while a `Wire` takes the place of the other end of
 * the line and reads or writes raw datagrams. Packets are built by hand here, with the byte order
 * and the cut through frames that the programs use, so a change of the format must be made here
 * too. Since programs start and run at their own pace, the tests wait for a port, a message or a
 * sound before they go on.
 */
#include <endian.h>
#include <gmock/gmock.h>
#include <sys/socket.h>

#include <bit>
#include <cstring>
#include <fstream>
#include <sstream>
#include <utility>

#include "support/command.h"
#include "support/running_program.h"
#include "tools/common/tests/test_client.h"

using house::WaitFor;
using testing::HasSubstr;

namespace {

/// A socket at one end of the line.
class Wire {
 public:
  // The address on the loopback interface serves both ways: `Listen` binds the socket to it,
  // `Send` makes it the destination.
  explicit Wire(const std::string& port) {
    address_.sin_family = AF_INET;
    address_.sin_port = htons(std::stoi(port));
    address_.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
  }
  ~Wire() { close(socket_); }

  bool Listen() {
    return bind(socket_, reinterpret_cast<const sockaddr*>(&address_), sizeof address_) == 0;
  }
  // Waits for a datagram. The room of 2000 bytes is more than a packet's 1032, so one that is too
  // long shows by its size instead of being cut to fit.
  std::string Receive() {
    std::string packet(2000, '\0');
    packet.resize(recv(socket_, packet.data(), packet.size(), 0));
    return packet;
  }
  // The system gives an unbound socket a port with its first datagram, and the socket keeps it.
  // The receiver tells streams apart by that port, so each `Wire` counts as a sender of its own.
  void Send(const std::string& packet) {
    sendto(socket_, packet.data(), packet.size(), 0, reinterpret_cast<const sockaddr*>(&address_),
           sizeof address_);
  }

 private:
  const int socket_ = socket(AF_INET, SOCK_DGRAM, 0);
  sockaddr_in address_ = {};
};

// A packet of silence with number 0. Channels and frames stand in bytes 4 to 7, so a packet
// shorter than 8 bytes gets no header at all.
std::string Packet(uint16_t channels, uint16_t frames, size_t size = 1032) {
  std::string packet(size, '\0');
  const uint16_t header[] = {htobe16(channels), htobe16(frames)};
  if (size >= 8) std::memcpy(&packet[4], header, sizeof header);
  return packet;
}

/// The nth of a stream in which the samples of frame f are 4 f + 1, 4 f + 2 and 4 f + 3.
std::string ThreeChannels(uint64_t n) {
  std::string packet = Packet(3, 85);
  // Only the low 32 bits travel, but the samples below follow from all 64. So the stream goes on
  // evenly where the number wraps to 0.
  const uint32_t number = htobe32(n);
  std::memcpy(packet.data(), &number, sizeof number);
  for (int i = 0; i < 256; ++i) {
    // The second packet begins with word 256, the second sample of frame 85: 4 * 85 + 2 = 342. The
    // remainder keeps values below 2^24, where a float holds each whole number exactly. None is 0,
    // so silence can't be taken for a sample.
    const uint64_t word = (n - 1) * 256 + i;
    const auto bits = std::bit_cast<uint32_t>(word / 3 % 1000000 * 4.0f + word % 3 + 1);
    // 85 frames of 3 channels are 255 words. The one left over goes out unswapped, as the sender
    // leaves it.
    const uint32_t sent = i < 255 ? htobe32(bits) : bits;
    std::memcpy(&packet[8 + 4 * i], &sent, sizeof sent);
  }
  return packet;
}

}  // namespace

// To another audio server and back, with 128 packets in a period.
TEST(Wirefeed, EverySampleArrives) {
  if (!house::MayMount()) GTEST_SKIP() << "needs two audio servers at once";
  const house::ScratchFolder scratch;
  // On the other server this joins each output of the receiving Wirefeed to the input with the
  // same number of the sending one, which closes the loop.
  scratch.write(".portrules", "(connect \"Wirefeed-.*:out_(.*)\" \"Wirefeed-.*:in_\\1\")\n");
  const std::string there = house::FreePort(), back = house::FreePort();
  const std::string other_side = "export HOME=" + scratch.path() + "; Wirefeed -n 32 -b 65536 -p " +
                                 there + " recv & Wirefeed -n 32 -b 65536 -p " + back +
                                 " send & Portrules & wait";
  house::RunningProgram other(
      "\"$HOUSE_SOURCE/testing/private-space\" --server \"$HOUSE_BUILD\" setpriv "
      "--pdeathsig KILL sh -c '" +
      other_side + "'");
  house::RunningProgram receiver("Wirefeed -n 32 -b 65536 -p " + back + " recv");

  // The two channels together count from 1 to 2^20 and begin again: frame 0 holds 1 and 2, frame 1
  // holds 3 and 4. Divided by a power of two, each number stays exact as a float and comes back
  // whole when multiplied.
  constexpr int ROUND = 1 << 20;
  TestClient client("client", 2, 2, [](size_t frame, size_t port) {
    return float((2 * frame + port) % ROUND + 1) / ROUND;
  });
  // The first and the last of the 32 channels stand for all: a shift by even one channel would
  // bring silence or the wrong order.
  ASSERT_TRUE(client.Connect("Wirefeed-.*:out_1", "client:in_1"));
  ASSERT_TRUE(client.Connect("Wirefeed-.*:out_32", "client:in_2"));
  house::RunningProgram sender("Wirefeed -n 32 -b 65536 -p " + there + " -r localhost send");
  ASSERT_TRUE(client.Connect("client:out_1", "Wirefeed-.*:in_1"));
  ASSERT_TRUE(client.Connect("client:out_2", "Wirefeed-.*:in_32"));

  // 12 periods without a gap. On a busy machine, programs may be late again and again.
  EXPECT_TRUE(WaitFor([&] {
    // Counts samples that follow one another. After 2^20 comes 1, since 2^20 % 2^20 + 1 = 1. A
    // gap, a repeated sample or swapped channels set the count back to 0. The goal is 12 periods
    // of 1024 frames with 2 samples each, 24576 in a row.
    int in_order = 0;
    float last = 0;
    for (const float sample : client.Heard()) {
      const bool next = int(sample * ROUND) == int(last * ROUND) % ROUND + 1;
      in_order = next ? in_order + 1 : 0;
      last = sample;
      if (in_order == 2 * 12 * 1024) return true;
    }
    usleep(100000);
    return false;
  })) << other.Output()
      << receiver.Output() << sender.Output();
  EXPECT_EQ(sender.End(SIGTERM), 0);
  EXPECT_EQ(receiver.End(SIGINT), 0);
}

TEST(Wirefeed, PacketsOnTheLine) {
  const std::string port = house::FreePort();
  Wire wire(port);
  // Must come before the sender starts. Otherwise its first packets would be lost, and the check
  // that the numbers begin with 1 would fail.
  ASSERT_TRUE(wire.Listen());
  TestClient client("client", 0, 3, [](size_t, size_t channel) { return 0.25f * (channel + 1); });
  house::RunningProgram sender("Wirefeed -n 3 -p " + port + " send");
  for (const std::string number : {"1", "2", "3"}) {
    ASSERT_TRUE(client.Connect("client:out_" + number, "Wirefeed-.*:in_" + number));
  }
  // The stream is cut without regard to frames: word `n` of the stream belongs to channel n % 3.
  const auto word = [](const std::string& packet, size_t offset) {
    uint32_t value;
    std::memcpy(&value, &packet[offset], sizeof value);
    return value;
  };
  uint32_t number = 0;
  bool sound = false;
  while (!sound) {
    const std::string packet = wire.Receive();
    ASSERT_EQ(packet.size(), 1032u);
    // Only the first ones are sure to find room here when this test is late.
    const uint32_t last = std::exchange(number, be32toh(word(packet, 0)));
    // The first ten packets must come without a gap. After them some may be missing, but the
    // number still has to grow.
    ASSERT_TRUE(number == last + 1 || (last >= 10 && number > last)) << last << " " << number;
    // Channels are the upper half of this word and frames the lower: 256 / 3 = 85 whole frames.
    ASSERT_EQ(be32toh(word(packet, 4)), 3u << 16 | 85);
    // One channel after the other gets its sound.
    sound = word(packet, 8) != 0 && word(packet, 12) != 0 && word(packet, 16) != 0;
    // Samples are compared only once all three channels sound, because packets from before that
    // still hold silence in some.
    for (int i = 0; sound && i < 256; ++i) {
      const uint32_t bits = word(packet, 8 + 4 * i);
      // The last word isn't part of a whole frame and keeps the byte order of this machine.
      const float sample = std::bit_cast<float>(i < 255 ? be32toh(bits) : bits);
      // Packet 2 begins with word 256 of the stream, and 256 % 3 = 1, so its first sample belongs
      // to the second channel and is 0.5.
      ASSERT_EQ(sample, 0.25f * (((number - 1) * 256 + i) % 3 + 1)) << i;
    }
  }
}

// With an MTU of 1000 a packet of 1032 bytes doesn't fit, so the system refuses to cut a row into
// such datagrams and the sender must fall back to one call for each. The receiver expects 2
// channels by default, so its complaint about 32 proves that a whole packet came through.
TEST(Wirefeed, LinesThatTakeOnePacketAtATime) {
  if (!house::MayMount()) GTEST_SKIP() << "needs a network of its own";
  EXPECT_THAT(house::Run("unshare -mn sh -c 'mount -t sysfs none /sys; cd /sys/class/net/lo;"
                         "echo 1000 >mtu; echo 9 >flags; Wirefeed -n 32 send &"
                         "timeout 60 Wirefeed recv 2>&1 | grep -v underflow; kill $!'")
                  .output,
              HasSubstr("channel mismatch packet arrival (32 != 2)"));
}

TEST(Wirefeed, WhatIsLostMovesNoChannel) {
  const std::string port = house::FreePort();
  house::RunningProgram receiver("Wirefeed -n 3 -p " + port + " recv");
  TestClient ear("ear", 3, 0);
  for (const std::string number : {"1", "2", "3"}) {
    ASSERT_TRUE(ear.Connect("Wirefeed-.*:out_" + number, "ear:in_" + number));
  }
  constexpr uint64_t WRAP = uint64_t{1} << 32;
  // Two sockets have two ports, so the second looks like a sender that was started anew, whose
  // numbers have nothing to do with the first one's.
  Wire wire(port), anew(port);
  // One is lost while the numbers wrap, one comes late, one twice.
  for (const int n : {-2, -1, 1, 0, 2, 2, 3}) wire.Send(ThreeChannels(WRAP + n));
  // Packet 4 is left out, so packet 5 has to begin at a frame of its own.
  for (const int n : {2, 3, 5}) anew.Send(ThreeChannels(n));

  // The runs of packets that the receiver can join. The one numbered `WRAP` is missing, because it
  // comes after its successor and is dropped.
  const std::pair<uint64_t, uint64_t> pieces[] = {
      {WRAP - 2, WRAP - 1}, {WRAP + 1, WRAP + 3}, {2, 3}, {5, 5}};
  std::vector<float> whole_frames;
  for (const auto& [first, last] : pieces) {
    // Only frames that lie wholly within a run are expected. For packets 2 to 3 the first is (256
    // + 2) / 3 = 86, since frame 85 began in packet 1, and the end is 768 / 3 = 256, which itself
    // no longer counts.
    for (uint64_t frame = ((first - 1) * 256 + 2) / 3; frame < last * 256 / 3; ++frame) {
      for (int i = 1; i <= 3; ++i) whole_frames.push_back(frame % 1000000 * 4.0f + i);
    }
  }
  std::vector<float> heard;
  EXPECT_TRUE(WaitFor([&] {
    heard = ear.Heard();
    // Silence before, between and after the pieces depends on timing, so it is taken out. What
    // remains must match exactly.
    std::erase(heard, 0.0f);
    return heard.size() >= whole_frames.size();
  })) << receiver.Output();
  EXPECT_EQ(heard, whole_frames);
  // The late packet stays counted as lost. The loss is told before the next datagram is read, so
  // the gap of the second stream can't add to this number.
  EXPECT_TRUE(receiver.Says("Wirefeed recv: packets lost: 1\n"));
}

TEST(Wirefeed, BeginsWithWhatComesNow) {
  // On a busy machine the packets may come too late, when its ports are there.
  EXPECT_TRUE(WaitFor([] {
    const std::string port = house::FreePort();
    house::RunningProgram receiver("Wirefeed -n 3 -p " + port + " recv");
    char number[8];
    // The system lists local ports in hexadecimal, 57120 as ":DF20 ". Until the receiver's port is
    // there, packets would go nowhere and the test would prove nothing.
    std::snprintf(number, sizeof number, ":%04X ", std::stoi(port));
    WaitFor([&] {
      std::stringstream open_ports;
      open_ports << std::ifstream("/proc/net/udp").rdbuf();
      return open_ports.str().find(number) != std::string::npos;
    });
    Wire wire(port);
    for (int n = 1; n <= 100; ++n) wire.Send(ThreeChannels(n));  // twice what it has room for
    // Ten underflows show that the audio thread has been running without sound for a while. Had
    // the early packets reached the ring, they would have caused an overflow.
    return WaitFor([&] { return receiver.Count("buffer underflow") >= 10; }) &&
           receiver.Count("buffer overflow") == 0;
  }));
}

TEST(Wirefeed, DatagramsThatDontFit) {
  const struct {
    std::string packet, message;
  } cases[] = {
      {"", "recv_exactly: partial recv (0 != 1032)\n"},
      {Packet(2, 128, 1031), "recv_exactly: partial recv (1031 != 1032)\n"},
      {Packet(2, 128, 1033), "recv_exactly: partial recv (1033 != 1032)\n"},
      {Packet(4, 64), "Wirefeed recv: channel mismatch packet arrival (4 != 2)\n"},
      {Packet(65535, 65535), "Wirefeed recv: channel mismatch packet arrival (65535 != 2)\n"},
  };
  for (const auto& [packet, message] : cases) {
    const std::string port = house::FreePort();
    house::RunningProgram receiver("Wirefeed -p " + port + " recv");
    // The audio thread reports this only after the receiver has thrown away what came before, so a
    // packet sent now is sure to be looked at. A period of 1024 frames with 2 channels of 4 bytes
    // needs 8192 bytes.
    ASSERT_TRUE(receiver.Says("Wirefeed recv: buffer underflow (8192 > 0)\n"));
    Wire(port).Send(packet);
    EXPECT_EQ(receiver.Wait(), 1);
    EXPECT_THAT(receiver.Output(), HasSubstr(message));
  }

  // Once a stream has begun, nobody else ends it.
  const std::string port = house::FreePort();
  house::RunningProgram receiver("Wirefeed -p " + port + " recv");
  ASSERT_TRUE(receiver.Says("Wirefeed recv: buffer underflow (8192 > 0)\n"));
  // The channels fit, so this begins the stream. The receiver must limit the 131070 samples that
  // the header claims to the 256 that are there.
  Wire(port).Send(Packet(2, 65535));  // more frames than it can have
  for (const auto& [packet, message] : cases) {
    Wire(port).Send(packet);
    // The receiver prints a fault only when it differs from the last one. No two neighbours among
    // the cases are alike, so each message appears.
    EXPECT_TRUE(receiver.Says(message));
  }
  EXPECT_EQ(receiver.End(SIGTERM), 0);
}

TEST(Wirefeed, CommandLines) {
  const struct {
    std::string arguments, message;
  } cases[] = {
      {"", "Usage: Wirefeed [ options ] mode\n"},
      {"-b 0 send", "Usage: "},
      {"-p 65536 send", "Usage: "},
      {"-x", "Wirefeed: Illegal option x.\n"},
      {"-n 33 send", "Wirefeed: illegal number of channels: 33\n"},
      {"-n -1 recv", "Wirefeed: illegal number of channels: -1\n"},
      {"-r no.such.host.invalid send", "gethostbyname() faile: no.such.host.invalid.\n"},
      {"-p " + house::FreePort() + " -b 1024 recv",  // as long as a period
       "Wirefeed recv: JACK buffer size exceeds limit\n"},
  };
  // Each case must end by itself with status 1. In the last one a period of 1024 frames takes 8192
  // bytes, as much as the whole ring, which counts as too long. Its port is a free one because
  // this case gets as far as opening it.
  for (const auto& [arguments, message] : cases) {
    const auto outcome = house::Run("Wirefeed " + arguments);
    EXPECT_EQ(outcome.status, 1) << arguments;
    EXPECT_THAT(outcome.output, HasSubstr(message)) << arguments;
  }
}

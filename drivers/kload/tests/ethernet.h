// What the tests of all Ethernet drivers do.
#pragma once

#include <gmock/gmock.h>

#include <random>
#include <string>

#include "drivers/kload/tests/run_kload.h"

const std::string OTHER = "020000000099";

/// A frame in hexadecimal digits, with random data.
inline std::string MakeFrame(const std::string& to, const std::string& from, size_t size,
                             unsigned seed = 0) {
  std::mt19937 random(seed);
  std::string digits = to + from + "0800";
  while (digits.size() < 2 * size) digits += "0123456789ABCDEF"[random() % 16];
  return digits;
}

/// The simulated interface eth0, by its address. Its only neighbour is OTHER.
struct Station {
  std::string address;

  std::string In(size_t size, unsigned seed) const { return MakeFrame(address, OTHER, size, seed); }
  std::string Out(size_t size, unsigned seed) const {
    return MakeFrame(OTHER, address, size, seed);
  }
  // Commands.
  std::string Arrives(size_t size, unsigned seed) const {
    return "wire 0 " + In(size, seed) + "\n";
  }
  std::string Sends(size_t size, unsigned seed) const {
    return "if eth0 send " + Out(size, seed) + "\n";
  }
};

/// Frames of all sizes go both ways at once. All arrive, whole and in order. The interface can be
/// brought down and the module unloaded in the middle of others.
inline void ExpectEcho(const std::string& arguments, const Station& station) {
  constexpr size_t SIZES[] = {60, 61, 100, 101, 248, 252, 253, 256, 508, 512, 1513, 1514};
  std::string both, arriving, leaving, more;
  for (unsigned i = 0; i < 20; ++i) more += station.Arrives(1514, i) + station.Sends(1514, i);
  for (unsigned i = 0; i < 240; ++i) {
    const size_t in = SIZES[i * 7 % std::size(SIZES)], out = SIZES[i * 5 % std::size(SIZES)];
    arriving += station.In(in, i) + "\n";
    leaving += station.Out(out, i + 1000) + "\n";
    both += station.Arrives(in, i) + station.Sends(out, i + 1000);
    if (i % 24 == 23) both += "run 30\n";
  }
  for (const std::string& interrupts : EARLY_AND_LATE) {
    SCOPED_TRACE(interrupts);
    const std::string output =
        Kload(interrupts + arguments,
              "if eth0 up\nrun 10\n" + more +
                  "run 7\nif eth0 down\nif eth0 up\nrun 99\nif eth0 got\nwire 0\n" + both +
                  "run 2000\necho -\nif eth0 got\necho -\nwire 0\necho -\n" + more +
                  "run 7\necho -\nunload\nrun 100\n");
    const size_t first = output.find('-'), second = output.find('-', first + 1),
                 third = output.find('-', second + 1), fourth = output.find('-', third + 1);
    ASSERT_NE(fourth, output.npos) << output.substr(0, 1000);
    EXPECT_TRUE(output.substr(first, second - first) == "-\n" + arriving);
    EXPECT_TRUE(output.substr(second, third - second) == "-\n" + leaving);
    EXPECT_EQ(output.substr(fourth), "-\nclean\n0\n0\n");
  }
}

/// A frame may arrive at any moment of the handler's work on the one before it.
inline void ExpectNoLostInterrupt(const std::string& arguments, const Station& station) {
  std::string commands = "if eth0 up\n", answers = "load 0\n0\n";
  for (size_t size = 60; size < 400; ++size) {
    commands += station.Arrives(size, 1) + station.Arrives(60, 2) + "run 9\nif eth0 got\n";
    answers += "0\n0\n0\n" + station.In(size, 1) + "\n" + station.In(60, 2) + "\n";
  }
  for (const std::string& interrupts : EARLY_AND_LATE)
    EXPECT_TRUE(Kload(interrupts + arguments, commands) == answers + "0\n");
}

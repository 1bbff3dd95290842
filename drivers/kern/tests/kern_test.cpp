/*
 * Tests the simulated kernel that drivers run on: interrupts, memory for devices, timers, locks
 * and small helpers. A model device raises an interrupt line some time after a port write, and a
 * handler reads the port to lower it and records when it ran. After each test the fixture compares
 * the number of findings with the expected one and fails for every resource note left over, so
 * tests must give back what they claim.
 */
#include <gtest/gtest.h>

#include <cerrno>

#include "drivers/kern/internal.h"
#include "drivers/kern/io.h"
#include "drivers/kern/irq.h"
#include "drivers/kern/lock.h"
#include "drivers/kern/machine.h"
#include "drivers/kern/memory.h"
#include "drivers/kern/module.h"
#include "drivers/kern/time.h"

namespace {

constexpr uint32_t PORT = 0x300;
constexpr int IRQ = 5;

/// Writing a number makes it interrupt that many microseconds later; reading ends the interrupt.
class Bell : public kern::Model {
 public:
  Bell() { kern::occupy(*this, PORT, 1); }
  ~Bell() override { kern::vacate(PORT, 1); }
  uint32_t read(uint32_t, int) override {
    // The line is level triggered and stays raised until this read, so a handler has to read the
    // port.
    kern::set_interrupt(*this, IRQ, false, kern::Trigger::LEVEL);
    return 0x1234;
  }
  void write(uint32_t, int, uint32_t value) override {
    kern::after(value, [this] { kern::set_interrupt(*this, IRQ, true, kern::Trigger::LEVEL); });
  }
};

struct Rung {
  int times = 0;
  uint64_t when = 0;
};

bool Ring(int, void* context) {
  auto& rung = *static_cast<Rung*>(context);
  kern::in8(PORT);
  ++rung.times;
  rung.when = kern::now();
  return true;
}

class Kernel : public testing::Test {
 protected:
  ~Kernel() override {
    // The counter runs on from test to test, so only the difference counts.
    EXPECT_EQ(kern::findings() - findings_, expected_findings_);
    for (const std::string& note : kern::notes()) ADD_FAILURE() << note;
    // Keeps a changed setting, such as `late_interrupts`, from reaching the next test.
    kern::settings = {};
  }
  const int findings_ = kern::findings();
  int expected_findings_ = 0;
};

}  // namespace

TEST_F(Kernel, InterruptsComeEarlyOrLate) {
  Bell bell;
  ASSERT_TRUE(kern::claim_ports(PORT, 1, "test"));
  EXPECT_FALSE(kern::claim_ports(PORT, 1, "other"));
  for (const bool late : {false, true}) {
    kern::settings.late_interrupts = late;
    Rung rung;
    ASSERT_EQ(kern::request_irq(IRQ, Ring, true, "test", &rung), 0);
    EXPECT_EQ(kern::request_irq(IRQ, Ring, false, "other", &rung), -EBUSY);
    kern::after(1000, [] {});  // the device has something else to do then
    const uint64_t start = kern::now();
    kern::out8(10, PORT);
    {
      const kern::InterruptsOff off;
      kern::delay_microseconds(50);
      EXPECT_EQ(rung.times, 0);
    }
    EXPECT_EQ(rung.times, late ? 0 : 1);
    kern::delay_microseconds(2000);
    EXPECT_EQ(rung.times, 1);
    // The line rises after 10 microseconds, but interrupts are off for 50, so the early handler
    // runs at about 51. The late one is held back until the device's next event at 1000.
    EXPECT_NEAR(static_cast<double>(rung.when - start), late ? 1000 : 51, 5);
    kern::free_irq(IRQ, &rung);
  }
  kern::release_ports(PORT, 1);
}

TEST_F(Kernel, FindsTheLineOfADevice) {
  Bell bell;
  ASSERT_TRUE(kern::claim_ports(PORT, 1, "test"));
  kern::start_irq_probe();
  kern::out8(10, PORT);
  kern::delay_milliseconds(1);
  EXPECT_EQ(kern::end_irq_probe(), IRQ);
  // No handler has read the port here, so the test lowers the line itself.
  kern::in8(PORT);
  kern::release_ports(PORT, 1);
}

TEST_F(Kernel, DevicesReachOnlyWhatIsMappedForThem) {
  kern::Device device{"test", UINT32_MAX, nullptr};
  char* const memory = static_cast<char*>(kern::allocate(10000, kern::Wait::MAY_SLEEP));
  const uint32_t address = kern::map_buffer(&device, memory + 5, 100, kern::Direction::FROM_DEVICE);
  // Bytes 90 to 99 just fit into the 100 that are mapped; one further, at 91, the last byte falls
  // outside and the write is refused.
  EXPECT_TRUE(kern::write_memory(address + 90, "0123456789", 10));
  EXPECT_EQ(memory[5 + 99], '9');
  char byte;
  EXPECT_FALSE(kern::write_memory(address + 91, "0123456789", 10));
  // Mapped FROM_DEVICE, so the device may write there but not read.
  EXPECT_FALSE(kern::read_memory(address, &byte, 1));
  kern::unmap_buffer(&device, address, 100, kern::Direction::FROM_DEVICE);
  EXPECT_FALSE(kern::write_memory(address, "", 1));
  // The write past the end, the read against the direction and the write after unmapping.
  expected_findings_ = 3;

  const uint32_t isa = kern::map_buffer(nullptr, memory, 1, kern::Direction::BOTH);
  // Without a device the address must suit ISA, which reaches only the first 16 MB.
  EXPECT_LT(isa, 1u << 24);
  kern::unmap_buffer(nullptr, isa, 1, kern::Direction::BOTH);

  const uint32_t permanent = kern::bus_address(memory + 100);
  EXPECT_EQ(kern::bus_address(memory), permanent - 100);
  EXPECT_TRUE(kern::write_memory(permanent, "x", 1));
  EXPECT_EQ(memory[100], 'x');
  kern::free_memory(memory);
}

TEST_F(Kernel, TimersAndSleep) {
  static int calls;
  // The timer's callback can't capture, so the counter is static and has to be reset by hand.
  calls = 0;
  kern::Timer timer;
  timer.set_up(
      [](void* context) {
        if (++calls < 3) static_cast<kern::Timer*>(context)->start(kern::ticks() + 10);
      },
      &timer);
  timer.start(kern::ticks() + 10);
  kern::sleep_milliseconds(25);
  // Calls came after 10 and 20 ticks. The second one started the timer again, so `stop` below
  // finds it pending and answers true.
  EXPECT_EQ(calls, 2);
  EXPECT_TRUE(timer.stop());
  kern::sleep_milliseconds(25);
  EXPECT_EQ(calls, 2);

  kern::Completion completion;
  kern::after(5000, [&] { completion.signal(); });
  completion.wait();
  // The wait above used up the only signal, so this one runs out of time.
  EXPECT_FALSE(completion.wait_for(5));
}

TEST_F(Kernel, StopsWhatCanNeverEnd) {
  kern::SpinLock lock;
  const auto twice = [&] {
    lock.lock();
    lock.lock();
  };
  // The statement runs in a child process, so this process neither exits nor holds the lock.
  EXPECT_EXIT(twice(), testing::ExitedWithCode(3), "kern_test.cpp:.* is held since kern_test.cpp:");
  kern::Completion completion;
  EXPECT_EXIT(completion.wait(), testing::ExitedWithCode(3), "waits for what can't come");
}

TEST_F(Kernel, SmallServices) {
  char text[6];
  // Five characters and the terminator fill the buffer. The answer is what was stored, not the 7
  // that snprintf would give.
  EXPECT_EQ(kern::format(text, sizeof text, "%d", 1234567), 5u);
  EXPECT_STREQ(text, "12345");
  const char* end;
  EXPECT_EQ(kern::parse_number("0x1F,", &end), 31u);
  EXPECT_STREQ(end, ",");
  EXPECT_EQ(kern::parse_number("x", &end), 0u);
  // Without a digit nothing is consumed, and `end` stays at the start.
  EXPECT_STREQ(end, "x");
  const uint8_t all_hosts[] = {0x01, 0x00, 0x5E, 0x00, 0x00, 0x01};
  // Compares only the top six bits of the CRC, a number from 0 to 63.
  EXPECT_EQ(kern::ethernet_crc(all_hosts, 6) >> 26, 0x1Fu);
}

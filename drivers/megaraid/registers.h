// The two ways to reach the firmware: by device memory or by ports.
#pragma once

#include "drivers/kern/io.h"
#include "drivers/kern/time.h"
#include "drivers/megaraid/megaraid.h"

namespace megaraid {

// Device memory, 32 bits wide.
constexpr uint32_t INBOUND = 0x20, OUTBOUND = 0x2C;
constexpr uint32_t COMMAND_READY = 1, COMMAND_TAKEN = 2;  // beside the mailbox's address
constexpr uint32_t COMPLETIONS = 0x10001234;

// Ports behind the base.
constexpr uint32_t COMMAND_PORT = 0, TOGGLE_PORT = 1, STATUS_PORT = 0x0A;
constexpr uint8_t ISSUE = 0x10, ACKNOWLEDGE = 0x08;
constexpr uint8_t INTERRUPTS_ON = 0xC0, INTERRUPTS_OFF = 0x00;
constexpr uint8_t IS_VALID = 0x40;

// In the mailbox.
constexpr uint8_t NONE_REPORTED = 0xFF, POLLED = 0x77;

/// Waits for what the firmware does at once, but not for one that is dead.
template <typename Condition>
bool wait_briefly(Condition condition) {
  for (int polls = 0; !condition(); ++polls) {
    if (polls == 10'000) return false;
    kern::delay_microseconds(1);
  }
  return true;
}

/// Whether the firmware has seen that we have what it reported in device memory.
inline bool is_acknowledged(const mega_adapter& adapter) {
  return wait_briefly([&] { return !(kern::read32(adapter.base + INBOUND) & COMMAND_TAKEN); });
}

/// Fills the mailbox, which must not be busy. Some commands go by the 64-bit address before it.
inline void put_head(mega_adapter& adapter, const MailboxHead& head, int id) {
  auto* const segment = reinterpret_cast<uint32_t*>(adapter.mailbox) - 2;
  segment[0] = segment[1] = 0;
  adapter.mailbox->head = head;
  adapter.mailbox->head.id = static_cast<uint8_t>(id);
  if (head.command == EXTENDED_PASSTHROUGH || head.command == PASSTHROUGH_64 ||
      head.command == READ_DRIVE_64 || head.command == WRITE_DRIVE_64) {
    segment[0] = head.address;
    adapter.mailbox->head.address = UINT32_MAX;
  }
  adapter.mailbox->busy = 1;
}

}  // namespace megaraid

// The firmware of MultiMaster adapters: an opcode, bytes for it, bytes from it.

#include "drivers/BusLogic/buslogic.h"
#include "drivers/kern/io.h"
#include "drivers/kern/time.h"

namespace buslogic {

// Each way out of execute sets this through fail, so after BusLogic_Command it is null on success
// and names the cause otherwise.
const char* BusLogic_CommandFailureReason = nullptr;

namespace {

constexpr int REFUSED = -1, TIMED_OUT = -2;
constexpr uint32_t POLL = 100;  // microseconds
// At 100 microseconds between polls, these last about 1 second and 60 seconds.
constexpr int POLLS = 10'000, SLOW_POLLS = 600'000;
constexpr int LONGEST_REPLY = 255;

uint8_t read(const Adapter& adapter, uint32_t place) {
  return kern::in8(adapter.io_address + place);
}
void write(const Adapter& adapter, uint32_t place, uint8_t value) {
  kern::out8(value, adapter.io_address + place);
}

// Success goes through here too, with the byte count as the result and a null reason, which clears
// an older one.
int fail(int result, const char* reason) {
  BusLogic_CommandFailureReason = reason;
  return result;
}

// The condition runs before the first delay, so what is already true costs no wait. It may run up
// to `polls` times, and some conditions move bytes as they run.
template <typename Condition>
bool poll(int polls, Condition condition) {
  for (; polls > 0; --polls) {
    if (condition()) return true;
    kern::delay_microseconds(POLL);
  }
  return false;
}

/// Sends the parameters that the firmware takes; `left` is how many it didn't.
bool send_parameters(Adapter& adapter, const uint8_t* parameters, int* left) {
  // A turn sends at most one byte. If the firmware completes or offers data early, the answer is
  // still true but `left` stays above zero: of 3 parameters with 2 taken, 1 is left, which execute
  // looks at after the reply.
  return *left == 0 || poll(POLLS, [&] {
    const uint8_t interrupt = read(adapter, INTERRUPT), status = read(adapter, STATUS);
    if ((interrupt & COMMAND_COMPLETE) || adapter.command_completed || (status & DATA_IN_READY))
      return true;
    if (!(status & PARAMETER_BUSY)) {
      write(adapter, PARAMETER, *parameters++);
      --*left;
    }
    return *left == 0;
  });
}

/// Reads the reply until the command is complete. False when that doesn't come.
bool collect_reply(Adapter& adapter, uint8_t opcode, uint8_t* reply, int length, int* count,
                   uint8_t* status) {
  const bool is_slow =
      opcode == INQUIRE_INSTALLED_DEVICES || opcode == INQUIRE_TARGET_DEVICES || opcode == 0x23;
  return poll(is_slow ? SLOW_POLLS : POLLS, [&] {
    // Read before the data is drained. The other way round, a byte that arrives with the
    // completion, after the last look at the status, would be left behind.
    const uint8_t interrupt = read(adapter, INTERRUPT);
    while (((*status = read(adapter, STATUS)) & DATA_IN_READY) && *count < LONGEST_REPLY) {
      const uint8_t byte = read(adapter, DATA_IN);
      // Surplus bytes are taken and counted but not stored: with room for 4 and 6 sent, `reply`
      // holds 4 and the count is 6.
      if (++*count <= length) reply[*count - 1] = byte;
    }
    if ((interrupt & COMMAND_COMPLETE) || adapter.command_completed) return true;
    return opcode == FETCH_LOCAL_RAM && (*status & ADAPTER_READY);
  });
}

void trace_reply(Adapter& adapter, uint8_t opcode, uint8_t status, const uint8_t* reply, int length,
                 int count) {
  if (!traces(TRACE_CONFIGURATION)) return;
  BusLogic_Message(NOTICE, &adapter, "BusLogic_Command(%02X) Status = %02X: %2d ==> %2d:", opcode,
                   status, length, count);
  for (int i = 0; i < count && i < length; ++i)
    BusLogic_Message(NOTICE, &adapter, " %02X", reply[i]);
  BusLogic_Message(NOTICE, &adapter, "\n");
}

/// Waits until the firmware takes a command.
bool wait_until_ready(Adapter& adapter, uint8_t* status) {
  return poll(POLLS, [&] {
    *status = read(adapter, STATUS);
    return (*status & (ADAPTER_READY | PARAMETER_BUSY)) == ADAPTER_READY;
  });
}

int execute(Adapter& adapter, uint8_t opcode, const uint8_t* parameters, int parameters_left,
            uint8_t* reply, int reply_length) {
  // A short reply or a timeout leaves zeros in the rest.
  for (int i = 0; i < reply_length; ++i) reply[i] = 0;
  uint8_t status = 0;
  if (!wait_until_ready(adapter, &status))
    return fail(TIMED_OUT, "Timeout waiting for Host Adapter Ready");
  // This must come before the opcode: a flag left by an earlier command would end this one at
  // once, and clearing it later could lose the real completion.
  adapter.command_completed = false;
  write(adapter, PARAMETER, opcode);
  if (!send_parameters(adapter, parameters, &parameters_left))
    return fail(TIMED_OUT, "Timeout waiting for Parameter Acceptance");

  if (opcode == MODIFY_IO_ADDRESS) {  // has no completion
    if (!wait_until_ready(adapter, &status))
      return fail(TIMED_OUT, "Timeout waiting for Command Complete");
    if (status & COMMAND_INVALID) return fail(REFUSED, "Modify I/O Address Invalid");
    if (traces(TRACE_CONFIGURATION)) {
      BusLogic_Message(NOTICE, &adapter,
                       "BusLogic_Command(%02X) Status = %02X: (Modify I/O Address)\n", opcode,
                       status);
    }
    return fail(0, nullptr);
  }
  int count = 0;
  if (!collect_reply(adapter, opcode, reply, reply_length, &count, &status))
    return fail(TIMED_OUT, "Timeout waiting for Command Complete");
  write(adapter, CONTROL, INTERRUPT_RESET);
  trace_reply(adapter, opcode, status, reply, reply_length, count);

  // Tested before the leftover parameters, because a rejected command may leave some, and then the
  // rejection is the reason to report.
  if (status & COMMAND_INVALID) {
    kern::delay_milliseconds(1);
    if (read(adapter, STATUS) != (ADAPTER_READY | NEEDS_INITIALIZATION)) {
      write(adapter, CONTROL, SOFT_RESET);
      kern::delay_milliseconds(1);
    }
    return fail(REFUSED, "Command Invalid");
  }
  if (parameters_left > 0) return fail(REFUSED, "Excess Parameters Supplied");
  return fail(count, nullptr);
}

}  // namespace

// Returns how many bytes the firmware sent, which may exceed `reply_length`, or a negative result.
// It polls throughout, with interrupts off while the adapter has no IRQ.
int BusLogic_Command(Adapter& adapter, uint8_t opcode, const void* parameters, int parameter_length,
                     void* reply, int reply_length) {
  // Nobody serves an interrupt yet, or the handler does.
  const bool enabled = adapter.has_irq || kern::disable_interrupts();
  const int result = execute(adapter, opcode, static_cast<const uint8_t*>(parameters),
                             parameter_length, static_cast<uint8_t*>(reply), reply_length);
  if (!adapter.has_irq) kern::restore_interrupts(enabled);
  return result;
}

bool BusLogic_HardwareResetHostAdapter(Adapter& adapter, bool hard) {
  if (is_flashpoint(adapter)) {
    const bool soft = !hard || (adapter.flashpoint.flags & FPT_SOFT_RESET);
    const FPT_CardHandle card = FPT_ResetCard(adapter.flashpoint, soft);
    if (card == FPT_BAD_CARD) return note_silence(adapter);
    adapter.card = card;
    return true;
  }
  uint8_t status = 0;
  const auto trace = [&](const char* what) {
    if (!traces(TRACE_HARDWARE_RESET)) return;
    BusLogic_Message(NOTICE, &adapter, "BusLogic_HardwareReset(0x%X): %s, Status 0x%02X\n",
                     adapter.io_address, what, status);
  };
  // Stores what it reads, so the traces and the checks after the last poll use the reading that
  // ended the wait.
  const auto status_has = [&](uint8_t bits) {
    return ((status = read(adapter, STATUS)) & bits) != 0;
  };
  write(adapter, CONTROL, hard ? HARD_RESET : SOFT_RESET);
  // The active bit must be seen before its end is awaited, or a bit that isn't set yet would pass
  // for finished diagnostics. The three waits last about 5, 10 and 1 seconds.
  if (!poll(50'000, [&] { return status_has(DIAGNOSTIC_ACTIVE); })) return note_silence(adapter);
  trace("Diagnostic Active");
  kern::delay_microseconds(POLL);
  if (!poll(100'000, [&] { return !status_has(DIAGNOSTIC_ACTIVE); })) return note_silence(adapter);
  trace("Diagnostic Completed");
  // A failure ends the wait as well, and so does data without readiness. Only readiness without
  // failure counts as success below.
  if (!poll(10'000, [&] { return status_has(DIAGNOSTIC_FAILURE | ADAPTER_READY | DATA_IN_READY); }))
    return note_silence(adapter);
  trace("Host Adapter Ready");
  if (!(status & DIAGNOSTIC_FAILURE) && (status & ADAPTER_READY)) return true;

  BusLogic_CommandFailureReason = nullptr;
  BusLogic_Failure(adapter, "HARD RESET DIAGNOSTICS");
  BusLogic_Message(ERROR, &adapter, "HOST ADAPTER STATUS REGISTER = %02X\n", status);
  if (status & DATA_IN_READY) {
    BusLogic_Message(ERROR, &adapter, "HOST ADAPTER ERROR CODE = %d\n", read(adapter, DATA_IN));
  }
  return false;
}

}  // namespace buslogic

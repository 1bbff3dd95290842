/*
 * Brings the interrupts of the device models to the handlers that drivers have requested. Models
 * raise and drop lines with `set_interrupt`, which only records the state; `serve_lines` later
 * calls the handlers, pass after pass, until a pass finds nothing it can serve. Lines that are
 * disabled or have no handler keep waiting, and during a probe the latter are collected as the
 * answer. Requesting or enabling a line ends with a checkpoint, so what has waited can be served
 * at once.
 */
#include "drivers/kern/irq.h"

#include <algorithm>
#include <array>
#include <cerrno>

#include "drivers/kern/internal.h"
#include "drivers/kern/machine.h"

namespace kern {

namespace {

struct Action {
  InterruptHandler handler;
  void* context;
  bool shared;
};

// A line waits while it is `active` or has `risen`. The first follows the devices that hold it;
// the second stays set after the pin falls, until the line is served or forgotten.
struct Line {
  std::vector<Action> actions;
  std::vector<const Model*> devices;  ///< that hold it
  bool active = false;                ///< held, where that counts
  bool risen = false;                 ///< and not served yet
  int disabled = 0;
  bool running = false;
  int unserved = 0;
};

constexpr int MOST_UNSERVED = 1000;

std::array<Line, IRQ_COUNT> lines;
bool any_waits = false;  ///< false: no line is active or has risen
bool probing = false;
std::vector<int> probed;

// Unique for each pair, as `irq` is below `IRQ_COUNT`: one context can hold several lines, and one
// line several contexts.
uint64_t KeyOf(int irq, const void* context) { return key_of(context) * IRQ_COUNT + irq; }

void Serve(int irq, Line& line) {
  // Copied beforehand, because a device leaves the list when its handler quiets it, and the check
  // below still needs it.
  const std::vector<const Model*> devices = line.devices;
  const bool was_active = line.active;
  // Cleared before the handlers run, so that an edge that comes meanwhile is kept for the next
  // pass.
  line.risen = false;
  processor.serving = line.running = true;
  bool handled = false;
  const std::vector<Action> actions = line.actions;  // a handler may free itself
  // All handlers of a shared line are called, even after one has answered true.
  for (const Action& action : actions) handled |= action.handler(irq, action.context);
  processor.serving = line.running = false;
  processor.interrupts_on = true;
  if (handled) {
    line.unserved = 0;
  } else if (was_active && !line.active && std::ranges::none_of(devices, [](const Model* device) {
               return is_silent(*device);
             })) {
    finding("interrupt %d was served, but its handler says that it wasn't its own", irq);
  } else if (line.active && ++line.unserved == MOST_UNSERVED) {
    finding("nobody serves interrupt %d; it is switched off", irq);
  }
}

}  // namespace

void serve_lines() {
  for (bool again = any_waits; again;) {
    // Set again below for lines that must go on waiting, and by `set_interrupt` when a handler's
    // work raises a line.
    again = any_waits = false;
    for (int irq = 0; irq < IRQ_COUNT; ++irq) {
      Line& line = lines[irq];
      if (!line.active && !line.risen) continue;
      any_waits = true;
      if (line.actions.empty()) {
        if (probing && std::find(probed.begin(), probed.end(), irq) == probed.end())
          probed.push_back(irq);
        continue;
      }
      if (line.disabled > 0 || line.unserved >= MOST_UNSERVED) continue;
      Serve(irq, line);
      again = true;
    }
  }
}

void set_interrupt(const Model& device, int irq, bool active, Trigger trigger) {
  Line& line = lines.at(irq);
  const bool was_held = !line.devices.empty();
  // Taken out first, so that a device that raises its pin twice is listed once.
  std::erase(line.devices, &device);
  if (active) line.devices.push_back(&device);
  const bool is_held = !line.devices.empty();
  if (trigger == Trigger::LEVEL) {
    // An edge counts only when the line goes from free to held; a second device on a held line
    // causes none.
    line.active = is_held;
  } else if (is_held && !was_held) {
    line.risen = true;
  }
  any_waits |= line.active || line.risen;
}

void release_pins(const Model& device) {
  for (Line& line : lines) {
    std::erase(line.devices, &device);
    // An edge that had already risen stays and is still served.
    if (line.devices.empty()) line.active = false;
  }
}

void stray_interrupt(int irq) { lines.at(irq).risen = any_waits = true; }

int request_irq(int irq, InterruptHandler handler, bool shared, const char* owner, void* context,
                Place place) {
  if (irq < 0 || irq >= IRQ_COUNT) return -EINVAL;
  Line& line = lines[irq];
  if (acquisition_fails()) return -EBUSY;
  // Looking at the first action is enough: a line has either a single unshared one or only shared
  // ones.
  if (!line.actions.empty() && !(shared && line.actions.front().shared)) return -EBUSY;
  line.actions.push_back({handler, context, shared});
  // Also brings back a line that was switched off because nobody served it.
  line.unserved = 0;
  take_note("irq", KeyOf(irq, context), std::to_string(irq) + " of " + owner, place);
  // The handler may run before this function returns, so `context` must be ready for it by then.
  checkpoint();
  return 0;
}

void free_irq(int irq, void* context) {
  if (!drop_note("irq", KeyOf(irq, context))) return;
  std::erase_if(lines[irq].actions,
                [&](const Action& action) { return action.context == context; });
}

void disable_irq_without_waiting(int irq) { ++lines.at(irq).disabled; }

void disable_irq(int irq) {
  // With one processor, a handler that is running can't end while this call waits for it.
  if (lines.at(irq).running) fatal_finding("the handler of interrupt %d waits for itself", irq);
  disable_irq_without_waiting(irq);
}

void enable_irq(int irq) {
  if (--lines.at(irq).disabled < 0) {
    finding("interrupt %d is enabled more often than disabled", irq);
    lines[irq].disabled = 0;
  }
  checkpoint();
}

void start_irq_probe() {
  // Old edges on free lines would otherwise be taken for the device's answer.
  forget_pending_irqs();
  probed.clear();
  probing = true;
}

int end_irq_probe() {
  run_interrupts();
  probing = false;
  if (probed.size() > 1) return -probed.front();
  return probed.empty() ? 0 : probed.front();
}

void forget_pending_irqs() {
  for (Line& line : lines) {
    if (line.actions.empty()) line.risen = false;
  }
}

}  // namespace kern

// Interrupt lines.
#pragma once

#include "drivers/kern/place.h"

namespace kern {

constexpr int IRQ_COUNT = 224;

/// Answers whether the device that `context` stands for had caused it.
using InterruptHandler = bool (*)(int irq, void* context);

/// 0, or a negative error number. The handler may run at once. Several share a line only if all of
/// them ask for that.
int request_irq(int irq, InterruptHandler handler, bool shared, const char* owner, void* context,
                Place place = Place::current());
void free_irq(int irq, void* context);

/// Calls nest. The first one also waits until a running handler has ended.
void disable_irq(int irq);
void disable_irq_without_waiting(int irq);
void enable_irq(int irq);

/// Finds out on which free line a device answers: make it interrupt once between these calls. The
/// second answers the line, 0 for none, or a negative number for several.
void start_irq_probe();
int end_irq_probe();
void forget_pending_irqs();

}  // namespace kern

// What the process may do for real-time work.
#pragma once

/// Asked once in a process, by the first caller: asking again would unlock the memory that a
/// running engine has locked.
bool hxu_can_lock_memory();

/// These change the calling thread's scheduling for a moment.
bool hxu_can_use_sched_fifo();
bool hxu_can_use_sched_rr();
bool hxu_can_use_sched_policy(int policy);

/// 0, or the error's number.
int hxu_set_current_thread_scheduling(int policy, int priority);

/// For all threads but the control thread: an interrupt is for that one.
void hxu_leave_interrupts();

/// A signal ends the sleep early.
void hxu_sleep(long seconds, long nanoseconds);

/// Writes the time of day and the time since the last call to standard error.
void hxu_print_timestamp();

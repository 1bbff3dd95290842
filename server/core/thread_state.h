#pragma once

enum class ThreadState { Runs, Stopped, Ended };

/// What a thread of any process does; who stopped it, a user or a debugger, makes no difference.
/// One that can't be looked at counts as running.
ThreadState GetThreadState(int process, int thread);

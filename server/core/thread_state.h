#pragma once

/// What a thread of any process does, as the kernel's letter: R runs, S sleeps, T is stopped (t by
/// a debugger), Z and X have ended. 0 when it can't be told.
char GetThreadState(int process, int thread);

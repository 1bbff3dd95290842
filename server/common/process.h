#pragma once

/// Whether that process still runs. One that has ended and only waits for its parent to collect it
/// doesn't.
bool ProcessLives(int process);

// Notices what must not be done in the audio thread. Link `looper_testing`.
#pragma once

/// How often this thread has used the heap, locked, waited or printed in an AudioPeriod since the
/// last call. Always 0 under sanitizers, which need these functions for themselves.
int AudioPeriodFaults();

#pragma once

#include <immintrin.h>

/// From now on, denormals count as zero in this thread: they would cost too much time.
inline void FlushDenormals() { _mm_setcsr(_mm_getcsr() | 0x8040); }

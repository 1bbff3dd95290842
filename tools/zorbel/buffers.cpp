// Arithmetic on blocks of samples.

#include <algorithm>

#include "tools/zorbel/zorbel.h"

// Mixes, shifts or fills blocks of floats in place; size counts floats, and zero or less leaves
// the block unchanged.
void bufmerge(const float* buf1, float gain1, float* buf2, float gain2, int size) {
  for (int i = 0; i < size; ++i) buf2[i] = gain2 * buf2[i] + gain1 * buf1[i];
}

void bufadd(float* buf, float add, int size) {
  for (int i = 0; i < size; ++i) buf[i] += add;
}

void bufset(float* buf, float value, int size) { std::fill_n(buf, size, value); }

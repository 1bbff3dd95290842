/* A synthesizer engine in C, as small as can be. */
#include "tools/zorbel/tests/engine.h"

#include <stdlib.h>

#include "tools/zorbel/zorbel.h"

int play_what_is_heard(const char* device, int count, int flags, int lead, int periods) {
  if (zorbelAudioOpen(device, 8000, count, flags) < 0) return -1;
  float* const heard = calloc(2 * count, sizeof(float));
  float* const played = calloc(2 * count, sizeof(float));
  int failed = 0;
  for (int i = 0; i < lead; ++i) failed += zorbelAudioWrite(played, count) != 0;
  if (zorbelAudioStart() < 0) failed = -1;
  for (int period = 0; failed >= 0 && period < periods; ++period) {
    failed += zorbelAudioRead(heard, count) != 0;
    for (int i = 0; i < count; ++i) {
      played[2 * i] = heard[i];
      played[2 * i + 1] = heard[count + i];
    }
    failed += zorbelAudioWrite(played, count) != 0;
  }
  zorbelAudioClose();
  free(heard);
  free(played);
  return failed;
}

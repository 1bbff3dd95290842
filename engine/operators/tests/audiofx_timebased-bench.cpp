// What delays, reverbs and modulated delays cost.
#include <vector>

#include "effect-bench.h"
#include "operators/audiofx_timebased.h"

namespace {

/// `taps` rings for each channel, or one that all of them read; the last one is `longest` long.
auto Echoes(int taps, int longest, bool shared) {
  struct RING {
    std::vector<float> samples;
    // The oldest sample, which is read before the new one takes its place. A ring thus delays by
    // its whole size.
    int position = 0;
  };
  std::vector<RING> rings;
  // Separate rings grow evenly: 10 taps up to 44100 have 4410, 8820 and so on.
  for (int c = 0; c < 2; ++c)
    for (int tap = 0; tap < (shared ? 1 : taps); ++tap)
      rings.push_back({std::vector<float>(shared ? longest : longest * (tap + 1) / taps)});
  // The rings are copied into the closure, and mutable lets them keep their contents from call to
  // call.
  return [=, gain = Hidden(0.5f / taps)](float* left, float* right) mutable {
    const int lines = rings.size() / 2, apart = longest / taps;
    for (int c = 0; c < 2; ++c)
      for (int n = 0; n < kBenchFrames; ++n) {
        float& x = (c ? right : left)[n];
        float sum = 0;
        for (int tap = 0; tap < taps; ++tap) {
          RING& ring = rings[c * lines + (shared ? 0 : tap)];
          // Later taps of a shared ring read newer samples: of 10 in 44100, the first is 44100 old
          // and the last 4410.
          int from = ring.position + (shared ? tap * apart : 0);
          const int size = ring.samples.size();
          // Both summands are below the size, so subtracting once is enough.
          if (from >= size) from -= size;
          sum += gain * ring.samples[from];
          // Only the last tap writes, after all have read.
          if (shared && tap < taps - 1) continue;
          ring.samples[ring.position] = x;
          if (++ring.position == size) ring.position = 0;
        }
        x = x * 0.5f + sum;
      }
  };
}

}  // namespace

int main() {
  // At 44100 Hz, 4410 samples are the 100 ms given to the effect.
  Row("delay", "<= 1.5", EFFECT_DELAY(100, 0, 1, 50, 50), Echoes(1, 4410, false));
  Row("delay, 10 echoes", "<= 1.5", EFFECT_DELAY(100, 0, 10, 50, 90), Echoes(10, 44100, false));
  Row("multitap delay, 10 echoes", "<= 1.5", EFFECT_MULTITAP_DELAY(100, 10, 50),
      Echoes(10, 44100, true));
  Row("fake stereo", "<= 1.5", EFFECT_FAKE_STEREO(20), Echoes(1, 883, false));
  Row("reverb", "<= 1.5", EFFECT_REVERB(20, 0, 50), Echoes(1, 883, false));
  Row("reverb, crossed", "<= 1.5", EFFECT_REVERB(20, 1, 50), Echoes(1, 883, false));
  Row("flanger", "<= 1.5", EFFECT_FLANGER(), Echoes(1, 88, false));
  Row("chorus", "<= 1.5", EFFECT_CHORUS(), Echoes(1, 88, false));
  Row("phaser", "<= 1.5", EFFECT_PHASER(), Echoes(1, 88, false));
  Row("advanced reverb", "<= 1.5", ADVANCED_REVERB(), Echoes(64, 16384, true));
}

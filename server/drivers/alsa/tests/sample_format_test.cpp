/*
 * Sends a handful of samples through the encode and decode of each card format and checks that
 * values out of range are clipped, NaN turns into silence and the rest is rounded to the nearest
 * step.
 */
#include "drivers/alsa/sample_format.h"

#include <gmock/gmock.h>

#include <cmath>
#include <iterator>

namespace {

TEST(SampleFormat, ClipsAndRounds) {
  const float played[] = {0, 0.5f, -0.5f, 1, 7, -1, -7, INFINITY, -INFINITY, NAN, 0.7f / 32768};
  constexpr size_t COUNT = std::size(played);
  for (const SampleFormat& format : kSampleFormats) {
    SCOPED_TRACE(snd_pcm_format_name(format.alsa));
    char card[COUNT * 8];
    float back[COUNT];
    format.encode(played, card, 8, COUNT);
    format.decode(card, 8, back, COUNT);
    const int bits = snd_pcm_format_width(format.alsa);
    // With 16 bits a step is 2^-15, so 0.7 / 32768 may come back as one step but not as 0. The cap
    // at 25 bits keeps 1 - step representable as a float.
    const float step = std::ldexp(1.0f, 1 - std::min(bits, 25));
    const float top = format.alsa == SND_PCM_FORMAT_FLOAT_LE ? 1 : 1 - step;
    EXPECT_THAT(back, testing::ElementsAre(0, 0.5f, -0.5f, top, top, -1, -1, top, -1, 0,
                                           testing::FloatNear(played[COUNT - 1], step / 2)));
  }
}

}  // namespace

/*
 * Feeds the meter buffers of constant level and counts the lit pixels of its bars. Show() does by
 * hand what the engine and the timer do, so each call is exactly one update. Grabbing the widget
 * draws it without a window on the screen.
 */
#include "qzvumeter.h"

#include <gtest/gtest.h>

#include <QCoreApplication>
#include <QImage>
#include <QTimerEvent>
#include <cmath>

#include "base/samplebuffer.h"

namespace {

/// 910 pixels for 91 dB.
class Meter : public QZVUMeter {
 public:
  Meter() {
    resize(920, 36);
    grab();
  }

  /// One value for each channel.
  void Show(const std::vector<float>& levels, int length = 64) {
    SAMPLE_BUFFER buffer(length, static_cast<int>(levels.size()));
    for (size_t i = 0; i < levels.size(); ++i)
      std::fill_n(buffer.buffer[i].get(), length, levels[i]);
    dataUpdated(&buffer);
    QTimerEvent tick(0);
    QCoreApplication::sendEvent(this, &tick);
  }

  /// Lit pixels of the left or the right bar.
  int Lit(int channel) {
    const QImage image = grab().toImage();
    int count = 0;
    for (int x = 5; x < 915; ++x) count += image.pixelColor(x, channel == 0 ? 8 : 26) != Qt::black;
    return count;
  }
};

TEST(VuMeter, ShowsTheLevelOfEachChannel) {
  // Ten pixels for each dB from -91: 0.1 is -20 dB and lights (91 - 20) * 10 = 710. A single
  // sample, NAN or no channel shows nothing, and a third channel is left out.
  const struct {
    std::vector<float> levels;
    int length, left, right;
  } cases[] = {{{1, 0}, 64, 910, 0},      {{-0.1f, 0.01f}, 64, 710, 510}, {{0.1f}, 64, 710, 710},
               {{1, 1}, 1, 0, 0},         {{NAN, INFINITY}, 64, 0, 910},  {{}, 64, 0, 0},
               {{0, 0.1f, 1}, 64, 0, 710}};
  for (const auto& expected : cases) {
    Meter meter;
    meter.Show(expected.levels, expected.length);
    EXPECT_EQ(meter.Lit(0), expected.left);
    EXPECT_EQ(meter.Lit(1), expected.right);
  }
}

TEST(VuMeter, HoldsPeaksForAWhile) {
  Meter meter;
  // With a hold of 2 the marker, 3 pixels wide, outlasts three silent updates and goes with the
  // fourth.
  meter.set_peak_hold(2);
  meter.Show({1, 0.01f});
  for (int i = 0; i < 3; ++i) {
    meter.Show({0, 0});
    EXPECT_EQ(meter.Lit(0), 3) << i;
    EXPECT_EQ(meter.Lit(1), 0) << "too quiet for a marker";
  }
  meter.Show({0, 0});
  EXPECT_EQ(meter.Lit(0), 0);

  meter.Show({1, 1});
  meter.clear();
  EXPECT_EQ(meter.Lit(0), 0);
}

}  // namespace

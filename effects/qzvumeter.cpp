/*
 * Shows the level of two channels as coloured bars with markers that hold the peaks. dataUpdated()
 * copies the samples, timerEvent() turns the latest copy into bar lengths, and show_level()
 * requests repaints of just the strips that differ. The flag busy_ guards the copies; whoever
 * finds it taken gives up instead of waiting, so a buffer or a tick may be skipped. Levels are
 * stored in pixels, so they lose their meaning when the width, and with it the scale, changes.
 */
#include "qzvumeter.h"

#include <QMouseEvent>
#include <QPainter>
#include <algorithm>
#include <cmath>

#include "base/samplebuffer.h"

namespace {

constexpr int kLeft = 5, kBarHeight = 6, kMarkerWidth = 3;
// Only the height of this area matters, so it is made wider than the meter will be.
constexpr QRect kTextRows(0, 12, 1 << 20, 10);

}  // namespace

QZVUMeter::QZVUMeter(QWidget* parent, const char* name) : QFrame(parent) {
  setObjectName(name);
  setWindowTitle("VU Meter");
  setFixedHeight(36);
  setMinimumWidth(210);
  QPalette colours = palette();
  colours.setColor(QPalette::Window, Qt::black);
  setPalette(colours);
  setAutoFillBackground(true);
  setFrameStyle(QFrame::WinPanel | QFrame::Raised);
  setLineWidth(5);
  set_resolution(16);
  set_peak_hold(10);
  startTimer(20, Qt::PreciseTimer);
}

void QZVUMeter::set_resolution(int bits) {
  // With 16 bits there are 32768 entries, from an amplitude of 1 at -90 dB up to 32767 at 0 dB.
  // The logarithm of 0 is not finite, so entry 0 is put one below, at -91. At least 2 bits are
  // needed, because entry 1 must exist.
  const int size = (1 << bits) / 2;
  db_table_.resize(size);
  for (int i = 1; i < size; ++i)
    db_table_[i] = static_cast<int>(20 * std::log10(i * (1.0 / (size - 1))));
  db_table_[0] = db_table_[1] - 1;
  set_scale();
}

void QZVUMeter::set_peak_hold(int ticks) {
  // A count of -1 means that no peak is held, and 0 that the marker ends at the next level. No
  // ticks at all therefore give -1.
  hold_time_ = ticks == 0 ? -1 : ticks + 1;
  for (CHANNEL& channel : channels_) channel.peak_hold = 0;
}

/// The table's first entry is the lowest level that the bars show.
void QZVUMeter::set_scale() {
  // A meter 738 pixels wide has bars of 728, at 728 / 91 = 8 pixels per dB. Peaks are held above
  // 728 - 35 * 8 = 448 pixels, which is -35 dB.
  bar_width_ = width() - 2 * kLeft;
  pixels_per_db_ = std::max(1, bar_width_ / std::abs(db_table_[0]));
  hold_threshold_ = bar_width_ - 35 * pixels_per_db_;
  draw_scale();
}

void QZVUMeter::draw_scale() {
  // The whole scale is drawn once. paintEvent() copies parts of it, so each colour stays at its
  // place whatever the level.
  scale_pixmap_ = QPixmap(std::max(1, bar_width_), kBarHeight);
  QPainter painter(&scale_pixmap_);
  const int yellow = bar_width_ * 6 / 10, red = bar_width_ * 9 / 10;
  painter.fillRect(0, 0, yellow, kBarHeight, Qt::green);
  painter.fillRect(yellow, 0, red - yellow, kBarHeight, Qt::yellow);
  painter.fillRect(red, 0, bar_width_ - red, kBarHeight, Qt::red);
}

// The hand-over.

void QZVUMeter::reserve(int length) {
  if (busy_.test_and_set(std::memory_order_acquire)) return;
  // Buffers up to this length can then be copied in dataUpdated() without allocating memory.
  for (std::vector<float>& copy : copies_) copy.reserve(length);
  busy_.clear(std::memory_order_release);
}

void QZVUMeter::dataUpdated(const SAMPLE_BUFFER* buffer) {
  if (busy_.test_and_set(std::memory_order_acquire)) return;
  // A single channel feeds both bars, and channels beyond the second are ignored. Without channels
  // the copies are emptied, which counts as silence.
  const int last = buffer->number_of_channels() - 1;
  for (int i = 0; i < 2; ++i) {
    if (last < 0) {
      copies_[i].clear();
      continue;
    }
    const float* samples = buffer->buffer[std::min(i, last)].get();
    copies_[i].assign(samples, samples + buffer->length_in_samples());
  }
  data_ready_ = true;
  busy_.clear(std::memory_order_release);
}

void QZVUMeter::timerEvent(QTimerEvent* /*event*/) {
  if (busy_.test_and_set(std::memory_order_acquire)) return;
  // Each copy is shown once. Without a new one the bars stay as they are until clear().
  if (data_ready_)
    for (int i = 0; i < 2; ++i) show_level(channels_[i], new_level(copies_[i]));
  data_ready_ = false;
  busy_.clear(std::memory_order_release);
}

// The bars.

int QZVUMeter::new_level(const std::vector<float>& samples) const {
  const size_t count = samples.size() / 2;  // every second one will do
  uint64_t sum = 0;
  for (size_t i = 0; i < count; ++i) {
    const float amplitude = std::abs(samples[2 * i]) * 32768;
    // The comparison drops values that are not a number, and the limit makes even infinity fit
    // into 32 bits.
    if (amplitude > 0) sum += static_cast<uint32_t>(std::min(amplitude, 2e9f));
  }
  const size_t average = count == 0 ? 0 : sum / count;
  const int db = db_table_[std::min(average, db_table_.size() - 1)];
  // With the bars of 728 pixels, a steady amplitude of 0.1 averages 3276, which is -20 dB and
  // gives 728 - 8 * 20 = 568. Silence gives 728 - 8 * 91 = 0.
  return std::max(0, bar_width_ - pixels_per_db_ * std::abs(db));
}

int QZVUMeter::CHANNEL::marker_begin() const {
  // The marker ends at the peak. Without a peak the level itself is the answer, which paintEvent()
  // takes as no marker.
  return peak_hold >= 0 && peak_level > 0 ? peak_level - kMarkerWidth : level;
}

void QZVUMeter::show_level(CHANNEL& channel, int level) {
  const CHANNEL before = channel;
  auto& [top, shown_level, peak_level, peak_hold] = channel;
  // The time has run out: the old peak is forgotten before the new level is judged.
  if (peak_hold == 0) {
    peak_hold = -1;
    peak_level = 0;
  }
  if (level > shown_level) {
    if (level >= peak_level && level > hold_threshold_) {
      peak_level = level;
      peak_hold = hold_time_;
    } else if (peak_hold > 0) {
      --peak_hold;
    }
  } else if (level < shown_level) {
    if (peak_hold >= 0) {
      --peak_hold;
    } else if (shown_level > hold_threshold_) {
      // A bar that falls with no peak held leaves its marker where it has just been.
      peak_level = shown_level;
      peak_hold = hold_time_;
    }
  } else if (peak_hold > 0) {
    // A level that stays at the peak renews the time; one below it lets the time run on.
    peak_hold = level < peak_level ? peak_hold - 1 : hold_time_;
  }
  shown_level = level;

  // Only what looks different now.
  const auto [begin, end] = std::minmax({before.level, level});
  // A rise from 568 to 600 repaints 32 pixels from 573 on, as the bars begin at 5.
  if (begin != end) update(kLeft + begin, top, end - begin, kBarHeight);
  if (before.marker_begin() != channel.marker_begin())
    for (const CHANNEL& state : {before, channel})
      update(kLeft + state.marker_begin(), top, kMarkerWidth, kBarHeight);
}

void QZVUMeter::clear() {
  for (CHANNEL& channel : channels_) {
    // Channels that are empty already cause no repaint, so this may be called again and again.
    if (channel.level == 0 && channel.peak_level == 0) continue;
    channel = {channel.top};
    update();
  }
}

void QZVUMeter::paintEvent(QPaintEvent* event) {
  QPainter painter(this);
  drawFrame(&painter);
  // The texts are costlier than the bars and are drawn only if their rows need it.
  if (event->region().intersects(kTextRows)) draw_texts(painter);

  const auto draw = [&](int begin, int end, int top) {
    if (begin < end)
      painter.drawPixmap(kLeft + begin, top, scale_pixmap_, begin, 0, end - begin, kBarHeight);
  };
  for (const CHANNEL& channel : channels_) {
    draw(0, channel.level, channel.top);
    const int marker = channel.marker_begin();
    if (marker != channel.level) draw(marker, marker + kMarkerWidth, channel.top);
  }
}

void QZVUMeter::draw_texts(QPainter& painter) const {
  painter.setPen(Qt::gray);
  painter.setFont(QFont("Courier", 8));
  // The labels are placed from right to left, and each one must end before the last one drawn
  // begins.
  int free_until = width();
  const auto draw = [&](int left, int right, const QString& text) {
    constexpr int kFlags = Qt::AlignCenter | Qt::TextDontClip;
    const QRect box(QPoint(left, 12), QPoint(right, 21));
    const QRect place = painter.boundingRect(box, kFlags, text);
    if (place.right() + 2 > free_until) return;  // a narrow meter has no room for all of them
    painter.drawText(box, kFlags, text);
    free_until = place.left();
  };
  draw(bar_width_ - 3, bar_width_ + 6, "0");
  for (const int db : {3, 5, 7, 10, 15, 20, 25, 30, 40, 50, 60}) {
    // With 8 pixels per dB, -20 begins at 728 - 160 + 5 = 573, exactly where a bar of that level
    // ends. Labels too far left would meet the "dB".
    const int left = bar_width_ - pixels_per_db_ * db + kLeft;
    if (left > 15) draw(left, left + (db < 10 ? 9 : 15), QString::number(-db));
  }
  draw(7, 16, "dB");
}

void QZVUMeter::resizeEvent(QResizeEvent* /*event*/) {
  // A change of height alone leaves the scale valid. Otherwise the stored levels belong to the old
  // scale and are dropped.
  if (width() == bar_width_ + 2 * kLeft) return;
  set_scale();
  clear();
}

void QZVUMeter::mousePressEvent(QMouseEvent* event) {
  if (event->button() == Qt::RightButton) Q_EMIT rbPressed(event->globalPosition().toPoint());
}

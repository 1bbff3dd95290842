#pragma once

#include <QFrame>
#include <QPixmap>
#include <array>
#include <atomic>
#include <vector>

class SAMPLE_BUFFER;

/// Shows the level of the latest buffer in two bars, from -90 to 0 dB, with markers that hold the
/// peaks for a while. A mono signal is shown on both.
class QZVUMeter : public QFrame {
  Q_OBJECT

 public:
  explicit QZVUMeter(QWidget* parent = nullptr, const char* name = "");

  /// The levels are looked up in a table of 2^bits / 2 entries; at least 2 bits.
  void set_resolution(int bits);
  /// In updates, of which there are up to 50 a second; 0 shows no markers.
  void set_peak_hold(int ticks);
  /// Makes room for buffers of that length, so that the engine needn't do it.
  void reserve(int length);
  /// Shows nothing until the next buffer comes.
  void clear();

 public Q_SLOTS:
  /// For the engine's thread, which never waits here: a buffer that comes at a bad moment is
  /// dropped.
  void dataUpdated(const SAMPLE_BUFFER* buffer);

 Q_SIGNALS:
  /// The right button, with the pointer's place on the screen.
  void rbPressed(QPoint position);

 protected:
  void timerEvent(QTimerEvent* event) override;
  void paintEvent(QPaintEvent* event) override;
  void resizeEvent(QResizeEvent* event) override;
  void mousePressEvent(QMouseEvent* event) override;

 private:
  /// Lengths are in pixels.
  struct CHANNEL {
    int top;
    int level = 0;
    int peak_level = 0;
    /// Updates until the marker goes; negative when there is none.
    int peak_hold = -1;

    int marker_begin() const;
  };

  int new_level(const std::vector<float>& samples) const;
  void show_level(CHANNEL& channel, int level);
  void set_scale();
  void draw_scale();
  void draw_texts(QPainter& painter) const;

  std::array<CHANNEL, 2> channels_{CHANNEL{6}, CHANNEL{24}};
  int hold_time_ = -1;
  std::vector<int> db_table_;
  int bar_width_ = 0, pixels_per_db_ = 1, hold_threshold_ = 0;
  /// A full bar.
  QPixmap scale_pixmap_;

  /// Set by the side that uses what follows. Neither side waits for it.
  std::atomic_flag busy_;
  std::array<std::vector<float>, 2> copies_;
  bool data_ready_ = false;
};

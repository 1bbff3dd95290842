#pragma once

#include <alsa/asoundlib.h>

#include <array>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <vector>

/// Ends the program, once the terminal is restored.
struct Failure {
  int status;
  std::string message;
};
Failure function_failure(const std::string& function, int error);

/// One or two channels of a mixer element, as the screen shows them beside each other.
struct Column {
  size_t element;
  snd_mixer_selem_channel_id_t first;
  std::optional<snd_mixer_selem_channel_id_t> second;
  bool is_capture = false;  ///< its volume is that of recording
  bool is_choice = false;   ///< has items instead of levels
  bool has_suffix = false;  ///< the element has columns for playback too
  bool shows_volume = false;
  bool shows_mute = false;
  bool shows_capture = false;  ///< the switch for recording
};

/// What the user wants of a column; `left` and `right` are percent of the range, or steps through
/// the items.
struct Changes {
  int left = 0, right = 0;
  bool mute_left = false, mute_right = false;
  bool capture_left = false, capture_right = false;
  bool equalise = false;
};

/// What a column shows, left and right; where there is one channel, both are the same.
struct Levels {
  std::array<int, 2> percent{};
  std::optional<std::array<bool, 2>> sounds, records;  ///< the switches that it shows
  std::array<std::string, 2> items;
};

/// The mixer of a sound card. Its columns stay as they were found at the start; an element that
/// has gone since is a Failure when its column is used.
class Mixer {
 public:
  explicit Mixer(const std::string& device);

  const std::string& card_name() const { return card_name_; }
  const std::string& chip_name() const { return chip_name_; }
  const std::vector<Column>& columns() const { return columns_; }
  std::string name(const Column& column) const;

  Levels read(const Column& column) const;
  void apply(const Column& column, const Changes& changes);

  /// Where word comes of changes by others, which `handle_events` takes in.
  std::vector<pollfd> poll_descriptors() const;
  void handle_events(std::span<pollfd> descriptors);

 private:
  struct Closer {
    void operator()(snd_mixer_t* mixer) const { snd_mixer_close(mixer); }
  };
  struct Element {
    std::string name;
    unsigned index;
  };
  void add_columns(snd_mixer_elem_t* element);
  snd_mixer_elem_t* find(const Column& column) const;

  std::string card_name_, chip_name_;
  std::unique_ptr<snd_mixer_t, Closer> mixer_;
  std::vector<Element> elements_;
  std::vector<Column> columns_;
};

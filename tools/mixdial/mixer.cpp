/*
 * Reads and changes the levels of a sound card through ALSA's simple mixer elements. The
 * constructor fetches the card's names, opens the mixer and turns active elements into columns,
 * which afterwards stay fixed. A column holds the number of an entry in `elements_`, and `read`
 * and `apply` find the live element anew from the name and index there. Playback and capture share
 * their code through two tables of library functions. Changes by others come in through
 * `poll_descriptors` and then `handle_events`, after which `read` gives the new values.
 */
#include "tools/mixdial/mixer.h"

#include <algorithm>
#include <cstdlib>

namespace {

using Channel = snd_mixer_selem_channel_id_t;

/// The library has each function twice. The `has` functions answer a negative number for elements
/// that know nothing of the question.
struct Direction {
  int (*has_channel)(snd_mixer_elem_t*, Channel);
  int (*has_volume)(snd_mixer_elem_t*);
  int (*has_joined_volume)(snd_mixer_elem_t*);
  int (*get_range)(snd_mixer_elem_t*, long*, long*);
  int (*get_volume)(snd_mixer_elem_t*, Channel, long*);
  int (*set_volume)(snd_mixer_elem_t*, Channel, long);
  int (*set_all_volumes)(snd_mixer_elem_t*, long);
  int (*has_switch)(snd_mixer_elem_t*);
  int (*has_joined_switch)(snd_mixer_elem_t*);
  int (*get_switch)(snd_mixer_elem_t*, Channel, int*);
  int (*set_switch)(snd_mixer_elem_t*, Channel, int);
  int (*set_all_switches)(snd_mixer_elem_t*, int);
};
// Filled by position, so the order must be that of the members. Many of them have the same type,
// and the compiler would accept two that are swapped.
constexpr Direction PLAYBACK = {
    snd_mixer_selem_has_playback_channel,       snd_mixer_selem_has_playback_volume,
    snd_mixer_selem_has_playback_volume_joined, snd_mixer_selem_get_playback_volume_range,
    snd_mixer_selem_get_playback_volume,        snd_mixer_selem_set_playback_volume,
    snd_mixer_selem_set_playback_volume_all,    snd_mixer_selem_has_playback_switch,
    snd_mixer_selem_has_playback_switch_joined, snd_mixer_selem_get_playback_switch,
    snd_mixer_selem_set_playback_switch,        snd_mixer_selem_set_playback_switch_all};
constexpr Direction CAPTURE = {
    snd_mixer_selem_has_capture_channel,       snd_mixer_selem_has_capture_volume,
    snd_mixer_selem_has_capture_volume_joined, snd_mixer_selem_get_capture_volume_range,
    snd_mixer_selem_get_capture_volume,        snd_mixer_selem_set_capture_volume,
    snd_mixer_selem_set_capture_volume_all,    snd_mixer_selem_has_capture_switch,
    snd_mixer_selem_has_capture_switch_joined, snd_mixer_selem_get_capture_switch,
    snd_mixer_selem_set_capture_switch,        snd_mixer_selem_set_capture_switch_all};

const Direction& direction_of(const Column& column) {
  return column.is_capture ? CAPTURE : PLAYBACK;
}

/// The channels that one column shows.
struct Pair {
  // A pair without a second channel keeps the unknown one, which `find_channels` never takes as
  // present.
  Channel first, second = SND_MIXER_SCHN_UNKNOWN;
};
constexpr Pair FRONT = {SND_MIXER_SCHN_FRONT_LEFT, SND_MIXER_SCHN_FRONT_RIGHT};
// Their order is that of an element's columns on the screen.
constexpr Pair PLAYBACK_PAIRS[] = {FRONT,
                                   {SND_MIXER_SCHN_REAR_LEFT, SND_MIXER_SCHN_REAR_RIGHT},
                                   {SND_MIXER_SCHN_FRONT_CENTER},
                                   {SND_MIXER_SCHN_WOOFER}};

/// Nothing when the element has neither channel.
std::optional<Column> find_channels(snd_mixer_elem_t* element, const Direction& direction,
                                    Pair pair) {
  const auto has = [&](Channel channel) {
    return channel != SND_MIXER_SCHN_UNKNOWN && direction.has_channel(element, channel) > 0;
  };
  Column column{};
  // An element with just the right channel gets it as `first` and no `second`, so `first` is valid
  // in any column that is returned. Where the pair has one channel and the element lacks it,
  // `first` becomes the unknown channel and the next line gives up.
  column.first = has(pair.first) ? pair.first : pair.second;
  if (!has(column.first)) return {};
  if (column.first != pair.second && has(pair.second)) column.second = pair.second;
  return column;
}

int percent_of(snd_mixer_elem_t* element, const Direction& direction, Channel channel) {
  long min = 0, max = 0, volume = 0;
  // A range without extent counts as 0 percent, which also keeps the division below from dividing
  // by zero.
  if (direction.get_range(element, &min, &max) < 0 || max <= min ||
      direction.get_volume(element, channel, &volume) < 0) {
    return 0;
  }
  // Half the range is added to round to the nearest percent. In a range of 0 to 31, volume 21 is
  // (2100 + 15) / 31 = 68, where plain division would give 67.
  return ((volume - min) * 100 + (max - min) / 2) / (max - min);
}

/// The channel's volume after a change by so many percent. Any value may be a volume, also -1.
std::optional<long> moved_volume(snd_mixer_elem_t* element, const Direction& direction,
                                 Channel channel, int percent) {
  long min = 0, max = 0, volume = 0;
  if (direction.get_range(element, &min, &max) < 0 ||
      direction.get_volume(element, channel, &volume) < 0) {
    return {};
  }
  // Must come before the step is computed, since that is at least 1 and would move a channel that
  // is to stay.
  if (percent == 0) return volume;
  // Rounded to the nearest unit, but at least one, so that a key has an effect on coarse ranges
  // too: 5 percent of 0 to 3 is (15 + 50) / 100 = 0 and becomes 1.
  const long step = std::max(((max - min) * std::abs(percent) + 50) / 100, 1L);
  return std::clamp(volume + (percent < 0 ? -step : step), min, max);
}

// Works out both new volumes before writing either, so a failed reading leaves the element
// untouched.
void change_volume(snd_mixer_elem_t* element, const Column& column, const Changes& changes) {
  const Direction& direction = direction_of(column);
  const bool all_joined = direction.has_joined_volume(element) > 0;
  const bool joined = all_joined || !column.second;
  // With one volume for both sides, a key for the right side must work as well, so its percentage
  // is used when the left has none. If both are given, the left one counts and the change is not
  // made twice.
  const int left_percent = joined && changes.left == 0 ? changes.right : changes.left;
  auto left = moved_volume(element, direction, column.first, left_percent);
  auto right = joined ? left : moved_volume(element, direction, *column.second, changes.right);
  if (!left || !right) return;
  // A request to equalise by key carries no percentages, so these are the present volumes: 30 and
  // 41 both become 35.
  if (changes.equalise) left = right = (*left + *right) / 2;
  // An element may join its channels, or the column may have just one. In the second case only
  // that channel is written, since the element may have others that belong to other columns.
  if (all_joined) {
    direction.set_all_volumes(element, *left);
  } else {
    direction.set_volume(element, column.first, *left);
    if (!joined) direction.set_volume(element, *column.second, *right);
  }
}

void toggle(snd_mixer_elem_t* element, const Direction& direction, const Column& column, bool left,
            bool right) {
  int on = 0;
  // One switch serves all channels here, so a request for both sides must flip it once; flipping
  // it for each would undo the first.
  if (direction.has_joined_switch(element) > 0) {
    if ((left || right) && direction.get_switch(element, column.first, &on) == 0) {
      direction.set_all_switches(element, !on);
    }
    return;
  }
  // Each side flips from its own state. If left is on and right is off, a request for both swaps
  // them. In a column of one channel the request for the left side is the one that counts.
  if (left && direction.get_switch(element, column.first, &on) == 0) {
    direction.set_switch(element, column.first, !on);
  }
  if (right && column.second && direction.get_switch(element, *column.second, &on) == 0) {
    direction.set_switch(element, *column.second, !on);
  }
}

std::array<bool, 2> read_switches(snd_mixer_elem_t* element, const Direction& direction,
                                  const Column& column) {
  int left = 0;
  // If this fails, `left` keeps its 0 and the switch reads as off.
  direction.get_switch(element, column.first, &left);
  int right = left;
  // Where there is no such channel, this leaves the value as it is.
  if (column.second) direction.get_switch(element, *column.second, &right);
  return {left != 0, right != 0};
}

// Only the sign of `direction` matters, so a key for 5 percent also moves one item. The ends do
// not wrap round.
void step_item(snd_mixer_elem_t* element, int channel, int direction) {
  unsigned item;
  if (direction == 0 ||
      snd_mixer_selem_get_enum_item(element, static_cast<Channel>(channel), &item) < 0) {
    return;
  }
  // Made signed first, so that stepping back from item 0 gives -1 and is refused below.
  const int next = static_cast<int>(item) + (direction < 0 ? -1 : 1);
  if (next < 0 || next >= snd_mixer_selem_get_enum_items(element)) return;
  snd_mixer_selem_set_enum_item(element, static_cast<Channel>(channel), next);
}

std::string read_item(snd_mixer_elem_t* element, int channel) {
  unsigned item;
  char name[64] = "";
  // A channel that has no item to tell gives an empty name, which draws as nothing.
  if (snd_mixer_selem_get_enum_item(element, static_cast<Channel>(channel), &item) < 0 ||
      snd_mixer_selem_get_enum_item_name(element, item, sizeof name, name) < 0) {
    return {};
  }
  return name;
}

// Passes results that are not negative through, so a call that returns a count can be wrapped
// where the count is used.
int checked(const char* function, int result) {
  if (result < 0) throw function_failure(function, result);
  return result;
}

}  // namespace

// `error` is a negative error number, as the library returns them; callers that find a fault
// themselves pass one such as -EINVAL.
Failure function_failure(const std::string& function, int error) {
  return {2, "mixdial: function " + function + " failed: " + snd_strerror(error) + "\n"};
}

Mixer::Mixer(const std::string& device) {
  snd_ctl_t* card;
  if (const int error = snd_ctl_open(&card, device.c_str(), 0); error < 0) {
    throw Failure{1, "mixdial: function snd_ctl_open failed for " + device + ": " +
                         snd_strerror(error) + "\n"};
  }
  snd_ctl_card_info_t* info;
  // The memory is on the stack and goes when the constructor returns, so the names are copied into
  // members.
  snd_ctl_card_info_alloca(&info);
  checked("snd_ctl_card_info", snd_ctl_card_info(card, info));
  card_name_ = snd_ctl_card_info_get_name(info);
  chip_name_ = snd_ctl_card_info_get_mixername(info);
  checked("snd_ctl_close", snd_ctl_close(card));

  snd_mixer_t* mixer;
  checked("snd_mixer_open", snd_mixer_open(&mixer, 0));
  // Owned from here on: if a later step throws, the member's destructor closes the mixer.
  mixer_.reset(mixer);
  checked("snd_mixer_attach", snd_mixer_attach(mixer, device.c_str()));
  checked("snd_mixer_selem_register", snd_mixer_selem_register(mixer, nullptr, nullptr));
  // Elements come into being with the load, which needs the card attached and the simple element
  // class registered beforehand.
  checked("snd_mixer_load", snd_mixer_load(mixer));
  for (auto* element = snd_mixer_first_elem(mixer); element;
       element = snd_mixer_elem_next(element)) {
    if (snd_mixer_selem_is_active(element)) add_columns(element);
  }
}

void Mixer::add_columns(snd_mixer_elem_t* element) {
  // Taken before the element is stored, so this is the index it is about to get. `columns_before`
  // later tells whether playback has added a column.
  const size_t number = elements_.size(), columns_before = columns_.size();
  elements_.push_back({snd_mixer_selem_get_name(element), snd_mixer_selem_get_index(element)});

  const bool records = CAPTURE.has_switch(element) > 0;
  for (const Pair& pair : PLAYBACK_PAIRS) {
    auto column = find_channels(element, PLAYBACK, pair);
    if (!column) continue;
    column->element = number;
    column->is_choice = snd_mixer_selem_is_enumerated(element) > 0;
    if (!column->is_choice) {
      // The switches are shown just on the front pair, so an element with several playback columns
      // does not offer the same switch in each.
      const bool is_front = pair.first == FRONT.first;
      column->shows_mute = is_front && PLAYBACK.has_switch(element) > 0;
      column->shows_capture = is_front && records;
      column->shows_volume = PLAYBACK.has_volume(element) > 0;
    }
    columns_.push_back(*column);
  }

  const bool plays = columns_.size() > columns_before;
  const bool has_volume = CAPTURE.has_volume(element) > 0;
  // Capture gets a column of its own if it has a volume, or if it has a switch and no playback
  // column exists to show it. An element with playback channels and a capture switch but no
  // capture volume ends here.
  if (!has_volume && (plays || !records)) return;
  auto column = find_channels(element, CAPTURE, FRONT);
  if (!column) return;
  column->element = number;
  column->is_capture = true;
  column->has_suffix = plays;
  // With playback columns the switch has been dealt with above, so the capture column then shows
  // just the volume.
  column->shows_capture = !plays && records;
  column->shows_volume = has_volume;
  columns_.push_back(*column);
}

std::string Mixer::name(const Column& column) const {
  const auto& [name, index] = elements_[column.element];
  // The second element named "Mic", with index 1, gives "Mic Capture 1" for its capture column if
  // it also plays.
  return name + (column.has_suffix ? " Capture" : "") +
         (index != 0 ? " " + std::to_string(index) : "");
}

// Looked up for each use instead of keeping a pointer, since handling events may remove elements
// and a kept pointer would then dangle.
snd_mixer_elem_t* Mixer::find(const Column& column) const {
  const auto& [name, index] = elements_[column.element];
  snd_mixer_selem_id_t* id;
  snd_mixer_selem_id_alloca(&id);
  snd_mixer_selem_id_set_name(id, name.c_str());
  snd_mixer_selem_id_set_index(id, index);
  snd_mixer_elem_t* const element = snd_mixer_find_selem(mixer_.get(), id);
  if (!element) throw function_failure("snd_mixer_find_selem()", -EINVAL);
  return element;
}

Levels Mixer::read(const Column& column) const {
  snd_mixer_elem_t* const element = find(column);
  Levels levels;
  if (column.is_choice) {
    levels.items = {read_item(element, 0), read_item(element, 1)};
    return levels;
  }
  if (column.shows_volume) {
    const Direction& direction = direction_of(column);
    levels.percent = {percent_of(element, direction, column.first),
                      percent_of(element, direction, column.second.value_or(column.first))};
  }
  if (column.shows_mute) levels.sounds = read_switches(element, PLAYBACK, column);
  if (column.shows_capture) levels.records = read_switches(element, CAPTURE, column);
  return levels;
}

void Mixer::apply(const Column& column, const Changes& changes) {
  snd_mixer_elem_t* const element = find(column);
  if (column.is_choice) {
    // For items, `left` and `right` step the first two channels independently. Muting, capture and
    // equalising have no meaning there.
    step_item(element, 0, changes.left);
    step_item(element, 1, changes.right);
    return;
  }
  // This runs before each drawing of the mixer page, mostly with nothing to change. Without the
  // test, the volumes just read would be written back each time.
  if (column.shows_volume && (changes.left != 0 || changes.right != 0 || changes.equalise)) {
    change_volume(element, column, changes);
  }
  if (column.shows_mute) {
    toggle(element, PLAYBACK, column, changes.mute_left, changes.mute_right);
  }
  if (column.shows_capture) {
    toggle(element, CAPTURE, column, changes.capture_left, changes.capture_right);
  }
}

std::vector<pollfd> Mixer::poll_descriptors() const {
  const int count =
      checked("snd_mixer_poll_descriptors_count", snd_mixer_poll_descriptors_count(mixer_.get()));
  std::vector<pollfd> descriptors(count);
  if (checked("snd_mixer_poll_descriptors",
              snd_mixer_poll_descriptors(mixer_.get(), descriptors.data(), count)) != count) {
    throw function_failure("snd_mixer_poll_descriptors (err != count)", -EINVAL);
  }
  return descriptors;
}

void Mixer::handle_events(std::span<pollfd> descriptors) {
  unsigned short events = 0;
  checked("snd_mixer_poll_descriptors_revents",
          snd_mixer_poll_descriptors_revents(mixer_.get(), descriptors.data(), descriptors.size(),
                                             &events));
  // Ends the program, since descriptors in this state would be ready again at once and the main
  // loop would spin.
  if (events & POLLNVAL) {
    throw function_failure("snd_mixer_poll_descriptors (POLLNVAL)", -ENODEV);
  }
  if (events & POLLERR) throw function_failure("snd_mixer_poll_descriptors (POLLERR)", -ENODEV);
  // This makes the library take in what others changed; the next `read` shows it.
  if (events & POLLIN) checked("snd_mixer_handle_events", snd_mixer_handle_events(mixer_.get()));
}

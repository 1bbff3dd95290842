// The mixer of the sound card that exists in time only: levels that all programs with the same
// sequencer hub share, and that tell them when one is changed.
//
// The text file SOUNDCARD_MIXER takes the place of its usual controls, one a line:
//   CHANNELS RANGE LEVEL NAME[,INDEX]
// RANGE is `switch`, LEAST..MOST or the names of a choice (Mic/Line/CD). Controls come and go when
// the file is written in place; a # before a line takes one away, and the others keep their levels.

#include <alsa/asoundlib.h>
#include <alsa/control_external.h>
#include <fcntl.h>
#include <sys/inotify.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <cstring>
#include <fstream>
#include <memory>
#include <sstream>
#include <string>
#include <utility>
#include <vector>

namespace {

constexpr const char* kUsualControls =
    "2 0..100 74 Master Playback Volume\n"
    "2 switch 1 Master Playback Switch\n"
    "2 0..100 50 Capture Volume\n"
    "2 switch 1 Capture Switch\n";

constexpr unsigned kMaxChannels = 8;
using Levels = std::array<long, kMaxChannels>;

struct Control {
  int line = 0;
  unsigned channels = 0, index = 0;
  int type = SND_CTL_ELEM_TYPE_INTEGER;
  long least = 0, most = 1, initial = 0;
  std::vector<std::string> items = {};  // of a choice
  std::string name = {};

  bool operator==(const Control&) const = default;
};

std::vector<Control> Parse(std::istream&& text) {
  std::vector<Control> controls;
  std::string line, range, item;
  for (int number = 0; std::getline(text, line); ++number) {
    Control control{.line = number};
    std::istringstream words(line);
    words >> control.channels >> range >> control.initial >> std::ws;
    if (!std::getline(words, control.name, ',') || control.channels > kMaxChannels) continue;
    words >> control.index;
    if (range == "switch") {
      control.type = SND_CTL_ELEM_TYPE_BOOLEAN;
    } else if (std::sscanf(range.c_str(), "%ld..%ld", &control.least, &control.most) != 2) {
      control.type = SND_CTL_ELEM_TYPE_ENUMERATED;
      for (std::istringstream items(range); std::getline(items, item, '/');)
        control.items.push_back(item);
    }
    controls.push_back(control);
  }
  return controls;
}

struct Mixer {
  snd_ctl_ext_t ext{};
  const char* text = std::getenv("SOUNDCARD_MIXER");
  int file = -1;
  std::vector<Control> controls;
  std::vector<std::pair<Control, Levels>> told;  // as the program knows them from events

  ~Mixer() {
    close(file);
    close(ext.poll_fd);
  }
  void ReadControls() {
    controls = text ? Parse(std::ifstream(text)) : Parse(std::istringstream(kUsualControls));
  }
  // The file holds the distance to the initial levels: zeros where nobody has set any.
  Levels Read(const Control& control) const {
    Levels levels{};
    if (pread(file, &levels, sizeof levels, control.line * sizeof levels) < 0) return {};
    for (long& level : levels) level += control.initial;
    return levels;
  }
  template <typename Level>
  int Write(const Control& control, const Level* values) const {
    Levels levels = Read(control);
    if (std::equal(values, values + control.channels, levels.begin())) return 0;
    std::copy_n(values, control.channels, levels.begin());
    for (long& level : levels) level -= control.initial;
    return pwrite(file, &levels, sizeof levels, control.line * sizeof levels) < 0 ? -errno : 1;
  }
};

Mixer& MixerOf(snd_ctl_ext_t* ext) { return *static_cast<Mixer*>(ext->private_data); }

void Close(snd_ctl_ext_t* ext) { delete &MixerOf(ext); }

int Count(snd_ctl_ext_t* ext) { return MixerOf(ext).controls.size(); }

void Identify(const Control& control, snd_ctl_elem_id_t* id) {
  snd_ctl_elem_id_set_interface(id, SND_CTL_ELEM_IFACE_MIXER);
  snd_ctl_elem_id_set_name(id, control.name.c_str());
  snd_ctl_elem_id_set_index(id, control.index);
}

int List(snd_ctl_ext_t* ext, unsigned index, snd_ctl_elem_id_t* id) {
  Identify(MixerOf(ext).controls[index], id);
  return 0;
}

snd_ctl_ext_key_t Find(snd_ctl_ext_t* ext, const snd_ctl_elem_id_t* id) {
  const std::vector<Control>& controls = MixerOf(ext).controls;
  const std::string name = snd_ctl_elem_id_get_name(id);
  const unsigned number = snd_ctl_elem_id_get_numid(id);
  // Numbers change when controls come and go.
  if (name.empty() && number > 0 && number <= controls.size()) return number - 1;
  for (size_t i = 0; i < controls.size(); ++i)
    if (controls[i].name == name && controls[i].index == snd_ctl_elem_id_get_index(id)) return i;
  return SND_CTL_EXT_KEY_NOT_FOUND;
}

int Describe(snd_ctl_ext_t* ext, snd_ctl_ext_key_t key, int* type, unsigned* access,
             unsigned* count) {
  const Control& control = MixerOf(ext).controls[key];
  *type = control.type;
  *access = SND_CTL_EXT_ACCESS_READWRITE;
  *count = control.channels;
  return 0;
}

int Range(snd_ctl_ext_t* ext, snd_ctl_ext_key_t key, long* least, long* most, long* step) {
  const Control& control = MixerOf(ext).controls[key];
  *least = control.least;
  *most = control.most;
  *step = 1;
  return 0;
}

int CountItems(snd_ctl_ext_t* ext, snd_ctl_ext_key_t key, unsigned* count) {
  *count = MixerOf(ext).controls[key].items.size();
  return 0;
}

int NameItem(snd_ctl_ext_t* ext, snd_ctl_ext_key_t key, unsigned item, char* name, size_t size) {
  const std::vector<std::string>& items = MixerOf(ext).controls[key].items;
  if (item >= items.size()) return -EINVAL;
  std::snprintf(name, size, "%s", items[item].c_str());
  return 0;
}

template <typename Level>
int Get(snd_ctl_ext_t* ext, snd_ctl_ext_key_t key, Level* values) {
  const Control& control = MixerOf(ext).controls[key];
  std::copy_n(MixerOf(ext).Read(control).begin(), control.channels, values);
  return 0;
}

template <typename Level>
int Set(snd_ctl_ext_t* ext, snd_ctl_ext_key_t key, Level* values) {
  return MixerOf(ext).Write(MixerOf(ext).controls[key], values);
}

void Subscribe(snd_ctl_ext_t* ext, int) {
  Mixer& mixer = MixerOf(ext);
  mixer.told.clear();
  for (const Control& control : mixer.controls)
    mixer.told.emplace_back(control, mixer.Read(control));
}

int NextEvent(snd_ctl_ext_t* ext, snd_ctl_elem_id_t* id, unsigned* mask) {
  Mixer& mixer = MixerOf(ext);
  alignas(inotify_event) char changes[1024];
  ssize_t size;
  while ((size = read(ext->poll_fd, changes, sizeof changes)) > 0) {
    for (ssize_t at = 0; at < size; at += sizeof(inotify_event)) {  // without names
      if (reinterpret_cast<inotify_event*>(changes + at)->mask & IN_CLOSE_WRITE)
        mixer.ReadControls();
    }
  }
  const auto tell = [&](const Control& control, unsigned event) {
    Identify(control, id);
    *mask = event;
    return 1;
  };
  for (auto known = mixer.told.begin(); known != mixer.told.end(); ++known) {
    const Control control = known->first;
    if (std::find(mixer.controls.begin(), mixer.controls.end(), control) == mixer.controls.end()) {
      mixer.told.erase(known);
      return tell(control, SND_CTL_EVENT_MASK_REMOVE);
    }
    const Levels levels = mixer.Read(control);
    if (std::exchange(known->second, levels) != levels)
      return tell(control, SND_CTL_EVENT_MASK_VALUE);
  }
  for (const Control& control : mixer.controls) {
    if (std::any_of(mixer.told.begin(), mixer.told.end(),
                    [&](const auto& known) { return known.first == control; }))
      continue;
    mixer.told.emplace_back(control, mixer.Read(control));
    return tell(control, SND_CTL_EVENT_MASK_ADD);
  }
  return -EAGAIN;
}

constexpr snd_ctl_ext_callback_t MakeCallbacks() {
  snd_ctl_ext_callback_t callbacks{};
  callbacks.close = Close;
  callbacks.elem_count = Count;
  callbacks.elem_list = List;
  callbacks.find_elem = Find;
  callbacks.get_attribute = Describe;
  callbacks.get_integer_info = Range;
  callbacks.get_enumerated_info = CountItems;
  callbacks.get_enumerated_name = NameItem;
  callbacks.read_integer = Get<long>;
  callbacks.read_enumerated = Get<unsigned>;
  callbacks.write_integer = Set<long>;
  callbacks.write_enumerated = Set<unsigned>;
  callbacks.subscribe_events = Subscribe;
  callbacks.read_event = NextEvent;
  return callbacks;
}

constexpr snd_ctl_ext_callback_t kCallbacks = MakeCallbacks();

}  // namespace

extern "C" {

SND_CTL_PLUGIN_DEFINE_FUNC(soundcard) {
  (void)root;
  (void)conf;
  const char* hub = std::getenv("SEQUENCER_HUB");
  if (!hub) return -ENODEV;
  const std::string path = std::string(hub) + "-mixer";
  auto mixer = std::make_unique<Mixer>();
  snd_ctl_ext_t& ext = mixer->ext;
  mixer->file = open(path.c_str(), O_RDWR | O_CREAT | O_CLOEXEC, 0600);
  ext.poll_fd = inotify_init1(IN_NONBLOCK | IN_CLOEXEC);
  if (mixer->file < 0 || inotify_add_watch(ext.poll_fd, path.c_str(), IN_MODIFY) < 0) return -errno;
  if (mixer->text && inotify_add_watch(ext.poll_fd, mixer->text, IN_CLOSE_WRITE) < 0) return -errno;
  mixer->ReadControls();
  ext.version = SND_CTL_EXT_VERSION;
  std::strcpy(ext.id, "StandIn");
  for (char* text : {ext.driver, ext.name, ext.mixername}) std::strcpy(text, "Stand-in");
  std::strcpy(ext.longname, "Stand-in sound card");
  ext.callback = &kCallbacks;
  ext.private_data = mixer.get();
  const int error = snd_ctl_ext_create(&ext, name, mode);
  if (error < 0) return error;
  mixer.release();  // Close owns it from here on
  *handlep = ext.handle;
  return 0;
}

SND_CTL_PLUGIN_SYMBOL(soundcard)
}

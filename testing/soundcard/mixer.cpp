// The mixer of the sound card that exists in time only: levels that all programs with the same
// sequencer hub share, and that tell them when one is changed.

#include <alsa/asoundlib.h>
#include <alsa/control_external.h>
#include <fcntl.h>
#include <sys/inotify.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <cstring>
#include <memory>
#include <string>

namespace {

constexpr int kChannels = 2;
constexpr struct {
  const char* name;
  int type;
  long most, initial;
} kControls[] = {{"Master Playback Volume", SND_CTL_ELEM_TYPE_INTEGER, 100, 74},
                 {"Master Playback Switch", SND_CTL_ELEM_TYPE_BOOLEAN, 1, 1},
                 {"Capture Volume", SND_CTL_ELEM_TYPE_INTEGER, 100, 50},
                 {"Capture Switch", SND_CTL_ELEM_TYPE_BOOLEAN, 1, 1}};
constexpr int kCount = std::size(kControls);

using Levels = std::array<std::array<long, kChannels>, kCount>;

struct Mixer {
  snd_ctl_ext_t ext{};
  int file = -1;
  Levels told{};  // as the program knows them from events

  ~Mixer() {
    close(file);
    close(ext.poll_fd);
  }
  Levels Read() const {
    Levels levels;
    for (int i = 0; i < kCount; ++i) levels[i].fill(kControls[i].initial);
    // An empty file leaves them as they are.
    return pread(file, &levels, sizeof levels, 0) < 0 ? Levels{} : levels;
  }
};

Mixer& MixerOf(snd_ctl_ext_t* ext) { return *static_cast<Mixer*>(ext->private_data); }

void Close(snd_ctl_ext_t* ext) { delete &MixerOf(ext); }

int Count(snd_ctl_ext_t*) { return kCount; }

int List(snd_ctl_ext_t*, unsigned index, snd_ctl_elem_id_t* id) {
  snd_ctl_elem_id_set_interface(id, SND_CTL_ELEM_IFACE_MIXER);
  snd_ctl_elem_id_set_name(id, kControls[index].name);
  return 0;
}

snd_ctl_ext_key_t Find(snd_ctl_ext_t*, const snd_ctl_elem_id_t* id) {
  const unsigned number = snd_ctl_elem_id_get_numid(id);
  if (number > 0 && number <= kCount) return number - 1;
  for (int i = 0; i < kCount; ++i)
    if (std::strcmp(snd_ctl_elem_id_get_name(id), kControls[i].name) == 0) return i;
  return SND_CTL_EXT_KEY_NOT_FOUND;
}

int Describe(snd_ctl_ext_t*, snd_ctl_ext_key_t key, int* type, unsigned* access, unsigned* count) {
  *type = kControls[key].type;
  *access = SND_CTL_EXT_ACCESS_READWRITE;
  *count = kChannels;
  return 0;
}

int Range(snd_ctl_ext_t*, snd_ctl_ext_key_t key, long* least, long* most, long* step) {
  *least = 0;
  *most = kControls[key].most;
  *step = 1;
  return 0;
}

int Get(snd_ctl_ext_t* ext, snd_ctl_ext_key_t key, long* value) {
  const Levels levels = MixerOf(ext).Read();
  std::copy(levels[key].begin(), levels[key].end(), value);
  return 0;
}

int Set(snd_ctl_ext_t* ext, snd_ctl_ext_key_t key, long* value) {
  Levels levels = MixerOf(ext).Read();
  if (std::equal(levels[key].begin(), levels[key].end(), value)) return 0;
  std::copy_n(value, kChannels, levels[key].begin());
  return pwrite(MixerOf(ext).file, &levels, sizeof levels, 0) < 0 ? -errno : 1;
}

void Subscribe(snd_ctl_ext_t* ext, int) { MixerOf(ext).told = MixerOf(ext).Read(); }

int NextEvent(snd_ctl_ext_t* ext, snd_ctl_elem_id_t* id, unsigned* mask) {
  Mixer& mixer = MixerOf(ext);
  alignas(inotify_event) char changes[1024];
  while (read(ext->poll_fd, changes, sizeof changes) > 0) {
  }
  const Levels levels = mixer.Read();
  for (int i = 0; i < kCount; ++i) {
    if (levels[i] == mixer.told[i]) continue;
    mixer.told[i] = levels[i];
    List(ext, i, id);
    snd_ctl_elem_id_set_numid(id, i + 1);
    *mask = SND_CTL_EVENT_MASK_VALUE;
    return 1;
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
  callbacks.read_integer = Get;
  callbacks.write_integer = Set;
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

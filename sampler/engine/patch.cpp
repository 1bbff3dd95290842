// The table of patches, their samples, and what holds for all of them.

#include "sampler/engine/patch.h"

#include <algorithm>
#include <atomic>
#include <climits>
#include <cmath>
#include <mutex>
#include <utility>

#include "sampler/engine/patch_table.h"

std::array<Patch, PATCH_COUNT> patches;
std::atomic<bool> jack_sync = false;

namespace {

int free_slot() {
  const auto active = [](const Patch& patch) { return patch.active; };
  const auto slot = std::find_if_not(patches.begin(), patches.end(), active);
  return slot == patches.end() ? PATCH_LIMIT : static_cast<int>(slot - patches.begin());
}

void restart_lfos() {
  for (Patch& patch : patches) {
    for (auto& restart : patch.restart_lfo) restart = true;
  }
}

void set_tempo(float bpm) {
  lfo_set_tempo(bpm);
  restart_lfos();
}

PatchPoints whole(const Sample& sample) {
  const int last = std::max(sample.count - 1, 0);
  return {0, last, 0, last};
}

PatchPoints get_points(const PatchSettings& settings) {
  return {settings.sample_start, settings.sample_stop, settings.loop_start, settings.loop_stop};
}

void set_points(PatchSettings& settings, const PatchPoints& points) {
  settings.sample_start = points.sample_start;
  settings.sample_stop = points.sample_stop;
  settings.loop_start = points.loop_start;
  settings.loop_stop = points.loop_stop;
}

/// Changes what the audio thread uses. The old sample is freed after the lock.
/// `prepare` does the rest before anybody hears the new one.
void replace(Patch& patch, bool active, Sample sample, const PatchPoints& points,
             const std::function<void()>& prepare = {}) {
  const std::lock_guard lock(patch.lock);
  patch.voices = {};
  patch.active = active;
  std::swap(patch.sample, sample);
  set_points(patch.settings, points);
  if (prepare) prepare();
}

/// A sample that couldn't be loaded comes empty.
int replace_sample(int id, Sample sample, const std::function<void(int)>& prepare) {
  Patch* const patch = patch_find(id);
  if (!patch) return PATCH_ID_INVALID;
  if (!sample.frames()) {
    if (patch->sample.frames()) set_points(patch->settings, whole(patch->sample));
    return PATCH_PARAM_INVALID;
  }
  const PatchPoints points = whole(sample);
  replace(*patch, true, std::move(sample), points, [&] {
    if (prepare) prepare(id);
  });
  patch->missing_sample.clear();
  return 0;
}

void change_rate(Patch& patch, int old_rate, int new_rate) {
  const PatchPoints points = patch_convert_points(get_points(patch.settings), old_rate, new_rate);
  if (!patch.missing_sample.empty()) set_points(patch.settings, points);
  if (!patch.sample.frames()) return;
  Sample sample;
  if (sample_load_file(sample, patch.sample.filename, new_rate) != 0) {
    sample = patch.sample;
    if (sample_convert(sample, old_rate, new_rate) != 0) return;
  }
  const int last = sample.count - 1;
  const auto [start, stop, loop_start, loop_stop] = points;
  replace(patch, true, std::move(sample),
          {std::min(start, last), std::min(stop, last), std::min(loop_start, last),
           std::min(loop_stop, last)});
}

}  // namespace

const char* patch_strerror(int error) {
  switch (error) {
    case PATCH_PARAM_INVALID:
      return "patch parameter is invalid";
    case PATCH_ID_INVALID:
      return "patch id is invalid";
    case PATCH_ALLOC_FAIL:
      return "failed to allocate space for patch";
    case PATCH_NOTE_INVALID:
      return "specified note is invalid";
    case PATCH_PAN_INVALID:
      return "specified panning is invalid";
    case PATCH_CHANNEL_INVALID:
      return "specified channel is invalid";
    case PATCH_VOL_INVALID:
      return "specified volume is invalid";
    case PATCH_PLAY_MODE_INVALID:
      return "specified patch play mode is invalid";
    case PATCH_LIMIT:
      return "maximum patch count reached, can't create another";
    case PATCH_SAMPLE_INVALID:
      return "specified sample is invalid";
    default:
      return "unknown error";
  }
}

Patch* patch_find(int id) {
  return id >= 0 && id < PATCH_COUNT && patches[id].active ? &patches[id] : nullptr;
}

// ---- The table

int patch_create(const std::string& name) {
  const int id = free_slot();
  if (id < 0) return id;
  Patch& patch = patches[id];
  patch.settings = {};
  patch.settings.param[PATCH_VOLUME].value = 0.7f;
  patch.settings.param[PATCH_VOLUME].vel_amt = 1;
  patch.settings.param[PATCH_CUTOFF].value = 1;
  patch.missing_sample.clear();
  patch.last_note = 60;
  for (auto& restart : patch.restart_lfo) restart = true;
  replace(patch, true, {}, {});
  patch_set_name(id, name);
  return id;
}

int patch_duplicate(int id) {
  const Patch* const from = patch_find(id);
  if (!from) return PATCH_ID_INVALID;
  const int copy = free_slot();
  if (copy < 0) return copy;
  Patch& patch = patches[copy];
  patch.settings = from->settings;
  patch.name = from->name;
  patch.missing_sample = from->missing_sample;
  patch.last_note = from->last_note;
  for (auto& restart : patch.restart_lfo) restart = true;
  const bool missing = !from->sample.frames();
  replace(patch, true, from->sample, missing ? get_points(from->settings) : whole(from->sample));
  return copy;
}

int patch_destroy(int id) {
  Patch* const patch = patch_find(id);
  if (!patch) return PATCH_ID_INVALID;
  replace(*patch, false, {}, {});
  return 0;
}

void patch_destroy_all() {
  for (int id = 0; id < PATCH_COUNT; ++id) patch_destroy(id);
}

std::vector<int> patch_dump() {
  std::vector<int> ids;
  for (int id = 0; id < PATCH_COUNT; ++id) {
    if (patches[id].active) ids.push_back(id);
  }
  // Patches that are equal in both keep the order in which these exchanges leave them: banks are
  // saved in it.
  const auto sort = [&ids](auto before) {
    for (size_t i = 0; i < ids.size(); ++i) {
      for (size_t k = i + 1; k < ids.size(); ++k) {
        if (before(patches[ids[k]].settings, patches[ids[i]].settings)) std::swap(ids[i], ids[k]);
      }
    }
  };
  using Settings = const PatchSettings&;
  sort([](Settings a, Settings b) { return a.channel < b.channel; });
  sort([](Settings a, Settings b) { return a.channel == b.channel && a.note < b.note; });
  return ids;
}

// ---- Samples

int patch_sample_load(int id, const std::string& file, const std::function<void()>& meanwhile) {
  return patch_load_samples({{id, file}}, meanwhile);
}

int patch_load_samples(const std::map<int, std::string>& files,
                       const std::function<void()>& meanwhile,
                       const std::function<void(int)>& prepare) {
  std::vector<std::string> paths;
  for (const auto& [id, file] : files) paths.push_back(file);
  std::vector<Sample> samples = sample_load_files(paths, meanwhile);

  int result = 0;
  auto sample = samples.begin();
  for (const auto& [id, file] : files) {
    if (const int error = replace_sample(id, std::move(*sample++), prepare); error != 0)
      result = error;
  }
  return result;
}

void patch_sample_unload(int id) { patch_set_missing_sample(id, "", {}); }

std::string patch_get_sample_name(int id) {
  const Patch* const patch = patch_find(id);
  return patch ? patch->sample.filename : "";
}

const float* patch_get_sample(int id) {
  const Patch* const patch = patch_find(id);
  return patch ? patch->sample.frames() : nullptr;
}

int patch_get_frames(int id) {
  const Patch* const patch = patch_find(id);
  return patch ? patch->sample.count : PATCH_ID_INVALID;
}

PatchPoints patch_get_points(int id) {
  const Patch* const patch = patch_find(id);
  return patch ? get_points(patch->settings) : PatchPoints{};
}

int patch_set_points(int id, const PatchPoints& points) {
  Patch* const patch = patch_find(id);
  if (!patch) return PATCH_ID_INVALID;
  if (!patch->sample.frames()) return 0;
  const auto [start, stop, loop_start, loop_stop] = points;
  if (start < 0 || start > stop || stop >= patch->sample.count) return PATCH_PARAM_INVALID;
  const int last = patch->sample.count - 1, first = std::clamp(loop_start, 0, last);
  set_points(patch->settings, {start, stop, first, std::clamp(loop_stop, first, last)});
  return 0;
}

PatchPoints patch_convert_points(const PatchPoints& points, int old_rate, int new_rate) {
  const auto convert = [=](double frame) {
    return static_cast<int>(
        std::clamp(std::round(frame * new_rate / old_rate), 0.0, double{INT_MAX}));
  };
  const int start = convert(points.sample_start), loop_start = convert(points.loop_start);
  // The last frame belongs to what is played, so it is the one after it that keeps its place.
  return {start, std::max(start, convert(points.sample_stop + 1.0) - 1), loop_start,
          std::max(loop_start, convert(points.loop_stop + 1.0) - 1)};
}

int patch_set_missing_sample(int id, const std::string& file, const PatchPoints& points) {
  Patch* const patch = patch_find(id);
  if (!patch) return PATCH_ID_INVALID;
  replace(*patch, true, {}, points);
  patch->missing_sample = file;
  return 0;
}

std::string patch_get_missing_sample(int id) {
  const Patch* const patch = patch_find(id);
  return patch ? patch->missing_sample : "";
}

// ---- Engine-wide

int patch_get_samplerate() { return ticks_get_samplerate(); }

void patch_set_samplerate(int rate) {
  const int old_rate = ticks_get_samplerate();
  ticks_set_samplerate(rate);
  restart_lfos();
  if (rate == old_rate) return;

  on_all_cores(PATCH_COUNT, [=](int id) {
    if (patches[id].active) change_rate(patches[id], old_rate, rate);
  });
}

void tempo_from_midi(float bpm) {
  if (bpm > 0 && !jack_sync) set_tempo(bpm);
}
void tempo_from_jack(float bpm) {
  if (bpm > 0 && jack_sync) set_tempo(bpm);
}

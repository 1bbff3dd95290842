// The table of patches, their samples, and what holds for all of them.

#include "sampler/engine/patch.h"

#include <algorithm>
#include <atomic>
#include <chrono>
#include <climits>
#include <cmath>
#include <filesystem>
#include <mutex>
#include <thread>
#include <utility>

#include "sampler/engine/patch_table.h"

// Keeps the fixed table of patches and swaps their samples while the audio thread plays. Sample
// changes go through `replace`, which waits for a gap between periods, takes the patch's lock and
// hands back the old sample to be freed outside it. A background load takes two steps: `load_anew`
// leaves a `ComingSample` in the patch, and repeated calls of `patch_take_samples` put the
// finished one in place. Points count frames at the patch's `points_rate`, so a sample that
// arrives at another rate has them converted.
std::array<Patch, PATCH_COUNT> patches;
std::atomic<bool> jack_sync = false;
std::atomic<std::chrono::steady_clock::time_point> last_period_end;

namespace {

// Doesn't reserve the slot, which stays free until `replace` makes it active. A full table gives
// PATCH_LIMIT, which is negative, so callers test for `id < 0`.
int free_slot() {
  const auto active = [](const Patch& patch) { return patch.active; };
  const auto slot = std::find_if_not(patches.begin(), patches.end(), active);
  return slot == patches.end() ? PATCH_LIMIT : static_cast<int>(slot - patches.begin());
}

// Runs on the GTK thread and, through `set_tempo`, on those that bring a tempo. So it takes no
// lock and only raises flags.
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
  // Without frames the last one would be -1; all four points are then 0.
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

/// The same places in a sound that has `ratio` times as many frames.
PatchPoints convert(const PatchPoints& points, double ratio) {
  const auto scale = [ratio](double frame) {
    // Clamped while still a double, since casting one that doesn't fit an int is undefined.
    return static_cast<int>(std::clamp(std::round(frame * ratio), 0.0, double{INT_MAX}));
  };
  // With a ratio of 2, points 0 to 99 become 0 to 199: 100 frames turn into 200, where scaling 99
  // itself would give 198. When shrinking, the stop can land before its start, or at -1, and `max`
  // moves it back.
  const int start = scale(points.sample_start), loop_start = scale(points.loop_start);
  // The last frame belongs to what is played, so it is the one after it that keeps its place.
  return {start, std::max(start, scale(points.sample_stop + 1.0) - 1), loop_start,
          std::max(loop_start, scale(points.loop_stop + 1.0) - 1)};
}

/// The points for a sample that may be shorter than the one that they were set for.
PatchPoints fit(const PatchPoints& points, const Sample& sample) {
  // Expects at least one frame. In a sample of 100, a start of 100 becomes 99, but one of 101 is
  // out of place and goes to 0. A loop start is just moved to 99.
  const int last = sample.count - 1;
  // Rounding can move a start just behind the end.
  const int start = points.sample_start <= sample.count ? std::min(points.sample_start, last) : 0;
  const int loop_start = std::min(points.loop_start, last);
  return {start, std::clamp(points.sample_stop, start, last), loop_start,
          std::clamp(points.loop_stop, loop_start, last)};
}

/// Returns when a period has just ended, or at once when there are none. A patch that the audio
/// thread finds locked is left out of a whole period, which clicks when it was sounding.
void wait_for_pause() {
  using std::chrono::operator""us, std::chrono::operator""ms;
  // Read anew in each round. Under 200 us the period has just ended; from 200 ms on no driver
  // seems to run, so a stopped one can't hold up this thread for long.
  const auto elapsed = [] { return std::chrono::steady_clock::now() - last_period_end.load(); };
  while (elapsed() > 200us && elapsed() < 200ms) std::this_thread::sleep_for(50us);
}

/// Where the patch's points lie in a sample that comes for them.
PatchPoints points_in(const Sample& sample, const Patch& patch) {
  const auto count = static_cast<double>(sample.count_at(patch.points_rate));
  return fit(convert(get_points(patch.settings), sample.count / count), sample);
}

/// Changes what the audio thread uses. Answers the old sample, which is freed after the lock.
Sample replace(Patch& patch, bool active, Sample sample, const PatchPoints& points) {
  // Drops a load that is still on its way, so that its result can't overwrite this change later.
  patch.coming = nullptr;
  patch.sample_error = 0;
  // Callers whose points belong to another rate must set it again afterwards.
  patch.points_rate = ticks_get_samplerate();
  // The wait comes before the lock: waiting with it held would make the audio thread skip the
  // patch.
  if (patch.sample.frames()) wait_for_pause();
  const std::lock_guard lock(patch.lock);
  // Must come before the swap, as the voices' positions belong to the old sample.
  patch_fade_out(patch, std::exchange(patch.voices, {}));
  patch.active = active;
  std::swap(patch.sample, sample);
  set_points(patch.settings, points);
  return sample;
}

/// Loads the patch's file for the present rate. Until it is there, the patch is silent, and its
/// points stay as they are.
void load_anew(Patch& patch) {
  // `replace` overwrites the rate and clears `coming`, so the one is saved here and the other set
  // only after the call.
  const int points_rate = patch.points_rate;
  Sample old =
      replace(patch, true, {.filename = patch.sample.filename}, get_points(patch.settings));
  patch.points_rate = points_rate;
  patch.coming = sample_load_later(std::move(old));
}

void take_sample(Patch& patch) {
  // Moved out first, which leaves the patch with nothing on its way unless the first branch below
  // asks again.
  const std::shared_ptr<ComingSample> coming = std::move(patch.coming);
  Sample& sample = coming->sample;
  // Checked before the error, so a load that failed at an outdated rate gets another try.
  if (coming->rate != ticks_get_samplerate()) {
    patch.coming = sample_load_later(std::move(sample));
  } else if (coming->error != 0) {
    patch.sample_error = coming->error;
  } else {
    // Computed before the sample is moved from, and before `replace` changes `points_rate`.
    const PatchPoints points = points_in(sample, patch);
    replace(patch, true, std::move(sample), points);
  }
}

}  // namespace

const char* patch_strerror(int error) {
  static constexpr std::pair<PatchError, const char*> TEXTS[] = {
      {PATCH_PARAM_INVALID, "patch parameter is invalid"},
      {PATCH_ID_INVALID, "patch id is invalid"},
      {PATCH_ALLOC_FAIL, "failed to allocate space for patch"},
      {PATCH_NOTE_INVALID, "specified note is invalid"},
      {PATCH_PAN_INVALID, "specified panning is invalid"},
      {PATCH_CHANNEL_INVALID, "specified channel is invalid"},
      {PATCH_VOL_INVALID, "specified volume is invalid"},
      {PATCH_PLAY_MODE_INVALID, "specified patch play mode is invalid"},
      {PATCH_LIMIT, "maximum patch count reached, can't create another"},
      {PATCH_SAMPLE_INVALID, "specified sample is invalid"},
  };
  for (const auto& [known, text] : TEXTS) {
    if (error == known) return text;
  }
  // Also the answer for 0 and for -8, which no entry has.
  return "unknown error";
}

Patch* patch_find(int id) {
  // The range is tested before the table is indexed. The pointer stays valid, but the patch may be
  // destroyed later, so look it up again after foreign code has run.
  return id >= 0 && id < PATCH_COUNT && patches[id].active ? &patches[id] : nullptr;
}

// ---- The table

int patch_create(const std::string& name) {
  const int id = free_slot();
  if (id < 0) return id;
  Patch& patch = patches[id];
  // The slot is still inactive, so new notes pass it by until `replace` activates it with all
  // settings in place.
  patch.settings = {};
  patch.settings.param[PATCH_VOLUME].value = 0.7f;
  patch.settings.param[PATCH_VOLUME].vel_amt = 1;
  patch.settings.param[PATCH_CUTOFF].value = 1;
  // The first note with portamento glides from here.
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
  patch.last_note = from->last_note;
  for (auto& restart : patch.restart_lfo) restart = true;
  if (from->sample.frames()) {
    // Passed by value, so the copy owns its frames.
    replace(patch, true, from->sample, whole(from->sample));
  } else {
    // Activates the slot first: `patch_sample_load_later` would otherwise refuse the id.
    replace(patch, true, {}, {});
    const std::string& file = from->sample.filename;
    const PatchPoints points = get_points(from->settings);
    if (!file.empty()) patch_sample_load_later(copy, file, points, from->points_rate);
  }
  return copy;
}

int patch_destroy(int id) {
  Patch* const patch = patch_find(id);
  if (!patch) return PATCH_ID_INVALID;
  replace(*patch, false, {}, {});
  return 0;
}

void patch_destroy_all() {
  std::vector<Sample> old;  // Freeing them takes so long that each patch would wait for a pause.
  for (Patch& patch : patches) {
    if (patch.active) old.push_back(replace(patch, false, {}, {}));
  }
}

std::vector<int> patch_dump() {
  std::vector<int> ids;
  for (int id = 0; id < PATCH_COUNT; ++id) {
    if (patches[id].active) ids.push_back(id);
  }
  // Patches that are equal in both keep the order in which these exchanges leave them: banks are
  // saved in it.
  const auto sort = [&ids](auto before) {
    // A stable sort would order equals differently. Ids 0, 1, 2 on one channel with notes 62, 62,
    // 60 end as 2, 1, 0, not 2, 0, 1.
    for (size_t i = 0; i < ids.size(); ++i) {
      for (size_t k = i + 1; k < ids.size(); ++k) {
        if (before(patches[ids[k]].settings, patches[ids[i]].settings)) std::swap(ids[i], ids[k]);
      }
    }
  };
  using Settings = const PatchSettings&;
  sort([](Settings a, Settings b) { return a.channel < b.channel; });
  // Exchanges only within a channel, so the first order survives.
  sort([](Settings a, Settings b) { return a.channel == b.channel && a.note < b.note; });
  return ids;
}

// ---- Samples

int patch_sample_load(int id, const std::string& file, const std::function<void()>& meanwhile) {
  Sample sample;
  const int error = sample_load_now(sample, file, meanwhile);
  // Looked up only now, since `meanwhile` may have destroyed the patch.
  Patch* const patch = patch_find(id);
  if (!patch) return PATCH_ID_INVALID;
  if (error != 0) {
    if (patch->sample.frames()) set_points(patch->settings, whole(patch->sample));
    return error;
  }
  const auto name = [](const Sample& of) { return std::filesystem::path(of.filename).filename(); };
  // Folders are left out of the comparison, so a missing kick.wav matches one of that name
  // elsewhere.
  const bool found = patch->sample_error != 0 && name(patch->sample) == name(sample);
  const bool edited =
      patch->sample.filename == sample.filename && patch->sample.count == sample.count;
  const PatchPoints points = found || edited ? points_in(sample, *patch) : whole(sample);
  replace(*patch, true, std::move(sample), points);
  return 0;
}

int patch_sample_load_later(int id, const std::string& file, const PatchPoints& points, int rate) {
  Patch* const patch = patch_find(id);
  if (!patch) return PATCH_ID_INVALID;
  replace(*patch, true, {.filename = file}, points);
  // After `replace`, which has set the engine's rate; `load_anew` then preserves this one.
  if (rate > 0) patch->points_rate = rate;
  load_anew(*patch);
  return 0;
}

bool patch_take_samples() {
  for (Patch& patch : patches) {
    if (patch.coming && patch.coming->done) take_sample(patch);
  }
  // Asked after the loop, because `take_sample` may have started a load again.
  return std::any_of(patches.begin(), patches.end(),
                     [](const Patch& patch) { return patch.coming != nullptr; });
}

void patch_sample_unload(int id) {
  if (Patch* const patch = patch_find(id)) replace(*patch, true, {}, {});
}

std::string patch_get_sample_name(int id, int* state) {
  const Patch* const patch = patch_find(id);
  // Left untouched for a bad id.
  if (state && patch) *state = patch->coming ? PATCH_SAMPLE_COMING : patch->sample_error;
  return patch ? patch->sample.filename : "";
}

bool patch_sample_is_old(int id) {
  const Patch* const patch = patch_find(id);
  if (!patch || !patch->sample.frames()) return false;
  // With an error code nothing is thrown, and a file that is gone doesn't count as old.
  std::error_code error;
  const auto time = std::filesystem::last_write_time(patch->sample.filename, error);
  return !error && time != patch->sample.file_time;
}

const float* patch_get_sample(int id) {
  const Patch* const patch = patch_find(id);
  return patch ? patch->sample.frames() : nullptr;
}

int patch_get_frames(int id) {
  const Patch* const patch = patch_find(id);
  return patch ? patch->sample.count : PATCH_ID_INVALID;
}

PatchPoints patch_get_points(int id, int* rate) {
  const Patch* const patch = patch_find(id);
  if (!patch) return {};
  const PatchPoints points = get_points(patch->settings);
  const int now = ticks_get_samplerate();
  // Without a file, `points_rate` may date from an earlier engine rate, as `patch_set_samplerate`
  // passes such patches by.
  const int points_rate = patch->sample.filename.empty() ? now : patch->points_rate;
  if (rate) *rate = points_rate;
  // Set at 44100 and read at 48000, a stop of 44099 comes as 47999.
  return rate || points_rate == now ? points
                                    : convert(points, static_cast<double>(now) / points_rate);
}

int patch_set_points(int id, const PatchPoints& points) {
  Patch* const patch = patch_find(id);
  if (!patch) return PATCH_ID_INVALID;
  if (!patch->sample.frames()) return 0;
  const auto [start, stop, loop_start, loop_stop] = points;
  if (start < 0 || start > stop || stop >= patch->sample.count) return PATCH_PARAM_INVALID;
  // The loop is clamped, not refused: in 100 frames, 120 to 50 becomes 99 to 99.
  const int last = patch->sample.count - 1, first = std::clamp(loop_start, 0, last);
  set_points(patch->settings, {start, stop, first, std::clamp(loop_stop, first, last)});
  return 0;
}

// ---- Engine-wide

int patch_get_samplerate() { return ticks_get_samplerate(); }

void patch_set_samplerate(int rate) {
  const int old_rate = ticks_get_samplerate();
  ticks_set_samplerate(rate);
  // Done even when the rate stays the same; only the samples depend on a change.
  restart_lfos();
  if (rate == old_rate) return;
  for (Patch& patch : patches) {
    // What is still on its way notices by itself.
    if (patch.active && !patch.sample.filename.empty() && !patch.coming) load_anew(patch);
  }
}

// The two sources test `jack_sync` in opposite ways, so the one not chosen is ignored. A tempo of
// 0 or NaN fails the comparison and changes nothing.
void tempo_from_midi(float bpm) {
  if (bpm > 0 && !jack_sync) set_tempo(bpm);
}
void tempo_from_jack(float bpm) {
  if (bpm > 0 && jack_sync) set_tempo(bpm);
}

/*
 * Renders a SoundFont synthesizer in the audio thread and offers the result as the last input.
 * Events from other threads become commands in the audio queue, so once periods run, the
 * synthesizer is touched by that thread alone and works with its own locking switched off. Each
 * period, process renders, mixes down to mono if need be, applies the volume that switches it on
 * and off, and stores pointers to its buffers. Above 96000 Hz the synthesizer runs at a fraction
 * of the rate, and Render interpolates between its frames.
 */
#include "looper/core/gyrel_fluidsynth.h"

#include <algorithm>
#include <cstdio>
#include <string>
#include <utility>

#include "looper/core/gyrel_config.h"
#include "looper/events/gyrel_event.h"

/// FluidSynth computes its effects in an OpenMP team of one thread, and libgomp would make such a
/// team on the heap each time. The linker lets this function hide libgomp's.
extern "C" void GOMP_parallel(void (*work)(void*), void* data, unsigned /*threads*/,
                              unsigned /*flags*/) {
  // The work is done once, in the calling thread, which is all that a team of one would do.
  work(data);
}

namespace {

constexpr nframes_t kHighestRate = 96000;

void Set(fluid_settings_t* settings, const FluidSynthParam& param) {
  const char* const name = param.name.c_str();
  if (const int* const number = std::get_if<int>(&param.val)) {
    std::printf("FLUID: Setting parameter '%s' = '%d'\n", name, *number);
    fluid_settings_setint(settings, name, *number);
  } else if (const double* const real = std::get_if<double>(&param.val)) {
    std::printf("FLUID: Setting parameter '%s' = '%f'\n", name, *real);
    fluid_settings_setnum(settings, name, *real);
  } else {
    const std::string& text = std::get<std::string>(param.val);
    std::printf("FLUID: Setting parameter '%s' = '%s'\n", name, text.c_str());
    fluid_settings_setstr(settings, name, text.c_str());
  }
}

}  // namespace

FluidSynthProcessor::FluidSynthProcessor(Gyrel& app)
    : Processor(app),
      stereo_(app.cfg->ms_inputs.back()),
      left_(app.fragmentsize),
      right_(app.fragmentsize),
      factor_((app.srate + kHighestRate - 1) / kHighestRate),
      settings_(new_fluid_settings(), delete_fluid_settings),
      synth_(nullptr, delete_fluid_synth) {
  for (const int level : {FLUID_ERR, FLUID_WARN}) {
    const auto log = [](int severity, const char* message, void* data) {
      // Printing could hold up the audio thread, so messages from within a period are dropped.
      if (!AudioPeriod::Here()) fluid_default_log_function(severity, message, data);
    };
    fluid_set_log_function(level, log, nullptr);
  }
  const GyrConfig& cfg = *app.cfg;
  fluid_settings_t* const settings = settings_.get();
  for (const FluidSynthParam& param : cfg.fsparam) Set(settings, param);
  // What the audio thread needs, whatever the configuration says.
  fluid_settings_setnum(settings, "synth.sample-rate", static_cast<double>(app.srate) / factor_);
  // All calls come from one thread, so the lock inside the library is left out. One core means no
  // helper threads, and without dynamic loading the samples are read along with the font, not when
  // a sound is selected.
  fluid_settings_setint(settings, "synth.threadsafe-api", 0);
  fluid_settings_setint(settings, "synth.cpu-cores", 1);
  fluid_settings_setint(settings, "synth.dynamic-sample-loading", 0);

  for (std::vector<sample_t>& side : rendered_) side.resize(app.fragmentsize);
  // The settings must be complete by now, and they must outlive the synthesizer: settings_ is
  // declared before synth_ and therefore destroyed after it.
  synth_.reset(new_fluid_synth(settings));
  std::printf("FLUID: Setting interpolation quality: %d\n", cfg.fsinterp);
  fluid_synth_set_interp_method(synth_.get(), -1, cfg.fsinterp);
  for (const std::string& font : cfg.fsfont) {
    std::printf("FLUID: Loading SoundFont '%s'\n", font.c_str());
    fluid_synth_sfload(synth_.get(), font.c_str(), 1);
  }
  app.emg->ListenEvent(this, nullptr, T_EV_FluidSynthEnable);
}

FluidSynthProcessor::~FluidSynthProcessor() {
  app_.emg->UnlistenEvent(this, nullptr, T_EV_FluidSynthEnable);
}

void FluidSynthProcessor::Render(nframes_t len) {
  if (factor_ == 1) {
    fluid_synth_write_float(synth_.get(), static_cast<int>(len), left_.data(), 0, 1, right_.data(),
                            0, 1);
    return;
  }
  // This is how often the loop below takes a new frame. With factor 2, phase 1 and 64 frames it is
  // 65 / 2 = 32, and phase 1 is left for the next period.
  const nframes_t begun = (phase_ + len) / factor_;
  fluid_synth_write_float(synth_.get(), static_cast<int>(begun), rendered_[0].data(), 0, 1,
                          rendered_[1].data(), 0, 1);
  for (const int side : {0, 1}) {
    sample_t* const out = side ? right_.data() : left_.data();
    const sample_t* next = rendered_[side].data();
    auto& [a, b, c, d] = last_[side];
    for (nframes_t l = 0, phase = phase_; l < len; ++l) {
      // A curve from b to c that leaves and meets them in the direction of their neighbours.
      const float t = static_cast<float>(phase) / static_cast<float>(factor_);
      // At t = 0 this is b, and towards t = 1 it approaches c. Halfway it is (9 * (b + c) - a - d)
      // / 16. Since d must be known already, the sound comes two of the synthesizer's frames late.
      out[l] = b + 0.5f * t * (c - a + t * (2 * a - 5 * b + 4 * c - d + t * (3 * (b - c) + d - a)));
      if (++phase < factor_) continue;
      phase = 0;
      // The names refer to the elements of this array, but the braces build a new one before it is
      // assigned, so no value is overwritten too early.
      last_[side] = {b, c, d, *next++};
    }
  }
  phase_ = (phase_ + len) % factor_;
}

void FluidSynthProcessor::process(bool pre, nframes_t len, AudioBuffers& ab) {
  if (pre) return;
  sample_t *const left = left_.data(), *const right = right_.data();
  // It renders while disabled too, so notes can die away and the volume has something to fade.
  Render(len);
  if (!stereo_) {
    for (nframes_t l = 0; l < len; ++l) left[l] = (left[l] + right[l]) * 0.5f;
  }
  volume_.Set(enable ? 1 : 0);
  for (sample_t* const side : {left, right}) {
    volume_.ForFrames(len, [=](nframes_t l, float vol) { side[l] *= vol; });
  }
  // Both sides use the same stretch of the volume, so it moves on only after the second.
  volume_.Advance(len);
  // These point to members, so the sound is there until the next period renders over it.
  ab.ins.back() = {left, stereo_ ? right : nullptr};
}

void FluidSynthProcessor::ReceiveEvent(Event& ev, EventProducer*) {
  const char on = static_cast<FluidSynthEnableEvent&>(ev).enable;
  if (app_.cfg->showdebug)
    std::printf("FLUID: Received FluidSynthEnable (%s)\n", on ? "on" : "off");
  app_.queue->Post([this, on] {
    enable = on;
    if (on) return;
    // Keys, pedals and bender that are let go meanwhile don't get here.
    constexpr int kResetControllers = 121;
    // The controllers come first: a sustain pedal that is still down would hold the notes that the
    // next call ends.
    fluid_synth_cc(synth_.get(), app_.cfg->fschannel, kResetControllers, 0);
    fluid_synth_all_notes_off(synth_.get(), app_.cfg->fschannel);
  });
}

void FluidSynthProcessor::ReceiveMIDIEvent(const Event& ev, int transpose) {
  const auto change = [this](int (*function)(fluid_synth_t*, int, int, int), int a, int b) {
    app_.queue->Post([=, this] {
      // Whether it is enabled is asked when the command runs, so a note posted just after a switch
      // in either direction is treated by the new state.
      if (enable) function(synth_.get(), app_.cfg->fschannel, a, b);
    });
  };
  switch (ev.GetType()) {
    case T_EV_Input_MIDIKey: {
      const auto& key = static_cast<const MIDIKeyInputEvent&>(ev);
      // Without velocity it ends the note.
      return change(fluid_synth_noteon, key.notenum + transpose, key.down ? key.vel : 0);
    }
    case T_EV_Input_MIDIController: {
      const auto& controller = static_cast<const MIDIControllerInputEvent&>(ev);
      return change(fluid_synth_cc, controller.ctrl, controller.val);
    }
    case T_EV_Input_MIDIPitchBend: {
      const int val = static_cast<const MIDIPitchBendInputEvent&>(ev).val;
      const auto bend = [](fluid_synth_t* synth, int channel, int value, int) {
        return fluid_synth_pitch_bend(synth, channel, value);
      };
      // The library counts from 0 to 16383 with the middle at 8192, so -8192 becomes 0, no bend
      // becomes 8192, and 8191 becomes 16383.
      return change(bend, std::clamp(val, -8192, 8191) + 8192, 0);
    }
    default:
      return;
  }
}

void FluidSynthProcessor::SendPatchChange(const PatchItem& patch) {
  app_.queue->Post(
      [this, channel = patch.channel, id = patch.id, bank = patch.bank, prog = patch.prog] {
        fluid_synth_program_select(synth_.get(), channel, id, bank, prog);
      });
}

void FluidSynthProcessor::SetupPatches() {
  if (!app_.patch_browser) return;
  PatchBank bank;
  const int count = fluid_synth_sfcount(synth_.get());
  for (int i = 0; i < count; ++i) {
    fluid_sfont_t* const font = fluid_synth_get_sfont(synth_.get(), i);
    fluid_sfont_iteration_start(font);
    while (fluid_preset_t* const preset = fluid_sfont_iteration_next(font)) {
      PatchItem item;
      item.name = fluid_preset_get_name(preset);
      item.id = fluid_sfont_get_id(font);
      item.bank = fluid_preset_get_banknum(preset);
      item.prog = fluid_preset_get_num(preset);
      item.channel = app_.cfg->fschannel;
      bank.items.push_back(std::move(item));
    }
    // The last sound of each font but the last one gets the dividing mark. A first font without
    // sounds leaves nothing to mark.
    if (i + 1 < count && !bank.items.empty()) bank.items.back().division = true;
  }
  app_.patch_browser->PB_AddBegin(std::move(bank));
}

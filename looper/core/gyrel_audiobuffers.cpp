/*
 * Mixes the inputs of one period and measures them. UpdateVolumes prepares each input's fades,
 * MixInputs then adds the samples through them, and MeasureInputs comes last: the DC offset that
 * it refines is what the mixing takes off from the next period on.
 */
#include "looper/core/gyrel_audiobuffers.h"

#include <cmath>

#include "looper/core/gyrel_config.h"

InputSettings::InputSettings(const GyrConfig& cfg) : cfg_(cfg), inputs_(cfg.ms_inputs.size()) {}

bool InputSettings::IsSelectedStereo() const {
  for (size_t i = 0; i < inputs_.size(); ++i) {
    if (inputs_[i].selected && cfg_.ms_inputs[i]) return true;
  }
  return false;
}

void InputSettings::UpdateVolumes(float inputvol, nframes_t len) {
  for (Input& input : inputs_) {
    input.vol = SlideVolume(input.vol, input.dvol);
    const float vol = inputvol * input.vol;
    // The last period's frames pass first, so that a new target fades from where the sound now is.
    // The other way round, the fade would lose its first frames and click.
    input.heard.Advance(len);
    input.heard.Set(vol);
    input.recorded.Advance(len);
    input.recorded.Set(input.selected ? vol : 0);
  }
}

AudioBuffers::AudioBuffers(const GyrConfig& cfg) : ins(cfg.ms_inputs.size()) {}

void AudioBuffers::MixInputs(nframes_t len, const StereoBuffer& dest, const InputSettings& iset,
                             Which which) const {
  for (int i = 0; i < iset.GetNumInputs(); ++i) {
    if (!ins[i].left) continue;
    const InputSettings::Input& input = iset[i];
    const Volume& volume = which == Which::kAll ? input.heard : input.recorded;
    const auto mix = [&](const sample_t* in, float dc, sample_t* out) {
      volume.ForFrames(len, [=](nframes_t l, float vol) { out[l] += vol * (in[l] - dc); });
    };
    mix(ins[i].left, input.avg[0], dest.left);
    if (!dest.right) continue;
    const bool stereo = ins[i].right;
    // A mono input brings its left samples and avg[0] to this side too.
    mix(stereo ? ins[i].right : ins[i].left, input.avg[stereo], dest.right);
  }
}

void AudioBuffers::MeasureInputs(nframes_t len, nframes_t srate, InputSettings& iset) const {
  for (int i = 0; i < iset.GetNumInputs(); ++i) {
    InputSettings::Input& input = iset[i];
    if (!input.selected) continue;
    // A peak more than srate frames old, which is a second, is dropped before this period's
    // samples compete with it.
    float peak = input.cnt - input.peaktime > srate ? 0 : float{input.peak};
    for (const int side : {0, 1}) {
      const sample_t* const in = side ? ins[i].right : ins[i].left;
      if (!in) continue;
      float sum = 0;
      for (nframes_t l = 0; l < len; ++l) {
        sum += in[l];
        if (std::abs(in[l]) > peak) {
          peak = std::abs(in[l]);
          input.peaktime = input.cnt + l;
        }
      }
      // A single bad sample from another program must not silence the input for good.
      if (std::isfinite(sum)) input.sum[side] += sum;
      const uint64_t cnt = input.cnt + len;
      if (cnt > 10000) {
        // The offset stays 0 until enough frames are counted: at 256 a period, 39 periods make
        // 9984 and the 40th is the first to get here. Then it moves about a hundredth of the way
        // to the mean in each period.
        input.avg[side] = input.avg[side] * 0.99f + input.sum[side] * 0.0099999f / cnt;
      }
    }
    input.peak = peak;
    input.cnt += len;
  }
}

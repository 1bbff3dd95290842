/*
 * Mixes each period of sound from linked lists of processors, one list per kind. Setters and calls
 * that add, remove or replace a child post a step to the queue; process() runs those steps first,
 * so the lists, volumes and limiter change between periods. Inputs and memory then run over the
 * whole period, pulses and loops in parts cut at downbeats, and after the master volume come
 * monitors, limiter and outputs. A child taken out leaves 64 fading frames in fading_, which
 * RunLoops adds to the mix.
 */
#include "looper/core/gyrel_processor.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "looper/core/gyrel_config.h"
#include "looper/core/gyrel_loopprocessors.h"
#include "looper/core/gyrel_pulse.h"

namespace {

void Slide(Relaxed<float>& vol, float dvol) {
  // A factor below 1 applies at any volume; others stop at 5, though one step may pass it: 4 times
  // 1.4 gives 5.6.
  if (dvol < 1 || vol < 5) vol = SlideVolume(vol, dvol);
}

void Adjust(float& dvol, float adjust) {
  if (dvol < 1.5f) dvol = std::max(dvol + adjust, 0.0f);
}

}  // namespace

RootProcessor::RootProcessor(Gyrel& app)
    : app_(app),
      fadingab_(*app.cfg),
      dlimitvol_(app.cfg->limiterreleaserate),
      maxvol_(app.cfg->limiterthreshhold) {}

RootProcessor::~RootProcessor() {
  for (std::unique_ptr<Processor>& first : children_) {
    while (first) {
      // Taken out first, or disposing of one child would destroy all behind it.
      std::unique_ptr<Processor> next = std::move(first->next_);
      app_.queue->Dispose(std::exchange(first, std::move(next)));
    }
  }
}

void RootProcessor::Add(Processor* child, ProcessorKind kind) {
  app_.queue->Post([this, child, kind] {
    std::unique_ptr<Processor>* link = &children_[static_cast<size_t>(kind)];
    while (*link) link = &(*link)->next_;
    link->reset(child);
  });
}

void RootProcessor::DelChild(Processor* child) {
  app_.queue->Post([this, child] { TakeOut(child, nullptr); });
}

void RootProcessor::ReplaceChild(LoopProcessor* child, std::unique_ptr<LoopProcessor> next) {
  app_.queue->Post([this, child, next = next.release()] {
    if (child->running_) next->Continue(child->pos_, child->beat_);
    TakeOut(child, next);
  });
}

void RootProcessor::TakeOut(Processor* child, Processor* next) {
  for (std::unique_ptr<Processor>& first : children_) {
    std::unique_ptr<Processor>* link = &first;
    while (*link && link->get() != child) link = &(*link)->next_;
    if (!*link) continue;
    if (child == curpulse_) curpulse_ = nullptr;
    FadeOut(*child);
    // Cut off, so that the child goes without the rest of its list. From A, child, C the list
    // becomes A, next, C, or A, C without `next`.
    std::unique_ptr<Processor> rest = std::move(child->next_);
    if (next) {
      next->next_ = std::move(rest);
      rest.reset(next);
    }
    app_.queue->Dispose(std::exchange(*link, std::move(rest)));
    return;
  }
}

void RootProcessor::SetCurrentPulse(Pulse* pulse) {
  app_.queue->Post([this, pulse] { curpulse_ = pulse; });
}

void RootProcessor::SetOutputVolume(float vol) {
  app_.queue->Post([this, vol] {
    outputvol = vol;
    // Stops a slide under way, which would otherwise move away from the new volume at once.
    doutputvol_ = 1;
  });
}

void RootProcessor::SetInputVolume(float vol) {
  app_.queue->Post([this, vol] {
    inputvol = vol;
    dinputvol_ = 1;
  });
}

void RootProcessor::AdjustOutputVolume(float adjust) {
  app_.queue->Post([this, adjust] { Adjust(doutputvol_, adjust * app_.GetTimeScale()); });
}

void RootProcessor::AdjustInputVolume(float adjust) {
  app_.queue->Post([this, adjust] { Adjust(dinputvol_, adjust * app_.GetTimeScale()); });
}

void RootProcessor::ResetLimiter() {
  app_.queue->Post([this] {
    limitvol_ = 1;
    // The gain goes to 1 within 1024 frames, from either side: from 0.5 it rises by 0.5 / 1024 a
    // frame.
    dlimitvol_ = (1 - curlimitvol) / 1024;
    maxvol_ = app_.cfg->limiterthreshhold;
    limiterfreeze_ = false;
  });
}

void RootProcessor::ToggleLimiterFreeze() {
  app_.queue->Post([this] { limiterfreeze_ = !limiterfreeze_; });
}

void RootProcessor::process(AudioBuffers& ab) {
  const AudioPeriod period;
  app_.queue->RunPosted();
  Slide(outputvol, doutputvol_);
  Slide(inputvol, dinputvol_);
  const nframes_t len = app_.fragmentsize;
  outvolume_.Set(outputvol);
  app_.iset->UpdateVolumes(inputvol, len);

  Run(ProcessorKind::kInput, len, ab);
  Run(ProcessorKind::kMemory, len, ab);
  // A reference: RunLoops moves ab.out along and puts it back, so what follows works on the whole
  // period.
  const StereoBuffer& out = ab.out;
  std::fill_n(out.left, len, 0.0f);
  if (out.right) std::fill_n(out.right, len, 0.0f);
  RunLoops(len, ab);
  for (sample_t* const side : {out.left, out.right}) {
    if (side) outvolume_.ForFrames(len, [=](nframes_t l, float vol) { side[l] *= vol; });
  }
  outvolume_.Advance(len);
  Run(ProcessorKind::kMonitor, len, ab);
  Limit(len, out);
  Run(ProcessorKind::kOutput, len, ab);
}

void RootProcessor::Run(ProcessorKind kind, nframes_t len, AudioBuffers& ab) {
  for (Processor* child = children_[static_cast<size_t>(kind)].get(); child;
       child = child->next_.get()) {
    child->process(false, len, ab);
  }
}

template <typename Use>
void RootProcessor::ForPulses(Use use) {
  for (Processor* child = children_[static_cast<size_t>(ProcessorKind::kPulse)].get(); child;
       child = child->next_.get()) {
    // Holds as long as kPulse is given to pulses alone; with another type in that list this cast
    // would be undefined.
    use(static_cast<Pulse&>(*child));
  }
}

void RootProcessor::RunLoops(nframes_t len, AudioBuffers& ab) {
  const StereoBuffer out = ab.out;
  ForPulses([](Pulse& pulse) { pulse.FollowTransport(); });
  for (nframes_t done = 0, n; done < len; done += n) {
    n = len - done;
    // All pulses begin before one of them runs, and the nearest downbeat ends the part. With 256
    // frames to go and a cycle of 1000 at 900, the parts are 100 and 156. Begin() wraps a full
    // cycle before it answers, so n is never 0.
    ForPulses([&](Pulse& pulse) { n = std::min(n, pulse.Begin()); });
    ab.out = {out.left + done, out.right ? out.right + done : nullptr};
    Run(ProcessorKind::kPulse, n, ab);
    Run(ProcessorKind::kLoop, n, ab);
    AddFading(n, ab.out);
    samplecnt += n;
  }
  ab.out = out;
}

void RootProcessor::FadeOut(Processor& child) {
  std::array<sample_t, kFadeFrames> sound[2] = {};
  fadingab_.out = {sound[0].data(), app_.cfg->IsStereoMaster() ? sound[1].data() : nullptr};
  child.process(true, kFadeFrames, fadingab_);
  Volume volume(1);
  volume.Set(0);
  for (const int side : {0, 1}) {
    // Added, as several children may break off at once. What is left of earlier fades lies at the
    // front with zeros behind it, so the new 64 frames line up.
    volume.ForFrames(kFadeFrames,
                     [&](nframes_t l, float vol) { fading_[side][l] += vol * sound[side][l]; });
  }
  fadingrest_ = kFadeFrames;
}

void RootProcessor::AddFading(nframes_t len, const StereoBuffer& out) {
  const nframes_t n = std::min(len, fadingrest_);
  if (n == 0) return;
  for (const int side : {0, 1}) {
    std::array<sample_t, kFadeFrames>& fading = fading_[side];
    sample_t* const to = side ? out.right : out.left;
    for (nframes_t l = 0; to && l < n; ++l) to[l] += fading[l];
    // The rest moves to the front: after 40 of 64 frames, 24 remain. Zeros must follow, as
    // FadeOut() adds to them. For n = 64 shift_left moves nothing and answers the beginning, so
    // all is cleared.
    std::fill(std::shift_left(fading.begin(), fading.end(), n), fading.end(), 0.0f);
  }
  fadingrest_ -= n;
}

// Within 1024 frames the gain falls to what the loudest frame needs, then it rises slowly. Where it
// goes is decided after the first frame and after each 64 more.
void RootProcessor::Limit(nframes_t len, const StereoBuffer& out) {
  const GyrConfig& cfg = *app_.cfg;
  float gain = curlimitvol, peak = 0;
  for (nframes_t begin = 0, end; begin < len; begin = end) {
    // From 0 the ends are 1, 65, 129 and so on, or the end of the period.
    end = std::min(len, (begin + 63) / 64 * 64 + 1);
    const nframes_t n = end - begin;
    float step = limiterfreeze_ ? 0 : dlimitvol_, next = gain + n * step;
    if (step < 0 && next < limitvol_) {  // no further than it has to
      // The target itself, so that the gain meets it below without a rounding error.
      next = limitvol_;
      step = (next - gain) / n;
    }
    bool clipped = false;
    for (sample_t* const side : {out.left, out.right}) {
      if (!side) continue;
      for (nframes_t l = begin; l < end; ++l) {
        const float scaled = side[l] * (gain + static_cast<float>(l - begin) * step);
        peak = std::max(peak, std::abs(side[l]));
        clipped |= std::abs(scaled) > cfg.limiterthreshhold;
        side[l] = std::clamp(scaled, -0.99f, 0.99f);
      }
    }
    if (limiterfreeze_) continue;
    gain = next;
    const float needed = cfg.limiterthreshhold / peak;
    // A fall under way gives way to a deeper one alone. With a threshold of 0.8, a peak of 1.6
    // needs 0.5: from a gain of 1 that is 0.5 / 1024 down a frame.
    if ((clipped || peak > maxvol_) && (dlimitvol_ >= 0 || needed < limitvol_)) {
      limitvol_ = needed;
      dlimitvol_ = (limitvol_ - gain) / 1024;
      maxvol_ = peak;
    }
    if (dlimitvol_ < 0 ? gain <= limitvol_ : gain >= limitvol_) {
      dlimitvol_ = cfg.limiterreleaserate;
    }
    // Comes last, as the step above sets the release rate anew whenever the gain is at its target
    // or over it.
    if (dlimitvol_ > 0 && gain > cfg.maxlimitergain) dlimitvol_ = 0;
  }
  curlimitvol = gain;
}

#include "looper/core/gyrel_loopprocessors.h"

#include <algorithm>
#include <cstdio>
#include <utility>

#include "looper/core/gyrel_config.h"
#include "looper/core/gyrel_loops.h"
#include "looper/core/gyrel_pulse.h"
#include "looper/events/gyrel_event.h"

namespace {

/// How far behind its last downbeat a recording ends: the fade at the seam needs some more sound.
constexpr nframes_t kBehindDownbeat = 1024;

/// Moves the next frames up or down, so that they fit a neighbour that was overwritten.
void Shift(AudioBlockIterator& place, const Volume& left, const Volume& right) {
  sample_t sound[2][kFadeFrames] = {};
  place.CopyFragment(sound[0], sound[1], kFadeFrames);
  left.ForFrames(kFadeFrames, [&](nframes_t i, float change) { sound[0][i] += change; });
  right.ForFrames(kFadeFrames, [&](nframes_t i, float change) { sound[1][i] += change; });
  place.PutFragment(sound[0], sound[1], kFadeFrames);
}

}  // namespace

// The last second is there so that nothing is overwritten while another thread copies it.
AudioMemory::AudioMemory(Gyrel& app) : Processor(app) {
  const nframes_t periods = (kSeconds + 1) * app.srate / app.fragmentsize + 1;
  ring_[0].resize(periods * app.fragmentsize);
  if (app.cfg->IsStereoMaster()) ring_[1].resize(periods * app.fragmentsize);
}

void AudioMemory::process(bool, nframes_t len, AudioBuffers& ab) {
  const uint64_t now = app_.rp->samplecnt;
  const size_t ofs = now % ring_[0].size();
  StereoBuffer dest{&ring_[0][ofs]};
  if (!ring_[1].empty()) dest.right = &ring_[1][ofs];
  std::fill_n(dest.left, len, 0.0f);
  if (dest.right) std::fill_n(dest.right, len, 0.0f);
  ab.MixInputs(len, dest, *app_.iset, AudioBuffers::Which::kSelected);
  ab.MeasureInputs(len, app_.srate, *app_.iset);
  recorded_.store(now + len, std::memory_order_release);
}

bool AudioMemory::CopyTo(BlockChain& chain, uint64_t from, uint64_t to) const {
  while (from < to) {
    const size_t ofs = from % ring_[0].size();
    const nframes_t n = std::min(to - from, ring_[0].size() - ofs);
    const sample_t* const left = &ring_[0][ofs];
    const sample_t* const right = ring_[1].empty() ? left : &ring_[1][ofs];
    if (!AudioPeriod::Here()) {
      chain.AppendWithWait(left, right, n);
    } else if (!chain.Append(left, right, n)) {
      return false;
    }
    from += n;
  }
  return true;
}

AudioBlockIterator::Fragment AudioMemory::GetPeriod() const {
  const size_t ofs = (GetRecorded() - app_.fragmentsize) % ring_[0].size();
  return {&ring_[0][ofs], ring_[1].empty() ? &ring_[0][ofs] : &ring_[1][ofs]};
}

LoopProcessor::LoopProcessor(Gyrel& app, Pulse* sync)
    : Processor(app), sync_(sync && sync->GetLength() > 0 ? sync : nullptr) {}

void LoopProcessor::SetPlayVol(float vol) {
  app_.queue->Post([this, vol] { playvol_ = vol; });
}

void LoopProcessor::SyncUp(Pulse* pulse) {
  app_.queue->Post([this, pulse] {
    sync_ = pulse;
    beat_ = pos_ / pulse->GetLength();
    pulse->SetPos(pos_ % pulse->GetLength());
  });
}

void LoopProcessor::Continue(nframes_t pos, int32_t beat) {
  pos_ = pos;
  beat_ = beat;
  running_ = true;
}

bool LoopProcessor::ComesRound(int32_t nbeats) {
  if (!sync_ || !sync_->Wrapped() || ++beat_ < nbeats) return false;
  beat_ = 0;
  return true;
}

void LoopProcessor::AnnounceEnd(bool keeprecord) {
  if (announced_) return;
  auto ev = NewEvent<EndRecordEvent>();
  if (!ev) return;
  ev->recorder = serial_;
  ev->keeprecord = keeprecord;
  app_.emg->BroadcastEvent(std::move(ev), this);
  announced_ = true;
}

RecordProcessor::RecordProcessor(Gyrel& app, Pulse* sync)
    : LoopProcessor(app, sync),
      owned_(std::make_unique<BlockChain>(*app.pre_audioblock, app.iset->IsSelectedStereo(),
                                          app.cfg->loop_peaksavgs_chunksize)),
      chain_(owned_.get()) {
  if (!sync_) return;
  downbeat_ = sync_->GetDownbeat();
  next_ = app.amrec->GetRecorded();
  if (2 * (next_ - downbeat_) >= sync_->GetLength()) return;
  if (next_ - downbeat_ > AudioMemory::kSeconds * app.srate) {
    std::puts("SYNCREC: Previous markers in Audio Mem unknown!");
    sync_ = nullptr;
    return;
  }
  app.amrec->CopyTo(*chain_, downbeat_, next_);
  recording_ = true;
}

RecordProcessor::~RecordProcessor() {
  if (starved_) std::puts("RecordProcessor: ERROR: No free blocks for record");
}

void RecordProcessor::process(bool pre, nframes_t len, AudioBuffers&) {
  if (pre) return;
  if (running_) {  // it has ended, and counts on for whoever plays next
    StartNext(pos_, beat_);
    if (ComesRound(nbeats_)) pos_ = 0;
    pos_ += len;
    AnnounceEnd(chain_->GetTotalLen() > 0);
    return;
  }
  // The first time, a downbeat since the constructor looked counts as well.
  const bool downbeat = sync_ && (has_run_ ? sync_->Wrapped() : sync_->GetDownbeat() != downbeat_);
  has_run_ = true;
  if (recording_) {
    if (downbeat) nbeats_ += 1;
  } else if (downbeat || !sync_) {
    recording_ = true;
    next_ = sync_ ? sync_->GetDownbeat() : uint64_t{app_.rp->samplecnt};
  } else {
    return;
  }
  const uint64_t now = app_.amrec->GetRecorded();
  starved_ = !app_.amrec->CopyTo(*chain_, next_, now);
  next_ = now;
  pos_ = chain_->GetTotalLen();
  if (starved_) return EndNow();
  if (endbeat_ == 0 || nbeats_ < endbeat_) return;
  // The loop comes round, and only the fade at the seam is still recorded. The next one counts this
  // period's downbeat itself.
  StartNext(app_.rp->samplecnt - sync_->GetDownbeat(), sync_->Wrapped() ? -1 : 0);
  if (sync_->GetPos() < std::min(kBehindDownbeat, sync_->GetLength())) return;
  sync_->BroadcastSync(0);
  EndNow();
}

void RecordProcessor::End() {
  app_.queue->Post([this] {
    if (running_ || endbeat_ > 0) return;
    if (!sync_ || !recording_) return EndNow();
    const nframes_t pos = sync_->GetPos(), rest = sync_->GetLength() - pos;
    if (nbeats_ == 0 || (pos >= kBehindDownbeat && pos >= rest)) {
      endbeat_ = nbeats_ + 1;
    } else if (pos < kBehindDownbeat) {
      endbeat_ = nbeats_;
    } else {
      EndNow();
    }
  });
}

void RecordProcessor::SetNext(PlayProcessor* next) {
  app_.queue->Post([this, next] {
    follower_ = next;
    if (next) next->held_ = true;
    if (running_) StartNext(pos_, beat_);
  });
}

void RecordProcessor::StartNext(nframes_t pos, int32_t beat) {
  if (!follower_ || chain_->GetTotalLen() == 0) return;
  follower_->loop_.nbeats = nbeats_;
  follower_->Continue(pos, beat);
  follower_ = nullptr;
}

void RecordProcessor::EndNow() {
  chain_->Smooth(sync_ != nullptr);
  Continue(sync_ ? app_.amrec->GetRecorded() - sync_->GetDownbeat() : 0, 0);
}

PlayProcessor::PlayProcessor(Gyrel& app, Loop& loop, float playvol)
    : LoopProcessor(app, loop.pulse), loop_(loop), i_(*loop.blocks, app.fragmentsize) {
  playvol_ = playvol;
}

void PlayProcessor::Continue(nframes_t pos, int32_t beat) {
  i_.Jump(pos);
  LoopProcessor::Continue(i_.GetPos(), beat);
}

void PlayProcessor::Play(nframes_t len, const StereoBuffer& out, Volume vol) {
  const AudioBlockIterator::Fragment loop = i_.GetFragment(len);
  vol.ForFrames(len, [&](nframes_t l, float v) { out.left[l] += v * loop.left[l]; });
  if (!out.right) return;
  vol.ForFrames(len, [&](nframes_t l, float v) { out.right[l] += v * loop.right[l]; });
}

void PlayProcessor::process(bool pre, nframes_t len, AudioBuffers& ab) {
  if (!running_ && (pre || held_)) return;
  if (pre) return Play(len, ab.out, {vol_, vol_});
  if (!running_) {
    const uint64_t phase = sync_ ? app_.rp->samplecnt - sync_->GetDownbeat() : 0;
    if (sync_ && WaitsForDownbeat() && 2 * phase >= sync_->GetLength()) return;
    Continue(phase, 0);
  } else if (ComesRound(loop_.nbeats) && pos_ > 0) {
    const nframes_t fade = std::min(len, kFadeFrames);
    Play(fade, ab.out, {vol_, 0});
    vol_ = 0;
    Write(fade, true);
    Continue(0, 0);
  }
  loop_.vol = SlideVolume(loop_.vol, loop_.dvol);
  const float vol = std::clamp(loop_.vol * playvol_, 0.0f, app_.cfg->maxplayvol);
  Play(len, ab.out, {vol_, vol});
  vol_ = vol;
  Write(len, false);
  i_.NextFragment(len);
  pos_ = i_.GetPos();
}

OverdubProcessor::OverdubProcessor(Gyrel& app, Loop& loop, float playvol,
                                   const UserVariable* feedback)
    : PlayProcessor(app, loop, playvol), feedback_(feedback), lastfeedback_(GetFeedback()) {
  for (std::vector<sample_t>& side : mbuf_) side.resize(app.fragmentsize);
}

void OverdubProcessor::End() {
  app_.queue->Post([this] { ending_ = true; });
}

bool OverdubProcessor::CallOff() { return !has_begun_.exchange(true); }

void OverdubProcessor::Continue(nframes_t pos, int32_t beat) {
  if (!running_ && has_begun_.exchange(true)) ending_ = true;  // called off: it only plays
  PlayProcessor::Continue(pos, beat);
}

// Each round jumps from the same frame to the first one. A fade there would be written over the
// last round's fade, and after many rounds only a hard edge would be left of it. So what is written
// has hard edges at a jump, and what lies behind them is moved to meet them.
void OverdubProcessor::Write(nframes_t len, bool leaving) {
  const bool has_jumped = std::exchange(has_jumped_, leaving);
  const Volume volume{input_, ending_ ? 0.0f : 1.0f};
  input_ = volume.to;
  if (volume.from == 0 && volume.to == 0) {
    if (ending_) AnnounceEnd(true);
    return;
  }
  const float feedback = std::exchange(lastfeedback_, GetFeedback());
  const float step = (lastfeedback_ - feedback) / static_cast<float>(len);
  const AudioBlockIterator::Fragment input = app_.amrec->GetPeriod();
  const AudioBlockIterator::Fragment loop = i_.GetFragment(len);
  float first[2] = {}, last[2] = {};  // how much these frames change
  const auto mix = [&](const sample_t* in, const sample_t* old, int side) {
    sample_t* const out = mbuf_[side].data();
    volume.ForFrames(len, [=](nframes_t l, float vol) {
      const float kept = 1 - vol * (1 - feedback - static_cast<float>(l) * step);
      out[l] = vol * in[l] + kept * old[l];
    });
    first[side] = out[0] - old[0];
    last[side] = out[len - 1] - old[len - 1];
  };
  mix(input.left, loop.left, 0);
  if (loop_.blocks->IsStereo()) mix(input.right, loop.right, 1);
  i_.PutFragment(mbuf_[0].data(), mbuf_[1].data(), len);
  if (has_jumped) {
    AudioBlockIterator end(*loop_.blocks, 0);
    end.Jump(std::max(loop_.blocks->GetTotalLen(), kFadeFrames) - kFadeFrames);
    Shift(end, {0, first[0]}, {0, first[1]});
  }
  if (leaving) {
    i_.NextFragment(len);
    Shift(i_, {last[0], 0}, {last[1], 0});
  }
}

void PassthroughProcessor::process(bool, nframes_t len, AudioBuffers& ab) {
  ab.MixInputs(len, ab.out, *app_.iset, AudioBuffers::Which::kAll);
}

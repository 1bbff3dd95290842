#include "looper/core/gyrel_loopprocessors.h"

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <utility>

#include "looper/core/gyrel_config.h"
#include "looper/core/gyrel_loops.h"
#include "looper/core/gyrel_pulse.h"
#include "looper/events/gyrel_event.h"

namespace {

/// How far behind its last downbeat a recording ends: the fade at the seam needs some more sound.
constexpr nframes_t kBehindDownbeat = 1024;

/// Moves the next `n` frames up or down, at most kFadeFrames, so that they fit neighbours that were
/// overwritten: the first one by `from`, and the one behind the last by `to`.
void Shift(AudioBlockIterator& place, nframes_t n, const float (&from)[2], const float (&to)[2]) {
  sample_t sound[2][kFadeFrames] = {};
  place.CopyFragment(sound[0], sound[1], n);
  for (const int side : {0, 1}) {
    const float step = (to[side] - from[side]) / static_cast<float>(n);
    for (nframes_t i = 0; i < n; ++i) sound[side][i] += from[side] + static_cast<float>(i) * step;
  }
  place.PutFragment(sound[0], sound[1], n);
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
    if (!(AudioPeriod::Here() ? chain.Append(left, right, n)
                              : chain.AppendWithWait(left, right, n)))
      return false;
    from += n;
  }
  return true;
}

AudioBlockIterator::Fragment AudioMemory::GetInput() const {
  const size_t ofs = app_.rp->samplecnt % ring_[0].size();
  return {&ring_[0][ofs], ring_[1].empty() ? &ring_[0][ofs] : &ring_[1][ofs]};
}

LoopProcessor::LoopProcessor(Gyrel& app, Pulse* sync)
    : Processor(app), sync_(sync && sync->GetLength() > 0 ? sync : nullptr) {}

void LoopProcessor::SetPlayVol(float vol) {
  app_.queue->Post([this, vol] { playvol_ = vol; });
}

void LoopProcessor::SyncUp(Pulse* pulse, int32_t nbeats) {
  app_.queue->Post([this, pulse, nbeats] {
    sync_ = pulse;
    nbeats_ = nbeats;
    const nframes_t len = pulse->GetLength();
    beat_ = std::min<int32_t>(pos_ / len, nbeats - 1);  // some frames lie behind the last beat
    pulse->SetPos(pos_ - beat_ * len);
  });
}

void LoopProcessor::Continue(nframes_t pos, int32_t beat) {
  pos_ = pos;
  beat_ = beat;
  running_ = true;
}

bool LoopProcessor::ComesRound() {
  if (!sync_ || !sync_->Wrapped() || ++beat_ < nbeats_) return false;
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
      loop(Loop::NewSerial()),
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
  starved_ = !app.amrec->CopyTo(*chain_, downbeat_, next_);
  recording_ = true;
}

RecordProcessor::~RecordProcessor() {
  if (starved_) std::puts("RecordProcessor: ERROR: No free blocks for record");
}

void RecordProcessor::process(bool pre, nframes_t len, AudioBuffers&) {
  if (pre) {
    if (!running_) EndNow();
    return;
  }
  const uint64_t now = app_.rp->samplecnt;
  if (running_) {  // it has ended, and counts on for whoever plays next
    StartNext(pos_, beat_);
    if (ComesRound()) pos_ = 0;
    pos_ += len;
    AnnounceEnd(chain_->GetTotalLen() > 0);
    return;
  }
  int32_t downbeats = sync_ && sync_->Wrapped();
  // The first time, those since the constructor looked count as well.
  if (sync_ && !has_run_)
    downbeats = (sync_->GetDownbeat() - downbeat_ + sync_->GetLength() / 2) / sync_->GetLength();
  has_run_ = true;
  if (recording_) {
    nbeats_ += downbeats;
  } else if (downbeats > 0 || !sync_) {
    recording_ = true;
    next_ = sync_ ? sync_->GetDownbeat() : now;
  } else {
    return;
  }
  starved_ = starved_ || !app_.amrec->CopyTo(*chain_, next_, now + len);
  next_ = now + len;
  pos_ = chain_->GetTotalLen();
  if (starved_) return EndNow();
  if (endbeat_ == 0 || nbeats_ < endbeat_) return;
  // The loop comes round, and only the fade at the seam is still recorded. The next one counts this
  // part's downbeat itself.
  StartNext(now - sync_->GetDownbeat(), sync_->Wrapped() ? -1 : 0);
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
  follower_->loop_.nbeats = follower_->nbeats_ = nbeats_;
  follower_->Continue(pos, beat);
  follower_ = nullptr;
}

void RecordProcessor::EndNow() {
  chain_->Smooth(sync_ != nullptr);
  Continue(sync_ ? next_ - sync_->GetDownbeat() : 0, 0);
}

PlayProcessor::PlayProcessor(Gyrel& app, Loop& loop, float playvol)
    : LoopProcessor(app, loop.pulse),
      loop_(loop),
      i_(*loop.blocks, std::max(app.fragmentsize, kFadeFrames)) {
  nbeats_ = loop.nbeats;
  playvol_ = playvol;
}

void PlayProcessor::Continue(nframes_t pos, int32_t beat) {
  i_.Jump(pos);
  LoopProcessor::Continue(i_.GetPos(), beat);
}

void PlayProcessor::Play(nframes_t len, const StereoBuffer& out) {
  const AudioBlockIterator::Fragment loop = i_.GetFragment(len);
  vol_.ForFrames(len, [&](nframes_t l, float v) { out.left[l] += v * loop.left[l]; });
  if (!out.right) return;
  vol_.ForFrames(len, [&](nframes_t l, float v) { out.right[l] += v * loop.right[l]; });
}

void PlayProcessor::Jump(nframes_t pos, int32_t beat) {
  app_.rp->FadeOut(*this);
  vol_ = Volume(0);
  Continue(pos, beat);
}

void PlayProcessor::Follow(Pulse* pulse, int32_t nbeats, bool leads) {
  app_.queue->Post([this, pulse, nbeats, leads] {
    const nframes_t len = pulse->GetLength();
    const auto phase = [](const Pulse& p) {
      return static_cast<double>(p.GetPos()) / p.GetLength();
    };
    // In the new beats: only there do loops of any length that play in step stay together.
    const double place = sync_ ? (beat_ + phase(*sync_)) * nbeats / std::max<int32_t>(nbeats_, 1)
                               : static_cast<double>(pos_) / len;
    sync_ = pulse;
    nbeats_ = nbeats;
    if (leads) pulse->SetPos(std::lround((place - std::floor(place)) * len));
    if (!running_) return;
    // A hair less than a half: where two beats are equally near, rounding errors don't part loops.
    const auto beat = static_cast<int64_t>(std::floor(place - phase(*pulse) + 0.4999999));
    const auto in_round = static_cast<int32_t>((beat + nbeats) % nbeats);
    Jump(in_round * len + pulse->GetPos(), in_round);
  });
}

void PlayProcessor::process(bool pre, nframes_t len, AudioBuffers& ab) {
  if (!running_ && (pre || held_)) return;
  if (pre) return Play(len, ab.out);
  if (!running_) {
    const uint64_t phase = sync_ ? app_.rp->samplecnt - sync_->GetDownbeat() : 0;
    if (sync_ && WaitsForDownbeat() && 2 * phase >= sync_->GetLength()) return;
    Continue(phase, 0);
  } else if (ComesRound() && pos_ > 0) {
    Jump(0, 0);
  }
  // The part's share of what a period changes.
  const float slide = (loop_.dvol - 1) * static_cast<float>(len) / app_.fragmentsize;
  loop_.vol = SlideVolume(loop_.vol, 1 + slide);
  vol_.Set(std::clamp(loop_.vol * playvol_, 0.0f, app_.cfg->maxplayvol));
  Play(len, ab.out);
  vol_.Advance(len);
  Write(len);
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

// A jump leaves two hard edges in what is written: behind the frame that it comes from, and before
// the one that it goes to. A fade of the input there would be written over the last round's fade,
// and after many rounds only the edges would be left of it. So the frames that are skipped, from
// which the next round fades out, are moved to meet both. An overdub that is taken out leaves the
// first one.
void OverdubProcessor::process(bool pre, nframes_t len, AudioBuffers& ab) {
  PlayProcessor::process(pre, len, ab);
  if (!pre || input_.IsSilent()) return;
  skipped_ = std::min(loop_.blocks->GetTotalLen() - pos_, kFadeFrames);
  Shift(i_, skipped_, changed_, {});
}

void OverdubProcessor::Continue(nframes_t pos, int32_t beat) {
  if (!running_ && has_begun_.exchange(true)) ending_ = true;  // called off: it only plays
  PlayProcessor::Continue(pos, beat);
}

void OverdubProcessor::Write(nframes_t len) {
  const nframes_t skipped = std::exchange(skipped_, 0);
  input_.Set(ending_ ? 0 : 1);
  if (input_.IsSilent()) return AnnounceEnd(true);
  const float feedback = std::exchange(lastfeedback_, GetFeedback());
  const float step = (lastfeedback_ - feedback) / static_cast<float>(len);
  const AudioBlockIterator::Fragment input = app_.amrec->GetInput();
  const AudioBlockIterator::Fragment loop = i_.GetFragment(len);
  float first[2] = {};
  const auto mix = [&](const sample_t* in, const sample_t* old, int side) {
    sample_t* const out = mbuf_[side].data();
    input_.ForFrames(len, [=](nframes_t l, float vol) {
      const float kept = 1 - vol * (1 - feedback - static_cast<float>(l) * step);
      out[l] = vol * in[l] + kept * old[l];
    });
    first[side] = out[0] - old[0];
    changed_[side] = out[len - 1] - old[len - 1];
  };
  mix(input.left, loop.left, 0);
  if (loop_.blocks->IsStereo()) mix(input.right, loop.right, 1);
  i_.PutFragment(mbuf_[0].data(), mbuf_[1].data(), len);
  input_.Advance(len);
  if (skipped > 0) {
    AudioBlockIterator end(*loop_.blocks, 0);
    end.Jump(loop_.blocks->GetTotalLen() - skipped);
    Shift(end, skipped, {}, first);
  }
}

void PassthroughProcessor::process(bool, nframes_t len, AudioBuffers& ab) {
  ab.MixInputs(len, ab.out, *app_.iset, AudioBuffers::Which::kAll);
}

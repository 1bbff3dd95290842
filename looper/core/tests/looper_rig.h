// A looper without an audio server: whoever has it runs its periods, one after another.
#pragma once

#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <utility>
#include <vector>

#include "looper/core/gyrel_block.h"
#include "looper/core/gyrel_blockmanager.h"
#include "looper/core/gyrel_config.h"
#include "looper/core/gyrel_loopprocessors.h"
#include "looper/core/gyrel_loops.h"
#include "looper/core/gyrel_processor.h"
#include "looper/core/gyrel_pulse.h"

class LooperRig : EventListener {
 public:
  /// `stereo` says for each input whether it is; the last one is the synthesizer's.
  explicit LooperRig(nframes_t period, std::vector<bool> stereo = {false, false})
      : stereo_(std::move(stereo)), buffers_(2 * stereo_.size() + 2, std::vector<float>(period)) {
    Event::SetupEventTypeTable(mmg_);
    cfg.ms_inputs = stereo_;
    app.mmg = &mmg_;
    app.cfg = &cfg;
    app.fragmentsize = period;
    app.emg = &emg_;
    app.pre_audioblock = &blocks_;
    app.queue = &queue_;
    app.bmg = &bmg_;
    app.iset = &iset_.emplace(cfg);
    app.rp = &root_.emplace(app);
    app.amrec = root_->AddChild(std::make_unique<AudioMemory>(app), ProcessorKind::kMemory);
    ab.emplace(cfg);
    for (size_t i = 0; i < stereo_.size(); ++i) {
      ab->ins[i] = {buffers_[2 * i].data(), stereo_[i] ? buffers_[2 * i + 1].data() : nullptr};
    }
    ab->out = {buffers_.end()[-2].data(), cfg.IsStereoMaster() ? buffers_.back().data() : nullptr};
    emg_.ListenEvent(this, nullptr, T_EV_EndRecord);
    queue_.Start();
  }

  ~LooperRig() override {
    queue_.Stop();
    emg_.Drain();
  }

  void Run(int periods = 1) {
    for (int i = 0; i < periods; ++i) {
      const uint64_t now = app.rp->samplecnt;
      for (size_t n = 0; input && n < buffers_.size() - 2; ++n) {
        for (nframes_t l = 0; l < app.fragmentsize; ++l)
          buffers_[n][l] = input(now + l, n / 2, n % 2);
      }
      if (app.transport.rolling) SetTransport(now - transport_begin_);
      root_->process(*ab);
      left.insert(left.end(), ab->out.left, ab->out.left + app.fragmentsize);
      if (ab->out.right) {
        right.insert(right.end(), ab->out.right, ab->out.right + app.fragmentsize);
      }
    }
  }
  /// Another program's transport rolls from that frame on. It counts in ticks.
  void StartTransport(double tempo, uint64_t from) {
    transport_begin_ = app.rp->samplecnt - from;
    app.transport = {.rolling = true,
                     .has_tempo = true,
                     .tick = 1.0 / 1920,
                     .beats_per_bar = 4,
                     .beats_per_minute = tempo};
  }

  /// Gives up after a time that only a fault takes.
  void RunUntil(const std::function<bool()>& done) {
    const uint64_t end = app.rp->samplecnt + 100 * app.srate;
    while (!done() && app.rp->samplecnt < end) Run();
  }

  /// What the inputs get, by frame, input and side. Empty: the last period's sound again.
  std::function<float(uint64_t, int, int)> input;
  /// All that was heard.
  std::vector<float> left, right;

  /// Whether the recorder or overdub has ended, and if so, whether it has something.
  std::optional<bool> HasEnded(const LoopProcessor& processor) {
    emg_.Drain();
    const auto end = ended_.find(processor.serial());
    return end == ended_.end() ? std::nullopt : std::optional(end->second);
  }

  GyrConfig cfg;
  Gyrel app;
  std::optional<AudioBuffers> ab;

 private:
  void ReceiveEvent(Event& ev, EventProducer*) override {
    const auto& end = static_cast<EndRecordEvent&>(ev);
    ended_[end.recorder] = end.keeprecord;
  }

  void SetTransport(uint64_t frame) {
    Transport& transport = app.transport;
    const auto ticks =
        static_cast<uint64_t>(frame * transport.beats_per_minute / 60 / app.srate / transport.tick);
    transport.bar = static_cast<int>(ticks / 1920 / 4 + 1);
    transport.beat = static_cast<int>(ticks / 1920 % 4 + 1);
    transport.in_beat = ticks % 1920 * transport.tick;
  }

  const std::vector<bool> stereo_;
  MemoryManager mmg_;
  Pool<AudioBlock> blocks_{mmg_, 40, PoolMode::kUseOnce};
  EventManager emg_;
  BlockManager bmg_;
  std::map<uint64_t, bool> ended_;
  uint64_t transport_begin_ = 0;
  AudioQueue queue_;
  std::optional<InputSettings> iset_;
  std::optional<RootProcessor> root_;
  std::vector<std::vector<float>> buffers_;
};

#pragma once

#include <atomic>
#include <functional>
#include <mutex>
#include <string>
#include <vector>

#include "support/wait_for.h"
#include "tools/common/audio_client.h"

/// A client of the audio server that plays what the test says and remembers what it hears.
class TestClient {
 public:
  /// The sample of that frame since the start, and of that port.
  using Play = std::function<float(size_t frame, size_t port)>;

  TestClient(const char* name, int inputs, int outputs, Play play = nullptr)
      : play_(std::move(play)), client_(client_open_plain(name)) {
    in_ = ports_register(client_, inputs, JackPortIsInput);
    out_ = ports_register(client_, outputs, JackPortIsOutput);
    client_set_process<&TestClient::process>(client_, this);
    client_activate(client_);
  }

  /// Connects two ports as soon as there are ports of these names, which are patterns.
  bool Connect(const std::string& output, const std::string& input) {
    return house::WaitFor([&] {
      const std::string from = Find(output), to = Find(input);
      return !from.empty() && !to.empty() &&
             jack_connect(client_.get(), from.c_str(), to.c_str()) == 0;
    });
  }

  /// How many frames have gone by.
  size_t Frames() const { return frame_; }
  /// All frames so far, interleaved.
  std::vector<float> Heard() const {
    const std::lock_guard lock(lock_);
    return heard_;
  }

  /// From now on each period takes so many milliseconds more, for the whole graph. What others must
  /// do within some periods, a busy machine does in time, too.
  void SlowDown(int milliseconds) { delay_ = milliseconds; }

  jack_client_t* client() const { return client_.get(); }

 private:
  std::string Find(const std::string& port) const {
    const char** const names = jack_get_ports(client_.get(), port.c_str(), nullptr, 0);
    const std::string name = names ? names[0] : "";
    free(names);
    return name;
  }

  void process(jack_nframes_t frames) {
    usleep(1000 * delay_);
    std::vector<float> samples(frames * std::max(in_.size(), out_.size()));
    if (play_) {
      for (size_t i = 0; i < frames * out_.size(); ++i) {
        samples[i] = play_(frame_ + i / out_.size(), i % out_.size());
      }
      ports_write(out_, frames, samples.data(), frames);
    }
    frame_ += frames;
    ports_read(in_, frames, samples.data());
    const std::lock_guard lock(lock_);
    heard_.insert(heard_.end(), samples.begin(), samples.begin() + frames * in_.size());
  }

  const Play play_;
  Ports in_, out_;
  std::atomic<size_t> frame_ = 0;
  std::atomic<int> delay_ = 0;
  std::vector<float> heard_;
  mutable std::mutex lock_;  // guards `heard_`
  Client client_;
};

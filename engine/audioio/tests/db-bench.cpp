// What double buffering costs: eight files through the rings and the disk thread, beside reading
// the same files directly; and whether the rings keep up with the clock.
//
// The system may put the two threads on cores that share no cache. Moving the samples between them
// then halves the figure; `taskset -c 0,1` shows whether a low one comes from there.

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <memory>
#include <thread>
#include <vector>

#include "audioio/audio-object.h"
#include "audioio/audioio-buffered.h"
#include "audioio/audioio-db-client.h"
#include "audioio/audioio-db-server.h"
#include "base/vmr-fileio-stream.h"

namespace {

constexpr int kFiles = 8, kBlock = 1024, kRing = 97, kBlocks = 3000;

class SOUND : public AUDIO_OBJECT<SOUND, AUDIO_IO_BUFFERED> {
 public:
  explicit SOUND(const std::string& name = "") {
    set_label(name);
    assign_audio_format({2, 44100, sfmt_s16_le, true});
    set_buffersize(kBlock);
  }
  std::string name() const override { return "Sound"; }
  void open() override {
    file_.open_path(label(), "rb");
    AUDIO_IO_BUFFERED::open();
  }
  void close() override {
    file_.close();
    AUDIO_IO_BUFFERED::close();
  }
  void seek_position() override { file_.seek_to(position_in_samples() * frame_size()); }
  bool finished() const override { return !file_.is_ready(); }
  int read_samples(unsigned char* target, int frames) override {
    file_.read_bytes(target, int64_t{frames} * frame_size());
    return static_cast<int>(file_.last_transfer_size() / frame_size());
  }
  void write_samples(const unsigned char* source, int frames) override {
    file_.write_bytes(source, int64_t{frames} * frame_size());
  }

 private:
  VMR_FILE_IO_STREAM file_;
};

/// Msamples/s of reading all objects to their end, a block of each in turn.
template <typename Objects, typename Ready>
double Speed(const Objects& objects, Ready ready) {
  SAMPLE_BUFFER buffer(kBlock, 2);
  int64_t samples = 0;
  for (auto& object : objects) object->seek_to_beginning();
  const auto start = std::chrono::steady_clock::now();
  for (bool more = true; more;) {
    more = false;
    for (auto& object : objects) {
      if (object->finished()) continue;
      ready(*object);
      object->read_buffer(&buffer);
      samples += buffer.length_in_samples() * 2;
      more = true;
    }
  }
  const std::chrono::duration<double, std::micro> time = std::chrono::steady_clock::now() - start;
  return static_cast<double>(samples) / time.count();
}

}  // namespace

int main() {
  char name[] = "/tmp/db-bench-XXXXXX";
  const int descriptor = mkstemp(name);
  std::unique_ptr<FILE, int (*)(FILE*)> file(fdopen(descriptor, "wb"), std::fclose);
  const std::vector<int16_t> block(2 * kBlock, 1000);
  for (int i = 0; i < kBlocks; ++i) std::fwrite(block.data(), 4, kBlock, file.get());
  file.reset();

  AUDIO_IO_DB_SERVER server;
  server.set_buffer_defaults(kRing, kBlock);
  std::vector<std::unique_ptr<AUDIO_IO>> direct;
  std::vector<std::unique_ptr<AUDIO_IO_DB_CLIENT>> buffered;
  for (int i = 0; i < kFiles; ++i) {
    direct.push_back(std::make_unique<SOUND>(name));
    direct.back()->open();
    buffered.push_back(
        std::make_unique<AUDIO_IO_DB_CLIENT>(&server, std::make_unique<SOUND>(name)));
    buffered.back()->open();
  }

  double bare = 0, ours = 0;
  for (int turn = 0; turn < 40; ++turn) {
    bare = std::max(bare, Speed(direct, [](auto&) {}));
    server.start();
    ours = std::max(ours, Speed(buffered, [&server](auto& client) {
                      const auto* ring = server.get_client_buffer(client.child());
                      // A thread that spins here would take half of the disk thread's core.
                      while (ring->read_space() == 0 && !ring->finished())
                        std::this_thread::sleep_for(std::chrono::microseconds(100));
                    }));
    server.stop();
    server.wait_for_stop();
  }
  std::printf("%-28s %9.1f Msamples/s   bare %9.1f   ratio %5.2f   goal >= 0.80\n",
              "double buffering, 8 files", ours, bare, ours / bare);

  for (auto& client : buffered) client->seek_to_beginning();
  server.start();
  server.wait_for_full();
  SAMPLE_BUFFER buffer(kBlock, 2);
  const auto start = std::chrono::steady_clock::now();
  constexpr int kPeriods = 3 * 44100 / kBlock;
  for (int period = 1; period <= kPeriods; ++period) {
    for (auto& client : buffered) client->read_buffer(&buffer);
    std::this_thread::sleep_until(start +
                                  period * std::chrono::microseconds(1000000LL * kBlock / 44100));
  }
  int xruns = 0;
  for (const auto& client : buffered) xruns += client->xruns();
  std::printf("%-28s %9d underruns in %d periods at the clock's pace   goal 0\n",
              "double buffering, 8 files", xruns, kPeriods);
  for (auto& object : direct) object->close();
  std::remove(name);
}

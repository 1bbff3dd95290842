// Stops and kills clients at random for a given time, half a minute by default, and prints how many
// periods those lost that were left alone. Some are lost to the machine's own scheduling: these are
// counted in the phases in which nobody is killed.
//   HOUSE_BUILD=build testing/private-space build/tests/soak [SECONDS]

#include <sys/mman.h>

#include <algorithm>
#include <cstdio>
#include <memory>
#include <random>

#include "client/tests/test_server.h"
#include "common/time.h"

namespace {

constexpr int FRAMES = 1024;
constexpr int PHASE = 5;  // seconds
constexpr int VICTIMS = 4;

struct Shared {
  std::atomic<bool> killing;
  std::atomic<int> kills;
  std::atomic<int> slowest;  // milliseconds that a process took to die
};

/// Takes a part of each period and adds silence to what `listener` hears.
void PlayVictim(const std::string& name, const char* listener) {
  Player player(name.c_str(), [](auto, float* out, jack_nframes_t frames) {
    for (int i = 0; i < 100; i++) std::fill_n(out, frames, 0.0f);
    return 0;
  });
  player.Activate();
  player.Connect("source:out", (name + ":in").c_str());
  player.Connect((name + ":out").c_str(), listener);
  for (;;) pause();
}

/// Each victim dies at any moment between its birth and half a second later. Some are stopped
/// before, and go on or don't.
void Kill(Shared* shared) {
  std::mt19937 random(1);
  for (int number = 0;; number++) {
    while (!shared->killing) usleep(1000);
    std::unique_ptr<Process> victims[VICTIMS];
    for (int i = 0; i < VICTIMS; i++) {
      const std::string name = "victim" + std::to_string(number * VICTIMS + i);
      const char* const listener = i % 2 ? "middle:in" : "last:in";
      victims[i] = std::make_unique<Process>([=] { PlayVictim(name, listener); });
    }
    for (auto& victim : victims) {
      for (const int signal : {SIGSTOP, SIGCONT, SIGSTOP}) {
        usleep(random() % 42'000);
        victims[random() % VICTIMS]->Signal(signal);
      }
      const jack_time_t killed = GetMicroSeconds();
      victim->End(SIGKILL);
      const int took = static_cast<int>(GetMicroSeconds() - killed) / 1000;
      shared->slowest = std::max<int>(shared->slowest, took);
      shared->kills++;
    }
  }
}

/// Counts what is missing from the numbers that the source plays, one for each period.
class Listener {
 public:
  /// A number of 0 is silence: somebody was too late.
  void Hear(int number, jack_nframes_t time) {
    const int skipped = number > 0 ? number - last_ - 1 : 1;
    const int missed = static_cast<int>(time - time_) / FRAMES - 1;
    lost += std::max(std::abs(skipped), missed);
    heard++;
    last_ = number > 0 ? number : last_ + 1;
    time_ = time;
  }
  std::atomic<int> heard = 0, lost = 0;

 private:
  int last_ = 0;
  jack_nframes_t time_ = 0;
};

}  // namespace

int main(int argc, char** argv) {
  const int seconds = argc > 1 ? atoi(argv[1]) : 30;
  auto* const shared = static_cast<Shared*>(
      mmap(nullptr, sizeof(Shared), PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS, -1, 0));
  const TestServer server(FRAMES, 0);
  const Process source([] {
    int number = 0;
    Player player("source", [&](auto, float* out, jack_nframes_t frames) {
      std::fill_n(out, frames, static_cast<float>(++number));
      return 0;
    });
    player.Activate();
    for (;;) pause();
  });
  const Process middle([] {
    Player player("middle", [](const float* in, float* out, jack_nframes_t frames) {
      std::copy_n(in, frames, out);
      return 0;
    });
    player.Activate();
    for (;;) pause();
  });
  const Process killer([=] { Kill(shared); });

  Listener listener;
  jack_client_t* client = nullptr;
  Player last("last", [&](const float* in, auto, auto) {
    listener.Hear(static_cast<int>(in[0]), jack_last_frame_time(client));
    return 0;
  });
  client = last;
  last.Activate();
  if (!WaitFor([&] { return last.Connect("source:out", "middle:in"); }) ||
      !WaitFor([&] { return last.Connect("middle:out", "last:in"); }) || !last.PlaysOn()) {
    fputs("The clients do not play.\n", stderr);
    return 1;
  }

  int heard[2] = {}, lost[2] = {};
  for (int second = 0; second < seconds; second += PHASE) {
    const bool killing = second / PHASE % 2 == 1;
    shared->killing = killing;
    sleep(1);  // the last victims of the phase before
    const int heard_before = listener.heard, lost_before = listener.lost;
    sleep(PHASE - 1);
    heard[killing] += listener.heard - heard_before;
    lost[killing] += listener.lost - lost_before;
  }
  printf(
      "quiet: %d of %d periods lost\nwhile %d clients were killed: %d of %d periods lost\n"
      "slowest death: %d ms\n",
      lost[0], heard[0] + lost[0], shared->kills.load(), lost[1], heard[1] + lost[1],
      shared->slowest.load());
  return last.PlaysOn() ? 0 : 1;
}

// How much longer a hop from one client to the next takes than the kernel's wake-up alone.

#include <fcntl.h>
#include <jack/jack.h>
#include <poll.h>
#include <sys/mman.h>
#include <sys/stat.h>
#include <unistd.h>

#include <array>
#include <atomic>
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <deque>
#include <string>
#include <thread>

#include "basics/own_files.h"
#include "support/process.h"

using house::Process;

namespace {

constexpr int CLIENTS = 20;
constexpr int HOPS = CLIENTS + 1;  // the last one is back to the driver
constexpr std::chrono::seconds DURATION(2);

/// What the processes tell each other.
struct Shared {
  // Rises once a round: the first process counts in the ring, the last client in the graph.
  std::atomic<long> cycles;
  std::atomic<int> ready;
};
Shared* shared;
int end[2];  // a pipe whose closing ends the clients

// Lets things settle for half a second, then divides the time really slept, which may exceed
// DURATION, by the rounds and the hops in each. With 10,000 rounds in 2 s that is 2,000,000 /
// 10,000 / 21, about 9.5 us.
double MicrosecondsPerHop() {
  std::this_thread::sleep_for(DURATION / 4);
  const long before = shared->cycles;
  const auto start = std::chrono::steady_clock::now();
  std::this_thread::sleep_for(DURATION);
  const std::chrono::duration<double, std::micro> time = std::chrono::steady_clock::now() - start;
  return time.count() / static_cast<double>(shared->cycles - before) / HOPS;
}

double BareRing() {
  std::array<int, HOPS> fifos;
  for (int& fifo : fifos) {
    constexpr char NAME[] = "/dev/shm/bench-graph";
    if (mkfifo(NAME, 0600) < 0 || (fifo = open(NAME, O_RDWR)) < 0) {
      perror(NAME);
      exit(1);
    }
    // The open descriptor keeps the pipe alive, and the name is free for the next one.
    unlink(NAME);
  }
  std::deque<Process> ring;
  for (int i = 0; i < HOPS; i++) {
    ring.emplace_back([&, i] {
      pollfd in = {.fd = fifos[i], .events = POLLIN, .revents = 0};
      char byte;
      while (poll(&in, 1, -1) == 1 && read(in.fd, &byte, 1) == 1) {
        shared->cycles += i == 0;
        if (write(fifos[(i + 1) % HOPS], &byte, 1) != 1) {
          return;
        }
      }
    });
  }
  // The terminating zero of "" is the one byte that goes round, so each process sleeps until its
  // neighbour writes.
  if (write(fifos[0], "", 1) != 1) {
    exit(1);
  }
  return MicrosecondsPerHop();
}

void RunClient(int number) {
  static jack_port_t *in, *out;
  const auto name = [](int client) { return "bench" + std::to_string(client); };
  jack_client_t* client = jack_client_new(name(number).c_str());
  if (!client) {
    return;
  }
  in = jack_port_register(client, "in", JACK_DEFAULT_AUDIO_TYPE, JackPortIsInput, 0);
  out = jack_port_register(client, "out", JACK_DEFAULT_AUDIO_TYPE, JackPortIsOutput, 0);
  jack_set_process_callback(
      client,
      [](jack_nframes_t frames, void* last) {
        jack_port_get_buffer(in, frames);
        jack_port_get_buffer(out, frames);
        shared->cycles += last != nullptr;
        return 0;
      },
      number == CLIENTS - 1 ? client : nullptr);
  // JACK connects ports of active clients only, so activation comes first. The previous client is
  // active already, since Graph() starts them one by one.
  if (jack_activate(client) != 0 ||
      (number > 0 && jack_connect(client, (name(number - 1) + ":out").c_str(),
                                  (name(number) + ":in").c_str()) != 0)) {
    return;
  }
  shared->ready++;
  // Freewheeling starts once the chain is complete, and cycles then follow one another without
  // waiting for the driver's period.
  if (number == CLIENTS - 1) {
    jack_set_freewheel(client, 1);
  }
  // With its own copy of the write end open, the read below would never see the end of the pipe.
  close(end[1]);
  char nothing;
  (void)!read(end[0], &nothing, 1);  // until the parent closes its side
  jack_client_close(client);
}

double Graph() {
  if (pipe(end) < 0) {
    exit(1);
  }
  std::deque<Process> clients;
  for (int i = 0; i < CLIENTS; i++) {
    clients.emplace_back([i] { RunClient(i); });
    // A client that gave up never raises `ready`, so the wait ends after 10,000 steps of 1 ms,
    // some 10 s.
    for (int wait = 0; shared->ready <= i; wait++) {
      if (wait == 10'000) {
        fprintf(stderr, "The clients do not start.\n");
        exit(1);
      }
      std::this_thread::sleep_for(std::chrono::milliseconds(1));
    }
  }
  const double hop = MicrosecondsPerHop();
  close(end[1]);
  for (Process& client : clients) {
    client.Wait();
  }
  return hop;
}

}  // namespace

// Without arguments it replaces itself by PRIVATE_SPACE, handing over its own path and the word
// "inside"; a run with an argument measures.
int main(int argc, char** argv) {
  if (argc == 1) {
    execl(PRIVATE_SPACE, PRIVATE_SPACE, "--server", OwnFile("").c_str(), argv[0], "inside",
          nullptr);
    perror(PRIVATE_SPACE);
    return 1;
  }
  shared = static_cast<Shared*>(
      mmap(nullptr, sizeof(Shared), PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS, -1, 0));
  // The cycle counter is not reset between the two measurements, as only differences are used.
  const double ring = BareRing();
  const double graph = Graph();
  printf("bare ring of %d processes   %6.2f us a hop\n", HOPS, ring);
  printf("graph of %d clients         %6.2f us a hop   %.2f times the ring (goal: 1.2)\n", CLIENTS,
         graph, graph / ring);
}

// How the windows stand a flood of notices, and what patches leave behind in memory.
#include <chrono>
#include <cstdio>
#include <fstream>

#include "synthclient/gui/tests/client.h"

using namespace PeloGtk;

namespace {

// The report is written to this stream. It is opened in main on a duplicate of standard output
// before stdout and stderr are sent to /dev/null, so it still reaches the reader, and it must be
// open before Flood or ComeAndGo runs.
std::FILE* table;

using Clock = std::chrono::steady_clock;

double Seconds(Clock::duration duration) { return std::chrono::duration<double>(duration).count(); }

double ResidentMegabytes() {
  long total, resident;
  // The second number in statm is the resident size in pages: 25000 pages of 4096 bytes make 102.4
  // MB.
  std::ifstream("/proc/self/statm") >> total >> resident;
  return resident * sysconf(_SC_PAGESIZE) / 1e6;
}

void Flood(Client& client) {
  constexpr int kNotices = 2000;
  const size_t before = program.app->plugins().size();
  const Clock::time_point start = Clock::now();
  // The index gives each notice a plugin name of its own, so the growth of the plugin list tells
  // how many have arrived.
  for (int i = 0; i < kNotices; i++) {
    client.engine.notify("/pelo/plugin", {"l", std::to_string(i), "x", "LADSPA"});
  }
  Clock::time_point last_turn = Clock::now(), last_notice = last_turn;
  Clock::duration pause = {};
  size_t taken = 0;
  // Ends when all have arrived or when a second has passed without a new one. The time reported
  // runs to last_notice, so that idle second isn't counted.
  while (taken < kNotices && Clock::now() - last_notice < std::chrono::seconds(1)) {
    Gtk::Main::iteration();
    const Clock::time_point now = Clock::now();
    pause = std::max(pause, now - last_turn);
    last_turn = now;
    if (program.app->plugins().size() - before > taken) last_notice = now;
    taken = program.app->plugins().size() - before;
  }
  std::fprintf(table, "%-28s %9zu             goal 0\n", "lost notices of 2000", kNotices - taken);
  std::fprintf(table, "%-28s %9.3f s           goal <= 9\n", "2000 notices in the windows",
               Seconds(last_notice - start));
  std::fprintf(table, "%-28s %9.3f ms          goal <= 40\n", "longest pause meanwhile",
               Seconds(pause) * 1000);
}

void ComeAndGo(Client& client) {
  double settled = 0;
  for (int i = 0; i < 200; i++) {
    // The first 50 patches let one-time allocations settle; only the other 150 count as growth.
    if (i == 50) settled = ResidentMegabytes();
    const std::string path = "/patch" + std::to_string(i);
    program.controller->create_patch(std::make_shared<PatchModel>(path, 2));  // opens its window
    client.Await([&] { return program.app->patch_controller(path); });
    client.engine.destroy_patch(path);
    client.Await([&] { return !program.app->patch_controller(path); });
  }
  std::fprintf(table, "%-28s %9.3f MB          goal -5 ... 5\n", "growth with 150 patches",
               ResidentMegabytes() - settled);
}

}  // namespace

int main(int argc, char** argv) {
  // Without arguments the program starts itself again through WITH_DISPLAY with "here" added, so
  // the second run goes on below. execl returns only when it fails.
  if (argc == 1) {
    execl(WITH_DISPLAY, WITH_DISPLAY, "1024x768", argv[0], "here", nullptr);
    return 1;
  }
  // Only the table is for the reader.
  table = fdopen(dup(STDOUT_FILENO), "w");
  for (std::FILE* noise : {stdout, stderr}) (void)!freopen("/dev/null", "w", noise);
  Client client;
  Flood(client);
  ComeAndGo(client);
  std::fclose(table);
}

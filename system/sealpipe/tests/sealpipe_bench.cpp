// 512 MB through two tunnels, against the same bytes through openssl's own client and server.

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <cstdlib>

#include "basics/own_files.h"
#include "peers.h"

namespace {

/// For the fastest of a few runs.
double Seconds(const std::string& client) {
  double best = 1e9;
  for (int i = 0; i < 3; ++i) {
    const auto start = std::chrono::steady_clock::now();
    if (house::Run("set -e; head -c 512M /dev/zero | " + client).status != 0) return -1;
    const std::chrono::duration<double> time = std::chrono::steady_clock::now() - start;
    best = std::min(best, time.count());
  }
  return best;
}

}  // namespace

int main() {
  setenv("HOUSE_BUILD", OwnFile("").c_str(), 1);
  int silence[2];  // openssl's server ends a connection with its own input
  if (pipe(silence) != 0 || dup2(silence[0], STDIN_FILENO) < 0) return 1;
  const int bare_port = NewPort(), port = NewPort();
  const house::RunningProgram bare_server("openssl s_server -quiet -accept " + At(bare_port) +
                                          " -cert " + Certificate()("server.pem") + " >/dev/null");
  const house::RunningProgram server(Sealpipe("-D 5 -P none -d " + At(port)) +
                                     " -l sh -- sh -c 'cat >/dev/null'");
  close(Dial(bare_port));
  close(Dial(port));
  const double bare =
      Seconds("openssl s_client -quiet -no_ign_eof -connect " + At(bare_port) + " 2>/dev/null");
  const double ours = Seconds(Sealpipe("-D 5 -c -r " + At(port)));
  std::printf("%-28s %9.2f s     openssl alone   %9.2f   ratio %5.2f   goal <= 1.00\n",
              "Sealpipe, 512 MB", ours, bare, ours / bare);
}

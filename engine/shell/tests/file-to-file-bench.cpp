// CPU time for an hour of stereo from file to file with one effect, beside sox with the same.
#include <sys/resource.h>

#include <algorithm>
#include <cstdio>
#include <cstdlib>

#include "basics/own_files.h"
#include "support/scratch_folder.h"

namespace {

// Length of the input. Times are multiplied by 3600 / 1200 = 3 for the table, so 2 s measured are
// shown as 6 s an hour.
constexpr int kSeconds = 1200;

/// User and system time of a command, in seconds.
double CpuTime(const std::string& command) {
  // Counts the children that have ended and been waited for, as system() does. The sum covers all
  // of them so far, hence the difference of two readings.
  const auto now = [] {
    rusage used;
    getrusage(RUSAGE_CHILDREN, &used);
    return used.ru_utime.tv_sec + used.ru_stime.tv_sec +
           (used.ru_utime.tv_usec + used.ru_stime.tv_usec) * 1e-6;
  };
  const double start = now();
  if (std::system(command.c_str()) != 0) {
    std::printf("failed: %s\n", command.c_str());
    std::exit(1);
  }
  return now() - start;
}

}  // namespace

int main() {
  struct EFFECT {
    const char *name, *ours, *sox;
  };
  constexpr EFFECT kEffects[] = {
      {"copy", "", ""},
      {"gain", "-ea:50", "vol 0.5"},
      {"lowpass", "-efl:1000", "lowpass 1000"},
      {"echo", "-etd:100,0,1,50,100", "echo 0.5 1 100 1"},
  };
  const house::ScratchFolder directory;
  const std::string in = directory.path("in.wav"), out = directory.path("out.wav");
  // Only makes the input, and its time is dropped; without sox the program ends here.
  CpuTime("sox -n -r 44100 -c 2 -b 16 " + in + " synth " + std::to_string(kSeconds) +
          " pinknoise vol 0.5");
  for (const EFFECT& effect : kEffects) {
    // The single command "run" is followed by the end of input, which ends the shell.
    const std::string ours = "echo run | '" + OwnFile("bin/engine-shell") + "' -i:" + in +
                             " -o:" + out + " " + effect.ours + " >/dev/null 2>&1";
    const std::string sox = "sox -D " + in + " " + out + " " + effect.sox;
    double our_best = 1e9, sox_best = 1e9;
    // The best of five turns counts, as other work on the machine can only add time. The two
    // programs alternate, so a slow spell is likelier to touch both.
    for (int turn = 0; turn < 5; ++turn) {
      std::filesystem::remove(out);
      our_best = std::min(our_best, CpuTime(ours));
      std::filesystem::remove(out);
      sox_best = std::min(sox_best, CpuTime(sox));
    }
    std::printf("file to file, %-14s %9.2f s an hour    sox  %9.2f   ratio %5.2f   goal <= 1.0\n",
                effect.name, our_best * 3600 / kSeconds, sox_best * 3600 / kSeconds,
                our_best / sox_best);
  }
}

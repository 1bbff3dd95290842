// What a stopped engine costs while it waits for the next start, with its disk and MIDI threads.
#include <sys/resource.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cstdio>

#include "base/command-line-args.h"
#include "control/vmr-control.h"
#include "setup/vmr-session.h"
#include "support/scratch_folder.h"

namespace {

/// Seconds that all threads have spent so far.
double ProcessorTime() {
  rusage usage;
  getrusage(RUSAGE_SELF, &usage);
  return static_cast<double>(usage.ru_utime.tv_sec + usage.ru_stime.tv_sec) +
         static_cast<double>(usage.ru_utime.tv_usec + usage.ru_stime.tv_usec) * 1e-6;
}

}  // namespace

int main() {
  const house::ScratchFolder folder;
  const std::string device = folder.path("midi");
  mkfifo(device.c_str(), 0600);
  VMR_SESSION session(COMMAND_LINE_ARGS({"idle-bench", "-Md:rawmidi," + device, "-z:db", "-i:null",
                                         "-o:null", "-ea:100", "-km:1,0,100,7,1"}));
  VMR_CONTROL control(&session);
  control.command("start");
  control.command("stop");
  constexpr int kSeconds = 10;
  const double before = ProcessorTime();
  sleep(kSeconds);
  std::printf("%-28s %9.3f %% of a core   goal <= 0.5\n", "stopped engine",
              (ProcessorTime() - before) / kSeconds * 100);
}

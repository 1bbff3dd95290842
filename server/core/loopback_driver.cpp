#include "core/loopback_driver.h"

#include <algorithm>
#include <cassert>
#include <cstdio>

int JackLoopbackDriver::SetBufferSize(jack_nframes_t) {
  UpdateLatencies();
  return 0;
}

int JackLoopbackDriver::Process() {
  assert(fCaptureChannels == fPlaybackChannels);
  const jack_nframes_t frames = fSettings.fBufferSize;
  for (int i = 0; i < fCaptureChannels; i++) {
    std::copy_n(GetOutputBuffer(i), frames, GetInputBuffer(i));
  }
  // No wait for the clients that feed this driver: the freewheel driver, which starts them after
  // this call, waits for all of them.
  StartGraph();
  return 0;
}

void JackLoopbackDriver::PrintState() const {
  const auto print = [this](const char* title, const std::vector<jack_port_id_t>& list) {
    printf("%s\n", title);
    for (const jack_port_id_t port : list) {
      printf("%s\n", fGraphManager->GetPort(port)->GetName());
    }
  };
  printf("JackLoopbackDriver state\n");
  print("Input ports", fPlaybackPortList);
  print("Output ports", fCapturePortList);
}

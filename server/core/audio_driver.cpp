/*
 * Links a device's channels to graph ports and runs one period of the driver. Open and Attach set
 * up the ports, whose lists are indexed by channel and shared by the buffer getters, Write and
 * Detach. In sync mode, the master's Process reads, runs the graph, waits for it and writes the
 * same period's output. Otherwise it writes what the previous cycle produced and starts the graph
 * without waiting, at the cost of one more period of delay.
 */
#include <algorithm>
#include <cassert>
#include <string>

#include "common/log.h"
#include "core/driver.h"
#include "core/engine.h"

// Attach needs the refnum and graph manager that JackDriver::Open obtains, so the channel counts
// are merely kept for it here.
int JackAudioDriver::Open(jack_nframes_t nframes, jack_nframes_t samplerate, bool capturing,
                          bool playing, int inchannels, int outchannels, bool monitor,
                          const char* capture_driver_name, const char* playback_driver_name,
                          jack_nframes_t capture_latency, jack_nframes_t playback_latency) {
  fCaptureChannels = inchannels;
  fPlaybackChannels = outchannels;
  fWithMonitorPorts = monitor;
  return JackDriver::Open(nframes, samplerate, capturing, playing, inchannels, outchannels, monitor,
                          capture_driver_name, playback_driver_name, capture_latency,
                          playback_latency);
}

bool JackAudioDriver::AddPort(std::vector<jack_port_id_t>& list, const std::string& name,
                              unsigned flags, jack_nframes_t latency) {
  const jack_port_id_t port = fGraphManager->AllocatePort(fRefNum, name.c_str(), flags);
  if (port == NO_PORT) {
    // Compares addresses: the argument has to be the member list itself, not a copy.
    jack_error(&list == &fMonitorPortList ? "Cannot register monitor port for %s"
                                          : "driver: cannot register port for %s",
               name.c_str());
    return false;
  }
  // A device latency of 256 with periods of 1024 frames gives 1280.
  fGraphManager->GetPort(port)->SetLatency(latency + fSettings.fBufferSize);
  list.push_back(port);
  return true;
}

int JackAudioDriver::Attach() {
  JackLog("JackAudioDriver::Attach fBufferSize = %u fSampleRate = %u\n",
          static_cast<jack_nframes_t>(fSettings.fBufferSize),
          static_cast<jack_nframes_t>(fSettings.fSampleRate));
  constexpr unsigned kDevice = JackPortIsPhysical | JackPortIsTerminal;
  const std::string client = fClientControl->fName + std::string(":");
  const std::string capture = client + fCaptureDriverName, playback = client + fPlaybackDriverName;
  // Port names count from 1, the lists and buffer getters from 0: channel 0 is out1. On failure
  // the ports made so far stay in the lists, where Detach finds them.
  for (int i = 1; i <= fCaptureChannels; i++) {
    if (!AddPort(fCapturePortList, capture + ":out" + std::to_string(i), kDevice | JackPortIsOutput,
                 fCaptureLatency)) {
      return -1;
    }
    JackLog("JackAudioDriver::Attach fCapturePortList[i] %u = \n", fCapturePortList.back());
  }
  for (int i = 1; i <= fPlaybackChannels; i++) {
    if (!AddPort(fPlaybackPortList, playback + ":in" + std::to_string(i), kDevice | JackPortIsInput,
                 fPlaybackLatency)) {
      return -1;
    }
    JackLog("JackAudioDriver::Attach fPlaybackPortList[i] %u = \n", fPlaybackPortList.back());
    if (fWithMonitorPorts) {
      JackLog("Create monitor port \n");
      // Made right after its playback port, so that the same index stands for the same channel in
      // both lists; Write relies on this.
      if (!AddPort(fMonitorPortList, playback + ":monitor_" + std::to_string(i), JackPortIsOutput,
                   0)) {
        return -1;
      }
    }
  }
  return 0;
}

int JackAudioDriver::Detach() {
  JackLog("JackAudioDriver::Detach\n");
  for (auto* list : {&fCapturePortList, &fPlaybackPortList, &fMonitorPortList}) {
    for (const jack_port_id_t port : *list) {
      fGraphManager->RemovePort(fRefNum, port);
      fGraphManager->ReleasePort(port);
    }
    // Emptied so that a second Detach does nothing and a new Attach starts at index 0 again.
    list->clear();
  }
  return 0;
}

// Repeats the sum from AddPort, which goes stale when the buffer size changes. Before Attach the
// lists are empty and nothing happens.
void JackAudioDriver::UpdateLatencies() {
  const auto update = [this](const std::vector<jack_port_id_t>& list, jack_nframes_t latency) {
    for (const jack_port_id_t port : list) {
      fGraphManager->GetPort(port)->SetLatency(latency + fSettings.fBufferSize);
    }
  };
  update(fCapturePortList, fCaptureLatency);
  update(fPlaybackPortList, fPlaybackLatency);
  update(fMonitorPortList, 0);
}

jack_default_audio_sample_t* JackAudioDriver::GetBuffer(const std::vector<jack_port_id_t>& list,
                                                        int i) const {
  assert(i >= 0 && i < static_cast<int>(list.size()));
  return fGraphManager->GetBuffer(list[i], fSettings.fBufferSize);
}

jack_default_audio_sample_t* JackAudioDriver::GetInputBuffer(int channel) const {
  return GetBuffer(fCapturePortList, channel);
}

jack_default_audio_sample_t* JackAudioDriver::GetOutputBuffer(int channel) const {
  return GetBuffer(fPlaybackPortList, channel);
}

jack_default_audio_sample_t* JackAudioDriver::GetMonitorBuffer(int channel) const {
  return GetBuffer(fMonitorPortList, channel);
}

int JackAudioDriver::Write() {
  // Without monitor ports this list is empty. A copy is made just where the playback port and its
  // monitor port are both connected.
  for (size_t i = 0; i < fMonitorPortList.size(); i++) {
    if (fGraphManager->GetConnectionsNum(fPlaybackPortList[i]) > 0 &&
        fGraphManager->GetConnectionsNum(fMonitorPortList[i]) > 0) {
      std::copy_n(GetOutputBuffer(i), static_cast<jack_nframes_t>(fSettings.fBufferSize),
                  GetMonitorBuffer(i));
    }
  }
  return 0;
}

int JackAudioDriver::Process() { return fSettings.fSyncMode ? ProcessSync() : ProcessAsync(); }

int JackAudioDriver::ProcessAsync() {
  if (Read() < 0) {
    jack_error("ProcessAsync: read error");
    // 0 although the period is lost, because JackThreadedDriver::Execute ends the thread on
    // anything else.
    return 0;
  }
  if (GetMaster()) {
    fEngine->SilenceLate();
  }
  // Plays what the clients produced in the previous cycle, so it must come before StartGraph lets
  // them write into the buffers again.
  if (Write() < 0) {
    jack_error("ProcessAsync: write error");
    return 0;
  }
  if (GetMaster()) {
    fEngine->Process(fLastWaitUst);
  }
  StartGraph();
  if (GetMaster()) {
    ProcessSlaves();
  }
  return 0;
}

int JackAudioDriver::ProcessSync() {
  if (Read() < 0) {
    jack_error("ProcessSync: read error");
    return 0;
  }
  // A slave starts its part and returns; running the engine's cycle and waiting for the graph is
  // up to the master.
  if (!GetMaster()) {
    StartGraph();
    return 0;
  }
  if (fEngine->Process(fLastWaitUst)) {
    StartGraph();
    if (ProcessSlaves() < 0) {
      jack_error(
          "JackAudioDriver::ProcessSync ProcessSlaves error, engine may now behave abnormally!!");
    }
    if (WaitForGraph(fEngine->GetDeadline()) < 0) {
      jack_error(
          "JackAudioDriver::ProcessSync SuspendRefNum error, engine may now behave abnormally!!");
    }
  } else {
    jack_error("JackAudioDriver::ProcessSync: error");
  }
  // Reached after a failed slave, a missed deadline or an engine error too, so that Write still
  // runs in such a period.
  fEngine->SilenceLate();
  if (Write() < 0) {
    jack_error("Process: write error");
  }
  return 0;
}

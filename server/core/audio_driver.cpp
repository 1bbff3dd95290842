#include <algorithm>
#include <cassert>
#include <cstdio>

#include "common/log.h"
#include "core/driver.h"
#include "core/engine.h"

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

int JackAudioDriver::AddPort(std::vector<jack_port_id_t>& list, const char* name, unsigned flags,
                             jack_nframes_t latency) {
  const jack_port_id_t port =
      fGraphManager->AllocatePort(fClientControl->fRefNum, name, static_cast<JackPortFlags>(flags));
  if (port == NO_PORT) {
    return -1;
  }
  fGraphManager->GetPort(port)->SetLatency(latency);
  list.push_back(port);
  return 0;
}

int JackAudioDriver::Attach() {
  const jack_nframes_t frames = fEngineControl->fBufferSize;
  JackLog("JackAudioDriver::Attach fBufferSize = %u fSampleRate = %u\n", frames,
          static_cast<jack_nframes_t>(fEngineControl->fSampleRate));
  const char* client = fClientControl->fName;
  char name[256];
  for (int i = 1; i <= fCaptureChannels; i++) {
    snprintf(name, sizeof name, "%s:%s:out%d", client, fCaptureDriverName, i);
    if (AddPort(fCapturePortList, name, JackPortIsOutput | JackPortIsPhysical | JackPortIsTerminal,
                fCaptureLatency + frames) < 0) {
      jack_error("driver: cannot register port for %s", name);
      return -1;
    }
    JackLog("JackAudioDriver::Attach fCapturePortList[i] %u = \n", fCapturePortList.back());
  }
  for (int i = 1; i <= fPlaybackChannels; i++) {
    snprintf(name, sizeof name, "%s:%s:in%d", client, fPlaybackDriverName, i);
    if (AddPort(fPlaybackPortList, name, JackPortIsInput | JackPortIsPhysical | JackPortIsTerminal,
                fPlaybackLatency + frames) < 0) {
      jack_error("driver: cannot register port for %s", name);
      return -1;
    }
    JackLog("JackAudioDriver::Attach fPlaybackPortList[i] %u = \n", fPlaybackPortList.back());
    if (fWithMonitorPorts) {
      JackLog("Create monitor port \n");
      snprintf(name, sizeof name, "%s:%s:monitor_%d", client, fPlaybackDriverName, i);
      if (AddPort(fMonitorPortList, name, JackPortIsOutput, frames) < 0) {
        jack_error("Cannot register monitor port for %s", name);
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
      fGraphManager->RemovePort(fClientControl->fRefNum, port);
      fGraphManager->ReleasePort(port);
    }
    list->clear();
  }
  return 0;
}

void JackAudioDriver::UpdateLatencies() {
  const jack_nframes_t frames = fEngineControl->fBufferSize;
  for (const jack_port_id_t port : fCapturePortList) {
    fGraphManager->GetPort(port)->SetLatency(fCaptureLatency + frames);
  }
  for (const jack_port_id_t port : fPlaybackPortList) {
    fGraphManager->GetPort(port)->SetLatency(fPlaybackLatency + frames);
  }
  for (const jack_port_id_t port : fMonitorPortList) {
    fGraphManager->GetPort(port)->SetLatency(frames);
  }
}

jack_default_audio_sample_t* JackAudioDriver::GetBuffer(const std::vector<jack_port_id_t>& list,
                                                        int i) const {
  assert(i >= 0 && i < static_cast<int>(list.size()));
  return static_cast<jack_default_audio_sample_t*>(
      fGraphManager->GetBuffer(list[i], fEngineControl->fBufferSize));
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
  for (size_t i = 0; i < fMonitorPortList.size(); i++) {
    if (fGraphManager->GetConnectionsNum(fPlaybackPortList[i]) > 0 &&
        fGraphManager->GetConnectionsNum(fMonitorPortList[i]) > 0) {
      std::copy_n(GetOutputBuffer(i), static_cast<jack_nframes_t>(fEngineControl->fBufferSize),
                  GetMonitorBuffer(i));
    }
  }
  return 0;
}

int JackAudioDriver::Process() {
  return fEngineControl->fSyncMode ? ProcessSync() : ProcessAsync();
}

int JackAudioDriver::ProcessAsync() {
  if (Read() < 0) {
    jack_error("ProcessAsync: read error");
    return 0;
  }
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
    if (WaitForGraph(fEngineControl->fTimeOutUsecs) < 0) {
      jack_error(
          "JackAudioDriver::ProcessSync SuspendRefNum error, engine may now behave abnormally!!");
    }
  } else {
    jack_error("JackAudioDriver::ProcessSync: error");
  }
  if (Write() < 0) {
    jack_error("Process: write error");
  }
  return 0;
}

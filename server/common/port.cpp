/*
 * Keeps the state of one port slot: its name, flags, monitor count, tie and sample buffer.
 * Allocate fills a slot and then publishes it through fInUse; Release withdraws it first and then
 * resets the fields. The short name is kept as an offset into the full name, which SetName uses to
 * replace the tail alone.
 */
#include "common/port.h"

#include <algorithm>
#include <cstdio>
#include <cstring>

void JackPort::Allocate(int refnum, const char* name, unsigned flags, const char* client_name) {
  fFlags = flags;
  fRefNum = refnum;
  snprintf(fName, sizeof fName, "%s", name);
  const size_t client = strlen(client_name);
  // With client "a:b" the name "a:b:out" gives offset 4, "out". Without a client name the first
  // colon counts, giving offset 2, "b:out". With no colon the short name is the whole name.
  const char* const colon = strncmp(fName, client_name, client) == 0 && fName[client] == ':'
                                ? fName + client
                                : strchr(fName, ':');
  fShortName = colon ? colon + 1 - fName : 0;
  std::fill_n(fBuffer, BUFFER_SIZE_MAX, 0.0f);
  fLatency = 0;
  fTied = NO_PORT;
  fLocked = false;
  fInUse = true;  // last: from here on others see the port
}

void JackPort::Release() {
  fInUse = false;
  fFlags = JackPortIsInput;
  fRefNum = -1;
  fLatency = 0;
  fTied = NO_PORT;
  fLocked = false;
}

const char* JackPort::GetShortName() const {
  return fName + std::min<size_t>(fShortName, sizeof fName - 1);
}

int JackPort::SetName(const char* name) {
  const size_t client = GetShortName() - fName;
  snprintf(fName + client, sizeof fName - client, "%s", name);
  return 0;
}

int JackPort::Lock() {
  fLocked = true;
  return 0;
}

int JackPort::Unlock() {
  fLocked = false;
  return 0;
}

int JackPort::Tie(jack_port_id_t port) {
  fTied = port;
  return 0;
}

int JackPort::UnTie() { return Tie(NO_PORT); }

int JackPort::RequestMonitor(bool onoff) {
  const uint8_t requests = fMonitorRequests;
  if (onoff) {
    fMonitorRequests = requests + 1;
  } else if (requests > 0) {
    fMonitorRequests = requests - 1;
  }
  return 0;
}

int JackPort::EnsureMonitor(bool onoff) {
  if (!onoff) {
    // Drops all outstanding requests at once, while switching on leaves a count above 0 as it is.
    fMonitorRequests = 0;
  } else if (!MonitoringInput()) {
    fMonitorRequests = 1;
  }
  return 0;
}

void JackPort::MixBuffer(jack_default_audio_sample_t* __restrict mix,
                         const jack_default_audio_sample_t* __restrict buffer,
                         jack_nframes_t frames) {
  for (jack_nframes_t i = 0; i < frames; i++) {
    mix[i] += buffer[i];
  }
}

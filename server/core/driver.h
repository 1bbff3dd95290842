#pragma once

#include <jack/types.h>

#include <memory>
#include <string>
#include <vector>

#include "common/client_interface.h"
#include "common/constants.h"
#include "common/control.h"
#include "common/graph_manager.h"
#include "common/synchro.h"
#include "common/thread.h"
#include "core/driver_descriptor.h"

class JackEngine;

/// What paces the server and moves audio between its ports and a device. Calls answer 0, or a
/// negative number after reporting the reason.
class JackDriverInterface {
 public:
  virtual ~JackDriverInterface() = default;

  /// For drivers without a device.
  virtual int Open() = 0;
  /// `inchannels` are captured, `outchannels` are played; the latencies are the device's own, in
  /// frames, beyond one period.
  virtual int Open(jack_nframes_t nframes, jack_nframes_t samplerate, bool capturing, bool playing,
                   int inchannels, int outchannels, bool monitor, const char* capture_driver_name,
                   const char* playback_driver_name, jack_nframes_t capture_latency,
                   jack_nframes_t playback_latency) = 0;

  /// Registers and removes the driver's ports.
  virtual int Attach() = 0;
  virtual int Detach() = 0;

  /// Waits for the device's next period and fetches its input.
  virtual int Read() = 0;
  /// Hands the output to the device.
  virtual int Write() = 0;

  virtual int Start() = 0;
  virtual int Stop() = 0;
  /// Only between Stop and Start. On failure the old size stays.
  virtual int SetBufferSize(jack_nframes_t nframes) = 0;

  /// One cycle.
  virtual int Process() = 0;

  /// The master runs the engine's cycle, and its slaves within it.
  virtual void SetMaster(bool onoff) = 0;
  virtual bool GetMaster() const = 0;
  virtual void AddSlave(JackDriverInterface* driver) = 0;
  virtual void RemoveSlave(JackDriverInterface* driver) = 0;
  virtual int ProcessSlaves() = 0;

  virtual bool IsRealTime() const = 0;
  virtual void PrintState() const = 0;
};

/// A driver as the server and the engine hold it: it is also a client of the engine.
class JackDriverClientInterface : public JackDriverInterface, public JackClientInterface {};

class JackDriverClient : public JackDriverClientInterface {
 public:
  void SetMaster(bool onoff) override { fIsMaster = onoff; }
  bool GetMaster() const override { return fIsMaster; }
  void AddSlave(JackDriverInterface* driver) override { fSlaveList.push_back(driver); }
  void RemoveSlave(JackDriverInterface* driver) override { std::erase(fSlaveList, driver); }
  int ProcessSlaves() override;

 private:
  std::vector<JackDriverInterface*> fSlaveList;
  bool fIsMaster = true;
};

/// The part of every driver that is a client: reference number, control record, place in the graph.
class JackDriver : public JackDriverClient {
 public:
  /// `name` has less than 64 characters.
  JackDriver(const char* name, JackEngine* engine, JackSynchro** table);
  ~JackDriver() override;

  int Open() override;
  int Open(jack_nframes_t nframes, jack_nframes_t samplerate, bool capturing, bool playing,
           int inchannels, int outchannels, bool monitor, const char* capture_driver_name,
           const char* playback_driver_name, jack_nframes_t capture_latency,
           jack_nframes_t playback_latency) override;
  int Close() override;

  int Attach() override { return 0; }
  int Detach() override { return 0; }
  int Read() override { return 0; }
  int Write() override { return 0; }
  int Start() override { return 0; }
  int Stop() override { return 0; }
  int SetBufferSize(jack_nframes_t) override { return 0; }
  int Process() override { return 0; }
  bool IsRealTime() const override { return fSettings.fRealTime; }
  int GetPriority() const { return fSettings.fPriority; }
  void PrintState() const override {}

  int ClientNotify(int, const char*, int, int, int) override { return 0; }
  JackClientControl* GetClientControl() const override { return fClientControl.get(); }

  /// For Read, after the device lost sound. The period that follows begins at `callbackUsecs`.
  virtual void NotifyXRun(jack_time_t callbackUsecs);

 protected:
  int OpenClient();
  void EnterGraph();
  /// Changes the period in the engine's settings, and the time-out when nobody asked for another.
  void SetPeriod(jack_nframes_t nframes, jack_nframes_t samplerate);

  /// Starts the clients that wait for this driver.
  int StartGraph();
  /// Waits for the clients that this driver waits for; -1 when they aren't done at `deadline`,
  /// a time of the monotonic clock in microseconds.
  int WaitForGraph(jack_time_t deadline);

  char fCaptureDriverName[64] = {};
  char fPlaybackDriverName[64] = {};
  jack_nframes_t fCaptureLatency = 0;
  jack_nframes_t fPlaybackLatency = 0;
  jack_time_t fLastWaitUst = 0;  // when the period began, monotonic microseconds
  JackEngine* const fEngine;
  const JackEngineSettings& fSettings;  // the engine's
  JackGraphManager* fGraphManager = nullptr;
  JackSynchro** const fSynchroTable;
  std::unique_ptr<JackClientControl> fClientControl;
  int fRefNum = -1;

 private:
  bool fTimeOutFromPeriod = false;
};

/// A driver with audio ports. A concrete driver derives from it and gives Read, Write, Start, Stop
/// and SetBufferSize; Read sleeps until the next period and never fails at once in a loop.
class JackAudioDriver : public JackDriver {
 public:
  using JackDriver::JackDriver;
  using JackDriver::Open;

  int Open(jack_nframes_t nframes, jack_nframes_t samplerate, bool capturing, bool playing,
           int inchannels, int outchannels, bool monitor, const char* capture_driver_name,
           const char* playback_driver_name, jack_nframes_t capture_latency,
           jack_nframes_t playback_latency) override;
  int Attach() override;
  int Detach() override;
  /// Copies what is played to the monitor ports; the device's part is the concrete driver's.
  int Write() override;
  int Process() override;

 protected:
  /// A channel's sound of the current cycle; channels count from 0.
  jack_default_audio_sample_t* GetInputBuffer(int channel) const;
  jack_default_audio_sample_t* GetOutputBuffer(int channel) const;
  jack_default_audio_sample_t* GetMonitorBuffer(int channel) const;

  /// Registers a port and appends it to `list`. `latency` is what it has beyond one period.
  bool AddPort(std::vector<jack_port_id_t>& list, const std::string& name, unsigned flags,
               jack_nframes_t latency);
  /// Writes the ports' latencies anew, after the period changed.
  void UpdateLatencies();

  int fCaptureChannels = 0;
  int fPlaybackChannels = 0;
  std::vector<jack_port_id_t> fCapturePortList, fPlaybackPortList, fMonitorPortList;
  bool fWithMonitorPorts = false;

 private:
  int ProcessAsync();
  int ProcessSync();
  jack_default_audio_sample_t* GetBuffer(const std::vector<jack_port_id_t>& list, int i) const;
};

/// Runs another driver's Process() in a thread of its own, between Start and Stop.
class JackThreadedDriver : public JackDriverClientInterface, public JackRunnableInterface {
 public:
  explicit JackThreadedDriver(std::unique_ptr<JackDriver> driver);
  ~JackThreadedDriver() override;

  int Open() override { return fDriver->Open(); }
  int Open(jack_nframes_t nframes, jack_nframes_t samplerate, bool capturing, bool playing,
           int inchannels, int outchannels, bool monitor, const char* capture_driver_name,
           const char* playback_driver_name, jack_nframes_t capture_latency,
           jack_nframes_t playback_latency) override {
    return fDriver->Open(nframes, samplerate, capturing, playing, inchannels, outchannels, monitor,
                         capture_driver_name, playback_driver_name, capture_latency,
                         playback_latency);
  }
  int Close() override { return fDriver->Close(); }
  int Attach() override { return fDriver->Attach(); }
  int Detach() override { return fDriver->Detach(); }
  int Read() override { return fDriver->Read(); }
  int Write() override { return fDriver->Write(); }
  int Start() override;
  int Stop() override;
  int SetBufferSize(jack_nframes_t nframes) override { return fDriver->SetBufferSize(nframes); }
  int Process() override { return fDriver->Process(); }
  void SetMaster(bool onoff) override { fDriver->SetMaster(onoff); }
  bool GetMaster() const override { return fDriver->GetMaster(); }
  void AddSlave(JackDriverInterface* driver) override { fDriver->AddSlave(driver); }
  void RemoveSlave(JackDriverInterface* driver) override { fDriver->RemoveSlave(driver); }
  int ProcessSlaves() override { return fDriver->ProcessSlaves(); }
  bool IsRealTime() const override { return fDriver->IsRealTime(); }
  void PrintState() const override { fDriver->PrintState(); }
  int ClientNotify(int refnum, const char* name, int notify, int sync, int value) override {
    return fDriver->ClientNotify(refnum, name, notify, sync, value);
  }
  JackClientControl* GetClientControl() const override { return fDriver->GetClientControl(); }

  bool Execute() override;

 private:
  std::unique_ptr<JackDriver> fDriver;
  std::unique_ptr<JackThread> fThread;
};

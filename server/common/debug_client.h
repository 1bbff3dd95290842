#pragma once

#include <fstream>
#include <memory>
#include <string>
#include <vector>

#include "common/client.h"

/// Stands in front of another client and writes down how the application uses it: ports that are
/// never unregistered or are connected afterwards, calls in the wrong order, a client that is never
/// closed. The application gets the other client's answers unchanged. It is for outside programs
/// that look for such a fault: nothing here makes one.
///
/// The log is JackClientDebug-NAME-HH-MM.log in the current folder; it ends with a summary.
class JackDebugClient : public JackClient {
 public:
  explicit JackDebugClient(std::unique_ptr<JackClient> client);
  ~JackDebugClient() override;

  int Open(const char* name) override;
  int Close() override;
  int Activate() override;
  int Deactivate() override;
  int PortRegister(const char* port_name, const char* port_type, unsigned long flags,
                   unsigned long buffer_size) override;
  int PortUnRegister(jack_port_id_t port) override;
  int PortConnect(const char* src, const char* dst) override;
  int PortDisconnect(const char* src, const char* dst) override;
  int PortConnect(jack_port_id_t src, jack_port_id_t dst) override;
  int PortDisconnect(jack_port_id_t src) override;

  // The rest only passes the call on.
  JackGraphManager* GetGraphManager() const override;
  JackEngineControl* GetEngineControl() const override;
  JackClientControl* GetClientControl() const override;
  bool InCallback() const override;
  void WaitForThreads() override;
  int ClientNotify(int refnum, const char* name, int notify, int sync, int value) override;
  int SetBufferSize(jack_nframes_t frames) override;
  int SetFreeWheel(int onoff) override;
  void ShutDown() override;
  pthread_t GetThreadID() override;
  int PortIsMine(jack_port_id_t port) override;
  int ReleaseTimebase() override;
  int SetSyncCallback(JackSyncCallback callback, void* arg) override;
  int SetSyncTimeout(jack_time_t usecs) override;
  int SetTimebaseCallback(int conditional, JackTimebaseCallback callback, void* arg) override;
  int TransportLocate(jack_nframes_t frame) override;
  jack_transport_state_t TransportQuery(jack_position_t* pos) override;
  jack_nframes_t GetCurrentTransportFrame() override;
  int TransportReposition(const jack_position_t* pos) override;
  void TransportStart() override;
  void TransportStop() override;
  void OnShutdown(JackShutdownCallback callback, void* arg) override;
  int SetProcessCallback(JackProcessCallback callback, void* arg) override;
  int SetXRunCallback(JackXRunCallback callback, void* arg) override;
  int SetInitCallback(JackThreadInitCallback callback, void* arg) override;
  int SetGraphOrderCallback(JackGraphOrderCallback callback, void* arg) override;
  int SetBufferSizeCallback(JackBufferSizeCallback callback, void* arg) override;
  int SetFreewheelCallback(JackFreewheelCallback callback, void* arg) override;
  int SetPortRegistrationCallback(JackPortRegistrationCallback callback, void* arg) override;

 private:
  struct PortRecord {
    jack_port_id_t idport;
    std::string name;         // without the client's name
    int IsConnected = 0;      // connections made minus connections removed
    int IsUnregistrated = 0;  // how often
  };

  /// The newest record that `matches`, or null.
  template <typename Matches>
  PortRecord* FindPort(Matches matches);
  PortRecord* FindPort(jack_port_id_t port);
  PortRecord* FindPort(const char* src, const char* dst);
  std::string FullName(const PortRecord& port) const { return fClientName + ":" + port.name; }
  std::string Called() const { return "Client '" + fClientName + "'"; }
  void WriteSummary();

  const std::unique_ptr<JackClient> fClient;
  std::ofstream fStream;
  std::vector<PortRecord> fPortList;  // in the order of registration
  int fTotalPortNumber = 0;
  int fOpenPortNumber = 0;
  int fIsActivated = 0;
  int fIsDeactivated = 0;
  int fIsClosed = 0;
  std::string fClientName;
};

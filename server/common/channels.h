#pragma once

#include <jack/types.h>

#include <memory>

#include "common/memory_lock.h"
#include "common/synchro.h"
#include "common/thread.h"

class JackClient;
class JackClientInterface;
class JackGraphManager;
class JackServer;
struct JackEngineControl;

/// A client's way to the server. Each request answers through `result`: 0 or a positive code on
/// success, negative on failure. The caller sets it to -1 before.
class JackClientChannelInterface {
 public:
  virtual ~JackClientChannelInterface() = default;

  virtual int Open(const char* /*name*/, JackClient* /*client*/) { return 0; }
  virtual void Close() {}
  /// Starts and stops listening to the server's notifications.
  virtual int Start() { return 0; }
  virtual void Stop() {}

  /// From another process: hands back the registry indexes of the shared records.
  virtual void ClientOpen(const char* /*name*/, int* /*shared_engine*/, int* /*shared_client*/,
                          int* /*shared_graph*/, int* /*result*/) {}
  /// From inside the server's process: hands back the records.
  virtual void ClientOpen(const char* /*name*/, int* /*refnum*/, JackEngineControl** /*control*/,
                          JackGraphManager** /*manager*/, JackClientInterface* /*client*/,
                          int* /*result*/) {}
  virtual void ClientClose(int /*refnum*/, int* /*result*/) {}
  virtual void ClientActivate(int /*refnum*/, int* /*result*/) {}
  virtual void ClientDeactivate(int /*refnum*/, int* /*result*/) {}

  virtual void PortRegister(int /*refnum*/, const char* /*name*/, unsigned /*flags*/,
                            unsigned /*buffer_size*/, jack_port_id_t* /*port*/, int* /*result*/) {}
  virtual void PortUnRegister(int /*refnum*/, jack_port_id_t /*port*/, int* /*result*/) {}
  virtual void PortConnect(int /*refnum*/, const char* /*src*/, const char* /*dst*/,
                           int* /*result*/) {}
  virtual void PortDisconnect(int /*refnum*/, const char* /*src*/, const char* /*dst*/,
                              int* /*result*/) {}
  virtual void PortConnect(int /*refnum*/, jack_port_id_t /*src*/, jack_port_id_t /*dst*/,
                           int* /*result*/) {}
  /// `dst` may be ALL_PORTS.
  virtual void PortDisconnect(int /*refnum*/, jack_port_id_t /*src*/, jack_port_id_t /*dst*/,
                              int* /*result*/) {}

  virtual void SetBufferSize(jack_nframes_t /*frames*/, int* /*result*/) {}
  virtual void SetFreewheel(int /*onoff*/, int* /*result*/) {}
  virtual void ReleaseTimebase(int /*refnum*/, int* /*result*/) {}
  virtual void SetTimebaseCallback(int /*refnum*/, int /*conditional*/, int* /*result*/) {}
};

/// The server's way to one client in another process.
class JackNotifyChannelInterface {
 public:
  virtual ~JackNotifyChannelInterface() = default;

  virtual int Open(const char* /*name*/) { return 0; }
  virtual void Close() {}
  /// With `sync` waits for the client's answer, as long as it may only be slow; `result` becomes
  /// that answer or NO_ANSWER, 0 without `sync` or when the client has been stopped, or -1 on
  /// failure.
  virtual void ClientNotify(int /*refnum*/, const char* /*name*/, int /*notify*/, int /*sync*/,
                            int /*value*/, int* /*result*/) {}
  /// The client's process; 0 when the connection is lost.
  virtual int GetProcess() const { return 0; }
};

/// The driver thread's way to the server's request thread.
class JackServerNotifyChannelInterface {
 public:
  virtual ~JackServerNotifyChannelInterface() = default;

  virtual int Open() { return 0; }
  virtual void Close() {}
  /// Never blocks: a notice that finds no room is dropped.
  virtual void ClientNotify(int /*refnum*/, int /*notify*/, int /*value*/) {}
};

/// Where the server receives the requests of clients in other processes.
class JackServerChannelInterface {
 public:
  virtual ~JackServerChannelInterface() = default;

  virtual int Open(JackServer* /*server*/) { return 0; }
  virtual void Close() {}
};

/// Makes the platform's objects. A library leaves out what it has no use for.
class JackFactoryImpl {
 public:
  virtual ~JackFactoryImpl() = default;

  virtual std::unique_ptr<JackSynchro> MakeSynchro();
  virtual std::unique_ptr<JackServerNotifyChannelInterface> MakeServerNotifyChannel();
  virtual std::unique_ptr<JackClientChannelInterface> MakeClientChannel();
  virtual std::unique_ptr<JackNotifyChannelInterface> MakeNotifyChannel();
  virtual std::unique_ptr<JackServerChannelInterface> MakeServerChannel();
  virtual std::unique_ptr<JackSyncInterface> MakeInterProcessSync();
  virtual std::unique_ptr<JackThread> MakeThread(JackRunnableInterface* runnable);
  virtual std::unique_ptr<JackMemoryLock> MakeMemoryLocker();
};

struct JackGlobals {
  /// The process's factory; null while neither a server nor a client is open.
  static std::unique_ptr<JackFactoryImpl> fInstance;
};

#pragma once

#include <jack/jack.h>

#include <atomic>
#include <list>
#include <memory>
#include <mutex>
#include <semaphore>

#include "common/channels.h"
#include "common/client_interface.h"
#include "common/thread.h"

class JackGraphManager;

/// The object behind every jack_client_t: the application's callbacks, the client's real-time
/// thread and its cycle, the server's notifications, and the operations of the API. How the client
/// reaches the server and its shared records is up to the derived class.
///
/// Its own callbacks may call everything, also Close: no thread waits for itself.
class JackClient : public JackClientInterface, public JackRunnableInterface {
 public:
  /// `table` holds the process's wake-up objects by refnum; borrowed.
  explicit JackClient(JackSynchro** table);
  /// The client must be closed, and WaitForThreads have returned.
  ~JackClient() override;

  /// Answers 0, JackClientOpenResult::kNameTaken or another negative number.
  virtual int Open(const char* name) = 0;
  virtual JackGraphManager* GetGraphManager() const = 0;
  virtual JackEngineControl* GetEngineControl() const = 0;

  /// Leaves the graph and the server. No callback begins after this has begun, and unless it is
  /// called from one of the client's own callbacks, none runs any more when it returns. A second
  /// call does nothing.
  int Close() override;
  /// Whether the calling thread is inside one of this client's callbacks.
  virtual bool InCallback() const;
  /// Whether the calling thread is the real-time thread of any client.
  static bool InRealTimeThread();
  /// Whether it passes on what the server tells any client. The server may wait for it.
  static bool InNotification();
  /// Waits until the client's threads and callbacks have ended, after Close and from outside them.
  virtual void WaitForThreads();

  int ClientNotify(int refnum, const char* name, int notify, int sync, int value) override;
  /// The derived class's part of kAddClient and kRemoveClient.
  virtual int ClientNotifyImp(int refnum, const char* name, int notify, int sync, int value);

  virtual int Activate();
  virtual int Deactivate();
  bool IsActive() const;
  virtual int SetBufferSize(jack_nframes_t frames);
  virtual int SetFreeWheel(int onoff);
  /// The server is gone or has dropped this client: tells the application, once.
  virtual void ShutDown();
  virtual pthread_t GetThreadID();

  /// The new port's index, or 0.
  virtual int PortRegister(const char* port_name, const char* port_type, unsigned long flags,
                           unsigned long buffer_size);
  virtual int PortUnRegister(jack_port_id_t port);
  virtual int PortConnect(const char* src, const char* dst);
  virtual int PortDisconnect(const char* src, const char* dst);
  virtual int PortConnect(jack_port_id_t src, jack_port_id_t dst);
  /// Removes all connections of the port.
  virtual int PortDisconnect(jack_port_id_t src);
  virtual int PortIsMine(jack_port_id_t port);

  virtual int ReleaseTimebase();
  virtual int SetSyncCallback(JackSyncCallback callback, void* arg);
  virtual int SetSyncTimeout(jack_time_t usecs);
  virtual int SetTimebaseCallback(int conditional, JackTimebaseCallback callback, void* arg);
  virtual int TransportLocate(jack_nframes_t frame);
  virtual jack_transport_state_t TransportQuery(jack_position_t* pos);
  virtual jack_nframes_t GetCurrentTransportFrame();
  virtual int TransportReposition(const jack_position_t* pos);
  virtual void TransportStart();
  virtual void TransportStop();

  // Refused while the client is active.
  virtual void OnShutdown(JackShutdownCallback callback, void* arg);
  virtual int SetProcessCallback(JackProcessCallback callback, void* arg);
  virtual int SetXRunCallback(JackXRunCallback callback, void* arg);
  virtual int SetInitCallback(JackThreadInitCallback callback, void* arg);
  virtual int SetGraphOrderCallback(JackGraphOrderCallback callback, void* arg);
  virtual int SetBufferSizeCallback(JackBufferSizeCallback callback, void* arg);
  virtual int SetFreewheelCallback(JackFreewheelCallback callback, void* arg);
  virtual int SetPortRegistrationCallback(JackPortRegistrationCallback callback, void* arg);

 protected:
  /// For a client that only passes calls on to another one: no thread and no channel.
  JackClient() = default;

  /// Whether this process's wake-ups reach the drivers (refnums 0 to 2). In synchronous and in
  /// freewheel mode these wait for them; otherwise they would only pile up.
  virtual void SetupDriverSync(bool freewheel);

  /// The channel to the server, set by the derived class.
  std::unique_ptr<JackClientChannelInterface> fChannel;
  JackSynchro** fSynchroTable = nullptr;

 private:
  // The real-time thread.
  bool Init() override;
  bool Execute() override;
  void WakeUp() override;
  /// Lets the clients that wait for this one run; once a cycle.
  void FinishCycle();
  bool CallProcessCallback();
  void CallSyncCallback();
  void CallTimebaseCallback();

  /// Activates it if a callback has asked for that and no other thread is at it. The callback can't
  /// wait for such a thread, which may wait for the server, and the server for the callback: so
  /// whoever activates or deactivates the client looks here afterwards.
  int ActivateAsked();
  int JoinGraph();
  int LeaveGraph();
  int StartThread();
  void StopThread();
  int AcquireRealTime();
  void CallInitCallback();
  int NotifyActive(int notify, int value);
  int GetRefNum() const;

  /// Sends a request: `send` gets the refnum and the place of the result.
  template <typename Send>
  int Request(Send send);
  /// Stores a callback and its argument unless the client is active.
  template <typename Callback>
  int SetCallback(Callback value, void* value_arg, Callback& callback, void*& arg);

  JackProcessCallback fProcess = nullptr;
  JackGraphOrderCallback fGraphOrder = nullptr;
  JackXRunCallback fXrun = nullptr;
  std::atomic<JackShutdownCallback> fShutdown = nullptr;  // empty once it has been called
  JackThreadInitCallback fInit = nullptr;
  JackBufferSizeCallback fBufferSize = nullptr;
  JackFreewheelCallback fFreewheel = nullptr;
  JackPortRegistrationCallback fPortRegistration = nullptr;
  void* fProcessArg = nullptr;
  void* fGraphOrderArg = nullptr;
  void* fXrunArg = nullptr;
  void* fShutdownArg = nullptr;
  void* fInitArg = nullptr;
  void* fBufferSizeArg = nullptr;
  void* fFreewheelArg = nullptr;
  void* fPortRegistrationArg = nullptr;

  // These may change while the real-time thread runs.
  std::atomic<JackTimebaseCallback> fTimebase = nullptr;
  std::atomic<JackSyncCallback> fSync = nullptr;
  std::atomic<void*> fTimebaseArg = nullptr;
  std::atomic<void*> fSyncArg = nullptr;
  int fConditionnal = 0;  // of a timebase request made before activation

  std::binary_semaphore fThreadRuns{0};  // once for each start
  std::mutex fThreadLock;  // one caller at a time for fThread; the thread itself never takes it
  std::unique_ptr<JackThread> fThread;
  std::atomic<jack_nframes_t> fFrames = 0;  // of a period, as the application knows it
  std::atomic<bool> fLeaving = false;       // the real-time thread shall end
  std::atomic<bool> fFreewheels = false;    // as the application and the real-time thread know it
  std::atomic<bool> fCatchesUp = false;     // it has to hear something before it plays
  bool fFinished = true;                    // the real-time thread's: it is done with this cycle

  std::atomic<bool> fClosing = false;  // no callback begins any more
  std::atomic<bool> fClosed = false;
  int fCloseResult = 0;
  std::recursive_mutex fNotifying;   // held while a notification is handled
  std::recursive_mutex fActivating;  // and during Activate, in which callbacks begin already

  std::atomic<int> fDeactivating = 0;  // calls under way, which would end a new thread, too
  std::atomic<bool> fAsked = false;    // a callback wants it activated

  std::mutex fPortLock;  // guards fPortList
  std::list<jack_port_id_t> fPortList;
};

// What api.cpp needs of the library that it is built into.

/// The shared records of the server that this process's newest client is open on; null while there
/// is none.
JackGraphManager* GetGraphManager();
JackEngineControl* GetEngineControl();
JackSynchro** GetSynchroTable();

/// A new client of the server, open under `name`, or null. `result` is what its Open answered.
JackClient* OpenClient(const char* name, int* result);
/// Deletes a client that is closed and whose threads have ended.
void DeleteClient(JackClient* client);

#pragma once

struct JackClientControl;

/// What the engine tells its clients (JackClientInterface::ClientNotify).
enum NotificationType : int {
  kAddClient = 0,       // another client came: its refnum and name
  kRemoveClient = 1,    // another client went: its refnum and name
  kActivateClient = 2,  // the receiver takes part in the graph now
  kXRunCallback = 3,
  kGraphOrderCallback = 4,
  kBufferSizeCallback = 5,  // value: the new buffer size in frames
  kStartFreewheel = 6,
  kStopFreewheel = 7,
  kPortRegistrationOn = 8,   // value: the port's index
  kPortRegistrationOff = 9,  // value: the port's index
  kZombifyClient = 10,       // the receiver hung and was taken out of the graph
  kDeadClient = 11,          // for the server only: the client's socket is gone
};

/// A client's answer to a notice, when it doesn't come in time.
constexpr int NO_ANSWER = -2;

/// Whatever sits in the engine's client table: a driver, a client inside the server's process, or
/// the server's proxy of a client in another process.
class JackClientInterface {
 public:
  virtual ~JackClientInterface() = default;

  /// Answers 0, or -1 when the server could not be told.
  virtual int Close() = 0;

  /// Tells this client that `notify` happened to the client `refnum` called `name`. With `sync`
  /// the answer is the client's own, or NO_ANSWER; a negative answer is a failure. Never called by
  /// the driver's thread.
  virtual int ClientNotify(int refnum, const char* name, int notify, int sync, int value) = 0;

  /// The client's record in shared memory; null until the client is open.
  virtual JackClientControl* GetClientControl() const = 0;
};

// The engine's client table is read by the driver's thread while another one changes it.
inline JackClientInterface* GetClient(JackClientInterface* const* table, int refnum) {
  return __atomic_load_n(table + refnum, __ATOMIC_ACQUIRE);
}
inline void SetClient(JackClientInterface** table, int refnum, JackClientInterface* client) {
  __atomic_store_n(table + refnum, client, __ATOMIC_RELEASE);
}

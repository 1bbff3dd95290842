#pragma once

#include <memory>
#include <string>

#include "common/messages.h"

// Local stream sockets. Their files are SERVER_DIR/jack_NUMBER and SERVER_DIR/jack_NAME. Answers
// are 0, or -1 after the failure was reported.

/// One end of a connection.
class JackClientSocket : public JackChannelTransaction {
 public:
  JackClientSocket() = default;
  explicit JackClientSocket(int fd) : fSocket(fd) {}
  ~JackClientSocket() override { Close(); }
  JackClientSocket(const JackClientSocket&) = delete;
  JackClientSocket& operator=(const JackClientSocket&) = delete;

  int Connect(const char* dir, int which);
  int Connect(const char* dir, const char* name, int which);
  int Close();

  /// When nothing arrived within the read time-out the answer is 0 and `data` keeps its contents,
  /// so that a result that was set to a failure before stays one; see TimedOut().
  int Read(void* data, int len) override;
  /// A peer that has gone is an ordinary failure, no signal. One that doesn't read is a failure
  /// after the write time-out, which is not reported.
  int Write(const void* data, int len) override;
  /// Whether the last Read or Write ended by its time-out.
  bool TimedOut() const { return fTimedOut; }

  void SetReadTimeOut(long sec);  // for outside programs
  /// Set before Connect it also bounds the wait for a busy peer.
  void SetWriteTimeOut(long sec);
  /// Read and Write never wait from now on.
  void SetNonBlocking();

  /// Ends the Read or Write of another thread: the peer counts as gone.
  void Shutdown();

  int GetFd() const { return fSocket; }
  /// The id of the process at the other end, 0 when it isn't known.
  int GetPeer() const;
  /// False when that process has ended, though a child that it has forked may keep the connection.
  bool PeerLives() const;

 private:
  int Connect(const std::string& path);

  int fSocket = -1;
  long fWriteTimeOut = 0;  // seconds; 0: none
  bool fTimedOut = false;
};

/// Listens for connections.
class JackServerSocket {
 public:
  JackServerSocket() = default;
  ~JackServerSocket() { Close(); }
  JackServerSocket(const JackServerSocket&) = delete;
  JackServerSocket& operator=(const JackServerSocket&) = delete;

  /// Replaces a file that an earlier owner left behind. The socket with a number is a server's own
  /// and refused while another process listens there.
  int Bind(const char* dir, int which);
  int Bind(const char* dir, const char* name, int which);
  /// Waits for a connection; null on failure.
  std::unique_ptr<JackClientSocket> Accept();
  /// Also removes the socket's file.
  int Close();

  /// Ends the Accept or poll of another thread.
  void Shutdown();

  /// Whether a process listens at `path`.
  static bool IsServed(const std::string& path);

  int GetFd() const { return fSocket; }

 private:
  int Bind(const std::string& path);

  int fSocket = -1;
  std::string fName;  // the socket's path
};

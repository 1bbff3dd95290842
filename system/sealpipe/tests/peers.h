// The tunnel's neighbours: TCP peers and certificates.
#pragma once

#include <arpa/inet.h>
#include <fcntl.h>
#include <sys/socket.h>
#include <unistd.h>

#include <string>

#include "support/command.h"
#include "support/running_program.h"
#include "support/scratch_folder.h"

/// An address of this test process alone: what others do with their ports doesn't matter.
inline std::string OwnHost() {
  const int pid = getpid();
  return "127." + std::to_string(pid >> 16 & 255) + "." + std::to_string(pid >> 8 & 255) + "." +
         std::to_string(pid & 255);
}

/// A port of that address, below those that the system gives to clients.
inline int NewPort() {
  static int last = 20000;
  return ++last;
}

/// The same as "host:port".
inline std::string At(int port) { return OwnHost() + ":" + std::to_string(port); }

inline sockaddr_in Address(int port) {
  sockaddr_in address = {};
  address.sin_family = AF_INET;
  address.sin_port = htons(static_cast<uint16_t>(port));
  inet_pton(AF_INET, OwnHost().c_str(), &address.sin_addr);
  return address;
}

/// -1 when the port can't be had.
inline int Listen(int port) {
  const int listener = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
  const sockaddr_in address = Address(port);
  const int on = 1;
  setsockopt(listener, SOL_SOCKET, SO_REUSEADDR, &on, sizeof on);
  if (bind(listener, reinterpret_cast<const sockaddr*>(&address), sizeof address) == 0 &&
      listen(listener, 100) == 0) {
    return listener;
  }
  close(listener);
  return -1;
}

/// Connects from the same address; waits until somebody listens.
inline int Dial(int port) {
  int client = -1;
  house::WaitFor([&] {
    client = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
    const sockaddr_in own = Address(0), target = Address(port);
    if (bind(client, reinterpret_cast<const sockaddr*>(&own), sizeof own) == 0 &&
        connect(client, reinterpret_cast<const sockaddr*>(&target), sizeof target) == 0) {
      return true;
    }
    close(client);
    return false;
  });
  return client;
}

inline void Send(int socket, const std::string& text) {
  for (size_t sent = 0; sent < text.size();) {
    const ssize_t part = send(socket, text.data() + sent, text.size() - sent, MSG_NOSIGNAL);
    if (part <= 0) return;
    sent += part;
  }
}

/// Closes it in the midst of the connection, as a program's crash may.
inline void Reset(int socket) {
  const linger at_once = {1, 0};
  setsockopt(socket, SOL_SOCKET, SO_LINGER, &at_once, sizeof at_once);
  close(socket);
}

/// Up to and including that character, or the end.
inline std::string ReceiveUntil(int socket, int last) {
  std::string text;
  for (char byte; recv(socket, &byte, 1, 0) == 1;) {
    text += byte;
    if (byte == last) break;
  }
  return text;
}

inline std::string ReceiveLine(int socket) { return ReceiveUntil(socket, '\n'); }
inline std::string ReceiveAll(int socket) { return ReceiveUntil(socket, -1000); }

/// server.pem (key and certificate of "server"); client.pem, signed by ca.pem, which is also in
/// the folder `installed`; foreign.pem, which nobody signed.
class Certificates {
 public:
  Certificates() {
    house::Run("cd '" + folder_.path() + R"(' && umask 77
      new="-newkey ec -pkeyopt ec_paramgen_curve:prime256v1 -nodes"
      openssl req -x509 $new -subj /CN=authority -keyout ca.key -out ca.pem
      for name in server foreign; do
        openssl req -x509 $new -subj /O=house/CN=$name -keyout $name.key -out $name.crt
        cat $name.key $name.crt >$name.pem
      done
      openssl genpkey -genparam -algorithm DH -pkeyopt group:ffdhe2048 >>server.pem
      openssl req $new -subj /O=house/CN=client -keyout client.key |
        openssl x509 -req -CA ca.pem -CAkey ca.key -set_serial 7 -out client.crt
      cat client.key client.crt >client.pem
      mkdir installed && cp ca.pem installed && openssl rehash installed)");
  }
  std::string operator()(const std::string& name) const { return folder_.path(name); }

 private:
  house::ScratchFolder folder_;
};

inline const Certificates& Certificate() {
  static const Certificates certificates;
  return certificates;
}

/// A command line with the whole log on standard error.
inline std::string Sealpipe(const std::string& options) {
  return "sealpipe -f -W -D 7 -p " + Certificate()("server.pem") + " " + options;
}

/// A daemon on a port of its own, ready for clients.
class Tunnel : public house::RunningProgram {
 public:
  /// `launcher` is a command that runs the program.
  explicit Tunnel(const std::string& options, const std::string& launcher = "")
      : Tunnel(NewPort(), options, launcher) {}
  const int port;

 private:
  Tunnel(int port, const std::string& options, const std::string& launcher)
      : house::RunningProgram(launcher + " " + Sealpipe("-P none -d " + At(port) + " " + options)),
        port(port) {
    Says(" bound to ");
  }
};

/// The tunnel as inetd starts it: the connection is its standard input and output. The other end is
/// here.
class InetdTunnel {
 public:
  /// `first` is there before it starts.
  explicit InetdTunnel(const std::string& options, const std::string& first = "")
      : port(NewPort()), socket(Connect(first)), program(Line(options)) {}
  ~InetdTunnel() {
    close(socket);
    close(accepted_);
  }
  InetdTunnel(const InetdTunnel&) = delete;
  InetdTunnel& operator=(const InetdTunnel&) = delete;

  /// Whether it left the connection in blocking mode.
  bool Blocks() const { return !(fcntl(accepted_, F_GETFL) & O_NONBLOCK); }

 private:
  int Connect(const std::string& first) {
    const int listener = Listen(port), client = Dial(port);
    accepted_ = accept(listener, nullptr, nullptr);
    close(listener);
    Send(client, first);
    return client;
  }
  std::string Line(const std::string& options) const {
    const std::string number = std::to_string(accepted_);
    return "bash -c \"exec " + Sealpipe(options) + " <&" + number + " >&" + number + "\"";
  }

  int accepted_;

 public:
  const int port;
  const int socket;
  house::RunningProgram program;
};

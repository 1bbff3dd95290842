#include <linux/sockios.h>
#include <openssl/err.h>
#include <sys/ioctl.h>
#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <cerrno>
#include <chrono>
#include <cstring>

#include "system/sealpipe/connection.h"
#include "system/sealpipe/log.h"
#include "system/sealpipe/settings.h"
#include "system/sealpipe/tls.h"
#include "system/sealpipe/waiting.h"

namespace {

constexpr int CLOSING_TIME = 10;  // seconds

/// Bytes on their way from one side to the other.
struct Buffer {
  std::array<char, 16384> bytes;
  size_t size = 0;

  char* end() { return bytes.data() + size; }
  size_t room() const { return bytes.size() - size; }
  void drop(size_t count) {
    size -= count;
    std::memmove(bytes.data(), bytes.data() + count, size);
  }
};

/// Closing a socket with unread input throws away what is still on its way out, and so does a reset
/// in any case. So that gets some time to arrive.
void let_arrive(int socket, int seconds, bool resets) {
  using Clock = std::chrono::steady_clock;
  const auto end = Clock::now() + std::chrono::seconds(seconds);
  std::array<char, 16384> ignored;
  short events = POLLIN;
  for (int unsent; ioctl(socket, SIOCOUTQ, &unsent) == 0 && unsent > 0 && Clock::now() < end;) {
    if (wait_ready(socket, events, 1) <= 0) continue;
    const ssize_t size = recv(socket, ignored.data(), ignored.size(), 0);
    // With no event to wait for, only a connection that is gone wakes us.
    if (size < 0 || (size == 0 && (!resets || events == 0))) return;
    if (size == 0) events = 0;  // it only reads now
  }
}

/// What a call of the TLS layer came to.
enum class TlsOutcome {
  done,
  waits,
  closed,  ///< the peer has said so
  cut,     ///< the peer has gone without a word
  broken,  ///< error of the socket
  failed   ///< error of the protocol
};

enum class Ending {
  whole,
  damaged,  ///< one direction failed; the other still brings what it has
  torn      ///< an input broke off: its reader must see a reset and not an end
};

class Relay {
 public:
  explicit Relay(Connection& connection);
  void run();

 private:
  /// After a cut, too: the reader must not take the part that came for the whole stream.
  bool resets() const { return ending_ == Ending::torn || (is_cut_ && plain_knows_resets_); }
  bool wait();
  void read_plain();
  void write_plain();
  void read_tls();
  void write_tls();
  /// Logs all but success. `needs` is what a call waits for.
  TlsOutcome judge(int result, const char* call, const char* system_error, short& needs);
  void fail() { connection_.failed = true; }
  void worsen(Ending ending) { ending_ = std::max(ending_, ending); }
  void close_tls_output();
  void close_plain_output();
  void end_plain_output(const char* why);
  void end_tls_output(const char* why);

  Connection& connection_;
  SSL* const tls_;
  const int plain_in_, plain_out_, tls_in_, tls_out_;
  const bool plain_knows_resets_;  // pipes don't, and our own programs see an end instead
  // An output stays open until its input has ended and everything is written. After it has failed,
  // its input is still read, and dropped: a peer that can't write may not read either.
  bool plain_in_open_ = true, plain_out_open_ = true, tls_in_open_ = true, tls_out_open_ = true;
  Ending ending_ = Ending::whole;
  bool is_cut_ = false;          // the TLS side ended without a word
  bool plain_knows_end_ = true;  // false: the end of its input can't be shown to the plain side
  Buffer to_tls_, to_plain_;
  unsigned long long sent_to_tls_ = 0, sent_to_plain_ = 0;

  // What the TLS layer waits for before it can read or write.
  short read_needs_ = POLLIN, write_needs_ = POLLOUT;
  bool plain_readable_ = false, plain_writable_ = false;
  bool tls_readable_ = false, tls_writable_ = false;
};

Relay::Relay(Connection& c)
    : connection_(c),
      tls_(c.tls.get()),
      plain_in_(settings.client ? c.local_in : c.remote),
      plain_out_(settings.client ? c.local_out : c.remote),
      tls_in_(settings.client ? c.remote : c.local_in),
      tls_out_(settings.client ? c.remote : c.local_out),
      plain_knows_resets_(
          (settings.program.empty() || settings.client != settings.remote.has_value()) &&
          (c.local_is_socket || !settings.client)) {}

bool Relay::wait() {
  const bool reads_plain = plain_in_open_ && to_tls_.room() > 0;
  const bool writes_plain = plain_out_open_ && to_plain_.size > 0;
  const bool reads_tls = tls_in_open_ && to_plain_.room() > 0;
  const bool writes_tls = tls_out_open_ && (to_tls_.size > 0 || !plain_in_open_);
  const int tls_needs = (reads_tls ? read_needs_ : 0) | (writes_tls ? write_needs_ : 0);
  const bool has_more = reads_tls && SSL_pending(tls_) > 0;  // read from the socket already

  pollfd ends[] = {{reads_plain ? plain_in_ : -1, POLLIN, 0},
                   {writes_plain ? plain_out_ : -1, POLLOUT, 0},
                   {tls_needs & POLLIN ? tls_in_ : -1, POLLIN, 0},
                   {tls_needs & POLLOUT ? tls_out_ : -1, POLLOUT, 0}};
  const bool drained = to_tls_.size == 0 && to_plain_.size == 0;
  const bool closing = drained && (!plain_in_open_ || !plain_knows_end_);
  const int patience = closing || ending_ == Ending::torn ? CLOSING_TIME : IDLE_TIME;
  const int ready = wait_ready(ends, has_more ? 0 : patience);
  if (ready < 0) {
    log_errno("select");
    fail();
    return false;
  }
  if (ready == 0 && !has_more) {
    if (!closing) fail();
    write_log(LOG_DEBUG, closing ? "select timeout waiting for SSL close_notify"
                                 : "select timeout - connection reset");
    return false;
  }
  const int tls_ready = (ends[2].revents ? POLLIN : 0) | (ends[3].revents ? POLLOUT : 0);
  plain_readable_ = ends[0].revents;
  plain_writable_ = ends[1].revents;
  tls_readable_ = reads_tls && (has_more || tls_ready & read_needs_);
  tls_writable_ = writes_tls && tls_ready & write_needs_;
  return true;
}

void Relay::run() {
  while (!connection_.failed && (plain_out_open_ || tls_out_open_) && wait()) {
    // What comes into an empty buffer is passed on at once.
    if (plain_readable_) {
      tls_writable_ |= to_tls_.size == 0;
      read_plain();
    }
    if (tls_writable_) write_tls();
    if (tls_readable_) {
      plain_writable_ |= to_plain_.size == 0;
      read_tls();
    }
    if (plain_writable_) write_plain();
  }
  if (!connection_.failed) {
    let_arrive(tls_out_, CLOSING_TIME, resets());
    let_arrive(plain_out_, is_cut_ && resets() ? IDLE_TIME : CLOSING_TIME, resets());
  }
  if (resets()) fail();
  write_log(LOG_NOTICE, "Connection %s: %llu bytes sent to SSL, %llu bytes sent to socket",
            is_cut_                                          ? "cut"
            : connection_.failed || ending_ != Ending::whole ? "reset"
                                                             : "closed",
            sent_to_tls_, sent_to_plain_);
}

void Relay::read_plain() {
  const ssize_t size = read(plain_in_, to_tls_.end(), to_tls_.room());
  if (size > 0) {
    if (tls_out_open_) to_tls_.size += size;
  } else if (size == 0 || (errno == EIO && settings.pty)) {  // nobody has the terminal open
    write_log(LOG_DEBUG, "Socket closed on read");
    plain_in_open_ = false;
    end_tls_output("output buffer empty");
  } else if (errno == EINTR) {
    write_log(LOG_DEBUG, "Socket read interrupted by a signal - retrying");
  } else if (errno != EAGAIN) {
    if (errno == ECONNRESET) {
      write_log(LOG_NOTICE, "IPC reset (child died)");
    } else {
      log_errno("read");
    }
    worsen(Ending::torn);
    plain_in_open_ = false;
    close_plain_output();
    end_tls_output("output buffer empty");
  }
}

void Relay::write_plain() {
  if (!plain_out_open_ || to_plain_.size == 0) return;
  const ssize_t size = write(plain_out_, to_plain_.bytes.data(), to_plain_.size);
  if (size >= 0) {
    to_plain_.drop(size);
    sent_to_plain_ += size;
    end_plain_output("no more data to send");
  } else if (errno == EINTR) {
    write_log(LOG_DEBUG, "Socket write interrupted by a signal - retrying");
  } else if (errno != EAGAIN) {
    // After a regular end it is EPIPE.
    worsen(errno == ECONNRESET ? Ending::torn : Ending::damaged);
    log_errno("write");
    if (plain_in_ != plain_out_ && !connection_.local_is_socket) return fail();
    close_plain_output();
  }
}

TlsOutcome Relay::judge(int result, const char* call, const char* system_error, short& needs) {
  const int error = errno;
  const int kind = SSL_get_error(tls_, result);
  if (kind == SSL_ERROR_NONE) return TlsOutcome::done;
  if (kind == SSL_ERROR_WANT_READ || kind == SSL_ERROR_WANT_WRITE) {
    needs = kind == SSL_ERROR_WANT_READ ? POLLIN : POLLOUT;
    write_log(LOG_DEBUG, "%s returned WANT_ - retrying", call);
    return TlsOutcome::waits;
  }
  if (kind == SSL_ERROR_ZERO_RETURN) {
    write_log(LOG_DEBUG, "SSL closed on %s", call);
    return TlsOutcome::closed;
  }
  if (kind == SSL_ERROR_SYSCALL && error != 0) {
    errno = error;
    log_errno(system_error);
    return TlsOutcome::broken;
  }
  if (kind == SSL_ERROR_SYSCALL ||
      ERR_GET_REASON(ERR_peek_error()) == SSL_R_UNEXPECTED_EOF_WHILE_READING) {
    write_log(LOG_DEBUG, "SSL socket closed on %s", call);
    return TlsOutcome::cut;
  }
  log_tls_error(call);
  return TlsOutcome::failed;
}

void Relay::read_tls() {
  ERR_clear_error();
  errno = 0;
  read_needs_ = POLLIN;
  const int size = SSL_read(tls_, to_plain_.end(), static_cast<int>(to_plain_.room()));
  switch (judge(size, "SSL_read", "SSL_read (SSL_ERROR_SYSCALL)", read_needs_)) {
    case TlsOutcome::done:
      if (plain_out_open_) to_plain_.size += size;
      return;
    case TlsOutcome::waits:
      return;
    case TlsOutcome::broken:
    case TlsOutcome::failed:
      worsen(Ending::torn);
      close_tls_output();
      break;
    case TlsOutcome::cut:
      if (ending_ == Ending::damaged) worsen(Ending::torn);
      is_cut_ = true;
      close_tls_output();
      break;
    case TlsOutcome::closed:
      break;
  }
  tls_in_open_ = false;
  end_plain_output("output buffer empty");
}

void Relay::write_tls() {
  if (!tls_out_open_) return;
  if (to_tls_.size == 0) return end_tls_output("no more data to send");
  ERR_clear_error();
  errno = 0;
  write_needs_ = POLLOUT;
  const int size = SSL_write(tls_, to_tls_.bytes.data(), static_cast<int>(to_tls_.size));
  switch (judge(size, "SSL_write", "SSL_write (ERROR_SYSCALL)", write_needs_)) {
    case TlsOutcome::done:
      to_tls_.drop(size);
      sent_to_tls_ += size;
      return end_tls_output("no more data to send");
    case TlsOutcome::waits:
      return;
    case TlsOutcome::failed:
      return fail();
    case TlsOutcome::broken:  // what the peer sent before it went can still be read
      worsen(Ending::damaged);
      break;
    case TlsOutcome::cut:
    case TlsOutcome::closed:
      tls_in_open_ = false;
      break;
  }
  close_tls_output();
  end_plain_output("output buffer empty");
}

void Relay::close_tls_output() {
  tls_out_open_ = false;
  to_tls_.size = 0;
}

void Relay::close_plain_output() {
  plain_out_open_ = false;
  to_plain_.size = 0;
}

void Relay::end_tls_output(const char* why) {
  if (!tls_out_open_ || plain_in_open_ || to_tls_.size > 0) return;
  if (ending_ == Ending::torn) {
    tls_out_open_ = false;
    return;
  }
  ERR_clear_error();
  const int result = SSL_shutdown(tls_);
  const int error = result < 0 ? SSL_get_error(tls_, result) : SSL_ERROR_NONE;
  write_needs_ = error == SSL_ERROR_WANT_READ ? POLLIN : POLLOUT;
  if (error == SSL_ERROR_WANT_READ || error == SSL_ERROR_WANT_WRITE) return;
  write_log(LOG_DEBUG, "SSL write shutdown (%s)", why);
  tls_out_open_ = false;
}

void Relay::end_plain_output(const char* why) {
  if (!plain_out_open_ || tls_in_open_ || to_plain_.size > 0) return;
  plain_out_open_ = false;
  if (resets()) return;
  if (shutdown(plain_out_, SHUT_WR) != 0) {
    plain_knows_end_ = false;
    if (plain_out_ != plain_in_) close_standard_output();
  }
  write_log(LOG_DEBUG, "Socket write shutdown (%s)", why);
}

}  // namespace

void relay_loop(Connection& connection) { Relay(connection).run(); }

#include "system/sealpipe/negotiation.h"

#include <strings.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdarg>
#include <cstdio>
#include <string_view>

#include "system/sealpipe/log.h"
#include "system/sealpipe/waiting.h"

namespace {

constexpr char TEXT[] = "%[^\n]";
constexpr char EHLO[] = "%*1[Ee]%*1[Hh]%*1[Ll]%*1[Oo] %[^\n]";

/// Seconds in which a client that speaks TLS at once has begun, even when its first packet was
/// lost. All others are held up for as long.
constexpr double HELLO_TIME = 0.5;

/// Waits before a byte is sent or read. False after an error or a time-out, which is logged.
bool await(int descriptor, short events, const char* caller) {
  const int ready = wait_ready(descriptor, events, DIALOGUE_TIME);
  if (ready < 0) log_errno("select");
  if (ready == 0) write_log(LOG_ERR, "Select timeout (%s)", caller);
  return ready > 0;
}

bool read_text(int descriptor, char* line) { return fdscanf(descriptor, TEXT, line) > 0; }

/// Capital or small letters mean the same.
bool begins(const char* line, std::string_view text) {
  return strncasecmp(line, text.data(), text.size()) == 0;
}

/// For the last word of a dialogue: logs `complaint` unless `ok`.
bool demand(bool ok, const char* complaint) {
  if (!ok) write_log(LOG_ERR, "%s", complaint);
  return ok;
}

bool smtp_client(const Connection& c) {
  char line[LINE_SIZE];
  do {
    if (!read_text(c.remote, line) || fdprintf(c.local_out, "%s", line) < 0) return false;
  } while (begins(line, "220-"));
  if (fdprintf(c.remote, "EHLO localhost") < 0) return false;
  do {
    if (!read_text(c.remote, line)) return false;
  } while (begins(line, "250-"));
  if (!demand(begins(line, "250 "), "Remote server is not RFC 1425 compliant")) return false;
  if (fdprintf(c.remote, "STARTTLS") < 0) return false;
  do {
    if (!read_text(c.remote, line)) return false;
  } while (begins(line, "220-"));
  return demand(begins(line, "220 "), "Remote server is not RFC 2487 compliant");
}

bool smtp_server(const Connection& c) {
  const int speaks = wait_ready(c.local_in, POLLIN, HELLO_TIME);
  if (speaks < 0) log_errno("RFC2487 (select)");
  if (speaks > 0) {
    write_log(LOG_DEBUG, "RFC 2487 not detected");
    return true;
  }
  write_log(LOG_DEBUG, "RFC 2487 detected");
  char line[LINE_SIZE];
  do {
    if (!demand(fdscanf(c.remote, "220%[^\n]", line) == 1, "Unknown server welcome")) return false;
    if (fdprintf(c.local_out, "220%s + sealpipe", line) < 0) return false;
  } while (begins(line, "-"));
  if (!demand(fdscanf(c.local_in, EHLO, line) == 1, "Unknown client EHLO")) return false;
  if (fdprintf(c.local_out, "250-%s Welcome", line) < 0) return false;
  if (fdprintf(c.local_out, "250 STARTTLS") < 0) return false;
  if (!read_text(c.local_in, line)) return false;
  if (!demand(begins(line, "STARTTLS"), "STARTTLS expected")) return false;
  return fdprintf(c.local_out, "220 Go ahead") >= 0;
}

/// Protocols whose client asks for TLS right after a greeting of one line.
bool short_client(const Connection& c, std::string_view welcome, std::string_view other_welcome,
                  const char* request, std::string_view consent) {
  char line[LINE_SIZE];
  if (!read_text(c.remote, line)) return false;
  if (!demand(begins(line, welcome) || begins(line, other_welcome), "Unknown server welcome"))
    return false;
  if (fdprintf(c.local_out, "%s", line) < 0 || fdprintf(c.remote, "%s", request) < 0) return false;
  return read_text(c.remote, line) && demand(begins(line, consent), "Server does not support TLS");
}

bool pop3_client(const Connection& c) { return short_client(c, "+OK ", "+OK ", "STLS", "+OK "); }

bool nntp_client(const Connection& c) {
  return short_client(c, "200 ", "201 ", "STARTTLS", "382 ");
}

bool pop3_server(const Connection& c) {
  char line[LINE_SIZE];
  if (!read_text(c.remote, line)) return false;
  if (fdprintf(c.local_out, "%s + sealpipe", line) < 0) return false;
  if (!read_text(c.local_in, line)) return false;
  if (begins(line, "CAPA")) {
    if (fdprintf(c.local_out, "-ERR Sealpipe does not support capabilities") < 0) return false;
    if (!read_text(c.local_in, line)) return false;
  }
  return demand(begins(line, "STLS"), "Client does not want TLS") &&
         fdprintf(c.local_out, "+OK Sealpipe starts TLS negotiation") >= 0;
}

bool nntp_server(const Connection&) {
  return demand(false, "Protocol not supported in server mode");
}

bool unsupported(const Connection&) { return demand(false, "Protocol not supported"); }

constexpr struct {
  std::string_view name;
  bool (*client)(const Connection&);
  bool (*server)(const Connection&);
} PROTOCOLS[] = {{"smtp", smtp_client, smtp_server},
                 {"pop3", pop3_client, pop3_server},
                 {"nntp", nntp_client, nntp_server},
                 {"smb", unsupported, unsupported},
                 {"telnet", unsupported, unsupported}};

}  // namespace

int fdprintf(int descriptor, const char* format, ...) {
  char line[LINE_SIZE + 2];  // the line end always fits
  va_list arguments;
  va_start(arguments, format);
  const int length = std::vsnprintf(line, LINE_SIZE, format, arguments);
  va_end(arguments);
  write_log(LOG_DEBUG, " -> %s", printable(line).c_str());
  char* const end = line + std::min(length, LINE_SIZE - 1);
  end[0] = '\r';
  end[1] = '\n';
  for (const char* sent = line; sent < end + 2;) {
    if (!await(descriptor, POLLOUT, "fdprintf")) return -1;
    const ssize_t part = write(descriptor, sent, end + 2 - sent);
    if (part > 0) {
      sent += part;
    } else if (errno != EAGAIN && errno != EINTR) {
      log_errno("writesocket (fdprintf)");
      return -1;
    }
  }
  return static_cast<int>(end + 2 - line);
}

int fdscanf(int descriptor, const char* format, char* out) {
  char line[LINE_SIZE];
  int length = 0, taken = 0;
  while (taken < LINE_SIZE - 1) {
    if (!await(descriptor, POLLIN, "fdscanf")) return -1;
    char byte;
    const ssize_t size = read(descriptor, &byte, 1);
    if (size == 0) {
      write_log(LOG_ERR, "Unexpected socket close (fdscanf)");
      return -1;
    }
    if (size < 0) {
      if (errno == EAGAIN || errno == EINTR) continue;
      log_errno("readsocket (fdscanf)");
      return -1;
    }
    ++taken;
    if (byte == '\n') break;
    if (byte != '\r') line[length++] = byte;
  }
  line[length] = 0;
  write_log(LOG_DEBUG, " <- %s", printable(line).c_str());
  return std::sscanf(line, format, out);
}

int negotiate_protocol(const char* name, bool client, const Connection& connection) {
  if (!*name) return 0;
  const char* const side = client ? "client" : "server";
  write_log(LOG_DEBUG, "Negotiations for %s(%s side) started", name, side);
  for (const auto& protocol : PROTOCOLS) {
    if (protocol.name != name) continue;
    return (client ? protocol.client : protocol.server)(connection) ? 0 : -1;
  }
  write_log(LOG_ERR, "Protocol %s not supported in %s mode", name, side);
  return -1;
}

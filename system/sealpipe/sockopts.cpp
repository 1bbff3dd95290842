#include "system/sealpipe/sockopts.h"

#include <netinet/in.h>
#include <netinet/tcp.h>
#include <sys/socket.h>
#include <sys/time.h>
#include <syslog.h>
#include <unistd.h>

#include <cerrno>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <optional>

#include "basics/number_text.h"
#include "system/sealpipe/log.h"

namespace {

enum class Type { number, linger, timeval, string };

struct Value {
  int first = 0, second = 0;
  char text[16] = "";
};

struct SocketOption {
  const char* name;
  int level, number;
  Type type;
  std::optional<Value> values[3] = {};  // for each SocketKind
};

SocketOption sockopt_table[] = {
    {"SO_DEBUG", SOL_SOCKET, SO_DEBUG, Type::number},
    {"SO_DONTROUTE", SOL_SOCKET, SO_DONTROUTE, Type::number},
    {"SO_KEEPALIVE", SOL_SOCKET, SO_KEEPALIVE, Type::number},
    {"SO_LINGER", SOL_SOCKET, SO_LINGER, Type::linger},
    {"SO_OOBINLINE", SOL_SOCKET, SO_OOBINLINE, Type::number},
    {"SO_RCVBUF", SOL_SOCKET, SO_RCVBUF, Type::number},
    {"SO_SNDBUF", SOL_SOCKET, SO_SNDBUF, Type::number},
    {"SO_RCVLOWAT", SOL_SOCKET, SO_RCVLOWAT, Type::number},
    {"SO_SNDLOWAT", SOL_SOCKET, SO_SNDLOWAT, Type::number},
    {"SO_RCVTIMEO", SOL_SOCKET, SO_RCVTIMEO, Type::timeval},
    {"SO_SNDTIMEO", SOL_SOCKET, SO_SNDTIMEO, Type::timeval},
    {"SO_REUSEADDR", SOL_SOCKET, SO_REUSEADDR, Type::number, {Value{1}}},
    {"SO_BINDTODEVICE", SOL_SOCKET, SO_BINDTODEVICE, Type::string},
    {"IP_TOS", IPPROTO_IP, IP_TOS, Type::number},
    {"IP_TTL", IPPROTO_IP, IP_TTL, Type::number},
    {"TCP_NODELAY", IPPROTO_TCP, TCP_NODELAY, Type::number},
};

std::optional<Value> read_value(Type type, const std::string& text) {
  Value value;
  if (type == Type::string) {
    if (text.size() >= sizeof value.text) return {};
    std::strcpy(value.text, text.c_str());
    return value;
  }
  const size_t colon = type == Type::number ? text.npos : text.find(':');
  const auto first = ReadNumber<int>(text.substr(0, colon));
  const auto second = ReadNumber<int>(colon == text.npos ? "0" : text.substr(colon + 1));
  if (!first || !second) return {};
  value.first = *first;
  value.second = *second;
  return value;
}

int set_value(int descriptor, const SocketOption& option, const Value& value) {
  const auto set = [&](const void* bytes, socklen_t size) {
    return setsockopt(descriptor, option.level, option.number, bytes, size);
  };
  switch (option.type) {
    case Type::linger: {
      const linger both = {value.first, value.second};
      return set(&both, sizeof both);
    }
    case Type::timeval: {
      const timeval time = {value.first, value.second};
      return set(&time, sizeof time);
    }
    case Type::string:
      return set(value.text, std::strlen(value.text) + 1);
    default:
      return set(&value.first, sizeof value.first);
  }
}

/// What a new socket has; nothing when the system doesn't know that option.
std::optional<Value> system_default(int descriptor, const SocketOption& option) {
  Value value;
  const auto get = [&](void* bytes, socklen_t size) {
    if (getsockopt(descriptor, option.level, option.number, bytes, &size) == 0) return true;
    if (errno == ENOPROTOOPT) return false;
    log_errno("getsockopt");
    std::exit(0);
  };
  bool known;
  if (option.type == Type::timeval) {
    timeval time = {};
    known = get(&time, sizeof time);
    value.first = static_cast<int>(time.tv_sec);
    value.second = static_cast<int>(time.tv_usec);
  } else if (option.type == Type::linger) {
    linger both = {};
    known = get(&both, sizeof both);
    value.first = both.l_onoff;
    value.second = both.l_linger;
  } else if (option.type == Type::string) {
    known = get(value.text, sizeof value.text);
  } else {
    known = get(&value.first, sizeof value.first);
  }
  return known ? std::optional(value) : std::nullopt;
}

void print_value(Type type, const std::optional<Value>& value) {
  if (!value) {
    std::fprintf(stderr, "    --    ");
  } else if (type == Type::linger) {
    std::fprintf(stderr, "%d:%-8d", value->first, value->second);
  } else if (type == Type::timeval) {
    std::fprintf(stderr, "%6d:%-3d", value->first, value->second);
  } else if (type == Type::string) {
    std::fprintf(stderr, "%10s", value->text);
  } else {
    std::fprintf(stderr, "%10d", value->first);
  }
}

}  // namespace

bool set_sockopt(const std::string& text) {
  constexpr std::string_view KINDS = "alr";
  const size_t kind = text.empty() ? KINDS.npos : KINDS.find(text[0]);
  const size_t equals = text.find('=');
  if (kind == KINDS.npos || text[1] != ':' || equals == text.npos) return false;
  for (SocketOption& option : sockopt_table) {
    if (text.substr(2, equals - 2) != option.name) continue;
    const std::optional<Value> value = read_value(option.type, text.substr(equals + 1));
    if (value) option.values[kind] = value;
    return value.has_value();
  }
  return false;
}

bool apply_sockopts(int descriptor, SocketKind kind) {
  constexpr const char* NAMES[] = {"accept", "local", "remote"};
  for (const SocketOption& option : sockopt_table) {
    const std::optional<Value>& value = option.values[kind];
    if (!value) continue;
    if (set_value(descriptor, option, *value) != 0) {
      log_errno(option.name);
      return false;
    }
    write_log(LOG_DEBUG, "%s option set on %s socket", option.name, NAMES[kind]);
  }
  return true;
}

void print_sockopts() {
  std::fprintf(stderr, "Socket option defaults:\n\t%-16s%-10s%-10s%-10s%-10s\n", "Option", "Accept",
               "Local", "Remote", "OS default");
  const int fresh = socket(AF_INET, SOCK_STREAM, 0);
  for (const SocketOption& option : sockopt_table) {
    std::fprintf(stderr, "\t%-16s", option.name);
    for (const auto& value : option.values) print_value(option.type, value);
    print_value(option.type, system_default(fresh, option));
    std::fprintf(stderr, "\n");
  }
  close(fresh);
}

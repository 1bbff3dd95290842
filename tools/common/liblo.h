// What programs share that talk OSC through liblo.
#pragma once

#include <lo/lo.h>

#include <cstdio>
#include <memory>
#include <optional>
#include <string>
#include <string_view>

template <auto Free>
struct LoFreer {
  void operator()(void* object) const { Free(object); }
};
using LoAddress = std::unique_ptr<void, LoFreer<lo_address_free>>;
using LoMessage = std::unique_ptr<void, LoFreer<lo_message_free>>;
using LoServer = std::unique_ptr<void, LoFreer<lo_server_free>>;

/// A server on a free port; null when there is none. It hands over each message at once, also those
/// that are meant for later: nobody shall fill the memory with them.
LoServer open_osc_server(lo_err_handler error);
/// Where others reach it; the path is a slash.
std::string osc_server_url(const LoServer& server);

/// "osc.udp://HOST:PORT/PATH" in its pieces; the path begins with its slash or is empty.
struct OscUrl {
  std::string host, port, path;
};
std::optional<OscUrl> read_osc_url(std::string_view url);

/// Prints an argument as liblo does, but harmless to a terminal whoever has sent it.
void print_argument(FILE* stream, char type, lo_arg* argument);

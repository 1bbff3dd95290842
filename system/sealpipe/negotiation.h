// The plain-text opening of protocols that change to TLS on request.
#pragma once

#include "system/sealpipe/connection.h"

/// Speaks it as the protocol's client or server. An empty name needs none. Answers 0, or -1 when
/// the other side doesn't follow, which is logged.
int negotiate_protocol(const char* name, bool client, const Connection& connection);

constexpr int LINE_SIZE = 1024;

/// Sends a line; CR LF is added. Answers the number of bytes, or -1 after an error, which is
/// logged.
[[gnu::format(printf, 2, 3)]] int fdprintf(int descriptor, const char* format, ...);

/// Reads a line and not a byte more, and scans it with a format that has one text. `out` holds
/// LINE_SIZE bytes. Answers like sscanf(): 1 when there was such a text.
[[gnu::format(scanf, 2, 0)]] int fdscanf(int descriptor, const char* format, char* out);

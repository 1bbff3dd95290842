// The log: a file, standard error or the system log.
#pragma once

#include <netinet/in.h>
#include <syslog.h>

#include <string>
#include <string_view>

/// Until this call, messages go to standard error.
void open_log();
void close_log();

/// `level` is one of the system log's. Texts are cut after 255 characters.
[[gnu::format(printf, 2, 3)]] void write_log(int level, const char* format, ...);

/// "TEXT: REASON (NUMBER)" of the last system call.
void log_errno(const char* text, int level = LOG_ERR);

/// What a peer sent, with a point for every character that can't be printed.
std::string printable(std::string_view text);

/// "192.0.2.7"
std::string address_text(in_addr address);

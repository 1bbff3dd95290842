// TLS: what all connections share, and the handshake.
#pragma once

#include <string>

#include "system/sealpipe/connection.h"

/// To be called once, before `tls_context_init`.
void seed_prng();

/// Loads certificates and keys as the settings say; ends the process when it can't.
void tls_context_init();
void tls_context_free();

/// Makes the connection's TLS object and shakes hands. False after an error, which is logged.
bool tls_handshake(Connection& connection);

/// "TEXT: REASON", with the oldest error of this thread. Forgets them all.
void log_tls_error(const char* text);

/// "/C=.../CN=...", fit for the log.
std::string name_line(const X509_NAME* name);

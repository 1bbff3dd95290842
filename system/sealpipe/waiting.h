// Waits for descriptors, and for the signals that end the process.
#pragma once

#include <poll.h>

#include <span>

constexpr int DIALOGUE_TIME = 60;  ///< seconds for each step of a dialogue in plain text
constexpr int IDLE_TIME = 3600;    ///< seconds until a silent connection is given up

/// SIGTERM, SIGQUIT, SIGINT, SIGHUP and SIGCHLD wait in a pipe from now on, until `take_signals`
/// reads them. SIGPIPE is ignored.
void catch_signals();

/// Becomes readable when a signal has come.
int signal_pipe();

/// Ends the process with status 3 when one of the signals asks for that.
void take_signals();

/// Like poll(), but in seconds and not interrupted. In inetd mode, where nobody else looks, it also
/// takes signals. At most four descriptors.
int wait_ready(std::span<pollfd> descriptors, double seconds);

/// The same for one descriptor.
int wait_ready(int descriptor, short events, double seconds);

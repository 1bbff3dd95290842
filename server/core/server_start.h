#pragma once

#include <memory>

#include "core/driver_descriptor.h"
#include "core/server.h"
#include "core/server_options.h"

/// The server inside a client's process: it starts with the first client and stops with the last.
class JackServerGlobals {
 public:
  /// Counts one more client. False when there is no server and none could be started; then the
  /// caller does not count.
  static bool Init();
  static void Destroy();

  /// The descriptors of all drivers, read once; null when there are none.
  static const JSList* GetDrivers();

  /// Registers and starts the server that `options` describe; answers 0, or a status for exit()
  /// after saying why.
  static int Start(const ServerOptions& options);
  /// Stops it and leaves nothing behind.
  static void Stop();

  static int fClientCount;
  static std::unique_ptr<JackServer> fServer;
};

/// Creates the one server of this process and starts it. Answers 0, or a negative number with no
/// server left.
int JackStart(const jack_driver_desc_t* driver_desc, const JSList* driver_params, int sync,
              int time_out_ms, int rt, int priority, int loopback, int verbose, int memory_lock);
int JackStop();
int JackDelete();

const char* jack_user_dir();
const char* get_jack_server_dir(const char* server_name);
/// Removes what an earlier server left in its directory, if that is the user's own.
void jack_cleanup_files(const char* server_name);

// Carries plain TCP connections through TLS: as a client to a TLS service, or as the TLS server of
// a plain service or a local program. It serves the connection that inetd gives it, or, with -d,
// every connection to a port.

#include <sys/stat.h>

#include <cstdlib>

#include "basics/standard_descriptors.h"
#include "system/sealpipe/connection.h"
#include "system/sealpipe/daemon.h"
#include "system/sealpipe/log.h"
#include "system/sealpipe/settings.h"
#include "system/sealpipe/tls.h"
#include "system/sealpipe/waiting.h"

namespace {

void check_pem_file(const char* name) {
  struct stat status;
  if (stat(name, &status) != 0) {
    log_errno(name);
    std::exit(1);
  }
  if (status.st_mode & S_IRWXO) write_log(LOG_WARNING, "Wrong permissions on %s", name);
}

}  // namespace

int main(int argc, char** argv) {
  OpenStandardDescriptors();
  catch_signals();
  read_options(argc, argv);
  open_log();
  write_log(LOG_NOTICE, "Using '%s' as tcpwrapper service name", settings.service_name.c_str());
  if (settings.uses_certificate) check_pem_file(settings.pem_file.c_str());
  seed_prng();
  tls_context_init();
  write_log(LOG_NOTICE, "%s", version_text().c_str());
  if (settings.listen) run_daemon();

  clients = 1;
  serve_connection(INETD);
  take_signals();
  tls_context_free();
  close_log();
}

// OpenSSL seeds itself wherever the kernel gives random numbers; files only add to that.

#include <openssl/rand.h>
#include <sys/stat.h>
#include <unistd.h>

#include "system/sealpipe/log.h"
#include "system/sealpipe/settings.h"
#include "system/sealpipe/tls.h"

namespace {

int add_file(const char* name) {
  if (access(name, F_OK) != 0) return 0;
  const int bytes = RAND_load_file(name, settings.random_bytes);
  if (bytes > 0) {
    write_log(LOG_DEBUG, "Snagged %d random bytes from %s", bytes, name);
  } else {
    write_log(LOG_INFO, "Unable to retrieve any random data from %s", name);
  }
  struct stat status;
  if (settings.overwrites_random_files && stat(name, &status) == 0 && S_ISREG(status.st_mode)) {
    const int written = RAND_write_file(name);
    if (written > 0) {
      write_log(LOG_DEBUG, "Wrote %d new random bytes to %s", written, name);
    } else {
      write_log(
          LOG_WARNING,
          "Failed to write strong random data to %s - may be a permissions or seeding problem",
          name);
    }
  }
  return bytes > 0 ? bytes : 0;
}

bool is_seeded() {
  if (RAND_status() != 1) return false;
  write_log(LOG_DEBUG, "RAND_status claims sufficient entropy for the PRNG");
  write_log(LOG_INFO, "PRNG seeded successfully");
  return true;
}

}  // namespace

void seed_prng() {
  int total = 0;
  if (!settings.random_file.empty()) {
    total += add_file(settings.random_file.c_str());
    if (is_seeded()) return;
  }
  char standard_file[1024];
  if (RAND_file_name(standard_file, sizeof standard_file)) {
    total += add_file(standard_file);
    if (is_seeded()) return;
  }
  total += add_file("/dev/urandom");
  if (is_seeded()) return;
  // The library has no way to ask such a daemon.
  if (!settings.egd_socket.empty())
    write_log(LOG_WARNING, "EGD Socket %s failed", settings.egd_socket.c_str());
  write_log(LOG_INFO, "PRNG seeded with %d bytes total", total);
  write_log(LOG_WARNING, "PRNG may not have been seeded with enough random bytes");
}

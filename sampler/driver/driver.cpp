#include "sampler/driver/driver.h"

#include <array>
#include <cstdio>
#include <mutex>

#include "sampler/driver/driver_table.h"

namespace {

constexpr std::array drivers = {&jack_driver, &alsa_driver};
const Driver* current = nullptr;

std::mutex status_mutex;
std::string status = "not running";  // guarded by it

const Driver* find(int index) {
  return index >= 0 && index < driver_get_count() ? drivers[index] : nullptr;
}

}  // namespace

void driver_init() {
  for (const Driver* const driver : drivers) driver->init();
}

int driver_get_count() { return static_cast<int>(drivers.size()); }

const char* driver_get_name(int index) {
  const Driver* const driver = find(index);
  return driver ? driver->name : nullptr;
}

GtkWidget* driver_get_widget(int index) {
  const Driver* const driver = find(index);
  return driver ? driver->get_widget() : nullptr;
}

int driver_start(int index) {
  const Driver* const driver = find(index);
  if (!driver) return -1;
  driver_stop();
  current = driver;
  return driver->start();
}

void driver_stop() {
  if (current) current->stop();
}

std::string driver_get_status() {
  const std::lock_guard lock(status_mutex);
  return status;
}

void driver_set_status(const std::string& new_status) {
  const std::lock_guard lock(status_mutex);
  status = new_status;
}

void driver_report(const char* function, const std::string& reason) {
  std::fprintf(stderr, "%s: %s\n", function, reason.c_str());
  driver_set_status("not running: " + reason);
}

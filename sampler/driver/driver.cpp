#include "sampler/driver/driver.h"

#include <array>

#include "sampler/driver/driver_table.h"

namespace {

constexpr std::array drivers = {&jack_driver, &alsa_driver};
const Driver* current = nullptr;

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

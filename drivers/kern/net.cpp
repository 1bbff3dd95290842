#include "drivers/kern/net.h"

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <deque>
#include <memory>
#include <utility>

#include "drivers/kern/internal.h"
#include "drivers/kern/machine.h"
#include "drivers/kern/module.h"
#include "drivers/kern/time.h"

namespace kern {
namespace {

constexpr size_t ETHERNET_HEADER = 14;

/// What the kernel knows of an interface beyond the driver's record.
struct Interface {
  NetDevice* device;
  bool is_stopped = false;  ///< its queue
  bool transmits = false;
  uint32_t stopped_since = 0;
  std::deque<Frame*> waiting;
  std::vector<std::vector<uint8_t>> received;
  std::vector<MulticastAddress> multicast;
  Timer watchdog;
};

std::vector<std::unique_ptr<Interface>> interfaces;

/// Null when it isn't registered.
Interface* Find(const NetDevice* device) {
  for (const auto& interface : interfaces) {
    if (interface->device == device) return interface.get();
  }
  return nullptr;
}

Interface* Find(const std::string& name) {
  for (const auto& interface : interfaces) {
    if (name == interface->device->name) return interface.get();
  }
  return nullptr;
}

Frame* MakeFrame(uint32_t size, Place place) {
  auto* const frame = new Frame{};
  frame->room = frame->data = new uint8_t[size + 1];
  frame->room_size = size;
  take_note("frame", key_of(frame), std::to_string(size) + " bytes", place);
  remember_memory(frame->room, size);
  return frame;
}

/// Gives the driver what waits, as long as it takes it.
void Transmit(Interface& interface) {
  if (std::exchange(interface.transmits, true)) return;
  while (!interface.waiting.empty() && !interface.is_stopped && is_running(interface.device)) {
    Frame* const frame = interface.waiting.front();
    if (interface.device->transmit(frame, interface.device) != 0) break;
    interface.waiting.pop_front();
  }
  interface.transmits = false;
}

void TransmitSoon(NetDevice* device) {
  start_process([device] {
    if (Interface* const interface = Find(device)) Transmit(*interface);
  });
}

void Watch(void* context) {
  auto& interface = *static_cast<Interface*>(context);
  NetDevice& device = *interface.device;
  if (interface.is_stopped && device.watchdog_ticks > 0 && device.transmit_timeout &&
      is_after(ticks(), interface.stopped_since + static_cast<uint32_t>(device.watchdog_ticks)) &&
      is_after(ticks(), device.last_transmit + static_cast<uint32_t>(device.watchdog_ticks))) {
    interface.stopped_since = ticks();
    device.transmit_timeout(&device);
  }
  interface.watchdog.start(ticks() + std::max(1, device.watchdog_ticks));
}

int SetAddressWhileDown(NetDevice* device, const uint8_t address[6]) {
  if (is_running(device)) return -EBUSY;
  std::copy_n(address, 6, device->address);
  return 0;
}

}  // namespace

Frame* allocate_frame(uint32_t size, Place place) {
  return acquisition_fails() ? nullptr : MakeFrame(size, place);
}

void free_frame(Frame* frame) {
  if (!drop_note("frame", key_of(frame))) return;
  forget_memory(frame->room);
  delete[] frame->room;
  delete frame;
}

void reserve(Frame* frame, uint32_t size) { frame->data += size; }

uint8_t* append(Frame* frame, uint32_t size) {
  uint8_t* const end = frame->data + frame->length;
  if (end + size > frame->room + frame->room_size)
    fatal_finding("a frame of %u bytes gets %u more than it has room for", frame->room_size, size);
  frame->length += size;
  return end;
}

Frame* pad_frame(Frame* frame, uint32_t length) {
  if (frame->length >= length) return frame;
  Frame* const padded = allocate_frame(length);
  if (padded) {
    std::memset(append(padded, length), 0, length);
    std::memcpy(padded->data, frame->data, frame->length);
  }
  free_frame(frame);
  return padded;
}

NetDevice* allocate_net_device(size_t private_size, const char* name, void (*set_up)(NetDevice*),
                               Place place) {
  check_sleep("a new interface", place);
  if (acquisition_fails()) return nullptr;
  auto* const device = new NetDevice{};
  device->private_data = new uint64_t[private_size / 8 + 1]{};
  format(device->name, sizeof device->name, "%s", name);
  take_note("net device", key_of(device), name, place);
  set_up(device);
  return device;
}

void free_net_device(NetDevice* device) {
  if (!drop_note("net device", key_of(device))) return;
  delete[] static_cast<uint64_t*>(device->private_data);
  delete device;
}

int register_net_device(NetDevice* device, Place place) {
  if (acquisition_fails()) return -ENOMEM;
  if (char* const number = std::strstr(device->name, "%d")) {
    const std::string pattern(device->name, number);
    int free = 0;
    while (Find(pattern + std::to_string(free))) ++free;
    format(device->name, sizeof device->name, "%s%d", pattern.c_str(), free);
  }
  if (Find(std::string(device->name))) return -EEXIST;
  interfaces.push_back(std::make_unique<Interface>());
  interfaces.back()->device = device;
  take_note("interface", key_of(device), device->name, place);
  return 0;
}

void unregister_net_device(NetDevice* device) {
  if (!drop_note("interface", key_of(device))) return;
  change_interface(device->name, false);
  Interface* const interface = Find(device);
  std::erase_if(interfaces, [&](const auto& other) { return other.get() == interface; });
}

void ether_setup(NetDevice* device) {
  device->flags = IF_BROADCAST | IF_MULTICAST;
  device->mtu = 1500;
  device->queue_length = 1000;
  device->set_address = SetAddressWhileDown;
  device->change_mtu = [](NetDevice* changed, int mtu) {
    if (mtu < 68 || mtu > 1500) return -EINVAL;
    changed->mtu = mtu;
    return 0;
  };
}

bool is_valid_ethernet_address(const uint8_t address[6]) {
  return !(address[0] & 1) && std::any_of(address, address + 6, [](uint8_t byte) { return byte; });
}

bool is_running(const NetDevice* device) { return device->flags & IF_UP; }

void start_queue(NetDevice* device) {
  if (Interface* const interface = Find(device)) interface->is_stopped = false;
}

void stop_queue(NetDevice* device) {
  Interface* const interface = Find(device);
  if (!interface || std::exchange(interface->is_stopped, true)) return;
  interface->stopped_since = ticks();
}

void wake_queue(NetDevice* device) {
  start_queue(device);
  TransmitSoon(device);
}

uint16_t ethernet_protocol(const Frame* frame) {
  return frame->length < ETHERNET_HEADER
             ? 0
             : static_cast<uint16_t>(frame->data[12] << 8 | frame->data[13]);
}

void receive_frame(Frame* frame) {
  if (!frame->device || frame->protocol != ethernet_protocol(frame))
    finding("a frame is handed up without its device or protocol");
  if (Interface* const interface = Find(frame->device))
    interface->received.emplace_back(frame->data, frame->data + frame->length);
  free_frame(frame);
}

// What the loader calls.

int change_interface(const std::string& name, bool up) {
  Interface* const interface = Find(name);
  if (!interface) return -ENODEV;
  NetDevice& device = *interface->device;
  if (up == is_running(&device)) return 0;
  if (up) {
    device.flags |= IF_UP;
    if (const int error = device.open ? device.open(&device) : 0; error != 0) {
      device.flags &= ~IF_UP;
      return error;
    }
    if (device.set_multicast_list) device.set_multicast_list(&device);
    interface->watchdog.set_up(Watch, interface);
    if (device.watchdog_ticks > 0) Watch(interface);
    return 0;
  }
  device.flags &= ~IF_UP;
  interface->watchdog.stop();
  for (Frame* frame : std::exchange(interface->waiting, {})) free_frame(frame);
  return device.stop ? device.stop(&device) : 0;
}

int describe_interface(const std::string& name, std::string& text) {
  Interface* const interface = Find(name);
  if (!interface) return -ENODEV;
  const NetDevice& device = *interface->device;
  char line[64];
  const uint8_t* const a = device.address;
  format(line, sizeof line, "address %02x:%02x:%02x:%02x:%02x:%02x\n", a[0], a[1], a[2], a[3], a[4],
         a[5]);
  text = line;
  format(line, sizeof line, "flags %#x\nqueue_length %d\n", device.flags, device.queue_length);
  text += line;
  static constexpr const char* NAMES[] = {
      "rx_packets",        "tx_packets",        "rx_bytes",         "tx_bytes",
      "rx_errors",         "tx_errors",         "rx_dropped",       "tx_dropped",
      "multicast",         "collisions",        "rx_length_errors", "rx_over_errors",
      "rx_crc_errors",     "rx_frame_errors",   "rx_fifo_errors",   "rx_missed_errors",
      "tx_aborted_errors", "tx_carrier_errors", "tx_fifo_errors",   "tx_heartbeat_errors",
      "tx_window_errors",  "rx_compressed",     "tx_compressed"};
  uint32_t counts[std::size(NAMES)] = {};
  if (device.statistics) std::memcpy(counts, device.statistics(interface->device), sizeof counts);
  for (size_t i = 0; i < std::size(NAMES); ++i)
    text += NAMES[i] + (" " + std::to_string(counts[i])) + "\n";
  return 0;
}

int set_interface_address(const std::string& name, const std::vector<uint8_t>& address) {
  Interface* const interface = Find(name);
  if (!interface) return -ENODEV;
  if (address.size() != 6) return -EINVAL;
  NetDevice& device = *interface->device;
  return device.set_address ? device.set_address(&device, address.data()) : -EOPNOTSUPP;
}

int set_interface_multicast(const std::string& name,
                            const std::vector<std::vector<uint8_t>>& addresses, uint32_t flags) {
  Interface* const interface = Find(name);
  if (!interface) return -ENODEV;
  interface->multicast.assign(addresses.size(), {});
  for (size_t i = 0; i < addresses.size(); ++i) {
    MulticastAddress& entry = interface->multicast[i];
    if (addresses[i].size() > sizeof entry.address) return -EINVAL;
    std::copy(addresses[i].begin(), addresses[i].end(), entry.address);
    entry.length = static_cast<uint8_t>(addresses[i].size());
    entry.next = i + 1 < addresses.size() ? &interface->multicast[i + 1] : nullptr;
  }
  NetDevice& device = *interface->device;
  device.multicast = interface->multicast.empty() ? nullptr : interface->multicast.data();
  device.flags = (device.flags & ~(IF_PROMISCUOUS | IF_ALL_MULTICAST)) | flags;
  if (is_running(&device) && device.set_multicast_list) device.set_multicast_list(&device);
  return 0;
}

int send_on_interface(const std::string& name, const std::vector<uint8_t>& bytes) {
  Interface* const interface = Find(name);
  if (!interface) return -ENODEV;
  if (!is_running(interface->device)) return -ENETDOWN;
  if (bytes.size() > interface->device->mtu + ETHERNET_HEADER) return -EMSGSIZE;
  Frame* const frame = MakeFrame(static_cast<uint32_t>(bytes.size()), Place::current());
  std::copy(bytes.begin(), bytes.end(), append(frame, static_cast<uint32_t>(bytes.size())));
  interface->waiting.push_back(frame);
  Transmit(*interface);
  return 0;
}

int take_received(const std::string& name, std::vector<std::vector<uint8_t>>& frames) {
  Interface* const interface = Find(name);
  if (!interface) return -ENODEV;
  frames = std::exchange(interface->received, {});
  return 0;
}

}  // namespace kern

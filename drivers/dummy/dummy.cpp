// Network interfaces with nothing behind them: what is sent there is counted and dropped.

#include "drivers/kern/memory.h"
#include "drivers/kern/module.h"
#include "drivers/kern/net.h"

KERN_MODULE_INFO("license", "GPL");

namespace {

int numdummies = 1;
KERN_PARAMETER(numdummies, 0, "Number of dummy pseudo devices");

kern::NetDevice** dummies = nullptr;

// The counters lie in the private area whose size dummy_init_one() asks for, so they live exactly
// as long as the device.
kern::NetStatistics* dummy_get_stats(kern::NetDevice* device) {
  return static_cast<kern::NetStatistics*>(device->private_data);
}

int dummy_xmit(kern::Frame* frame, kern::NetDevice* device) {
  kern::NetStatistics& statistics = *dummy_get_stats(device);
  ++statistics.tx_packets;
  // The length must be read before the frame is given back.
  statistics.tx_bytes += frame->length;
  kern::free_frame(frame);
  return 0;
}

int dummy_set_address(kern::NetDevice* device, const uint8_t address[6]) {
  if (!kern::is_valid_ethernet_address(address)) return -EADDRNOTAVAIL;
  for (int i = 0; i < 6; ++i) device->address[i] = address[i];
  return 0;
}

void set_multicast_list(kern::NetDevice*) {}

// allocate_net_device() gets this as its callback. The Ethernet defaults come first, so that the
// settings below replace them.
void dummy_setup(kern::NetDevice* device) {
  kern::ether_setup(device);
  device->transmit = dummy_xmit;
  device->statistics = dummy_get_stats;
  device->set_address = dummy_set_address;
  device->set_multicast_list = set_multicast_list;
  device->change_mtu = nullptr;
  device->queue_length = 0;
  device->flags |= kern::IF_NO_ARP;
  device->flags &= ~kern::IF_MULTICAST;
  kern::random_bytes(device->address, 6);
  // Clearing bit 0 makes the address unicast, setting bit 1 marks it as locally administered: 0x35
  // becomes 0x34, then 0x36.
  device->address[0] = static_cast<uint8_t>((device->address[0] & ~1) | 2);  // unicast, our own
}

void dummy_free_one(int index) {
  kern::unregister_net_device(dummies[index]);
  kern::free_net_device(dummies[index]);
}

// The table gets the device only once it is registered. After a failure this function has freed
// its own device, and the caller cleans up the earlier ones alone.
int dummy_init_one(int index) {
  kern::NetDevice* const device =
      kern::allocate_net_device(sizeof(kern::NetStatistics), "dummy%d", dummy_setup);
  if (!device) return -ENOMEM;
  if (const int error = kern::register_net_device(device); error != 0) {
    kern::free_net_device(device);
    return error;
  }
  dummies[index] = device;
  return 0;
}

}  // namespace

int init_module() {
  // A negative number would become a huge size in the multiplication below.
  if (numdummies < 0) return -EINVAL;
  dummies = static_cast<kern::NetDevice**>(
      kern::allocate(numdummies * sizeof(kern::NetDevice*), kern::Wait::MAY_SLEEP));
  if (!dummies) return -ENOMEM;
  for (int i = 0; i < numdummies; ++i) {
    // If number 2 fails, the loop below frees 1 and then 0, before the table that holds them goes.
    const int error = dummy_init_one(i);
    if (error == 0) continue;
    while (--i >= 0) dummy_free_one(i);
    kern::free_memory(dummies);
    return error;
  }
  return 0;
}

void cleanup_module() {
  for (int i = 0; i < numdummies; ++i) dummy_free_one(i);
  kern::free_memory(dummies);
}

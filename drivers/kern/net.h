// Network interfaces and the frames that they carry.
#pragma once

#include <cstddef>
#include <cstdint>

#include "drivers/kern/memory.h"
#include "drivers/kern/place.h"

namespace kern {

struct NetDevice;

/// A row of bytes with room before and behind them, for one network frame.
struct Frame {
  uint8_t* data;
  uint32_t length;
  NetDevice* device;  ///< that it came from
  uint16_t protocol;  ///< see `ethernet_protocol`
  uint8_t* room;      ///< the whole memory
  uint32_t room_size;
};

/// An empty one. Null when there is no memory. Allowed everywhere, like `free_frame`.
Frame* allocate_frame(uint32_t size, Place place = Place::current());
void free_frame(Frame* frame);
/// Leaves room before the data of an empty frame.
void reserve(Frame* frame, uint32_t size);
/// Makes the data longer; answers where the new part begins.
uint8_t* append(Frame* frame, uint32_t size);
/// Fills a short frame up with zeros. Null, with the frame freed, when there is no memory.
Frame* pad_frame(Frame* frame, uint32_t length);

struct NetStatistics {
  uint32_t rx_packets, tx_packets, rx_bytes, tx_bytes, rx_errors, tx_errors, rx_dropped, tx_dropped;
  uint32_t multicast, collisions;
  uint32_t rx_length_errors, rx_over_errors, rx_crc_errors, rx_frame_errors, rx_fifo_errors,
      rx_missed_errors;
  uint32_t tx_aborted_errors, tx_carrier_errors, tx_fifo_errors, tx_heartbeat_errors,
      tx_window_errors;
  uint32_t rx_compressed, tx_compressed;
};
static_assert(sizeof(NetStatistics) == 92);

/// An address whose frames the interface takes too.
struct MulticastAddress {
  const MulticastAddress* next;
  uint8_t address[8];
  uint8_t length;
};

constexpr uint32_t IF_UP = 0x1, IF_BROADCAST = 0x2, IF_NO_ARP = 0x80, IF_PROMISCUOUS = 0x100,
                   IF_ALL_MULTICAST = 0x200, IF_MULTICAST = 0x1000;

struct NetDevice {
  char name[16];
  uint32_t base;
  int irq;
  uint8_t port;  ///< the transceiver
  uint8_t address[6];
  uint32_t flags;
  int mtu;
  int queue_length;  ///< of frames that wait for the driver
  const MulticastAddress* multicast;
  uint32_t last_transmit, last_receive;  ///< ticks; the driver's to set
  /// How long the queue may be stopped; 0: for ever.
  int watchdog_ticks;
  void* private_data;

  // What the driver does. All but `transmit` may be null.
  int (*open)(NetDevice* device);
  int (*stop)(NetDevice* device);
  /// Called for one frame at a time, not while the queue is stopped. 0: the driver has taken the
  /// frame and frees it. 1: it didn't, and the frame comes again.
  int (*transmit)(Frame* frame, NetDevice* device);
  NetStatistics* (*statistics)(NetDevice* device);
  void (*set_multicast_list)(NetDevice* device);
  int (*set_address)(NetDevice* device, const uint8_t address[6]);
  int (*change_mtu)(NetDevice* device, int mtu);
  /// In an interrupt, when the queue was stopped for too long.
  void (*transmit_timeout)(NetDevice* device);
};

/// With `private_size` zeroed bytes. `set_up` fills the record; a "%d" in the name becomes the next
/// free number when it is registered. Null when there is no memory.
NetDevice* allocate_net_device(size_t private_size, const char* name, void (*set_up)(NetDevice*),
                               Place place = Place::current());
void free_net_device(NetDevice* device);
/// 0, or a negative error number.
int register_net_device(NetDevice* device, Place place = Place::current());
/// Brings the interface down first.
void unregister_net_device(NetDevice* device);

/// What all Ethernet interfaces have: the MTU, the flags, a queue of 1000 frames, an address that
/// can be changed while the interface is down.
void ether_setup(NetDevice* device);
bool is_valid_ethernet_address(const uint8_t address[6]);

/// Whether it is up.
bool is_running(const NetDevice* device);
void start_queue(NetDevice* device);
void stop_queue(NetDevice* device);
/// Starts it, and lets the frames that wait go on.
void wake_queue(NetDevice* device);

uint16_t ethernet_protocol(const Frame* frame);
/// Hands a received frame up; it is the kernel's from then on.
void receive_frame(Frame* frame);

}  // namespace kern

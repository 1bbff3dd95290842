// What card drivers for the 8390 Ethernet controller use of its module.
#pragma once

#include "drivers/kern/irq.h"
#include "drivers/kern/lock.h"
#include "drivers/kern/module.h"
#include "drivers/kern/net.h"

/// The chip's own record of a received frame, at the beginning of its first page.
struct ei_pkt_hdr {
  uint8_t status, next;
  uint16_t count;  ///< the frame's length and that of this header
};

/// A card, in the private data of its network device. What a card driver wants to keep stands
/// behind it. Buffer memory is counted in pages of 256 bytes.
struct ei_card_state {
  // The card driver's part, filled in before `ei_open`.
  const char* name;
  void (*reset)(kern::NetDevice* device);
  void (*get_header)(kern::NetDevice* device, ei_pkt_hdr* header, int page);
  /// Copies a frame into the card's memory, from a page on.
  void (*block_output)(kern::NetDevice* device, int length, const uint8_t* data, int page);
  /// Copies received bytes from an offset of the ring, which wraps.
  void (*block_input)(kern::NetDevice* device, int length, uint8_t* data, int offset);
  bool word16, bigendian;
  uint8_t tx_start_page, rx_start_page, stop_page;

  // Ours.
  uint8_t mcfilter[8];
  bool txing;    ///< the chip sends
  bool irqlock;  ///< we have masked its interrupts
  uint8_t current_page;
  uint8_t interface_num;  ///< the transceiver
  uint8_t txqueue;        ///< frames loaded behind the one that is sent
  int16_t tx1,
      tx2;  ///< each buffer: 0 free, its frame's length when it is loaded, -1 when it is sent
  int16_t lasttx;
  kern::NetStatistics stat;
  kern::SpinLock page_lock;  ///< guards the register page and all of the above
};

inline ei_card_state& ei_state(kern::NetDevice* device) {
  return *static_cast<ei_card_state*>(device->private_data);
}

/// With `size` more bytes for the card driver. Null when there is no memory.
KERN_EXPORT kern::NetDevice* __alloc_ei_netdev(int size);
/// Programs the chip, and lets it run if `start` isn't 0.
KERN_EXPORT void NS8390_init(kern::NetDevice* device, int start);
KERN_EXPORT int ei_open(kern::NetDevice* device);
KERN_EXPORT int ei_close(kern::NetDevice* device);
/// The handler that card drivers request their line with; `device` is its context.
KERN_EXPORT bool ei_interrupt(int irq, void* device);
/// The same without an interrupt.
KERN_EXPORT void ei_poll(kern::NetDevice* device);

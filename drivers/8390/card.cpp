// A plain Ethernet card with an 8390, whose memory the processor reaches like its own.

#include "drivers/8390/ei.h"
#include "drivers/kern/io.h"
#include "drivers/kern/undo.h"

KERN_MODULE_INFO("license", "GPL");
KERN_MODULE_INFO("description", "Ethernet card with an 8390 and shared memory");
KERN_MODULE_INFO("depends", "8390");

namespace {

using kern::NetDevice;

constexpr uint32_t BASE = 0x280, PORTS = 0x20, PROM = 0x10, RESET = 0x18;
constexpr int IRQ = 5;
constexpr uint32_t MEMORY = 0xD0000, MEMORY_SIZE = 0x4000;
// The 16 KB are 64 pages, so STOP_PAGE is 0x40 + 0x40 = 0x80. Pages 0x40 to 0x4B hold frames to be
// sent, and the receive ring has 0x4C to 0x7F.
constexpr int FIRST_PAGE = 0x40, TX_PAGES = 12, STOP_PAGE = FIRST_PAGE + MEMORY_SIZE / 256;

NetDevice* card;
uintptr_t memory;

// The read is made for its effect on the card; its value is dropped.
void reset(NetDevice* device) { kern::in8(device->base + RESET); }

/// Whole words. `offset` is that of the chip, and a multiple of 4.
void read_memory(uint8_t* out, int length, int offset) {
  // The chip counts from page 0x40, the mapping from 0: offset 0x4C00 is found at `memory` +
  // 0xC00.
  uintptr_t from = memory + static_cast<uint32_t>(offset - FIRST_PAGE * 256);
  for (int i = 0; i < length; i += 4, from += 4) {
    const uint32_t word = kern::read32(from);
    // The second condition keeps the last word from writing past `out`. A length of 6 reads two
    // words but stores only two bytes of the second.
    for (int byte = 0; byte < 4 && i + byte < length; ++byte)
      out[i + byte] = static_cast<uint8_t>(word >> 8 * byte);
  }
}

void get_header(NetDevice*, ei_pkt_hdr* header, int page) {
  uint8_t bytes[4];
  read_memory(bytes, 4, page * 256);
  *header = {bytes[0], bytes[1], static_cast<uint16_t>(bytes[2] | bytes[3] << 8)};
}

void block_output(NetDevice*, int length, const uint8_t* data, int page) {
  uintptr_t to = memory + static_cast<uint32_t>(page - FIRST_PAGE) * 256;
  for (int i = 0; i < length; i += 4, to += 4) {
    uint32_t word = 0;
    // Bytes of the last word that lie beyond `length` stay 0, so nothing behind `data` is read.
    for (int byte = 0; byte < 4 && i + byte < length; ++byte)
      word |= uint32_t{data[i + byte]} << 8 * byte;
    kern::write32(word, to);
  }
}

void block_input(NetDevice* device, int length, uint8_t* data, int offset) {
  // A frame may run over the end of the ring and go on at its first page. With offset 0x7F04 and
  // length 300, `room` is 252, and the other 48 bytes come from 0x4C00. Without a wrap the second
  // read has length 0 and does nothing.
  const int room = STOP_PAGE * 256 - offset, first = length < room ? length : room;
  read_memory(data, first, offset);
  read_memory(data + first, length - first, ei_state(device).rx_start_page * 256);
}

int open(NetDevice* device) {
  reset(device);  // it may be sending still, from before
  const int error = kern::request_irq(device->irq, ei_interrupt, false, device->name, device);
  return error == 0 ? ei_open(device) : error;
}

int stop(NetDevice* device) {
  // The chip is closed while its handler is still registered. `free_irq` takes the same context
  // that `open` gave.
  ei_close(device);
  kern::free_irq(device->irq, device);
  return 0;
}

}  // namespace

int init_module() {
  if (!kern::claim_ports(BASE, PORTS, "8390-card")) return -EBUSY;
  // Each resource gets its Undo as soon as it is held, so that a later failure gives back what was
  // taken before. `keep_all` at the end leaves that to `cleanup_module`.
  kern::Undo release([] { kern::release_ports(BASE, PORTS); });
  if (!kern::claim_device_memory(MEMORY, MEMORY_SIZE, "8390-card")) return -EBUSY;
  kern::Undo release_memory([] { kern::release_device_memory(MEMORY, MEMORY_SIZE); });
  memory = kern::map_device_memory(MEMORY, MEMORY_SIZE);
  if (memory == 0) return -ENOMEM;
  kern::Undo unmap([] { kern::unmap_device_memory(memory); });
  card = __alloc_ei_netdev(0);
  if (!card) return -ENOMEM;
  kern::Undo free_card([] { kern::free_net_device(card); });

  card->base = BASE;
  card->irq = IRQ;
  for (uint32_t i = 0; i < 6; ++i) card->address[i] = kern::in8(BASE + PROM + i);
  card->open = open;
  card->stop = stop;
  // The state must be complete before registration, since the device can be opened from then on.
  ei_card_state& state = ei_state(card);
  state.name = "8390-card";
  state.reset = reset;
  state.get_header = get_header;
  state.block_output = block_output;
  state.block_input = block_input;
  state.word16 = true;
  state.tx_start_page = FIRST_PAGE;
  state.rx_start_page = FIRST_PAGE + TX_PAGES;
  state.stop_page = STOP_PAGE;
  if (const int error = kern::register_net_device(card); error != 0) return error;
  kern::keep_all(release, release_memory, unmap, free_card);
  return 0;
}

void cleanup_module() {
  // Unregistering comes first, while the memory and ports that the callbacks use are still there;
  // the rest goes in the reverse of the order in which it was taken.
  kern::unregister_net_device(card);
  kern::free_net_device(card);
  kern::unmap_device_memory(memory);
  kern::release_device_memory(MEMORY, MEMORY_SIZE);
  kern::release_ports(BASE, PORTS);
}

// The National Semiconductor 8390, an Ethernet controller on many cards. It has memory of its own:
// room for two frames to send, and a ring for those that arrive.

#include "drivers/8390/ei.h"
#include "drivers/kern/io.h"
#include "drivers/kern/time.h"

KERN_MODULE_INFO("license", "GPL");

namespace {

using kern::Frame;
using kern::NetDevice;
using kern::NetStatistics;

// MAX_SERVICE bounds the rounds of one ei_interrupt, MAX_FRAMES the frames of one ei_receive, so a
// flood can't hold the processor for good.
constexpr int MAX_SERVICE = 11, MAX_FRAMES = 9;  // in one call
constexpr uint32_t SHORTEST = 60, LONGEST = 1518;
// A page is 256 bytes, so a buffer holds 1536, enough for a full Ethernet frame. The second buffer
// begins this many pages after tx_start_page.
constexpr int TX_PAGES = 6;  // of each buffer
constexpr int DEFAULT_WATCHDOG = 200;

/// Page 0, unless the name says otherwise.
enum Register : uint32_t {
  COMMAND = 0x00,  // in both
  RING_START = 0x01,
  RING_STOP = 0x02,
  BOUNDARY = 0x03,
  TX_PAGE = 0x04,    // written
  TX_STATUS = 0x04,  // read
  TX_COUNT_LOW = 0x05,
  TX_COUNT_HIGH = 0x06,
  INTERRUPTS = 0x07,
  REMOTE_COUNT_LOW = 0x0A,
  REMOTE_COUNT_HIGH = 0x0B,
  RX_CONFIGURATION = 0x0C,
  TX_CONFIGURATION = 0x0D,
  FRAME_ERRORS = 0x0D,  // read
  DATA_CONFIGURATION = 0x0E,
  CRC_ERRORS = 0x0E,  // read
  INTERRUPT_MASK = 0x0F,
  MISSED_FRAMES = 0x0F,  // read
  // These share their offsets with page 0: 0x07 is INTERRUPTS there. Code that selects page 1 must
  // go back to page 0 before it lets go of the page lock, or others reach the wrong registers.
  PAGE_1_ADDRESS = 0x01,
  PAGE_1_CURRENT = 0x07,
  PAGE_1_MULTICAST = 0x08
};

// PAGE_0 and PAGE_1 have neither the stop bit 0x01 nor the start bit 0x02, so changing the page
// leaves a running chip running. PAGE_1_STOP is for a chip that must stay stopped.
constexpr uint8_t STOP = 0x21, START = 0x22, SEND = 0x26, PAGE_0 = 0x20, PAGE_1 = 0x60,
                  PAGE_1_STOP = 0x61, SENDING = 0x04;  // COMMAND
// ALL_INTERRUPTS leaves out REMOTE_DONE: the end of a copy raises no interrupt, and serve() merely
// clears it when it sees it.
constexpr uint8_t RECEIVED = 0x01, SENT = 0x02, RX_ERROR = 0x04, TX_ERROR = 0x08, OVERRUN = 0x10,
                  COUNTERS = 0x20, REMOTE_DONE = 0x40, ALL_INTERRUPTS = 0x3F;  // INTERRUPTS
constexpr uint8_t TX_OK = 0x01, COLLIDED = 0x04, TX_ABORTED = 0x08, CARRIER_LOST = 0x10,
                  TX_UNDERRUN = 0x20, NO_HEARTBEAT = 0x40, OUT_OF_WINDOW = 0x80;  // TX_STATUS
constexpr uint8_t BROADCASTS = 0x04, MULTICASTS = 0x0C, PROMISCUOUS = 0x1C,
                  MONITOR = 0x20;                  // RX_CONFIGURATION
constexpr uint8_t NORMAL = 0x00, LOOPBACK = 0x02;  // TX_CONFIGURATION

uint8_t read(const NetDevice* device, uint32_t place) {
  return kern::in8_pause(device->base + place);
}
void write(const NetDevice* device, uint32_t place, int value) {
  kern::out8_pause(static_cast<uint8_t>(value), device->base + place);
}

/// The chip's counters begin anew when they are read.
void add_counters(NetDevice* device) {
  // Needs page 0 and the page lock. On page 1 these three offsets are bytes of the multicast
  // filter.
  NetStatistics& stat = ei_state(device).stat;
  stat.rx_frame_errors += read(device, FRAME_ERRORS);
  stat.rx_crc_errors += read(device, CRC_ERRORS);
  stat.rx_missed_errors += read(device, MISSED_FRAMES);
}

// Addresses that the chip takes frames for.

void make_mc_bits(const NetDevice* device, uint8_t bits[8]) {
  for (const kern::MulticastAddress* entry = device->multicast; entry; entry = entry->next) {
    if (entry->length != 6) {
      kern::log("<6>%s: invalid multicast address length given.\n", device->name);
      continue;
    }
    const uint32_t crc = kern::ethernet_crc(entry->address, 6);
    // The top six bits of the CRC pick one of 64 filter bits: three for the byte, three for the
    // bit in it. A CRC of 0x9C000000 gives byte 4, bit 7. Addresses can share a bit, so the filter
    // may let other groups through.
    bits[crc >> 29] |= static_cast<uint8_t>(1 << (crc >> 26 & 7));
  }
}

/// With the page lock.
void do_set_multicast_list(NetDevice* device) {
  ei_card_state& card = ei_state(device);
  const bool takes_all = device->flags & (kern::IF_PROMISCUOUS | kern::IF_ALL_MULTICAST);
  // The bytes are cleared first because make_mc_bits only adds bits, and those of groups since
  // left would stay.
  for (uint8_t& byte : card.mcfilter) byte = takes_all ? 0xFF : 0;
  if (!takes_all) make_mc_bits(device, card.mcfilter);

  // Multicast frames are refused while the filter is rewritten, so none is judged by half of it.
  if (kern::is_running(device)) write(device, RX_CONFIGURATION, BROADCASTS);
  write(device, COMMAND, PAGE_1);
  for (uint32_t i = 0; i < 8; ++i) write(device, PAGE_1_MULTICAST + i, card.mcfilter[i]);
  // Page 0 must be back before the next write: on page 1, RX_CONFIGURATION (0x0C) is byte 4 of the
  // filter.
  write(device, COMMAND, PAGE_0);
  if (device->flags & kern::IF_PROMISCUOUS) {
    write(device, RX_CONFIGURATION, PROMISCUOUS);
  } else if ((device->flags & kern::IF_ALL_MULTICAST) || device->multicast) {
    write(device, RX_CONFIGURATION, MULTICASTS);
  } else {
    write(device, RX_CONFIGURATION, BROADCASTS);
  }
}

void set_multicast_list(NetDevice* device) {
  // NS8390_init calls do_set_multicast_list directly instead, since ei_open, ei_close and
  // ei_tx_timeout hold this lock already and taking it twice would hang.
  const kern::LockedIrq locked(ei_state(device).page_lock);
  do_set_multicast_list(device);
}

// Sending.

void NS8390_trigger_send(NetDevice* device, int length, int page) {
  write(device, COMMAND, PAGE_0);
  if (read(device, COMMAND) & SENDING) {
    kern::log("<4>%s: trigger_send() called with the transmitter busy.\n", device->name);
    return;
  }
  // Length and page must be in place before SEND starts the chip on them. 1514 is 0x5EA: 0xEA goes
  // into the low register, 5 into the high one.
  write(device, TX_COUNT_LOW, length & 0xFF);
  write(device, TX_COUNT_HIGH, length >> 8);
  write(device, TX_PAGE, page);
  write(device, COMMAND, SEND);
}

/// Copies a frame into a free buffer, and sends it if nothing else is sent. False when none is
/// free.
bool load_frame(NetDevice* device, const uint8_t* data, int length) {
  ei_card_state& card = ei_state(device);
  int page;
  // tx1 and tx2 tell the state of the two buffers: 0 is free, a positive length is loaded and
  // waiting, and -1 is being sent.
  if (card.tx1 == 0) {
    page = card.tx_start_page;
    card.tx1 = static_cast<int16_t>(length);
    if (card.tx2 > 0) {
      kern::log("<7>%s: idle transmitter tx2=%d, lasttx=%d, txing=%d.\n", device->name, card.tx2,
                card.lasttx, card.txing);
    }
  } else if (card.tx2 == 0) {
    page = card.tx_start_page + TX_PAGES;
    card.tx2 = static_cast<int16_t>(length);
    if (card.tx1 > 0) {
      kern::log("<7>%s: idle transmitter, tx1=%d, lasttx=%d, txing=%d.\n", device->name, card.tx1,
                card.lasttx, card.txing);
    }
  } else {
    kern::log("<7>%s: No Tx buffers free! tx1=%d tx2=%d last=%d\n", device->name, card.tx1,
              card.tx2, card.lasttx);
    return false;
  }
  card.block_output(device, length, data, page);
  // The length stays positive here, which is how ei_tx_intr later knows that this buffer is to be
  // sent next.
  if (card.txing) {
    ++card.txqueue;
    return true;
  }
  card.txing = true;
  NS8390_trigger_send(device, length, page);
  device->last_transmit = kern::ticks();
  if (page == card.tx_start_page) {
    card.tx1 = -1;
    // lasttx records how a buffer came to be sent: -1 or -2 from an idle transmitter, 1 or 2 right
    // after the other buffer. 10 and 20 mean that nothing followed.
    card.lasttx = -1;
  } else {
    card.tx2 = -1;
    card.lasttx = -2;
  }
  return true;
}

int ei_start_xmit(Frame* frame, NetDevice* device) {
  ei_card_state& card = ei_state(device);
  // The zeros make up what a short frame lacks, so no leftover memory goes out: 42 bytes are sent
  // with 18 zeros after them.
  uint8_t padded[SHORTEST] = {};
  const uint8_t* data = frame->data;
  int length = static_cast<int>(frame->length);
  if (frame->length < SHORTEST) {
    for (uint32_t i = 0; i < frame->length; ++i) padded[i] = frame->data[i];
    data = padded;
    length = SHORTEST;
  }
  // The copy takes long. The chip is quiet meanwhile, and others may still interrupt.
  {
    const kern::LockedIrq locked(card.page_lock);
    write(device, INTERRUPT_MASK, 0);
  }
  // With the line off, this device's handler can't interrupt the copy and wait for a lock that its
  // own processor holds. That is why the plain lock is enough below.
  kern::disable_irq_without_waiting(device->irq);
  bool is_loaded;
  {
    const kern::Locked locked(card.page_lock);
    card.irqlock = true;
    is_loaded = load_frame(device, data, length);
    // The queue stays open while one buffer is free. The first frame leaves tx1 at -1 and tx2 at
    // 0; a second one fills tx2 and stops it until ei_tx_intr wakes it.
    if (!is_loaded || (card.tx1 != 0 && card.tx2 != 0)) {
      kern::stop_queue(device);
    } else {
      kern::start_queue(device);
    }
    card.irqlock = false;
    write(device, INTERRUPT_MASK, ALL_INTERRUPTS);
  }
  kern::enable_irq(device->irq);
  if (!is_loaded) {
    ++card.stat.tx_errors;
    // The frame isn't freed here: a result other than 0 leaves it with the caller, who may try
    // again.
    return 1;
  }
  kern::free_frame(frame);
  // Counts the padding too. The local length is used because the frame is gone by now.
  card.stat.tx_bytes += static_cast<uint32_t>(length);
  return 0;
}

/// A buffer was sent: the other one is next, if it is loaded.
void send_next(NetDevice* device, int16_t& done, int16_t& next, int next_page, int16_t last,
               int16_t idle) {
  ei_card_state& card = ei_state(device);
  // If buffer 1 is done and tx2 is 800, tx1 becomes 0, the second buffer is started, tx2 becomes
  // -1 and lasttx 2. If tx2 is 0, lasttx becomes 20 and txing false, so that load_frame starts the
  // next frame itself.
  done = 0;
  if (next > 0) {
    card.txing = true;
    NS8390_trigger_send(device, next, next_page);
    device->last_transmit = kern::ticks();
    next = -1;
    card.lasttx = last;
  } else {
    card.lasttx = idle;
    card.txing = false;
  }
}

void ei_tx_intr(NetDevice* device) {
  ei_card_state& card = ei_state(device);
  NetStatistics& stat = card.stat;
  // Read before send_next starts another frame, whose status would replace this one. The interrupt
  // is acknowledged before that as well, or the end of the next frame could be wiped out with it.
  const uint8_t status = read(device, TX_STATUS);
  write(device, INTERRUPTS, SENT);
  --card.txqueue;
  // The negative one is the buffer that was being sent. The checks of lasttx only log, and the
  // work goes on.
  if (card.tx1 < 0) {
    if (card.lasttx != 1 && card.lasttx != -1) {
      kern::log("<3>%s: bogus last_tx_buffer %d, tx1=%d.\n", card.name, card.lasttx, card.tx1);
    }
    send_next(device, card.tx1, card.tx2, card.tx_start_page + TX_PAGES, 2, 20);
  } else if (card.tx2 < 0) {
    if (card.lasttx != 2 && card.lasttx != -2) {
      kern::log("%s: bogus last_tx_buffer %d, tx2=%d.\n", card.name, card.lasttx, card.tx2);
    }
    send_next(device, card.tx2, card.tx1, card.tx_start_page, 1, 10);
  }

  if (status & COLLIDED) ++stat.collisions;
  if (status & TX_OK) {
    ++stat.tx_packets;
  } else {
    ++stat.tx_errors;
    if (status & TX_ABORTED) {
      ++stat.tx_aborted_errors;
      // Ethernet gives a frame up after 16 collisions, and the status has just one bit for them.
      stat.collisions += 16;
    }
    if (status & CARRIER_LOST) ++stat.tx_carrier_errors;
    if (status & TX_UNDERRUN) ++stat.tx_fifo_errors;
    if (status & NO_HEARTBEAT) ++stat.tx_heartbeat_errors;
    if (status & OUT_OF_WINDOW) ++stat.tx_window_errors;
  }
  kern::wake_queue(device);
}

void ei_tx_err(NetDevice* device) {
  NetStatistics& stat = ei_state(device).stat;
  const uint8_t status = read(device, TX_STATUS);
  write(device, INTERRUPTS, TX_ERROR);
  // After these the frame is over, so ei_tx_intr frees its buffer, starts the other one and does
  // the counting. Returning here avoids counting the error twice. Other errors are counted below
  // and leave the buffers alone.
  if (status & (TX_ABORTED | TX_UNDERRUN)) {
    ei_tx_intr(device);
    return;
  }
  ++stat.tx_errors;
  if (status & CARRIER_LOST) ++stat.tx_carrier_errors;
  if (status & NO_HEARTBEAT) ++stat.tx_heartbeat_errors;
  if (status & OUT_OF_WINDOW) ++stat.tx_window_errors;
}

// Receiving.

/// Hands a frame up. False when there is no memory for it.
bool take_frame(NetDevice* device, int length, int page, uint8_t status) {
  ei_card_state& card = ei_state(device);
  Frame* const frame = kern::allocate_frame(static_cast<uint32_t>(length) + 2);
  if (!frame) {
    ++card.stat.rx_dropped;
    return false;
  }
  kern::reserve(frame, 2);  // puts the IP header on a boundary
  frame->device = device;
  uint8_t* const data = kern::append(frame, static_cast<uint32_t>(length));
  // The chip puts its own header in front of the frame, and the copy begins behind it. A frame at
  // page 0x4C is read from 0x4C00 plus the size of that header.
  card.block_input(device, length, data, page * 256 + static_cast<int>(sizeof(ei_pkt_hdr)));
  frame->protocol = kern::ethernet_protocol(frame);
  // The frame belongs to the network stack from here on, so what follows uses the length and not
  // the frame.
  kern::receive_frame(frame);
  device->last_receive = kern::ticks();
  ++card.stat.rx_packets;
  card.stat.rx_bytes += static_cast<uint32_t>(length);
  if (status & 0x20) ++card.stat.multicast;
  return true;
}

/// Frames before this page are read. The boundary is the page before it, which the chip never
/// fills.
void free_pages(NetDevice* device, int page) {
  ei_card_state& card = ei_state(device);
  card.current_page = static_cast<uint8_t>(page);
  // In a ring from 0x4C up to 0x80, page 0x50 gives the boundary 0x4F, and page 0x4C gives 0x7F,
  // the last page. ei_receive goes the other way when it adds one and wraps.
  write(device, BOUNDARY, (page == card.rx_start_page ? card.stop_page : page) - 1);
}

/// Acknowledges the interrupt once the ring is empty, but never an overrun. A frame that has come
/// just before that isn't reported again: there is another look at the ring.
void ei_receive(NetDevice* device) {
  ei_card_state& card = ei_state(device);
  const int ring_size = card.stop_page - card.rx_start_page;
  bool is_acknowledged = false;
  const auto acknowledge = [&] {
    write(device, INTERRUPTS, RECEIVED | RX_ERROR);
    is_acknowledged = true;
  };
  // Only frames are counted, not the pass that acknowledges. If the limit ends the loop before
  // that pass, the interrupt stays set and ei_interrupt comes back for the rest.
  for (int count = 0; count < MAX_FRAMES;) {
    write(device, COMMAND, PAGE_1);
    const int written = read(device, PAGE_1_CURRENT);
    write(device, COMMAND, PAGE_0);
    // The chip's boundary decides where to read. current_page is a copy to compare with, and a
    // mismatch is only logged.
    int frame = read(device, BOUNDARY) + 1;
    if (frame >= card.stop_page) frame = card.rx_start_page;
    if (frame != card.current_page && (frame != 0 || written != 0xFF)) {
      kern::log("<3>%s: mismatched read page pointers %2x vs %2x.\n", device->name, frame,
                card.current_page);
    }
    if (frame == written) {
      if (is_acknowledged) return;
      acknowledge();
      continue;
    }

    ++count;
    ei_pkt_hdr header;
    card.get_header(device, &header, frame);
    // A frame at page 0x50 with a count of 516 fills three pages, so the next is at 0x53; one page
    // more is accepted too. Near the end the ring wraps: with 0x34 pages from 0x4C, the same frame
    // at 0x7E expects 0x81, which is 0x4D.
    const int expected = frame + 1 + (header.count >> 8);
    if (header.next != expected && header.next != expected + 1 &&
        header.next != expected - ring_size && header.next != expected + 1 - ring_size) {
      // With such a header there is no telling where the next frame begins. All that has arrived
      // is given up, and reading goes on where the chip writes next.
      free_pages(device, written);
      ++card.stat.rx_errors;
      continue;
    }
    const int length = header.count - static_cast<int>(sizeof header);
    if (length < static_cast<int>(SHORTEST) || length > static_cast<int>(LONGEST)) {
      kern::log("<7>%s: bogus packet size: %d, status=%#2x nxpg=%#2x.\n", device->name,
                header.count, header.status, header.next);
      ++card.stat.rx_errors;
      ++card.stat.rx_length_errors;
    } else if ((header.status & 0x0F) == 1) {
      // Without memory the frame stays in the ring, as the boundary hasn't moved, and a later call
      // finds it again. Acknowledging keeps ei_interrupt from coming straight back for it.
      if (!take_frame(device, length, frame, header.status)) return acknowledge();
    } else {
      kern::log("<7>%s: bogus packet: status=%#2x nxpg=%#2x size=%d\n", device->name, header.status,
                header.next, header.count);
      ++card.stat.rx_errors;
      if (header.status & 0x08) ++card.stat.rx_fifo_errors;
    }
    int next = header.next;
    // Keeps the boundary inside the ring, whatever the header says.
    if (next >= card.stop_page || next < card.rx_start_page) {
      kern::log("%s: next frame inconsistency, %#2x\n", device->name, next);
      next = card.rx_start_page;
    }
    free_pages(device, next);
  }
}

/// The ring was full: the chip is stopped, the ring emptied, and what was being sent is sent again.
void ei_rx_overrun(NetDevice* device) {
  // Must be read before the chip is stopped, while the command register still shows a frame being
  // sent.
  const bool was_sending = read(device, COMMAND) & SENDING;
  write(device, COMMAND, STOP);
  ++ei_state(device).stat.rx_over_errors;
  // Gives the chip time to finish the frame it is busy with before it is set up again.
  kern::delay_milliseconds(10);
  write(device, REMOTE_COUNT_LOW, 0);
  write(device, REMOTE_COUNT_HIGH, 0);
  // If either bit is set, the frame has ended and ei_tx_intr or ei_tx_err will deal with it.
  // Sending it again would put it on the wire twice.
  const bool must_resend = was_sending && !(read(device, INTERRUPTS) & (SENT | TX_ERROR));
  // In loopback the chip can run again without taking frames from the wire while the ring is
  // emptied.
  write(device, TX_CONFIGURATION, LOOPBACK);
  write(device, COMMAND, START);
  ei_receive(device);
  write(device, INTERRUPTS, OVERRUN);
  // Must come before SEND, or the frame would go round inside the chip. Its length and page are
  // still in their registers.
  write(device, TX_CONFIGURATION, NORMAL);
  if (must_resend) write(device, COMMAND, SEND);
}

// The rest of the device.

NetStatistics* get_stats(NetDevice* device) {
  ei_card_state& card = ei_state(device);
  // A device that is down isn't touched, and the totals so far are returned. The pointer is to the
  // live counters, not to a copy.
  if (kern::is_running(device)) {
    const kern::LockedIrq locked(card.page_lock);
    add_counters(device);
  }
  return &card.stat;
}

void ei_tx_timeout(NetDevice* device) {
  ei_card_state& card = ei_state(device);
  ++card.stat.tx_errors;
  uint8_t sending, interrupts;
  {
    const kern::LockedIrq locked(card.page_lock);
    sending = read(device, TX_STATUS);
    interrupts = read(device, INTERRUPTS);
  }
  kern::log("<7>%s: Tx timed out, %s TSR=%#2x, ISR=%#2x, t=%d.\n", device->name,
            sending & TX_ABORTED ? "excess collisions."
            : interrupts         ? "lost interrupt?"
                                 : "cable problem?",
            sending, interrupts, kern::ticks() - device->last_transmit);
  if (interrupts == 0 && card.stat.tx_packets == 0) card.interface_num ^= 1;  // the other socket

  kern::disable_irq_without_waiting(device->irq);
  {
    const kern::Locked locked(card.page_lock);
    // The reset loses the chip's settings, so NS8390_init must follow under the same lock. It also
    // marks both buffers free: what they held is dropped.
    card.reset(device);
    NS8390_init(device, 1);
  }
  kern::enable_irq(device->irq);
  kern::wake_queue(device);
}

void ethdev_setup(NetDevice* device) {
  kern::ether_setup(device);
  device->transmit = ei_start_xmit;
  device->statistics = get_stats;
  device->set_multicast_list = set_multicast_list;
}

/// One look at the chip. `interrupts` is what it reports.
void serve(NetDevice* device, uint8_t interrupts) {
  // ei_rx_overrun empties the ring itself, hence the else.
  if (interrupts & OVERRUN) {
    ei_rx_overrun(device);
  } else if (interrupts & (RECEIVED | RX_ERROR)) {
    ei_receive(device);
  }
  if (interrupts & SENT) {
    ei_tx_intr(device);
  } else if (interrupts & TX_ERROR) {
    ei_tx_err(device);
  }
  if (interrupts & COUNTERS) {
    // The counters are read before the acknowledgement, since reading is what takes them back to
    // zero.
    add_counters(device);
    write(device, INTERRUPTS, COUNTERS);
  }
  if (interrupts & REMOTE_DONE) write(device, INTERRUPTS, REMOTE_DONE);
  write(device, COMMAND, START);
}

}  // namespace

NetDevice* __alloc_ei_netdev(int size) {
  // The card driver's own data, of the given size, shares one allocation with ei_card_state.
  return kern::allocate_net_device(sizeof(ei_card_state) + static_cast<size_t>(size), "eth%d",
                                   ethdev_setup);
}

void NS8390_init(NetDevice* device, int start) {
  ei_card_state& card = ei_state(device);
  write(device, COMMAND, STOP);
  // The byte order matters only for cards that are 16 bits wide.
  write(device, DATA_CONFIGURATION, card.word16 ? card.bigendian ? 0x4B : 0x49 : 0x48);
  write(device, REMOTE_COUNT_LOW, 0);
  write(device, REMOTE_COUNT_HIGH, 0);
  write(device, RX_CONFIGURATION, MONITOR);
  write(device, TX_CONFIGURATION, LOOPBACK);

  write(device, TX_PAGE, card.tx_start_page);
  write(device, RING_START, card.rx_start_page);
  // The boundary starts at the last page, so the page after it wraps to rx_start_page. That is
  // also where the chip writes first, and ei_receive sees an empty ring.
  write(device, BOUNDARY, card.stop_page - 1);
  card.current_page = card.rx_start_page;
  write(device, RING_STOP, card.stop_page);
  write(device, INTERRUPTS, 0xFF);
  write(device, INTERRUPT_MASK, 0);

  write(device, COMMAND, PAGE_1_STOP);
  for (uint32_t i = 0; i < 6; ++i) write(device, PAGE_1_ADDRESS + i, device->address[i]);
  write(device, PAGE_1_CURRENT, card.rx_start_page);
  write(device, COMMAND, STOP);

  kern::start_queue(device);
  card.tx1 = card.tx2 = 0;
  card.txing = false;
  // Without start the chip is left stopped, in loopback and with its interrupts masked, which is
  // what ei_close wants.
  if (!start) return;
  // Old interrupts are cleared before the mask opens, or they would fire at once.
  write(device, INTERRUPTS, 0xFF);
  write(device, INTERRUPT_MASK, ALL_INTERRUPTS);
  write(device, COMMAND, START);
  write(device, TX_CONFIGURATION, NORMAL);
  write(device, RX_CONFIGURATION, BROADCASTS);
  do_set_multicast_list(device);
}

int ei_open(NetDevice* device) {
  ei_card_state& card = ei_state(device);
  // A card driver may have set its own timeout handler and watchdog time, and these are kept.
  if (!device->transmit_timeout) device->transmit_timeout = ei_tx_timeout;
  if (device->watchdog_ticks <= 0) device->watchdog_ticks = DEFAULT_WATCHDOG;
  const kern::LockedIrq locked(card.page_lock);
  NS8390_init(device, 1);
  card.irqlock = false;
  return 0;
}

int ei_close(NetDevice* device) {
  const kern::LockedIrq locked(ei_state(device).page_lock);
  NS8390_init(device, 0);
  // Must come after NS8390_init, which starts the queue.
  kern::stop_queue(device);
  return 0;
}

bool ei_interrupt(int irq, void* context) {
  auto* const device = static_cast<NetDevice*>(context);
  if (!device) {
    kern::log("net_interrupt(): irq %d for unknown device.\n", irq);
    return false;
  }
  ei_card_state& card = ei_state(device);
  const kern::Locked locked(card.page_lock);
  if (card.irqlock) {
    kern::log("%s: Interrupted while interrupts are masked! isr=%#2x imr=%#2x.\n", device->name,
              read(device, INTERRUPTS), read(device, INTERRUPT_MASK));
    return false;
  }
  write(device, COMMAND, PAGE_0);
  int rounds = 0;
  uint8_t interrupts;
  // serve() acknowledges what it has handled, so the register runs down to 0. What comes in
  // meanwhile is taken in another round, up to the limit.
  while ((interrupts = read(device, INTERRUPTS)) != 0 && rounds < MAX_SERVICE) {
    ++rounds;
    if (!kern::is_running(device)) {
      kern::log("<4>%s: interrupt from stopped card\n", device->name);
      write(device, INTERRUPTS, interrupts);
      // Keeps the code after the loop from taking this for too much work.
      interrupts = 0;
      break;
    }
    serve(device, interrupts);
  }
  if (interrupts != 0) {
    write(device, COMMAND, START);
    if (interrupts != 0xFF) {  // as a removed card reads
      kern::log("<4>%s: Too much work at interrupt, status %#2.2x\n", device->name, interrupts);
    }
    // Clears what is left after the last round, so the same causes don't interrupt again at once.
    write(device, INTERRUPTS, ALL_INTERRUPTS);
  }
  // False says that the chip had reported nothing, so on a shared line the interrupt was another
  // device's.
  return rounds > 0;
}

void ei_poll(NetDevice* device) {
  // Does the handler's work without an interrupt. The line is off meanwhile, so the real handler
  // doesn't run for this device at the same time.
  kern::disable_irq(device->irq);
  ei_interrupt(device->irq, device);
  kern::enable_irq(device->irq);
}

// Nothing to set up or undo here: the state belongs to the devices that __alloc_ei_netdev makes.
int init_module() { return 0; }
void cleanup_module() {}

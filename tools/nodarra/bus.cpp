/*
 * Controls tape decks on an IEEE 1394 bus with AV/C commands, which are written to a register of
 * the deck and answered by a separate message. A transaction starts listening, sends with repeats,
 * and runs the bus library's event loop until the handler has stored an answer or the time is up.
 * The answer lies in one buffer shared by the whole file, so exchanges can't overlap, and a
 * returned pointer holds its content only until the next exchange. Numbers are in host order for
 * the callers and turned into bus order for the wire. The functions for the deck's buttons mostly
 * ask for the tape's state first, then send one command and don't wait for its answer.
 */
#include "tools/nodarra/bus.h"

#include <arpa/inet.h>
#include <poll.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <cerrno>
#include <chrono>
#include <cstdarg>
#include <cstdio>
#include <cstring>
#include <vector>

#include "tools/common/program.h"

namespace {

using namespace std::chrono_literals;

constexpr nodeaddr_t FCP_COMMAND = CSR_BASE + 0xB00;
constexpr int ATTEMPTS = 20;
// For a whole exchange, interim answers included.
constexpr auto LONGEST_ANSWER = 100ms;
// All bits set. Its operation byte is 0xFF, which state_of() finds equal to neither playing nor
// recording.
constexpr quadlet_t NOT_SENT = -1;

/// Commands to tape recorder 0.
enum Transport : quadlet_t {
  // The third byte is the operation and the last one its mode. The deck reports its state in the
  // same form: 0xC3 with 0x75 is normal play, 0xC3 with 0x7D paused play.
  RECORD = 0x0020C275,
  RECORD_PAUSE = 0x0020C27D,
  PLAY_FORWARD = 0x0020C375,
  PLAY_FORWARD_PAUSE = 0x0020C37D,
  PLAY_SLOWEST_FORWARD = 0x0020C331,
  PLAY_FASTEST_FORWARD = 0x0020C33F,
  PLAY_FASTEST_REVERSE = 0x0020C34F,
  WIND_STOP = 0x0020C460,
  WIND_REWIND = 0x0020C465,
  WIND_FAST_FORWARD = 0x0020C475,
  LOAD_MEDIUM_EJECT = 0x0020C160,
};

int8_t debug_level = 0;

/// The latest answer, in bus order until its exchange has ended. All zero: none has come.
std::array<quadlet_t, 128> fcp_response;
size_t fcp_length;  ///< in bytes
/// Who is asked. An answer of another node comes too late for its own exchange.
phyid_t fcp_node;

template <typename Transfer, typename MayRepeat>
int cooked(raw1394handle_t handle, const char* failure, Transfer transfer, MayRepeat may_repeat) {
  for (int attempt = 1;; ++attempt) {
    const int result = transfer();
    if (result >= 0) return result;
    // Kept at once, because the calls below may change errno. It is put back before the return, so
    // the caller finds the reason of the failure.
    const int error = errno;
    const raw1394_errcode_t code = raw1394_get_errcode(handle);
    debug(2, "Ack code: 0x%0x, Response code: 0x%0x\n", code >> 16, code & 0xF);
    // Only EAGAIN is worth another try. With 20 attempts and 10 ms between them, the pauses add up
    // to at most 190 ms.
    if (error != EAGAIN || attempt == ATTEMPTS || !may_repeat()) {
      std::fprintf(stderr, "%s%s\n", failure, std::strerror(error));
      errno = error;
      return result;
    }
    usleep(10'000);
  }
}

// Called by the library from within its event loop, not from another thread.
int avc_fcp_handler(raw1394handle_t, nodeid_t source, int response, size_t length,
                    unsigned char* data) {
  // The low six bits are the node; the rest of the ID names the bus.
  const int node = source & 0x3F;
  debug(3, "fcp_response: got fcp %s from node %d of %d bytes:", response ? "response" : "command",
        node, static_cast<int>(length));
  for (const unsigned char byte : std::span(data, length)) debug(3, " %02x", byte);
  debug(3, "\n");
  // Leaves out commands that reach this node as well as answers of nodes that weren't asked.
  if (response && node == fcp_node) {
    // An answer longer than the buffer's 512 bytes is cut.
    fcp_length = std::min(length, sizeof fcp_response);
    std::memcpy(fcp_response.data(), data, fcp_length);
  }
  return 0;
}

// Has to come before the sending: clearing the buffer later could wipe out an answer that is
// already there.
void init_avc_response_handler(raw1394handle_t handle, phyid_t id) {
  fcp_response = {};
  fcp_length = 0;
  fcp_node = id;
  raw1394_set_fcp_handler(handle, avc_fcp_handler);
  raw1394_start_fcp_listen(handle);
}

void stop_avc_response_handler(raw1394handle_t handle) { raw1394_stop_fcp_listen(handle); }

// Takes the low half of the first byte: 0x0920C375 gives 9. The result is also 0 while the buffer
// is empty, which is how "no answer" is recognised.
int response_code(quadlet_t response) { return response >> 24 & 0xF; }

void wait_for_answer(raw1394handle_t handle) {
  constexpr int INTERIM = 0xF;
  const auto end = std::chrono::steady_clock::now() + LONGEST_ANSWER;
  while (true) {
    // Looks before it waits, since the answer may have arrived during the sending.
    const int code = response_code(ntohl(fcp_response[0]));
    if (code != 0 && code != INTERIM) return;
    if (code == INTERIM) std::fputs("INTERIM\n", stderr);
    // An interim answer only announces the real one. Clearing it keeps it from being counted again
    // and leaves zero, the sign for no answer, if nothing more comes.
    fcp_response = {};
    // What has come counts, also when this program was held up and looks too late.
    const auto left = std::max(
        std::chrono::ceil<std::chrono::milliseconds>(end - std::chrono::steady_clock::now()), 0ms);
    pollfd events = {.fd = raw1394_get_fd(handle), .events = POLLIN, .revents = 0};
    if (poll(&events, 1, left.count()) <= 0) return;
    // May handle some other event of the bus, so the loop checks again what is in the buffer.
    raw1394_loop_iterate(handle);
  }
}

/// Answers whether the command was sent.
template <typename Send>
bool exchange(raw1394handle_t handle, phyid_t id, int retries, Send send) {
  init_avc_response_handler(handle, id);
  bool sent;
  // `retries` counts the repeats after the first try: 3 allows four sends. Each of them may
  // already contain the repeats of cooked().
  while (!(sent = send() >= 0)) {
    std::fputs("send oops\n", stderr);
    usleep(10);
    if (--retries < 0) break;
  }
  if (sent) wait_for_answer(handle);
  // Stops listening after a failure too. The answer stays in the buffer for the caller.
  stop_avc_response_handler(handle);
  return sent;
}

int send_avc_command_block(raw1394handle_t handle, phyid_t id, std::span<const quadlet_t> command) {
  debug(3, "send_avc_command_block: ");
  for (const quadlet_t quadlet : command) debug(3, " 0x%08X", quadlet);
  debug(3, "\n");
  // A copy, because the conversion to bus order works in place and the caller's command must stay
  // as it is.
  std::vector<quadlet_t> frame(command.begin(), command.end());
  htonl_block(frame);
  return cooked1394_write(handle, node_address(id), FCP_COMMAND, command.size_bytes(),
                          frame.data());
}

/// What "Open" and "Close" have in common.
int descriptor_command(const char* name, const char* indent, raw1394handle_t handle, phyid_t id,
                       quadlet_t ctype, quadlet_t subunit, std::span<const uint8_t> identifier,
                       quadlet_t subfunction) {
  std::fprintf(stderr,
               "%s descriptor: ctype: 0x%08X, subunit:0x%08X,\n%sdescriptor_identifier:", name,
               ctype, subunit, indent);
  for (const uint8_t byte : identifier) std::fprintf(stderr, " 0x%02X", byte);
  std::fputs("\n", stderr);
  // Only identifiers of one byte fit into the command built below.
  if (identifier.size() != 1) {
    std::fputs("Unimplemented.\n", stderr);
    return -1;
  }
  // The parts have to be in their final bit positions already. Type 0x01000000, subunit 0x00200000
  // and identifier 0x80 make 0x01200880.
  const quadlet_t command[] = {ctype | subunit | 0x800 | identifier[0], subfunction};
  const quadlet_t* response = avc_transaction_block(handle, id, command, 3);
  if (!response) return -1;
  std::fprintf(stderr, "%s descriptor response: 0x%08X.\n", name, response[0]);
  // Says that an answer came, not that the deck accepted the command.
  return 0;
}

/// The last byte of the tape's state when its operation is `opcode`, else 0.
int state_of(raw1394handle_t handle, phyid_t id, quadlet_t opcode) {
  const quadlet_t state = avc_transaction(handle, id, TRANSPORT_STATE, 4);
  // An answer of 0x0920C375 gives 0x75 when asked for 0xC3 and 0 when asked for 0xC2. A deck that
  // doesn't answer also counts as 0.
  return (state >> 8 & 0xFF) == opcode ? state & 0xFF : 0;
}

/// Asks the deck for its state and sends the command that `choose` makes of it. A bus reset in
/// between may have given the ID to another deck, which must not start to record.
template <typename Choose>
void send_chosen(raw1394handle_t handle, phyid_t id, Choose choose) {
  // Read before the question is asked, so a reset during the question also drops the command.
  const unsigned generation = raw1394_get_generation(handle);
  const quadlet_t command = choose();
  if (raw1394_get_generation(handle) == generation) send_avc_command(handle, id, command);
}

}  // namespace

void fatal(const char* message) { fail("Error: %s\n", message); }

void set_debug_level(int8_t level) {
  debug_level = level;
  std::fprintf(stderr, "Setting Debug level: %i\n", level);
}

void debug(int level, const char* format, ...) {
  // A message appears only when the set level is higher than its own: one of level 2 needs 3.
  if (debug_level <= level) return;
  va_list arguments;
  va_start(arguments, format);
  std::vfprintf(stderr, format, arguments);
  va_end(arguments);
}

int cooked1394_read(raw1394handle_t handle, nodeid_t node, nodeaddr_t offset, size_t length,
                    quadlet_t* buffer) {
  // Repeated even after a bus reset, unlike a write, as reading gives no orders to a node.
  return cooked(
      handle, "Error while reading from IEEE1394: ",
      [&] { return raw1394_read(handle, node, offset, length, buffer); }, [] { return true; });
}

int cooked1394_write(raw1394handle_t handle, nodeid_t node, nodeaddr_t offset, size_t length,
                     quadlet_t* buffer) {
  // After a reset the same number may belong to another node, so a write that failed is then given
  // up instead of repeated.
  const unsigned generation = raw1394_get_generation(handle);
  return cooked(
      handle, "Error while writing to IEEE1394: ",
      [&] { return raw1394_write(handle, node, offset, length, buffer); },
      [&] { return raw1394_get_generation(handle) == generation; });
}

void ntohl_block(std::span<quadlet_t> quadlets) {
  for (quadlet_t& quadlet : quadlets) quadlet = ntohl(quadlet);
}

void htonl_block(std::span<quadlet_t> quadlets) {
  for (quadlet_t& quadlet : quadlets) quadlet = htonl(quadlet);
}

// The result tells only whether the write succeeded; the deck's answer isn't waited for.
int send_avc_command(raw1394handle_t handle, phyid_t id, quadlet_t command) {
  debug(3, "AV/C request: node: %i, Command: 0x%08x\n", id, command);
  quadlet_t frame = htonl(command);
  return cooked1394_write(handle, node_address(id), FCP_COMMAND, sizeof frame, &frame);
}

quadlet_t avc_transaction(raw1394handle_t handle, phyid_t id, quadlet_t command, int retries) {
  const bool sent =
      exchange(handle, id, retries, [&] { return send_avc_command(handle, id, command); });
  // Three outcomes: NOT_SENT, 0 when no final answer came in time, or the first four bytes of the
  // answer.
  return sent ? ntohl(fcp_response[0]) : NOT_SENT;
}

const quadlet_t* avc_transaction_block(raw1394handle_t handle, phyid_t id,
                                       std::span<const quadlet_t> command, int retries) {
  const bool sent =
      exchange(handle, id, retries, [&] { return send_avc_command_block(handle, id, command); });
  // An answer shorter than its command counts as none, so callers may read as many quadlets as
  // they sent. The check also keeps the conversion below within the buffer.
  if (!sent || fcp_response[0] == 0 || fcp_length < command.size_bytes()) return nullptr;
  // What lies beyond the command's length stays in bus order.
  ntohl_block(std::span(fcp_response).first(command.size()));
  return fcp_response.data();
}

const quadlet_t* avc_unit_info(raw1394handle_t handle, phyid_t id) {
  const quadlet_t command[] = {0x01FF30FF, 0xFFFFFFFF};
  const quadlet_t* response = avc_transaction_block(handle, id, command, 3);
  if (response) {
    std::fprintf(stderr, "avc_unit_info: 0x%08X 0x%08X\n", response[0], response[1]);
  }
  return response;
}

int avc_subunit_info(raw1394handle_t handle, phyid_t id, std::span<quadlet_t, 8> table) {
  for (quadlet_t page = 0; page < table.size(); ++page) {
    // The page number goes into the upper half of the last byte: page 2 asks with 0x01FF3127.
    const quadlet_t command[] = {0x01FF3107 | page << 4, 0xFFFFFFFF};
    const quadlet_t* response = avc_transaction_block(handle, id, command, 3);
    if (!response) return -1;
    // Copied at once, because the next page overwrites the buffer. If a page fails, the earlier
    // ones stay in the table and the later ones aren't touched.
    table[page] = response[1];
  }
  return 0;
}

int avc_open_descriptor(raw1394handle_t handle, phyid_t id, quadlet_t ctype, quadlet_t subunit,
                        std::span<const uint8_t> identifier, bool write) {
  constexpr quadlet_t STATUS = 0x01000000;
  // For a status request `write` has no effect.
  const quadlet_t subfunction = ctype == STATUS ? 0xFF00FFFF : write ? 0x03000000 : 0x01000000;
  return descriptor_command("Open", "     ", handle, id, ctype, subunit, identifier, subfunction);
}

int avc_close_descriptor(raw1394handle_t handle, phyid_t id, quadlet_t ctype, quadlet_t subunit,
                         std::span<const uint8_t> identifier) {
  return descriptor_command("Close", "      ", handle, id, ctype, subunit, identifier, 0);
}

const quadlet_t* avc_read_descriptor(raw1394handle_t handle, phyid_t id, quadlet_t ctype_subunit,
                                     std::span<const uint8_t> identifier) {
  if (identifier.size() != 1) {
    std::fputs("Unimplemented.\n", stderr);
    return nullptr;
  }
  // With three quadlets sent, an answer of less than 12 bytes gives null.
  const quadlet_t command[] = {ctype_subunit | 0x900 | identifier[0], 0xFF000000, 0};
  return avc_transaction_block(handle, id, command, 3);
}

void avc_test_descriptors(raw1394handle_t handle, phyid_t id, quadlet_t ctype, quadlet_t subunit) {
  constexpr int IMPLEMENTED = 0xC;
  std::fputs("*** Test descriptors ***\n", stderr);
  std::vector<int> known;
  // Each number costs an exchange of up to 100 ms, so a deck that stays silent takes about 26
  // seconds. The hits are printed afterwards, since the exchanges may write messages of their own.
  for (int i = 0; i < 256; ++i) {
    const quadlet_t response = avc_transaction(handle, id, ctype | subunit | 0x02000800 | i, 4);
    if (response_code(response) == IMPLEMENTED) known.push_back(i);
  }
  std::fputs("Unit Descriptors:", stderr);
  for (const int i : known) std::fprintf(stderr, " 0x02%X", i);
  std::fputs("\n", stderr);
}

const char* decode_response(quadlet_t response) {
  constexpr const char* TEXTS[] = {"NOT IMPLEMENTED",      "ACCEPTED", "REJECTED", "IN TRANSITION",
                                   "IMPLEMENTED / STABLE", "CHANGED",  "huh?",     "INTERIM"};
  // Answers use the codes 8 to 15: 9 is "ACCEPTED" and 0xC "IMPLEMENTED / STABLE". Lower codes
  // belong to no answer.
  const int code = response_code(response);
  return code >= 8 ? TEXTS[code - 8] : "huh?";
}

const char* avc_decode_vcr_response(quadlet_t response) {
  if (response == 0) return "OK";
  const int mode = response & 0xFF;
  switch (response >> 8 & 0xFF) {
    case 0xC1:
      return "Loading Medium";
    case 0xC2:
      return "Recording";
    case 0xC3:
      // The ranges are tested first; modes outside them, such as 0x75, end up as plain "Playing".
      if (mode >= 0x39 && mode <= 0x3F) return "Playing Fast Forward";
      if (mode >= 0x49 && mode <= 0x4F) return "Playing Reverse";
      return mode == 0x7D ? "Playing Paused" : "Playing";
    case 0xC4:
      switch (mode) {
        case 0x45:
          return "Winding backward at incredible speed";
        case 0x60:
          return "Winding stopped";
        case 0x65:
          return "Winding reverse";
        case 0x75:
          return "Winding forward";
        default:
          return "Winding";
      }
    default:
      return "Unknown";
  }
}

// Gives the mode and not just yes or no, so that callers can tell 0x75 from 0x7D. 0 means not
// playing, or no answer.
int isPlaying(raw1394handle_t handle, phyid_t id) { return state_of(handle, id, 0xC3); }

int isRecording(raw1394handle_t handle, phyid_t id) { return state_of(handle, id, 0xC2); }

void avc_play(raw1394handle_t handle, phyid_t id) {
  // A second press during normal play changes to slow motion, and the next one back to normal
  // speed.
  send_chosen(handle, id,
              [&] { return isPlaying(handle, id) == 0x75 ? PLAY_SLOWEST_FORWARD : PLAY_FORWARD; });
}

void avc_stop(raw1394handle_t handle, phyid_t id) { send_avc_command(handle, id, WIND_STOP); }

void avc_pause(raw1394handle_t handle, phyid_t id) {
  send_chosen(handle, id, [&] {
    // Recording is asked about first, so that a pause during a recording continues it later and
    // doesn't turn it into playback. A deck that does neither gets the command for paused play.
    if (const int how = isRecording(handle, id)) return how == 0x7D ? RECORD : RECORD_PAUSE;
    return isPlaying(handle, id) == 0x7D ? PLAY_FORWARD : PLAY_FORWARD_PAUSE;
  });
}

void avc_forward(raw1394handle_t handle, phyid_t id) {
  // While the tape plays, it goes on playing at the highest speed; otherwise it is wound, also
  // when the deck didn't answer.
  send_chosen(handle, id,
              [&] { return isPlaying(handle, id) ? PLAY_FASTEST_FORWARD : WIND_FAST_FORWARD; });
}

void avc_rewind(raw1394handle_t handle, phyid_t id) {
  send_chosen(handle, id,
              [&] { return isPlaying(handle, id) ? PLAY_FASTEST_REVERSE : WIND_REWIND; });
}

void avc_record(raw1394handle_t handle, phyid_t id) { send_avc_command(handle, id, RECORD); }

void avc_eject(raw1394handle_t handle, phyid_t id) {
  send_avc_command(handle, id, LOAD_MEDIUM_EJECT);
}

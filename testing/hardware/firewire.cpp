// A FireWire bus for programs that use libraw1394: the library's functions that they need. The file
// FIREWIRE_BUS says what is on it, a line each, all numbers hexadecimal:
//   selfid PACKET...              what the nodes have sent after the bus reset, in their order
//   local NODE                    this computer; without it the last node
//   memory NODE OFFSET VALUE...   quadlets, or texts in quotes; OFFSET from where registers begin
//   answer NODE COMMAND FRAME...  an answer to FCP commands that begin with this quadlet; several
//                                 lines are several answers to each
//   deck NODE                     it answers other commands as a tape deck, else with silence
//   busy NODE [OFFSET]            it refuses all that goes to its registers from there on
// A change of the file is a bus reset. What is written to nodes goes to FIREWIRE_BUS.log, too.
// Without a file there are a tape deck, a disk and this computer.

#include <arpa/inet.h>
#include <libraw1394/raw1394.h>
#include <poll.h>
#include <sys/eventfd.h>
#include <sys/stat.h>

#include <algorithm>
#include <array>
#include <cerrno>
#include <cstdlib>
#include <cstring>
#include <deque>
#include <fstream>
#include <iomanip>
#include <map>
#include <sstream>
#include <string>
#include <tuple>
#include <utility>
#include <vector>

namespace {

// Addresses on the bus are absolute. `memory` and the other three constants count from kRegisters.
constexpr nodeaddr_t kRegisters = 0xFFFFF0000000, kCycleTime = 0x200, kFcpCommand = 0xB00,
                     kTopologyMap = 0x1000;

constexpr char kThreeNodes[] = R"(
selfid 807f0080 817f8490 827f88f6
deck 0
memory 0 400 04040000 "1394" 60642000 0200a501 00000007
memory 0 414 00040000 030200a5 0c0083c0 81000005 d1000001
memory 0 428 00020000 1200a02d 13010001
memory 0 434 00050000 0 0 "DV Tape Deck"
memory 1 400 04040000 "1394" 00ff8000 0200a502 00000012
memory 1 414 00040000 030200a5 0c0083c0 81000005 d1000001
memory 1 428 00020000 1200609e 13010483
memory 1 434 00050000 0 0 "Disk 250 GB"
memory 2 400 04040000 "1394" e0648000 0200a503 00000001
memory 2 414 00020000 030200a5 0c0083c0
)";

struct Answer {
  quadlet_t command;
  std::vector<quadlet_t> frame;
};

// Keys of `memory` are offsets from kRegisters, and its values are in host order. The two entries
// at the start make these registers readable on a node that no line describes. A `busy_from` of -1
// is the greatest offset there is, so that no register is refused.
struct Node {
  std::map<nodeaddr_t, quadlet_t> memory = {{0, 0}, {kCycleTime, 0}};
  std::vector<Answer> answers;
  bool deck = false;
  nodeaddr_t busy_from = -1;
  quadlet_t transport = 0xC460;  // the tape stands still
};

// An address has six bits for the node, hence 64 places. Lines may fill places from `count` on,
// but `Reach` finds no node there.
struct Bus {
  size_t count = 0, local = 0;
  std::array<Node, 64> nodes;
};

// Reads to the end of the line, or to a word that is neither a text nor a number. Numbers are
// hexadecimal because `ReadBus` has set that on the stream.
std::vector<quadlet_t> ReadQuadlets(std::istream& line) {
  std::vector<quadlet_t> quadlets;
  while ((line >> std::ws).good()) {
    if (line.peek() == '"') {
      std::string text;
      line >> std::quoted(text);
      // Filled up with zeros to whole quadlets: the 11 characters of "Disk 250 GB" become 12, so
      // three quadlets.
      text.resize((text.size() + 3) / 4 * 4);
      for (size_t at = 0; at < text.size(); at += 4) {
        quadlet_t quadlet;
        std::memcpy(&quadlet, &text[at], 4);
        // The first character gets the highest byte: "1394" becomes 31333934.
        quadlets.push_back(ntohl(quadlet));
      }
    } else if (quadlet_t quadlet; line >> quadlet) {
      quadlets.push_back(quadlet);
    }
  }
  return quadlets;
}

Bus ReadBus(std::istream& file) {
  Bus bus;
  std::vector<quadlet_t> self_ids;
  // No node has this number, so without a `local` line the minimum below gives the last one.
  size_t local = bus.nodes.size();
  for (std::string text; std::getline(file, text);) {
    std::istringstream line(text);
    std::string what;
    line >> std::hex >> what;
    if (what == "selfid") {
      for (const quadlet_t packet : ReadQuadlets(line)) self_ids.push_back(packet);
      continue;
    }
    size_t id = 0;
    line >> id;
    Node& node = bus.nodes[id % bus.nodes.size()];
    if (what == "local") {
      local = id;
    } else if (what == "memory") {
      nodeaddr_t offset = 0;
      line >> offset;
      for (const quadlet_t quadlet : ReadQuadlets(line)) {
        node.memory[offset] = quadlet;
        offset += 4;
      }
    } else if (what == "answer") {
      quadlet_t command = 0;
      line >> command;
      node.answers.push_back({command, ReadQuadlets(line)});
    } else if (what == "deck") {
      node.deck = true;
    } else if (what == "busy") {
      // At the end of the line nothing is read, and -1 would stay.
      if (!(line >> node.busy_from)) node.busy_from = 0;
    }
  }
  constexpr quadlet_t kExtended = 1 << 23;
  // An extended packet continues that of a node, and so adds none. At least one node is there, or
  // `count - 1` would wrap; at most 63, because on IEEE 1394 the last number addresses them all.
  // The three packets of kThreeNodes lack bit 23, so `count` is 3 and `local` 2.
  bus.count = std::ranges::count_if(self_ids, [](quadlet_t id) { return !(id & kExtended); });
  bus.count = std::clamp<size_t>(bus.count, 1, bus.nodes.size() - 1);
  bus.local = std::min(local, bus.count - 1);

  // Where a line above has given it another content, that stays.
  std::map<nodeaddr_t, quadlet_t>& memory = bus.nodes[bus.local].memory;
  const auto quadlets = static_cast<quadlet_t>(self_ids.size());
  // The upper half counts the quadlets that follow. With three packets this is 00050000; then come
  // the 1, 00030003 for nodes and packets, and the packets.
  memory.emplace(kTopologyMap, (quadlets + 2) << 16);
  memory.emplace(kTopologyMap + 4, 1);
  memory.emplace(kTopologyMap + 8, static_cast<quadlet_t>(bus.count) << 16 | quadlets);
  for (quadlet_t i = 0; i < quadlets; ++i) {
    memory.emplace(kTopologyMap + 12 + 4 * i, self_ids[i]);
  }
  return bus;
}

/// What a tape deck says to a command.
std::vector<quadlet_t> DeckAnswer(Node& deck, const std::vector<quadlet_t>& command) {
  constexpr quadlet_t kNotImplemented = 0x08000000, kAccepted = 0x09000000, kStable = 0x0C000000;
  std::vector<quadlet_t> answer = command;
  // The first byte makes room for the kind of answer; the rest of the command goes back as it
  // came.
  answer[0] &= 0x00FFFFFF;
  const quadlet_t operation = command[0] >> 8 & 0xFF;
  if (command[0] >> 16 == 0x0020 && operation >= 0xC1 && operation <= 0xC4) {
    // Kept for the next question: after 0020C375, which gets 0920C375, the question 0120D07F gets
    // 0C20C375.
    deck.transport = command[0] & 0xFFFF;
    answer[0] |= kAccepted;
  } else if (command[0] == 0x0120D07F) {
    answer[0] = kStable | 0x200000 | deck.transport;
  } else if ((command[0] & 0xFFFFFF8F) == 0x01FF3107 && command.size() == 2) {
    // Three bits of the command are free here, which makes eight commands. 01FF3107 gets a second
    // quadlet of its own; the others get theirs back.
    answer[0] |= kStable;
    if (command[0] == 0x01FF3107) answer[1] = 0x20FFFFFF;
  } else {
    answer[0] |= kNotImplemented;
  }
  return answer;
}

}  // namespace

struct raw1394_handle {
  using FileState = std::tuple<ino_t, off_t, time_t, long>;

  const char* const path = std::getenv("FIREWIRE_BUS");
  FileState file_state = {};
  Bus bus;
  // `bus_generation` counts the resets; `generation` is the last one that the program has taken
  // note of.
  unsigned bus_generation = 0, generation = 0;
  bool reset_is_pending = false, listens = false;
  raw1394_errcode_t error = 0;
  bus_reset_handler_t on_reset = nullptr;
  fcp_handler_t on_fcp = nullptr;
  struct Frame {
    nodeid_t source;
    std::vector<quadlet_t> quadlets;  // in bus order
  };
  std::deque<Frame> frames;
  // A semaphore with one count for each waiting frame, so a program that polls it is woken as long
  // as there are some.
  const int events = eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK | EFD_SEMAPHORE);

  raw1394_handle() {
    // Notes the state before the file is read, so the first request doesn't report a reset, but a
    // change in between does.
    FileHasChanged();
    Reset();
    generation = bus_generation;
  }

  // Builds the bus anew, so what was written to its nodes is lost. A file that can't be read gives
  // one node, this computer.
  void Reset() {
    if (path) {
      std::ifstream file(path);
      bus = ReadBus(file);
    } else {
      std::istringstream text(kThreeNodes);
      bus = ReadBus(text);
    }
    ++bus_generation;
  }

  bool FileHasChanged() {
    struct stat now;
    if (!path || stat(path, &now) != 0) return false;
    const FileState state = {now.st_ino, now.st_size, now.st_mtim.tv_sec, now.st_mtim.tv_nsec};
    return std::exchange(file_state, state) != state;
  }

  /// Tells the program about a reset that it doesn't know of.
  bool DeliverReset() {
    if (FileHasChanged()) {
      Reset();
      reset_is_pending = true;
    }
    if (!reset_is_pending) return false;
    // Cleared before the handler runs, which may send requests itself: `Reach` would come back
    // here and call it again.
    reset_is_pending = false;
    if (on_reset) {
      on_reset(this, bus_generation);
    } else {
      generation = bus_generation;
    }
    return true;
  }

  int Fail(int number, int acknowledge, int response) {
    error = raw1394_make_errcode(acknowledge, response);
    errno = number;
    return -1;
  }

  /// The node that a packet reaches. Null, with the error set, when there is none.
  Node* Reach(nodeid_t address, nodeaddr_t offset) {
    constexpr int kAckBusy = 4, kAckMissing = 16;
    const size_t id = address & 0x3F;
    // A reset is told first, and the request fails with EAGAIN, so the program can try again on
    // the new bus. With `busy 1 b00`, node 1 refuses commands, but its registers at 400 can be
    // read.
    if (DeliverReset() || (id < bus.count && offset - kRegisters >= bus.nodes[id].busy_from)) {
      Fail(EAGAIN, kAckBusy, 0);
      return nullptr;
    }
    if (id >= bus.count) {
      Fail(EIO, kAckMissing, 0);
      return nullptr;
    }
    return &bus.nodes[id];
  }

  // Takes the address as the program gave it: a command to node 0 is logged as `write 0
  // fffff0000b00 0020c375`.
  void Log(nodeid_t node, nodeaddr_t offset, const std::vector<quadlet_t>& quadlets) const {
    if (!path) return;
    std::ofstream log(std::string(path) + ".log", std::ios::app);
    log << std::hex << std::setfill('0') << "write " << (node & 0x3F) << ' ' << offset;
    for (const quadlet_t quadlet : quadlets) log << ' ' << std::setw(8) << quadlet;
    log << '\n';
  }

  void Send(nodeid_t source, std::vector<quadlet_t> frame) {
    if (!listens) return;
    for (quadlet_t& quadlet : frame) quadlet = htonl(quadlet);
    frames.push_back({source, std::move(frame)});
    eventfd_write(events, 1);
  }

  void TakeCommand(nodeid_t address, Node& node, const std::vector<quadlet_t>& command) {
    bool answered = false;
    // This doesn't end at the first match, so several lines give several answers. The deck speaks
    // when no line did.
    for (const Answer& answer : node.answers) {
      if (answer.command != command[0]) continue;
      Send(address, answer.frame);
      answered = true;
    }
    if (!answered && node.deck) Send(address, DeckAnswer(node, command));
  }
};

extern "C" {

raw1394handle_t raw1394_new_handle() {
  static raw1394_handle handle;
  return &handle;
}

int raw1394_set_port(raw1394handle_t, int port) {
  if (port == 0) return 0;
  errno = EINVAL;
  return -1;
}

int raw1394_get_fd(raw1394handle_t handle) { return handle->events; }
int raw1394_get_nodecount(raw1394handle_t handle) { return handle->bus.count; }
// The upper ten bits mean the local bus: node 2 is FFC2.
nodeid_t raw1394_get_local_id(raw1394handle_t handle) { return 0xFFC0 | handle->bus.local; }
unsigned raw1394_get_generation(raw1394handle_t handle) { return handle->generation; }
raw1394_errcode_t raw1394_get_errcode(raw1394handle_t handle) { return handle->error; }

void raw1394_update_generation(raw1394handle_t handle, unsigned generation) {
  handle->generation = generation;
}

bus_reset_handler_t raw1394_set_bus_reset_handler(raw1394handle_t handle,
                                                  bus_reset_handler_t handler) {
  return std::exchange(handle->on_reset, handler);
}

fcp_handler_t raw1394_set_fcp_handler(raw1394handle_t handle, fcp_handler_t handler) {
  return std::exchange(handle->on_fcp, handler);
}

int raw1394_reset_bus(raw1394handle_t handle) {
  handle->Reset();
  // The handler isn't called from here, but at the next request or loop.
  handle->reset_is_pending = true;
  return 0;
}

int raw1394_start_fcp_listen(raw1394handle_t handle) {
  handle->listens = true;
  return 0;
}

int raw1394_stop_fcp_listen(raw1394handle_t handle) {
  handle->listens = false;
  return 0;
}

int raw1394_read(raw1394handle_t handle, nodeid_t address, nodeaddr_t offset, size_t length,
                 quadlet_t* buffer) {
  constexpr int kAckPending = 2;
  Node* const node = handle->Reach(address, offset);
  if (!node) return -1;
  std::vector<quadlet_t> quadlets;
  for (size_t at = 0; at < length; at += 4) {
    const auto found = node->memory.find(offset - kRegisters + at);
    if (found == node->memory.end()) {
      // One missing quadlet fails the whole read, and `buffer` stays as it was.
      return handle->Fail(EINVAL, kAckPending, RAW1394_RCODE_ADDRESS_ERROR);
    }
    quadlets.push_back(htonl(found->second));
  }
  std::memcpy(buffer, quadlets.data(), length);
  return 0;
}

int raw1394_write(raw1394handle_t handle, nodeid_t address, nodeaddr_t offset, size_t length,
                  quadlet_t* data) {
  Node* const node = handle->Reach(address, offset);
  if (!node) return -1;
  std::vector<quadlet_t> quadlets(data, data + length / 4);
  for (quadlet_t& quadlet : quadlets) quadlet = ntohl(quadlet);
  handle->Log(address, offset, quadlets);
  offset -= kRegisters;
  if (offset == kFcpCommand) {
    handle->TakeCommand(address, *node, quadlets);
  } else {
    // Writing makes a register that no line has named, and it can be read from then on.
    for (size_t i = 0; i < quadlets.size(); ++i) node->memory[offset + 4 * i] = quadlets[i];
  }
  return 0;
}

int raw1394_loop_iterate(raw1394handle_t handle) {
  while (handle->frames.empty()) {
    if (handle->DeliverReset()) return 0;
    pollfd event = {handle->events, POLLIN, 0};
    poll(&event, 1, 10);  // nobody tells when the file changes
  }
  eventfd_t taken;
  eventfd_read(handle->events, &taken);
  // Out of the queue before the handler runs, since its requests may add frames to it.
  raw1394_handle::Frame frame = std::move(handle->frames.front());
  handle->frames.pop_front();
  if (!handle->on_fcp) return 0;
  return handle->on_fcp(handle, frame.source, 1, 4 * frame.quadlets.size(),
                        reinterpret_cast<unsigned char*>(frame.quadlets.data()));
}

}  // extern "C"

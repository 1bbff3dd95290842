// The SCSI mid-layer. Drivers are called from processes; what they finish is noted at once and
// handled by the next process that runs, since they may hold locks of theirs.

#include "drivers/kern/scsi.h"

#include <algorithm>
#include <array>
#include <cerrno>
#include <cstring>
#include <deque>
#include <list>
#include <memory>
#include <random>
#include <utility>

#include "drivers/kern/internal.h"
#include "drivers/kern/machine.h"
#include "drivers/kern/time.h"

namespace kern {

struct BlockDevice {
  ScsiDevice* device;
};

namespace {

constexpr uint32_t SECTOR = 512, TIME_OUT = 30000, LAST_TIME_OUT = 120000;  // ms
constexpr uint32_t CHECK_CONDITION = 2, NO_CONNECT = 1u << 16, HOST_TIME_OUT = 3u << 16;
constexpr int MOST_TRIES = 6;
constexpr unsigned DEFAULT_MAX_SECTORS = 1024;
constexpr size_t REMEMBERED = 4096;

struct Host;

/// One sending of a command. It is never reused, so that a late `done` is known for what it is.
struct Request {
  ScsiCommand command{};
  std::vector<std::unique_ptr<uint8_t[]>> pieces;  ///< of the data, each of its own size
  std::vector<Segment> segments;
  std::function<void(Request&)> finish;
  Timer timer;
  enum State {
    WAITING,
    SENT,
    DONE,       ///< the driver has said so
    TIMED_OUT,  ///< and may still be at it
    GIVEN_UP,   ///< no error handler could end it: it ends with the driver's `done`
    LOST,       ///< that never came either. The device may still write to its memory
    ENDED,
    FORGOTTEN  ///< ended without the driver; a late `done` may still come
  } state = WAITING;
  bool came_late = false;  ///< `done` after the time-out
};

/// A disk or another device, as the mid-layer knows it.
struct Unit : ScsiDevice {
  int running = 0;
  bool is_dead = false;  ///< it has lost a command, and ended none since: others fail at once
};

struct Host : ScsiHost {
  SpinLock own_lock;
  std::unique_ptr<uint8_t[]> driver_data;
  std::list<std::unique_ptr<Unit>> units, absent_units;
  std::list<std::unique_ptr<Request>> requests;  ///< not ended yet
  std::deque<std::unique_ptr<Request>> past;     ///< for drivers that finish one twice
  std::deque<Request*> waiting;
  int running = 0;
  int dead_in_a_row = 0;  ///< units that have died since a command was ended
  bool is_added = false, is_legacy = false, works = false, recovers = false, pauses = false;
};

std::list<std::unique_ptr<Host>> hosts;
int next_host_number = 0;
uint32_t serial_number = 0;

Host& HostOf(const ScsiHost* host) { return *static_cast<Host*>(const_cast<ScsiHost*>(host)); }
Host& HostOf(const Request& request) { return HostOf(request.command.device->host); }
Unit& UnitOf(const Request& request) { return *static_cast<Unit*>(request.command.device); }
/// `command` is the first member.
Request& RequestOf(ScsiCommand* command) { return *reinterpret_cast<Request*>(command); }

void Work(Host& host);

/// Lets the next process that runs do something for a host, if that is still there.
void Start(const Host& host, void (*work)(Host&)) {
  start_process([number = host.number, work] {
    for (const auto& found : hosts) {
      if (found->number == number) return work(*found);
    }
  });
}

void WakeUp(Host& host) {
  if (std::exchange(host.works, true)) return;
  Start(host, [](Host& woken) {
    woken.works = false;
    Work(woken);
  });
}

/// What drivers call when a command is finished.
void Done(ScsiCommand* command) {
  Request& request = RequestOf(command);
  UnitOf(request).is_dead = false;
  HostOf(request).dead_in_a_row = 0;
  switch (request.state) {
    case Request::GIVEN_UP:
      request.command.result = HOST_TIME_OUT;
      [[fallthrough]];
    case Request::SENT:
      request.state = Request::DONE;
      WakeUp(HostOf(request));
      break;
    case Request::TIMED_OUT:
      request.came_late = true;
      break;
    case Request::LOST:
    case Request::FORGOTTEN:
      break;
    default:
      finding("a driver finishes command %u twice", command->serial_number);
  }
}

void End(Request& request, Request::State state = Request::ENDED) {
  Host& host = HostOf(request);
  const bool has_memory = request.state != Request::LOST;
  request.timer.stop();
  request.state = state;
  --host.running;
  --UnitOf(request).running;
  const auto finish = std::move(request.finish);
  finish(request);
  if (has_memory) request.pieces.clear();
  const auto place = std::find_if(host.requests.begin(), host.requests.end(),
                                  [&](const auto& other) { return other.get() == &request; });
  host.past.push_back(std::move(*place));
  host.requests.erase(place);
  if (host.past.size() > REMEMBERED && host.past.front()->state == Request::ENDED)
    host.past.pop_front();
}

void Send(Host& host, Request& request) {
  request.state = Request::SENT;
  request.command.serial_number = ++serial_number;
  ++host.running;
  ++UnitOf(request).running;
  if (UnitOf(request).is_dead || host.dead_in_a_row > 1) {  // then it is the host itself
    request.command.result = NO_CONNECT;
    request.state = Request::DONE;
    return WakeUp(host);
  }
  request.timer.set_up(
      [](void* context) {
        auto& late = *static_cast<Request*>(context);
        if (late.state != Request::SENT && late.state != Request::GIVEN_UP) return;
        late.state = late.state == Request::SENT ? Request::TIMED_OUT : Request::LOST;
        WakeUp(HostOf(late));
      },
      &request);
  request.timer.start(ticks() + TIME_OUT);
  int refused;
  {
    const LockedIrq locked(*host.lock);
    refused = host.host_template->queue(&request.command, Done);
  }
  if (!refused) return;
  request.timer.stop();
  request.state = Request::WAITING;
  --host.running;
  --UnitOf(request).running;
  host.waiting.push_front(&request);
  if (host.running > 0 || std::exchange(host.pauses, true)) return;
  Start(host, [](Host& pausing) {  // nothing else will wake it
    sleep_milliseconds(3);
    pausing.pauses = false;
    Work(pausing);
  });
}

void SendWaiting(Host& host) {
  for (size_t i = 0; i < host.waiting.size() && host.running < host.can_queue && !host.pauses;) {
    Request* const request = host.waiting[i];
    if (UnitOf(*request).running >= std::max(1, UnitOf(*request).queue_depth)) {
      ++i;
      continue;
    }
    host.waiting.erase(host.waiting.begin() + static_cast<ptrdiff_t>(i));
    const size_t before = host.waiting.size();
    Send(host, *request);
    if (host.waiting.size() > before) return;  // the host is busy
  }
}

std::vector<Request*> InState(Host& host, Request::State state) {
  std::vector<Request*> found;
  for (const auto& request : host.requests) {
    if (request->state == state) found.push_back(request.get());
  }
  return found;
}

/// Asks the driver's error handlers, from the mildest on, to end what took too long.
void Recover(Host& host) {
  const HostTemplate& calls = *host.host_template;
  const auto ask = [&](int (*handler)(ScsiCommand*), auto ends_too) {
    for (Request* request : InState(host, Request::TIMED_OUT)) {
      if (!handler || request->state != Request::TIMED_OUT ||
          handler(&request->command) != SCSI_SUCCESS)
        continue;
      for (const Request::State state : {Request::TIMED_OUT, Request::GIVEN_UP}) {
        for (Request* other : InState(host, state)) {
          if (!ends_too(*request, *other)) continue;
          other->command.result = HOST_TIME_OUT;
          End(*other, Request::FORGOTTEN);
        }
      }
    }
  };
  const auto same_unit = [](const Request& a, const Request& b) {
    return a.command.device == b.command.device;
  };
  const auto any = [](const Request&, const Request&) { return true; };
  ask(calls.abort, [](const Request& a, const Request& b) { return &a == &b; });
  ask(calls.device_reset, same_unit);
  ask(calls.bus_reset, any);
  ask(calls.host_reset, any);
  for (Request* request : InState(host, Request::TIMED_OUT)) {
    request->state = Request::GIVEN_UP;
    if (request->came_late) {
      Done(&request->command);
    } else {
      request->timer.start(ticks() + LAST_TIME_OUT);
    }
  }
}

void Work(Host& host) {
  for (Request* request : InState(host, Request::DONE)) End(*request);
  for (Request* request : InState(host, Request::LOST)) {
    if (!std::exchange(UnitOf(*request).is_dead, true)) ++host.dead_in_a_row;
    request->command.result = HOST_TIME_OUT;
    End(*request, Request::FORGOTTEN);
  }
  if (host.recovers) return;
  if (!InState(host, Request::TIMED_OUT).empty()) {
    if (!InState(host, Request::SENT).empty()) return;  // they end, or time out, too
    host.recovers = true;
    Recover(host);
    host.recovers = false;
    WakeUp(host);
    return;
  }
  SendWaiting(host);
}

/// How commands move their data.
Direction DirectionOf(const uint8_t* cdb, uint32_t length) {
  const uint8_t opcode = cdb[0];
  const bool writes = opcode == 0x0A || opcode == 0x2A || opcode == 0xAA;
  if (length == 0) return Direction::NONE;
  return writes ? Direction::TO_DEVICE : Direction::FROM_DEVICE;
}

/// Cuts the data into pieces of these sizes; a single one comes as a plain buffer.
Request& Add(Unit& device, const std::vector<uint8_t>& cdb, const std::vector<uint32_t>& sizes,
             std::function<void(Request&)> finish) {
  Host& host = HostOf(device.host);
  host.requests.push_back(std::make_unique<Request>());
  Request& request = *host.requests.back();
  ScsiCommand& command = request.command;
  command.device = &device;
  std::copy_n(cdb.begin(), std::min<size_t>(cdb.size(), 16), command.cdb);
  command.cdb_length = static_cast<uint8_t>(std::min<size_t>(cdb.size(), 16));
  for (const uint32_t size : sizes) {
    request.pieces.push_back(std::make_unique<uint8_t[]>(size));
    request.segments.push_back({request.pieces.back().get(), size, 0});
    command.length += size;
  }
  command.direction = DirectionOf(command.cdb, command.length);
  if (sizes.size() == 1) {
    command.buffer = request.pieces.front().get();
  } else if (!sizes.empty()) {
    command.segments = request.segments.data();
    command.segment_count = static_cast<int>(sizes.size());
  }
  request.finish = std::move(finish);
  host.waiting.push_back(&request);
  return request;
}

/// Moves the request's pieces to or from one row of bytes.
void CopyPieces(Request& request, uint8_t* bytes, bool into_request) {
  for (const Segment& segment : request.segments) {
    if (into_request) {
      std::memcpy(segment.memory, bytes, segment.length);
    } else {
      std::memcpy(bytes, segment.memory, segment.length);
    }
    bytes += segment.length;
  }
}

ScsiOutcome Execute(Unit& device, const std::vector<uint8_t>& cdb, uint32_t length) {
  ScsiOutcome outcome{};
  bool ended = false;
  const std::vector<uint32_t> sizes = length > 0 ? std::vector{length} : std::vector<uint32_t>{};
  Add(device, cdb, sizes, [&](Request& request) {
    outcome.result = request.command.result;
    outcome.sense.assign(request.command.sense, std::end(request.command.sense));
    outcome.data.resize(length);
    CopyPieces(request, outcome.data.data(), false);
    ended = true;
  });
  WakeUp(HostOf(device.host));
  sleep_until([&] { return ended; }, FOR_EVER, "a SCSI command", Place::current());
  if ((outcome.result & 0xFF) == CHECK_CONDITION && outcome.sense[0] == 0 && cdb[0] != 0x03) {
    const ScsiOutcome sense = Execute(device, {0x03, 0, 0, 0, 18, 0}, 18);
    if (sense.result == 0) std::copy(sense.data.begin(), sense.data.end(), outcome.sense.begin());
  }
  return outcome;
}

Unit* FindUnit(const ScsiAddress& address) {
  for (const auto& host : hosts) {
    if (host->number != address.host || !host->is_added) continue;
    for (const auto& device : host->units) {
      if (device->channel == address.channel && device->id == address.id &&
          device->lun == address.lun)
        return device.get();
    }
  }
  return nullptr;
}

/// A transfer of many sectors, by as many commands as the host takes.
struct BlockIo {
  Unit& device;
  bool writes;
  uint32_t sector;
  std::vector<uint8_t>& data;
  std::function<void(uint32_t)> finish;
  int open = 1;  ///< commands that aren't ended, and the one who starts them
  uint32_t error = 0;

  void Close() {
    if (--open == 0) finish(error);
  }
};

uint32_t Random(uint32_t limit) {
  static std::mt19937 random(7);
  return static_cast<uint32_t>(random() % limit);
}

/// READ or WRITE, short where that is possible and now and then where it isn't needed.
std::vector<uint8_t> MakeCdb(bool writes, uint32_t sector, uint32_t count) {
  const auto byte = [](uint32_t value, int shift) { return static_cast<uint8_t>(value >> shift); };
  if (sector + count < 0x200000 && count < 256 && Random(2) == 0) {
    return {static_cast<uint8_t>(writes ? 0x0A : 0x08),
            byte(sector, 16),
            byte(sector, 8),
            byte(sector, 0),
            byte(count, 0),
            0};
  }
  return {static_cast<uint8_t>(writes ? 0x2A : 0x28),
          0,
          byte(sector, 24),
          byte(sector, 16),
          byte(sector, 8),
          byte(sector, 0),
          0,
          byte(count, 8),
          byte(count, 0),
          0};
}

/// Pieces of uneven sizes, at most as many as the host takes.
std::vector<uint32_t> CutUnevenly(uint32_t length, int most) {
  std::vector<uint32_t> sizes;
  while (length > 0) {
    const bool is_last = static_cast<int>(sizes.size()) + 1 >= most;
    const uint32_t size = is_last ? length : std::min(length, 4 * (1 + Random(2 * PAGE_SIZE / 4)));
    sizes.push_back(size);
    length -= size;
  }
  return sizes;
}

void StartPart(const std::shared_ptr<BlockIo>& io, uint32_t offset, uint32_t count, int tries) {
  const std::vector<uint8_t> cdb = MakeCdb(io->writes, io->sector + offset, count);
  const Host& host = HostOf(io->device.host);
  uint8_t* const bytes = io->data.data() + size_t{offset} * SECTOR;
  ++io->open;
  Request& request =
      Add(io->device, cdb, CutUnevenly(count * SECTOR, std::max(1, host.segment_limit)),
          [io, bytes, offset, count, tries](Request& ended) {
            if (ended.command.result == 0) {
              if (!io->writes) CopyPieces(ended, bytes, false);
            } else if (tries < MOST_TRIES) {
              StartPart(io, offset, count, tries + 1);
            } else {
              io->error = ended.command.result;
            }
            io->Close();
          });
  if (io->writes) CopyPieces(request, bytes, true);
}

void Probe(Host& host, unsigned channel, unsigned id) {
  host.units.push_back(std::make_unique<Unit>());
  Unit& added = *host.units.back();
  added.host = &host;
  added.channel = channel;
  added.id = id;
  added.queue_depth = host.commands_per_lun;
  const ScsiOutcome inquiry = Execute(added, {0x12, 0, 0, 0, 36, 0}, 36);
  if (inquiry.result != 0 || inquiry.data[0] >> 5 != 0) {
    host.absent_units.splice(host.absent_units.end(), host.units, std::prev(host.units.end()));
    return;
  }
  added.type = inquiry.data[0] & 0x1F;
  added.supports_tags = inquiry.data[7] & 2;
  if (host.host_template->slave_configure) host.host_template->slave_configure(&added);
  if (added.type == 0) Execute(added, {0x25, 0, 0, 0, 0, 0, 0, 0, 0, 0}, 8);
}

std::string ProcPath(const Host& host) {
  return std::string("/proc/scsi/") + host.host_template->proc_name + "/" +
         std::to_string(host.number);
}

std::string ReadProcInfo(Host& host) {
  std::string text;
  std::array<char, PAGE_SIZE> page;
  for (;;) {
    char* start = page.data();
    const int length = host.host_template->proc_info(
        &host, page.data(), &start, static_cast<long>(text.size()), PAGE_SIZE, false);
    if (length <= 0) return text;
    text.append(start, length);
  }
}

int WriteProcInfo(Host& host, const std::string& text) {
  std::string bytes = text;
  char* start = bytes.data();
  return host.host_template->proc_info(&host, bytes.data(), &start, 0,
                                       static_cast<int>(bytes.size()), true);
}

}  // namespace

// What drivers call.

ScsiHost* allocate_scsi_host(HostTemplate* host_template, size_t private_size, Place place) {
  check_sleep("a new host", place);
  if (acquisition_fails()) return nullptr;
  hosts.push_back(std::make_unique<Host>());
  Host& host = *hosts.back();
  host.host_template = host_template;
  host.number = next_host_number++;
  host.lock = &host.own_lock;
  host.driver_data = std::make_unique<uint8_t[]>(std::max<size_t>(private_size, 1));
  host.private_data = host.driver_data.get();
  host.can_queue = host_template->can_queue;
  host.this_id = host_template->this_id;
  host.segment_limit = host_template->segment_limit;
  host.commands_per_lun = host_template->commands_per_lun;
  host.max_sectors = host_template->max_sectors;
  host.isa_dma = host_template->isa_dma;
  take_note("host", host.number, host_template->name, place);
  return &host;
}

int add_scsi_host(ScsiHost* scsi_host, Device*, Place) {
  Host& host = HostOf(scsi_host);
  if (acquisition_fails()) return -ENOMEM;
  if (host.can_queue <= 0) return -EINVAL;
  if (host.max_sectors == 0) host.max_sectors = DEFAULT_MAX_SECTORS;
  host.is_added = true;
  if (host.host_template->proc_info) {
    add_proc_text(
        ProcPath(host), [&host] { return ReadProcInfo(host); },
        [&host](const std::string& text) { return WriteProcInfo(host, text); });
  }
  return 0;
}

void scan_scsi_host(ScsiHost* scsi_host) {
  Host& host = HostOf(scsi_host);
  for (unsigned channel = 0; channel <= static_cast<unsigned>(host.max_channel); ++channel) {
    for (unsigned id = 0; id < host.max_id; ++id) {
      if (id != static_cast<unsigned>(host.this_id)) Probe(host, channel, id);
    }
  }
}

void remove_scsi_host(ScsiHost* scsi_host) {
  Host& host = HostOf(scsi_host);
  sleep_until([&] { return host.running == 0 && host.waiting.empty(); }, FOR_EVER,
              "the end of a host's commands", Place::current());
  host.is_added = false;
  if (host.host_template->proc_info) remove_proc_text(ProcPath(host));
}

void drop_scsi_host(ScsiHost* scsi_host) {
  Host& host = HostOf(scsi_host);
  if (host.is_added) finding("host %d is dropped before it is removed", host.number);
  drop_note("host", host.number);
  hosts.remove_if([&](const auto& other) { return other.get() == &host; });
}

void set_queue_depth(ScsiDevice* device, bool tagged, int depth) {
  device->uses_tags = tagged;
  device->queue_depth = depth;
}

bool read_partition_table(BlockDevice* disk, uint8_t out[66], Place place) {
  check_sleep("a partition table", place);
  const ScsiOutcome sector =
      Execute(*static_cast<Unit*>(disk->device), {0x28, 0, 0, 0, 0, 0, 0, 0, 1, 0}, SECTOR);
  if (sector.result != 0) return false;
  std::copy(sector.data.end() - 66, sector.data.end(), out);
  return true;
}

bool partition_geometry(BlockDevice* disk, uint32_t sectors, DiskGeometry* out) {
  uint8_t table[66];
  if (!read_partition_table(disk, table) || table[64] != 0x55 || table[65] != 0xAA) return false;
  // The last cylinder of the last partition is whole.
  for (const uint8_t* entry = table + 48; entry >= table; entry -= 16) {
    const int heads = entry[5] + 1, per_track = entry[6] & 0x3F;
    if (entry[4] == 0 || per_track == 0) continue;
    *out = {heads, per_track, static_cast<int>(sectors / (heads * per_track))};
    return true;
  }
  return false;
}

ScsiHost* register_scsi_host(HostTemplate* host_template, size_t private_size, Place place) {
  ScsiHost* const host = allocate_scsi_host(host_template, private_size, place);
  if (host) HostOf(host).is_legacy = true;
  return host;
}

void unregister_scsi_host(ScsiHost* host) { drop_scsi_host(host); }

ScsiHost* next_scsi_host(const HostTemplate* host_template, const ScsiHost* previous) {
  bool passed = !previous;
  for (const auto& host : hosts) {
    if (passed && host->is_legacy && host->host_template == host_template) return host.get();
    passed |= host.get() == previous;
  }
  return nullptr;
}

// What the loader calls.

int send_scsi(const ScsiAddress& address, const std::vector<uint8_t>& cdb, uint32_t length,
              ScsiOutcome& outcome) {
  Unit* const device = FindUnit(address);
  if (!device) return -ENODEV;
  outcome = Execute(*device, cdb, length);
  return 0;
}

int start_block_io(const ScsiAddress& address, bool writes, uint32_t sector,
                   std::vector<uint8_t>& data, std::function<void(uint32_t result)> finish) {
  Unit* const device = FindUnit(address);
  if (!device) return -ENODEV;
  const auto io =
      std::make_shared<BlockIo>(BlockIo{*device, writes, sector, data, std::move(finish)});
  const auto sectors = static_cast<uint32_t>(data.size() / SECTOR);
  for (uint32_t offset = 0; offset < sectors;) {
    const uint32_t most = std::min(sectors - offset, device->host->max_sectors);
    const uint32_t count = Random(4) == 0 ? 1 + Random(most) : most;
    StartPart(io, offset, count, 1);
    offset += count;
  }
  io->Close();
  WakeUp(HostOf(device->host));
  return 0;
}

int disk_geometry(const ScsiAddress& address, uint32_t sectors, int geometry[3]) {
  Unit* const device = FindUnit(address);
  if (!device) return -ENODEV;
  const HostTemplate& calls = *device->host->host_template;
  if (!calls.bios_param) return -ENOSYS;
  BlockDevice disk{device};
  DiskGeometry found{};
  calls.bios_param(device, &disk, sectors, &found);
  geometry[0] = found.heads;
  geometry[1] = found.sectors;
  geometry[2] = found.cylinders;
  return 0;
}

}  // namespace kern

/*
 * Plays the part of the ALSA sequencer in user space: it answers the ioctls and writes of numbered
 * clients and carries events between their ports. Write parses a client's bytes and either
 * dispatches an event at once or puts it in a queue, from which Run takes it when it is due.
 * Clients, subscriptions and queues are shared by all methods without a lock, so calls must come
 * one at a time. Run has to be called again after Control or Write, since both may change what is
 * due next.
 */
#include "sequencer/hub.h"

#include <algorithm>
#include <cerrno>
#include <cstring>

namespace sequencer {

namespace {

// User clients get the numbers 128 to 191. Ports stay below 254, which leaves 255 free to stand
// for -1 in NextPort.
constexpr int kFirstUserClient = 128, kMaxClients = 192, kMaxPorts = 254, kMaxQueues = 32;
constexpr int kThrough = SNDRV_SEQ_CLIENT_DUMMY;
constexpr int kDefaultPool = 500;
constexpr unsigned kTailLength = 0x3fffffff;  // the two bits above are the kernel's flags
constexpr snd_seq_addr kTimerPort{SNDRV_SEQ_CLIENT_SYSTEM, SNDRV_SEQ_PORT_SYSTEM_TIMER};
constexpr snd_seq_addr kAnnouncePort{SNDRV_SEQ_CLIENT_SYSTEM, SNDRV_SEQ_PORT_SYSTEM_ANNOUNCE};

bool Same(snd_seq_addr a, snd_seq_addr b) { return a.client == b.client && a.port == b.port; }

bool Same(const snd_seq_port_subscribe& a, const snd_seq_port_subscribe& b) {
  return Same(a.sender, b.sender) && Same(a.dest, b.dest);
}

bool HasTail(const snd_seq_event& event) {
  return (event.flags & SNDRV_SEQ_EVENT_LENGTH_MASK) == SNDRV_SEQ_EVENT_LENGTH_VARIABLE;
}

// Copies at most 63 bytes and leaves the last one alone, so a longer text ends properly only if
// that byte was already zero.
void SetName(char (&name)[64], const char* text) { std::strncpy(name, text, sizeof name - 1); }

snd_seq_port_info MakePort(int client, int port, const char* name, unsigned capability,
                           unsigned type) {
  snd_seq_port_info info{};
  info.addr = {static_cast<unsigned char>(client), static_cast<unsigned char>(port)};
  SetName(info.name, name);
  info.capability = capability;
  info.type = type;
  return info;
}

}  // namespace

Hub::Hub() {
  constexpr unsigned kReadable = SNDRV_SEQ_PORT_CAP_READ | SNDRV_SEQ_PORT_CAP_SUBS_READ;
  constexpr unsigned kWritable = SNDRV_SEQ_PORT_CAP_WRITE | SNDRV_SEQ_PORT_CAP_SUBS_WRITE;

  Client& system = clients_[SNDRV_SEQ_CLIENT_SYSTEM];
  system.info.type = KERNEL_CLIENT;
  system.info.card = system.info.pid = -1;
  SetName(system.info.name, "System");
  // The timer may be written to but lacks SUBS_WRITE, so Subscribe refuses it as a receiver. The
  // notices that ControlQueue sends in its name therefore cannot come back to it through a
  // subscription.
  system.ports[0] = MakePort(0, 0, "Timer", kReadable | SNDRV_SEQ_PORT_CAP_WRITE, 0);
  system.ports[1] = MakePort(0, 1, "Announce", kReadable, 0);

  Client& through = clients_[kThrough];
  through.info = system.info;
  through.info.client = kThrough;
  SetName(through.info.name, "Midi Through");
  through.ports[0] = MakePort(
      kThrough, 0, "Midi Through Port-0", kReadable | kWritable,
      SNDRV_SEQ_PORT_TYPE_MIDI_GENERIC | SNDRV_SEQ_PORT_TYPE_SOFTWARE | SNDRV_SEQ_PORT_TYPE_PORT);
}

Hub::Client* Hub::FindClient(int number) {
  auto found = clients_.find(number);
  return found == clients_.end() ? nullptr : &found->second;
}

snd_seq_port_info* Hub::FindPort(snd_seq_addr address) {
  Client* client = FindClient(address.client);
  if (!client) return nullptr;
  auto found = client->ports.find(address.port);
  return found == client->ports.end() ? nullptr : &found->second;
}

Queue* Hub::FindQueue(int number) {
  auto found = queues_.find(number);
  return found == queues_.end() ? nullptr : &found->second;
}

// Takes the lowest free number, so a number is used again once its client has gone. When 128 to
// 191 are all taken, the answer is -ENOMEM and the Inbox is destroyed with the argument.
int Hub::AddClient(std::unique_ptr<Inbox> inbox, int pid) {
  int number = kFirstUserClient;
  while (clients_.count(number)) ++number;
  if (number >= kMaxClients) return -ENOMEM;
  Client& client = clients_[number];
  client.info.client = number;
  client.info.type = USER_CLIENT;
  client.info.card = -1;
  client.info.pid = pid;
  SetName(client.info.name, ("Client-" + std::to_string(number)).c_str());
  client.pool.client = number;
  client.pool.output_pool = client.pool.output_free = kDefaultPool;
  client.pool.input_pool = client.pool.input_free = 200;
  client.pool.output_room = kDefaultPool / 2;
  client.inbox = std::move(inbox);
  UpdateRoom(client);
  Announce(SNDRV_SEQ_EVENT_CLIENT_START, {static_cast<unsigned char>(number), 0});
  return number;
}

// The order matters. Ports go first, while the client is still in the map, so that DeletePort can
// end their connections and tell the other sides. Then its queues go, with whatever anybody had
// waiting in them, and its own events leave the remaining queues.
void Hub::RemoveClient(int number) {
  Client& client = clients_.at(number);
  while (!client.ports.empty()) DeletePort(client, client.ports.begin()->first);
  std::erase_if(queues_, [number](const auto& item) { return item.second.info.owner == number; });
  for (auto& [key, queue] : queues_)
    queue.Remove([number](const Event& event) { return event.owner == number; });
  clients_.erase(number);
  Announce(SNDRV_SEQ_EVENT_CLIENT_EXIT, {static_cast<unsigned char>(number), 0});
}

void Hub::FillClientInfo(const Client& client, snd_seq_client_info& info) {
  info = client.info;
  info.num_ports = static_cast<int>(client.ports.size());
}

// With SNDRV_SEQ_PORT_FLG_GIVEN_PORT the caller's number is used, or -EBUSY answered if it is
// taken. Otherwise the lowest free one is found: with 0, 1 and 3 in use that is 2. The number goes
// back in the caller's record.
int Hub::CreatePort(Client& client, snd_seq_port_info& info) {
  int port = info.addr.port;
  if (!(info.flags & SNDRV_SEQ_PORT_FLG_GIVEN_PORT))
    for (port = 0; client.ports.count(port);) ++port;
  if (port >= kMaxPorts) return -ENOMEM;
  if (client.ports.count(port)) return -EBUSY;
  info.addr.port = static_cast<unsigned char>(port);
  client.ports[port] = info;
  Announce(SNDRV_SEQ_EVENT_PORT_START, info.addr);
  return 0;
}

int Hub::DeletePort(Client& client, int port) {
  auto found = client.ports.find(port);
  if (found == client.ports.end()) return -ENOENT;
  const snd_seq_addr address = found->second.addr;
  // Runs from the back because Unsubscribe erases from the vector, and what then moves up has
  // already been looked at. Subscribe admits no duplicates, so exactly entry i is erased.
  for (size_t i = subscriptions_.size(); i-- > 0;) {
    const snd_seq_port_subscribe subscription = subscriptions_[i];
    if (Same(subscription.sender, address) || Same(subscription.dest, address))
      Unsubscribe(client.info.client, subscription);
  }
  client.ports.erase(found);
  Announce(SNDRV_SEQ_EVENT_PORT_EXIT, address);
  return 0;
}

int Hub::Subscribe(int client, snd_seq_port_subscribe& subscription) {
  snd_seq_port_info* sender = FindPort(subscription.sender);
  snd_seq_port_info* receiver = FindPort(subscription.dest);
  if (!sender || !receiver) return -EINVAL;
  // The owner of a port may connect it as it likes; others only where the port allows it.
  const bool third_party = client != sender->addr.client && client != receiver->addr.client;
  // A caller's own port needs no capability. A foreign one needs the SUBS capability for its
  // direction and, if the caller owns neither end, must also be without NO_EXPORT.
  auto allowed = [&](const snd_seq_port_info& port, unsigned capability) {
    if (port.addr.client == client) return true;
    return (port.capability & capability) &&
           !(third_party && (port.capability & SNDRV_SEQ_PORT_CAP_NO_EXPORT));
  };
  if (!allowed(*sender, SNDRV_SEQ_PORT_CAP_SUBS_READ) ||
      !allowed(*receiver, SNDRV_SEQ_PORT_CAP_SUBS_WRITE))
    return -EPERM;
  for (const auto& other : subscriptions_) {
    // Sharing one end is refused only when the old or the new connection is exclusive: after an
    // exclusive 128:0 to 129:0, a request for 128:0 to 130:0 gives -EBUSY.
    const bool shares =
        Same(other.sender, subscription.sender) || Same(other.dest, subscription.dest);
    if (Same(other, subscription) ||
        (shares && ((other.flags | subscription.flags) & SNDRV_SEQ_PORT_SUBS_EXCLUSIVE)))
      return -EBUSY;
  }
  subscriptions_.push_back(subscription);
  AnnounceSubscription(SNDRV_SEQ_EVENT_PORT_SUBSCRIBED, client, subscription);
  return 0;
}

int Hub::Unsubscribe(int client, const snd_seq_port_subscribe& subscription) {
  auto found = std::find_if(subscriptions_.begin(), subscriptions_.end(),
                            [&](const auto& other) { return Same(other, subscription); });
  if (found == subscriptions_.end()) return -ENOENT;
  const snd_seq_port_subscribe ended = *found;
  subscriptions_.erase(found);
  AnnounceSubscription(SNDRV_SEQ_EVENT_PORT_UNSUBSCRIBED, client, ended);
  return 0;
}

// Goes on after the wanted entry is found, so that num_subs ends as the total. With three
// connections, index 1 copies the second and num_subs is 3; index 3 gives -ENOENT.
int Hub::QuerySubscriptions(snd_seq_query_subs& query) {
  if (!FindPort(query.root)) return -ENXIO;
  const bool from_root = query.type == SNDRV_SEQ_QUERY_SUBS_READ;
  query.num_subs = 0;
  bool found = false;
  for (const auto& subscription : subscriptions_) {
    if (!Same(from_root ? subscription.sender : subscription.dest, query.root)) continue;
    if (query.num_subs++ != query.index) continue;
    found = true;
    query.addr = from_root ? subscription.dest : subscription.sender;
    query.flags = subscription.flags;
    query.queue = subscription.queue;
  }
  return found ? 0 : -ENOENT;
}

// Looks for the first number above the given one, so a walk starts at -1 and goes on even if the
// last client named has gone meanwhile.
int Hub::NextClient(snd_seq_client_info& info) {
  auto next = clients_.upper_bound(info.client);
  if (next == clients_.end()) return -ENOENT;
  FillClientInfo(next->second, info);
  return 0;
}

int Hub::NextPort(snd_seq_port_info& info) {
  Client* client = FindClient(info.addr.client);
  if (!client) return -ENXIO;
  // The caller starts with -1, which is 255 in the record.
  const int after = info.addr.port == 255 ? -1 : info.addr.port;
  auto next = client->ports.upper_bound(after);
  if (next == client->ports.end()) return -ENOENT;
  info = next->second;
  return 0;
}

// Each condition in remove_mode narrows the choice, so with SNDRV_SEQ_REMOVE_OUTPUT alone all
// waiting events of the caller go. Events of other clients stay, whatever the filter says.
int Hub::RemoveEvents(int client, const snd_seq_remove_events& filter) {
  if (!(filter.remove_mode & SNDRV_SEQ_REMOVE_OUTPUT)) return 0;
  auto matches = [&](const Event& event) {
    const snd_seq_event& head = event.head;
    const unsigned mode = filter.remove_mode;
    if (event.owner != client) return false;
    if ((mode & SNDRV_SEQ_REMOVE_DEST) && !Same(head.dest, filter.dest)) return false;
    if ((mode & SNDRV_SEQ_REMOVE_DEST_CHANNEL) && head.data.note.channel != filter.channel)
      return false;
    if ((mode & SNDRV_SEQ_REMOVE_EVENT_TYPE) && head.type != filter.type) return false;
    if ((mode & SNDRV_SEQ_REMOVE_TAG_MATCH) && head.tag != filter.tag) return false;
    if ((mode & SNDRV_SEQ_REMOVE_IGNORE_OFF) && head.type == SNDRV_SEQ_EVENT_NOTEOFF) return false;
    // With a filter time of 96, an event at 96 counts as late: TIME_BEFORE keeps it and TIME_AFTER
    // removes it.
    const bool late = head.time.tick >= filter.time.tick;
    if ((mode & SNDRV_SEQ_REMOVE_TIME_BEFORE) && late) return false;
    if ((mode & SNDRV_SEQ_REMOVE_TIME_AFTER) && !late) return false;
    return true;
  };
  for (auto& [number, queue] : queues_) queue.Remove(matches);
  UpdateRoom(clients_.at(client));
  return 0;
}

// The record must be as long as the command's struct, as the casts check nothing; the caller has
// to compare the sizes first. The number must belong to a present client, or at throws. Negative
// results are error numbers, and creating a queue answers the queue's number, which may be above
// 0.
int Hub::Control(int number, uint32_t command, char* record) {
  Client& self = clients_.at(number);
  switch (command) {
    case SNDRV_SEQ_IOCTL_PVERSION:
      *reinterpret_cast<int*>(record) = SNDRV_SEQ_VERSION;
      return 0;
    case SNDRV_SEQ_IOCTL_CLIENT_ID:
      *reinterpret_cast<int*>(record) = number;
      return 0;
    case SNDRV_SEQ_IOCTL_SYSTEM_INFO: {
      auto& info = *reinterpret_cast<snd_seq_system_info*>(record);
      info = {};
      info.queues = kMaxQueues;
      info.clients = kMaxClients;
      info.ports = kMaxPorts;
      info.channels = 256;
      info.cur_clients = static_cast<int>(clients_.size());
      info.cur_queues = static_cast<int>(queues_.size());
      return 0;
    }
    case SNDRV_SEQ_IOCTL_RUNNING_MODE:
      return 0;
    case SNDRV_SEQ_IOCTL_GET_CLIENT_INFO: {
      auto& info = *reinterpret_cast<snd_seq_client_info*>(record);
      Client* client = FindClient(info.client);
      if (!client) return -ENOENT;
      FillClientInfo(*client, info);
      return 0;
    }
    case SNDRV_SEQ_IOCTL_SET_CLIENT_INFO: {
      const auto& info = *reinterpret_cast<snd_seq_client_info*>(record);
      if (info.client != number || info.type != USER_CLIENT) return -EPERM;
      // The record replaces everything but the pid, which stays as AddClient got it. Number and
      // type were checked above, so neither can change here.
      const int pid = self.info.pid;
      self.info = info;
      self.info.pid = pid;
      self.info.name[sizeof self.info.name - 1] = 0;
      Announce(SNDRV_SEQ_EVENT_CLIENT_CHANGE, {static_cast<unsigned char>(number), 0});
      return 0;
    }
    case SNDRV_SEQ_IOCTL_CREATE_PORT: {
      auto& info = *reinterpret_cast<snd_seq_port_info*>(record);
      return info.addr.client == number ? CreatePort(self, info) : -EPERM;
    }
    case SNDRV_SEQ_IOCTL_DELETE_PORT: {
      const auto& info = *reinterpret_cast<snd_seq_port_info*>(record);
      return info.addr.client == number ? DeletePort(self, info.addr.port) : -EPERM;
    }
    case SNDRV_SEQ_IOCTL_GET_PORT_INFO: {
      auto& info = *reinterpret_cast<snd_seq_port_info*>(record);
      snd_seq_port_info* port = FindPort(info.addr);
      if (!port) return -ENOENT;
      info = *port;
      return 0;
    }
    case SNDRV_SEQ_IOCTL_SET_PORT_INFO: {
      const auto& info = *reinterpret_cast<snd_seq_port_info*>(record);
      snd_seq_port_info* port = FindPort(info.addr);
      if (info.addr.client != number) return -EPERM;
      if (!port) return -ENOENT;
      *port = info;
      Announce(SNDRV_SEQ_EVENT_PORT_CHANGE, info.addr);
      return 0;
    }
    case SNDRV_SEQ_IOCTL_SUBSCRIBE_PORT:
      return Subscribe(number, *reinterpret_cast<snd_seq_port_subscribe*>(record));
    case SNDRV_SEQ_IOCTL_UNSUBSCRIBE_PORT:
      return Unsubscribe(number, *reinterpret_cast<snd_seq_port_subscribe*>(record));
    case SNDRV_SEQ_IOCTL_GET_SUBSCRIPTION: {
      auto& wanted = *reinterpret_cast<snd_seq_port_subscribe*>(record);
      for (const auto& subscription : subscriptions_) {
        if (!Same(subscription, wanted)) continue;
        wanted = subscription;
        return 0;
      }
      return -ENOENT;
    }
    case SNDRV_SEQ_IOCTL_QUERY_SUBS:
      return QuerySubscriptions(*reinterpret_cast<snd_seq_query_subs*>(record));
    case SNDRV_SEQ_IOCTL_QUERY_NEXT_CLIENT:
      return NextClient(*reinterpret_cast<snd_seq_client_info*>(record));
    case SNDRV_SEQ_IOCTL_QUERY_NEXT_PORT:
      return NextPort(*reinterpret_cast<snd_seq_port_info*>(record));

    case SNDRV_SEQ_IOCTL_CREATE_QUEUE: {
      auto& info = *reinterpret_cast<snd_seq_queue_info*>(record);
      int queue = 0;
      while (queues_.count(queue)) ++queue;
      if (queue >= kMaxQueues) return -ENOMEM;
      info.queue = queue;
      info.owner = number;
      if (!info.name[0]) SetName(info.name, ("Queue-" + std::to_string(queue)).c_str());
      queues_.emplace(queue, queue).first->second.info = info;
      return queue;
    }
    case SNDRV_SEQ_IOCTL_DELETE_QUEUE: {
      const auto& info = *reinterpret_cast<snd_seq_queue_info*>(record);
      Queue* queue = FindQueue(info.queue);
      if (!queue) return -EINVAL;
      if (queue->info.owner != number) return -EPERM;
      queues_.erase(info.queue);
      UpdateRoom(self);
      return 0;
    }
    case SNDRV_SEQ_IOCTL_GET_QUEUE_INFO:
    case SNDRV_SEQ_IOCTL_SET_QUEUE_INFO: {
      auto& info = *reinterpret_cast<snd_seq_queue_info*>(record);
      Queue* queue = FindQueue(info.queue);
      if (!queue) return -EINVAL;
      // Only setting needs ownership, and the test reads the stored owner before the record
      // replaces it.
      if (command == SNDRV_SEQ_IOCTL_SET_QUEUE_INFO) {
        if (queue->info.owner != number) return -EPERM;
        queue->info = info;
      }
      info = queue->info;
      return 0;
    }
    case SNDRV_SEQ_IOCTL_GET_NAMED_QUEUE: {
      auto& info = *reinterpret_cast<snd_seq_queue_info*>(record);
      for (const auto& [key, queue] : queues_) {
        if (std::strncmp(queue.info.name, info.name, sizeof info.name) != 0) continue;
        info = queue.info;
        return 0;
      }
      return -EINVAL;
    }
    case SNDRV_SEQ_IOCTL_GET_QUEUE_STATUS: {
      auto& status = *reinterpret_cast<snd_seq_queue_status*>(record);
      const Queue* queue = FindQueue(status.queue);
      if (!queue) return -EINVAL;
      status.events = static_cast<int>(queue->size());
      status.tick = queue->Tick(Now());
      status.time = queue->Time(Now());
      status.running = queue->running();
      status.flags = static_cast<int>(queue->info.flags);
      return 0;
    }
    case SNDRV_SEQ_IOCTL_GET_QUEUE_TEMPO: {
      auto& tempo = *reinterpret_cast<snd_seq_queue_tempo*>(record);
      const Queue* queue = FindQueue(tempo.queue);
      if (!queue) return -EINVAL;
      tempo = queue->tempo();
      return 0;
    }
    case SNDRV_SEQ_IOCTL_SET_QUEUE_TEMPO: {
      const auto& tempo = *reinterpret_cast<snd_seq_queue_tempo*>(record);
      Queue* queue = FindQueue(tempo.queue);
      if (!queue || tempo.tempo == 0 || tempo.ppq <= 0) return -EINVAL;
      queue->SetTempo(tempo, Now());
      return 0;
    }
    case SNDRV_SEQ_IOCTL_GET_QUEUE_TIMER:
    case SNDRV_SEQ_IOCTL_SET_QUEUE_TIMER:
    case SNDRV_SEQ_IOCTL_GET_QUEUE_CLIENT:
    case SNDRV_SEQ_IOCTL_SET_QUEUE_CLIENT:
      // These records and those of the other queue calls begin with the queue's number.
      return FindQueue(*reinterpret_cast<int*>(record)) ? 0 : -EINVAL;

    case SNDRV_SEQ_IOCTL_GET_CLIENT_POOL: {
      auto& pool = *reinterpret_cast<snd_seq_client_pool*>(record);
      Client* client = FindClient(pool.client);
      if (!client) return -ENOENT;
      UpdateRoom(*client);
      pool = client->pool;
      return 0;
    }
    case SNDRV_SEQ_IOCTL_SET_CLIENT_POOL: {
      const auto& pool = *reinterpret_cast<snd_seq_client_pool*>(record);
      if (pool.client != number) return -EINVAL;
      // Values of zero or less leave a setting as it was. The pool is set first because the room
      // is measured against it: a pool of 1000 with a room of 600 passes, though 600 is above the
      // default 500.
      if (pool.output_pool > 0) self.pool.output_pool = pool.output_pool;
      if (pool.input_pool > 0) self.pool.input_pool = pool.input_pool;
      if (pool.output_room > 0 && pool.output_room <= self.pool.output_pool)
        self.pool.output_room = pool.output_room;
      UpdateRoom(self);
      return 0;
    }
    case SNDRV_SEQ_IOCTL_REMOVE_EVENTS:
      return RemoveEvents(number, *reinterpret_cast<snd_seq_remove_events*>(record));
    default:
      return -ENOTTY;
  }
}

// Takes whole events as long as it can. If one fails after others were taken, the answer is the
// size of those others, and the error shows when a later write starts with the failing event. A
// rest too short for an event is not taken: 60 bytes with two plain events of 28 give 56.
int Hub::Write(int number, const char* bytes, size_t size) {
  Client& self = clients_.at(number);
  size_t taken = 0;
  while (size - taken >= sizeof(snd_seq_event)) {
    Event event;
    std::memcpy(&event.head, bytes + taken, sizeof event.head);
    size_t length = sizeof event.head;
    if (HasTail(event.head)) {
      // The tail follows directly behind its event. The subtraction below cannot wrap, as the loop
      // condition leaves at least the size of one event.
      const size_t tail = event.head.data.ext.len & kTailLength;
      if (tail > size - taken - length) return taken ? static_cast<int>(taken) : -EINVAL;
      event.tail.assign(bytes + taken + length, bytes + taken + length + tail);
      length += tail;
    }
    if (self.pool.output_free <= 0) return taken ? static_cast<int>(taken) : -EAGAIN;
    event.owner = number;
    // The client part of the source is always the writer's own number, whatever the bytes say; the
    // port is taken as written.
    event.head.source.client = static_cast<unsigned char>(number);
    if (event.head.dest.client == SNDRV_SEQ_ADDRESS_SUBSCRIBERS)
      event.head.dest.port = SNDRV_SEQ_ADDRESS_SUBSCRIBERS;

    // Zero lets the event's bytes count as taken, which also holds for one that is left out.
    int result = 0;
    if (event.head.type == SNDRV_SEQ_EVENT_NONE) {
      // Left out, as the real one does.
    } else if (event.head.queue == SNDRV_SEQ_QUEUE_DIRECT) {
      // Without a queue nothing could end a note.
      result = event.head.type == SNDRV_SEQ_EVENT_NOTE ? -EINVAL : Dispatch(event);
    } else if (Queue* queue = FindQueue(event.head.queue)) {
      queue->Add(std::move(event), Now());
      UpdateRoom(self);
    } else {
      result = -EINVAL;
    }
    if (result < 0) return taken ? static_cast<int>(taken) : result;
    taken += length;
  }
  return static_cast<int>(taken);
}

// For subscribers the result is 0 even if nobody listens or a delivery fails. With a single
// destination, the writer of a direct event gets the error from DeliverTo, while Run ignores it
// for queued ones.
int Hub::Dispatch(const Event& event) {
  const snd_seq_addr destination = event.head.dest;
  if (destination.client == SNDRV_SEQ_ADDRESS_SUBSCRIBERS) {
    DeliverToSubscribers(event);
    return 0;
  }
  return DeliverTo(event, destination);
}

// An Inbox must not change subscriptions from within Deliver, because this loop is still walking
// the vector. Calls may nest, since the through port and the timer send on to subscribers of their
// own.
void Hub::DeliverToSubscribers(const Event& event) {
  for (const auto& subscription : subscriptions_) {
    if (!Same(subscription.sender, event.head.source)) continue;
    Event copy = event;
    if (subscription.flags & SNDRV_SEQ_PORT_SUBS_TIMESTAMP)
      Stamp(copy.head, subscription.queue, subscription.flags & SNDRV_SEQ_PORT_SUBS_TIME_REAL);
    DeliverTo(copy, subscription.dest);
  }
}

// Replaces the event's queue and time by the present position of the given queue. Clearing the
// mask selects ticks, so only real time sets a flag. Without such a queue the event keeps its old
// stamp.
void Hub::Stamp(snd_seq_event& event, int number, bool real_time) {
  const Queue* queue = FindQueue(number);
  if (!queue) return;
  event.queue = static_cast<unsigned char>(number);
  event.flags &= ~SNDRV_SEQ_TIME_STAMP_MASK;
  if (real_time) {
    event.flags |= SNDRV_SEQ_TIME_STAMP_REAL;
    event.time.time = queue->Time(Now());
  } else {
    event.time.tick = queue->Tick(Now());
  }
}

// The order of the tests matters, as the built-in clients have no Inbox. The timer is handed to
// ControlQueue, the announce port fails for lack of CAP_WRITE, and the through port returns early,
// so only user clients get as far as the Inbox.
int Hub::DeliverTo(const Event& event, snd_seq_addr destination) {
  if (Same(destination, kTimerPort)) {
    ControlQueue(event);
    return 0;
  }
  Client* client = FindClient(destination.client);
  const snd_seq_port_info* port = FindPort(destination);
  if (!client || !port) return -ENOENT;
  if (!(port->capability & SNDRV_SEQ_PORT_CAP_WRITE)) return -EPERM;
  if (destination.client == kThrough) {
    if (Same(event.head.source, destination)) return -EMLINK;  // it is connected to itself
    Event copy = event;
    copy.head.source = destination;
    copy.head.dest = {SNDRV_SEQ_ADDRESS_SUBSCRIBERS, SNDRV_SEQ_ADDRESS_SUBSCRIBERS};
    DeliverToSubscribers(copy);
    return 0;
  }
  // The filter is a bitmap with one bit for each event type: type 66 is bit 2 of byte 8. A type
  // whose bit is off is dropped, which counts as success.
  const auto& filter = client->info.event_filter;
  if ((client->info.filter & SNDRV_SEQ_FILTER_USE_EVENT) &&
      !(filter[event.head.type / 8] & (1 << event.head.type % 8)))
    return 0;

  // A reader gets whole multiples of an event's size.
  const size_t unit = sizeof(snd_seq_event);
  // Rounds up: 28 bytes and a tail of 30 make 58, and (58 + 27) / 28 * 28 gives 84. The vector
  // starts zeroed, and so does the padding.
  std::vector<char> bytes((unit + event.tail.size() + unit - 1) / unit * unit);
  snd_seq_event head = event.head;
  head.dest = destination;
  // Comes after a stamp set for the subscription, so the port's own queue wins.
  if (port->flags & SNDRV_SEQ_PORT_FLG_TIMESTAMP)
    Stamp(head, port->time_queue, port->flags & SNDRV_SEQ_PORT_FLG_TIME_REAL);
  std::memcpy(bytes.data(), &head, unit);
  std::copy(event.tail.begin(), event.tail.end(), bytes.begin() + unit);
  // The loss is counted for the receiver only; the sender still gets 0.
  if (!client->inbox->Deliver(bytes)) ++client->info.event_lost;
  return 0;
}

// The queue is named in the event's data, not in its head, which may name the queue that the event
// waited in. An unknown queue or type ends here without error or notice. Otherwise the event is
// passed on with the timer as its source, so that the timer's subscribers can follow the change.
void Hub::ControlQueue(const Event& event) {
  const snd_seq_ev_queue_control& control = event.head.data.queue;
  Queue* queue = FindQueue(control.queue);
  if (!queue) return;
  switch (event.head.type) {
    case SNDRV_SEQ_EVENT_START:
      queue->Start(Now());
      break;
    case SNDRV_SEQ_EVENT_CONTINUE:
      queue->Continue(Now());
      break;
    case SNDRV_SEQ_EVENT_STOP:
      queue->Stop(Now());
      break;
    case SNDRV_SEQ_EVENT_SETPOS_TICK:
      queue->SetTick(control.param.time.tick, Now());
      break;
    case SNDRV_SEQ_EVENT_SETPOS_TIME:
      queue->SetTime(control.param.time.time, Now());
      break;
    case SNDRV_SEQ_EVENT_TEMPO: {
      snd_seq_queue_tempo tempo = queue->tempo();
      // Keeps to the rule of SNDRV_SEQ_IOCTL_SET_QUEUE_TEMPO that a tempo is never zero: 0 and
      // negative values become 1.
      tempo.tempo = static_cast<unsigned>(std::max(1, control.param.value));
      queue->SetTempo(tempo, Now());
      break;
    }
    default:
      return;
  }
  Event notice = event;
  notice.head.source = kTimerPort;
  DeliverToSubscribers(notice);
}

void Hub::Announce(uint8_t type, snd_seq_addr address) {
  Event event{};
  event.head.type = type;
  event.head.queue = SNDRV_SEQ_QUEUE_DIRECT;
  event.head.source = kAnnouncePort;
  event.head.data.addr = address;
  DeliverToSubscribers(event);
}

void Hub::AnnounceSubscription(uint8_t type, int client,
                               const snd_seq_port_subscribe& subscription) {
  Event event{};
  event.head.type = type;
  event.head.queue = SNDRV_SEQ_QUEUE_DIRECT;
  event.head.source = kAnnouncePort;
  event.head.data.connect = {subscription.sender, subscription.dest};
  DeliverToSubscribers(event);
  // The owners learn of connections that somebody else made.
  for (const snd_seq_addr end : {subscription.sender, subscription.dest}) {
    const Client* owner = FindClient(end.client);
    if (end.client != client && owner && owner->inbox) DeliverTo(event, end);
  }
}

// Has to follow a change in the client's waiting events or its pool. With a pool of 500 and a room
// of 250, 250 waiting events still leave room and 251 do not. Write looks at output_free alone and
// so accepts events until the pool is full.
void Hub::UpdateRoom(Client& client) {
  if (!client.inbox) return;
  int waiting = 0;
  for (auto& [number, queue] : queues_) waiting += queue.CountOf(client.info.client);
  client.pool.output_free = client.pool.output_pool - waiting;
  client.inbox->SetRoom(client.pool.output_free >= client.pool.output_room);
}

Nanoseconds Hub::Run() {
  const Nanoseconds now = Now();
  Nanoseconds next = -1;
  for (auto& [number, queue] : queues_) {
    // Events are taken one at a time because dispatching one may stop, move or retime this very
    // queue, and the next TakeDue has to see that.
    while (std::optional<Event> event = queue.TakeDue(now)) {
      if (event->head.type == SNDRV_SEQ_EVENT_NOTE) {
        // A note with a duration is a note-on now and a note-off later.
        Event off = *event;
        event->head.type = SNDRV_SEQ_EVENT_NOTEON;
        off.head.type = SNDRV_SEQ_EVENT_NOTEOFF;
        off.head.data.note.velocity = off.head.data.note.off_velocity;
        const unsigned duration = off.head.data.note.duration;
        if (off.head.flags & SNDRV_SEQ_TIME_STAMP_REAL) {  // the duration is in milliseconds
          snd_seq_real_time& time = off.head.time.time;
          // The LL factor makes this 64 bits wide: 5000 ms are 5,000,000,000 ns, more than 32 bits
          // hold. The excess carries into the seconds, so 900,000,000 ns plus 250 ms is one second
          // more and 150,000,000 ns.
          const Nanoseconds end = time.tv_nsec + duration * 1'000'000LL;
          time.tv_sec += static_cast<unsigned>(end / 1'000'000'000);
          time.tv_nsec = static_cast<unsigned>(end % 1'000'000'000);
        } else {
          off.head.time.tick += duration;
        }
        // The note-off keeps the owner, so it takes the note's place in the owner's pool.
        // UpdateRoom runs after this and counts it.
        queue.Add(std::move(off), now);
      }
      Dispatch(*event);
      if (Client* owner = FindClient(event->owner)) UpdateRoom(*owner);
    }
    // A negative value means that no queue has named a time yet, and is also the answer if none
    // does.
    if (const auto due = queue.NextDue()) next = next < 0 ? *due : std::min(next, *due);
  }
  return next;
}

}  // namespace sequencer

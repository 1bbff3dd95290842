#pragma once

#include <array>
#include <map>
#include <memory>
#include <vector>

#include "sequencer/protocol.h"
#include "sequencer/queue.h"

namespace sequencer {

/// The sequencer itself: clients, ports, subscriptions and queues, and the way of an event from one
/// port to the others. It knows nothing of sockets: what a client is to read goes to its Inbox.
class Hub {
 public:
  class Inbox {
   public:
    virtual ~Inbox() = default;
    /// One event with its data. Answers false when the reader is too slow and the event is lost.
    virtual bool Deliver(const std::vector<char>& bytes) = 0;
    /// Tells whether the client may write again.
    virtual void SetRoom(bool room) = 0;
  };

  Hub();

  /// Answers the number of the new client.
  int AddClient(std::unique_ptr<Inbox> inbox, int pid);
  void RemoveClient(int client);

  /// Carries out a system call of a client: `record` is the ioctl's argument, changed in place.
  int Control(int client, uint32_t command, char* record);
  /// Takes events as a client writes them. Answers the bytes taken or a negative error number.
  int Write(int client, const char* bytes, size_t size);

  /// Delivers what is due. Answers when to call again, or -1 for not before something happens.
  Nanoseconds Run();

 private:
  struct Client {
    snd_seq_client_info info{};
    snd_seq_client_pool pool{};
    std::unique_ptr<Inbox> inbox;  // none: a client of the sequencer itself
    std::map<int, snd_seq_port_info> ports;
  };

  Client* FindClient(int number);
  snd_seq_port_info* FindPort(snd_seq_addr address);
  Queue* FindQueue(int number);

  int CreatePort(Client& client, snd_seq_port_info& info);
  int DeletePort(Client& client, int port);
  int Subscribe(int client, snd_seq_port_subscribe& subscription);
  int Unsubscribe(int client, const snd_seq_port_subscribe& subscription);
  int QuerySubscriptions(snd_seq_query_subs& query);
  int NextClient(snd_seq_client_info& info);
  int NextPort(snd_seq_port_info& info);
  int RemoveEvents(int client, const snd_seq_remove_events& filter);
  void FillClientInfo(const Client& client, snd_seq_client_info& info);

  int Dispatch(const Event& event);
  int DeliverTo(const Event& event, snd_seq_addr destination);
  void DeliverToSubscribers(const Event& event);
  void Stamp(snd_seq_event& event, int queue, bool real_time);
  void ControlQueue(const Event& event);
  void Announce(uint8_t type, snd_seq_addr address);
  void AnnounceSubscription(uint8_t type, int client, const snd_seq_port_subscribe& subscription);
  void UpdateRoom(Client& client);

  std::map<int, Client> clients_;
  std::vector<snd_seq_port_subscribe> subscriptions_;
  std::map<int, Queue> queues_;
};

}  // namespace sequencer

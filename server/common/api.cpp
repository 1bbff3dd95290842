// The functions that programs link against: they check their arguments and pass the call on to the
// client's object, or read the shared records.

#include <jack/intclient.h>
#include <jack/jack.h>
#include <jack/statistics.h>
#include <jack/thread.h>

#include <chrono>
#include <condition_variable>
#include <cstring>
#include <mutex>
#include <set>
#include <thread>

#include "common/client.h"
#include "common/constants.h"
#include "common/control.h"
#include "common/graph_manager.h"
#include "common/log.h"
#include "common/messages.h"
#include "common/process.h"
#include "common/thread.h"
#include "common/time.h"

namespace {

/// The clients that were opened here and are not gone yet. A program may close one in a callback
/// and again at its end.
class OpenClients {
 public:
  // Must happen before the program gets the handle: BeginClose turns away a client that isn't in
  // fOpen.
  void Add(JackClient* client) {
    const std::lock_guard guard(fLock);
    fOpen.insert(client);
  }

  /// Answers whether the caller is the one who closes the client. Another one comes back when the
  /// client's last callback has ended, unless it is in that callback.
  bool BeginClose(JackClient* client) {
    std::unique_lock guard(fLock);
    // Looks up the pointer's value only. The client may have been deleted by an earlier close, so
    // nothing may be called on it before one of the sets has shown that it still exists.
    if (fOpen.erase(client) > 0) {
      // Both sets change under one lock, so a second caller finds the client in fOpen, in fClosing
      // or gone, and never in between.
      fClosing.insert(client);
      return true;
    }
    // InCallback may be called here because a client in fClosing isn't deleted yet, and EndClose
    // can't take it out while this lock is held. A caller inside the client's own callback must
    // not wait: the close it would wait for is itself waiting for that callback to return.
    if (fClosing.contains(client) && !client->InCallback()) {
      // The wait gives up the lock, and the client may be deleted before it returns. That is why
      // the condition compares the pointer and doesn't touch the object.
      fGone.wait(guard, [&] { return !fClosing.contains(client); });
    }
    return false;
  }

  void EndClose(JackClient* client) {
    const std::lock_guard guard(fLock);
    fClosing.erase(client);
    // Wakes all, since callers that wait for different clients share this one condition; each
    // checks for its own client and sleeps on if that is still there.
    fGone.notify_all();
  }

  /// Never destroyed: clients' threads may still run while the program ends.
  static OpenClients& Get() {
    // Only the reference is static, so no destructor runs at the program's end that would take the
    // lock and the sets away from a thread still closing a client.
    static OpenClients& instance = *new OpenClients;
    return instance;
  }

 private:
  std::mutex fLock;
  std::condition_variable fGone;
  // Clients that may still be closed. A client moves from here to fClosing in BeginClose, and
  // leaves that in EndClose.
  std::set<JackClient*> fOpen;
  std::set<JackClient*> fClosing;
};

// Turns the program's handle back into the object. The message carries the name of the public
// function, and null comes back as null, so each caller must test the answer before using it.
JackClient* Client(const jack_client_t* client, const char* function) {
  if (!client) {
    jack_error("%s called with a NULL client", function);
  }
  return reinterpret_cast<JackClient*>(const_cast<jack_client_t*>(client));
}

/// A port's handle is its index.
jack_port_id_t Index(const jack_port_t* port) {
  // Any number from PORT_NUM up becomes NO_PORT. A null handle is index 0 and is not caught here,
  // so a caller that must refuse it has to test the pointer too.
  const auto index = reinterpret_cast<uintptr_t>(port);
  return index < PORT_NUM ? index : NO_PORT;
}

// The reverse of Index, without a check. Index 0 gives a null pointer, which programs read as "no
// port".
jack_port_t* Handle(uintptr_t index) { return reinterpret_cast<jack_port_t*>(index); }

bool CheckPort(const jack_port_t* port, const char* function) {
  if (Index(port) == NO_PORT) {
    // Prints the handle as a number, since it is an index: the handle made from id 600 is reported
    // as port 600.
    jack_error("%s called with an incorrect port %ld", function, reinterpret_cast<long>(port));
    return false;
  }
  return true;
}

bool CheckName(const char* port_name, const char* function) {
  if (!port_name) {
    jack_error("%s called with a NULL port name", function);
  }
  return port_name != nullptr;
}

/// The graph, if `port` is a port of it; null also while no client is open.
JackGraphManager* Graph(const jack_port_t* port, const char* function) {
  // The handle is checked first, so an incorrect one is reported even while no client is open. A
  // missing graph is not reported.
  return CheckPort(port, function) ? GetGraphManager() : nullptr;
}

JackPort* Port(const jack_port_t* port, const char* function) {
  JackGraphManager* const graph = Graph(port, function);
  // GetPort is asked only with an index that has passed the range check; otherwise the caller gets
  // null and answers with its own error value.
  return graph ? graph->GetPort(Index(port)) : nullptr;
}

/// The port, if it belongs to the client.
JackPort* OwnPort(const jack_client_t* ext_client, const jack_port_t* port, const char* function) {
  JackClient* const client = Client(ext_client, function);
  // The order matters: PortIsMine gets only a checked index. The null handle and another client's
  // port give null without a message, while a null client and an index out of range are reported.
  return client && CheckPort(port, function) && port && client->PortIsMine(Index(port))
             ? client->GetGraphManager()->GetPort(Index(port))
             : nullptr;
}

/// Waits until a change of the graph that was just asked for has taken effect. A server that runs
/// no more periods is not waited for any longer than by its own cycle, and not at all by a
/// callback, whose end it may wait for; one that only comes late on a busy machine is. A real-time
/// thread never waits: the change would wait for the end of its period.
void WaitGraphChange(const JackGraphManager* graph) {
  // Taken from the process as a whole rather than from a client, because some callers have only a
  // port. It is null when there is nothing to read, and then there is nothing to wait for.
  const JackEngineControl* const control = GetEngineControl();
  if (!control || !graph->IsPendingChange() || JackClient::InRealTimeThread()) {
    return;
  }
  JackLog("WaitGraphChange...\n");
  const jack_time_t start = GetMicroSeconds();
  // Two periods and the server's time-out: with a period of 5,000 and a time-out of 500,000
  // microseconds, 510,000.
  const jack_time_t cycle = 2 * control->fPeriodUsecs + control->fTimeOutUsecs;
  // Decides whether waiting still makes sense. An ordinary thread waits out the cycle whatever the
  // server does. After that, and in a notification from the start, waiting goes on only while the
  // server's process lives. Nobody waits beyond cycle + kPatience, so a living server that is
  // stuck can't hold the caller for ever.
  const auto may_come = [&] {
    const jack_time_t waited = GetMicroSeconds() - start;
    return (waited < cycle && !JackClient::InNotification()) ||
           (waited < cycle + kPatience && ProcessLives(control->fServer));
  };
  // The change is tested first, so one that has taken effect ends the wait at once, without asking
  // for the time or the server's process.
  while (graph->IsPendingChange() && may_come()) {
    // Half a period, so that the change is seen soon after the period that brings it, without
    // keeping a processor busy.
    std::this_thread::sleep_for(std::chrono::microseconds(control->fPeriodUsecs / 2));
  }
}

// Returns a copy of the timer, so that a calculation that needs several of its fields takes them
// from one reading while the server goes on to the next period.
JackTimer FrameTimer(JackClient* client) {
  JackTimer timer;
  client->GetEngineControl()->fFrameTimer.ReadFrameTime(&timer);
  return timer;
}

}  // namespace

// Opening and closing.

jack_client_t* jack_client_open(const char* client_name, jack_options_t options,
                                jack_status_t* status, ...) {
  // Takes the answer for callers that passed no status, so the code below can write without
  // asking.
  jack_status_t unused;
  status = status ? status : &unused;
  // There is one server, and nobody starts it from here: the options that are known change nothing.
  if (options & ~(JackNoStartServer | JackUseExactName | JackServerName)) {
    *status = static_cast<jack_status_t>(JackFailure | JackInvalidOption);
    return nullptr;
  }
  *status = JackFailure;
  // The status says JackFailure from here on, so an early return needs no further write. Success
  // replaces it by 0, and a taken name adds JackNameNotUnique.
  if (!client_name || !*client_name) {
    jack_error("jack_client_new called with a NULL client_name");
    return nullptr;
  }
  JackLog("jack_client_open %s\n", client_name);
  // Stays -1 if OpenClient gives no reason, and the status is then the plain JackFailure.
  int result = -1;
  JackClient* const client = OpenClient(client_name, &result);
  if (client) {
    // Without this the client could never be closed, since jack_client_close accepts only clients
    // that are listed here.
    OpenClients::Get().Add(client);
    *status = static_cast<jack_status_t>(0);
  } else if (result == JackClientOpenResult::kNameTaken) {
    *status = static_cast<jack_status_t>(JackFailure | JackNameNotUnique);
  }
  return reinterpret_cast<jack_client_t*>(client);
}

// Drops the reason for a failure: a caller that needs it must use jack_client_open with a status.
jack_client_t* jack_client_new(const char* client_name) {
  return jack_client_open(
      client_name, static_cast<jack_options_t>(JackUseExactName | JackNoStartServer), nullptr);
}

// Closes in two steps. Close runs in the caller's thread and gives the answer; waiting for the
// client's threads and deleting it follow here, or in a thread of their own if a callback is the
// caller. The handle must not be used for anything but a further close once this has begun.
int jack_client_close(jack_client_t* ext_client) {
  JackLog("jack_client_close\n");
  JackClient* const client = Client(ext_client, __func__);
  // Of several callers one gets past this line. The others get -1, and must not reach the calls
  // below, as the client may already be deleted.
  if (!client || !OpenClients::Get().BeginClose(client)) {
    return -1;
  }
  // Kept in a variable because the client is gone by the time the function returns.
  const int result = client->Close();
  // Captures the pointer by value: in a detached thread this may run after the function's own
  // variables have ended.
  const auto finish = [client] {
    // First of the three steps, because the client's threads use the object that is deleted below.
    client->WaitForThreads();
    // Before the deletion, not after it: BeginClose calls InCallback on clients that are still in
    // fClosing, and would otherwise reach a deleted one.
    OpenClients::Get().EndClose(client);
    DeleteClient(client);
    JackLog("jack_client_close OK\n");
  };
  // A callback may close its own client, which then lives until that callback has returned.
  if (client->InCallback()) {
    // Waiting here would never end, since WaitForThreads would wait for the very callback that is
    // calling. The detached thread waits instead, and this one can return.
    std::thread(finish).detach();
  } else {
    finish();
  }
  return result;
}

// The characters a program may use: the constant also counts the terminating zero.
// jack_port_name_size does the same.
int jack_client_name_size() { return CLIENT_NAME_SIZE - 1; }

char* jack_get_client_name(jack_client_t* ext_client) {
  JackClient* const client = Client(ext_client, __func__);
  // Hands out the name in the client's record without a copy, so the pointer is of no use after
  // the client has been closed.
  return client ? client->GetClientControl()->fName : nullptr;
}

pthread_t jack_client_thread_id(jack_client_t* ext_client) {
  JackClient* const client = Client(ext_client, __func__);
  return client ? client->GetThreadID() : 0;
}

int jack_activate(jack_client_t* ext_client) {
  JackClient* const client = Client(ext_client, __func__);
  // The pattern of most calls below: a null client is reported and gives -1, and otherwise the
  // object's own answer goes back unchanged. Nothing here looks at the client's state; what else
  // is refused is up to the object.
  return client ? client->Activate() : -1;
}

int jack_deactivate(jack_client_t* ext_client) {
  JackClient* const client = Client(ext_client, __func__);
  return client ? client->Deactivate() : -1;
}

// Callbacks.

int jack_set_process_callback(jack_client_t* ext_client, JackProcessCallback callback, void* arg) {
  JackClient* const client = Client(ext_client, __func__);
  return client ? client->SetProcessCallback(callback, arg) : -1;
}

int jack_set_thread_init_callback(jack_client_t* ext_client, JackThreadInitCallback callback,
                                  void* arg) {
  JackLog("jack_set_thread_init_callback ext_client %p client %p \n",
          static_cast<void*>(ext_client), static_cast<void*>(ext_client));
  JackClient* const client = Client(ext_client, __func__);
  return client ? client->SetInitCallback(callback, arg) : -1;
}

int jack_set_buffer_size_callback(jack_client_t* ext_client, JackBufferSizeCallback callback,
                                  void* arg) {
  JackClient* const client = Client(ext_client, __func__);
  return client ? client->SetBufferSizeCallback(callback, arg) : -1;
}

int jack_set_freewheel_callback(jack_client_t* ext_client, JackFreewheelCallback callback,
                                void* arg) {
  JackClient* const client = Client(ext_client, __func__);
  return client ? client->SetFreewheelCallback(callback, arg) : -1;
}

int jack_set_port_registration_callback(jack_client_t* ext_client,
                                        JackPortRegistrationCallback callback, void* arg) {
  JackClient* const client = Client(ext_client, __func__);
  return client ? client->SetPortRegistrationCallback(callback, arg) : -1;
}

int jack_set_graph_order_callback(jack_client_t* ext_client, JackGraphOrderCallback callback,
                                  void* arg) {
  JackLog("jack_set_graph_order_callback ext_client %p client %p \n",
          static_cast<void*>(ext_client), static_cast<void*>(ext_client));
  JackClient* const client = Client(ext_client, __func__);
  return client ? client->SetGraphOrderCallback(callback, arg) : -1;
}

int jack_set_xrun_callback(jack_client_t* ext_client, JackXRunCallback callback, void* arg) {
  JackClient* const client = Client(ext_client, __func__);
  return client ? client->SetXRunCallback(callback, arg) : -1;
}

void jack_on_shutdown(jack_client_t* ext_client, JackShutdownCallback callback, void* arg) {
  // There is no answer to give, so a null client shows only in the error message.
  if (JackClient* const client = Client(ext_client, __func__)) {
    client->OnShutdown(callback, arg);
  }
}

// Keeps no callback and answers -1 to every caller, with a valid client too. A program learns the
// rate from jack_get_sample_rate.
int jack_set_sample_rate_callback(jack_client_t* ext_client, JackSampleRateCallback /*callback*/,
                                  void* /*arg*/) {
  JackLog("jack_set_sample_rate_callback ext_client %p client %p \n",
          static_cast<void*>(ext_client), static_cast<void*>(ext_client));
  if (Client(ext_client, __func__)) {
    JackLog("jack_set_sample_rate_callback: deprecated\n");
  }
  return -1;
}

// One function for the whole program, not one for each client: a new one replaces the last.
void jack_set_error_function(void (*callback)(const char*)) { jack_error_callback = callback; }

// The server.

jack_nframes_t jack_get_sample_rate(jack_client_t* ext_client) {
  JackClient* const client = Client(ext_client, __func__);
  // 0 is the answer for a null client, so a caller that divides by the rate must look at it first.
  return client ? jack_nframes_t(client->GetEngineControl()->fSampleRate) : 0;
}

jack_nframes_t jack_get_buffer_size(jack_client_t* ext_client) {
  JackClient* const client = Client(ext_client, __func__);
  // Read from the record of the client's own server at each call. A client left open on a server
  // that has ended still gets that one's size, even if the process has another client on a new
  // server.
  return client ? jack_nframes_t(client->GetEngineControl()->fBufferSize) : 0;
}

int jack_set_buffer_size(jack_client_t* ext_client, jack_nframes_t nframes) {
  JackClient* const client = Client(ext_client, __func__);
  // Both ends are allowed, 1 and BUFFER_SIZE_MAX. Any other size gives -1 without a message and
  // never reaches the server.
  return client && nframes >= 1 && nframes <= BUFFER_SIZE_MAX ? client->SetBufferSize(nframes) : -1;
}

int jack_set_freewheel(jack_client_t* ext_client, int onoff) {
  JackClient* const client = Client(ext_client, __func__);
  return client ? client->SetFreeWheel(onoff) : -1;
}

int jack_is_realtime(jack_client_t* ext_client) {
  JackClient* const client = Client(ext_client, __func__);
  // Valid answers are 1 and 0. The -1 for a null client would also count as true in a plain
  // condition.
  return client ? int{bool{client->GetEngineControl()->fRealTime}} : -1;
}

float jack_cpu_load(jack_client_t* ext_client) {
  JackClient* const client = Client(ext_client, __func__);
  return client ? float(client->GetEngineControl()->fCPULoad) : 0;
}

int jack_engine_takeover_timebase(jack_client_t* ext_client) {
  if (!Client(ext_client, __func__)) {
    return -1;
  }
  jack_error("jack_engine_takeover_timebase : not yet implemented\n");
  return 0;
}

// The client's ports.

jack_port_t* jack_port_register(jack_client_t* ext_client, const char* port_name,
                                const char* port_type, unsigned long flags,
                                unsigned long buffer_size) {
  JackClient* const client = Client(ext_client, __func__);
  if (!client) {
    return nullptr;
  }
  // Both are checked before the client's object sees them, and one message covers either.
  if (!port_name || !port_type) {
    jack_error("jack_port_register called with a NULL port name or a NULL port_type");
    return nullptr;
  }
  // The object answers with an index, and an answer of 0 reaches the program as a null handle.
  return Handle(client->PortRegister(port_name, port_type, flags, buffer_size));
}

int jack_port_unregister(jack_client_t* ext_client, jack_port_t* port) {
  JackClient* const client = Client(ext_client, __func__);
  // The conditional applies to both checks together: if either fails the answer is -1, and
  // PortUnRegister is not called.
  return client && CheckPort(port, __func__) ? client->PortUnRegister(Index(port)) : -1;
}

int jack_port_is_mine(const jack_client_t* ext_client, const jack_port_t* port) {
  JackClient* const client = Client(ext_client, __func__);
  // Three answers: -1 for a bad argument, and otherwise whether the client owns the port. A caller
  // must not take every answer other than 0 for a yes.
  return client && CheckPort(port, __func__) ? client->PortIsMine(Index(port)) : -1;
}

int jack_port_lock(jack_client_t* ext_client, jack_port_t* port) {
  // Only the owner gets through; for another client's port the answer is -1 and the lock stays as
  // it was.
  JackPort* const own = OwnPort(ext_client, port, __func__);
  return own ? own->Lock() : -1;
}

int jack_port_unlock(jack_client_t* ext_client, jack_port_t* port) {
  JackPort* const own = OwnPort(ext_client, port, __func__);
  return own ? own->Unlock() : -1;
}

int jack_port_set_name(jack_port_t* port, const char* port_name) {
  // The call names no client, so ownership isn't checked: any port of the graph can be renamed
  // this way.
  JackPort* const own = Port(port, __func__);
  return own && CheckName(port_name, __func__) ? own->SetName(port_name) : -1;
}

int jack_port_tie(jack_port_t* src, jack_port_t* dst) {
  // May be null while no client is open. The handles are still checked first, so incorrect ones
  // are reported; with correct ones the answer is then a plain -1.
  JackGraphManager* const graph = GetGraphManager();
  if (Index(src) == NO_PORT) {
    jack_error("jack_port_tie called with a NULL src port");
  } else if (Index(dst) == NO_PORT) {
    jack_error("jack_port_tie called with a NULL dst port");
  } else if (graph) {
    // Both indexes have passed the range check before GetPort is called. Equal reference numbers
    // mean one owner, and only then are the ports tied.
    if (graph->GetPort(Index(src))->GetRefNum() == graph->GetPort(Index(dst))->GetRefNum()) {
      return graph->TiePort(Index(src), Index(dst));
    }
    jack_error("jack_port_tie called with ports not belonging to the same client");
  }
  return -1;
}

int jack_port_untie(jack_port_t* port) {
  JackPort* const own = Port(port, __func__);
  return own ? own->UnTie() : -1;
}

void* jack_port_get_buffer(jack_port_t* port, jack_nframes_t nframes) {
  // A handle carries no client, so the graph comes from the process. Without one the program gets
  // null and must not read or write samples.
  JackGraphManager* const graph = Graph(port, __func__);
  return graph ? graph->GetBuffer(Index(port), nframes) : nullptr;
}

// Any port.

const char* jack_port_name(const jack_port_t* port) {
  const JackPort* const any = Port(port, __func__);
  return any ? any->GetName() : nullptr;
}

const char* jack_port_short_name(const jack_port_t* port) {
  const JackPort* const any = Port(port, __func__);
  return any ? any->GetShortName() : nullptr;
}

int jack_port_name_size() { return PORT_NAME_SIZE - 1; }

int jack_port_flags(const jack_port_t* port) {
  const JackPort* const any = Port(port, __func__);
  // -1 has every bit set and would seem to have all flags, so callers must compare with it before
  // they test single ones.
  return any ? static_cast<int>(any->Flags()) : -1;
}

const char* jack_port_type(const jack_port_t* port) {
  JackGraphManager* const graph = GetGraphManager();
  // Unlike its neighbours it reports nothing: an incorrect port and a missing graph both give null
  // silently.
  return graph && Index(port) != NO_PORT ? graph->GetPort(Index(port))->Type() : nullptr;
}

jack_port_t* jack_port_by_name(jack_client_t* ext_client, const char* port_name) {
  JackClient* const client = Client(ext_client, __func__);
  if (!client || !CheckName(port_name, __func__)) {
    return nullptr;
  }
  const jack_port_id_t port = client->GetGraphManager()->GetPort(port_name);
  // The graph says NO_PORT for a name it doesn't find. That is turned into null here, so programs
  // can test the handle alone.
  return port == NO_PORT ? nullptr : Handle(port);
}

jack_port_t* jack_port_by_id(const jack_client_t* /*client*/, jack_port_id_t id) {
  // Makes a handle of any number, without asking whether such a port exists. One that is too
  // large, such as 600, is refused by the functions that use the handle later.
  return Handle(id);
}

const char** jack_get_ports(jack_client_t* ext_client, const char* port_name_pattern,
                            const char* type_name_pattern, unsigned long flags) {
  JackClient* const client = Client(ext_client, __func__);
  return client ? client->GetGraphManager()->GetPorts(port_name_pattern, type_name_pattern, flags)
                : nullptr;
}

const char** jack_port_get_connections(const jack_port_t* port) {
  JackGraphManager* const graph = Graph(port, __func__);
  if (!graph) {
    return nullptr;
  }
  // A connection the program has just made may not be in the current graph yet. Without the wait
  // the list could lack it, except in a real-time thread, which gets the state as it is.
  WaitGraphChange(graph);
  return graph->GetConnections(Index(port));
}

const char** jack_port_get_all_connections(const jack_client_t* ext_client,
                                           const jack_port_t* port) {
  // The client is only checked, not used: the port may belong to another one, and the list is the
  // same as from jack_port_get_connections.
  return Client(ext_client, __func__) && CheckPort(port, __func__) ? jack_port_get_connections(port)
                                                                   : nullptr;
}

int jack_port_connected(const jack_port_t* port) {
  JackGraphManager* const graph = Graph(port, __func__);
  if (!graph) {
    // Tells a failure from a port without connections, which gives 0.
    return -1;
  }
  WaitGraphChange(graph);
  return graph->GetConnectionsNum(Index(port));
}

int jack_port_connected_to(const jack_port_t* port, const char* port_name) {
  JackGraphManager* const graph = Graph(port, __func__);
  // The name is checked before the wait, so a call that can't succeed returns at once.
  if (!graph || !CheckName(port_name, __func__)) {
    return -1;
  }
  WaitGraphChange(graph);
  return graph->ConnectedTo(Index(port), port_name);
}

// Connections.

int jack_connect(jack_client_t* ext_client, const char* source, const char* destination) {
  JackClient* const client = Client(ext_client, __func__);
  // Stops at the first argument that is wrong, so one call reports one mistake. Whether ports of
  // these names exist is left to the client's object.
  return client && CheckName(source, __func__) && CheckName(destination, __func__)
             ? client->PortConnect(source, destination)
             : -1;
}

int jack_disconnect(jack_client_t* ext_client, const char* source, const char* destination) {
  JackClient* const client = Client(ext_client, __func__);
  return client && CheckName(source, __func__) && CheckName(destination, __func__)
             ? client->PortDisconnect(source, destination)
             : -1;
}

int jack_port_connect(jack_client_t* ext_client, jack_port_t* source, jack_port_t* destination) {
  JackClient* const client = Client(ext_client, __func__);
  if (!client) {
    return -1;
  }
  // Both handles are checked here, the source first, because the call below takes indexes and a
  // number out of range must not get into the request.
  if (Index(source) == NO_PORT) {
    jack_error("jack_port_connect called with a NULL src port");
    return -1;
  }
  if (Index(destination) == NO_PORT) {
    jack_error("jack_port_connect called with a NULL dst port");
    return -1;
  }
  return client->PortConnect(Index(source), Index(destination));
}

int jack_port_disconnect(jack_client_t* ext_client, jack_port_t* port) {
  JackClient* const client = Client(ext_client, __func__);
  return client && CheckPort(port, __func__) ? client->PortDisconnect(Index(port)) : -1;
}

// Latency.

jack_nframes_t jack_port_get_latency(jack_port_t* port) {
  const JackPort* const any = Port(port, __func__);
  // 0 may be the port's real latency or mean an incorrect port; only the error message tells them
  // apart.
  return any ? any->GetLatency() : 0;
}

jack_nframes_t jack_port_get_total_latency(jack_client_t* ext_client, jack_port_t* port) {
  JackClient* const client = Client(ext_client, __func__);
  if (!client || !CheckPort(port, __func__)) {
    return 0;
  }
  // The total depends on the connections, so a change just asked for must take effect before it is
  // worked out.
  WaitGraphChange(client->GetGraphManager());
  return client->GetGraphManager()->GetTotalLatency(Index(port));
}

void jack_port_set_latency(jack_port_t* port, jack_nframes_t nframes) {
  // As with the name, any port can be set, since no client is given that could be compared with
  // the owner.
  if (JackPort* const own = Port(port, __func__)) {
    own->SetLatency(nframes);
  }
}

// Has nothing to do: no total is kept here, and jack_port_get_total_latency asks the graph at each
// call.
int jack_recompute_total_latencies(jack_client_t* /*client*/) { return 0; }

// Monitoring.

int jack_port_request_monitor(jack_port_t* port, int onoff) {
  JackGraphManager* const graph = Graph(port, __func__);
  // Any value but 0 means on. The comparison makes it a plain bool, so that 1 and 5 count as the
  // same request.
  return graph ? graph->RequestMonitor(Index(port), onoff != 0) : -1;
}

int jack_port_request_monitor_by_name(jack_client_t* ext_client, const char* port_name, int onoff) {
  JackClient* const client = Client(ext_client, __func__);
  if (!client) {
    return -1;
  }
  // A null name is treated like one that isn't found, so both end in the one message below, which
  // must not be given a null string.
  const jack_port_id_t port = port_name ? client->GetGraphManager()->GetPort(port_name) : NO_PORT;
  if (port == NO_PORT) {
    jack_error("jack_port_request_monitor_by_name called with an incorrect port %s",
               port_name ? port_name : "");
    return -1;
  }
  return client->GetGraphManager()->RequestMonitor(port, onoff != 0);
}

int jack_port_ensure_monitor(jack_port_t* port, int onoff) {
  JackPort* const any = Port(port, __func__);
  return any ? any->EnsureMonitor(onoff != 0) : -1;
}

int jack_port_monitoring_input(jack_port_t* port) {
  const JackPort* const any = Port(port, __func__);
  return any ? any->MonitoringInput() : -1;
}

// Time.

jack_nframes_t jack_frames_since_cycle_start(const jack_client_t* ext_client) {
  JackClient* const client = Client(ext_client, __func__);
  if (!client) {
    return 0;
  }
  const JackTimer timer = FrameTimer(client);
  // Multiplies before it divides, as the other order would give 0 within the first second. 5,000
  // microseconds at 48,000 frames a second give 240,000,000 / 1,000,000 = 240 frames; a fraction
  // is cut off.
  return (GetMicroSeconds() - timer.fCurrentCallback) * client->GetEngineControl()->fSampleRate /
         1000000;
}

jack_nframes_t jack_frame_time(const jack_client_t* ext_client) {
  JackClient* const client = Client(ext_client, __func__);
  // Passes the present time along, so the answer can move on within a period, unlike that of
  // jack_last_frame_time.
  return client ? FrameTimer(client).FrameAt(GetMicroSeconds(),
                                             client->GetEngineControl()->fBufferSize)
                : 0;
}

jack_nframes_t jack_last_frame_time(const jack_client_t* ext_client) {
  JackClient* const client = Client(ext_client, __func__);
  // Taken from the timer without looking at the clock. Called in each process callback, it grows
  // by one buffer from period to period, and a larger step shows that periods were missed.
  return client ? FrameTimer(client).fFrames : 0;
}

// The transport.

int jack_set_sync_callback(jack_client_t* ext_client, JackSyncCallback callback, void* arg) {
  JackClient* const client = Client(ext_client, __func__);
  return client ? client->SetSyncCallback(callback, arg) : -1;
}

int jack_set_sync_timeout(jack_client_t* ext_client, jack_time_t usecs) {
  JackClient* const client = Client(ext_client, __func__);
  return client ? client->SetSyncTimeout(usecs) : -1;
}

int jack_set_timebase_callback(jack_client_t* ext_client, int conditional,
                               JackTimebaseCallback callback, void* arg) {
  JackClient* const client = Client(ext_client, __func__);
  // The condition and the callback go on together, so that the client's object decides whether an
  // existing timebase master may be replaced.
  return client ? client->SetTimebaseCallback(conditional, callback, arg) : -1;
}

int jack_release_timebase(jack_client_t* ext_client) {
  JackClient* const client = Client(ext_client, __func__);
  return client ? client->ReleaseTimebase() : -1;
}

void jack_transport_start(jack_client_t* ext_client) {
  // Like jack_transport_stop it answers nothing, so a program that wants to know what became of
  // the request must use jack_transport_query.
  if (JackClient* const client = Client(ext_client, __func__)) {
    client->TransportStart();
  }
}

void jack_transport_stop(jack_client_t* ext_client) {
  if (JackClient* const client = Client(ext_client, __func__)) {
    client->TransportStop();
  }
}

int jack_transport_locate(jack_client_t* ext_client, jack_nframes_t frame) {
  JackClient* const client = Client(ext_client, __func__);
  return client ? client->TransportLocate(frame) : -1;
}

int jack_transport_reposition(jack_client_t* ext_client, jack_position_t* pos) {
  JackClient* const client = Client(ext_client, __func__);
  return client ? client->TransportReposition(pos) : -1;
}

jack_transport_state_t jack_transport_query(const jack_client_t* ext_client, jack_position_t* pos) {
  JackClient* const client = Client(ext_client, __func__);
  // For a null client the transport counts as stopped and `pos` is left as it was, so a caller
  // must not rely on its content then.
  return client ? client->TransportQuery(pos) : JackTransportStopped;
}

jack_nframes_t jack_get_current_transport_frame(const jack_client_t* ext_client) {
  JackClient* const client = Client(ext_client, __func__);
  return client ? client->GetCurrentTransportFrame() : 0;
}

void jack_set_transport_info(jack_client_t* /*client*/, jack_transport_info_t* info) {
  JackLog("jack_set_transport_info : deprecated");
  // The structure usually lies on the caller's stack. Clearing it keeps a program that reads it
  // afterwards from working with whatever was there before.
  if (info) {
    memset(info, 0, sizeof(*info));
  }
}

void jack_get_transport_info(jack_client_t* /*client*/, jack_transport_info_t* info) {
  JackLog("jack_get_transport_info : deprecated");
  // Cleared as above. No field is marked as valid then, so a program can see that it got no
  // position.
  if (info) {
    memset(info, 0, sizeof(*info));
  }
}

// Threads.

int jack_client_create_thread(jack_client_t* /*client*/, pthread_t* thread, int priority,
                              int realtime, void* (*start_routine)(void*), void* arg) {
  // The thread isn't tied to the client, which may even be null: closing the client neither ends
  // nor waits for it.
  return JackPosixThread::StartImp(thread, priority, realtime, start_routine, arg);
}

int jack_acquire_real_time_scheduling(pthread_t thread, int priority) {
  return JackPosixThread::AcquireRealTimeImp(thread, priority);
}

int jack_drop_real_time_scheduling(pthread_t thread) {
  return JackPosixThread::DropRealTimeImp(thread);
}

// What this server doesn't have.

char* jack_get_internal_client_name(jack_client_t* /*client*/, jack_intclient_t /*intclient*/) {
  JackLog("jack_get_internal_client_name: not yet implemented\n");
  // On the heap although it is empty, since freeing a literal would be an error.
  return strdup("");  // callers free it
}

jack_intclient_t jack_internal_client_handle(jack_client_t* /*client*/, const char* /*client_name*/,
                                             jack_status_t* /*status*/) {
  JackLog("jack_internal_client_handle: not yet implemented\n");
  // 0 is no client's handle, and the caller's status is left as it was.
  return 0;
}

jack_intclient_t jack_internal_client_load(jack_client_t* /*client*/, const char* /*client_name*/,
                                           jack_options_t /*options*/, jack_status_t* /*status*/,
                                           ...) {
  JackLog("jack_internal_client_load: not yet implemented\n");
  return 0;
}

jack_status_t jack_internal_client_unload(jack_client_t* /*client*/,
                                          jack_intclient_t /*intclient*/) {
  JackLog("jack_internal_client_unload: not yet implemented\n");
  // The same for every handle, since loading never gives out one that could be unloaded.
  return JackFailure;
}

float jack_get_max_delayed_usecs(jack_client_t* /*client*/) {
  JackLog("jack_get_max_delayed_usecs: not yet implemented\n");
  // A plain 0 without looking at the client, so null isn't reported here either.
  return 0;
}

float jack_get_xrun_delayed_usecs(jack_client_t* /*client*/) {
  JackLog("jack_get_xrun_delayed_usecs: not yet implemented\n");
  return 0;
}

void jack_reset_max_delayed_usecs(jack_client_t* /*client*/) {
  JackLog("jack_reset_max_delayed_usecs: not yet implemented\n");
}

/*
 * Passes each call to the wrapped client, and for opening, closing, activation and port calls also
 * keeps counters and a port history from which it writes the log. Open comes first, since it sets
 * the client name that the messages and the name lookups use, and opens the stream. Port calls
 * then find their record through the FindPort overloads, and the destructor turns the counters and
 * records into the summary. Counters, list and stream are plain members without a lock, so calls
 * that touch them must not overlap.
 */
#include "common/debug_client.h"

#include <algorithm>
#include <ctime>
#include <utility>

#include "common/log.h"

namespace {

// Upper limit on the records in fPortList, which only grows: unregistering marks a record but
// keeps it. A port registered beyond the limit is still counted, but later calls on it are logged
// as concerning an unknown port.
constexpr size_t kHistorySize = 2047;

}  // namespace

// Takes ownership of `client`, which must not be null: the methods use it without a check.
JackDebugClient::JackDebugClient(std::unique_ptr<JackClient> client) : fClient(std::move(client)) {}

// The summary has to be written in the destructor's body, while the stream, the counters and the
// records still exist. Members then go in reverse order of declaration, so the log is closed
// before the wrapped client is deleted.
JackDebugClient::~JackDebugClient() { WriteSummary(); }

// Works from the counters and records alone and asks the wrapped client nothing, so it also works
// after Close. The counters hold numbers of calls, so the "1:yes / 0:no" values can exceed 1.
void JackDebugClient::WriteSummary() {
  fStream << "\n\n----------------------------------- JackDebugClient summary "
             "------------------------------- \n\n"
          << "Client flags ( 1:yes / 0:no ) :\n"
          << "- Client call activated : " << fIsActivated << "\n"
          << "- Client call deactivated : " << fIsDeactivated << "\n"
          << "- Client call closed : " << fIsClosed << "\n"
          << "- Total number of instantiated port : " << fTotalPortNumber << "\n"
          << "- Number of port remaining open when exiting client : " << fOpenPortNumber << "\n";
  // Differs from 0 in both directions: one registration followed by two unregistrations gives -1
  // and is reported as well.
  if (fOpenPortNumber != 0) {
    fStream << "!!! WARNING !!! Some ports have not been unregistrated ! Incorrect exiting !\n";
  }
  // Compares numbers of calls. Two activations and one deactivation are reported; a client that
  // did neither has 0 and 0 and passes.
  if (fIsActivated != fIsDeactivated) {
    fStream << "!!! ERROR !!! Client seem do not perform symetric activation-deactivation ! (not "
               "the same number of activate and deactivate)\n";
  }
  if (fIsClosed == 0) {
    fStream << "!!! ERROR !!! Client have not been closed with jack_client_close() !\n";
  }
  fStream << "\n\n---------------------------- JackDebugClient detailed port summary "
             "------------------------ \n\n";
  int number = 0;
  for (const PortRecord& port : fPortList) {
    fStream << "\nPort index (internal debug test value) : " << ++number << "\n"
            << "- Name : " << port.name << "\n"
            << "- idport : " << port.idport << "\n"
            << "- IsConnected : " << port.IsConnected << "\n"
            << "- IsUnregistrated : " << port.IsUnregistrated << "\n";
    if (port.IsUnregistrated == 0) {
      fStream << "!!! WARNING !!! Port have not been unregistrated ! Incorrect exiting !\n";
    }
  }
  fStream << "delete object JackDebugClient : end of tracing\n";
}

// The wrapped client is opened first so that the log can start with its result. The log is created
// even when that fails, and a log that can't be created leaves the result as it was.
int JackDebugClient::Open(const char* name) {
  const int result = fClient->Open(name);
  fClientName = name;
  const time_t now = time(nullptr);
  tm local;
  // "%I-%M" yields five characters and a terminator, which fit in the 8 bytes. The hour is on the
  // 12-hour clock: 15:07 becomes "03-07".
  char time_text[8];
  strftime(time_text, sizeof(time_text), "%I-%M", localtime_r(&now, &local));
  std::string file = std::string("JackClientDebug-") + name + "-" + time_text + ".log";
  // A slash in the client's name would be taken as a folder separator by the file system. Client
  // "a/b" at 15:07 logs to JackClientDebug-a%b-03-07.log.
  std::replace(file.begin(), file.end(), '/', '%');
  // Replaces an existing file of the same name. If opening fails, later output to the stream has
  // no effect, which is why the other methods write without checking it.
  fStream.open(file);
  if (!fStream) {
    JackLog("JackDebugClient::Open : cannot open log file\n");
  } else if (result == -1) {
    fStream << "Trying to Open Client with name '" << name
            << "' with bad result (client not opened)." << result << std::endl;
  } else {
    fStream << "Open Client with name '" << name << "'." << std::endl;
  }
  return result;
}

// Unlike the other logged calls, this one writes and flushes its line before passing the call on,
// so the line is in the file even if the wrapped client's Close doesn't return.
int JackDebugClient::Close() {
  fIsClosed++;
  fStream << Called() << " was Closed" << std::endl;
  return fClient->Close();
}

// The call is counted whatever the result, so the summary compares calls made, not successful
// ones. Deactivate does the same.
int JackDebugClient::Activate() {
  const int result = fClient->Activate();
  fIsActivated++;
  // Looks at earlier deactivations: the message appears for activate, deactivate, activate.
  if (fIsDeactivated > 0) {
    fStream << Called() << " call activate a new time (it already call 'activate' previously).\n";
  }
  fStream << Called() << " Activated" << std::endl;
  if (result != 0) {
    fStream << Called() << " try to activate but server return " << result << " ." << std::endl;
  }
  return result;
}

int JackDebugClient::Deactivate() {
  const int result = fClient->Deactivate();
  fIsDeactivated++;
  // fIsActivated never goes down, so this speaks only as long as Activate has not been called at
  // all.
  if (fIsActivated == 0) {
    fStream << Called() << " deactivate while it hasn't been previoulsy activated !\n";
  }
  fStream << Called() << " Deactivated" << std::endl;
  if (result != 0) {
    fStream << Called() << " try to deactivate but server return " << result << " ." << std::endl;
  }
  return result;
}

// Ports.

template <typename Matches>
JackDebugClient::PortRecord* JackDebugClient::FindPort(Matches matches) {
  // Searches from the back because an id or name can occur in several records. If id 5 was
  // registered as "in", unregistered and then registered as "out", the record of "out" is found.
  // The pointer leads into the vector and is valid only until the next push_back, so callers must
  // not keep it.
  const auto found = std::find_if(fPortList.rbegin(), fPortList.rend(), matches);
  return found == fPortList.rend() ? nullptr : &*found;
}

JackDebugClient::PortRecord* JackDebugClient::FindPort(jack_port_id_t port) {
  return FindPort([port](const PortRecord& record) { return record.idport == port; });
}

// Records hold the short port name, so the client's name is put in front before comparing: port
// "out" of client "synth" matches "synth:out". If both ends are this client's ports, the one
// registered later is returned.
JackDebugClient::PortRecord* JackDebugClient::FindPort(const char* src, const char* dst) {
  return FindPort([=, this](const PortRecord& record) {
    const std::string name = FullName(record);
    return name == src || name == dst;
  });
}

int JackDebugClient::PortRegister(const char* port_name, const char* port_type, unsigned long flags,
                                  unsigned long buffer_size) {
  const int port = fClient->PortRegister(port_name, port_type, flags, buffer_size);
  // Here 0 means failure, as port index 0 is never given to a client. Such a call leaves counters
  // and history untouched.
  if (port == 0) {
    fStream << Called() << " try port Register ('" << port_name << "') and server return error  "
            << port << " ." << std::endl;
    return port;
  }
  if (fPortList.size() < kHistorySize) {
    fPortList.push_back({.idport = static_cast<jack_port_id_t>(port), .name = port_name});
  } else {
    fStream << "!!! WARNING !!! History is full : no more port history will be recorded.\n";
  }
  fTotalPortNumber++;
  fOpenPortNumber++;
  fStream << Called() << " port Register with portname '" << port_name << " port " << port << "' ."
          << std::endl;
  return port;
}

int JackDebugClient::PortUnRegister(jack_port_id_t port) {
  const int result = fClient->PortUnRegister(port);
  fOpenPortNumber--;
  if (PortRecord* const record = FindPort(port)) {
    // Tested before the increment below, so the first unregistration is silent and the second one
    // is reported.
    if (record->IsUnregistrated > 0) {
      fStream << "!!! ERROR !!! : '" << fClientName << "' id deregistering port '" << record->name
              << "' that have already been unregistered !\n";
    }
    record->IsUnregistrated++;
  } else {
    fStream << "JackClientDebug : PortUnregister : port " << port
            << " was not previously registered !\n";
  }
  if (result != 0) {
    fStream << Called() << " try to do PortUnregister and server return " << result << " ).\n";
  }
  fStream << Called() << " unregister port '" << port << "'." << std::endl;
  return result;
}

int JackDebugClient::PortConnect(jack_port_id_t src, jack_port_id_t dst) {
  if (fIsActivated == 0) {
    fStream << "!!! ERROR !!! : Trying to connect port  " << src << " to  " << dst
            << " while the client has not been activated !\n";
  }
  const int result = fClient->PortConnect(src, dst);
  // Either end may be this client's port, the other usually belonging to another client, so one
  // match is enough. The messages below name the end that was found.
  PortRecord* const record =
      FindPort([=](const PortRecord& port) { return port.idport == src || port.idport == dst; });
  if (record) {
    if (record->IsUnregistrated > 0) {
      fStream << "!!! ERROR !!! : Connecting port  " << record->idport
              << " previoulsy unregistered !\n";
    }
    record->IsConnected++;
    fStream << "Connecting port " << record->idport << ". ";
  } else {
    fStream << "JackClientDebug : PortConnect : port was not found in debug database !\n";
  }
  if (result == -1) {
    fStream << Called() << " try to do Portconnect but server return " << result << " .\n";
  }
  fStream.flush();
  return result;
}

int JackDebugClient::PortDisconnect(jack_port_id_t src) {
  if (fIsActivated == 0) {
    fStream << "!!! ERROR !!! : Trying to disconnect port  " << src
            << " while that client has not been activated !\n";
  }
  const int result = fClient->PortDisconnect(src);
  if (PortRecord* const record = FindPort(src)) {
    if (record->IsUnregistrated > 0) {
      fStream << "!!! ERROR !!! : Disconnecting port  " << src << " previoulsy unregistered !\n";
    }
    record->IsConnected--;
    fStream << "Disconnecting port " << src << ". \n";
  } else {
    fStream << "JackClientDebug : PortDisconnect : port was not found in debug database !\n";
  }
  if (result != 0) {
    fStream << Called() << " try to do PortDisconnect but server return " << result << " .\n";
  }
  fStream.flush();
  return result;
}

int JackDebugClient::PortConnect(const char* src, const char* dst) {
  if (fIsActivated == 0) {
    fStream << "!!! ERROR !!! Trying to connect a port ( " << src << " to " << dst
            << ") while the client has not been activated !\n";
  }
  const int result = fClient->PortConnect(src, dst);
  if (PortRecord* const record = FindPort(src, dst)) {
    if (record->IsUnregistrated > 0) {
      // The record may stand for either end; comparing its full name with `src` tells which one to
      // name in the message.
      const bool is_src = FullName(*record) == src;
      fStream << "!!! ERROR !!! Connecting port " << (is_src ? src : std::string(" ") + dst)
              << " previoulsy unregistered !\n";
    }
    record->IsConnected++;
    fStream << "Connecting port " << src << " to " << dst << ". ";
  } else {
    fStream << "JackClientDebug : PortConnect : port was not found in debug database !\n";
  }
  if (result != 0) {
    fStream << Called() << " try to do PortConnect but server return " << result << " .\n";
  }
  fStream.flush();
  return result;
}

int JackDebugClient::PortDisconnect(const char* src, const char* dst) {
  if (fIsActivated == 0) {
    fStream << "!!! ERROR !!! Trying to disconnect a port ( " << src << " to " << dst
            << ") while the client has not been activated !\n";
  }
  const int result = fClient->PortDisconnect(src, dst);
  if (PortRecord* const record = FindPort(src, dst)) {
    if (record->IsUnregistrated > 0) {
      const bool is_src = FullName(*record) == src;
      fStream << "!!! ERROR !!! : "
              << (is_src ? std::string("Disconnecting port ") + src
                         : std::string("Disonnecting port  ") + dst)
              << " previoulsy unregistered !\n";
    }
    record->IsConnected--;
    fStream << "disconnecting port " << src << ". ";
  } else {
    fStream << "JackClientDebug : PortDisConnect : port was not found in debug database !\n";
  }
  if (result != 0) {
    fStream << Called() << " try to do PortDisconnect but server return " << result << " .\n";
  }
  fStream.flush();
  return result;
}

// What only passes the call on.

JackGraphManager* JackDebugClient::GetGraphManager() const { return fClient->GetGraphManager(); }

JackEngineControl* JackDebugClient::GetEngineControl() const { return fClient->GetEngineControl(); }

JackClientControl* JackDebugClient::GetClientControl() const { return fClient->GetClientControl(); }

bool JackDebugClient::InCallback() const { return fClient->InCallback(); }

void JackDebugClient::WaitForThreads() { fClient->WaitForThreads(); }

int JackDebugClient::ClientNotify(int refnum, const char* name, int notify, int sync, int value) {
  return fClient->ClientNotify(refnum, name, notify, sync, value);
}

int JackDebugClient::SetBufferSize(jack_nframes_t frames) { return fClient->SetBufferSize(frames); }

int JackDebugClient::SetFreeWheel(int onoff) { return fClient->SetFreeWheel(onoff); }

// Isn't counted as Close: a client that is shut down without a Close call is still reported as not
// closed in the summary.
void JackDebugClient::ShutDown() { fClient->ShutDown(); }

pthread_t JackDebugClient::GetThreadID() { return fClient->GetThreadID(); }

int JackDebugClient::PortIsMine(jack_port_id_t port) { return fClient->PortIsMine(port); }

int JackDebugClient::ReleaseTimebase() { return fClient->ReleaseTimebase(); }

int JackDebugClient::SetSyncCallback(JackSyncCallback callback, void* arg) {
  return fClient->SetSyncCallback(callback, arg);
}

int JackDebugClient::SetSyncTimeout(jack_time_t usecs) { return fClient->SetSyncTimeout(usecs); }

int JackDebugClient::SetTimebaseCallback(int conditional, JackTimebaseCallback callback,
                                         void* arg) {
  return fClient->SetTimebaseCallback(conditional, callback, arg);
}

int JackDebugClient::TransportLocate(jack_nframes_t frame) {
  return fClient->TransportLocate(frame);
}

jack_transport_state_t JackDebugClient::TransportQuery(jack_position_t* pos) {
  return fClient->TransportQuery(pos);
}

jack_nframes_t JackDebugClient::GetCurrentTransportFrame() {
  return fClient->GetCurrentTransportFrame();
}

int JackDebugClient::TransportReposition(const jack_position_t* pos) {
  return fClient->TransportReposition(pos);
}

void JackDebugClient::TransportStart() { fClient->TransportStart(); }

void JackDebugClient::TransportStop() { fClient->TransportStop(); }

void JackDebugClient::OnShutdown(JackShutdownCallback callback, void* arg) {
  fClient->OnShutdown(callback, arg);
}

// The application's callback goes to the wrapped client as it is, with no logging wrapped around
// it, so this class adds no file output to the process cycle.
int JackDebugClient::SetProcessCallback(JackProcessCallback callback, void* arg) {
  return fClient->SetProcessCallback(callback, arg);
}

int JackDebugClient::SetXRunCallback(JackXRunCallback callback, void* arg) {
  return fClient->SetXRunCallback(callback, arg);
}

int JackDebugClient::SetInitCallback(JackThreadInitCallback callback, void* arg) {
  return fClient->SetInitCallback(callback, arg);
}

int JackDebugClient::SetGraphOrderCallback(JackGraphOrderCallback callback, void* arg) {
  return fClient->SetGraphOrderCallback(callback, arg);
}

int JackDebugClient::SetBufferSizeCallback(JackBufferSizeCallback callback, void* arg) {
  return fClient->SetBufferSizeCallback(callback, arg);
}

int JackDebugClient::SetFreewheelCallback(JackFreewheelCallback callback, void* arg) {
  return fClient->SetFreewheelCallback(callback, arg);
}

int JackDebugClient::SetPortRegistrationCallback(JackPortRegistrationCallback callback, void* arg) {
  return fClient->SetPortRegistrationCallback(callback, arg);
}

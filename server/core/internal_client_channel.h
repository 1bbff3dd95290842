/*
 * Turns each channel request into a plain function call on the caller's thread, with the return
 * value stored in `result` before the call returns. Buffer size and freewheel go to the server,
 * everything else to the engine. No request is queued, so the caller waits for as long as the
 * engine's lock or a cycle takes.
 */
#pragma once

#include "common/channels.h"
#include "core/server.h"

/// Hands the requests of a client inside the server's process to the server and its engine.
class JackInternalClientChannel : public JackClientChannelInterface {
 public:
  // The engine pointer is fetched once, so the server must have its engine by now, and both must
  // outlive the channel.
  explicit JackInternalClientChannel(JackServer* server)
      : fServer(server), fEngine(server->GetEngine()) {}

  void ClientOpen(const char* name, int* refnum, JackEngineControl** control,
                  JackGraphManager** manager, JackClientInterface* client, int* result) override {
    *result = fEngine->ClientInternalOpen(name, refnum, control, manager, client);
    // Kept because SetFreewheel is given no refnum. It is copied after a failed open too, and then
    // holds whatever the engine left there.
    fRefNum = *refnum;
  }
  // Uses the closing that waits for a cycle, so the driver's thread has let go of the client
  // before its owner deletes it.
  void ClientClose(int refnum, int* result) override {
    *result = fEngine->ClientInternalClose(refnum);
  }
  void ClientActivate(int refnum, int* result) override {
    *result = fEngine->ClientActivate(refnum);
  }
  void ClientDeactivate(int refnum, int* result) override {
    *result = fEngine->ClientDeactivate(refnum);
  }

  void PortRegister(int refnum, const char* name, unsigned flags, unsigned bufferSize,
                    jack_port_id_t* port, int* result) override {
    *result = fEngine->PortRegister(refnum, name, flags, bufferSize, port);
  }
  void PortUnRegister(int refnum, jack_port_id_t port, int* result) override {
    *result = fEngine->PortUnRegister(refnum, port);
  }
  void PortConnect(int refnum, const char* src, const char* dst, int* result) override {
    *result = fEngine->PortConnect(refnum, src, dst);
  }
  void PortDisconnect(int refnum, const char* src, const char* dst, int* result) override {
    *result = fEngine->PortDisconnect(refnum, src, dst);
  }
  // Takes port indexes where the overload above takes names; the engine has a matching overload
  // for each.
  void PortConnect(int refnum, jack_port_id_t src, jack_port_id_t dst, int* result) override {
    *result = fEngine->PortConnect(refnum, src, dst);
  }
  void PortDisconnect(int refnum, jack_port_id_t src, jack_port_id_t dst, int* result) override {
    *result = fEngine->PortDisconnect(refnum, src, dst);
  }

  void SetBufferSize(jack_nframes_t frames, int* result) override {
    *result = fServer->SetBufferSize(frames);
  }
  // Any value other than 0 switches freewheeling on, and the remembered refnum tells the server
  // who asked.
  void SetFreewheel(int onoff, int* result) override {
    *result = fServer->SetFreewheel(onoff != 0, fRefNum);
  }
  void ReleaseTimebase(int refnum, int* result) override {
    *result = fEngine->ReleaseTimebase(refnum);
  }
  void SetTimebaseCallback(int refnum, int conditional, int* result) override {
    *result = fEngine->SetTimebaseCallback(refnum, conditional);
  }

 private:
  JackServer* const fServer;
  JackEngine* const fEngine;
  // Is -1 until ClientOpen has run.
  int fRefNum = -1;
};

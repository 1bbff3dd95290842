#pragma once

#include <jack/types.h>

#include <cstdio>
#include <cstring>
#include <tuple>

#include "common/constants.h"

// What travels between the server and its clients: the fields one after another in the machine's
// own format, without padding. Peers of other builds speak this, so the layouts are fixed.

/// Whatever messages are written to and read from. Answers are 0 when all bytes moved, else -1.
class JackChannelTransaction {
 public:
  virtual ~JackChannelTransaction() = default;
  virtual int Read(void* data, int len) = 0;
  virtual int Write(const void* data, int len) = 0;
};

namespace wire {

template <typename... Field>
constexpr int Size(const std::tuple<Field&...>*) {
  return (int{sizeof(Field)} + ...);
}

template <typename... Field>
void Pack(const std::tuple<Field&...>& fields, char* bytes) {
  auto put = [&bytes](const auto& field) {
    memcpy(bytes, &field, sizeof(field));
    bytes += sizeof(field);
  };
  std::apply([&put](const auto&... field) { (put(field), ...); }, fields);
}

template <typename Field>
bool Unpack(const char*& bytes, Field& field) {
  memcpy(&field, bytes, sizeof(field));
  bytes += sizeof(field);
  if constexpr (std::is_array_v<Field>) {
    return memchr(field, 0, sizeof(field)) != nullptr;
  }
  return true;
}

/// Writes the fields in one piece, so that a message is never half sent.
template <typename... Field>
int Write(JackChannelTransaction* trans, const std::tuple<Field&...>& fields) {
  char bytes[(sizeof(Field) + ...)];
  Pack(fields, bytes);
  return trans->Write(bytes, sizeof(bytes));
}

/// Fails also when a text has no terminator. Fields that the transaction leaves alone keep their
/// values.
template <typename... Field>
int Read(JackChannelTransaction* trans, const std::tuple<Field&...>& fields) {
  char bytes[(sizeof(Field) + ...)];
  Pack(fields, bytes);
  if (trans->Read(bytes, sizeof(bytes)) < 0) {
    return -1;
  }
  const char* next = bytes;
  return std::apply([&next](auto&... field) { return (Unpack(next, field) & ...); }, fields) ? 0
                                                                                             : -1;
}

/// Cuts what is too long.
template <size_t Size>
void SetText(char (&field)[Size], const char* text) {
  snprintf(field, Size, "%s", text);
}

}  // namespace wire

/// The receiver reads the type with a plain JackRequest, then the rest with that type's class.
class JackRequest {
 public:
  enum RequestType {
    kRegisterPort = 1,
    kUnRegisterPort = 2,
    kConnectPorts = 3,
    kDisconnectPorts = 4,
    kSetTimeBaseClient = 5,  // 5 and 8 to 11 are reserved: nobody sends them
    kActivateClient = 6,
    kDeactivateClient = 7,
    kDisconnectPort = 8,
    kSetClientCapabilities = 9,
    kGetPortConnections = 10,
    kGetPortNConnections = 11,
    kReleaseTimebase = 12,
    kSetTimebaseCallback = 13,
    kSetBufferSize = 20,
    kSetFreeWheel = 21,
    kClientOpen = 22,
    kClientClose = 23,
    kConnectNamePorts = 24,
    kDisconnectNamePorts = 25,
    kNotification = 26,
  };

  JackRequest() = default;
  explicit JackRequest(int type) : fType(type) {}
  virtual ~JackRequest() = default;

  virtual int Read(JackChannelTransaction* trans) { return wire::Read(trans, std::tie(fType)); }
  virtual int Write(JackChannelTransaction* trans) { return wire::Write(trans, std::tie(fType)); }

  int fType = 0;
};

/// The part that all requests share: `Request` lists what follows its type in Fields().
template <typename Request, int Type>
class JackRequestOf : public JackRequest {
 public:
  static constexpr int kType = Type;

  JackRequestOf() : JackRequest(Type) {}

  int Read(JackChannelTransaction* trans) override { return wire::Read(trans, Fields()); }
  int Write(JackChannelTransaction* trans) override {
    return wire::Write(trans, std::tuple_cat(std::tie(fType), Fields()));
  }

  /// Bytes that follow the type.
  static constexpr int BodySize() {
    return wire::Size(static_cast<decltype(std::declval<Request&>().Fields())*>(nullptr));
  }

 private:
  auto Fields() { return static_cast<Request*>(this)->Fields(); }
};

class JackPortRegisterRequest
    : public JackRequestOf<JackPortRegisterRequest, JackRequest::kRegisterPort> {
 public:
  JackPortRegisterRequest() = default;
  JackPortRegisterRequest(int refnum, const char* name, const char* port_type, unsigned flags,
                          unsigned buffer_size)
      : fRefNum(refnum), fFlags(flags), fBufferSize(buffer_size) {
    wire::SetText(fName, name);
    wire::SetText(fPortType, port_type);
  }
  auto Fields() { return std::tie(fRefNum, fName, fPortType, fFlags, fBufferSize); }

  int fRefNum = -1;
  char fName[PORT_NAME_SIZE] = {};  // "client:port"
  char fPortType[PORT_TYPE_SIZE] = {};
  unsigned fFlags = 0;
  unsigned fBufferSize = 0;
};

class JackPortUnRegisterRequest
    : public JackRequestOf<JackPortUnRegisterRequest, JackRequest::kUnRegisterPort> {
 public:
  JackPortUnRegisterRequest() = default;
  JackPortUnRegisterRequest(int refnum, jack_port_id_t port) : fRefNum(refnum), fPortIndex(port) {}
  auto Fields() { return std::tie(fRefNum, fPortIndex); }

  int fRefNum = -1;
  jack_port_id_t fPortIndex = NO_PORT;
};

template <int Type>
class JackPortPairRequest : public JackRequestOf<JackPortPairRequest<Type>, Type> {
 public:
  JackPortPairRequest() = default;
  JackPortPairRequest(int refnum, jack_port_id_t src, jack_port_id_t dst)
      : fRefNum(refnum), fSrc(src), fDst(dst) {}
  auto Fields() { return std::tie(fRefNum, fSrc, fDst); }

  int fRefNum = -1;
  jack_port_id_t fSrc = NO_PORT;
  jack_port_id_t fDst = NO_PORT;
};
using JackPortConnectRequest = JackPortPairRequest<JackRequest::kConnectPorts>;
using JackPortDisconnectRequest = JackPortPairRequest<JackRequest::kDisconnectPorts>;  // ALL_PORTS

template <int Type>
class JackPortNamePairRequest : public JackRequestOf<JackPortNamePairRequest<Type>, Type> {
 public:
  JackPortNamePairRequest() = default;
  JackPortNamePairRequest(int refnum, const char* src, const char* dst) : fRefNum(refnum) {
    wire::SetText(fSrc, src);
    wire::SetText(fDst, dst);
  }
  auto Fields() { return std::tie(fRefNum, fSrc, fDst); }

  int fRefNum = -1;
  char fSrc[PORT_NAME_SIZE] = {};
  char fDst[PORT_NAME_SIZE] = {};
};
using JackPortConnectNameRequest = JackPortNamePairRequest<JackRequest::kConnectNamePorts>;
using JackPortDisconnectNameRequest = JackPortNamePairRequest<JackRequest::kDisconnectNamePorts>;

template <int Type>
class JackRefNumRequest : public JackRequestOf<JackRefNumRequest<Type>, Type> {
 public:
  explicit JackRefNumRequest(int refnum = -1) : fRefNum(refnum) {}
  auto Fields() { return std::tie(fRefNum); }

  int fRefNum;
};
using JackActivateRequest = JackRefNumRequest<JackRequest::kActivateClient>;
using JackDeactivateRequest = JackRefNumRequest<JackRequest::kDeactivateClient>;
using JackReleaseTimebaseRequest = JackRefNumRequest<JackRequest::kReleaseTimebase>;
using JackClientCloseRequest = JackRefNumRequest<JackRequest::kClientClose>;

class JackSetTimebaseCallbackRequest
    : public JackRequestOf<JackSetTimebaseCallbackRequest, JackRequest::kSetTimebaseCallback> {
 public:
  JackSetTimebaseCallbackRequest() = default;
  JackSetTimebaseCallbackRequest(int refnum, int conditional)
      : fRefNum(refnum), fConditionnal(conditional) {}
  auto Fields() { return std::tie(fRefNum, fConditionnal); }

  int fRefNum = -1;
  int fConditionnal = 0;  // become master only if there is none
};

class JackSetBufferSizeRequest
    : public JackRequestOf<JackSetBufferSizeRequest, JackRequest::kSetBufferSize> {
 public:
  explicit JackSetBufferSizeRequest(jack_nframes_t frames = 0) : fBufferSize(frames) {}
  auto Fields() { return std::tie(fBufferSize); }

  jack_nframes_t fBufferSize;
};

class JackSetFreeWheelRequest
    : public JackRequestOf<JackSetFreeWheelRequest, JackRequest::kSetFreeWheel> {
 public:
  explicit JackSetFreeWheelRequest(int onoff = 0) : fOnOff(onoff) {}
  auto Fields() { return std::tie(fOnOff); }

  int fOnOff;
};

class JackClientOpenRequest
    : public JackRequestOf<JackClientOpenRequest, JackRequest::kClientOpen> {
 public:
  JackClientOpenRequest() = default;
  explicit JackClientOpenRequest(const char* name) { wire::SetText(fName, name); }
  auto Fields() { return std::tie(fName); }

  char fName[CLIENT_NAME_SIZE] = {};
};

/// From the server's driver thread to its request thread; it has no result.
class JackClientNotificationRequest
    : public JackRequestOf<JackClientNotificationRequest, JackRequest::kNotification> {
 public:
  JackClientNotificationRequest() = default;
  JackClientNotificationRequest(int refnum, int notify, int value)
      : fRefNum(refnum), fNotify(notify), fValue(value) {}
  auto Fields() { return std::tie(fRefNum, fNotify, fValue); }

  int fRefNum = -1;
  int fNotify = -1;
  int fValue = 0;
};

/// Every result stands for a failure until it is filled in.
class JackResult {
 public:
  virtual ~JackResult() = default;
  virtual int Read(JackChannelTransaction* trans) { return wire::Read(trans, std::tie(fResult)); }
  virtual int Write(JackChannelTransaction* trans) { return wire::Write(trans, std::tie(fResult)); }

  int fResult = -1;  // 0, or negative on failure, or the operation's own code
};

class JackPortRegisterResult : public JackResult {
 public:
  int Read(JackChannelTransaction* trans) override { return wire::Read(trans, Fields()); }
  int Write(JackChannelTransaction* trans) override { return wire::Write(trans, Fields()); }
  auto Fields() -> std::tuple<int&, jack_port_id_t&> { return std::tie(fResult, fPortIndex); }

  jack_port_id_t fPortIndex = NO_PORT;
};

class JackClientOpenResult : public JackResult {
 public:
  int Read(JackChannelTransaction* trans) override { return wire::Read(trans, Fields()); }
  int Write(JackChannelTransaction* trans) override { return wire::Write(trans, Fields()); }
  auto Fields() -> std::tuple<int&, int&, int&, int&, unsigned&> {
    return std::tie(fResult, fSharedEngine, fSharedClient, fSharedGraph, fProtocolVersion);
  }

  static constexpr int kNameTaken = -2;  // a result: there is a client of that name

  // Registry indexes of the shared records.
  int fSharedEngine = -1;
  int fSharedClient = -1;
  int fSharedGraph = -1;
  unsigned fProtocolVersion = 0;  // always; the records' version stands in JackEngineControl
};

/// From the server to a client's notification socket. With fSync the client answers with one
/// JackResult.
class JackClientNotification {
 public:
  JackClientNotification() = default;
  JackClientNotification(const char* name, int refnum, int notify, int sync, int value)
      : fRefNum(refnum), fNotify(notify), fValue(value), fSync(sync) {
    wire::SetText(fName, name);
  }
  int Read(JackChannelTransaction* trans) { return wire::Read(trans, Fields()); }
  int Write(JackChannelTransaction* trans) { return wire::Write(trans, Fields()); }

  char fName[CLIENT_NAME_SIZE] = {};  // of the client that it concerns
  int fRefNum = -1;
  int fNotify = -1;
  int fValue = 0;
  int fSync = 0;

 private:
  auto Fields() -> std::tuple<char (&)[CLIENT_NAME_SIZE], int&, int&, int&, int&> {
    return std::tie(fName, fRefNum, fNotify, fValue, fSync);
  }
};

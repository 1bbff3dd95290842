// What a Crossplug plug-in and its GUI tell each other through a pipe, in the machine's byte order.
#pragma once

#include <cstddef>
#include <cstdint>
#include <functional>
#include <source_location>
#include <string>
#include <string_view>
#include <vector>

enum RemotePluginOpcode : int32_t { OpTerminate = 103, OpParameterChange = 302, OpReady = 501 };

/// The other side has closed the pipe, or what comes through it makes no sense.
class RemotePluginClosedException {};

using Caller = std::source_location;  // is named when something fails

/// All of it or an exception. Answers `count`.
size_t rdwr_tryWrite(int fd, const void* data, size_t count, Caller caller = Caller::current());
void rdwr_writeOpcode(int fd, RemotePluginOpcode opcode, Caller caller = Caller::current());
void rdwr_writeInt(int fd, int32_t value, Caller caller = Caller::current());
void rdwr_writeFloat(int fd, float value, Caller caller = Caller::current());
void rdwr_writeString(int fd, std::string_view text, Caller caller = Caller::current());

/// What a reader does, again and again, while the rest of a value hasn't come.
using Wait = std::function<void()>;
void rdwr_sleep();

void rdwr_tryRead(int fd, void* data, size_t count, const Wait& wait = rdwr_sleep,
                  Caller caller = Caller::current());
int32_t rdwr_readInt(int fd, const Wait& wait = rdwr_sleep, Caller caller = Caller::current());
float rdwr_readFloat(int fd, const Wait& wait = rdwr_sleep, Caller caller = Caller::current());
std::string rdwr_readString(int fd, const Wait& wait = rdwr_sleep,
                            Caller caller = Caller::current());

struct MidiData {
  std::vector<uint8_t> data;  // three bytes an event
  std::vector<uint32_t> frameoffsets;
};
MidiData rdwr_readMIDIData(int fd, const Wait& wait = rdwr_sleep,
                           Caller caller = Caller::current());

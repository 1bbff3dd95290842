/*
 * Runs the real crossplug_gui between a recorded OSC host and a simulated plug-in, and checks the
 * pipe's value format by itself. The host's side is played by OscDump, which collects what the
 * program sends, and by Plugpoke, which sends it messages. The plug-in's side writes into the FIFO
 * whose path the program has told the host. The steps of the first test build on each other and
 * can't be reordered.
 */
#include <fcntl.h>
#include <gmock/gmock.h>

#include <filesystem>

#include "support/command.h"
#include "tools/common/tests/osc_dump.h"
#include "tools/crossplug/rdwr.h"

using testing::HasSubstr;

namespace {

/// The plug-in's end of a pipe.
class Plugin {
 public:
  // Opening a FIFO this way fails when nobody reads it, so this also checks that the program holds
  // its end open.
  explicit Plugin(const std::string& fifo) : fd_(open(fifo.c_str(), O_WRONLY | O_NONBLOCK)) {
    EXPECT_GE(fd_, 0);
  }
  ~Plugin() { close(fd_); }
  operator int() const { return fd_; }

 private:
  const int fd_;
};

// The part between the first `before` and the next `end`, or the rest of the text when `end`
// doesn't follow. `before` has to occur.
std::string After(const std::string& text, const std::string& before, char end) {
  const size_t begin = text.find(before) + before.size();
  return text.substr(begin, text.find(end, begin) - begin);
}

}  // namespace

TEST(CrossplugGui, StandsBetweenHostAndPlugin) {
  const OscDump host;
  house::RunningProgram gui("crossplug_gui " + host.Url("/dssi/x/y/chan00") +
                            " x.so y 'channel 0'");
  ASSERT_TRUE(gui.Says("/dssi/x/y/chan00/update\n"));
  const std::string url = After(gui.Output(), "url is ", ')') + "dssi";
  EXPECT_TRUE(host.Gets("/dssi/x/y/chan00/update s \"" + url + "\""));
  // The program waits 15 seconds for the plug-in, so that comes before the other questions.
  house::Run("Plugpoke -s " + url + "; Plugpoke -h " + url);
  // The empty value belongs to hiding, which was asked for second. Once it is here, the message
  // with the path should be, too.
  EXPECT_TRUE(host.Gets("/dssi/x/y/chan00/configure ss \"guiVisible\" \"\""));
  // Takes the first of the two messages, the one from showing.
  const std::string fifo = After(host.All(), "\"guiVisible\" \"", '"');
  {
    const Plugin plugin(fifo);
    rdwr_writeOpcode(plugin, OpReady);
    EXPECT_TRUE(gui.Says("crossplug_gui: show_handler\n"));
    // Opcode and index without the value leave the program in the middle of a message.
    rdwr_writeOpcode(plugin, OpParameterChange);
    rdwr_writeInt(plugin, 3);
    // The rest takes its time, and the host is answered all the same.
    house::Run("Plugpoke -c " + url + " 1 0.5");
    EXPECT_TRUE(gui.Says("crossplug_gui: control_handler 0\n"));
    rdwr_writeFloat(plugin, 0.25f);
    EXPECT_TRUE(host.Gets("/dssi/x/y/chan00/control if 3 0.250000"));
    // This change never gets its value, as the pipe is closed at the end of the block. The last
    // check of the test makes sure that the host hears nothing of index 4.
    rdwr_writeOpcode(plugin, OpParameterChange);
    rdwr_writeInt(plugin, 4);
  }
  // Once it has answered twice, it has seen that the plug-in is gone. It doesn't go on about that.
  for (const std::string count : {"1", "2"}) {
    house::Run("Plugpoke -c " + url + " 1 0.5");
    EXPECT_TRUE(gui.Says("crossplug_gui: control_handler " + count + "\n"));
  }
  const size_t said = gui.Output().size();
  usleep(100'000);
  // A program that kept finding the closed pipe would print a line of 45 characters each time;
  // 1000 leaves room for 22 of them, far fewer than a busy loop makes in that time.
  EXPECT_LT(gui.Output().size(), said + 1000);
  {
    // The same path must work for a second visit, and an unknown opcode must not end the program.
    const Plugin plugin(fifo);
    rdwr_writeInt(plugin, 999);
    EXPECT_TRUE(gui.Says("WARNING: crossplug_gui: unexpected opcode 999\n"));
    rdwr_writeOpcode(plugin, OpTerminate);
    EXPECT_TRUE(host.Gets("/dssi/x/y/chan00/exiting "));
  }
  EXPECT_EQ(gui.Wait(), 0);
  EXPECT_FALSE(std::filesystem::exists(fifo));
  EXPECT_THAT(host.All(), Not(HasSubstr("control if 4")));
}

TEST(CrossplugGui, Ends) {
  const OscDump host;
  const std::string names = " x.so y 'channel 0'", line = "crossplug_gui " + host.Url("/x") + names;
  // Started first, so that its 15 seconds pass while the other programs are tested.
  house::RunningProgram without_plugin("crossplug_gui " + host.Url("/alone") + names);
  // 0 stands for no signal: that round ends by the host's quit message.
  for (const int signal : {SIGINT, SIGTERM, 0}) {
    house::RunningProgram gui(line);
    ASSERT_TRUE(gui.Says("/x/update\n"));
    if (signal) {
      EXPECT_EQ(gui.End(signal), 0);
    } else {
      house::Run("Plugpoke -q " + After(gui.Output(), "url is ", ')') + "dssi");
      EXPECT_EQ(gui.Wait(), 0);
    }
    EXPECT_THAT(gui.Output(), HasSubstr("crossplug_gui[1]: exiting\n"));
  }
  // The host is told only when the plug-in ends the program or never shows up, not after a signal
  // or its own request.
  EXPECT_THAT(host.All(), Not(HasSubstr("/x/exiting")));
  EXPECT_EQ(without_plugin.Wait(), 0);
  EXPECT_THAT(without_plugin.Output(),
              HasSubstr("No contact from plugin -- timed out on startup\n"));
  EXPECT_TRUE(host.Gets("/alone/exiting "));
  // No arguments, one too few, an empty one, and a host that isn't an OSC URL.
  for (const char* arguments : {"", "osc.udp://localhost:1/x x.so y",
                                "osc.udp://localhost:1/x x.so y ''", "localhost x.so y z"}) {
    const auto outcome = house::Run("crossplug_gui " + std::string(arguments));
    EXPECT_EQ(outcome.status, 2) << arguments;
    EXPECT_EQ(outcome.output,
              "Usage: crossplug_gui <osc url> <plugin.so> <label> <friendlyname>\n");
  }
}

TEST(Rdwr, ValuesOfUnknownLength) {
  int ends[2];
  ASSERT_EQ(pipe(ends), 0);
  const auto [reader, writer] = ends;
  rdwr_writeString(writer, "text");
  EXPECT_EQ(rdwr_readString(reader), "text");
  rdwr_writeInt(writer, 2);
  // Two events: 6 bytes of data, then the offsets 1 and 2 as little-endian numbers of 4 bytes.
  rdwr_tryWrite(writer, "abcdef\1\0\0\0\2\0\0\0", 14);
  const MidiData midi = rdwr_readMIDIData(reader);
  EXPECT_THAT(midi.data, testing::ElementsAreArray("abcdef", 6));
  EXPECT_THAT(midi.frameoffsets, testing::ElementsAre(1, 2));

  // No data follows these lengths and the writer stays open, so the length alone must cause the
  // exception; a reader that believed it would wait forever. Each attempt takes just its own 4
  // bytes, which leaves the pipe empty for the next.
  for (const int32_t length : {-1, INT32_MAX, 0x55555556}) {
    rdwr_writeInt(writer, length);
    EXPECT_THROW(rdwr_readString(reader), RemotePluginClosedException);
    rdwr_writeInt(writer, length);
    EXPECT_THROW(rdwr_readMIDIData(reader), RemotePluginClosedException);
  }
  // Five bytes are announced and four come before the end.
  rdwr_writeInt(writer, 5);
  rdwr_tryWrite(writer, "half", 4);
  close(writer);
  EXPECT_THROW(rdwr_readString(reader), RemotePluginClosedException);
  EXPECT_THROW(rdwr_readInt(-1), RemotePluginClosedException);
  close(reader);
}

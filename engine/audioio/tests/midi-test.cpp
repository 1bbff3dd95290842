// Controllers from real streams of bytes and from the sequencer, up to the values that others read.
#include <alsa/asoundlib.h>
#include <fcntl.h>
#include <gmock/gmock.h>
#include <stdlib.h>
#include <sys/stat.h>
#include <termios.h>

#include <chrono>
#include <functional>
#include <thread>

#include "audioio/midi-server.h"
#include "audioio/midiio-aseq.h"
#include "audioio/midiio-raw.h"
#include "support/command.h"
#include "support/scratch_folder.h"

namespace {

using Clock = std::chrono::steady_clock;

// Gives up after 6000 sleeps of 5 ms, at least 30 seconds. The condition is tested before the
// first sleep, so one that already holds costs no time.
bool WaitFor(const std::function<bool()>& condition) {
  for (int n = 0; n < 6000; ++n) {
    if (condition()) return true;
    std::this_thread::sleep_for(std::chrono::milliseconds(5));
  }
  return false;
}

/// The far end of a cable to a MIDI device file.
class Cable {
 public:
  Cable() : descriptor_(posix_openpt(O_RDWR | O_NOCTTY)) {
    // The device side of a pseudo-terminal can be opened only after grantpt and unlockpt.
    grantpt(descriptor_);
    unlockpt(descriptor_);
    termios settings;
    tcgetattr(descriptor_, &settings);
    // In its usual mode a terminal would echo what is sent, hold it back until a line ends, and
    // treat bytes such as 0x11 as control characters. MIDI bytes have to pass unchanged.
    cfmakeraw(&settings);
    tcsetattr(descriptor_, TCSANOW, &settings);
    device = ptsname(descriptor_);
  }
  ~Cable() { close(descriptor_); }
  void send(const std::string& bytes) const {
    ASSERT_EQ(write(descriptor_, bytes.data(), bytes.size()), static_cast<ssize_t>(bytes.size()));
  }
  std::string receive(size_t size) const {
    // Blocks until the full size has arrived, however the bytes are split up. A failed read counts
    // as 0 bytes and is tried again.
    std::string bytes(size, '\0');
    for (size_t done = 0; done < size;)
      done += std::max<ssize_t>(0, read(descriptor_, &bytes[done], size - done));
    return bytes;
  }

  std::string device;

 private:
  const int descriptor_;
};

class RawMidi : public testing::Test {
 protected:
  RawMidi() {
    device.set_parameter(2, cable.device);
    device.set_io_mode(MIDI_IO::io_readwrite);
    device.toggle_nonblocking_mode(true);
    device.open();
    server.register_client(&device);
  }

  // Members are destroyed in reverse order: the server goes before the device that is registered
  // with it, and the cable goes last.
  Cable cable;
  MIDI_IO_RAW device;
  MIDI_SERVER server;
};

}  // namespace

TEST_F(RawMidi, FollowsTheTrackedControllers) {
  ASSERT_TRUE(device.is_open());
  server.enable();
  server.start();
  // Controller 99 of channel 15 shows that everything before it has been read.
  const std::string end = "\xbf\x63";
  // The expected values of controllers 7 and 8 on channel 0, where 1 means untouched. In the case
  // of the lost byte, b0 07 is cut off by the next status byte, b0 08 65 sets 8 to 101, and 07 64
  // reuses that status and sets 7 to 100. Clock and sensing bytes, f8 and fe, may stand inside a
  // message without ending it, whereas f0 ends running status, so the 08 12 after f7 belongs to
  // nothing.
  const struct {
    const char* what;
    std::string bytes;
    int seven, eight;
  } cases[] = {
      {"plain", "\xb0\x07\x64", 100, 1},
      {"running status", "\xb0\x07\x64\x08\x65", 100, 101},
      {"clock inside a message", "\xb0\xf8\x07\xfe\x64\xf8\x08\xf8\x65", 100, 101},
      {"a note has its own status", "\xb0\x07\x64\x90\x07\x11\x08\x12", 100, 1},
      {"a system message ends running status", "\xb0\x07\x64\xf0\x08\x12\xf7\x08\x12", 100, 1},
      {"a lost byte spoils one message", "\xb0\x07\xb0\x08\x65\x07\x64", 100, 101},
      {"another channel", "\xb1\x07\x64\xb0\x08\x65", 1, 101},
      {"untracked", "\xb0\x09\x64", 1, 1},
  };
  int round = 0;
  for (const auto& [what, bytes, seven, eight] : cases) {
    // Setting a value also makes the server track that controller. The reset keeps a result of the
    // previous round from passing for one of this round.
    server.set_last_controller_value(0, 7, 1);
    server.set_last_controller_value(0, 8, 1);
    server.set_last_controller_value(15, 99, 0);
    // The marker carries the round's number as its value, so an old marker can't be mistaken for
    // the new one. It begins with its own status byte and doesn't depend on how the case ended.
    cable.send(bytes + end + static_cast<char>(++round));
    ASSERT_TRUE(WaitFor([&] { return server.last_controller_value(15, 99) == round; })) << what;
    EXPECT_EQ(server.last_controller_value(0, 7), seven) << what;
    EXPECT_EQ(server.last_controller_value(0, 8), eight) << what;
  }
  // The last case did send controller 9, but no value was ever set for it here, so it isn't
  // tracked.
  EXPECT_EQ(server.last_controller_value(0, 9), -1);
}

TEST_F(RawMidi, TellsOtherMachinesOfStartAndStop) {
  server.add_mmc_send_id(1);
  server.add_mmc_send_id(2);
  server.set_send_midi_sync(true);
  server.enable();
  server.start();
  EXPECT_TRUE(server.is_running());
  // One MMC message of 6 bytes for either machine, f0 7f id 06 command f7, with 03 for play and 01
  // for stop, and then a single byte, fa for start or fc for stop: 2 * 6 + 1 = 13.
  EXPECT_EQ(cable.receive(13), "\xf0\x7f\x01\x06\x03\xf7\xf0\x7f\x02\x06\x03\xf7\xfa");
  server.stop();
  EXPECT_EQ(cable.receive(13), "\xf0\x7f\x01\x06\x01\xf7\xf0\x7f\x02\x06\x01\xf7\xfc");
}

namespace {

/// Counts how often it is asked, and how often without its cable.
class PIPE : public MIDI_IO_RAW {
 public:
  using MIDI_IO_RAW::MIDI_IO_RAW;
  long read_bytes(void* target, long bytes) override {
    ++reads;
    if (!is_unplugged) return MIDI_IO_RAW::read_bytes(target, bytes);
    ++failures;
    // A negative errno is a real error, unlike 0, which only means that there is nothing to read.
    return -ENODEV;
  }
  // Atomic, because the test polls these while the server is reading.
  std::atomic<int> reads = 0, failures = 0;
  std::atomic<bool> is_unplugged = false;
};

}  // namespace

TEST(MidiPipe, GoesOnWithTheNextWriterButNotAfterAnError) {
  const house::ScratchFolder scratch;
  const std::string path = scratch.path("pipe");
  ASSERT_EQ(mkfifo(path.c_str(), 0600), 0);
  PIPE pipe(path);
  // Opening a pipe for reading would otherwise wait for a writer, and there is none yet.
  pipe.toggle_nonblocking_mode(true);
  pipe.open();
  MIDI_SERVER server;
  server.register_client(&pipe);
  server.set_last_controller_value(2, 7, 0);
  server.enable();
  server.start();
  for (char value = 1; value < 4; ++value) {
    const int writer = open(path.c_str(), O_WRONLY);
    const char bytes[] = {'\xb2', 7, value};
    EXPECT_EQ(write(writer, bytes, 3), 3);
    // The reader now meets the end of the data. The next round shows that it still listens when
    // another writer opens the pipe.
    close(writer);
    EXPECT_TRUE(WaitFor([&] { return server.last_controller_value(2, 7) == value; }));
  }
  // Without one it is readable all the time, and costs nothing all the same.
  const int before = pipe.reads;
  const auto start = Clock::now();
  ASSERT_TRUE(WaitFor([&] { return pipe.reads >= before + 5; }));
  // Five reads in no less than 100 ms: the server pauses between them instead of spinning.
  EXPECT_GE(Clock::now() - start, std::chrono::milliseconds(100));

  testing::internal::CaptureStderr();
  pipe.is_unplugged = true;
  EXPECT_TRUE(WaitFor([&] { return pipe.failures == 1; }));
  // A restart must not bring the failed device back: the count stays at 1, and the message appears
  // exactly once.
  server.stop();
  server.start();
  server.disable();
  EXPECT_EQ(pipe.failures, 1);
  EXPECT_EQ(testing::internal::GetCapturedStderr(),
            "ERROR: Can't read from MIDI-device: rawmidi.\n");
}

namespace {

/// Another program at the sequencer.
class Keyboard {
 public:
  Keyboard() {
    snd_seq_open(&sequencer_, "default", SND_SEQ_OPEN_DUPLEX, 0);
    snd_seq_set_client_name(sequencer_, "Keyboard");
    // The flags let others subscribe in both directions, to read what is played here and to send
    // messages back.
    port_ = snd_seq_create_simple_port(sequencer_, "Keys",
                                       SND_SEQ_PORT_CAP_READ | SND_SEQ_PORT_CAP_SUBS_READ |
                                           SND_SEQ_PORT_CAP_WRITE | SND_SEQ_PORT_CAP_SUBS_WRITE,
                                       SND_SEQ_PORT_TYPE_MIDI_GENERIC);
  }
  ~Keyboard() { snd_seq_close(sequencer_); }

  std::string address() const {
    return std::to_string(snd_seq_client_id(sequencer_)) + ":" + std::to_string(port_);
  }
  template <typename Fill>
  void send(Fill fill) const {
    // The event is cleared first, then filled with its type and data. It goes to whoever has
    // subscribed to the port, at once and not through a queue. It may stay in the output buffer
    // until flush().
    snd_seq_event_t event;
    snd_seq_ev_clear(&event);
    fill(event);
    snd_seq_ev_set_source(&event, port_);
    snd_seq_ev_set_subs(&event);
    snd_seq_ev_set_direct(&event);
    snd_seq_event_output(sequencer_, &event);
  }
  void flush() const { snd_seq_drain_output(sequencer_); }
  std::string receive_sysex() const {
    snd_seq_event_t* event = nullptr;
    // Blocks until a system exclusive message arrives, and passes over other events, such as the
    // plain start message.
    do snd_seq_event_input(sequencer_, &event);
    while (event->type != SND_SEQ_EVENT_SYSEX);
    // Copied at once, since the event lies in a buffer that the library uses again.
    return {static_cast<char*>(event->data.ext.ptr), event->data.ext.len};
  }

 private:
  snd_seq_t* sequencer_ = nullptr;
  int port_ = 0;
};

}  // namespace

TEST(SequencerMidi, ReadsBurstsOfEvents) {
  const Keyboard keyboard;
  MIDI_IO_ASEQ port(keyboard.address());
  port.open();
  ASSERT_TRUE(port.is_open());
  std::string expected, received;
  // Sends the event and notes the three bytes that must come out for it, with b3 as the status for
  // channel 3.
  const auto controller = [&](int number, int value) {
    keyboard.send([&](auto& event) { snd_seq_ev_set_controller(&event, 3, number, value); });
    expected += {'\xb3', static_cast<char>(number), static_cast<char>(value)};
  };
  for (int n = 0; n < 50; ++n) {
    controller(n, 127 - n);
    // Not added to what is expected: the port has to leave notes out.
    keyboard.send([&](auto& event) { snd_seq_ev_set_noteon(&event, 3, n, 100); });
  }
  // Much longer than the 16 bytes that are read at a time, so the port has to hand it out in
  // pieces. The controller after it shows that nothing is lost or swapped at its end.
  std::string dump(300, '\x11');
  dump.front() = '\xf0';
  dump.back() = '\xf7';
  keyboard.send([&](auto& event) { snd_seq_ev_set_sysex(&event, dump.size(), dump.data()); });
  expected += dump;
  controller(7, 99);
  keyboard.flush();
  while (received.size() < expected.size() && port.wait_for_input(5000)) {
    char bytes[16];
    long count;
    while ((count = port.read_bytes(bytes, sizeof bytes)) > 0) received.append(bytes, count);
    // An empty queue has to give 0, not a negative error. Then the outer loop waits for more,
    // until everything is there or the wait fails.
    ASSERT_EQ(count, 0);
  }
  EXPECT_EQ(received, expected);
  EXPECT_FALSE(port.finished());
}

TEST(SequencerMidi, FeedsTheServer) {
  const Keyboard keyboard;
  MIDI_IO_ASEQ port(keyboard.address());
  port.set_io_mode(MIDI_IO::io_readwrite);
  port.toggle_nonblocking_mode(true);
  port.open();
  MIDI_SERVER server;
  server.register_client(&port);
  server.add_mmc_send_id(5);
  for (int n = 0; n < 100; ++n) server.set_last_controller_value(0, n, 0);
  server.enable();
  server.start();
  // Shows that the connection works and that the server has started, before the burst is sent.
  EXPECT_EQ(keyboard.receive_sysex(), "\xf0\x7f\x05\x06\x03\xf7");
  for (int n = 0; n < 100; ++n)
    keyboard.send([&](auto& event) { snd_seq_ev_set_controller(&event, 0, n, 127 - n); });
  keyboard.flush();
  // Controller 99 is sent last, with 127 - 99 = 28, so once it is there the others have been
  // handled too.
  EXPECT_TRUE(WaitFor([&] { return server.last_controller_value(0, 99) == 28; }));
  for (int n = 0; n < 100; ++n) EXPECT_EQ(server.last_controller_value(0, n), 127 - n);
}

TEST(SequencerMidi, WritesOneMessageAtATime) {
  const Keyboard keyboard;
  MIDI_IO_ASEQ port("no such port");
  port.set_io_mode(MIDI_IO::io_write);
  port.open();
  // A port that can't be found doesn't keep the object from opening.
  EXPECT_TRUE(port.is_open());
  EXPECT_EQ(port.write_bytes("\xfa", 1), 1);
  EXPECT_FALSE(port.finished());
  // Two messages are offered and only the first is taken. The count of 3 tells the caller so, and
  // finished() turns true, which it wasn't after the complete write above.
  EXPECT_EQ(port.write_bytes("\xb0\x07\x64\xb0\x08\x65", 6), 3);
  EXPECT_TRUE(port.finished());
  // The copy takes over the parameters but not the open connection, and belongs to the caller.
  const std::unique_ptr<MIDI_IO> copy(port.clone());
  EXPECT_FALSE(copy->is_open());
  EXPECT_EQ(copy->get_parameter(2), "no such port");
}

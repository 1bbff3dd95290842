/*
 * Runs the real program on a free port and talks to it over OSC, while JACK clients in the test
 * shape the transport that it reports. The fixture starts the program, then subscribes a Peer to
 * its messages until something arrives. A Master supplies bars, beats and ticks from a function
 * that each test chooses, and the test compares the received numbers with what that function
 * implies. The transport belongs to the server and outlives a test, so the fixture stops it again
 * before it ends the program. Waiting for one message drops those before it, so the order of the
 * calls to Next matters.
 */
#include <gmock/gmock.h>
#include <lo/lo.h>

#include <cmath>

#include "basics/osc_port.h"
#include "support/command.h"
#include "support/running_program.h"
#include "tools/common/tests/test_client.h"

using house::WaitFor;
using testing::_;
using testing::ElementsAre;
using testing::HasSubstr;

namespace {

// A period lasts 1024 / 48000 s, about 21 ms; the waits below are several times that.
constexpr int PERIOD = 1024, RATE = 48000;  // the test's audio server

struct Message {
  std::string address, types;
  std::vector<double> values;  // time stamps as seconds since 1970
};

/// Somebody who talks to Tickora with another program's OSC code.
class Peer {
 public:
  explicit Peer(const std::string& port)
      : server_(lo_server_new(AnyOscPort(), nullptr)),
        tickora_(lo_address_new("127.0.0.1", port.c_str())) {
    // Null for path and types makes Handle receive every message, whatever its address.
    lo_server_add_method(server_, nullptr, nullptr, Handle, this);
  }
  ~Peer() {
    lo_address_free(tickora_);
    lo_server_free(server_);
  }

  int Port() const { return lo_server_get_port(server_); }

  template <typename... Values>
  void Send(const char* address, const char* types, Values... values) {
    // Sent from the server's own socket, so that Tickora sees the port on which this peer listens
    // as the sender's. LO_ARGS_END closes liblo's variable argument list.
    lo_send_from(tickora_, server_, LO_TT_IMMEDIATE, address, types, values..., LO_ARGS_END);
  }

  /// The next message to this address that comes; all others are dropped.
  Message Next(const std::string& address) {
    // Each round takes at most one datagram and waits up to 100 ms for it. The message is cleared
    // first, so that a round in which nothing came cannot match with an older one.
    const bool has_come = WaitFor([&] {
      message_ = {};
      return lo_server_recv_noblock(server_, 100) > 0 && message_.address == address;
    });
    if (has_come) return message_;
    ADD_FAILURE() << "no " << address;
    // Ten zeros, so that a caller that reads values[6] or back() after the failure stays within
    // the vector.
    return {address, "", std::vector<double>(10)};
  }
  /// Whether nothing comes for some periods.
  bool IsLeftAlone() {
    // Empties the queue without waiting, so that old messages do not count; then 200 ms, about
    // nine periods, must stay silent.
    while (lo_server_recv_noblock(server_, 0) > 0) {
    }
    return lo_server_recv_noblock(server_, 200) == 0;
  }
  /// The same, once what was just asked for has been done.
  bool BecomesLeftAlone() {
    return WaitFor([this] { return IsLeftAlone(); });
  }

 private:
  static int Handle(const char* path, const char* types, lo_arg** values, int count, lo_message,
                    void* peer) {
    // liblo calls this from within lo_server_recv_noblock, in the same thread, so message_ is set
    // when that call returns.
    Message& message = static_cast<Peer*>(peer)->message_;
    message = {path, types, {}};
    for (int i = 0; i < count; ++i) {
      const lo_arg& value = *values[i];
      // OSC time stamps count seconds from 1900 and fractions of 1 / 2^32; 2208988800 seconds lie
      // between 1900 and 1970. Seconds 2208988801 with fraction 2147483648 become 1.5. Near
      // today's time a double still resolves less than a microsecond. Any type not named here is
      // read as a 32-bit integer.
      message.values.push_back(types[i] == 'd'   ? value.d
                               : types[i] == 'h' ? value.h
                               : types[i] == 't'
                                   ? value.t.sec - 2208988800.0 + value.t.frac / 4294967296.0
                                   : value.i);
    }
    return 0;
  }

  const lo_server server_;
  const lo_address tickora_;
  Message message_;
};

/// Tells everybody bars, beats and ticks.
class Master {
 public:
  using Fill = std::function<void(jack_position_t&)>;
  explicit Master(Fill fill) : fill_(std::move(fill)) {
    // The 0 makes the request unconditional, so it takes over from an earlier master. The callback
    // keeps `this`, so the object must stay where it is.
    jack_set_timebase_callback(
        client_.client(), 0,
        [](jack_transport_state_t, jack_nframes_t, jack_position_t* position, int, void* master) {
          // JACK clients look at bar, beat and tick only when this flag is set. The function runs
          // last and can override the meter.
          position->valid = JackPositionBBT;
          position->beats_per_bar = position->beat_type = 4;
          static_cast<Master*>(master)->fill_(*position);
        },
        this);
  }

 private:
  const Fill fill_;
  // Declared after fill_, hence destroyed before it: the client goes while the function that its
  // callback uses still exists.
  TestClient client_{"master", 0, 0};
};

class Tickora : public testing::Test {
 protected:
  // First, because the two members below are built from it.
  const std::string port_ = house::FreePort();
  house::RunningProgram tickora_{"Tickora -c 8 -p " + port_};
  Peer peer_{port_};

  void SetUp() override {
    // Until it listens.
    ASSERT_TRUE(WaitFor([&] {
      // Repeated in each round, since a datagram sent before the program listens is lost. 127 sets
      // the lowest seven bits of the mask; the tests below use some of them singly.
      peer_.Send("/tkq_rn", "i", 127);
      return !peer_.IsLeftAlone();
    })) << tickora_.Output();
  }
  void TearDown() override {
    // The next test finds a transport that stands.
    peer_.Send("/tkq_rt", "i", 0);
    // The stop takes effect later than the request, so the state is asked for until it reads 0,
    // stopped.
    EXPECT_TRUE(WaitFor([&] {
      peer_.Send("/tkq_rs", "");
      return peer_.Next("/tkq_st").values.back() == 0;  // in other messages it is a beat
    }));
    EXPECT_EQ(tickora_.End(SIGINT), 0) << tickora_.Output();
  }
};

}  // namespace

TEST_F(Tickora, AgreesWithTheTransport) {
  // Ten beats a second of few ticks, so that many beats fall between the ticks of two periods.
  constexpr int BEAT = RATE / 10, TICKS = 28, ABOUT_A_TICK = BEAT / TICKS + 1;
  // A beat has 4800 frames and a tick about 171. Frame 25000 is 1000 frames into the sixth beat:
  // bar 2, beat 2, tick 1000 * 28 / 4800 = 5. Rounding down loses up to a tick, which is why the
  // checks allow 172 frames.
  const Master master([](jack_position_t& position) {
    position.beats_per_minute = 600;
    position.ticks_per_beat = TICKS;
    position.bar = position.frame / BEAT / 4 + 1;
    position.beat = position.frame / BEAT % 4 + 1;
    position.tick = position.frame % BEAT * TICKS / BEAT;
  });
  peer_.Send("/tkq_rl", "f", 1.5f);
  EXPECT_EQ(peer_.Next("/tkq_tc").values.back(), 600);
  // Once for the beats in a bar, once for the beat type.
  EXPECT_THAT(peer_.Next("/tkq_mc").values, testing::Contains(4).Times(2));
  peer_.Send("/tkq_rt", "i", 1);
  EXPECT_EQ(peer_.Next("/tkq_rc").values.back(), 1);

  int beats = 0;
  double last = 0;
  while (beats < 40) {
    const Message pulse = peer_.Next("/tkq_pl");
    const Message status = peer_.Next("/tkq_st");  // of the same period
    ASSERT_EQ(status.values[2], pulse.values[2]);
    const double frame = status.values[3];
    // The pulse tells the beat on the server's frame count. Its distance from the start of the
    // period, added to the transport's frame, gives the beat's place in the transport: 76000 + 800
    // = 76800, beat 16 from 0, so the pulse must say 16 % 4 + 1 = 1.
    const double beat_frame = frame + pulse.values[5] - pulse.values[2];
    EXPECT_NEAR(beat_frame, std::round(beat_frame / BEAT) * BEAT, ABOUT_A_TICK);
    EXPECT_EQ(pulse.values[6], int(std::round(beat_frame / BEAT)) % 4 + 1);
    if (beats++ > 0) {
      // Catches a beat that is left out or told twice.
      EXPECT_NEAR(beat_frame - last, BEAT, ABOUT_A_TICK);
    }
    last = beat_frame;
    // The time stamps must lie as far apart as the frames do, to within one frame.
    EXPECT_NEAR(pulse.values[4] - pulse.values[1], (beat_frame - frame) / RATE, 1.0 / RATE);
    EXPECT_NEAR(pulse.values[3], pulse.values[4], 1e-5);
    EXPECT_NEAR(status.values[4], std::fmod(frame / BEAT, 4) + 1, 0.1);
  }
  EXPECT_TRUE(WaitFor([&] {
    peer_.Send("/tkq_ru", "");
    const Message now = peer_.Next("/tkq_tk");
    EXPECT_EQ(now.types, "tdhhd");
    return std::abs(now.values[1] - time(nullptr)) <= 2;
  }));
  peer_.Send("/tkq_rt", "i", 0);
  EXPECT_EQ(peer_.Next("/tkq_rc").values.back(), 0);
}

TEST_F(Tickora, PulsesOfThePeriodWithTheBeat) {
  // 0.08 ticks a frame, 81.92 a period; with 960 half of that
  std::atomic<int> ticks = 1920, beat = 1, tick = 1;
  // The position does not depend on the frame, so every period looks alike and a case lasts until
  // the values change. They are atomic because JACK calls this in another thread.
  const Master master([&](jack_position_t& position) {
    position.beats_per_minute = 120;
    position.ticks_per_beat = ticks;
    position.bar = 1;
    position.beat = beat;
    position.tick = tick;
  });
  peer_.Send("/tkq_rt", "i", 1);
  const struct {
    int ticks, beat, tick, pulse;
    double offset;  // frames
  } cases[] = {{1920, 2, 1840, 3, 1000},
               {1920, 4, 1900, 1, 250},
               {1920, 3, 0, 3, 0},
               {960, 2, 930, 3, 750},
               {1920, 1, 1839, 0, 0}};
  // The offset is the ticks left in the beat over the ticks a frame: (1920 - 1840) / 0.08 = 1000,
  // and with 960 ticks (960 - 930) / 0.04 = 750. After beat 4 comes 1. A tick of 0 is the beat
  // itself, at offset 0. Pulse 0 stands for none.
  for (const auto& [ticks_per_beat, from_beat, from_tick, pulse, offset] : cases) {
    // A period may see the new ticks with the old beat, so the wait below passes over pulses that
    // do not fit.
    ticks = ticks_per_beat;
    beat = from_beat;
    tick = from_tick;
    peer_.Send("/tkq_rn", "i", 2);  // only pulses
    // Pulses of the case before may still be on their way.
    if (pulse == 0) {
      EXPECT_TRUE(peer_.BecomesLeftAlone());
      continue;
    }
    Message message;
    EXPECT_TRUE(WaitFor([&] {
      message = peer_.Next("/tkq_pl");
      return message.values[6] == pulse && message.values[5] == message.values[2] + offset;
    })) << pulse;
    EXPECT_NEAR(message.values[4], message.values[1] + offset / RATE, 1e-5);
  }
}

TEST_F(Tickora, BeatsOnlyWhileTheTransportMoves) {
  constexpr int BEAT = RATE / 2;
  const Master master([](jack_position_t& position) {
    position.beats_per_minute = 120;
    position.ticks_per_beat = 1920;
    position.bar = position.frame / BEAT / 4 + 1;
    position.beat = position.frame / BEAT % 4 + 1;
    position.tick = position.frame % BEAT * 1920 / BEAT;
  });
  std::atomic<int> periods = 0;  // until it is ready
  TestClient slow("slow", 0, 0);
  // While this returns 0 the transport stays in its starting state. With 20 set, the first 20
  // calls count down to 0 and refuse, and the next one reaches -1 and agrees. That is some 0.4 s,
  // less than JACK's default timeout of two seconds.
  jack_set_sync_callback(
      slow.client(),
      [](jack_transport_state_t, jack_position_t*, void* periods) {
        return int{--*static_cast<std::atomic<int>*>(periods) < 0};
      },
      &periods);
  // At 120 beats a minute 1.25 s are 60000 frames or 2.5 beats, hence beat 3.5 counted from 1.
  for (const auto& [seconds, beat] : {std::pair(1.25f, 3.5), {0.0f, 1.0}}) {
    peer_.Send("/tkq_rt", "i", 0);
    peer_.Send("/tkq_rl", "f", seconds);
    peer_.Send("/tkq_rn", "i", 1);
    ASSERT_TRUE(WaitFor([&] { return peer_.Next("/tkq_st").values[3] == seconds * RATE; }));
    // In a transport that stands, the beat must not creep on.
    for (int i = 0; i < 10; ++i) EXPECT_NEAR(peer_.Next("/tkq_st").values[4], beat, 0.001);

    periods = 20;
    // Before the start, or the /tkq_rc that tells of it could be missed.
    peer_.Send("/tkq_rn", "i", 2 + 32);
    peer_.Send("/tkq_rt", "i", 1);
    EXPECT_EQ(peer_.Next("/tkq_rc").values.back(), 1);
    // From 3.5 just beat 4 is due, from 1.0 the beats 1 to 4. A beat 1 repeated while the
    // transport still waits would turn up where 2 is expected.
    for (int next = std::ceil(beat); next <= 4; ++next) {
      EXPECT_EQ(peer_.Next("/tkq_pl").values.back(), next);
    }
  }
}

TEST_F(Tickora, Subscribers) {
  // The time base follows the system's clock.
  Message correction;
  EXPECT_TRUE(WaitFor([&] {
    correction = peer_.Next("/tkq_dc");
    return std::abs(correction.values[4]) < 0.1;
  }));
  EXPECT_EQ(correction.types, "tdhhd");
  // The next correction comes 8 periods later, as many as the fixture passes with -c.
  EXPECT_EQ(peer_.Next("/tkq_dc").values[2], correction.values[2] + 8 * PERIOD);

  peer_.Send("/tkq_rn", "i", -1);
  EXPECT_TRUE(peer_.BecomesLeftAlone());
  // The second removal finds nobody, which the program reports.
  peer_.Send("/tkq_rn", "i", -1);
  EXPECT_TRUE(tickora_.Says("edit_client_register: unregister request for unregistered client\n"));

  // Somebody else registers this one, by address and by name.
  Peer other(port_);
  for (const char* host : {"127.0.0.1", "localhost"}) {
    other.Send("/tkq_ra", "iis", 4, peer_.Port(), host);
    peer_.Next("/tkq_dc");
    other.Send("/tkq_ra", "iis", -1, peer_.Port(), host);
    EXPECT_TRUE(peer_.BecomesLeftAlone());
  }
  // Having sent requests for another does not subscribe the sender.
  EXPECT_TRUE(other.IsLeftAlone());

  // A port that no other test listens to.
  for (int i = 1; i <= 17; ++i) {
    // On Linux these are all loopback addresses, so one port serves for 17 different subscribers,
    // more than the program takes.
    other.Send("/tkq_ra", "iis", 4, 9, ("127.0.0." + std::to_string(i)).c_str());
  }
  EXPECT_TRUE(tickora_.Says("edit_client_register: client dropped, too many clients\n"));
}

// It goes on after each of them.
TEST_F(Tickora, MessagesThatAskTooMuch) {
  const struct {
    const char* host;
    int port;
    const char* complaint;
  } strangers[] = {// No name server is asked for this one, which might take longer than we wait.
                   {"no..host", 1, "init_sockaddr_in: unknown host: no..host.\n"},
                   {"127.0.0.1", 0, "sendto() failed: "},
                   {"255.255.255.255", 9, "sendto() failed: "}};
  for (const auto& [host, port, complaint] : strangers) {
    // The last two resolve but cannot be sent to: port 0 is no destination, and broadcasting needs
    // a permission that sockets lack by default.
    peer_.Send("/tkq_ra", "iis", 127, port, host);
    EXPECT_TRUE(tickora_.Says(complaint)) << host;
  }
  peer_.Send("/tkq_rl", "f", -1.0f);
  EXPECT_TRUE(tickora_.Says("Tickora: dropped packet:  /tkq_rl\n"));
  peer_.Send("/tkq_rs", "");
  const Message answer = peer_.Next("/tkq_st");
  EXPECT_EQ(answer.types, "ddddi");
  // Without a time base master the tempo and beat fields stay 0; the state at the end does not
  // matter here.
  EXPECT_THAT(answer.values, ElementsAre(RATE, 0, 0, 0, _));
}

TEST(TickoraCommandLine, Mistakes) {
  // Even the plain request for help counts as a failure.
  for (const char* arguments : {"-h", "-c 0", "-p 99999", "-x"}) {
    const auto outcome = house::Run(std::string("Tickora ") + arguments);
    EXPECT_EQ(outcome.status, 1);
    EXPECT_THAT(outcome.output, HasSubstr("Usage: Tickora [ options ]\n"));
  }
}

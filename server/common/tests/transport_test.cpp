/*
 * Drives the transport engine through periods with invented times and checks its state, its
 * position and the clients' control blocks. Commands and requests are laid down between cycles and
 * take effect in a later one, so the tests count cycles exactly. Further tests let several threads
 * write at once, hold one writer up in the middle of its copy, and feed the frame timer with fixed
 * wake-ups.
 */
#include <gmock/gmock.h>
#include <signal.h>
#include <sys/mman.h>

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <cmath>
#include <cstdint>
#include <memory>
#include <thread>
#include <vector>

#include "common/control.h"

namespace {

constexpr jack_nframes_t RATE = 48000, FRAMES = 1024;

// Only the control block matters: engine and test talk to each other through its fTransportState.
// It is mutable because GetClientControl is const but hands out a pointer for writing.
struct FakeClient : JackClientInterface {
  explicit FakeClient(int refnum) : control("client", refnum) {}
  int Close() override { return 0; }
  int ClientNotify(int, const char*, int, int, int) override { return 0; }
  JackClientControl* GetClientControl() const override { return &control; }
  mutable JackClientControl control;
};

struct TransportTest : testing::Test {
  // One period of the driver. 1024 frames at 48000 Hz last 21333.3 microseconds, so the clock
  // moves by 21333. pos then holds what a client would read in this period.
  jack_transport_state_t Cycle() {
    now += 21333;
    transport.CycleBegin(RATE, now);
    transport.CycleEnd(table, active, absent, RATE, FRAMES);
    transport.ReadCurrentPos(&pos);
    return transport.GetState();
  }
  // Puts the client into the table and sets its bit: refnum 3 gives 1 << 3, which is 8. The
  // reference stays valid when the vector grows, because the vector holds pointers.
  FakeClient& AddClient(int refnum) {
    clients.push_back(std::make_unique<FakeClient>(refnum));
    table[refnum] = clients.back().get();
    active |= uint64_t{1} << refnum;
    return *clients.back();
  }
  // Runs as many periods as it takes. With a client that never answers, only the sync time-out
  // ends the loop.
  void Roll() {
    transport.SetCommand(TransportCommandStart);
    while (Cycle() != JackTransportRolling) {
    }
  }
  // Everything but the frame is zero, so the request carries no musical time.
  void Locate(jack_nframes_t frame) {
    jack_position_t request = {};
    request.frame = frame;
    transport.RequestNewPos(request);
  }

  JackTransportEngine transport;
  JackClientInterface* table[CLIENT_NUM] = {};
  // One bit for each refnum. A client can be active and absent at once, and then nobody waits for
  // it.
  uint64_t active = 0, absent = 0;
  std::vector<std::unique_ptr<FakeClient>> clients;
  jack_position_t pos = {};
  jack_time_t now = 1000000;
};

TEST_F(TransportTest, StartWaitsForClientsThatAreNotReady) {
  FakeClient& client = AddClient(3);
  AddClient(4);
  // Takes back the bit of client 4: it stays in the table but is not active, so its silence must
  // not delay the start.
  active = 1 << 3;
  transport.SetCommand(TransportCommandStart);
  EXPECT_EQ(Cycle(), JackTransportStarting);
  EXPECT_EQ(client.control.fTransportState, JackTransportStarting);
  AddClient(5);  // comes meanwhile, owes nothing
  active = 1 << 3;
  EXPECT_EQ(Cycle(), JackTransportStarting);
  // This is how a client says that it is ready.
  client.control.fTransportState = JackTransportRolling;
  EXPECT_EQ(Cycle(), JackTransportRolling);

  transport.SetCommand(TransportCommandStop);
  EXPECT_EQ(Cycle(), JackTransportStopped);
  // Two commands before one cycle: the later one counts, and the transport never starts.
  transport.SetCommand(TransportCommandStart);
  transport.SetCommand(TransportCommandStop);
  EXPECT_EQ(Cycle(), JackTransportStopped);

  // Nobody answers: two seconds are 93 periods.
  transport.SetCommand(TransportCommandStart);
  Cycle();
  // 2 * 48000 / 1024 is 93.75, cut to 93. The cycle above enters Starting, 92 more stay there, and
  // the next one rolls although the client never answered.
  for (int i = 0; i < 92; i++) ASSERT_EQ(Cycle(), JackTransportStarting) << i;
  EXPECT_EQ(Cycle(), JackTransportRolling);

  // A time-out below one period, and one beyond all bounds.
  transport.SetCommand(TransportCommandStop);
  Cycle();
  transport.SetSyncTimeout(1);
  transport.SetCommand(TransportCommandStart);
  Cycle();
  EXPECT_EQ(Cycle(), JackTransportRolling);
  // This number times the frame rate doesn't fit into 64 bits. The wait must come out long and not
  // wrap round to a short one.
  transport.SetSyncTimeout(UINT64_MAX);
  // Moving while it rolls makes the transport wait for its clients anew, now with the new
  // time-out.
  Locate(0);
  Cycle();
  Cycle();
  EXPECT_EQ(Cycle(), JackTransportStarting);
}

TEST_F(TransportTest, NobodyWaitsForAbsentClients) {
  FakeClient& client = AddClient(3);
  client.control.fTransportState = JackTransportSynching;
  absent = 1 << 3;
  EXPECT_EQ(Cycle(), JackTransportStopped);
  transport.SetCommand(TransportCommandStart);
  // Starting lasts one cycle even when there is nobody to wait for.
  EXPECT_EQ(Cycle(), JackTransportStarting);
  EXPECT_EQ(Cycle(), JackTransportRolling);
  // When it comes back it has to find its place.
  absent = 0;
  EXPECT_EQ(client.control.fTransportState, JackTransportStarting);
  EXPECT_EQ(Cycle(), JackTransportRolling);
}

TEST_F(TransportTest, PositionAdvancesWithThePeriods) {
  Roll();
  const jack_nframes_t first = pos.frame;
  for (jack_nframes_t i = 1; i < 5; i++) {
    Cycle();
    EXPECT_EQ(pos.frame, first + i * FRAMES);
    EXPECT_EQ(pos.usecs, now);
    EXPECT_EQ(pos.frame_rate, RATE);
    EXPECT_EQ(pos.unique_1, pos.unique_2);
  }
}

TEST_F(TransportTest, LocateWhileStopped) {
  AddClient(3);
  Locate(5000);
  EXPECT_EQ(Cycle(), JackTransportStopped);
  // The request is not yet visible in the first cycle. The second shows the new frame and reports
  // Synching, and then the state returns to Stopped.
  EXPECT_EQ(pos.frame, 0);
  EXPECT_EQ(Cycle(), JackTransportSynching);
  EXPECT_EQ(pos.frame, 5000);
  EXPECT_EQ(Cycle(), JackTransportStopped);
  EXPECT_EQ(Cycle(), JackTransportStopped);
  EXPECT_EQ(pos.frame, 5000);
}

TEST_F(TransportTest, LocateWhileRollingSynchronisesAnew) {
  Roll();
  Locate(1);
  // Replaces the request before it, which no cycle has seen.
  Locate(100000);
  EXPECT_EQ(Cycle(), JackTransportRolling);
  EXPECT_EQ(Cycle(), JackTransportStarting);
  EXPECT_EQ(pos.frame, 100000);
  EXPECT_EQ(Cycle(), JackTransportRolling);
  // The first period that rolls still begins at the requested frame; time moves on from the next
  // one.
  EXPECT_EQ(pos.frame, 100000);
  Cycle();
  EXPECT_EQ(pos.frame, 100000 + FRAMES);
}

TEST_F(TransportTest, ClientWithANewSyncCallbackIsAsked) {
  FakeClient& client = AddClient(3);
  client.control.fTransportState = JackTransportSynching;
  // The client's own state is enough to make a stopped transport wait, without a new position. It
  // goes back once the client has answered.
  EXPECT_EQ(Cycle(), JackTransportSynching);
  client.control.fTransportState = JackTransportStopped;
  EXPECT_EQ(Cycle(), JackTransportStopped);
  EXPECT_EQ(Cycle(), JackTransportStopped);
}

TEST_F(TransportTest, OneTimebaseMaster) {
  EXPECT_EQ(transport.GetTimebaseMaster(), -1);
  EXPECT_EQ(transport.SetTimebase(5, true), 0);
  // With true, the call succeeds only if nobody else is master, and asking again does no harm.
  // With false, as below, client 7 takes the place from client 5, which then can't give it up any
  // more.
  EXPECT_EQ(transport.SetTimebase(5, true), 0);
  EXPECT_EQ(transport.SetTimebase(7, true), EBUSY);
  EXPECT_EQ(transport.GetTimebaseMaster(), 5);
  EXPECT_EQ(transport.SetTimebase(7, false), 0);
  EXPECT_EQ(transport.ResetTimebase(5), EINVAL);
  EXPECT_EQ(transport.GetTimebaseMaster(), 7);
  EXPECT_EQ(transport.ResetTimebase(7), 0);
  EXPECT_EQ(transport.GetTimebaseMaster(), -1);
}

TEST_F(TransportTest, TimebaseMasterGivesTheNextPeriodItsMusicalTime) {
  transport.SetTimebase(5, false);
  Roll();
  // Answers as a master would: the position it was asked about comes back with its frame unchanged
  // and a bar added.
  const auto answer = [&](const jack_position_t& asked, int bar) {
    jack_position_t musical = asked;
    musical.valid = JackPositionBBT;
    musical.bar = bar;
    transport.WriteNextPos(musical);
  };
  jack_position_t next = {}, late = {};
  transport.ReadNextPos(&next);
  EXPECT_EQ(next.frame, pos.frame + FRAMES);
  EXPECT_EQ(next.frame_rate, RATE);
  answer(next, 7);
  Cycle();
  EXPECT_EQ(pos.frame, next.frame);
  EXPECT_EQ(pos.bar, 7);
  EXPECT_EQ(pos.valid, JackPositionBBT);

  transport.ReadNextPos(&late);
  Cycle();
  // late was read before the last Cycle, so its period has already begun. The answer is dropped:
  // bar stays 7, and the frame goes on by two periods.
  answer(late, 8);
  Cycle();
  EXPECT_EQ(pos.frame, next.frame + 2 * FRAMES) << "a late master must not hold up the time";
  EXPECT_EQ(pos.bar, 7);

  // It goes: the same position, without musical time.
  transport.ResetTimebase(5);
  Cycle();
  Cycle();
  EXPECT_EQ(pos.valid, 0);

  // A waiting request survives that.
  transport.SetTimebase(5, false);
  Locate(123456);
  transport.ResetTimebase(5);
  Cycle();
  Cycle();
  EXPECT_EQ(pos.frame, 123456);
}

TEST_F(TransportTest, MusicalTimeMovesOnWithoutItsMaster) {
  transport.SetTimebase(5, false);
  Roll();
  // 4/4 at 120, 1920 ticks a beat: 81.92 in a period.
  jack_position_t next = {};
  transport.ReadNextPos(&next);
  next.valid = JackPositionBBT | JackPositionTimecode;
  next.bar = 3;
  next.beat = 4;
  next.tick = 1900;
  // Two full bars of 4 beats with 1920 ticks lie before bar 3: 15360 ticks.
  next.bar_start_tick = 2 * 4 * 1920;
  next.beats_per_bar = next.beat_type = 4;
  next.ticks_per_beat = 1920;
  next.beats_per_minute = 120;
  next.frame_time = 10;
  next.next_time = 11;
  transport.WriteNextPos(next);
  Cycle();
  // The master's own position is used as it stands; the engine's reckoning begins with the next
  // cycle.
  EXPECT_EQ(pos.tick, 1900);

  // 1900 + 81.92 is 1981.92, more than the 1920 of beat 4, the last one in its bar. So bar 4
  // begins, at beat 1 and about tick 62.
  Cycle();
  EXPECT_EQ(pos.frame, next.frame + FRAMES);
  EXPECT_EQ(pos.bar, 4);
  EXPECT_EQ(pos.beat, 1);
  EXPECT_NEAR(pos.tick, 1900 + 82 - 1920, 1);
  EXPECT_EQ(pos.bar_start_tick, 3 * 4 * 1920);
  EXPECT_DOUBLE_EQ(pos.frame_time, 10 + 1024 / 48000.0);
  // No part of a tick is lost: 1125 periods are 24 seconds, 48 beats.
  const int tick = pos.tick;
  // Cutting 81.92 to 81 each time would lose 0.92 * 1125, which is 1035 ticks. 48 beats are 12
  // bars, hence 4 + 12 = 16.
  for (int i = 0; i < 1125; i++) Cycle();
  EXPECT_EQ(pos.bar, 16);
  EXPECT_EQ(pos.beat, 1);
  EXPECT_EQ(pos.tick, tick);

  transport.SetCommand(TransportCommandStop);
  Cycle();
  const int last = pos.tick;
  Cycle();
  Cycle();
  EXPECT_EQ(pos.tick, last);

  // Any client may ask for a position, with any numbers.
  for (const double wrong : {0.0, -1.0, 1e-9, 1e30, double(INFINITY), double(NAN)}) {
    // Puts the wrong number into one field at a time. The test passes if the reckoning ends and
    // the bar doesn't fall below the 3 that was asked for.
    for (const int field : {0, 1, 2}) {
      jack_position_t request = next;
      request.ticks_per_beat = field == 0 ? wrong : 1920;
      request.beats_per_minute = field == 1 ? wrong : 120;
      request.beats_per_bar = field == 2 ? float(wrong) : 4;
      transport.RequestNewPos(request);
      Cycle();
      Roll();
      Cycle();
      EXPECT_GE(pos.bar, 3);
    }
  }
}

// Clients ask for positions and read them while the driver's thread runs: all of them whole.
TEST_F(TransportTest, PositionsAreNeverMixed) {
  constexpr int REQUESTS = 20000;
  // The writers put one number into fields from the beginning to the end of the record, so a
  // mixture of two requests shows. A position without musical time has nothing to compare.
  const auto whole = [](const jack_position_t& p) {
    return p.valid == 0 || (p.bar == int(p.frame) && p.beat == p.bar && p.padding[9] == p.bar);
  };
  std::atomic<int> busy = 0, mixed = 0;
  std::vector<std::thread> threads;
  for (int thread = 1; thread <= 3; thread++) {
    // Counted before the thread starts, so that the loops on busy can't see zero too early.
    busy++;
    threads.emplace_back([&, thread] {
      for (int i = 1; i <= REQUESTS; i++) {
        jack_position_t request = {};
        request.valid = JackPositionBBT;
        // No two requests share a number: the remainder by 4 is the thread. Thread 2 writes 22 in
        // round 5.
        request.frame = request.bar = request.beat = request.padding[9] = i * 4 + thread;
        transport.RequestNewPos(request);
        jack_position_t current = {};
        transport.ReadCurrentPos(&current);
        if (!whole(current)) mixed++;
      }
      busy--;
    });
  }
  // Changes the master all the while, so that this too competes with requests and cycles.
  threads.emplace_back([&] {
    while (busy > 0) {
      transport.SetTimebase(5, false);
      transport.ResetTimebase(5);
    }
  });
  while (busy > 0) {
    Cycle();
    if (!whole(pos)) mixed++;
  }
  for (std::thread& thread : threads) thread.join();
  EXPECT_EQ(mixed, 0);

  // The last word counts.
  Locate(42);
  Cycle();
  Cycle();
  EXPECT_EQ(pos.frame, 42);
}

/// A record of two pages, so that reading the second one can hold its writer up.
struct Pages {
  uint64_t words[1024];
  /// The value of all words, or -1 when they differ.
  int Value() const {
    return std::count(words, std::end(words), words[0]) == 1024 ? int(words[0]) : -1;
  }
};
// Global, because the signal handler can't capture anything. The flags are atomic, since the
// writer's thread and the test's thread share them.
Pages* held_up;
std::atomic<bool> holds, go_on;

TEST(AtomicArrayStateTest, WriterThatIsHeldUpMixesNothing) {
  // mprotect works on whole pages, so the record has to begin at the start of one, as memory from
  // mmap does.
  held_up = static_cast<Pages*>(
      mmap(nullptr, sizeof(Pages), PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0));
  struct sigaction wait = {}, before;
  wait.sa_handler = [](int) {
    holds = true;
    while (!go_on) {
    }
    // After the handler returns, the read that failed is repeated. Without this it would fail
    // again, and the handler would be called without end.
    mprotect(held_up, sizeof(Pages), PROT_READ | PROT_WRITE);
  };
  sigaction(SIGSEGV, &wait, &before);

  const auto state = std::make_unique<JackAtomicArrayState<Pages>>();
  // 0 means that nothing could be read and -1 that the words differ. No expected value is either
  // of them.
  const auto read = [&state] {
    Pages pages;
    return state->Read(&pages) ? pages.Value() : 0;
  };
  for (int others = 1; others <= 76; others += 15) {
    std::fill(held_up->words, std::end(held_up->words), 1000);
    // 512 words of 8 bytes are 4096: the second page becomes unreadable, and a copy stops in the
    // middle.
    mprotect(held_up->words + 512, sizeof(Pages) / 2, PROT_NONE);
    holds = go_on = false;
    std::thread writer([&state] { state->Write(*held_up); });
    while (!holds) std::this_thread::yield();
    for (int i = 1; i <= others; i++) {
      Pages pages;
      std::fill(pages.words, std::end(pages.words), i);
      // The writer that hangs must not block the others: their values are written and can be read
      // at once.
      EXPECT_TRUE(state->Write(pages));
      EXPECT_EQ(read(), i);
    }
    go_on = true;
    writer.join();
    // The writer that was held up finishes last, so its value replaces those written meanwhile.
    EXPECT_EQ(read(), 1000) << "after " << others;
  }
  sigaction(SIGSEGV, &before, nullptr);
  munmap(held_up, sizeof(Pages));
}

TEST(FrameTimerTest, CountsFramesBetweenWakeUps) {
  JackFrameTimer timer;
  JackTimer time;
  timer.IncFrameTime(FRAMES, 1000000, 21333);
  timer.ReadFrameTime(&time);
  // The first wake-up only sets the starting point; frames are counted from the second.
  EXPECT_EQ(time.FrameAt(1010000, FRAMES), 0) << "not started";

  timer.IncFrameTime(FRAMES, 1021333, 21333);
  timer.ReadFrameTime(&time);
  EXPECT_EQ(time.fFrames, FRAMES);
  EXPECT_EQ(time.fNextWakeUp, 1042666);
  // Half a period after the wake-up is half of 1024 frames more: 1536. Half a period before it
  // gives 512.
  EXPECT_EQ(time.FrameAt(1021333 + 21333 / 2, FRAMES), FRAMES + FRAMES / 2);
  EXPECT_EQ(time.FrameAt(1021333 - 21333 / 2, FRAMES), FRAMES / 2) << "before the wake-up";

  timer.IncFrameTime(FRAMES, 1042666 - 100, 21333);  // too early
  timer.ReadFrameTime(&time);
  // The wake-up came 100 microseconds early, but the forecast moves by 2 only, so that one
  // irregular period hardly disturbs it.
  EXPECT_EQ(time.fNextWakeUp, 1042666 + 21333 - 2);
}

TEST(FrameTimerTest, CountsTheTimeThatWasLost) {
  JackFrameTimer timer;
  JackTimer time;
  timer.ResetFrameTime(RATE, 5000000, 20000);  // nothing has run yet
  timer.IncFrameTime(960, 1000000, 20000);
  timer.IncFrameTime(960, 1020000, 20000);
  // The next wake-up was foreseen at 1040000 with frame 2 * 960. 70000 microseconds are 3.5
  // periods of 20000, which makes 5.5 periods in all, or 5280 frames.
  jack_time_t now = 1040000 + 70000;  // three and a half periods late
  timer.ResetFrameTime(RATE, now, 20000);
  timer.ReadFrameTime(&time);
  EXPECT_EQ(time.FrameAt(now, 960), 5.5 * 960);
  // The first wake-up after the reset counts no further period, since the reset has already
  // brought the frames up to now.
  timer.IncFrameTime(960, now, 20000);
  timer.ReadFrameTime(&time);
  EXPECT_EQ(time.FrameAt(now, 960), 5.5 * 960);
  EXPECT_EQ(time.fFrames, 5.5 * 960);

  now += 20000 - 10;  // earlier than foreseen
  timer.ResetFrameTime(RATE, now, 20000);
  timer.IncFrameTime(960, now, 20000);
  timer.ReadFrameTime(&time);
  // One period more than 5.5, although it came 10 microseconds early: a reset that finds nothing
  // lost takes no frames away.
  EXPECT_EQ(time.fFrames, 6.5 * 960);

  timer.IncFrameTime(960, now + 45000, 20000);  // late, but nothing is lost yet
  now += 100000;
  timer.ResetFrameTime(RATE, now, 20000);
  timer.IncFrameTime(960, now, 20000);
  timer.ReadFrameTime(&time);
  // After the reset the forecast starts from now and carries nothing over from the late wake-up
  // before.
  EXPECT_EQ(time.fNextWakeUp, now + 20000);
}

}  // namespace

// What the engine does beside each state of the audio server's transport.
#include "audioio/audioio-jack-transport.h"

#include <gmock/gmock.h>

#include "audioio/tests/fake-engine.h"

using testing::ElementsAre;
using testing::Pair;
using FOLLOWER = JACK_TRANSPORT_FOLLOWER;

namespace {

constexpr int kPeriod = 1024, kAhead = 5 * kPeriod;

// An aggregate, so a case names only the leading fields: {7000, false} is an engine stopped at
// 7000. A length or loop of 0 means that there is none.
struct STATE {
  int64_t position;
  bool running = true;
  int64_t length = 0, loop = 0;
  int result = VMR_DRIVEN_ENGINE::engine_status_stopped;
  bool hold = false;
};

FAKE_ENGINE Engine(const STATE& state) {
  FAKE_ENGINE engine;
  engine.position = state.position;
  engine.running = state.running;
  engine.length = state.length;
  engine.loop = state.loop;
  engine.result = state.result;
  engine.hold = state.hold;
  return engine;
}

}  // namespace

TEST(JackTransport, TellsTheEngineWhatToDo) {
  constexpr int kFinished = VMR_DRIVEN_ENGINE::engine_status_finished,
                kFailed = VMR_DRIVEN_ENGINE::engine_status_error;
  // "behind" has to JOIN at 7000 + 5120 = 12120, because the transport rolls on while the engine
  // gets there. "elsewhere in it" has a loop of 10000: frame 27000 is 7000 within it, and 12120
  // wraps to 2120. In "over", frame 9000 is past the length of 8000, so a stopped engine counts as
  // ready. A transport that is starting waits for its clients, so START names the frame itself,
  // without the lead.
  const struct {
    const char* name;
    jack_transport_state_t state;
    int64_t frame;
    STATE engine;
    FOLLOWER::ORDER order;
    int64_t position = 0;
    bool is_ready = false;
  } cases[] = {
      {"in place", JackTransportRolling, 7000, {7000}, FOLLOWER::PLAY, 0, true},
      {"behind", JackTransportRolling, 7000, {0}, FOLLOWER::JOIN, 7000 + kAhead},
      {"stopped", JackTransportRolling, 7000, {7000, false}, FOLLOWER::JOIN, 7000 + kAhead},
      {"finished", JackTransportRolling, 7000, {7000, false, 0, 0, kFinished}, FOLLOWER::WAIT},
      {"failed", JackTransportRolling, 7000, {7000, false, 0, 0, kFailed}, FOLLOWER::WAIT},
      {"held", JackTransportRolling, 7000, {7000, true, 0, 0, 0, true}, FOLLOWER::WAIT},
      {"over", JackTransportRolling, 9000, {0, false, 8000}, FOLLOWER::WAIT, 0, true},
      {"over before it began",
       JackTransportRolling,
       9000,
       {0, true, 8000},
       FOLLOWER::STOP,
       0,
       true},
      {"in its loop", JackTransportRolling, 27000, {7000, true, 0, 10000}, FOLLOWER::PLAY, 0, true},
      {"elsewhere in it",
       JackTransportRolling,
       27000,
       {0, true, 0, 10000},
       FOLLOWER::JOIN,
       7000 + kAhead - 10000},

      {"ready", JackTransportStarting, 7000, {7000}, FOLLOWER::WAIT, 0, true},
      {"not there", JackTransportStarting, 7000, {0}, FOLLOWER::START, 7000},
      {"not running", JackTransportStarting, 7000, {7000, false}, FOLLOWER::START, 7000},
      {"again", JackTransportStarting, 0, {7000, false, 0, 0, kFinished}, FOLLOWER::START, 0},
      {"held at the start", JackTransportStarting, 0, {0, true, 0, 0, 0, true}, FOLLOWER::WAIT},
      {"beyond its end", JackTransportStarting, 9000, {0, true, 8000}, FOLLOWER::STOP, 0, true},
      {"not needed", JackTransportStarting, 9000, {0, false, 8000}, FOLLOWER::WAIT, 0, true},

      {"just started", JackTransportStopped, 7000, {7000}, FOLLOWER::WAIT, 0, true},
      {"left alone", JackTransportStopped, 7000, {0, false}, FOLLOWER::WAIT},
      {"told a position", JackTransportSynching, 7000, {0, false}, FOLLOWER::WAIT},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.name);
    const FAKE_ENGINE engine = Engine(c.engine);
    // A follower remembers earlier calls, as the tests below show, so a case gets a new one.
    FOLLOWER follower(kPeriod);
    EXPECT_EQ(follower.is_ready(c.frame, engine), c.is_ready);
    const auto [order, position] = follower.next(c.state, c.frame, engine);
    EXPECT_EQ(order, c.order);
    EXPECT_EQ(position, c.position);
  }
}

TEST(JackTransport, GivesAMissingEngineMoreTimeEachTime) {
  // No order is carried out here: the engine stays at 0, so a JOIN misses its goal and the
  // follower has to order another.
  FAKE_ENGINE engine = Engine({0});
  const auto periods_ahead = [&] {
    FOLLOWER follower(kPeriod);
    std::vector<int64_t> all;
    // The frame advances by one period a call, as on a rolling server. Orders other than JOIN are
    // passed over, and the loop ends with the sixth JOIN.
    for (int64_t frame = 1'000'000; all.size() < 6; frame += kPeriod) {
      const auto [order, position] = follower.next(JackTransportRolling, frame, engine);
      if (order == FOLLOWER::JOIN) all.push_back((position - frame) / kPeriod);
    }
    return all;
  };
  // The lead doubles from 5 periods up to 80; the sixth one is 64.
  EXPECT_THAT(periods_ahead(), ElementsAre(5, 10, 20, 40, 80, 64));
  // Live sound would only be away for longer.
  engine.files = false;
  EXPECT_THAT(periods_ahead(), ElementsAre(1, 2, 2, 2, 2, 2));
}

TEST(JackTransport, GivesATransportThatIsLedSomeTime) {
  FOLLOWER follower(kPeriod);
  FAKE_ENGINE engine = Engine({96000});
  // Four calls with nothing changed: for the follower, time passes by calls.
  const auto orders = [&](jack_transport_state_t state, int64_t frame) {
    std::vector<FOLLOWER::ORDER> all;
    for (int n = 0; n < 4; ++n) all.push_back(follower.next(state, frame, engine).order);
    return all;
  };
  using enum FOLLOWER::ORDER;
  follower.engine_has_led();
  // The engine is at 96000 and the transport at 0. The follower waits for three calls, in which
  // the transport could still come to the engine, and then sends the engine to the transport.
  EXPECT_THAT(orders(JackTransportRolling, 0), ElementsAre(WAIT, WAIT, WAIT, JOIN));
  follower.engine_has_led();
  EXPECT_THAT(orders(JackTransportStopped, 96000), ElementsAre(WAIT, WAIT, WAIT, STOP));
  engine.running = false;
  follower.engine_has_led();
  // Without this call, a stopped transport that is elsewhere is ignored, as in "left alone" above.
  // With it, LOCATE comes once, after the wait, and isn't repeated in the next four calls.
  follower.transport_has_moved();
  EXPECT_THAT(orders(JackTransportStopped, 0), ElementsAre(WAIT, WAIT, WAIT, LOCATE));
  EXPECT_THAT(orders(JackTransportStopped, 0), ElementsAre(WAIT, WAIT, WAIT, WAIT));
}

TEST(JackTransport, OthersStartAndStopALiveTakeButDontMoveIt) {
  FOLLOWER follower(kPeriod);
  FAKE_ENGINE engine = Engine({0, false});
  engine.live = true;
  const auto next = [&](jack_transport_state_t state, int64_t frame) {
    const auto [order, position] = follower.next(state, frame, engine);
    // Plays the period that was ordered. The other orders are carried out by hand below, by
    // setting position and running.
    if (order == FOLLOWER::PLAY) engine.position += kPeriod;
    return std::pair(order, position);
  };
  using enum FOLLOWER::ORDER;
  // It begins where the song is, also when the user has led while that was elsewhere.
  next(JackTransportStopped, 0);
  engine.position = 96000;
  follower.engine_has_led();
  // Uses up the three waiting calls that follow engine_has_led(), so that the next order is a real
  // one.
  for (int n = 0; n < 3; ++n) next(JackTransportStopped, 96000);
  EXPECT_THAT(next(JackTransportStarting, 7000), Pair(START, 7000));
  engine.running = true;
  engine.position = 7000;
  EXPECT_EQ(next(JackTransportStarting, 7000).first, WAIT);
  EXPECT_EQ(next(JackTransportRolling, 7000).first, PLAY);

  // Somebody goes a little ahead, then back, and what is played live isn't interrupted.
  EXPECT_EQ(next(JackTransportStarting, 7000 + 2 * kPeriod).first, PLAY);
  EXPECT_EQ(next(JackTransportStarting, 0).first, PLAY);
  // Three periods have been played, so the engine is at 7000 + 3072 = 10072, and yet it is ready
  // for frame 0: a live take keeps its own distance from the transport.
  EXPECT_TRUE(follower.is_ready(0, engine));
  EXPECT_EQ(next(JackTransportStarting, 0).first, PLAY);
  EXPECT_EQ(next(JackTransportRolling, 0).first, PLAY);
  // A missed period leaves a gap, as ever.
  const int64_t end = engine.position;
  // Five periods were played, so end is 12120, and it belongs to frame 1024. The transport is
  // already one period further, so the goal is 12120 + 1024 + 5120 = 18264.
  EXPECT_THAT(next(JackTransportRolling, 2 * kPeriod), Pair(JOIN, end + kPeriod + kAhead));

  // So does one in which the user had stopped the engine already.
  follower.engine_has_led();
  for (int n = 0; n < 3; ++n) next(JackTransportStarting, 2 * kPeriod);
  // Frame 2048 still belongs to 13144, one period after end. There is no lead, since a starting
  // transport waits.
  EXPECT_THAT(next(JackTransportStarting, 2 * kPeriod), Pair(START, end + kPeriod));

  engine.running = false;
  follower.transport_has_moved();
  // Not LOCATE, although the transport has moved: a live take stays where it is. Frame 96000
  // belongs to end from now on.
  EXPECT_EQ(next(JackTransportStopped, 96000).first, WAIT);
  EXPECT_THAT(next(JackTransportStarting, 96000), Pair(START, end));
  engine.running = true;
  EXPECT_EQ(next(JackTransportRolling, 96000).first, PLAY);

  // A period that was missed just before a stop leaves its gap, too.
  next(JackTransportStopped, 96000 + 2 * kPeriod);
  // Two periods after 96000 belong to end + 2048 = 14168, though the engine has played only one of
  // them.
  EXPECT_THAT(next(JackTransportStarting, 96000 + 2 * kPeriod), Pair(START, end + 2 * kPeriod));

  // The user's own moves are the transport's, also where it was moved by little.
  engine.position = end;
  next(JackTransportStarting, end - kPeriod);
  engine.position = kPeriod;
  follower.engine_has_led();
  for (int n = 0; n < 3; ++n) next(JackTransportStarting, kPeriod);
  // Engine and transport are both at 1024. WAIT shows that the earlier distance between them has
  // been dropped; with it, this would be the wrong place.
  EXPECT_EQ(next(JackTransportStarting, kPeriod).first, WAIT);

  // It may be older than the connection: somebody has changed the server's period. And missed
  // periods are no move, however many they are.
  follower = FOLLOWER(kPeriod);
  engine.running = false;
  engine.position = 96000;
  // A new follower knows no earlier distance, so it ties frame 0 to the place where the engine
  // stands.
  EXPECT_THAT(next(JackTransportStarting, 0), Pair(START, 96000));
  engine.running = true;
  EXPECT_EQ(next(JackTransportRolling, 0).first, PLAY);
  // The distance of 96000 outlasts 19 missed periods: 96000 + 20480 + 5120 = 121600.
  EXPECT_THAT(next(JackTransportRolling, 20 * kPeriod), Pair(JOIN, 96000 + 20 * kPeriod + kAhead));
  engine.position = 96000 + 20 * kPeriod + kAhead;
  EXPECT_THAT(next(JackTransportStarting, 21 * kPeriod), Pair(START, 96000 + 21 * kPeriod));
}

TEST(JackTransport, ARecordingGetsItsWholeLength) {
  // Where it was when it missed a period, and where it plays its last one.
  for (const auto& [missed, last] : {std::pair{2 * kPeriod, 10000 - kPeriod}, {9500, 9500}}) {
    FOLLOWER follower(kPeriod);
    // Starts one period before the miss, in place, so the follower has seen this run play.
    FAKE_ENGINE engine = Engine({missed - kPeriod, true, 10000});
    EXPECT_EQ(follower.next(JackTransportRolling, engine.position, engine).order, FOLLOWER::PLAY);
    engine.position = missed;
    // A JOIN from 9900 would aim at 9900 + 5120 = 15020, beyond the end at 10000. FINISH names the
    // last whole period instead, 10000 - 1024 = 8976, or the engine's own position when that is
    // later, as 9500 is.
    const auto [order, position] = follower.next(JackTransportRolling, 9900, engine);
    EXPECT_EQ(order, FOLLOWER::FINISH);
    EXPECT_EQ(position, last);
  }
}

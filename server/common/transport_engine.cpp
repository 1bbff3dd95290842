/*
 * Moves the shared transport on by one period per driver cycle. CycleBegin completes the position
 * that the last CycleEnd prepared, with the timebase master's answer or by extrapolating at the
 * old tempo. CycleEnd publishes it, derives the next state from the latest command, a pending
 * position and the clients' reports, and then prepares the following position. Requests and
 * answers from other threads wait in shared states until the driver's thread picks them up, while
 * fNextPos, fPendingPos and fMusicalLag carry its own work into the next cycle.
 */
#include "common/transport_engine.h"

#include <algorithm>
#include <cerrno>
#include <climits>
#include <cmath>

#include "common/constants.h"
#include "common/control.h"
#include "common/log.h"

namespace {

/// Calls `visit(refnum, transport_state, is_active)` for every client but the drivers until it
/// answers false. Answers whether it never did.
template <class Visit>
bool ForClients(JackClientInterface** table, uint64_t active, Visit visit) {
  // Each refnum is also a bit number in the 64-bit mask, so it must stay below 64. Empty slots are
  // passed over.
  for (int refnum = DRIVER_NUM; refnum < CLIENT_NUM; refnum++) {
    JackClientInterface* client = GetClient(table, refnum);
    JackClientControl* control = client ? client->GetClientControl() : nullptr;
    if (control && !visit(refnum, control->fTransportState, (active >> refnum & 1) != 0)) {
      return false;
    }
  }
  return true;
}

/// Lets musical time and timecode follow the position's frame, which has advanced by `frames`.
void AdvanceMusicalTime(jack_position_t& pos, jack_nframes_t frames) {
  if (pos.valid & JackPositionTimecode) {
    const double seconds = double(frames) / pos.frame_rate;
    pos.frame_time += seconds;
    pos.next_time += seconds;
  }
  if (!(pos.valid & JackPositionBBT)) {
    return;
  }
  const double bar = pos.beats_per_bar * pos.ticks_per_beat;
  // The frame has advanced already. At 1920 ticks per beat, 120 beats per minute and 48000 Hz a
  // frame is 0.08 ticks, so the first three periods of 1024 frames get 81, 82 and 82 ticks;
  // cutting 81.92 down each time would lose almost a tick per period.
  const double ticks_per_frame = pos.ticks_per_beat * pos.beats_per_minute / 60 / pos.frame_rate;
  // Whole ticks since frame 0, so that their parts don't get lost from period to period.
  const double ticks = std::floor(pos.frame * ticks_per_frame) -
                       std::floor((double(pos.frame) - frames) * ticks_per_frame);
  const double tick = (pos.beat - 1.0) * pos.ticks_per_beat + pos.tick + ticks;  // in the old bar
  // Any client may have written the position, with any numbers.
  if (!(pos.ticks_per_beat >= 1 && bar >= pos.ticks_per_beat && bar < INT_MAX && tick >= 0 &&
        tick < INT_MAX)) {
    // A NaN fails every comparison and so ends here too. Musical time then stays as it was.
    return;
  }
  // With 4 beats of 1920 ticks, beat 4, tick 1900 and 82 new ticks give tick 7742 of the old bar:
  // one bar of 7680 has passed, and the rest is beat 1, tick 62.
  const double bars = std::floor(tick / bar);
  const double tick_in_bar = tick - bars * bar;
  pos.bar = static_cast<int32_t>(pos.bar + static_cast<int64_t>(bars));
  pos.bar_start_tick += bars * bar;
  pos.beat = static_cast<int32_t>(tick_in_bar / pos.ticks_per_beat) + 1;
  pos.tick = static_cast<int32_t>(std::fmod(tick_in_bar, pos.ticks_per_beat));
}

}  // namespace

int JackTransportEngine::SetTimebase(int refnum, bool conditional) {
  const int master = fTimeBaseMaster;
  if (conditional && master > 0) {
    if (master == refnum) {
      JackLog("ref = %d was already timebase master\n", refnum);
      return 0;
    }
    JackLog("conditional timebase for ref = %d failed: %d is already the master\n", refnum, master);
    return EBUSY;
  }
  fTimeBaseMaster = refnum;
  JackLog("new timebase master: ref = %d\n", refnum);
  return 0;
}

int JackTransportEngine::ResetTimebase(int refnum) {
  if (refnum != fTimeBaseMaster) {
    return EINVAL;
  }
  fTimeBaseMaster = -1;
  // The same position without musical time, or the one that a client is asking for. A newer request
  // counts: it replaces the old master's musical time, too.
  const uint64_t request = fRequest.GetCurrentIndex();
  jack_position_t pos = {};
  // An equal index means that the last request is already in use, so the current position serves
  // instead, as it does when the read fails.
  if (request == fTakenRequest || fRequest.Read(&pos) == 0) {
    ReadCurrentPos(&pos);
  }
  pos.valid = 0;
  fRequest.Replace(request, pos);
  return 0;
}

void JackTransportEngine::CycleBegin(jack_nframes_t frame_rate, jack_time_t callback_usecs) {
  jack_position_t answer;
  // The number ties an answer to one prepared position: if position 8 is due, an answer numbered 7
  // is dropped and fMusicalLag stays for the extrapolation below.
  if (fMusicalTime.Read(&answer) != 0 && answer.unique_1 == fNextPos.unique_1) {
    answer.unique_2 = answer.unique_1;
    fNextPos = answer;
    fMusicalLag = 0;
  }
  // Set after the answer was copied, which brings in its own values, and before
  // AdvanceMusicalTime, which divides by the frame rate.
  fNextPos.usecs = callback_usecs;
  fNextPos.frame_rate = frame_rate;
  if (fMusicalLag > 0) {
    AdvanceMusicalTime(fNextPos, fMusicalLag);
  }
}

void JackTransportEngine::CycleEnd(JackClientInterface** table, uint64_t active, uint64_t absent,
                                   jack_nframes_t frame_rate, jack_nframes_t buffer_size) {
  fPosition.Write(fNextPos);

  transport_command_t command = fTransportCmd;
  // Only a change counts. If the previous command was a stop, a start followed by another stop
  // within one period goes unnoticed.
  if (command == fPreviousCmd) {
    command = TransportCommandNone;
  } else {
    fPreviousCmd = command;
    JackLog("transport command: %s\n", command == TransportCommandStart ? "START" : "STOP");
  }

  const jack_transport_state_t state = fTransportState;
  const jack_transport_state_t next = NextState(state, command, table, active & ~absent);
  if (next == JackTransportStarting && (state != next || fPendingPos)) {
    // A new position during a start comes here too and begins the wait anew. Absent clients are
    // marked as well, although NextState doesn't wait for them.
    MakeAllStarting(table, active);
    SyncTimeout(frame_rate, buffer_size);
  }
  fTransportState = next;

  // Last, because it advances the frame by the new state and overwrites fPendingPos, which the
  // steps above still need for the position just published.
  PrepareNextPos(frame_rate, buffer_size);
}

jack_transport_state_t JackTransportEngine::NextState(jack_transport_state_t state,
                                                      transport_command_t command,
                                                      JackClientInterface** table,
                                                      uint64_t active) {
  switch (state) {
    case JackTransportStopped:
      if (command == TransportCommandStart) {
        JackLog("transport stopped ==> starting....\n");
        return JackTransportStarting;
      }
      // A move while stopped shows up as one period of Synching, after which the state falls back
      // to stopped unless a start or another position comes in.
      if (fPendingPos || CheckOneSynching(table, active)) {
        JackLog("transport stopped ==> locate....\n");
        return JackTransportSynching;
      }
      return state;

    case JackTransportRolling:
      if (command == TransportCommandStop) {
        JackLog("transport rolling ==> stopped\n");
        return JackTransportStopped;
      }
      if (fPendingPos || CheckOneSynching(table, active)) {
        JackLog("transport rolling ==> starting....\n");
        return JackTransportStarting;
      }
      return state;

    case JackTransportStarting:
      JackLog("transport starting fSyncTimeLeft %d\n", fSyncTimeLeft);
      if (command == TransportCommandStop) {
        JackLog("transport starting ==> stopped\n");
        return JackTransportStopped;
      }
      if (fPendingPos) {
        return state;
      }
      // The countdown goes on whatever the clients report, so slow ones can't hold up the start
      // for more than fSyncTimeLeft periods.
      if (--fSyncTimeLeft <= 0 || CheckAllRolling(table, active)) {
        JackLog("transport starting ==> rolling.... fSyncTimeLeft %d\n", fSyncTimeLeft);
        return JackTransportRolling;
      }
      return state;

    case JackTransportSynching:
      if (command == TransportCommandStart) {
        JackLog("transport locate ==> starting....\n");
        return JackTransportStarting;
      }
      if (fPendingPos) {
        JackLog("transport locate ==> locate....\n");
        return state;
      }
      JackLog("transport locate ==> stopped....\n");
      return JackTransportStopped;

    default:
      jack_error("Invalid JACK transport state: %d", state);
      return state;
  }
}

void JackTransportEngine::PrepareNextPos(jack_nframes_t frame_rate, jack_nframes_t buffer_size) {
  fMusicalLag = fTransportState == JackTransportRolling ? buffer_size : 0;
  fNextPos.frame += fMusicalLag;

  fPendingPos = false;
  if (fRequest.GetCurrentIndex() != fTakenRequest) {
    const jack_time_t usecs = fNextPos.usecs;
    // A read that answers 0 leaves fTakenRequest alone, so the request is tried again next period.
    // A successful one replaces the whole position, so usecs and frame rate are put back, and its
    // musical time belongs to its own frame, so there is no lag.
    if (const uint64_t request = fRequest.Read(&fNextPos)) {
      fNextPos.usecs = usecs;
      fNextPos.frame_rate = frame_rate;
      fTakenRequest = request;
      fPendingPos = true;
      fMusicalLag = 0;
      JackLog("New pos = %u\n", fNextPos.frame);
    }
  }

  // The timebase master's answer is known by this number.
  fNextPos.unique_1 = fNextPos.unique_2 = ++fNextNumber;
  fNext.Write(fNextPos);
}

void JackTransportEngine::SyncTimeout(jack_nframes_t frame_rate, jack_nframes_t buffer_size) {
  // 1024 frames at 48000 Hz last 21333 microseconds, so the default time-out of 2000000 gives 93
  // periods. The lower bound of 1 below keeps a zero period from being a divisor.
  const jack_time_t period = frame_rate ? jack_time_t(1000000) * buffer_size / frame_rate : 0;
  const jack_time_t timeout = fSyncTimeout;
  fSyncTimeLeft = std::min<jack_time_t>(timeout / std::max<jack_time_t>(period, 1), INT_MAX);
  JackLog("SyncTimeout fSyncTimeout = %lu fSyncTimeLeft = %d\n", timeout, fSyncTimeLeft);
}

void JackTransportEngine::MakeAllStarting(JackClientInterface** table, uint64_t active) {
  ForClients(table, active, [](int refnum, auto& state, bool is_active) {
    // Who isn't active has nothing to report.
    state = is_active ? JackTransportStarting : JackTransportRolling;
    JackLog("MakeAllStarting refnum = %d \n", refnum);
    return true;
  });
  JackLog("MakeAllStarting\n");
}

bool JackTransportEngine::CheckAllRolling(JackClientInterface** table, uint64_t active) const {
  // With no active client the answer is true, so the start ends at the next check.
  const bool all = ForClients(table, active, [](int refnum, const auto& state, bool is_active) {
    // A client that came or left since the start must not hold it up.
    if (!is_active || state == JackTransportRolling) {
      return true;
    }
    JackLog("CheckAllRolling refnum = %d is not rolling\n", refnum);
    return false;
  });
  if (all) {
    JackLog("CheckAllRolling\n");
  }
  return all;
}

bool JackTransportEngine::CheckOneSynching(JackClientInterface** table, uint64_t active) const {
  const bool none = ForClients(table, active, [](int, const auto& state, bool is_active) {
    return !is_active || state != JackTransportSynching;
  });
  if (!none) {
    JackLog("CheckOneSynching\n");
  }
  return !none;
}

// Clients on a running server: sound, transport, and changes of the server's state.

#include <dlfcn.h>
#include <gtest/gtest.h>
#include <jack/transport.h>
#include <signal.h>
#include <sys/mman.h>

#include <algorithm>
#include <cerrno>
#include <deque>
#include <memory>
#include <set>
#include <string>
#include <thread>
#include <vector>

#include "client/tests/test_server.h"

TEST(Playing, ProcessesHearEachOtherInTheSamePeriod) {
  TestServer server;
  const Process other([] {
    Player middle("middle", [](Player::Samples in, Player::Samples out, jack_nframes_t frames) {
      // Adding 1 proves that the sound has passed through the other process and hasn't come from
      // first directly.
      std::transform(in, in + frames, out, [](float sample) { return sample + 1; });
      return 0;
    });
    middle.Activate();
    // Keeps the process, and with it the client, alive while the callback works on another thread.
    pause();
  });

  std::atomic<int> number = 0;
  Player first("first", [&](Player::Samples, Player::Samples out, jack_nframes_t frames) {
    // Each period has its own number from 0 to 999, which a float holds exactly.
    std::fill_n(out, frames, float(number = (number + 1) % 1000));
    return 0;
  });
  std::atomic<int> in_time = 0;  // periods in a row
  Player last("last", [&](Player::Samples in, Player::Samples, jack_nframes_t frames) {
    // When first wrote 41, middle makes it 42, and number is still 41 in this period. Sound that
    // came one period late would be 42 while 43 is expected.
    const bool whole =
        std::all_of(in, in + frames, [&](float s) { return s == float(number + 1); });
    in_time = whole ? in_time + 1 : 0;
    return 0;
  });
  ASSERT_TRUE(first.Activate() && last.Activate());
  // Tried again until it succeeds, because the other process opens its client in its own time.
  ASSERT_TRUE(WaitFor([&] { return first.Connect("first:out", "middle:in"); }));
  ASSERT_TRUE(first.Connect("middle:out", "last:in"));
  EXPECT_TRUE(WaitFor([&] { return in_time >= 100; }));

  // A second connection of the same ports is refused with a code of its own, not taken for a
  // success.
  EXPECT_EQ(jack_connect(first, "first:out", "middle:in"), EEXIST);
  EXPECT_EQ(jack_disconnect(first, "middle:out", "last:in"), 0);
  // Silence can't pass for the right sound: the expected value lies between 1 and 1000, never at
  // 0.
  EXPECT_TRUE(WaitFor([&] { return in_time == 0; }));
}

TEST(Playing, PortsAreListedAndBelongToTheirClient) {
  TestServer server;
  Player one("one");
  Player two("two");
  // Found through one client but owned by the other, so the checks below can tell a port's owner
  // from whoever asks.
  jack_port_t* const port = jack_port_by_name(one, "two:in");
  ASSERT_NE(port, nullptr);
  EXPECT_STREQ(jack_port_name(port), "two:in");
  EXPECT_STREQ(jack_port_short_name(port), "in");
  EXPECT_EQ(jack_port_flags(port), JackPortIsInput);
  EXPECT_EQ(jack_port_is_mine(two, port), 1);
  EXPECT_EQ(jack_port_is_mine(one, port), 0);
  // Only the owner may lock or remove a port. These calls must fail without a change, as the port
  // is connected further down.
  EXPECT_EQ(jack_port_lock(one, port), -1);
  EXPECT_EQ(jack_port_unregister(one, port), -1);
  EXPECT_EQ(jack_port_by_name(one, "two:nothing"), nullptr);
  // The first name is in use within the client, and the second is too long; neither gives a port.
  EXPECT_EQ(jack_port_register(two, "in", JACK_DEFAULT_AUDIO_TYPE, JackPortIsInput, 0), nullptr);
  EXPECT_EQ(jack_port_register(two, std::string(300, 'x').c_str(), JACK_DEFAULT_AUDIO_TYPE,
                               JackPortIsInput, 0),
            nullptr);

  ASSERT_TRUE(one.Activate() && two.Activate());
  ASSERT_TRUE(one.Connect("one:out", "two:in"));
  EXPECT_EQ(jack_port_connected(port), 1);
  EXPECT_EQ(jack_port_connected_to(port, "one:out"), 1);
  const char** names = jack_port_get_all_connections(one, port);
  ASSERT_NE(names, nullptr);
  EXPECT_STREQ(names[0], "one:out");
  // The lists end with a null pointer, and one free releases a whole list.
  EXPECT_EQ(names[1], nullptr);
  free(names);
  // The pattern is matched against full names, so it keeps the ports of the sound card out, and
  // the flag drops both inputs.
  names = jack_get_ports(one, "^(one|two):", nullptr, JackPortIsOutput);
  ASSERT_NE(names, nullptr);
  EXPECT_STREQ(names[0], "one:out");
  EXPECT_STREQ(names[1], "two:out");
  EXPECT_EQ(names[2], nullptr);
  free(names);

  // Still connected at this moment, which must not keep it from going.
  EXPECT_EQ(jack_port_unregister(two, port), 0);
  EXPECT_EQ(jack_port_by_name(one, "two:in"), nullptr);
}

// Patchbays would go on showing them.
TEST(Playing, OthersHearOfThePortsOfAClientThatLeaves) {
  TestServer server;
  Process mortal([] {
    Player player("mortal");
    pause();
  });
  Player patchbay("patchbay");
  // The callback alone writes the names, and raises the count after each. Whoever has seen the
  // count reach 4 can read the finished set.
  struct {
    std::set<std::string> names;
    std::atomic<size_t> count = 0;
  } gone;
  jack_set_port_registration_callback(
      patchbay,
      [](jack_port_id_t port, int registered, void* arg) {
        if (registered) return;
        auto& ports = *static_cast<decltype(gone)*>(arg);
        // The name must still be there while the callback runs, although the port is going.
        ports.names.insert(jack_port_name(jack_port_by_id(nullptr, port)));
        ports.count++;
      },
      &gone);
  ASSERT_TRUE(patchbay.Activate());
  // The process must have its ports before it dies, or there would be nothing to hear.
  ASSERT_TRUE(WaitFor([&] { return jack_port_by_name(patchbay, "mortal:out"); }));
  // Leaves it no chance to close its client, so the server has to find out by itself.
  mortal.End(SIGKILL);
  EXPECT_TRUE(WaitFor([&] { return gone.count == 2; }));
  // This one leaves in good order; its two ports bring the count from 2 to 4.
  EXPECT_EQ(Player("guest").Close(), 0);
  EXPECT_TRUE(WaitFor([&] { return gone.count == 4; }));
  EXPECT_EQ(gone.names,
            (std::set<std::string>{"guest:in", "guest:out", "mortal:in", "mortal:out"}));
}

// A busy machine holds it up for much longer than a period waits for its clients.
TEST(Playing, ALateServerIsWaitedFor) {
  TestServer server(8192, 20);
  Player player("player");
  std::thread machine;
  // Returns while the server is stopped, so that the caller's next request meets it asleep. The
  // thread wakes it 800 milliseconds later.
  const auto hold_up_server = [&] {
    server.Signal(SIGSTOP);
    machine = std::thread([&] {
      usleep(800'000);
      server.Signal(SIGCONT);
    });
  };
  // On a thread of its own, since the call is to be under way when the server stops.
  std::thread starting([&] { EXPECT_TRUE(player.Activate()); });
  usleep(20'000);  // in the midst of it
  hold_up_server();
  // Also needed before hold_up_server is used again: assigning to a std::thread that was not
  // joined ends the program.
  machine.join();
  starting.join();
  ASSERT_TRUE(player.Connect("player:out", "player:in"));
  hold_up_server();
  // Asked while the server is stopped. The answer must be late rather than wrong.
  EXPECT_EQ(jack_port_connected(jack_port_by_name(player, "player:in")), 1);
  machine.join();
}

TEST(Playing, ThreadsShareAClient) {
  TestServer server;
  Player player("player");
  ASSERT_TRUE(player.Activate());
  std::atomic<int> mistakes = 0;
  std::vector<std::thread> threads;
  // Each thread has a port name of its own, so they share the client and the port player:in, but
  // never collide over a name. That makes 4 times 50 rounds with three checks each.
  for (const std::string name : {"a", "b", "c", "d"}) {
    threads.emplace_back([&, name] {
      for (int i = 0; i < 50; i++) {
        jack_port_t* const port =
            jack_port_register(player, name.c_str(), JACK_DEFAULT_AUDIO_TYPE, JackPortIsOutput, 0);
        // A missing port counts as one mistake, and its name isn't asked for then.
        mistakes += !port || jack_port_name(port) != "player:" + name;
        mistakes += jack_connect(player, ("player:" + name).c_str(), "player:in") != 0;
        mistakes += jack_port_unregister(player, port) != 0;
      }
    });
  }
  for (std::thread& thread : threads) thread.join();
  EXPECT_EQ(mistakes, 0);
}

TEST(Playing, NamesOfEveryKind) {
  TestServer server;
  // Some would give the files of the server or of other clients.
  for (const std::string name : {"0", "fifo.x", "x", "A synth / 2", "%", "..", "Song: intro"}) {
    // Leaves at the end of each round, so just one of these names is open at a time.
    Player player(name.c_str());
    EXPECT_EQ(jack_get_client_name(player), name);
    jack_port_t* const port = jack_port_by_name(player, (name + ":in").c_str());
    EXPECT_EQ(jack_port_set_name(port, "left"), 0);
    EXPECT_EQ(jack_port_name(port), name + ":left");
    // Only the part behind the client's name is the short one. "Song: intro:left" has an earlier
    // colon, at which it must not be cut.
    EXPECT_STREQ(jack_port_short_name(port), "left");
    // Playing shows more than opening does: the name has to work for whatever the client and
    // server share while they run.
    EXPECT_TRUE(player.Activate() && player.PlaysOn(3)) << name;
  }
  // Cut to 64 characters, so the full name of 64 that is tried next is already taken.
  Player player(std::string(70, 'x').c_str());
  EXPECT_EQ(jack_get_client_name(player), std::string(64, 'x'));
  const std::string taken(64, 'x');
  jack_status_t status = {};
  EXPECT_EQ(jack_client_open(taken.c_str(), JackNullOption, &status), nullptr);
  EXPECT_EQ(status, JackFailure | JackNameNotUnique);
}

TEST(Playing, OneProgramGetsAName) {
  TestServer server;
  struct Counts {
    std::atomic<int> round, tried, opened, heard, finished;
  };
  // Shared with the child processes, and filled with zeros by the system. The counts are never set
  // back, which is why they are compared with multiples of the round.
  auto* const counts = static_cast<Counts*>(
      mmap(nullptr, sizeof(Counts), PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS, -1, 0));
  constexpr int PROGRAMS = 6, ROUNDS = 10;
  std::vector<std::unique_ptr<Process>> programs;
  for (int i = 0; i < PROGRAMS; i++) {
    programs.push_back(std::make_unique<Process>([counts] {
      for (int round = 1; round <= ROUNDS; round++) {
        // Lets the programs try at the same moment, which is what the name's lock has to
        // withstand.
        WaitFor([&] { return counts->round == round; });
        jack_client_t* const client = jack_client_new("same");
        counts->tried++;
        if (client) {
          counts->opened++;
          // The server must speak to this one, too.
          std::atomic<int> heard = 0;
          jack_set_thread_init_callback(
              client, [](void* arg) { ++*static_cast<std::atomic<int>*>(arg); }, &heard);
          // One activation calls the function twice, so a single call is not enough.
          counts->heard += jack_activate(client) == 0 && WaitFor([&] { return heard == 2; });
          // The winner keeps the name until the others have failed. If it closed earlier, a slow
          // program could open the name in the same round, and there would be two winners.
          WaitFor([&] { return counts->tried == round * PROGRAMS; });
          jack_client_close(client);
        }
        counts->finished++;
      }
    }));
  }
  for (int round = 1; round <= ROUNDS; round++) {
    counts->round = round;
    ASSERT_TRUE(WaitFor([&] { return counts->finished == round * PROGRAMS; }));
    // One winner a round: after the third, 18 attempts have been made and 3 clients opened.
    EXPECT_EQ(counts->opened, round);
    EXPECT_EQ(counts->heard, round);
  }
}

TEST(Playing, OneTransportForAll) {
  TestServer server;
  struct Follower {
    Follower(const char* name)
        : player(name, [this](Player::Samples, Player::Samples, jack_nframes_t frames) {
            jack_position_t pos;
            const bool rolls = jack_transport_query(player, &pos) == JackTransportRolling;
            // At frame 48000 with periods of 256, the next must begin at 48256. Any other
            // position, or a stop, starts the count anew.
            in_step = rolls && pos.frame == next ? in_step + 1 : 0;
            // Also after a mismatch, so that a jump costs one period and not the rest of the run.
            next = pos.frame + frames;
            bar = pos.valid & JackPositionBBT ? pos.bar : 0;
            return 0;
          }) {}
    Player player;
    jack_nframes_t next = 0;
    std::atomic<int> in_step = 0;  // periods in a row in which the position moved on by one period
    std::atomic<int> bar = 0;
  };
  Follower one("one");
  Follower two("two");
  std::atomic<int> asked = 0;
  const auto sync = [](jack_transport_state_t, jack_position_t*, void* arg) {
    // Not ready for the first five questions and ready from the sixth on, so the transport has to
    // wait for a slow client.
    return int(++*static_cast<std::atomic<int>*>(arg) > 5);
  };
  ASSERT_EQ(jack_set_sync_callback(two.player, sync, &asked), 0);
  ASSERT_TRUE(one.player.Activate() && two.player.Activate());

  // Set through one client and read through the other, while the transport stands.
  ASSERT_EQ(jack_transport_locate(one.player, 48000), 0);
  const auto frame = [&two] { return jack_get_current_transport_frame(two.player); };
  EXPECT_TRUE(WaitFor([&] { return frame() == 48000; }));
  jack_transport_start(one.player);
  EXPECT_TRUE(WaitFor([&] { return one.in_step >= 20 && two.in_step >= 20; }));
  EXPECT_GT(asked, 5);
  EXPECT_GT(frame(), 48000u);

  const auto timebase = [](jack_transport_state_t, jack_nframes_t, jack_position_t* pos, int,
                           void*) {
    pos->valid = JackPositionBBT;
    pos->bar = 7;
  };
  // The 1 asks for the role only if nobody has it. So the first client gets it, and the second is
  // told that it is taken.
  EXPECT_EQ(jack_set_timebase_callback(one.player, 1, timebase, nullptr), 0);
  EXPECT_EQ(jack_set_timebase_callback(two.player, 1, timebase, &two), EBUSY);
  // The bar is written in one client's callback and must reach the other client's process
  // callback.
  EXPECT_TRUE(WaitFor([&] { return two.bar == 7; }));
  // Who doesn't have the role can't give it up, and the real holder keeps it.
  EXPECT_EQ(jack_release_timebase(two.player), EINVAL);
  EXPECT_EQ(jack_release_timebase(one.player), 0);

  jack_position_t wrong = {};
  wrong.valid = 0x40;
  EXPECT_EQ(jack_transport_reposition(one.player, &wrong), EINVAL);
  // Any client may stop the transport, not just the one that started it.
  jack_transport_stop(two.player);
  EXPECT_TRUE(
      WaitFor([&] { return jack_transport_query(one.player, nullptr) == JackTransportStopped; }));
}

TEST(Playing, NewBufferSize) {
  TestServer server;
  std::atomic<jack_nframes_t> played = 0;
  std::atomic<jack_nframes_t> told = 0;
  Player player("player", [&](Player::Samples, Player::Samples, jack_nframes_t frames) {
    played = frames;
    return 0;
  });
  player.OnBufferSize([&](jack_nframes_t frames) { told = frames; });
  ASSERT_TRUE(player.Activate());
  EXPECT_TRUE(WaitFor([&] { return played == 256; }));
  // Both ends of the range: nothing, and one frame more than the 8192 with which other tests start
  // the server.
  EXPECT_EQ(jack_set_buffer_size(player, 0), -1);
  EXPECT_EQ(jack_set_buffer_size(player, 8193), -1);
  EXPECT_EQ(jack_set_buffer_size(player, 512), 0);
  // Looked at without waiting, because the callback must have run by the time the request returns.
  // The next period with the new size may come later.
  EXPECT_EQ(told, 512u);
  EXPECT_EQ(jack_get_buffer_size(player), 512u);
  EXPECT_TRUE(WaitFor([&] { return played == 512; }));
}

// Programs tell by the count of frames what they have missed.
TEST(Playing, FrameTimeStandsStillWhileTheDriverDoes) {
  TestServer server(256, 10'000);
  std::atomic<jack_nframes_t> end = 0;  // of the last period
  std::atomic<int> counted_twice = 0, looked = 0, moved = 0;
  Player player("player", [&](auto, auto, jack_nframes_t frames) {
    const jack_nframes_t start = jack_last_frame_time(player);
    // If the last period began at 1000 with 256 frames, its end is 1256, and a start of 1200 would
    // count 56 frames twice.
    counted_twice += start < end;
    end = start + frames;
    return 0;
  });
  const auto look = [&](auto) {
    // No period runs during these callbacks, so the time must be exactly where the last one ended.
    moved += jack_frame_time(player) != end;
    looked++;
  };
  player.OnBufferSize(look);
  player.OnFreewheel(look);
  ASSERT_TRUE(player.Activate() && player.PlaysOn(5));
  // Longer, shorter, and the same size once more, which is told to the client, too.
  for (const jack_nframes_t frames : {4096, 64, 64}) {
    EXPECT_EQ(jack_set_buffer_size(player, frames), 0);
    EXPECT_TRUE(player.PlaysOn(5));
  }
  for (const int on : {1, 0}) {
    EXPECT_EQ(jack_set_freewheel(player, on), 0);
    EXPECT_TRUE(player.PlaysOn(5));
  }
  // Three calls for the buffer size and two for freewheel. Without this, the zeros below could
  // come from callbacks that never ran.
  EXPECT_EQ(looked, 5);
  EXPECT_EQ(moved, 0);
  EXPECT_EQ(counted_twice, 0);
}

// Programs place notes by it.
TEST(Playing, FrameTimeFitsThePeriodsAfterLostSound) {
  TestServer server(8192, 10'000);
  std::atomic<int> behind = 0;
  Player player("player", [&](auto...) {
    const jack_nframes_t now = jack_frame_time(player);
    // Allows half a period of 8192 frames. Written as a sum, because a difference of unsigned
    // counts would wrap around.
    behind += now + 4096 < jack_last_frame_time(player);
    if (player.Periods() == 2) usleep(470'000);  // for almost three periods
    return 0;
  });
  ASSERT_TRUE(player.Activate() && player.PlaysOn(4));
  EXPECT_EQ(behind, 0);
}

// The server waits for the answer to its notice, and the callbacks for the server.
TEST(Playing, CallbacksMayAskTheServer) {
  TestServer server;
  Player player("player");
  std::atomic<int> good = 0;
  const auto ask = [&] {
    // A single success: the port must exist before it can be connected, within the same callback.
    good += jack_port_register(player, "more", JACK_DEFAULT_AUDIO_TYPE, JackPortIsInput, 0) &&
            player.Connect("player:out", "player:more");
    jack_client_t* const other = jack_client_new("other");  // of which the server tells this one
    good += other && jack_client_close(other) == 0;
    good += jack_set_buffer_size(player, 1024) == 0;
  };
  player.OnBufferSize([&](jack_nframes_t frames) {
    // Only 512 starts the requests. The 1024 that they cause just counts, or the callbacks would
    // go on forever.
    if (frames == 512) ask();
    if (frames == 1024) good++;
  });
  ASSERT_TRUE(player.Activate());
  EXPECT_EQ(jack_set_buffer_size(player, 512), 0);
  // The server may have had its answer before the callback ended, so the call above can return
  // early. Three successes come from ask, and the fourth from the notice that was postponed until
  // ask returned.
  EXPECT_TRUE(WaitFor([&] { return good == 4; }));
  EXPECT_TRUE(player.PlaysOn());
}

// It waits for the callback, and no change of the graph takes effect before.
TEST(Playing, CallbacksDontWaitForAServerThatRests) {
  TestServer server(256, 10000);
  Player player("player"), other("other");
  std::atomic<int> answers = 0;
  player.OnFreewheel([&](int) {
    // The question must be answered from the present state, as the server makes no change until
    // this callback is over.
    jack_port_connected(jack_port_by_name(player, "alsa_pcm:playback_1"));
    answers++;
  });
  ASSERT_TRUE(player.Activate() && player.Connect("player:out", "alsa_pcm:playback_1"));
  EXPECT_EQ(jack_set_freewheel(other, 1), 0);
  // Checked without waiting: the request may not return before the callback has finished.
  EXPECT_EQ(answers, 1) << "the server has given it up";
}

// The change would wait for the end of the period in which the callback asks.
TEST(Playing, ProcessCallbacksDontWaitForTheGraph) {
  TestServer server(256, 10000);
  house::Gate asking, connected;
  std::atomic<int> connections = -1;
  Player player("player", [&](auto...) {
    // Only in the first period. It stops the callback in the middle until the main thread has made
    // its connection.
    if (connections < 0) {
      asking.Open();
      connected.Wait();
      connections = jack_port_connected(jack_port_by_name(player, "player:in"));
    }
    return 0;
  });
  ASSERT_TRUE(player.Activate());
  asking.Wait();
  // Must return while the callback is still held. If it waited for the period to end, neither
  // thread could go on.
  EXPECT_TRUE(player.Connect("player:out", "player:in"));
  connected.Open();
  EXPECT_TRUE(player.PlaysOn(2));
  // The held period still sees the graph with which it began, and the connection shows up
  // afterwards.
  EXPECT_EQ(connections, 0);
  EXPECT_EQ(jack_port_connected(jack_port_by_name(player, "player:in")), 1);
}

// The server may tell them of it before they know where it says the same.
TEST(Playing, ProgramsStartWhileFreewheelChanges) {
  TestServer server(32);
  // A deque builds its elements in place and never moves them as it grows.
  std::deque<Process> programs;
  for (const char* name : {"a", "b", "c", "d", "e", "f"}) {
    programs.emplace_back([name] {
      for (int i = 0; i < 30; i++) {
        // Each program opens and closes 30 clients in turn, and gives 1 at the first that doesn't
        // close well.
        if (jack_client_close(jack_client_new(name)) != 0) return 1;
      }
      return 0;
    });
  }
  Player player("player");
  // Switches between 1 and 0 as fast as the server allows until the last program has ended, so
  // that many of the 180 openings fall into a change.
  for (int on = 1; !std::all_of(programs.begin(), programs.end(),
                                [](const Process& program) { return program.HasEnded(); });
       on = !on) {
    jack_set_freewheel(player, on);
  }
  for (Process& program : programs) EXPECT_EQ(program.Wait(), 0);
}

TEST(Playing, FreewheelKeepsClientsAndConnections) {
  TestServer server;
  std::atomic<int> heard = 0;  // periods in a row
  Player source("source", [](Player::Samples, Player::Samples out, jack_nframes_t frames) {
    std::fill_n(out, frames, 1.0f);
    return 0;
  });
  Player sink("sink", [&](Player::Samples in, Player::Samples, jack_nframes_t frames) {
    // One period with a gap or a wrong sample sets the count back to 0.
    heard = std::all_of(in, in + frames, [](float s) { return s == 1; }) ? heard + 1 : 0;
    return 0;
  });
  std::atomic<int> mode = -1;
  sink.OnFreewheel([&](int on) { mode = on; });
  ASSERT_TRUE(source.Activate() && sink.Activate() && sink.Connect("source:out", "sink:in"));
  ASSERT_TRUE(sink.Connect("source:out", "alsa_pcm:playback_1"));

  ASSERT_EQ(jack_set_freewheel(source, 1), 0);
  // No waiting here: the callback has run when the request returns.
  EXPECT_EQ(mode, 1);
  EXPECT_TRUE(WaitFor([&] { return heard > 1000; }));
  Player late("late");  // comes and goes while the server runs free
  ASSERT_TRUE(late.Activate());
  EXPECT_TRUE(late.PlaysOn());
  EXPECT_EQ(late.Close(), 0);

  ASSERT_EQ(jack_set_freewheel(source, 0), 0);
  EXPECT_EQ(mode, 0);
  EXPECT_TRUE(sink.PlaysOn());
  // After the way back to the driver, the last period seen was whole, so the connection has
  // outlived both changes.
  EXPECT_GT(heard, 0);
  EXPECT_EQ(jack_port_connected(jack_port_by_name(sink, "alsa_pcm:playback_1")), 1);
}

// Also of what changes before jack_activate has returned. Its callback may call that again.
TEST(Playing, WhoBecomesActiveHearsWhatChanges) {
  TestServer server;
  Player other("other"), late("late");
  std::atomic<int> mode = -1;
  // Activating again from within is expected to succeed, even while the first call is still held
  // up. If it fails, mode stays at -1 and the test notices.
  late.OnFreewheel([&](int on) {
    if (late.Activate()) mode = on;
  });

  // Holds the thread up in jack_activate, as soon as the server has answered.
  static house::Gate held, go_on;
  // Runs on the starting thread, in the middle of jack_activate, and keeps it there until go_on
  // opens.
  signal(SIGUSR1, [](int) {
    held.Open();
    go_on.Wait();
  });
  // Static because a function without captures needs it. It is set before the activation, so the
  // callback finds the right thread.
  static std::atomic<pthread_t> starter;
  jack_set_thread_init_callback(
      late,
      [](void* arg) {
        // The client's own audio thread passes. The other call sends the signal, and waits until
        // the handler has really stopped the starter.
        if (pthread_self() == jack_client_thread_id(static_cast<jack_client_t*>(arg))) return;
        pthread_kill(starter, SIGUSR1);
        held.Wait();
      },
      late);
  std::thread thread([&] {
    starter = pthread_self();
    EXPECT_TRUE(late.Activate());
  });
  // The client plays although its jack_activate hasn't returned; that is the state in which the
  // change must be heard.
  EXPECT_TRUE(late.PlaysOn());
  EXPECT_EQ(jack_set_freewheel(other, 1), 0);
  EXPECT_EQ(mode, 1);
  // Only after the checks, and before the join, which would otherwise never end.
  go_on.Open();
  thread.join();
  signal(SIGUSR1, SIG_DFL);
}

// An engine that writes files would lose sound, or wait for the disk in the audio thread.
TEST(Playing, WhoBecomesActiveKnowsWhetherTheServerFreewheels) {
  TestServer server;
  Player other("other");
  // Two different marks: -2 means that no period has been played, -1 that no callback has been
  // heard.
  std::atomic<int> mode = -1, first_mode = -2;
  Player late("late", [&](auto...) {
    // Keeps what was known at the first period. A callback that came later can't hide behind it.
    if (first_mode == -2) first_mode = mode.load();
    return 0;
  });
  late.OnFreewheel([&](int on) {
    if (late.Activate()) mode = on;
  });
  // Each start forgets the last first period but not mode, which must change through a callback
  // alone.
  const auto begin = [&] {
    first_mode = -2;
    return late.Activate() && late.PlaysOn(2);
  };
  ASSERT_TRUE(begin());
  EXPECT_EQ(first_mode, -1) << "nothing has changed";
  ASSERT_EQ(jack_deactivate(late), 0);

  ASSERT_EQ(jack_set_freewheel(other, 1), 0);
  EXPECT_EQ(mode, -1) << "it isn't active";
  // The change was made while the client was inactive, so the activation itself has to bring the
  // news.
  ASSERT_TRUE(begin());
  EXPECT_EQ(first_mode, 1) << "it must know before it plays";
  ASSERT_EQ(jack_deactivate(late), 0);

  ASSERT_EQ(jack_set_freewheel(other, 0), 0);
  ASSERT_TRUE(begin());
  // The way back counts as well: a client that last heard 1 must hear 0 before it plays.
  EXPECT_EQ(first_mode, 0);
}

// A callback is where programs start anew, for instance with buffers for another period.
TEST(Playing, ACallbackMayActivateAndDeactivate) {
  TestServer server;
  Player player("player"), other("other");
  std::atomic<int> right_answers = 0;
  player.OnBufferSize([&](jack_nframes_t) {
    // An inactive client, an active one and an inactive one again. Each call must succeed, and the
    // last leaves the client silent.
    for (auto* call : {jack_deactivate, jack_activate, jack_deactivate}) {
      right_answers += call(player) == 0;
    }
  });
  ASSERT_TRUE(player.Activate() && player.PlaysOn() && other.Activate());
  ASSERT_EQ(jack_set_buffer_size(other, 512), 0);
  ASSERT_TRUE(WaitFor([&] { return right_answers == 3; }));
  // Taken after the third call. The other client's periods then show that time has passed without
  // one for this client.
  const int periods = player.Periods();
  EXPECT_TRUE(other.PlaysOn());
  EXPECT_EQ(player.Periods(), periods) << "it isn't active";
  EXPECT_TRUE(player.Activate() && player.PlaysOn());
}

// The graph waited for a signal that the old thread had lost, and a freewheeling server is patient.
TEST(Playing, ACallbackMayDeactivateWhatAnotherThreadActivates) {
  TestServer server;
  Player player("player"), other("other");
  jack_set_port_registration_callback(
      player,
      [](jack_port_id_t, int, void* client) {
        jack_deactivate(static_cast<jack_client_t*>(client));
      },
      player);
  ASSERT_TRUE(other.Activate());
  // A signal that gets lost would hold the graph up here for good, instead of being covered by a
  // time limit.
  ASSERT_EQ(jack_set_freewheel(other, 1), 0);
  for (int i = 0; i < 100; i++) {
    jack_port_t* const port = jack_port_register(other, "more", JACK_DEFAULT_AUDIO_TYPE, 0, 0);
    // Tells only that the call succeeded. The callback works on another thread and may have undone
    // it by the next line.
    ASSERT_TRUE(player.Activate()) << i;
    ASSERT_EQ(jack_port_unregister(other, port), 0);
  }
  // The graph has to be intact after a hundred such starts, for the client that took no part in
  // them.
  EXPECT_TRUE(other.PlaysOn());
}

// They waited for each other until the server lost its patience, or took each other's new thread.
TEST(Playing, ACallbackMayRestartWhatAnotherThreadActivates) {
  TestServer server;
  static const auto restart = [](jack_client_t* client) {
    jack_deactivate(client);
    jack_activate(client);
  };
  std::atomic<bool> playing = false;
  Player player("player", [&](auto...) {
    // The exchange lets one period a round restart its own client, and no more.
    if (playing.exchange(false)) restart(player);
    return 0;
  });
  Player other("other");
  jack_set_port_registration_callback(
      player,
      [](jack_port_id_t, int, void* client) { restart(static_cast<jack_client_t*>(client)); },
      player);
  for (int i = 0; i < 100; i++) {
    // In even rounds the audio thread joins in; in odd ones just the callback and the activating
    // thread meet.
    playing = i % 2 == 0;
    std::atomic<bool> told = false;
    // Activates again and again while the ports come and go, so that the restarts hit it at
    // different points.
    std::thread activating([&] {
      while (!told) player.Activate();
    });
    for (int ports = 0; ports < 3; ports++) {
      jack_port_t* const port = jack_port_register(other, "more", JACK_DEFAULT_AUDIO_TYPE, 0, 0);
      EXPECT_EQ(jack_port_unregister(other, port), 0);
    }
    told = true;
    activating.join();
    // Whoever came last, the client must be usable again. It is then deactivated, so each round
    // begins from the same state.
    ASSERT_TRUE(player.Activate() && player.PlaysOn(2)) << i;
    jack_deactivate(player);
  }
}

// What they resolve at their start, under each name by which they look for the library.
TEST(Playing, OutsideProgramsFindTheLibrary) {
  TestServer server;
  Player player("player");
  jack_port_t* const port = jack_port_by_name(player, "player:out");
  jack_port_set_latency(port, 99);
  for (const char* name : {"libjack.so.0", "libjack.so.1"}) {
    const std::string path = std::string(getenv("HOUSE_BUILD")) + "/lib/" + name;
    void* const library = dlopen(path.c_str(), RTLD_NOW);
    ASSERT_NE(library, nullptr) << dlerror();
    // The same address means that no second copy was loaded, whose functions would know nothing of
    // the open client or its ports.
    EXPECT_EQ(dlsym(library, "jack_client_open"), reinterpret_cast<void*>(&jack_client_open));
    // Looked up by name because programs ask for them at run time. A lookup with a handle also
    // searches the libraries which that one needs.
    EXPECT_NE(dlsym(library, "jack_free"), nullptr);
    EXPECT_NE(dlsym(library, "jack_midi_event_get"), nullptr);
    EXPECT_NE(dlsym(library, "jack_midi_get_event_count"), nullptr);
    using GetRange = void (*)(jack_port_t*, int, jack_nframes_t*);
    const auto get_range =
        reinterpret_cast<GetRange>(dlsym(library, "jack_port_get_latency_range"));
    ASSERT_NE(get_range, nullptr);
    // Takes the place of the structure that holds the least and the greatest latency, two counts
    // in a row.
    jack_nframes_t range[2] = {};
    get_range(port, 0, range);
    // The single latency of 99 set above must come back as both ends of the range.
    EXPECT_EQ(range[0], 99u);
    EXPECT_EQ(range[1], 99u);
  }
}

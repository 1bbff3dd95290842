/*
 * Tests the graph manager: ports and their buffers, connections, the order in which clients run,
 * and latencies. Connect and Disconnect prepare a next state that RunNextGraph publishes, so tests
 * call it before they look at the result. Clients are played through a table of semaphores indexed
 * by refnum: ResumeRefNum signals whoever comes after a client, SuspendRefNum waits for that
 * client's own turn. RunCycle plays a whole cycle in one thread that way, while the last test uses
 * real threads and changes the graph meanwhile.
 */
#include <gmock/gmock.h>
#include <semaphore.h>

#include <atomic>
#include <cerrno>
#include <cstring>
#include <memory>
#include <random>
#include <string>
#include <thread>
#include <vector>

#include "common/frame_timer.h"
#include "common/graph_manager.h"
#include "common/log.h"
#include "common/synchro.h"

namespace {

using testing::Each;
using testing::ElementsAre;

constexpr int FREEWHEEL = 1;  // begins and ends every cycle
constexpr long FOREVER = -1;

// Counts signals within this process. Each successful wait takes just one of them, so a client
// that was wrongly signalled twice would run twice and show up in the order.
struct FakeSynchro : JackSynchro {
  FakeSynchro() { sem_init(&semaphore, 0, 0); }
  ~FakeSynchro() override { sem_destroy(&semaphore); }
  bool Signal() override { return sem_post(&semaphore) == 0; }
  // A time other than FOREVER is not waited for: the call only looks whether a signal is there.
  // That lets RunCycle ask clients in turn without blocking.
  bool TimedWait(long usecs) override {
    return (usecs == FOREVER ? sem_wait(&semaphore) : sem_trywait(&semaphore)) == 0;
  }
  sem_t semaphore;
};

struct GraphTest : testing::Test {
  GraphTest() {
    jack_error_callback = [](const char*) {};  // many calls here are meant to fail
    for (int i = 0; i < CLIENT_NUM; i++) {
      table[i] = &synchros[i];
    }
    for (int refnum = 0; refnum < DRIVER_NUM; refnum++) graph.InitRefNum(refnum);
  }

  // The prefix keeps ports of different clients apart, as in "c3:in" and "c4:in". Patterns and
  // names in the tests count on it.
  jack_port_id_t Port(int refnum, const std::string& name, unsigned flags) {
    char full_name[PORT_NAME_SIZE];
    snprintf(full_name, sizeof full_name, "c%d:%s", refnum, name.c_str());
    return graph.AllocatePort(refnum, full_name, flags);
  }
  jack_port_id_t In(int refnum, const std::string& name = "in") {
    return Port(refnum, name, JackPortIsInput);
  }
  jack_port_id_t Out(int refnum, const std::string& name = "out") {
    return Port(refnum, name, JackPortIsOutput);
  }

  /// Runs one cycle in this thread and answers the clients in the order in which they ran.
  std::vector<int> RunCycle() {
    std::vector<int> order;
    // Publishes pending changes while no client is running; the resume after it then starts the
    // cycle with the new graph.
    graph.RunNextGraph();
    graph.ResumeRefNum(FREEWHEEL, table);
    // Sweeps over the clients until a sweep finds nobody ready. With 5 feeding 4 and 4 feeding 3,
    // the first sweep runs 5, the second 4, the third 3, and the fourth ends the loop.
    for (bool ran = true; ran;) {
      ran = false;
      for (int refnum = DRIVER_NUM; refnum < CLIENT_NUM; refnum++) {
        if (graph.SuspendRefNum(refnum, table, 0) != 0) continue;
        order.push_back(refnum);
        graph.ResumeRefNum(refnum, table);
        ran = true;
      }
    }
    EXPECT_TRUE(graph.IsFinishedGraph());
    // The freewheel driver is signalled by the clients that finish, so without clients there is
    // nothing to take. Taking the signal here also leaves none over for the next cycle.
    EXPECT_EQ(graph.SuspendRefNum(FREEWHEEL, table, 0), order.empty() ? -1 : 0);
    return order;
  }

  // Not in a shared segment.
  struct GraphOnHeap : JackGraphManager {
    static void* operator new(size_t size, std::align_val_t align) {
      return ::operator new(size, align);
    }
    static void operator delete(void* memory, std::align_val_t align) {
      ::operator delete(memory, align);
    }
  };

  // Must stand before `graph`, which refers to it: members are initialised in the order of their
  // declaration.
  std::unique_ptr<GraphOnHeap> heap = std::make_unique<GraphOnHeap>();
  JackGraphManager& graph = *heap;
  FakeSynchro synchros[CLIENT_NUM];
  JackSynchro* table[CLIENT_NUM];
};

TEST_F(GraphTest, InputHearsTheSumOfItsSources) {
  const jack_port_id_t in = In(3);
  // Without a frame count the port's own buffer is returned as it is; with one, an input is
  // computed. The 5 left here must therefore be gone after the next call.
  graph.GetBuffer(in)[6] = 5;
  EXPECT_EQ(graph.GetBuffer(in, 7), graph.GetBuffer(in));
  EXPECT_EQ(graph.GetBuffer(in)[6], 0) << "nothing is connected";

  // The sources hold 1, 2 and 4, so the sum 7 shows that each was added exactly once.
  for (int i = 0; i < 3; i++) {
    const jack_port_id_t out = Out(4 + i);
    std::fill_n(graph.GetBuffer(out), 8, 1 << i);
    ASSERT_EQ(graph.Connect(out, in), 0);
    graph.RunNextGraph();
    if (i == 0) {
      EXPECT_EQ(graph.GetBuffer(in, 7), graph.GetBuffer(out)) << "no copy for one source";
    }
  }
  const float* mix = graph.GetBuffer(in, 7);
  EXPECT_THAT(std::vector(mix, mix + 7), Each(7));
  // Eight frames were filled but seven asked for, so the mix must not write the eighth.
  EXPECT_EQ(mix[7], 0);
}

TEST_F(GraphTest, ReleasedPortIsSilent) {
  const jack_port_id_t out = Out(3);
  graph.GetBuffer(out, 64)[0] = 1;
  graph.RemovePort(3, out);
  graph.ReleasePort(out);
  graph.GetBuffer(out, 64)[0] = 1;  // a client that missed it
  EXPECT_EQ(graph.GetBuffer(out, 64)[0], 0);
  // The number is given out anew, here to another client, who must not hear what was written
  // through the old one.
  EXPECT_EQ(Out(4), out);
  EXPECT_EQ(graph.GetBuffer(out, 64)[0], 0);
}

TEST_F(GraphTest, TiedPortGivesTheOthersSound) {
  // Ties run backwards from the later argument: b gives a's sound and c gives b's, so c ends at
  // a's buffer over two steps.
  const jack_port_id_t a = Out(3, "a"), b = Out(3, "b"), c = Out(3, "c"), in = In(3);
  EXPECT_EQ(graph.TiePort(a, b), 0);
  EXPECT_EQ(graph.TiePort(b, c), 0);
  EXPECT_EQ(graph.GetBuffer(c, 64), graph.GetBuffer(a));
  EXPECT_EQ(graph.TiePort(c, a), -1) << "a ring";
  EXPECT_EQ(graph.TiePort(a, a), -1);
  EXPECT_EQ(graph.TiePort(in, a), -1);

  graph.GetPort(a)->Tie(c);  // two threads at once can make a ring after all
  // With a tied to c the steps go c, b, a, c and so on. Following them has to end, with some
  // buffer as the answer.
  EXPECT_NE(graph.GetBuffer(a, 64), nullptr);
  graph.GetPort(a)->UnTie();

  // b was tied to the port that goes away, so it falls back to its own buffer, and c, still tied
  // to b, follows.
  graph.RemovePort(3, a);
  graph.ReleasePort(a);
  EXPECT_EQ(graph.GetBuffer(c, 64), graph.GetBuffer(b)) << "not who gets that port next";
}

TEST_F(GraphTest, RefusesConnectionsWithoutChangingAnything) {
  const jack_port_id_t in = In(3), out = Out(4), unused = 400;
  EXPECT_EQ(graph.Connect(out, in), 0);
  EXPECT_EQ(graph.Connect(out, in), EEXIST);
  EXPECT_EQ(graph.Connect(out, unused), -1);
  EXPECT_EQ(graph.Disconnect(unused, in), -1);
  // Starts at 1 because `out` already takes one place; afterwards the input has exactly
  // CONNECTION_NUM sources and is full.
  for (int i = 1; i < CONNECTION_NUM; i++) {
    const int refnum = 5 + i % 2;
    ASSERT_EQ(graph.Connect(Out(refnum, "out" + std::to_string(i)), in), 0);
  }
  graph.RunNextGraph();
  ASSERT_EQ(graph.GetConnectionsNum(in), CONNECTION_NUM);

  const jack_port_id_t late = Out(7);
  // Publishes whatever is still pending, so that the false answer below speaks of the refused
  // Connect alone.
  graph.RunNextGraph();
  EXPECT_EQ(graph.Connect(late, in), -1);
  EXPECT_FALSE(graph.RunNextGraph()) << "a refusal is no new graph";
  // A connection is known at both ends. When the full input refuses it, the output's side must not
  // keep its half.
  EXPECT_EQ(graph.GetConnectionsNum(late), 0);
  EXPECT_EQ(graph.Disconnect(late, in), -1);

  EXPECT_EQ(graph.RemovePort(7, out), -1) << "another client's port";
  graph.RunNextGraph();
  EXPECT_EQ(graph.GetConnectionsNum(out), 1);
}

TEST_F(GraphTest, ChangesComeTogetherAtTheNextCycle) {
  const jack_port_id_t in = In(3), a = Out(4), b = Out(5);
  graph.RunNextGraph();
  graph.Connect(a, in);
  EXPECT_TRUE(graph.IsPendingChange());
  // Readers still see the published state; the two connections become visible together, with a
  // single switch.
  EXPECT_EQ(graph.GetConnectionsNum(in), 0);
  graph.Connect(b, in);
  const uint16_t before = graph.GetCurrentIndex();
  EXPECT_TRUE(graph.RunNextGraph());
  EXPECT_NE(graph.GetCurrentIndex(), before);
  EXPECT_EQ(graph.GetConnectionsNum(in), 2);
  EXPECT_FALSE(graph.RunNextGraph());

  // A change that begins after a publication holds it back until it ends.
  struct State : JackAtomicState<JackTimer> {
    using JackAtomicState::WriteNextStateStart, JackAtomicState::WriteNextStateStop;
  } state;
  state.WriteNextStateStart()->fFrames = 1;
  state.WriteNextStateStop();
  JackTimer* next = state.WriteNextStateStart();
  EXPECT_FALSE(state.TrySwitchState());
  // The second change continues on the copy that already holds the first one, so the delayed
  // switch publishes both values and loses neither.
  EXPECT_EQ(next->fFrames, 1);
  next->fNextWakeUp = 2;
  state.WriteNextStateStop();
  EXPECT_TRUE(state.TrySwitchState());
  EXPECT_EQ(state.ReadCurrentState()->fFrames, 1);
  EXPECT_EQ(state.ReadCurrentState()->fNextWakeUp, 2);
}

TEST_F(GraphTest, ClientsRunInTheOrderOfTheirConnections) {
  const jack_port_id_t out5 = Out(5), in4 = In(4), out4 = Out(4), in3 = In(3), out3 = Out(3),
                       in5 = In(5);
  for (int refnum : {3, 4, 5}) graph.Activate(refnum);
  graph.Connect(out5, in4);
  graph.Connect(out4, in3);
  EXPECT_THAT(RunCycle(), ElementsAre(5, 4, 3));
  graph.Connect(out3, in5);  // closes the loop: heard a cycle later
  EXPECT_THAT(RunCycle(), ElementsAre(5, 4, 3));
  graph.Disconnect(out5, in4);
  // With 5 no longer feeding 4, the same connection made again closes no loop. It now sets the
  // order, and 5 runs after 3.
  graph.Disconnect(out3, in5);
  graph.Connect(out3, in5);
  EXPECT_THAT(RunCycle(), ElementsAre(4, 3, 5));

  // The connection from 4 into 3 must go as well, or 3 would wait for a signal that nobody gives
  // any more.
  graph.RemoveAllPorts(4);  // client 4 dies, and its number is given out anew
  graph.InitRefNum(4);
  EXPECT_THAT(RunCycle(), ElementsAre(3, 5));
}

TEST_F(GraphTest, EveryClientRunsOnceHoweverTheGraphChanged) {
  // A fixed seed makes each run draw the same changes, so a failing round can be repeated.
  std::mt19937 random(1);
  std::vector<jack_port_id_t> ins, outs;
  for (int refnum = 3; refnum < 13; refnum++) {
    graph.Activate(refnum);
    for (int i = 0; i < 3; i++) {
      ins.push_back(In(refnum, "in" + std::to_string(i)));
      outs.push_back(Out(refnum, "out" + std::to_string(i)));
    }
  }
  for (int round = 0; round < 300; round++) {
    for (int i = 0; i < 10; i++) {
      const jack_port_id_t out = outs[random() % outs.size()], in = ins[random() % ins.size()];
      // Flips a random pair: EEXIST says that it was connected, so it is taken away; otherwise
      // Connect has just tried to make it. Loops and clients connected to themselves occur too.
      if (graph.Connect(out, in) == EEXIST) graph.Disconnect(out, in);
    }
    std::vector<int> order = RunCycle();
    // Sorting drops the order, which loops leave open. What remains is that nobody is missing and
    // nobody appears twice.
    std::sort(order.begin(), order.end());
    ASSERT_THAT(order, ElementsAre(3, 4, 5, 6, 7, 8, 9, 10, 11, 12)) << "round " << round;
  }
  for (int refnum = 3; refnum < 13; refnum++) graph.Deactivate(refnum);
  EXPECT_THAT(RunCycle(), ElementsAre());
  EXPECT_EQ(graph.GetConnectionsNum(ins[0]), 0);
}

TEST_F(GraphTest, DenseGraphsTakeNoTime) {
  // 20 layers of 3 clients have three billion ways from end to end.
  jack_port_id_t ins[CLIENT_NUM], outs[CLIENT_NUM];
  for (int refnum = 3; refnum < 63; refnum++) {
    ins[refnum] = In(refnum);
    outs[refnum] = Out(refnum);
  }
  for (int refnum = 3; refnum < 60; refnum++) {
    // The first client of the next layer: for refnum 7 it is 7 / 3 * 3 + 3 = 9, so client 7 feeds
    // 9, 10 and 11. The last layer, 60 to 62, feeds nobody.
    const int layer = refnum / 3 * 3 + 3;
    for (int next = layer; next < layer + 3; next++) {
      ASSERT_EQ(graph.Connect(outs[refnum], ins[next]), 0);
    }
  }
  // Adds connections backwards and within layers, which close many loops. Some pairs exist
  // already, so the answers are not checked.
  for (int out = 6; out < 30; out++) {
    for (int in = 3; in < 30; in++) graph.Connect(outs[out], ins[in]);
  }
  graph.RunNextGraph();
  graph.GetPort(ins[3])->SetLatency(5);
  // Output 6 is connected straight to input 3, hence at least 5. The main point is that the call
  // returns at all: walking each way separately would take far too long.
  EXPECT_GE(graph.GetTotalLatency(outs[6]), 5);
}

TEST_F(GraphTest, TotalLatencyFollowsTheLongestWay) {
  // An output and an input in turn, each connected to the next.
  std::vector<jack_port_id_t> chain;
  for (int i = 0; i < 12; i++) {
    chain.push_back(i % 2 ? In(3, std::to_string(i)) : Out(4, std::to_string(i)));
    // Each port has a bit of its own, so the bits of a total tell which ports were counted.
    graph.GetPort(chain[i])->SetLatency(1 << i);
    if (i > 0)
      i % 2 ? graph.Connect(chain[i - 1], chain[i]) : graph.Connect(chain[i], chain[i - 1]);
  }
  graph.RunNextGraph();
  // 0x1ff is bits 0 to 8: the port itself and the eight after it, where the search stops although
  // the chain goes on to port 11.
  EXPECT_EQ(graph.GetTotalLatency(chain[0]), 0x1ff) << "8 hops";
  EXPECT_EQ(graph.GetTotalLatency(chain[11]), 0xff8);
  // From port 5 one way leads up to 11 (0xfe0) and one down to 0 (0x3f). The larger counts, not
  // their union 0xfff.
  EXPECT_EQ(graph.GetTotalLatency(chain[5]), 0xfe0) << "not both directions";

  const jack_port_id_t speaker = Port(5, "speaker", JackPortIsInput | JackPortIsTerminal);
  graph.GetPort(speaker)->SetLatency(0x10000);
  graph.Connect(chain[0], speaker);
  graph.Connect(chain[2], speaker);
  graph.RunNextGraph();
  // The direct way gives 0x10001; the one through ports 1 and 2 gives 1 + 2 + 4 + 0x10000 =
  // 0x10007 and wins. A terminal port ends a way, so nothing beyond the speaker is added.
  EXPECT_EQ(graph.GetTotalLatency(chain[0]), 0x10007) << "two ways, both end there";
}

TEST_F(GraphTest, ListsPortsByPattern) {
  In(3, "left");
  Port(3, "right", JackPortIsInput | JackPortIsPhysical);
  const jack_port_id_t out = Out(4, "left");
  // Null and "" match everything, all the given flags must be present in a port, and a pattern
  // that is no valid expression finds nothing.
  const struct {
    const char *name, *type;
    unsigned long flags;
    std::vector<std::string> ports;
  } cases[] = {
      {nullptr, nullptr, 0, {"c3:left", "c3:right", "c4:left"}},
      {"", "", JackPortIsInput | JackPortIsPhysical, {"c3:right"}},
      {"^c3:", "audio$", 0, {"c3:left", "c3:right"}},
      {"(left|right)$", nullptr, JackPortIsOutput, {"c4:left"}},
      {"c5", nullptr, 0, {}},
      {nullptr, "midi", 0, {}},
      {"*[", nullptr, 0, {}},
      {nullptr, "(", 0, {}},
  };
  for (const auto& c : cases) {
    // The answer is null when nothing matches, otherwise an array that ends with a null pointer
    // and that the caller frees as a whole.
    const char** names = graph.GetPorts(c.name, c.type, c.flags);
    std::vector<std::string> ports;
    for (const char** name = names; name && *name; name++) ports.push_back(*name);
    EXPECT_EQ(ports, c.ports) << (c.name ? c.name : "all");
    EXPECT_EQ(names == nullptr, c.ports.empty());
    free(names);
  }
  EXPECT_EQ(graph.GetPort("c4:left"), out);
  EXPECT_EQ(graph.GetPort("c4:lef"), NO_PORT);

  EXPECT_EQ(graph.GetConnections(out), nullptr);
  // The right port is connected first though it was made second: the list keeps the order of
  // connecting.
  graph.Connect(out, graph.GetPort("c3:right"));
  graph.Connect(out, graph.GetPort("c3:left"));
  graph.RunNextGraph();
  const char** names = graph.GetConnections(out);
  EXPECT_STREQ(names[0], "c3:right");
  EXPECT_STREQ(names[1], "c3:left");
  EXPECT_EQ(names[2], nullptr);
  free(names);
  EXPECT_TRUE(graph.ConnectedTo(out, "c3:left"));
  EXPECT_FALSE(graph.ConnectedTo(out, "c9:left"));
}

TEST_F(GraphTest, ChecksDirectionsAndLocks) {
  const jack_port_id_t in = In(3), out = Out(4);
  jack_port_id_t src, dst;
  EXPECT_EQ(graph.CheckPorts("c4:out", "c3:in", &src, &dst), 0);
  EXPECT_EQ(src, out);
  EXPECT_EQ(dst, in);
  EXPECT_EQ(graph.CheckPorts("c4:out", "c3:no", &src, &dst), -1);
  // The source comes first, so an input in that place is refused although both ports exist.
  EXPECT_EQ(graph.CheckPorts(in, out), -1);
  graph.GetPort(in)->Lock();
  EXPECT_EQ(graph.CheckPorts(out, in), -1);
  EXPECT_EQ(graph.CheckPort(in), -1);
  graph.GetPort(in)->Unlock();
  EXPECT_EQ(graph.CheckPorts(out, in), 0);
}

TEST_F(GraphTest, PortsNamesAndMonitoring) {
  const jack_port_id_t in = In(3), out = Out(4);
  JackPort& port = *graph.GetPort(in);
  port.SetName("left");
  EXPECT_STREQ(port.GetName(), "c3:left");
  // The limit of 256 characters holds for the full name with its client prefix, so the text is cut
  // rather than refused.
  port.SetName(std::string(400, 'x').c_str());
  EXPECT_EQ(strlen(port.GetName()), 256);

  graph.Connect(out, in);
  graph.RunNextGraph();
  // Requests are counted: two on and one off leave one, and the source connected to the input is
  // switched along with it. EnsureMonitor(false) ends it whatever the count.
  graph.RequestMonitor(in, true);
  graph.RequestMonitor(in, true);
  graph.RequestMonitor(in, false);
  EXPECT_TRUE(port.MonitoringInput());
  EXPECT_TRUE(graph.GetPort(out)->MonitoringInput());
  port.EnsureMonitor(false);
  EXPECT_FALSE(port.MonitoringInput());
}

// The driver, eight clients and the server's request thread, as in a running system.
// The connections lie where every client can write.
TEST_F(GraphTest, SurvivesWildWrites) {
  const jack_port_id_t in = In(3), out = Out(4);
  using Connections = JackAtomicState<JackConnectionManager>;
  // The cast to the base class finds the place of the connections inside the graph, so the writes
  // below hit that part and not the ports.
  char* const bytes = reinterpret_cast<char*>(static_cast<Connections*>(&graph));
  std::mt19937 random(1);
  for (int round = 0; round < 2000; round++) {
    for (int i = 0; i < 100; i++) {
      // Besides random words these are values at the edges: zero, one, one more than a connection
      // list can hold, and all bits set.
      const unsigned values[] = {0, 1, CONNECTION_NUM + 1, 0xffffffff, unsigned(random())};
      memcpy(bytes + random() % (sizeof(Connections) / 4) * 4, &values[random() % 5], 4);
    }
    // No answer is checked, since after such writes many are possible. The calls just have to come
    // back, without a crash or an endless loop.
    graph.Activate(3);
    graph.Connect(out, in);
    graph.RunNextGraph();
    graph.ResumeRefNum(FREEWHEEL, table);
    graph.GetBuffer(in, 64);
    graph.Disconnect(out, in);
    graph.Deactivate(3);
    graph.RemovePort(3, in);
    graph.InitRefNum(3);
  }
}

TEST_F(GraphTest, RunsWhileItIsChanged) {
  constexpr int CLIENTS = 8, CYCLES = 2000, FRAMES = 16;
  std::vector<jack_port_id_t> ins, outs;
  const jack_port_id_t capture = Out(0);
  for (int i = 0; i < CLIENTS; i++) {
    ins.push_back(In(3 + i));
    outs.push_back(Out(3 + i));
    graph.Activate(3 + i);
    // Everybody hears the capture port, so each input carries the number of the cycle, whatever
    // else is connected.
    graph.Connect(capture, ins[i]);
  }
  graph.RunNextGraph();

  std::atomic<bool> done = false;
  std::atomic<int> torn = 0;
  int cycles[CLIENTS] = {};
  std::vector<std::thread> threads;
  for (int i = 0; i < CLIENTS; i++) {
    threads.emplace_back([&, i] {
      // `done` is looked at after waking, so the extra signal at the end stops the thread without
      // counting another cycle.
      while (graph.SuspendRefNum(3 + i, table, FOREVER) == 0 && !done) {
        // Whatever is connected: whole samples of this cycle, the same in every frame.
        const float* in = graph.GetBuffer(ins[i], FRAMES);
        float* out = graph.GetBuffer(outs[i], FRAMES);
        // Sources hold one value in all frames, and so must their sum. A difference means that a
        // buffer was read while it was being written.
        if (std::count(in, in + FRAMES, in[0]) != FRAMES) torn++;
        // Division by a power of two keeps the values simple, and small too: with at most seven
        // other clients as sources, an output stays within a ninth of the cycle number.
        const float value = in[0] / 16;
        std::fill_n(out, FRAMES, value);
        cycles[i]++;
        // Comes after the output is filled, because it wakes the clients that read it.
        graph.ResumeRefNum(3 + i, table);
      }
    });
  }
  std::thread requests([&] {
    std::mt19937 random(2);
    while (!done) {
      // No feedback: its sound is that of another cycle, still being written.
      const int from = random() % CLIENTS, to = random() % CLIENTS;
      // Connections go only from a lower to a higher number, so no loop can arise.
      if (from >= to) continue;
      if (graph.Disconnect(outs[from], ins[to]) != 0) graph.Connect(outs[from], ins[to]);
      free(graph.GetConnections(ins[to]));
      graph.GetTotalLatency(outs[from]);
    }
  });

  for (int cycle = 0; cycle < CYCLES; cycle++) {
    // Written before anybody is resumed, so the clients of this cycle find the buffer complete.
    std::fill_n(graph.GetBuffer(capture), FRAMES, cycle);
    graph.RunNextGraph();
    graph.ResumeRefNum(0, table);  // the sound card's driver
    graph.ResumeRefNum(FREEWHEEL, table);
    // Returns when the clients have finished. Only then may the loop go round and publish the next
    // graph.
    ASSERT_EQ(graph.SuspendRefNum(FREEWHEEL, table, FOREVER), 0);
    ASSERT_TRUE(graph.IsFinishedGraph());
  }
  // Must be set before the signals; a thread woken earlier would take its signal for one more
  // cycle.
  done = true;
  for (FakeSynchro& synchro : synchros) synchro.Signal();
  for (std::thread& thread : threads) thread.join();
  requests.join();
  // The plain counters may be read now because the threads are joined. More or fewer than CYCLES
  // would mean a doubled or lost wake-up.
  EXPECT_THAT(cycles, Each(CYCLES));
  EXPECT_EQ(torn, 0);
}

}  // namespace

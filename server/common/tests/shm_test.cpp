/*
 * Exercises the shared memory registry and its segments, mostly from child processes, and judges
 * by their results and by the files left in /dev/shm. A child's lambda returns a number that
 * Wait() hands back, so different numbers tell which step failed. Gates put parent and child in
 * order where both must be alive at once. The fixture clears the jack files before a test, so
 * these tests must not run side by side on one /dev/shm.
 */
#include "common/shm.h"

#include <fcntl.h>
#include <gmock/gmock.h>
#include <sys/mman.h>
#include <sys/sem.h>

#include <algorithm>
#include <filesystem>
#include <fstream>
#include <memory>
#include <thread>
#include <vector>

#include "support/process.h"
#include "support/wait_for.h"

using house::Gate;
using house::Process;

using testing::ElementsAre;

namespace {

constexpr char kRegistry[] = "/dev/shm/jack-shm-registry";

// The tests use it as an object whose new takes an entry in the registry. 2000 ints are 8000
// bytes, so values[1999] lies beyond the first page of 4096 bytes and checks the far end of the
// segment.
struct Record : JackShmMem {
  int values[2000];
};

// Sorted, because directory_iterator promises no order and ElementsAre compares in order.
std::vector<std::string> Files() {
  std::vector<std::string> names;
  for (const auto& file : std::filesystem::directory_iterator("/dev/shm")) {
    const std::string name = file.path().filename();
    if (name.starts_with("jack")) names.push_back(name);
  }
  std::sort(names.begin(), names.end());
  return names;
}

/// Every test is a machine that has just been started. What needs the registry runs in a child,
/// because a process keeps its mapping.
class ShmTest : public testing::Test {
 protected:
  // This does not touch the System V semaphore that serves as the lock: it lives in the kernel and
  // goes on from test to test.
  void SetUp() override {
    for (const std::string& file : Files()) std::filesystem::remove("/dev/shm/" + file);
  }
};

TEST_F(ShmTest, OneServerForEachUserAndName) {
  Gate registered, end;
  Process server([&] {
    // Registering one name twice in the same process has to succeed both times. An error from
    // either call makes the sum non-zero.
    const int result = jack_register_server("default") * 16 + jack_register_server("default");
    registered.Open();
    end.Wait();
    return result;
  });
  registered.Wait();
  EXPECT_EQ(Process([] { return jack_register_server("default"); }).Wait(), EEXIST);
  EXPECT_EQ(Process([] { return jack_register_server("other"); }).Wait(), 0);
  // It ends without a word, and nobody collects it: its slot is free again.
  end.Open();
  ASSERT_TRUE(house::WaitFor([&] { return server.HasEnded(); }));
  // The dead server is collected only by the Wait() below, so its process id still exists here.
  // That must not make it count as alive.
  EXPECT_EQ(Process([] { return jack_register_server("default"); }).Wait(), 0);
  EXPECT_EQ(server.Wait(), 0);
}

TEST_F(ShmTest, HoldsEightServers) {
  Process all([] {
    // One process takes all eight names, since the slots of processes that have ended would be
    // free again.
    for (int i = 0; i < 8; ++i) {
      if (jack_register_server(std::to_string(i).c_str()) != 0) {
        return 1;
      }
    }
    return jack_register_server("8") == ENOSPC ? 0 : 2;
  });
  EXPECT_EQ(all.Wait(), 0);
}

TEST_F(ShmTest, ClientWithoutServerFails) {
  EXPECT_EQ(Process([] { return jack_initialize_shm_client(); }).Wait(), ENOENT);
}

TEST_F(ShmTest, ServerReplacesForeignRegistryAndClientRefusesIt) {
  // 10 bytes are too short for a registry. 70712 is exactly its size, so there the content alone
  // must give it away.
  for (const size_t size : {size_t{10}, size_t{70712}}) {
    SetUp();
    std::ofstream(kRegistry) << std::string(size, 'x');
    EXPECT_EQ(Process([] { return jack_initialize_shm_client() == -1; }).Wait(), 1);
    // The refusal must not keep the lock.
    EXPECT_EQ(Process([] { return jack_register_server("default"); }).Wait(), 0);
    EXPECT_EQ(Process([] { return jack_initialize_shm_client(); }).Wait(), 0);
    EXPECT_EQ(std::filesystem::file_size(kRegistry), 70712u);
  }
}

TEST_F(ShmTest, RecordsAreSharedAndStartWithZeros) {
  // The file has the name of segment 0 and is longer than a Record, so an x would show in
  // values[1999] if old content were kept.
  std::ofstream("/dev/shm/jack-0") << std::string(100000, 'x');
  Process server([] {
    jack_register_server("default");
    const std::unique_ptr<Record> record(new Record);
    if (record->GetShmIndex() != 0 || record->values[1999] != 0) {
      return 1;
    }
    record->values[1999] = 42;
    // Only the index is handed over; attaching has to fill in the rest of info. A failure gives 0,
    // which can't be mistaken for 42.
    const int seen = Process([] {
                       jack_shm_info_t info;
                       info.index = 0;
                       if (jack_initialize_shm_client() != 0 || jack_attach_shm_read(&info) != 0) {
                         return 0;
                       }
                       return static_cast<const Record*>(jack_shm_addr(&info))->values[1999];
                     }).Wait();
    return seen == 42 ? 0 : 2;
  });
  EXPECT_EQ(server.Wait(), 0);
  EXPECT_THAT(Files(), ElementsAre("jack-shm-registry"));
}

TEST_F(ShmTest, EntriesAreFreedThoughClientsRemovedTheNames) {
  Process server([] {
    jack_register_server("default");
    const std::unique_ptr<Record> first(new Record);
    // The table has 256 entries, so 600 rounds come through only if an entry is freed even when
    // its file is already gone.
    for (int i = 0; i < 600; ++i) {
      const std::unique_ptr<Record> record(new Record);
      shm_unlink(("/jack-" + std::to_string(record->GetShmIndex())).c_str());
    }
    return 0;
  });
  EXPECT_EQ(server.Wait(), 0);
}

TEST_F(ShmTest, RefusesWhatIsNoSegment) {
  Process client([] {
    jack_register_server("default");
    std::vector<jack_shm_info_t> segments(257);
    for (int i = 0; i < 256; ++i) {
      if (jack_shmalloc("", 100, &segments[i]) != 0) {
        return 1;
      }
    }
    if (jack_shmalloc("", 100, &segments[256]) != -1) {
      return 2;
    }
    // Entry 7 is now free. The loop tries it along with numbers below the table, the first one
    // behind it (256) and the largest int16_t.
    jack_destroy_shm(&segments[7]);
    for (const int16_t index : {-2, -1, 7, 256, 32767}) {
      jack_shm_info_t info;
      info.index = index;
      if (jack_attach_shm(&info) != -1) {
        return 3;
      }
    }
    // The segment was made with 100 bytes. Touching mapped pages beyond a file's end raises
    // SIGBUS, so attaching has to notice the short file.
    std::filesystem::resize_file("/dev/shm/jack-8", 10);
    if (jack_attach_shm(&segments[8]) != -1) {
      return 4;
    }
    // 255 segments are still allocated here, and the check of the files below wants them gone.
    jack_cleanup_shm();
    return 0;
  });
  EXPECT_EQ(client.Wait(), 0);
  EXPECT_THAT(Files(), ElementsAre("jack-shm-registry"));
}

TEST_F(ShmTest, NextServerRemovesWhatAKilledOneLeft) {
  Gate ready;
  Process killed([&] {
    jack_register_server("default");
    // Neither record is deleted, and SIGKILL leaves no chance to clean up: the registry and two
    // segments make the three files counted below.
    new Record;
    new Record;
    ready.Open();
    pause();
    return 0;
  });
  ready.Wait();
  killed.End(SIGKILL);
  EXPECT_EQ(Files().size(), 3u);
  EXPECT_EQ(Process([] { return jack_register_server("default"); }).Wait(), 0);
  EXPECT_THAT(Files(), ElementsAre("jack-shm-registry"));
}

// Every user may write there.
TEST_F(ShmTest, ServerAndClientsDontNeedWhatTheRegistrySays) {
  // An ofstream empties the existing file and doesn't replace it, so the damage reaches processes
  // that have it mapped.
  const std::vector<std::function<void()>> deeds = {
      [] { std::ofstream(kRegistry).close(); },
      [] { std::ofstream(kRegistry) << std::string(70712, 0); },
      [] { std::ofstream(kRegistry) << std::string(70712, 0x7f); },
      [] {  // every entry belongs to process 1 and is huge
        std::fstream file(kRegistry);
        for (int i = 0; i < 256; ++i) {
          // 2104 + 256 * 268 is 70712, so the entries reach exactly to the end of the file. The
          // length 8 is given because the text contains zero bytes.
          file.seekp(2104 + i * 268 + 4).write("\1\0\0\0\xff\xff\xff\x7f", 8);
        }
      }};
  Process server([&deeds] {
    jack_register_server("default");
    const std::unique_ptr<Record> first(new Record);
    first->values[1999] = 42;
    for (size_t i = 0; i < deeds.size(); ++i) {
      deeds[i]();
      const std::unique_ptr<Record> second(new Record);
      jack_shm_info_t info;
      info.index = 0;
      // Entry 0 still belongs to first, whatever the file says, so second must get 1. It is
      // released at the end of the round, which frees 1 for the next. The result i + 1 names the
      // deed that did harm.
      if (second->GetShmIndex() != 1 || jack_initialize_shm_client() != 0 ||
          jack_attach_shm(&info) != 0 || info.size != sizeof(Record) ||
          static_cast<const Record*>(jack_shm_addr(&info))->values[1999] != 42) {
        return static_cast<int>(i) + 1;
      }
    }
    return 0;
  });
  EXPECT_EQ(server.Wait(), 0);
  EXPECT_THAT(Files(), ElementsAre("jack-shm-registry"));
}

// A process is killed while it holds the machine's lock, and another one is hit by signals while it
// waits for that lock.
TEST_F(ShmTest, LockSurvivesSignalsAndDeath) {
  // The semget below, with a count of 0 and no IPC_CREAT, only finds a semaphore that exists. This
  // child sees to that.
  Process([] { return jack_register_server("default"); }).Wait();
  const int id = semget(0x282929, 0, 0);
  ASSERT_GE(id, 0);
  Gate locked;
  Process holder([&] {
    // With SEM_UNDO the kernel takes the -1 back when the process dies. Without it the lock would
    // stay taken after the SIGKILL.
    sembuf lock = {.sem_num = 0, .sem_op = -1, .sem_flg = SEM_UNDO};
    semop(id, &lock, 1);
    locked.Open();
    pause();
    return 0;
  });
  locked.Wait();
  struct sigaction action = {};
  // An empty handler: the signal breaks off a waiting semop with EINTR and doesn't end the
  // process.
  action.sa_handler = [](int) {};
  sigaction(SIGUSR1, &action, nullptr);
  int result = -1;
  std::thread waiter([&result] { result = jack_register_server("default"); });
  for (int i = 0; i < 5; ++i) {
    // GETNCNT counts who waits for the semaphore to rise, so no signal is sent before the thread
    // has got that far.
    while (semctl(id, 0, GETNCNT) == 0) {
      std::this_thread::yield();
    }
    pthread_kill(waiter.native_handle(), SIGUSR1);
  }
  holder.End(SIGKILL);
  waiter.join();
  EXPECT_EQ(result, 0);
  jack_unregister_server("default");  // the next tests' processes begin as copies of this one
}

// Any user may do that, for as long as he likes.
TEST_F(ShmTest, ServerEndsThoughTheLockIsHeld) {
  Gate ready, locked;
  Process server([&] {
    jack_register_server("default");
    std::unique_ptr<Record> record(new Record);
    ready.Open();
    locked.Wait();
    jack_shm_info_t info;
    // While somebody else holds the lock, both calls must give up with an error and not wait for
    // ever.
    if (jack_shmalloc("", 100, &info) != -1 || jack_register_server("other") != ENOMEM) {
      return 1;
    }
    // Giving things back has to work without the lock: the files are checked below while it is
    // still held.
    record.reset();
    jack_cleanup_shm();
    jack_unregister_server("default");
    return 0;
  });
  ready.Wait();
  sembuf lock = {.sem_num = 0, .sem_op = -1, .sem_flg = SEM_UNDO};
  const int id = semget(0x282929, 0, 0);
  ASSERT_EQ(semop(id, &lock, 1), 0);
  locked.Open();
  EXPECT_EQ(server.Wait(), 0);
  EXPECT_THAT(Files(), ElementsAre("jack-shm-registry"));
  // The opposite operation, again with SEM_UNDO, brings this process's undo count back to zero.
  lock.sem_op = 1;
  ASSERT_EQ(semop(id, &lock, 1), 0);
  EXPECT_EQ(Process([] { return jack_register_server("default"); }).Wait(), 0);
}

}  // namespace

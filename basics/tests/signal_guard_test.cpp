#include "basics/signal_guard.h"

#include <gtest/gtest.h>

namespace {

// Some plug-ins set handlers of their own, or the system's.
TEST(SignalGuard, EndsWorkThoughItsSignalWasTaken) {
  const SignalGuard<SIGFPE> guard;
  guard.WatchTime();
  std::signal(SIGFPE, SIG_DFL);
  volatile bool goes_on = true;
  EXPECT_FALSE(guard.Run([&] {
    while (goes_on) {
    }
  }));
  EXPECT_TRUE(guard.WasEndless());

  guard.TakeSignal();
  EXPECT_FALSE(guard.Run([] { std::raise(SIGFPE); }));
  EXPECT_FALSE(guard.WasEndless());
  EXPECT_TRUE(guard.Run([] {}));
}

}  // namespace

// A chain setup that runs in the callback of a real audio server and shares its transport.
#include <jack/jack.h>

#include "control/tests/control-fixture.h"

namespace {

// Connects a setup with the server for input and output, and keeps a second client beside it that
// watches and moves the shared transport.
class ControlServerTest : public CONTROL_TEST {
 protected:
  // The option keeps the library from starting a server of its own when none runs.
  ControlServerTest() : other(jack_client_open("other", JackNoStartServer, nullptr)) {
    control.add_chainsetup("live");
    control.set_chainsetup_parameter("-G:jack,live,sendrecv");
    control.set_chainsetup_parameter("-B:rtlowlatency");
    control.add_chain("1");
    control.add_audio_input("jack");
    control.add_audio_output("jack");
    control.connect_chainsetup();
  }
  ~ControlServerTest() override { jack_client_close(other); }

  void wait_for_transport(jack_transport_state_t state) const {
    while (jack_transport_query(other, nullptr) != state) std::this_thread::yield();
  }

  jack_client_t* other;
};

}  // namespace

TEST_F(ControlServerTest, OperatorsComeAndGoWhileTheTransportRolls) {
  ASSERT_TRUE(control.is_connected()) << control.last_error();
  control.start();
  for (int n = 0; n < 10; ++n) {
    wait_for_transport(JackTransportRolling);
    // The transport may roll before the engine runs, so both are awaited before the chain is
    // edited.
    wait_until_running();
    control.add_chain_operator("-ea:50");
    control.select_chain_operator_parameter(1);
    control.set_chain_operator_parameter(static_cast<float>(n));
    // The engine must have carried out the change before the value is read back.
    control.settle();
    EXPECT_EQ(control.get_chain_operator_parameter(), n);
    control.remove_chain_operator();
    EXPECT_EQ(control.last_value_type(), "") << control.last_error();
  }
  wait_until_running();
  control.stop_on_condition();
  wait_for_transport(JackTransportStopped);

  // Another client rolls it while operators change.
  control.settle();
  jack_transport_start(other);
  for (int n = 0; n < 10; ++n) {
    control.add_chain_operator("-ea:50");
    control.clear_chains();
  }
  wait_until_running();
  EXPECT_EQ(control.last_value_type(), "") << control.last_error();
}

TEST_F(ControlServerTest, ATakeGoesOnAfterTheServerHasEndedTheEngine) {
  // The setup is taken off the server while its options and chains change, and connected again
  // below.
  control.disconnect_chainsetup();
  control.set_chainsetup_parameter("-G:jack,live,notransport");
  control.set_chainsetup_parameter("-f:s16_le,2,48000");
  control.set_chainsetup_parameter("-x");
  std::string source(4 * 96000, '\0');
  // Each frame of four bytes holds its own number twice, low byte first: frame 300 is 44, 1, 44,
  // 1. The numbers begin again after 65536 frames. A frame lost or repeated thus shifts all that
  // follow.
  for (size_t n = 0; n < source.size(); ++n) source[n] = static_cast<char>(n / 4 >> n % 2 * 8);
  control.add_chain("2");
  control.add_audio_input(directory.write("in.raw", source));
  control.add_audio_output(directory.path("take.raw"));
  control.connect_chainsetup();

  // Plays at least 10000 samples beyond where it began, so the second call shows that the position
  // moves on.
  const auto play_some = [this] {
    const int64_t before = control.position_in_samples();
    control.start();
    wait_until_running();
    while (control.position_in_samples() < before + 10000) std::this_thread::yield();
  };
  play_some();
  // The new period makes the engine end by itself; the loop below waits for that before starting
  // again.
  jack_set_buffer_size(other, 512);
  while (control.is_engine_started()) std::this_thread::yield();
  play_some();
  EXPECT_EQ(control.buffersize(), 512);
  // Asked before disconnecting, because the message about the period is expected only after it.
  EXPECT_EQ(control.last_error(), "");
  control.disconnect_chainsetup();
  EXPECT_THAT(control.last_error(), testing::HasSubstr("The audio server has changed its period."));
  const std::string take = directory.read("take.raw");
  // Two runs of at least 10000 frames, four bytes each: 80000 bytes or more.
  EXPECT_GE(take.size(), 4 * 20000);
  // Equal to the source's beginning means that nothing is missing or doubled where the engine was
  // interrupted.
  EXPECT_TRUE(take == source.substr(0, take.size()));
}

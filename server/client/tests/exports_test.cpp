// Programs are linked against these names, and some look them up at run time.

#include <gmock/gmock.h>

#include <algorithm>
#include <iterator>
#include <sstream>
#include <string>
#include <vector>

#include "support/command.h"

namespace {

// Each piece but the last ends in a space, or the names on both sides of a line break would become
// one. Their order is free, since Words sorts them.
constexpr char API[] =
    "jack_acquire_real_time_scheduling jack_activate jack_client_close jack_client_create_thread "
    "jack_client_name_size jack_client_new jack_client_open jack_client_thread_id jack_connect "
    "jack_cpu_load jack_deactivate jack_disconnect jack_drop_real_time_scheduling "
    "jack_engine_takeover_timebase jack_error jack_frame_time jack_frames_since_cycle_start "
    "jack_get_buffer_size jack_get_client_name jack_get_current_transport_frame "
    "jack_get_internal_client_name jack_get_max_delayed_usecs jack_get_ports jack_get_sample_rate "
    "jack_get_transport_info jack_get_xrun_delayed_usecs jack_internal_client_handle "
    "jack_internal_client_load jack_internal_client_unload jack_is_realtime jack_last_frame_time "
    "jack_on_shutdown jack_port_by_id jack_port_by_name jack_port_connect jack_port_connected "
    "jack_port_connected_to jack_port_disconnect jack_port_ensure_monitor jack_port_flags "
    "jack_port_get_all_connections jack_port_get_buffer jack_port_get_connections "
    "jack_port_get_latency jack_port_get_total_latency jack_port_is_mine jack_port_lock "
    "jack_port_monitoring_input jack_port_name jack_port_name_size jack_port_register "
    "jack_port_request_monitor jack_port_request_monitor_by_name jack_port_set_latency "
    "jack_port_set_name jack_port_short_name jack_port_tie jack_port_type jack_port_unlock "
    "jack_port_unregister jack_port_untie jack_recompute_total_latencies jack_release_timebase "
    "jack_reset_max_delayed_usecs jack_set_buffer_size jack_set_buffer_size_callback "
    "jack_set_error_function jack_set_freewheel jack_set_freewheel_callback "
    "jack_set_graph_order_callback jack_set_port_registration_callback jack_set_process_callback "
    "jack_set_sample_rate_callback jack_set_sync_callback jack_set_sync_timeout "
    "jack_set_thread_init_callback jack_set_timebase_callback jack_set_transport_info "
    "jack_set_xrun_callback jack_transport_locate jack_transport_query jack_transport_reposition "
    "jack_transport_start jack_transport_stop";
// Apart from the others because the test of the server library doesn't ask for them.
constexpr char RING_BUFFER[] =
    "jack_ringbuffer_create jack_ringbuffer_free jack_ringbuffer_get_read_vector "
    "jack_ringbuffer_get_write_vector jack_ringbuffer_mlock jack_ringbuffer_peek "
    "jack_ringbuffer_read jack_ringbuffer_read_advance jack_ringbuffer_read_space "
    "jack_ringbuffer_reset jack_ringbuffer_write jack_ringbuffer_write_advance "
    "jack_ringbuffer_write_space";

std::vector<std::string> Words(const std::string& text) {
  std::istringstream words(text);
  // Splits at any white space, so the lines of nm and the spaces of the lists give the same words.
  // Duplicates stay, and a name that is listed twice makes a comparison fail.
  std::vector<std::string> list{std::istream_iterator<std::string>(words), {}};
  std::sort(list.begin(), list.end());
  return list;
}

std::vector<std::string> Exports(const std::string& library) {
  // Names that the library only uses from others are left out, and the format prints no addresses
  // or types. The quotes keep a folder with spaces in one piece.
  return Words(house::Run("nm -D --defined-only --format=just-symbols '" + house::BuildFolder() +
                          "/lib/" + library + "'")
                   .output);
}

TEST(Exports, ClientLibraryHasTheApiAndNothingElse) {
  const std::vector<std::string> functions = Words(std::string(API) + " " + RING_BUFFER);
  // Checks the lists themselves: 84 names and 13 of the ring buffer. A space lost between two
  // pieces would give 96.
  EXPECT_EQ(functions.size(), 97u);
  // Equality fails in both directions, for a name that is missing and for a helper that has become
  // visible by accident. The last two names come on top of the 97.
  EXPECT_EQ(Exports("libtessaly.so"),
            Words(std::string(API) + " " + RING_BUFFER + " jack_error_callback jack_verbose"));
}

TEST(Exports, ServerLibraryServesClientsInItsProcess) {
  // Further names are allowed here, as the server's own code is in this library. The two that are
  // added must be found next to the whole API.
  EXPECT_THAT(Exports("libtessaly_server.so"),
              testing::IsSupersetOf(Words(std::string(API) + " my_jack_internal_client_new "
                                                             "my_jack_internal_client_close")));
}

}  // namespace

#ifndef JACK_JACK_H
#define JACK_JACK_H

#include <jack/transport.h>
#include <jack/types.h>
#include <pthread.h>

#ifdef __cplusplus
extern "C" {
#endif

/* The audio server's clients. Unless it says otherwise, a function answers 0 when it worked; a null
   client or a bad port is reported to the error function and answered with -1, 0 or null. */

/* Null when no server runs or it refuses the client; `status` may be null. */
jack_client_t* jack_client_open(const char* client_name, jack_options_t options,
                                jack_status_t* status, ...);
jack_client_t* jack_client_new(const char* client_name);
int jack_client_close(jack_client_t* client);
int jack_client_name_size(void); /* longest client name */
char* jack_get_client_name(jack_client_t* client);
pthread_t jack_client_thread_id(jack_client_t* client);

/* The process callback runs between activate and deactivate. */
int jack_activate(jack_client_t* client);
int jack_deactivate(jack_client_t* client);

/* Refused while the client is active. */
int jack_set_process_callback(jack_client_t* client, JackProcessCallback callback, void* arg);
int jack_set_thread_init_callback(jack_client_t* client, JackThreadInitCallback callback,
                                  void* arg);
int jack_set_buffer_size_callback(jack_client_t* client, JackBufferSizeCallback callback,
                                  void* arg);
int jack_set_freewheel_callback(jack_client_t* client, JackFreewheelCallback callback, void* arg);
int jack_set_port_registration_callback(jack_client_t* client,
                                        JackPortRegistrationCallback callback, void* arg);
int jack_set_graph_order_callback(jack_client_t* client, JackGraphOrderCallback callback,
                                  void* arg);
int jack_set_xrun_callback(jack_client_t* client, JackXRunCallback callback, void* arg);
/* Called once when the server is gone or has dropped the client. */
void jack_on_shutdown(jack_client_t* client, JackShutdownCallback callback, void* arg);
/* Always -1: the rate of a running server never changes. */
int jack_set_sample_rate_callback(jack_client_t* client, JackSampleRateCallback callback,
                                  void* arg);

/* The server. */
jack_nframes_t jack_get_sample_rate(jack_client_t* client);
jack_nframes_t jack_get_buffer_size(jack_client_t* client);
int jack_set_buffer_size(jack_client_t* client, jack_nframes_t nframes); /* 1 to 8192 */
int jack_set_freewheel(jack_client_t* client, int onoff);
int jack_is_realtime(jack_client_t* client);
float jack_cpu_load(jack_client_t* client); /* percent */
int jack_engine_takeover_timebase(jack_client_t* client);

/* The client's own ports: for audio, whatever `port_type` says; `buffer_size` is ignored. Null on
   failure. */
jack_port_t* jack_port_register(jack_client_t* client, const char* port_name, const char* port_type,
                                unsigned long flags, unsigned long buffer_size);
int jack_port_unregister(jack_client_t* client, jack_port_t* port);
int jack_port_is_mine(const jack_client_t* client, const jack_port_t* port);
int jack_port_set_name(jack_port_t* port, const char* port_name);
/* `dst` gives out the sound of `src`; both are outputs of one client. */
int jack_port_tie(jack_port_t* src, jack_port_t* dst);
int jack_port_untie(jack_port_t* port);
int jack_port_lock(jack_client_t* client, jack_port_t* port);
int jack_port_unlock(jack_client_t* client, jack_port_t* port);

/* This period's samples; only for the process callback, and only until it returns. */
void* jack_port_get_buffer(jack_port_t* port, jack_nframes_t nframes);

/* Any port. The names belong to the server. */
const char* jack_port_name(const jack_port_t* port); /* client name, colon, short name */
const char* jack_port_short_name(const jack_port_t* port);
int jack_port_name_size(void);
int jack_port_flags(const jack_port_t* port);
const char* jack_port_type(const jack_port_t* port); /* "Audio", not JACK_DEFAULT_AUDIO_TYPE */
jack_port_t* jack_port_by_name(jack_client_t* client, const char* port_name);
jack_port_t* jack_port_by_id(const jack_client_t* client, jack_port_id_t id);

/* Lists of names end with a null; free() the list, not the names. Null when nothing matches.
   Patterns are extended regular expressions; null matches every port. That of the type is looked
   for in JACK_DEFAULT_AUDIO_TYPE, not in what jack_port_type answers. */
const char** jack_get_ports(jack_client_t* client, const char* port_name_pattern,
                            const char* type_name_pattern, unsigned long flags);
const char** jack_port_get_connections(const jack_port_t* port);
const char** jack_port_get_all_connections(const jack_client_t* client, const jack_port_t* port);
int jack_port_connected(const jack_port_t* port); /* how many connections */
int jack_port_connected_to(const jack_port_t* port, const char* port_name);

/* From an output port to an input port, while the clients of both are active. Answers EEXIST when
   they are connected already. */
int jack_connect(jack_client_t* client, const char* source, const char* destination);
int jack_disconnect(jack_client_t* client, const char* source, const char* destination);
int jack_port_connect(jack_client_t* client, jack_port_t* source, jack_port_t* destination);
int jack_port_disconnect(jack_client_t* client, jack_port_t* port); /* all connections of it */

/* Latencies in frames: the port's own, and that of the longest way to or from the sound card. A way
   through another client counts only as far as that client. */
jack_nframes_t jack_port_get_latency(jack_port_t* port);
jack_nframes_t jack_port_get_total_latency(jack_client_t* client, jack_port_t* port);
void jack_port_set_latency(jack_port_t* port, jack_nframes_t nframes);
int jack_recompute_total_latencies(jack_client_t* client);

/* Hearing an input directly through the sound card. */
int jack_port_request_monitor(jack_port_t* port, int onoff);
int jack_port_request_monitor_by_name(jack_client_t* client, const char* port_name, int onoff);
int jack_port_ensure_monitor(jack_port_t* port, int onoff);
int jack_port_monitoring_input(jack_port_t* port);

/* Time in frames since the server started; real-time safe. */
jack_nframes_t jack_frames_since_cycle_start(const jack_client_t* client);
jack_nframes_t jack_frame_time(const jack_client_t* client);      /* now */
jack_nframes_t jack_last_frame_time(const jack_client_t* client); /* at the start of the period */

/* Receives the library's error messages, for the whole process. */
void jack_set_error_function(void (*callback)(const char* message));

#ifdef __cplusplus
}
#endif

#endif

#ifndef JACK_TRANSPORT_H
#define JACK_TRANSPORT_H

#include <jack/types.h>

#ifdef __cplusplus
extern "C" {
#endif

enum JackTransportState {
  JackTransportStopped = 0,
  JackTransportRolling = 1,
  JackTransportLooping = 2,  /* never reported */
  JackTransportStarting = 3, /* waits for clients that are not ready yet */
  JackTransportSynching = 4  /* stopped, and clients are told a new position */
};
typedef enum JackTransportState jack_transport_state_t;

typedef uint64_t jack_unique_t;

/* Which optional parts of a position hold data. */
enum JackPositionBits {
  JackPositionBBT = 0x10,     /* bar to beats_per_minute */
  JackPositionTimecode = 0x20 /* frame_time and next_time */
};
typedef enum JackPositionBits jack_position_bits_t;

struct _jack_position {
  jack_unique_t unique_1;    /* the server's */
  jack_time_t usecs;         /* when the period of this position began; the server's */
  jack_nframes_t frame_rate; /* frames a second; the server's */
  jack_nframes_t frame;
  uint32_t valid; /* jack_position_bits_t */

  int32_t bar;  /* from 1 */
  int32_t beat; /* from 1 */
  int32_t tick; /* from 0 */
  double bar_start_tick;
  float beats_per_bar;
  float beat_type;
  double ticks_per_beat;
  double beats_per_minute;

  double frame_time; /* seconds */
  double next_time;  /* seconds, of the next period */

  int32_t padding[10];
  jack_unique_t unique_2; /* equals unique_1 when the record is whole */
};
typedef struct _jack_position jack_position_t;

/* Answers non-zero when the client is ready to play from `pos`. Called in the real-time thread
   once a period until it does, or until the time-out has passed. */
typedef int (*JackSyncCallback)(jack_transport_state_t state, jack_position_t* pos, void* arg);

/* Fills the musical part of `pos`, the position of the next period, and its `valid`. Called in the
   real-time thread of the timebase master after its process callback: once a period while the
   transport rolls, and with `new_pos` set when it was moved while stopped. A move while it rolls
   shows only in `valid`, which lacks JackPositionBBT then, as in the first call. */
typedef void (*JackTimebaseCallback)(jack_transport_state_t state, jack_nframes_t nframes,
                                     jack_position_t* pos, int new_pos, void* arg);

/* May be called at any time, also while active. */
int jack_set_sync_callback(jack_client_t* client, JackSyncCallback callback, void* arg);
int jack_set_sync_timeout(jack_client_t* client, jack_time_t usecs);

/* Makes the client the timebase master. With `conditional` only when there is none yet: EBUSY. An
   inactive client becomes it when it is activated, and isn't told when it doesn't. */
int jack_set_timebase_callback(jack_client_t* client, int conditional,
                               JackTimebaseCallback callback, void* arg);
/* Answers EINVAL when the client is not the master. */
int jack_release_timebase(jack_client_t* client);

void jack_transport_start(jack_client_t* client);
void jack_transport_stop(jack_client_t* client);
int jack_transport_locate(jack_client_t* client, jack_nframes_t frame);
/* Like locate, with musical time or timecode. Answers EINVAL when `valid` has unknown bits. */
int jack_transport_reposition(jack_client_t* client, jack_position_t* pos);

/* The state, and the present period's position when `pos` is not null. Real-time safe. */
jack_transport_state_t jack_transport_query(const jack_client_t* client, jack_position_t* pos);
/* The frame that plays now, also between two periods. Real-time safe. */
jack_nframes_t jack_get_current_transport_frame(const jack_client_t* client);

/* The old transport interface: kept for programs that link it, the record is only cleared. */
enum JackTransportBits {
  JackTransportState = 0x1,
  JackTransportPosition = 0x2,
  JackTransportLoop = 0x4,
  JackTransportSMPTE = 0x8,
  JackTransportBBT = 0x10
};
typedef enum JackTransportBits jack_transport_bits_t;

typedef struct {
  jack_nframes_t frame_rate;
  jack_time_t usecs;
  uint32_t valid; /* jack_transport_bits_t */
  jack_transport_state_t transport_state;
  jack_nframes_t frame;
  jack_nframes_t loop_start;
  jack_nframes_t loop_end;
  long smpte_offset;
  float smpte_frame_rate;
  int bar;
  int beat;
  int tick;
  double bar_start_tick;
  float beats_per_bar;
  float beat_type;
  double ticks_per_beat;
  double beats_per_minute;
} jack_transport_info_t;

void jack_get_transport_info(jack_client_t* client, jack_transport_info_t* info);
void jack_set_transport_info(jack_client_t* client, jack_transport_info_t* info);

#ifdef __cplusplus
}
#endif

#endif

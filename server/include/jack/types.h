#ifndef JACK_TYPES_H
#define JACK_TYPES_H

#include <stdint.h>

#ifdef __cplusplus
extern "C" {
#endif

typedef uint32_t jack_nframes_t;
typedef uint64_t jack_time_t; /* microseconds of the monotonic clock */
typedef uint32_t jack_port_id_t;
typedef uint64_t jack_intclient_t;
typedef float jack_default_audio_sample_t;

typedef struct _jack_client jack_client_t;
typedef struct _jack_port jack_port_t;

/* The only type a port can have. */
#define JACK_DEFAULT_AUDIO_TYPE "32 bit float mono audio"

enum JackPortFlags {
  JackPortIsInput = 0x1,
  JackPortIsOutput = 0x2,
  JackPortIsPhysical = 0x4, /* belongs to the sound card */
  JackPortCanMonitor = 0x8,
  JackPortIsTerminal = 0x10 /* the sound starts or ends here */
};

enum JackOptions {
  JackNullOption = 0x0,
  JackNoStartServer = 0x1,
  JackUseExactName = 0x2,
  JackServerName = 0x4, /* one more argument follows: the server's name */
  JackLoadName = 0x8,
  JackLoadInit = 0x10
};
typedef enum JackOptions jack_options_t;

/* Why opening failed; bits, 0 when it did not. */
enum JackStatus {
  JackFailure = 0x1, /* always set when something failed */
  JackInvalidOption = 0x2,
  JackNameNotUnique = 0x4,
  JackServerStarted = 0x8,
  JackServerFailed = 0x10,
  JackServerError = 0x20,
  JackNoSuchClient = 0x40,
  JackLoadFailure = 0x80,
  JackInitFailure = 0x100,
  JackShmFailure = 0x200,
  JackVersionError = 0x400
};
typedef enum JackStatus jack_status_t;

/* Runs once a period in the client's real-time thread. Anything but 0 ends the client. */
typedef int (*JackProcessCallback)(jack_nframes_t nframes, void* arg);

/* Runs at the start of the real-time thread, and again when the client has been activated. */
typedef void (*JackThreadInitCallback)(void* arg);

/* These run in the client's notification thread, never in the real-time thread. */
typedef int (*JackGraphOrderCallback)(void* arg);
typedef int (*JackXRunCallback)(void* arg);
typedef int (*JackBufferSizeCallback)(jack_nframes_t nframes, void* arg);
typedef int (*JackSampleRateCallback)(jack_nframes_t nframes, void* arg);
/* A port that is gone still has its name, but no longer its flags. */
typedef void (*JackPortRegistrationCallback)(jack_port_id_t port, int registered, void* arg);
/* A client that becomes active while the server freewheels is told before its first period. */
typedef void (*JackFreewheelCallback)(int starting, void* arg);
typedef void (*JackShutdownCallback)(void* arg);

#ifdef __cplusplus
}
#endif

#endif

#ifndef JACK_STATISTICS_H
#define JACK_STATISTICS_H

#include <jack/types.h>

#ifdef __cplusplus
extern "C" {
#endif

/* This server does not measure delays: they are always 0. */
float jack_get_max_delayed_usecs(jack_client_t* client);
float jack_get_xrun_delayed_usecs(jack_client_t* client);
void jack_reset_max_delayed_usecs(jack_client_t* client);

#ifdef __cplusplus
}
#endif

#endif

#ifndef JACK_INTCLIENT_H
#define JACK_INTCLIENT_H

#include <jack/types.h>

#ifdef __cplusplus
extern "C" {
#endif

/* Clients that the server loads into its own process. This server loads none: every call fails. */
char* jack_get_internal_client_name(jack_client_t* client, jack_intclient_t intclient);
jack_intclient_t jack_internal_client_handle(jack_client_t* client, const char* client_name,
                                             jack_status_t* status);
jack_intclient_t jack_internal_client_load(jack_client_t* client, const char* client_name,
                                           jack_options_t options, jack_status_t* status, ...);
jack_status_t jack_internal_client_unload(jack_client_t* client, jack_intclient_t intclient);

#ifdef __cplusplus
}
#endif

#endif

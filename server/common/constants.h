#pragma once

#include <jack/types.h>
#include <tessaly/limits.h>

// The limits of one server. They fix the layout of the shared records and of the messages.

constexpr int CLIENT_NUM = 64;       // clients; a refnum is 0 to 63
constexpr int DRIVER_NUM = 3;        // refnums 0 to 2: audio, freewheel and loopback driver
constexpr int PORT_NUM = 512;        // ports; index 0 is never given to a client
constexpr int CONNECTION_NUM = 256;  // entries of each connection list

// Sizes of character fields, with their terminator.
constexpr int CLIENT_NAME_SIZE = 65;
constexpr int PORT_NAME_SIZE = 257;  // "client:port"
constexpr int PORT_TYPE_SIZE = 33;

constexpr jack_port_id_t EMPTY = 0xfffd;      // ends a connection list
constexpr jack_port_id_t NO_PORT = 0xfffe;    // no port
constexpr jack_port_id_t ALL_PORTS = 0xffff;  // as destination: every connection of the source

// What bebobprobe uses of libfreebob, which finds and sets up FireWire audio interfaces.
#pragma once

struct freebob_handle;
struct freebob_connection_info;
struct freebob_supported_stream_format_info;

extern "C" {

const char* freebob_get_version();
/// For devices that need time: every later command to one is followed by a sleep.
void freebob_sleep_after_avc_command(int microseconds);

/// Null when the computer has no such port.
freebob_handle* freebob_new_handle(int port);
void freebob_destroy_handle(freebob_handle* handle);

/// Answers 0 when the bus could be searched.
int freebob_discover_devices(freebob_handle* handle, int verbose);
int freebob_get_nb_devices_on_bus(freebob_handle* handle);
int freebob_get_device_node_id(freebob_handle* handle, int index);

// `direction` is 0 or 1. Infos are null when the node has none, and printed to standard output.

/// Node -1: all devices together.
freebob_connection_info* freebob_get_connection_info(freebob_handle* handle, int node,
                                                     int direction);
void freebob_print_connection_info(freebob_connection_info* info);
void freebob_free_connection_info(freebob_connection_info* info);

freebob_supported_stream_format_info* freebob_get_supported_stream_format_info(
    freebob_handle* handle, int node, int direction);
void freebob_print_supported_stream_format_info(freebob_supported_stream_format_info* info);
void freebob_free_supported_stream_format_info(freebob_supported_stream_format_info* info);

void freebob_print_xml_description(freebob_handle* handle, int node, int direction);

/// Answers 0 when the device has refused.
int freebob_set_samplerate(freebob_handle* handle, int node, int rate);
}

// Reads and writes on the FireWire bus, and the AV/C commands that drive a tape deck. Everything
// runs on one thread.
#pragma once

#include <libraw1394/raw1394.h>

#include <cstdint>
#include <span>

/// Where a node's registers begin.
constexpr nodeaddr_t CSR_BASE = 0xFFFFF0000000;

/// Prints the message to standard error and ends the program with status 1.
[[noreturn]] void fatal(const char* message);

void set_debug_level(int8_t level);

/// Prints to standard error when the debug level is above `level`.
[[gnu::format(printf, 2, 3)]] void debug(int level, const char* format, ...);

/// The address of a node on the local bus.
constexpr nodeid_t node_address(phyid_t id) { return 0xFFC0 | (id & 0x3F); }

/// Data is in bus order: the highest byte of a quadlet comes first. A busy node is asked again for
/// up to 0.2 s. On failure, which is printed, the answer is negative and errno says why; it is
/// EAGAIN for a busy node. Nothing is written once a bus reset may have given the ID to another
/// node.
int cooked1394_read(raw1394handle_t handle, nodeid_t node, nodeaddr_t offset, size_t length,
                    quadlet_t* buffer);
int cooked1394_write(raw1394handle_t handle, nodeid_t node, nodeaddr_t offset, size_t length,
                     quadlet_t* buffer);

/// From bus order to this machine's, and back.
void ntohl_block(std::span<quadlet_t> quadlets);
void htonl_block(std::span<quadlet_t> quadlets);

/// Sends a command and waits for no answer. Negative on failure.
int send_avc_command(raw1394handle_t handle, phyid_t id, quadlet_t command);

/// Sends a command, `retries` times more when that fails, and waits 0.1 s for the answer. That is
/// 0 when none comes, and all ones when the command could not be sent.
quadlet_t avc_transaction(raw1394handle_t handle, phyid_t id, quadlet_t command, int retries);

/// The same for longer commands. Answers as many quadlets, which stay until the next exchange;
/// null when the command could not be sent or no answer of that length came.
const quadlet_t* avc_transaction_block(raw1394handle_t handle, phyid_t id,
                                       std::span<const quadlet_t> command, int retries);

const quadlet_t* avc_unit_info(raw1394handle_t handle, phyid_t id);

/// Fills the table with the node's subunits, a byte each, 0xFF where there is none. -1 on failure.
int avc_subunit_info(raw1394handle_t handle, phyid_t id, std::span<quadlet_t, 8> table);

/// Descriptors whose identifier has one byte; others are refused. `ctype` and `subunit` are at
/// their places in the command's quadlet. 0, or -1 on failure.
int avc_open_descriptor(raw1394handle_t handle, phyid_t id, quadlet_t ctype, quadlet_t subunit,
                        std::span<const uint8_t> identifier, bool write);
int avc_close_descriptor(raw1394handle_t handle, phyid_t id, quadlet_t ctype, quadlet_t subunit,
                         std::span<const uint8_t> identifier);
/// Three quadlets, or null on failure.
const quadlet_t* avc_read_descriptor(raw1394handle_t handle, phyid_t id, quadlet_t ctype_subunit,
                                     std::span<const uint8_t> identifier);
/// Prints which descriptors the node knows.
void avc_test_descriptors(raw1394handle_t handle, phyid_t id, quadlet_t ctype, quadlet_t subunit);

/// What an answer's code means.
const char* decode_response(quadlet_t response);

/// The answer to this command tells what the tape does.
constexpr quadlet_t TRANSPORT_STATE = 0x0120D07F;
const char* avc_decode_vcr_response(quadlet_t response);

/// How the deck plays or records: the answer's last byte. 0 when it doesn't.
int isPlaying(raw1394handle_t handle, phyid_t id);
int isRecording(raw1394handle_t handle, phyid_t id);

/// The deck's keys.
void avc_play(raw1394handle_t handle, phyid_t id);
void avc_stop(raw1394handle_t handle, phyid_t id);
void avc_pause(raw1394handle_t handle, phyid_t id);
void avc_forward(raw1394handle_t handle, phyid_t id);
void avc_rewind(raw1394handle_t handle, phyid_t id);
void avc_record(raw1394handle_t handle, phyid_t id);
void avc_eject(raw1394handle_t handle, phyid_t id);

// BusLogic SCSI host adapters of two families: MultiMasters have firmware of their own and take
// commands through mailboxes in our memory; for FlashPoints the driver does the firmware's work.
#pragma once

#include "drivers/BusLogic/flashpoint.h"
#include "drivers/kern/device.h"
#include "drivers/kern/list.h"
#include "drivers/kern/memory.h"
#include "drivers/kern/module.h"
#include "drivers/kern/scsi.h"

namespace buslogic {

using kern::ScsiCommand;

constexpr int MAX_TARGETS = 16, MAX_SEGMENTS = 128, MAX_PROBES = 16;
constexpr uint16_t ALL_TARGETS = 0xFFFF;

/// Where adapters on the ISA bus may be.
constexpr uint32_t ISA_ADDRESSES[] = {0x330, 0x334, 0x230, 0x234, 0x130, 0x134};
constexpr int ISA_COUNT = 6;

enum AdapterType : uint8_t { UNKNOWN_ADAPTER, MULTIMASTER, FLASHPOINT };
enum BusType : uint8_t { UNKNOWN_BUS, ISA, EISA, PCI, VESA, MCA };

// Commands.

enum CcbOpcode : uint8_t { INITIATOR = 0x00, INITIATOR_WITH_LIST = 0x02 };
enum CcbStatus : uint8_t { CCB_FREE, CCB_ACTIVE, CCB_COMPLETED };
enum CompletionCode : uint8_t {
  COMPLETION_FREE,
  COMPLETED_WITHOUT_ERROR,
  ABORTED_BY_HOST,
  ABORTED_NOT_FOUND,
  COMPLETED_WITH_ERROR,
  INVALID_CCB
};
constexpr uint8_t SENSE_LENGTH = 96;

struct Segment {
  uint32_t length, address;
};

/// What MultiMasters read; FlashPoint's manager goes by the same fields.
struct [[gnu::packed]] CcbHead {
  uint8_t opcode;
  uint8_t control;  ///< direction in bits 3 and 4, tag enable, kind of tag
  uint8_t cdb_length, sense_length;
  uint32_t data_length, data;
  uint16_t reserved;
  uint8_t adapter_status, target_status;
  uint8_t target;
  uint8_t lun;  ///< with tag enable and kind of tag on older adapters
  uint8_t cdb[12];
  uint8_t reserved_2[6];
  uint32_t sense;
};
static_assert(sizeof(CcbHead) == 40 && offsetof(CcbHead, cdb) == 18);
constexpr uint8_t DIRECTION_IN = 0x08, DIRECTION_OUT = 0x10, TAG_ENABLE = 0x20;
constexpr int TAG_SHIFT = 6;
enum QueueTag : uint8_t { SIMPLE_TAG, HEAD_OF_QUEUE_TAG, ORDERED_TAG };

struct Adapter;

struct Ccb {
  CcbHead head;
  FPT_SccbState flashpoint;
  Segment list[MAX_SEGMENTS];
  uint32_t address;
  uint8_t status, completion;
  uint32_t serial;
  ScsiCommand* command;
  uint32_t mapped_buffer, mapped_sense;
  Adapter* adapter;
  Ccb* next;  ///< in the free or the completed list
};

/// CCBs are allocated together, so that one is found quickly by its bus address.
struct CcbGroup {
  static constexpr int COUNT = 7;
  Ccb ccbs[COUNT];
  CcbGroup* next;
  uint32_t address;
};

struct [[gnu::packed]] OutgoingMailbox {
  uint32_t ccb;
  uint8_t reserved[3], action;
};
struct [[gnu::packed]] IncomingMailbox {
  uint32_t ccb;
  uint8_t adapter_status, target_status, reserved, completion;
};
static_assert(sizeof(OutgoingMailbox) == 8 && sizeof(IncomingMailbox) == 8);
constexpr uint8_t MAILBOX_FREE = 0, START_COMMAND = 1;

// Options.

/// A group of the option string, for one adapter.
struct DriverOptions {
  uint16_t tagged_queuing_permitted, tagged_queuing_mask;  ///< the mask says whose bits count
  uint16_t bus_settle_time;                                ///< seconds; 0: default
  bool inhibit_target_inquiry;
  uint8_t common_queue_depth, queue_depth[MAX_TARGETS];
};
struct ProbeOptions {
  bool no_probe, no_isa, no_pci, multimaster_first, flashpoint_first, limited_isa;
  uint8_t isa_addresses;  ///< of ISA_ADDRESSES, those to be tried with `limited_isa`
};
enum GlobalOption : uint8_t {
  TRACE_PROBE = 0x01,
  TRACE_HARDWARE_RESET = 0x02,
  TRACE_CONFIGURATION = 0x04,
  TRACE_ERRORS = 0x08
};
extern DriverOptions BusLogic_DriverOptions[MAX_PROBES];
extern int BusLogic_DriverOptionsCount;
extern ProbeOptions BusLogic_ProbeOptions;
extern uint8_t BusLogic_GlobalOptions;
inline bool traces(GlobalOption option) { return BusLogic_GlobalOptions & option; }

// Statistics.

/// Counts beyond 32 bits, as they are printed.
struct ByteCounter {
  static constexpr uint32_t BILLION = 1'000'000'000;
  uint32_t units, billions;
  void add(uint32_t amount) {
    const uint64_t sum = uint64_t{units} + amount;
    billions += static_cast<uint32_t>(sum / BILLION);
    units = static_cast<uint32_t>(sum % BILLION);
  }
};
constexpr int SIZE_BUCKETS = 10;

struct TargetStatistics {
  uint32_t commands_attempted, commands_completed, read_commands, write_commands;
  ByteCounter bytes_read, bytes_written;
  uint32_t read_sizes[SIZE_BUCKETS], write_sizes[SIZE_BUCKETS];
  uint16_t aborts_requested, aborts_attempted, aborts_completed;
  uint16_t device_resets_requested, device_resets_attempted, device_resets_completed;
  uint16_t adapter_resets_requested, adapter_resets_attempted, adapter_resets_completed;
};
inline void count_saturating(uint16_t& counter) {
  if (counter < UINT16_MAX) ++counter;
}

// An adapter.

struct TargetFlags {
  bool exists, supports_tags, supports_wide, uses_tags, uses_wide, has_succeeded;
};

constexpr int MESSAGE_BUFFER_SIZE = 9700;

/// In the private data of its host. Zeroed memory is a valid one.
struct Adapter {
  kern::ScsiHost* host;
  kern::PciDevice* device;  ///< null on other busses
  AdapterType type;
  BusType bus;
  uint32_t io_address, pci_address;
  uint16_t address_count;
  char model_name[9], firmware_version[6], full_model_name[18];
  uint8_t pci_bus, pci_device;
  uint8_t irq, dma_channel;  ///< 0: none
  uint8_t scsi_id;

  bool has_irq, has_dma_channel;
  bool extended_translation, parity_checking, bus_reset, level_interrupt;
  bool is_wide, is_differential, supports_scam, is_ultra, extended_luns;
  bool knows_termination, low_terminated, high_terminated;
  bool bounces_buffers, supports_round_robin, scam_enabled, scam_level_2;

  bool is_initialized, bus_reset_pending, internal_error_pending;
  bool is_dead;              ///< its last reset has failed: what it reports means nothing
  bool processes_completed;  ///< CCBs; it isn't entered twice
  volatile bool command_completed;

  uint16_t adapter_segment_limit, driver_segment_limit;
  uint16_t max_targets, max_luns, mailbox_count;
  uint16_t initial_ccbs, incremental_ccbs, allocated_ccbs;
  uint16_t driver_queue_depth, adapter_queue_depth, untagged_queue_depth, common_queue_depth;
  uint16_t bus_settle_time;  ///< seconds
  // A bit for each target.
  uint16_t synchronous_permitted, fast_permitted, ultra_permitted, wide_permitted,
      disconnect_permitted, tagged_queuing_permitted;
  uint32_t bios_address;
  const DriverOptions* options;

  FPT_CardInfo flashpoint;
  FPT_CardHandle card;

  CcbGroup* groups;
  Ccb *free_ccbs, *first_completed, *last_completed;
  OutgoingMailbox *outgoing, *next_outgoing;
  IncomingMailbox *incoming, *next_incoming;
  void* mailboxes;
  uint32_t mailboxes_address;

  TargetFlags flags[MAX_TARGETS];
  uint8_t queue_depth[MAX_TARGETS];  ///< 0: automatic
  uint8_t active_commands[MAX_TARGETS];
  uint32_t commands_since_reset[MAX_TARGETS];
  uint32_t last_sequence_point[MAX_TARGETS];  ///< ticks
  uint32_t last_reset_attempted[MAX_TARGETS], last_reset_completed[MAX_TARGETS];
  TargetStatistics statistics[MAX_TARGETS];
  uint16_t external_resets, internal_errors;

  uint16_t message_length;
  char messages[MESSAGE_BUFFER_SIZE];  ///< what was said when it was found
  kern::Link link;                     ///< in BusLogic_host_list
};
extern kern::List<Adapter, &Adapter::link> BusLogic_host_list;

inline Adapter& adapter_of(const kern::ScsiHost* host) {
  return *static_cast<Adapter*>(host->private_data);
}
inline bool is_multimaster(const Adapter& adapter) { return adapter.type == MULTIMASTER; }
inline bool is_flashpoint(const Adapter& adapter) { return adapter.type == FLASHPOINT; }

/// Versions compare as text.
int compare_versions(const char* a, const char* b);

// messages.cpp

enum MessageLevel : int { ANNOUNCE, INFO, NOTICE, WARNING, ERROR };
/// `adapter` may be null.
[[gnu::format(printf, 3, 4)]] void BusLogic_Message(MessageLevel level, Adapter* adapter,
                                                    const char* format, ...);
void BusLogic_AnnounceDriver(Adapter& adapter);
/// Says why an adapter isn't used; answers false.
bool BusLogic_Failure(Adapter& adapter, const char* what);
/// On the PCI bus an adapter is there for certain: says that it doesn't answer. Answers false.
bool note_silence(Adapter& adapter);
int BusLogic_ProcDirectoryInfo(kern::ScsiHost* host, char* buffer, char** start, long offset,
                               int length, bool writing);

// options.cpp

void BusLogic_Setup(const char* options);

// discovery.cpp

struct ProbeInfo {
  AdapterType type;
  BusType bus;
  uint32_t io_address, pci_address;
  kern::PciDevice* device;
  uint8_t pci_bus, pci_device, irq;
};
extern ProbeInfo* BusLogic_ProbeInfoList;
extern int BusLogic_ProbeInfoCount;
/// Fills the list in the order in which the BIOS numbers disks. `prototype` is for questions to
/// adapters.
void BusLogic_InitializeProbeInfoList(Adapter& prototype);
bool BusLogic_ProbeHostAdapter(Adapter& adapter);

// multimaster.cpp and configuration.cpp

extern const char* BusLogic_CommandFailureReason;
/// Sends a command to the firmware. The number of reply bytes, which may be more than there was
/// room for; -1: refused, -2: no answer.
int BusLogic_Command(Adapter& adapter, uint8_t opcode, const void* parameters, int parameter_length,
                     void* reply, int reply_length);
bool BusLogic_HardwareResetHostAdapter(Adapter& adapter, bool hard);
bool BusLogic_ReadHostAdapterConfiguration(Adapter& adapter);
void BusLogic_ReportHostAdapterConfiguration(Adapter& adapter);
bool BusLogic_InitializeHostAdapter(Adapter& adapter);
bool BusLogic_TargetDeviceInquiry(Adapter& adapter);

constexpr uint32_t CONTROL = 0, STATUS = 0, PARAMETER = 1, DATA_IN = 1, INTERRUPT = 2, GEOMETRY = 3;
constexpr uint8_t HARD_RESET = 0x80, SOFT_RESET = 0x40, INTERRUPT_RESET = 0x20;  // CONTROL
constexpr uint8_t COMMAND_INVALID = 0x01, STATUS_RESERVED = 0x02, DATA_IN_READY = 0x04,
                  PARAMETER_BUSY = 0x08, ADAPTER_READY = 0x10, NEEDS_INITIALIZATION = 0x20,
                  DIAGNOSTIC_FAILURE = 0x40, DIAGNOSTIC_ACTIVE = 0x80;  // STATUS
constexpr uint8_t INCOMING_LOADED = 0x01, OUTGOING_AVAILABLE = 0x02, COMMAND_COMPLETE = 0x04,
                  EXTERNAL_BUS_RESET = 0x08, INTERRUPT_VALID = 0x80,
                  NEVER_INTERRUPTS = 0x70;  // INTERRUPT; all are set when no card is there

enum Opcode : uint8_t {
  START_MAILBOX_COMMAND = 0x02,
  INQUIRE_BOARD_ID = 0x04,
  INQUIRE_INSTALLED_DEVICES = 0x0A,
  INQUIRE_CONFIGURATION = 0x0B,
  INQUIRE_SETUP_INFORMATION = 0x0D,
  INQUIRE_TARGET_DEVICES = 0x24,
  MAILBOX_INITIALIZATION = 0x81,
  INQUIRE_FIRMWARE_THIRD_DIGIT = 0x84,
  INQUIRE_FIRMWARE_LETTER = 0x85,
  INQUIRE_PCI_INFORMATION = 0x86,
  INQUIRE_MODEL_NUMBER = 0x8B,
  INQUIRE_SYNCHRONOUS_PERIOD = 0x8C,
  INQUIRE_EXTENDED_SETUP = 0x8D,
  ENABLE_ROUND_ROBIN = 0x8F,
  FETCH_LOCAL_RAM = 0x91,
  MODIFY_IO_ADDRESS = 0x95,
  SET_CCB_FORMAT = 0x96
};

// commands.cpp

int BusLogic_QueueCommand(ScsiCommand* command, void (*done)(ScsiCommand*));
bool BusLogic_InterruptHandler(int irq, void* adapter);
int BusLogic_SlaveConfigure(kern::ScsiDevice* device);
int BusLogic_BIOSDiskParameters(kern::ScsiDevice* device, kern::BlockDevice* disk, uint32_t sectors,
                                kern::DiskGeometry* out);
/// False when not one could be had.
bool BusLogic_CreateAdditionalCCBs(Adapter& adapter, int count, bool reports_success);
/// Also those whose commands the adapter has never ended.
void BusLogic_DestroyCCBs(Adapter& adapter);
/// Frees a CCB; its command is the mid-layer's again.
void BusLogic_DeallocateCCB(Ccb* ccb);
/// What both families call when a command is done.
void BusLogic_QueueCompletedCCB(Ccb* ccb);

template <typename Function>
void for_each_ccb(Adapter& adapter, Function function) {
  for (CcbGroup* group = adapter.groups; group; group = group->next) {
    for (Ccb& ccb : group->ccbs) function(ccb);
  }
}

// recovery.cpp

int BusLogic_host_reset(ScsiCommand* command);
/// With the host's lock. SCSI_SUCCESS or -1.
int BusLogic_ResetHostAdapter(Adapter& adapter, bool hard);

}  // namespace buslogic

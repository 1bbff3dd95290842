// The kernel's side of SCSI: it scans host adapters for disks, hands them commands, and recovers
// from those that never end.
#pragma once

#include <cstddef>
#include <cstdint>

#include "drivers/kern/device.h"
#include "drivers/kern/lock.h"
#include "drivers/kern/memory.h"

namespace kern {

struct ScsiHost;

/// What error handlers answer, and `queue` when the host can't take another command now.
constexpr int SCSI_SUCCESS = 0x2002, SCSI_FAILED = 0x2003, SCSI_HOST_BUSY = 0x1055;

struct ScsiDevice {
  ScsiHost* host;
  unsigned channel, id, lun;
  uint8_t type;        ///< from INQUIRY; 0 is a disk
  bool supports_tags;  ///< from INQUIRY
  bool uses_tags;      ///< as `set_queue_depth` said
  int queue_depth;
};

struct ScsiCommand {
  ScsiDevice* device;
  uint8_t cdb[16];
  uint8_t cdb_length;
  Direction direction;
  /// The data: a list of segments, or (segment_count is 0) one buffer. `length` is that of all.
  void* buffer;
  Segment* segments;
  int segment_count;
  uint32_t length;
  /// Set before `done`: driver byte, host byte, message, SCSI status, from the top.
  uint32_t result;
  uint8_t sense[96];
  void (*done)(ScsiCommand* command);
  uint32_t serial_number;
  /// The driver's own while it has the command.
  alignas(8) uint8_t scratch[48];
};

/// For the first partition table that a disk has: heads, sectors, cylinders.
struct DiskGeometry {
  int heads, sectors, cylinders;
};
struct BlockDevice;  ///< a disk as `read_partition_table` wants it

struct HostTemplate {
  const char* name = nullptr;
  const char* proc_name = nullptr;
  const char* (*info)(ScsiHost* host) = nullptr;
  /// Called with the host's lock held and interrupts off. Takes the command and calls `done` some
  /// time, perhaps at once; another answer than 0 gives it back, for later.
  int (*queue)(ScsiCommand* command, void (*done)(ScsiCommand* command)) = nullptr;
  /// Called by a process without the lock, for a command that took too long; may be null.
  int (*abort)(ScsiCommand* command) = nullptr;
  int (*device_reset)(ScsiCommand* command) = nullptr;
  int (*bus_reset)(ScsiCommand* command) = nullptr;
  int (*host_reset)(ScsiCommand* command) = nullptr;
  /// May be null.
  int (*slave_configure)(ScsiDevice* device) = nullptr;
  int (*bios_param)(ScsiDevice* device, BlockDevice* disk, uint32_t sectors,
                    DiskGeometry* out) = nullptr;
  /// The host's file /proc/scsi/PROC_NAME/NUMBER; may be null. Reads like a ProcReader. With
  /// `writing`, `buffer` holds what a program wrote, and 0 is success.
  int (*proc_info)(ScsiHost* host, char* buffer, char** start, long offset, int length,
                   bool writing) = nullptr;
  /// The older scheme, `register_scsi_template`: finds its hosts and registers them; answers how
  /// many.
  int (*detect)(HostTemplate* self) = nullptr;
  int (*release)(ScsiHost* host) = nullptr;
  // Limits, which every new host takes over.
  int can_queue = 0, this_id = -1, segment_limit = 0, commands_per_lun = 0;
  unsigned max_sectors = 0;     ///< 0: 1024
  bool isa_dma = false;         ///< data must lie below 16 MB
  bool joins_segments = false;  ///< neighbours in memory may come as one segment
};

struct ScsiHost {
  HostTemplate* host_template;
  int number;
  SpinLock* lock;  ///< its own, unless the driver sets another one before `add_scsi_host`
  void* private_data;
  int max_channel = 0;               ///< the highest
  unsigned max_id = 8, max_lun = 8;  ///< one more than the highest
  int can_queue, this_id, segment_limit, commands_per_lun;
  unsigned max_sectors;  ///< 0: 1024
  bool isa_dma;
  uint32_t unique_id, io_port, io_port_count, memory_base;
  int irq;
};

/// With `private_size` zeroed bytes for the driver. Null when there is no memory.
ScsiHost* allocate_scsi_host(HostTemplate* host_template, size_t private_size,
                             Place place = Place::current());
/// 0, or a negative error number. `parent` may be null.
int add_scsi_host(ScsiHost* host, Device* parent, Place place = Place::current());
/// Finds the host's disks.
void scan_scsi_host(ScsiHost* host);
/// Waits for its commands. The driver can still use the host until it drops it.
void remove_scsi_host(ScsiHost* host);
void drop_scsi_host(ScsiHost* host);

/// How many commands the device may have at a time, and whether they carry tags.
void set_queue_depth(ScsiDevice* device, bool tagged, int depth);

/// The last 66 bytes of the disk's first sector: four entries of 16 bytes and the signature. False
/// when it can't be read. Sleeps.
bool read_partition_table(BlockDevice* disk, uint8_t out[66], Place place = Place::current());
/// The geometry that the partition table was written for. False when it has none.
bool partition_geometry(BlockDevice* disk, uint32_t sectors, DiskGeometry* out);

// The older scheme: the template's `detect` allocates and registers its hosts by itself.

ScsiHost* register_scsi_host(HostTemplate* host_template, size_t private_size,
                             Place place = Place::current());
void unregister_scsi_host(ScsiHost* host);
/// The hosts that it has registered and not unregistered, one after the other (null: the first).
ScsiHost* next_scsi_host(const HostTemplate* host_template, const ScsiHost* previous);

}  // namespace kern

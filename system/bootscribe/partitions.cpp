/*
 * Builds the list of disks and partitions in two stages. First it goes through the kernel's own
 * list, picks out the entries numbered like whole disks, opens each and decodes its partition
 * table from raw sectors. A partition number found there is turned back into a device name through
 * the same kernel list, by major and minor. Then the mount and swap tables are laid over the
 * result, which marks known partitions and appends mounted sources that no table had. That order
 * matters, as a mount read first would be added as a stranger and then listed again by its table.
 */
#include "system/bootscribe/partitions.h"

#include <fcntl.h>
#include <linux/cdrom.h>
#include <linux/fs.h>
#include <mntent.h>
#include <sys/ioctl.h>
#include <sys/stat.h>
#include <sys/sysmacros.h>
#include <syslog.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <cerrno>
#include <csignal>
#include <cstdio>
#include <cstring>
#include <fstream>
#include <set>
#include <sstream>

namespace {

using Sector = std::array<uint8_t, 512>;

constexpr uint32_t BSD_MAGIC = 0x82564557, SOLARIS_SANITY = 0x600DDEEE;
constexpr unsigned LONGEST_OPEN = 30;  // seconds

/// Where the kernel numbers disks: every `step` minors, over these majors.
struct DiskNumbers {
  // `step` is also the limit for partition numbers: with 16 minors to a disk, minor 0 is the disk
  // and 1 to 15 are its partitions.
  unsigned first_major, last_major, count, step;
};
constexpr DiskNumbers DISK_NUMBERS[] = {
    {3, 3, 2, 64},     {8, 8, 16, 16},    {13, 13, 2, 64},   {14, 14, 4, 64}, {21, 21, 2, 64},
    {22, 22, 2, 64},   {28, 28, 16, 16},  {33, 33, 2, 64},   {34, 34, 2, 64}, {36, 36, 4, 64},
    {44, 44, 16, 16},  {45, 45, 4, 16},   {48, 55, 256, 8},  {56, 56, 2, 64}, {57, 57, 2, 64},
    {65, 71, 112, 16}, {72, 79, 128, 16}, {80, 87, 128, 16}, {94, 94, 26, 4}, {104, 111, 256, 16},
    {114, 114, 8, 16},
};

/// A line of /proc/partitions.
struct KernelEntry {
  unsigned major, minor;
  std::string name;
};

std::vector<KernelEntry> read_kernel_entries() {
  std::ifstream file("/proc/partitions");
  std::vector<KernelEntry> entries;
  for (std::string line; std::getline(file, line);) {
    std::istringstream words(line);
    KernelEntry entry;
    std::string size;
    // The heading and the blank line after it don't begin with a number, so extraction fails and
    // they drop out here.
    if (words >> entry.major >> entry.minor >> size >> entry.name) entries.push_back(entry);
  }
  return entries;
}

/// The numbers of a whole disk; null for others.
const DiskNumbers* find_numbers(const KernelEntry& entry) {
  for (const DiskNumbers& numbers : DISK_NUMBERS) {
    if (entry.major < numbers.first_major || entry.major > numbers.last_major || entry.minor > 255)
      continue;
    // Counts minors through the whole range of majors, 256 to each. Major 49, minor 8 in the row
    // 48 to 55 gives 264, and 264 / 8 = 33 is a disk below 256. Major 8, minor 17 leaves a
    // remainder of 1 with step 16, so it is a partition.
    const unsigned offset = (entry.major - numbers.first_major) * 256 + entry.minor;
    if (offset % numbers.step == 0 && offset / numbers.step < numbers.count) return &numbers;
  }
  return nullptr;
}

/// Drives that hang are left alone.
int open_device(const std::string& path) {
  // The handler is installed without SA_RESTART, so the alarm makes a blocked open fail with EINTR
  // instead of resuming it. The caller then skips the drive like any other that can't be opened.
  struct sigaction ours = {}, before;
  ours.sa_handler = [](int) {};  // interrupts the call
  sigaction(SIGALRM, &ours, &before);
  alarm(LONGEST_OPEN);
  const int device = open(path.c_str(), O_RDONLY | O_CLOEXEC);
  // Cancelled before the old handler returns, otherwise a late alarm would reach that one, whose
  // default action ends the process.
  alarm(0);
  sigaction(SIGALRM, &before, nullptr);
  return device;
}

// Needed because CD-ROM and tape drives can share the disks' numbers. The majors in the first
// group are settled by /proc/ide, some others are accepted by number, and the rest are probed.
bool is_disk(int device, const KernelEntry& entry) {
  struct stat status;
  if (fstat(device, &status) != 0 || !S_ISBLK(status.st_mode)) return false;
  switch (entry.major) {
    case 3:
    case 22:
    case 33:
    case 34:
    case 56:
    case 57: {
      std::string media;
      // If the file is missing, `media` stays empty and the device doesn't count as a disk.
      std::ifstream("/proc/ide/" + entry.name + "/media") >> media;
      return media == "disk";
    }
    case 8:
    case 36:
    case 94:
      return true;
  }
  if (entry.major >= 65 && entry.major <= 71) return true;
  cdrom_volctrl volume;  // what no disk has
  if (ioctl(device, CDROMVOLREAD, &volume) == 0) return false;
  // The request has to fail in one of the ways expected of a device that doesn't know it; another
  // error rules the device out.
  return errno == EPERM || errno == EIO || errno == EINVAL || errno == EBADRQC || errno == ENOTTY;
}

template <typename Number>
Number read_number(const Sector& sector, size_t offset) {
  // Copied because table entries begin at offsets such as 446 + 8 = 454, which aren't aligned for
  // a 32-bit read. The bytes are taken in the machine's own order.
  Number number;
  std::memcpy(&number, &sector[offset], sizeof number);
  return number;
}

/// An entry of a DOS table.
struct Entry {
  uint8_t type;
  uint32_t start, size;

  Entry(const Sector& sector, size_t offset)
      : type(sector[offset + 4]),
        start(read_number<uint32_t>(sector, offset + 8)),
        size(read_number<uint32_t>(sector, offset + 12)) {}
  bool is_used() const { return type != 0 && size != 0; }
  bool is_extended() const { return type == 0x05 || type == 0x0F || type == 0x85; }
};
constexpr size_t TABLE = 446, ENTRY = 16;

bool is_signed(const Sector& sector) { return sector[510] == 0x55 && sector[511] == 0xAA; }

/// Adds a disk's partitions to the list.
class TableReader {
 public:
  TableReader(int device, const KernelEntry& disk, const DiskNumbers& numbers,
              const std::vector<KernelEntry>& kernel_entries, std::vector<Partition>& partitions)
      : device_(device),
        disk_(disk),
        numbers_(numbers),
        kernel_entries_(kernel_entries),
        partitions_(partitions) {}

  /// The name of the disk's kind of table; empty for an unknown one.
  std::string Read() {
    // The DOS signature is tried first, and the OSF label is looked for only when it is absent.
    // Partitions are added along the way, so by the time the name is returned the list is filled.
    Sector first;
    if (!ReadSector(0, first)) return "";
    if (ReadDos(first)) return "msdos";
    return ReadOsf(first) ? "osf" : "";
  }

 private:
  bool ReadSector(uint64_t number, Sector& sector) const {
    const ssize_t read =
        pread(device_, sector.data(), sector.size(), static_cast<off_t>(number * sector.size()));
    if (read == static_cast<ssize_t>(sector.size())) return true;
    // A short read leaves errno untouched, so it is set here for the message and for the test
    // below.
    if (read >= 0) errno = EIO;
    // An I/O error in sector 0 stays quiet: a drive without a readable medium ends up there, and
    // its table is then simply unknown.
    if (errno != EIO || number != 0)
      std::fprintf(stderr, "partitions: error reading sector %lu: %s\n", number,
                   std::strerror(errno));
    return false;
  }

  /// The kernel's name for it. Without one, the partition is left out.
  void Add(unsigned number, uint32_t type, uint64_t sectors) {
    const std::string disk = "/dev/" + disk_.name;
    // Past the step, the minor would belong to the next disk: with step 16, partition 16 of the
    // disk at minor 0 is minor 16, the second disk itself.
    if (number >= numbers_.step) {
      syslog(LOG_WARNING, "disk %s partition %u is not supported (no such device)", disk.c_str(),
             number);
      return;
    }
    const auto entry = std::find_if(
        kernel_entries_.begin(), kernel_entries_.end(), [&](const KernelEntry& candidate) {
          return candidate.major == disk_.major && candidate.minor == disk_.minor + number;
        });
    if (entry == kernel_entries_.end()) {
      syslog(LOG_WARNING, "no device name for disk %s partition %u (skipped)", disk.c_str(),
             number);
      return;
    }
    // Tables count sectors of 512 bytes, so half of that number is the size in KiB.
    partitions_.push_back({"/dev/" + entry->name, type, sectors / 2, disk, {}});
  }

  bool ReadDos(const Sector& first) {
    if (!is_signed(first)) return false;
    for (unsigned i = 0; i < 4; ++i) {
      const Entry entry(first, TABLE + i * ENTRY);
      if (!entry.is_used()) continue;
      // The slot decides the number, even when earlier slots are empty: a lone entry in the third
      // slot is partition 3. The extended partition itself is listed too, before those inside it.
      Add(i + 1, entry.type, entry.size);
      if (entry.is_extended()) ReadExtended(entry);
      if (entry.type == 0xA5) ReadBsd(entry);
      if (entry.type == 0x82) ReadSolaris(entry);
    }
    if (read_number<uint16_t>(first, 252) == 0x55AA) {  // a table with 12 more, downwards
      // Runs from offset 430 down to 254, which makes 12 slots. `next_` advances for unused slots
      // as well, so here too a number stands for a place in the table.
      for (size_t offset = TABLE - ENTRY; offset >= 254; offset -= ENTRY, ++next_) {
        const Entry entry(first, offset);
        if (entry.is_used()) Add(next_, entry.type, entry.size);
      }
    }
    return true;
  }

  /// Each record of the chain has partitions and says where the next record is.
  void ReadExtended(const Entry& whole) {
    std::set<uint64_t> seen;
    Sector record;
    // insert reports a sector that was visited before, which ends the walk when a damaged chain
    // points back to itself.
    for (uint64_t place = whole.start; seen.insert(place).second;) {
      if (!ReadSector(place, record) || !is_signed(record)) return;
      const Entry* next = nullptr;
      const Entry entries[] = {{record, TABLE},
                               {record, TABLE + ENTRY},
                               {record, TABLE + 2 * ENTRY},
                               {record, TABLE + 3 * ENTRY}};
      for (const Entry& entry : entries) {
        if (!entry.is_used()) continue;
        if (entry.is_extended()) {
          // The first link wins. It is followed only after the loop, so the partitions of this
          // record get their numbers before those of the next.
          if (!next) next = &entry;
          continue;
        }
        // Data partitions count from their own record. The first two slots are taken as they are,
        // while the last two must lie within the extended partition, since they may hold
        // leftovers.
        const uint64_t start = place + entry.start;
        const bool lies_inside =
            start >= whole.start && start + entry.size <= uint64_t{whole.start} + whole.size;
        if (&entry < entries + 2 || lies_inside) Add(next_++, entry.type, entry.size);
      }
      if (!next) return;
      // Links count from the start of the whole extended partition, not from the current record.
      // With the whole at 1000, links of 5000 and then 9000 lead to sectors 6000 and 10000.
      place = uint64_t{whole.start} + next->start;
    }
  }

  void ReadBsd(const Entry& slice) {
    Sector label;
    if (!ReadSector(uint64_t{slice.start} + 1, label) ||
        read_number<uint32_t>(label, 0) != BSD_MAGIC)
      return;
    for (size_t i = 0; i < 9; ++i) {
      const size_t offset = 148 + i * 16;
      const uint8_t type = label[offset + 12];
      // Continues the numbering of the logical partitions, so the result depends on which slots of
      // the DOS table came before this one. Unused entries take no number, unlike in ReadDos's
      // table of 12.
      if (type != 0) Add(next_++, BSD_TAG | type, read_number<uint32_t>(label, offset));
    }
  }

  void ReadSolaris(const Entry& slice) {
    Sector label;
    // The label is in the second sector of the slice. Sanity value and version must both match
    // before the offsets below mean anything.
    if (!ReadSector(uint64_t{slice.start} + 1, label) ||
        read_number<uint32_t>(label, 12) != SOLARIS_SANITY || read_number<uint32_t>(label, 16) != 1)
      return;
    for (size_t i = 0; i < 8; ++i) {
      const size_t offset = 72 + i * 12;
      const auto tag = read_number<uint16_t>(label, offset);
      if (tag != 0) Add(next_++, SOLARIS_TAG | tag, read_number<uint32_t>(label, offset + 8));
    }
  }

  bool ReadOsf(const Sector& first) {
    constexpr size_t LABEL = 64, PARTITIONS = LABEL + 148;
    if (read_number<uint32_t>(first, LABEL) != BSD_MAGIC ||
        read_number<uint32_t>(first, LABEL + 132) != BSD_MAGIC)
      return false;
    // The count comes from the disk, so it is capped at what fits in the sector: (512 - 212) / 16
    // = 18 entries.
    const size_t count = std::min<size_t>(read_number<uint16_t>(first, LABEL + 138),
                                          (first.size() - PARTITIONS) / 16);
    for (size_t i = 0; i < count; ++i) {
      const size_t offset = PARTITIONS + i * 16;
      const uint8_t type = first[offset + 12];
      const auto size = read_number<uint32_t>(first, offset);
      // Numbered by slot, so empty entries leave gaps and `next_` plays no part.
      if (type != 0 && size != 0) Add(static_cast<unsigned>(i) + 1, OSF_TAG | type, size);
    }
    return true;
  }

  const int device_;
  // These references must outlive the reader; scan_partitions keeps their targets alive while it
  // runs.
  const KernelEntry& disk_;
  const DiskNumbers& numbers_;
  const std::vector<KernelEntry>& kernel_entries_;
  std::vector<Partition>& partitions_;
  unsigned next_ = 5;  ///< the number of the next logical partition
};

// The pointer goes into the vector, so it is valid only until the next partition is appended.
Partition* find_partition(Scan& scan, const std::string& device) {
  const auto found =
      std::find_if(scan.partitions.begin(), scan.partitions.end(),
                   [&](const Partition& partition) { return partition.device == device; });
  return found == scan.partitions.end() ? nullptr : &*found;
}

uint32_t type_of_mount(const mntent& mount) {
  static constexpr struct {
    const char* name;
    uint32_t index, type;
  } TYPES[] = {{"ext2", 0, 0x83}, {"swap", 2, 0}, {"msdos", 3, 0x06}, {"minix", 4, 0x81},
               {"affs", 5, 0},    {"hfs", 6, 0},  {"adfs", 7, 0},     {"nfs", 8, NFS_TAG}};
  const bool is_loop =
      std::strncmp(mount.mnt_fsname, "/dev/loop", 9) == 0 || hasmntopt(&mount, "loop") != nullptr;
  for (const auto& type : TYPES) {
    // A minix file system gives 0x81 on a partition but LOOP_TAG | 4 on a loop device. An unlisted
    // one gives 0, or LOOP_TAG | 9 on a loop device.
    if (std::strcmp(type.name, mount.mnt_type) == 0)
      return is_loop ? LOOP_TAG | type.index : type.type;
  }
  return is_loop ? LOOP_TAG | 9 : 0;
}

void read_mounts(Scan& scan) {
  std::FILE* const mounts = setmntent("/proc/mounts", "r");
  if (!mounts) return;
  while (const mntent* mount = getmntent(mounts)) {
    const std::string type = mount->mnt_type, folder = mount->mnt_dir;
    // The root file system is passed over, so a partition mounted at "/" doesn't get "/" as its
    // `mounted_at`.
    if (type == "proc" || type == "devfs" || type == "devpts" || folder == "/") continue;
    Partition* partition = find_partition(scan, mount->mnt_fsname);
    if (!partition) {
      scan.partitions.push_back({mount->mnt_fsname, type_of_mount(*mount), 0, {}, {}});
      // push_back may move the elements, so the pointer is taken afresh from the end. For a source
      // mounted more than once, the last folder stays.
      partition = &scan.partitions.back();
    }
    partition->mounted_at = folder;
  }
  endmntent(mounts);
}

void read_swaps(Scan& scan) {
  std::ifstream swaps("/proc/swaps");
  for (std::string line; std::getline(swaps, line);) {
    // The first word of a line is the device. The heading passes through as well, but its first
    // word isn't a device name and normally finds nothing.
    if (Partition* partition = find_partition(scan, line.substr(0, line.find_first_of(" \t"))))
      partition->is_swap = true;
  }
}

}  // namespace

bool Scan::has_disk(const std::string& device) const {
  return std::any_of(disks.begin(), disks.end(),
                     [&](const Disk& disk) { return disk.device == device; });
}

Scan scan_partitions() {
  Scan scan;
  const std::vector<KernelEntry> entries = read_kernel_entries();
  for (const KernelEntry& entry : entries) {
    const DiskNumbers* const numbers = find_numbers(entry);
    if (!numbers) continue;
    const std::string path = "/dev/" + entry.name;
    const int device = open_device(path);
    if (device < 0) continue;
    if (is_disk(device, entry)) {
      uint64_t bytes = 0;
      if (ioctl(device, BLKGETSIZE64, &bytes) != 0) bytes = 0;
      TableReader reader(device, entry, *numbers, entries, scan.partitions);
      // Read runs while the Disk is being built and appends to scan.partitions, a different vector
      // from the one that grows here. It must come before the close below, as the reader only
      // borrows the descriptor.
      scan.disks.push_back({path, bytes / 1024, reader.Read()});
    }
    close(device);
  }
  read_mounts(scan);
  // After the mounts, so that entries which read_mounts appended can be marked too. Swap areas
  // that aren't in the list, such as swap files, are ignored.
  read_swaps(scan);
  return scan;
}

// Writes a configuration for the boot loader: the kernel, and a menu entry for every other system
// that it finds on the disks.

#include <fcntl.h>
#include <libintl.h>
#include <sys/stat.h>
#include <syslog.h>
#include <unistd.h>

#include <cerrno>
#include <clocale>
#include <cstdio>
#include <cstring>
#include <string>
#include <vector>

#include "system/bootscribe/partitions.h"

namespace {

// A relative path: the chmod at the end of main looks for it in the working directory, while the
// text itself goes to standard output.
constexpr char TEMPLATE[] = "lilo.conf.template";  // where the caller puts our output
constexpr size_t MOST_SYSTEMS = 20;                // what the boot menu has room for

// Compared as prefixes, so "/dev/sd" admits a whole disk such as /dev/sda as well as a partition
// such as /dev/sda3.
constexpr const char* BOOT_DEVICES[] = {"/dev/hd",     "/dev/sd",      "/dev/rd/c",   "/dev/ida/c",
                                        "/dev/i2o/hd", "/dev/cciss/c", "/dev/ataraid"};

struct OtherSystem {
  std::string device, label;
};

// Compares the whole 32-bit value. A type with a tag in its upper bytes therefore matches no row
// and becomes "Other", and so does 0, which a mount of an unlisted file system gets.
const char* label_of(uint32_t type) {
  constexpr struct {
    uint32_t type;
    const char* label;
  } KNOWN[] = {{0x01, "DOS"},   {0x04, "Win/DOS"}, {0x06, "Win/DOS"},
               {0x07, "WinNT"}, {0x0B, "Windows"}, {0x0C, "Windows"},
               {0x41, "Minix"}, {0x81, "Minix"},   {0x83, "Linux"}};
  for (const auto& known : KNOWN) {
    if (type == known.type) return known.label;
  }
  return "Other";
}

// Looks for the boot signature in bytes 510 and 511. Whatever can't be opened or is too short
// counts as not bootable, so a mount source that is a directory is dropped here without a message.
bool can_boot(const std::string& device) {
  if (device[0] != '/') return false;  // a mount without one
  // O_NONBLOCK because the path may come from the mount list and needn't be a disk: opening a
  // FIFO, for instance, would otherwise wait for a writer.
  const int file = open(device.c_str(), O_RDONLY | O_NONBLOCK | O_CLOEXEC);
  if (file < 0) return false;
  unsigned char signature[2] = {};
  const bool read = pread(file, signature, 2, 510) == 2;
  close(file);
  return read && signature[0] == 0x55 && signature[1] == 0xAA;
}

// Keeps the order of the scan, which becomes the order of the menu. The root partition is
// recognised by its name alone, so `root` has to be spelled as the scan spells it, "/dev/" and the
// kernel's name.
std::vector<OtherSystem> find_systems(const Scan& scan, const std::string& root) {
  std::vector<OtherSystem> systems;
  for (const Partition& partition : scan.partitions) {
    if (partition.device == root || partition.type == 0x05 || partition.type == 0x0F ||
        !can_boot(partition.device))
      continue;
    std::fprintf(stderr, "part: %s, typ: %i\n", partition.device.c_str(),
                 static_cast<int>(partition.type));
    // Tested after can_boot, so only partitions that would have had an entry are reported: the
    // first 20 go in, and the 21st and later ones each get a message.
    if (systems.size() == MOST_SYSTEMS) {
      std::fprintf(stderr, "%s: the boot menu is full\n", partition.device.c_str());
      continue;
    }
    // /dev/hda1 of type 0x06 becomes "Win/DOS(hda1)". The device name keeps labels apart when
    // several partitions have the same type.
    const std::string name = partition.device.substr(partition.device.rfind('/') + 1);
    systems.push_back({partition.device, std::string(label_of(partition.type)) + "(" + name + ")"});
  }
  return systems;
}

/// The first of the disks from "a" to "k"; empty when there is none.
std::string first_disk(const Scan& scan, const std::string& kind) {
  for (char letter = 'a'; letter <= 'k'; ++letter) {
    if (scan.has_disk(kind + letter)) return kind + letter;
  }
  return "";
}

struct Configuration {
  std::string boot_device, root_device, append, kernel, image_option;
  std::string mapped_disk;  ///< the BIOS's first one; empty: as the boot loader thinks
  std::vector<OtherSystem> systems;
};

void write_head(const Configuration& configuration) {
  std::printf(
      "# /etc/lilo.conf - configuration of the boot loader.\n"
      "# See lilo(8) and lilo.conf(5).\n"
      "\n"
      "# +---------------------------------------------------------------+\n"
      "# |  After each change of this file, run `lilo` as the superuser. |\n"
      "# |  Until then the computer starts as it did before.             |\n"
      "# +---------------------------------------------------------------+\n"
      "\n"
      "# Disks of more than 1024 cylinders.\n"
      "lba32\n"
      "\n"
      "# Which disk the BIOS starts from, where it isn't the first one.\n");
  // Without a mapping the lines are written as commented examples, so the section stays in the
  // file for whoever edits it later.
  if (configuration.mapped_disk.empty()) {
    std::printf("#disk=/dev/hde\n#    bios=0x81\n#disk=/dev/sda\n#    bios=0x80\n");
  } else {
    std::printf("disk=%s\nbios=0x80\n", configuration.mapped_disk.c_str());
  }
  std::printf(
      "\n"
      "# Where the boot loader is installed, and the system's own partition.\n"
      "boot=%s\n"
      "root=%s\n"
      "\n"
      "# Reads several sectors at a time: quicker, but not with every BIOS.\n"
      "#compact\n"
      "\n"
      "install=/boot/boot-menu.b\n"
      "map=/boot/map\n"
      "\n"
      "# Asks for a password before a system marked \"restricted\" starts with other options. "
      "Only\n"
      "# the superuser may be able to read this file then.\n"
      "#password=example\n"
      "\n"
      "# How long it waits for a key, in tenths of a second.\n"
      "delay=20\n"
      "#message=/boot/bootmess.txt\n"
      "\n",
      configuration.boot_device.c_str(), configuration.root_device.c_str());
}

void write_systems(const Configuration& configuration) {
  std::printf("# Asks which system to start.\n");
  // With no other system there is nothing to choose, and the short delay from write_head applies.
  // Otherwise the menu waits 150 tenths of a second, that is 15 seconds.
  if (!configuration.systems.empty()) std::printf("prompt\ntimeout=150\n");
  std::printf(
      "#\tprompt\n#\tsingle-key\n#\tdelay=100\n#\ttimeout=100\n"
      "\n"
      "# Options for the kernel.\n"
      "#append=\"\"\n");
  // An empty option string leaves just the commented line above as a sample.
  if (!configuration.append.empty()) std::printf("append=\"%s\"\n", configuration.append.c_str());
  // "default" must name a label that exists, so it changes together with the first image's label.
  // The extra option gets a line of its own inside that image's section. "optional" lets lilo pass
  // over the old kernel when its file is absent.
  std::printf(
      "\n"
      "# What starts when nobody chooses.\n"
      "default=Linux\n"
      "\n"
      "image=%s\n\tlabel=Linux\n\t%s\n\tread-only\n#\trestricted\n#\talias=1\n"
      "\n"
      "image=/vmlinuz.old\n\tlabel=LinuxOLD\n\tread-only\n\toptional\n#\trestricted\n#\talias=2\n"
      "\n"
      "# Another system looks like this:\n"
      "# other=/dev/hda4\n#\tlabel=HURD\n#\trestricted\n#\talias=3\n"
      "\n",
      configuration.kernel.c_str(), configuration.image_option.c_str());
  for (const OtherSystem& system : configuration.systems)
    std::printf("other=%s\n  label=\"%s\"\n\n", system.device.c_str(), system.label.c_str());
}

}  // namespace

int main(int argc, char** argv) {
  std::setlocale(LC_ALL, "");
  textdomain("bootscribe");
  // argv[0] counts too: four arguments are required, and the fifth may be missing.
  if (argc < 5) {
    std::fputs(gettext("Usage: bootscribe BootDeviceOrMBR RootDevice AppendOpts KernelImage "
                       "[miscOptions] \n"
                       "Purpose: generate a lilo.conf.template file scanning all partitions\n"
                       "and putting the bootable into the lilo menu.\n"
                       "miscOptions are added to the primary boot image profile, eg.:\n"
                       "initrd=/path/to/the/initrd-image\n"),
               stderr);
    return 255;
  }
  // The values follow the order of the fields in Configuration, so reordering those fields would
  // silently swap the arguments.
  Configuration configuration{argv[1], argv[2], argv[3], argv[4], argc > 5 ? argv[5] : "", {}, {}};
  const std::string& boot = configuration.boot_device;
  const Scan scan = scan_partitions();

  bool is_known = false;
  for (const char* start : BOOT_DEVICES) is_known |= boot.starts_with(start);
  if (!is_known) return 1;
  struct stat status;
  // stat follows symbolic links, so a link to a block device is accepted, but a plain file that
  // happens to lie under /dev isn't.
  if (stat(boot.c_str(), &status) != 0 || !S_ISBLK(status.st_mode)) {
    std::fprintf(stderr, "%s\n", gettext("Invalid Boot Disk"));
    std::fprintf(stderr,
                 gettext("There is no block device '%s'.  You need to try this step again with "
                         "different choices, or perhaps make the device by hand."),
                 boot.c_str());
    std::fputc('\n', stderr);
    return 1;
  }

  const std::string ide = first_disk(scan, "/dev/hd");
  // With /dev/hde as the only disk, it is mapped to 0x80. With /dev/hda or a SCSI disk present
  // nothing is mapped, and with no IDE disk `ide` is empty, which also means no mapping.
  if (first_disk(scan, "/dev/sd").empty() && ide != "/dev/hda" && !boot.starts_with("/dev/ataraid"))
    configuration.mapped_disk = ide;
  configuration.systems = find_systems(scan, configuration.root_device);

  openlog("installer", LOG_PID, LOG_USER);
  syslog(LOG_INFO, "writing lilo.conf with boot of '%s' and root of '%s'%s", boot.c_str(),
         configuration.root_device.c_str(),
         configuration.mapped_disk.empty() ? "" : " and device mapping");

  write_head(configuration);
  write_systems(configuration);
  // Output is buffered, so a full disk may show only at the flush or the close. Without these
  // checks a truncated configuration would end with status 0.
  if (std::fflush(stdout) != 0 || std::ferror(stdout) || std::fclose(stdout) != 0) {
    std::fprintf(stderr, "bootscribe: %s\n", std::strerror(errno));
    return 1;
  }
  // Takes access from other users, since the file may come to hold a password. ENOENT is no error,
  // because the caller may have sent the output elsewhere.
  if (chmod(TEMPLATE, 0640) != 0 && errno != ENOENT) {
    std::perror(TEMPLATE);
    return 1;
  }
}

// /dev/fb0 and /dev/tty0: a screen without a card, and its consoles.
//
// FRAMEBUFFER=WIDTHxHEIGHTxDEPTH:FILE keeps the pixels in a file; without it there is a screen of
// 640x480 that nobody sees. FOREGROUND_CONSOLE is the console in front, from 1.

#include <fcntl.h>
#include <linux/fb.h>
#include <sys/eventfd.h>
#include <sys/ioctl.h>
#include <sys/mman.h>
#include <termios.h>
#include <unistd.h>

#include <cerrno>
#include <cstdio>
#include <cstdlib>

#include "hardware/device.h"

namespace {

/// One whose program doesn't wait for it.
class PlainDevice : public Device {
 public:
  explicit PlainDevice(int descriptor) : descriptor_(descriptor) {}
  int descriptor() const override { return descriptor_; }
  ssize_t Write(const void*, size_t) override { return -EINVAL; }
  ssize_t Read(void*, size_t) override { return -EINVAL; }
  // A wait of 0 keeps ppoll() from sleeping on this device, and Ready() then echoes back whatever
  // events were asked for.
  int Prepare(short, pollfd (&)[2]) override { return 0; }
  short Ready(short events, const pollfd (&)[2]) override { return events; }

 private:
  const int descriptor_;
};

struct Format {
  unsigned width = 640, height = 480, depth = 32;
  // Rows follow each other without padding: 640 pixels of 32 bits make 2560 bytes.
  unsigned line_length() const { return width * depth / 8; }
};

class Framebuffer : public PlainDevice {
 public:
  Framebuffer(int descriptor, const Format& format) : PlainDevice(descriptor), format_(format) {}

  // Two queries are answered. Each clears the whole record first, so fields that are not set here
  // reach the program as 0.
  int Control(unsigned long command, void* record) override {
    if (command == FBIOGET_FSCREENINFO) {
      auto& fixed = *static_cast<fb_fix_screeninfo*>(record);
      fixed = {};
      fixed.line_length = format_.line_length();
      // The same product as the file size set in OpenFramebuffer(), so a mapping of this length
      // stays within the file. The defaults give 2560 * 480 = 1228800 bytes.
      fixed.smem_len = format_.line_length() * format_.height;
      return 0;
    }
    if (command != FBIOGET_VSCREENINFO) return -ENOTTY;
    auto& variable = *static_cast<fb_var_screeninfo*>(record);
    variable = {};
    variable.xres = format_.width;
    variable.yres = format_.height;
    variable.bits_per_pixel = format_.depth;
    // Each triple is offset, length and msb_right. Depth 16 is 5-6-5 with red in the top bits; any
    // other depth is described as 8-8-8 with red from bit 16.
    if (format_.depth == 16) {
      variable.red = {11, 5, 0};
      variable.green = {5, 6, 0};
      variable.blue = {0, 5, 0};
    } else {
      variable.red = {16, 8, 0};
      variable.green = {8, 8, 0};
      variable.blue = {0, 8, 0};
    }
    return 0;
  }

 private:
  const Format format_;
};

class Console : public PlainDevice {
 public:
  Console() : PlainDevice(eventfd(0, EFD_CLOEXEC)) {}

  int Control(unsigned long command, void* record) override {
    constexpr char FOREGROUND = 12;
    // TIOCLINUX carries its subcommand in the first byte of the record, which is read only once
    // the command has matched.
    if (command != TIOCLINUX || *static_cast<char*>(record) != FOREGROUND) return -ENOTTY;
    const char* const console = std::getenv("FOREGROUND_CONSOLE");
    // The answer is the result of ioctl() itself, not something stored in the record. The variable
    // counts from 1 and the kernel's answer from 0, so "3" gives 2.
    return console ? std::atoi(console) - 1 : 0;
  }
};

}  // namespace

std::unique_ptr<Device> OpenFramebuffer(int) {
  Format format;
  char file[4096] = "";
  int descriptor;
  if (const char* setting = std::getenv("FRAMEBUFFER")) {
    // All four parts must be there, as in 800x600x16:/tmp/screen. The width of 4095 leaves space
    // for the final zero in `file`, and %s ends at white space, so the path can't contain any.
    if (std::sscanf(setting, "%ux%ux%u:%4095s", &format.width, &format.height, &format.depth,
                    file) != 4) {
      errno = EINVAL;
      return nullptr;
    }
    descriptor = ::open(file, O_RDWR | O_CREAT | O_TRUNC | O_CLOEXEC, 0644);
  } else {
    descriptor = memfd_create("framebuffer", MFD_CLOEXEC);
  }
  // Growing the emptied file fills it with zeros, so the screen starts black. The cast to off_t
  // comes before the multiplication, so that the product isn't formed in unsigned.
  if (descriptor < 0 || ftruncate(descriptor, off_t{format.line_length()} * format.height) != 0)
    return nullptr;
  return std::make_unique<Framebuffer>(descriptor, format);
}

std::unique_ptr<Device> OpenConsole(int) { return std::make_unique<Console>(); }

// Defragments an unmounted Minix file system in place, and shows the device meanwhile.

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <memory>
#include <optional>
#include <string>
#include <system_error>

#include "basics/number_text.h"
#include "basics/standard_descriptors.h"
#include "system/blocksettle/failure.h"
#include "system/blocksettle/screen.h"
#include "system/blocksettle/settle.h"

namespace {

// Set first thing in `main`, because `usage` and the error messages print it.
const char* program_name;

[[noreturn]] void usage() {
  std::fprintf(stderr,
               "Usage: %s [-Vdrsv] [-i inode-list] [-b bad-inode] [-p pool-size] /dev/name\n"
               "  -V : print full version information\n"
               "  -d : debugging mode\n"
               "  -r : read_only (testing) mode (implies -s)\n"
               "  -s : show summary information\n"
               "  -v : verbose (-vv is even more so)\n"
               "  -n : runs without a picture\n"
               "Make a backup first: a power cut in the middle mixes files up.\n",
               program_name);
  std::exit(1);
}

// Reads `optarg`, so it belongs right behind a getopt call that has met an option with a value.
// Text that isn't a number ends the program through `usage`.
int64_t read_argument() {
  const auto number = ReadNumber<int64_t>(optarg);
  if (!number) usage();
  return *number;
}

// Takes the place of a Screen when no picture is wanted, and turns messages, warnings and tables
// alike into lines on standard output. Each line is flushed at once, so that progress shows up
// even through a pipe.
class Lines : public Display {
 public:
  void progress(const std::string& line) override {
    std::puts(line.c_str());
    std::fflush(stdout);
  }
  void warn(const std::string& line) override { progress(line); }
  void table(const std::string& title, const std::vector<std::string>& lines) override {
    if (!title.empty()) progress(title);
    for (const std::string& line : lines) progress(line);
  }
};

/// "-" is standard input.
std::string read_list(const std::string& path) {
  std::FILE* const file = path == "-" ? stdin : std::fopen(path.c_str(), "r");
  std::string text;
  char part[4096];
  // A file that didn't open skips the loop and is reported below, together with a failed read.
  for (size_t size; file && (size = std::fread(part, 1, sizeof part, file)) > 0;)
    text.append(part, size);
  if (!file || std::ferror(file)) throw Failure{"unable to open '" + path + "'"};
  if (file != stdin) std::fclose(file);
  return text;
}

/// Keys come from the terminal, even if a list came through standard input.
void take_keys_from_terminal() {
  // `dup2` puts the terminal in the place of descriptor 0, which `Screen` polls for keys. Without
  // a terminal the old standard input stays.
  const int terminal = open("/dev/tty", O_RDWR | O_CLOEXEC);
  if (terminal < 0) return;
  dup2(terminal, STDIN_FILENO);
  close(terminal);
}

/// Answers nothing when somebody else has it.
std::unique_ptr<File> open_device(const char* path, bool is_read_only) try {
  // A test run makes do with a plain read-only descriptor. The handler below covers both ways of
  // opening, and sets EBUSY apart because `run` has its own message and exit status for it.
  if (is_read_only) return std::make_unique<File>("opening", path, O_RDONLY);
  return std::make_unique<OwnDevice>(path);
} catch (const std::system_error& error) {
  if (error.code().value() == EBUSY) return nullptr;
  throw Failure{"unable to open '" + std::string(path) + "'"};
}

/// An image in a file may have holes, for which the disk has no room when they are written to.
void fill_holes(const File& image, uint64_t size) {
  struct stat status;
  // Block devices return here, as does a descriptor whose status can't be had.
  if (fstat(image.descriptor(), &status) != 0 || !S_ISREG(status.st_mode)) return;
  // posix_fallocate returns its error number instead of setting errno. It keeps the data that is
  // there, and lengthens a file that ends before `size`.
  if (const int error = posix_fallocate(image.descriptor(), 0, static_cast<off_t>(size)))
    throw Failure{std::string("unable to fill the holes of the image: ") + std::strerror(error)};
}

// Answers the exit status: 0 for success, 1 after read or write errors, 2 for a device in use. The
// plan is made before the image is filled up or a table is written, so a Failure in planning comes
// while the file system is unchanged.
int run(const char* path, const Settings& settings, bool shows_picture, Signals& signals) {
  const auto device = open_device(path, settings.is_read_only);
  if (!device) {
    std::fprintf(stderr, "Cannot work on a mounted device: %s\n", path);
    return 2;
  }
  FileSystem files(*device);

  std::unique_ptr<Display> display;
  Screen* screen = nullptr;
  if (shows_picture) {
    // `display` owns the object; the bare pointer is for `wait_for_key` and stays null without a
    // picture.
    display.reset(screen = new Screen(files.zones(), signals));
  } else {
    display = std::make_unique<Lines>();
  }
  const Relocation relocation = make_plan(files, settings, *display);
  if (!settings.is_read_only) {
    fill_holes(*device, uint64_t{BLOCK_SIZE} * files.zones());
    // From here on signals have to wait, because a move that stops halfway leaves files mixed up.
    // A test run moves nothing and needs no such step.
    signals.hold();
  }
  const int errors = carry_out(relocation, files, *device, settings, *display);
  if (screen) screen->wait_for_key();
  return errors == 0 ? 0 : 1;
}

}  // namespace

int main(int argc, char** argv) {
  program_name = argv[0];
  OpenStandardDescriptors();

  Settings settings;
  bool shows_picture = true, shows_version = false;
  std::optional<std::string> list;
  // Turns getopt's own messages off; an unknown option or a missing value ends in `usage`.
  opterr = 0;
  for (int option; (option = getopt(argc, argv, "nvVrsp:b:i:d")) != -1;) {
    switch (option) {
      case 'V':
        shows_version = true;
        break;
      case 'd':
        settings.shows_steps = true;
        shows_picture = false;
        break;
      case 'r':
        settings.is_read_only = settings.shows_summary = true;
        break;
      case 's':
        settings.shows_summary = true;
        break;
      case 'v':
        ++settings.verbose;
        break;
      case 'n':
        shows_picture = false;
        break;
      case 'p':
        settings.pool_size = read_argument();
        break;
      case 'b':
        settings.bad_inode = read_argument();
        break;
      case 'i':
        list = optarg;
        break;
      default:
        usage();
    }
  }
  // `-V` alone is a complete call, but with a device the work goes on after the version.
  if (shows_version) {
    std::puts("Blocksettle 1.0\nRCS version 1.0");
    if (optind == argc) return 0;
  }
  if (optind + 1 != argc) usage();
  // Gives the picture messages and figures to show. With an explicit `-v` the summary still
  // depends on `-s`.
  if (shows_picture && settings.verbose == 0) {
    settings.verbose = 1;
    settings.shows_summary = true;
  }

  const char* const path = argv[optind];
  // Declared outside the `try`, so that it outlives the Screen that refers to it. The Screen is
  // destroyed before a handler runs, so the messages below appear on a restored terminal.
  Signals signals;
  try {
    if (list) settings.priorities = read_list(*list);
    // Has to follow the reading of the list, since it replaces standard input.
    if (list == "-" && shows_picture) take_keys_from_terminal();
    return run(path, settings, shows_picture, signals);
  } catch (const Failure& failure) {
    if (!failure.detail.empty()) std::fprintf(stderr, "%s\n", failure.detail.c_str());
    std::fprintf(stderr, "%s (%s): %s\n", program_name, path, failure.message.c_str());
  } catch (const std::bad_alloc&) {
    std::fprintf(stderr, "%s (%s): Out of memory\n", program_name, path);
  } catch (const Screen::Interrupted&) {  // `signals` ends the program
  }
  return 1;
}

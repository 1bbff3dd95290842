/*
 * Reads and writes bare samples, in a named file or through the process's standard streams. open()
 * lets standard_stream() tell which, prepares `file_`, works out the length and only then opens
 * the base class, which does the transfers.
 */
#include "formats/audioio-raw.h"

#include "base/vmr-fileio-stream.h"
#include "base/vmr-logger.h"

namespace {
constexpr char kSection[] = "AUDIOIO-RAW: ";
constexpr MODULE_LOG Log("audioio-raw");
}  // namespace

RAWFILE::RAWFILE(const std::string& file_name) {
  set_label(file_name);
  set_parameter(2, "0");
}

RAWFILE::~RAWFILE() {
  if (is_open()) close();
}

/// None when the name is that of a file.
std::FILE* RAWFILE::standard_stream() const {
  const bool is_hyphen = label().starts_with('-');
  if (io_mode() == io_read) return is_hyphen || label() == "stdin" ? stdin : nullptr;
  if (is_hyphen || label() == "stdout") return stdout;
  // Only for io_write: when updating, "stderr" is the name of a file.
  return io_mode() == io_write && label() == "stderr" ? stderr : nullptr;
}

void RAWFILE::open_standard_stream(std::FILE* standard) {
  file_ = std::make_unique<VMR_FILE_IO_STREAM>();
  if (standard == stdin) {
    file_->use_stdin();
  } else if (standard == stderr) {
    file_->use_stderr();
  } else {
    // Goes to stderr, since stdout carries the samples.
    std::fprintf(stderr, "(audioio-raw) Outputting to standard output [%s].\n",
                 io_mode() == io_write ? "w" : "rw");
    file_->use_stdout();
  }
}

void RAWFILE::open() {
  check_format(kSection, *this);
  if (std::FILE* standard = standard_stream()) {
    open_standard_stream(standard);
  } else {
    const bool use_mmap = get_parameter(2) == "1";
    if (io_mode() == io_read && use_mmap)
      Log(VMR_LOGGER::OBJECTS, "using mmap() mode for file access");
    open_file(std::string(kSection) + "Couldn't open file " + label(), "wb", use_mmap);
  }
  // Only whole frames count: 1003 bytes in frames of 4 make 250.
  set_length_in_samples(io_mode() == io_write ? 0 : file_->length() / frame_size());
  AUDIO_IO_SAMPLE_FILE::open();
}

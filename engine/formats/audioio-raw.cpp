#include "formats/audioio-raw.h"

#include <cstdio>

#include "base/vmr-fileio-stream.h"
#include "base/vmr-logger.h"

namespace {
constexpr char kSection[] = "AUDIOIO-RAW: ";
}

RAWFILE::RAWFILE(const std::string& file_name) {
  set_label(file_name);
  set_parameter(2, "0");
}

RAWFILE::~RAWFILE() {
  if (is_open()) close();
}

bool RAWFILE::open_standard_stream() {
  const bool is_hyphen = label().starts_with('-');
  auto stream = std::make_unique<VMR_FILE_IO_STREAM>();
  if (io_mode() == io_read) {
    if (!is_hyphen && label() != "stdin") return false;
    stream->use_stdin();
  } else if (is_hyphen || label() == "stdout") {
    std::fprintf(stderr, "(audioio-raw) Outputting to standard output [%s].\n",
                 io_mode() == io_write ? "w" : "rw");
    stream->use_stdout();
  } else if (io_mode() == io_write && label() == "stderr") {
    stream->use_stderr();
  } else {
    return false;
  }
  file_ = std::move(stream);
  return true;
}

void RAWFILE::open() {
  check_format(kSection, *this);
  if (!open_standard_stream()) {
    const bool use_mmap = get_parameter(2) == "1";
    if (io_mode() == io_read && use_mmap)
      VMR_LOGGER::instance().log_message(VMR_LOGGER::OBJECTS, "audioio-raw",
                                         "using mmap() mode for file access");
    open_file(std::string(kSection) + "Couldn't open file " + label(), "wb", use_mmap);
  }
  set_length_in_samples(file_->length() / frame_size());
  AUDIO_IO_SAMPLE_FILE::open();
}

void RAWFILE::close() {
  close_file();
  AUDIO_IO_SAMPLE_FILE::close();
}

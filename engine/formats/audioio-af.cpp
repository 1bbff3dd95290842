#include "formats/audioio-af.h"

#include <algorithm>

#include "base/hxu_utils.h"
#include "base/vmr-logger.h"

namespace {

void Log(int level, const std::string& text) {
  VMR_LOGGER::instance().log_message(level, "audioio-af", "(audioio-af) " + text);
}

[[noreturn]] void FailToOpen(const std::string& name) {
  throw AUDIO_IO::SETUP_ERROR(AUDIO_IO::SETUP_ERROR::io_mode,
                              "AUDIOIO-AF: Can't open file \"" + name + "\" using libaudiofile.");
}

struct ENDING {
  const char* text;
  int format;
};

/// The first one that the name contains counts.
constexpr ENDING kEndings[] = {
    {".aiffc", AF_FILE_AIFFC}, {".aifc", AF_FILE_AIFFC},  {".aif", AF_FILE_AIFF},
    {".au", AF_FILE_NEXTSND},  {".snd", AF_FILE_NEXTSND},
};

int ContainerFor(const std::string& name) {
  const std::string lowercase = hxu_lowercase(name);
  for (const ENDING& known : kEndings)
    if (lowercase.find(known.text) != lowercase.npos) return known.format;
  Log(VMR_LOGGER::INFO, "Warning! Unknown audio format, using raw format instead.");
  return AF_FILE_RAWDATA;
}

int Coding(const VMR_AUDIO_FORMAT& format) {
  switch (format.sample_coding()) {
    case VMR_AUDIO_FORMAT::sc_unsigned:
      return AF_SAMPFMT_UNSIGNED;
    case VMR_AUDIO_FORMAT::sc_signed:
      return AF_SAMPFMT_TWOSCOMP;
    default:
      return format.bits() == 32 ? AF_SAMPFMT_FLOAT : AF_SAMPFMT_DOUBLE;
  }
}

/// The smallest of the engine's formats that holds all samples of the file.
int MemoryFormat(AFfilehandle file) {
  int coding = 0, width = 0;
  afGetSampleFormat(file, AF_DEFAULT_TRACK, &coding, &width);
  if (coding == AF_SAMPFMT_FLOAT || coding == AF_SAMPFMT_DOUBLE) return VMR_AUDIO_FORMAT::sfmt_f32;
  return width <= 8    ? VMR_AUDIO_FORMAT::sfmt_u8
         : width <= 16 ? VMR_AUDIO_FORMAT::sfmt_s16
                       : VMR_AUDIO_FORMAT::sfmt_s32;
}

}  // namespace

AUDIOFILE_INTERFACE::~AUDIOFILE_INTERFACE() {
  if (is_open()) close();
}

void AUDIOFILE_INTERFACE::open() {
  const std::string name = label() == "audiofile" ? get_parameter(2) : label();
  if (io_mode() == io_readwrite)
    throw SETUP_ERROR(SETUP_ERROR::io_mode, "AUDIOIO-AF: Simultaneous intput/ouput not supported.");
  if (io_mode() == io_read)
    open_for_reading(name);
  else
    open_for_writing(name);
  file_format_ = sample_format();
  // The library would otherwise deliver 24 bits in 4 bytes, and other formats that we don't have.
  set_sample_format(MemoryFormat(file_));
  afSetVirtualSampleFormat(file_, AF_DEFAULT_TRACK, Coding(*this), bits());
  afSetVirtualByteOrder(file_, AF_DEFAULT_TRACK, AF_BYTEORDER_LITTLEENDIAN);
  Log(VMR_LOGGER::OBJECTS,
      "afFileformat: " + hxu_number_to_string(afGetFileFormat(file_, nullptr)) + ".");
  AUDIO_IO_BUFFERED::open();
}

void AUDIOFILE_INTERFACE::open_for_reading(const std::string& name) {
  Log(VMR_LOGGER::INFO, "Using audiofile library to open file \"" + name + "\" for reading.");
  file_ = afOpenFile(name.c_str(), "r", AF_NULL_FILESETUP);
  if (file_ == AF_NULL_FILEHANDLE) FailToOpen(name);
  set_samples_per_second(static_cast<int>(afGetRate(file_, AF_DEFAULT_TRACK)));
  set_channels(afGetChannels(file_, AF_DEFAULT_TRACK));
  set_length_in_samples(afGetFrameCount(file_, AF_DEFAULT_TRACK));
}

void AUDIOFILE_INTERFACE::open_for_writing(const std::string& name) {
  Log(VMR_LOGGER::INFO, "Using audiofile library to open file \"" + name + "\" for writing.");
  const AFfilesetup setup = afNewFileSetup();
  afInitFileFormat(setup, ContainerFor(name));
  afInitChannels(setup, AF_DEFAULT_TRACK, channels());
  afInitSampleFormat(setup, AF_DEFAULT_TRACK, Coding(*this), bits());
  afInitRate(setup, AF_DEFAULT_TRACK, samples_per_second());
  file_ = afOpenFile(name.c_str(), "w", setup);
  afFreeFileSetup(setup);
  if (file_ == AF_NULL_FILEHANDLE) FailToOpen(name);
}

void AUDIOFILE_INTERFACE::close() {
  if (afCloseFile(file_) != 0)
    Log(VMR_LOGGER::ERROR, "Unable to write all of \"" + label() + "\".");
  file_ = AF_NULL_FILEHANDLE;
  // The next file is to have the format that this one was asked for.
  if (io_mode() == io_write) set_sample_format(file_format_);
  AUDIO_IO_BUFFERED::close();
}

void AUDIOFILE_INTERFACE::seek_position() {
  if (file_ == AF_NULL_FILEHANDLE) return;
  const AFframecount position = afSeekFrame(file_, AF_DEFAULT_TRACK, position_in_samples());
  finished_ = io_mode() == io_read && position != position_in_samples();
}

int AUDIOFILE_INTERFACE::read_samples(unsigned char* target, int frames) {
  const int count =
      finished_ ? 0 : std::max(0, afReadFrames(file_, AF_DEFAULT_TRACK, target, frames));
  finished_ = count < frames;
  return count;
}

void AUDIOFILE_INTERFACE::write_samples(const unsigned char* source, int frames) {
  const bool failed = afWriteFrames(file_, AF_DEFAULT_TRACK, source, frames) < frames;
  if (failed && !finished_) Log(VMR_LOGGER::ERROR, "Unable to write to \"" + label() + "\".");
  finished_ = failed;
}

/*
 * Reads and writes audio files through libaudiofile, which converts between the file's format and
 * the one used in memory. Opening chooses the container by name, then sets the transfer format on
 * the new handle. When an old file exists, writing starts on a trial handle in memory, and the
 * first samples replace it with the real file, so that opening alone doesn't destroy the old
 * contents. Errors after opening set finished_ and are reported instead of thrown.
 */
#include "formats/audioio-af.h"

#include <sys/mman.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstring>

#include "base/hxu_utils.h"
#include "base/vmr-logger.h"

namespace {

constexpr MODULE_LOG Log("audioio-af", "(audioio-af) ");

/// Of samples, with room for the header: behind it the library can't write.
constexpr int64_t kMostBytes = (int64_t{1} << 31) - (1 << 16);

std::string Problem(const std::string& name) {
  return "AUDIOIO-AF: Can't open file \"" + name + "\" using libaudiofile.";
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
  // The ending may stand anywhere in the name, and the order matters: "take.aifc" contains ".aif"
  // too, so the longer endings must come first. "TAKE.AIFF" matches only ".aif" and becomes AIFF.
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

/// The engine has no doubles and no signed bytes.
int FileFormat(AFfilehandle file) {
  int coding = 0, width = 0;
  afGetSampleFormat(file, AF_DEFAULT_TRACK, &coding, &width);
  if (coding == AF_SAMPFMT_FLOAT || coding == AF_SAMPFMT_DOUBLE) return VMR_AUDIO_FORMAT::sfmt_f32;
  // Odd widths go up to the next one: 12 bits become 16, 20 become 24.
  return width <= 8    ? VMR_AUDIO_FORMAT::sfmt_u8
         : width <= 16 ? VMR_AUDIO_FORMAT::sfmt_s16
         : width <= 24 ? VMR_AUDIO_FORMAT::sfmt_s24
                       : VMR_AUDIO_FORMAT::sfmt_s32;
}

}  // namespace

AUDIOFILE_INTERFACE::~AUDIOFILE_INTERFACE() {
  if (is_open()) close();
}

void AUDIOFILE_INTERFACE::open() {
  const std::string name = file_name();
  if (io_mode() == io_readwrite)
    throw SETUP_ERROR(SETUP_ERROR::io_mode, "AUDIOIO-AF: Simultaneous intput/ouput not supported.");
  afSetErrorHandler([](long, const char* text) { Log(VMR_LOGGER::INFO, text); });
  // Must be asked before the file is opened, since opening for writing can create or empty it.
  keeps_old_ = has_old_file();
  if (io_mode() == io_read)
    open_for_reading(name);
  else
    open_for_writing(name);
  set_transfer_format();
  set_interleaved_channels(true);
  Log(VMR_LOGGER::OBJECTS, "afFileformat: ", afGetFileFormat(file_.get(), nullptr), ".");
  AUDIO_IO_BUFFERED::open();
}

// Sets what the library delivers and takes in memory, not what the file holds. The setting belongs
// to the handle, so it must be repeated whenever file_ is replaced. A 24-bit stereo file is
// transferred as 32 bits, 8 bytes a frame instead of 6.
void AUDIOFILE_INTERFACE::set_transfer_format() {
  VMR_AUDIO_FORMAT transfer = {channels(), samples_per_second(), FileFormat(file_.get()), true};
  if (transfer.bits() == 24) transfer.set_sample_format(sfmt_s32);  // it has no 3 bytes in memory
  transfer_format_ = transfer.sample_format();
  afSetVirtualSampleFormat(file_.get(), AF_DEFAULT_TRACK, Coding(transfer), transfer.bits());
  afSetVirtualByteOrder(file_.get(), AF_DEFAULT_TRACK, AF_BYTEORDER_LITTLEENDIAN);
}

void AUDIOFILE_INTERFACE::open_for_reading(const std::string& name) {
  Log(VMR_LOGGER::INFO, "Using audiofile library to open file \"", name, "\" for reading.");
  file_.reset(afOpenFile(name.c_str(), "r", AF_NULL_FILESETUP));
  if (!file_) throw SETUP_ERROR(SETUP_ERROR::io_mode, Problem(name));
  const double rate = afGetRate(file_.get(), AF_DEFAULT_TRACK);
  // A rate that isn't a usable number becomes 0 before check_format() sees it, because converting
  // a double that doesn't fit into an int is undefined.
  const VMR_AUDIO_FORMAT format = {afGetChannels(file_.get(), AF_DEFAULT_TRACK),
                                   rate > 0 && rate < 1e9 ? static_cast<int>(rate) : 0,
                                   FileFormat(file_.get()), true};
  check_format("AUDIOIO-AF: ", format);
  assign_audio_format(format);
  set_length_in_samples(afGetFrameCount(file_.get(), AF_DEFAULT_TRACK));
}

void AUDIOFILE_INTERFACE::open_for_writing(const std::string& name) {
  Log(VMR_LOGGER::INFO, "Using audiofile library to open file \"", name, "\" for writing.");
  int container = ContainerFor(name);
  // Other programs don't find the library's integers in this one.
  if (container == AF_FILE_AIFFC && sample_coding() != sc_float) container = AF_FILE_AIFF;
  const AFfilesetup setup = afNewFileSetup();
  afInitFileFormat(setup, container);
  afInitChannels(setup, AF_DEFAULT_TRACK, channels());
  afInitSampleFormat(setup, AF_DEFAULT_TRACK, Coding(*this), bits());
  afInitRate(setup, AF_DEFAULT_TRACK, samples_per_second());
  // The library refuses a format only after it has emptied the file: so it gets another one first.
  file_.reset(afOpenFD(memfd_create("trial", MFD_CLOEXEC), "w", setup));
  // Remembered now, because file_ may be replaced or reset below and the two failures are reported
  // differently.
  const bool is_accepted = file_ != nullptr;
  // With an old file to keep, the trial stays in file_ and only write permission is tested.
  // Otherwise the real file is opened at once.
  if (is_accepted && !keeps_old_)
    file_.reset(afOpenFile(name.c_str(), "w", setup));
  else if (access(name.c_str(), W_OK) != 0)
    file_.reset();
  // Freed before either throw, as nothing else owns the setup.
  afFreeFileSetup(setup);
  if (!is_accepted) throw SETUP_ERROR(SETUP_ERROR::sample_format, Problem(name) + format_refusal());
  if (!file_) throw SETUP_ERROR(SETUP_ERROR::io_mode, Problem(name));
  set_length_in_samples(0);
  written_ = 0;
  finished_ = false;
}

void AUDIOFILE_INTERFACE::close() {
  // release() gives up ownership first, so the CLOSER doesn't close the same handle again.
  check(afCloseFile(file_.release()) == 0);
  AUDIO_IO_BUFFERED::close();
}

void AUDIOFILE_INTERFACE::seek_position() {
  if (io_mode() != io_read) {
    // Once something is written, the position is put back to the end of it. Before that any
    // position is left as it is.
    if (written_ > 0) follow_position(written_);  // the library can't seek
    return;
  }
  const AFframecount position = afSeekFrame(file_.get(), AF_DEFAULT_TRACK, position_in_samples());
  // A failed seek returns another value than the one asked for, and then reading ends at once.
  finished_ = position != position_in_samples();
}

int AUDIOFILE_INTERFACE::read_samples(unsigned char* target, int frames) {
  // The library returns -1 on an error, which counts as no frames here. A short read also means
  // the end: 300 of 1024 frames set finished_.
  const int count =
      finished_ ? 0 : std::max(0, afReadFrames(file_.get(), AF_DEFAULT_TRACK, target, frames));
  finished_ = count < frames;
  return count;
}

void AUDIOFILE_INTERFACE::write_samples(const unsigned char* source, int frames) {
  // The limit is 2,147,418,112 bytes, which is 536,854,528 frames of 16-bit stereo.
  if (!check_size(frames, kMostBytes)) {
    finished_ = true;
    return;
  }
  if (keeps_old_ && frames > 0) {
    // Cleared before the call, or open_for_writing() would only make another trial. A block of no
    // frames doesn't get here and leaves the old file alone.
    keeps_old_ = false;
    try {
      open_for_writing(file_name());
    } catch (const SETUP_ERROR& error) {
      // Set again because the old file wasn't replaced, and finished_ ends the writing.
      keeps_old_ = finished_ = true;
      report_transfer_error(error.message());
      return;
    }
    // The handle is new and has lost the settings made in open().
    set_transfer_format();
  }
  // Cleared so that an error left by an earlier call isn't taken for this one.
  errno = 0;
  const bool is_written = afWriteFrames(file_.get(), AF_DEFAULT_TRACK, source, frames) == frames;
  // Why a disk has taken less than all, only the next try tells.
  if (!is_written && errno == 0) afWriteFrames(file_.get(), AF_DEFAULT_TRACK, source, 1);
  check(is_written);
  // The position is still that of the block's start: 256 frames written at 1000 give 1256.
  written_ = position_in_samples() + frames;
}

void AUDIOFILE_INTERFACE::flush(bool) { check(afSyncFile(file_.get()) == 0); }

void AUDIOFILE_INTERFACE::check(bool is_written) {
  if (is_written) return;
  finished_ = true;
  report_transfer_error(std::strerror(errno));
}

#include "formats/audioio-sndfile.h"

#include <fcntl.h>
#include <sys/mman.h>
#include <sys/sendfile.h>
#include <unistd.h>

#include <algorithm>
#include <filesystem>
#include <limits>

#include "base/hxu_utils.h"
#include "base/vmr-logger.h"

namespace {

constexpr MODULE_LOG Log("audioio-sndfile", "(audioio-sndfile) ");

struct ENDING {
  const char* text;
  int format;
};

/// The first one that the name contains counts.
constexpr ENDING kEndings[] = {
    {".wav", SF_FORMAT_WAV}, {".w64", SF_FORMAT_W64}, {".aif", SF_FORMAT_AIFF},
    {".raw", SF_FORMAT_RAW}, {".au", SF_FORMAT_AU},   {".paf", SF_FORMAT_PAF},
    {".iff", SF_FORMAT_SVX}, {".svx", SF_FORMAT_SVX}, {".nist", SF_FORMAT_NIST},
    {".voc", SF_FORMAT_VOC},
};

int ContainerFor(const std::string& ending) {
  for (const ENDING& known : kEndings)
    if (ending.find(known.text) != ending.npos) return known.format;
  Log(VMR_LOGGER::INFO, "Warning! Unknown audio format, using WAV format instead.");
  return SF_FORMAT_WAV;
}

int SubtypeFor(const VMR_AUDIO_FORMAT& format) {
  const bool is_float = format.sample_coding() == VMR_AUDIO_FORMAT::sc_float;
  switch (format.bits()) {
    case 8:
      return SF_FORMAT_PCM_S8;
    case 16:
      return SF_FORMAT_PCM_16;
    case 24:
      return SF_FORMAT_PCM_24;
    case 32:
      return is_float ? SF_FORMAT_FLOAT : SF_FORMAT_PCM_32;
    case 64:
      return SF_FORMAT_DOUBLE;
    default:
      throw AUDIO_IO::SETUP_ERROR(AUDIO_IO::SETUP_ERROR::io_mode,
                                  "AUDIOIO-SNDFILE: Error! Unknown audio format requested.");
  }
}

/// 8-bit formats have no byte order; the engine has no signed ones.
std::string SampleFormatText(int format) {
  const int subtype = format & SF_FORMAT_SUBMASK, order = format & SF_FORMAT_ENDMASK;
  if (subtype == SF_FORMAT_PCM_S8 || subtype == SF_FORMAT_PCM_U8) return "u8";
  const char* text = subtype == SF_FORMAT_PCM_16   ? "s16"
                     : subtype == SF_FORMAT_PCM_24 ? "s24"
                     : subtype == SF_FORMAT_PCM_32 ? "s32"
                                                   : "f32";
  return std::string(text) + (order == SF_ENDIAN_LITTLE ? "_le"
                              : order == SF_ENDIAN_BIG  ? "_be"
                                                        : "");
}

/// Integers stay integers, so that copies have the same codes.
int TransferFormat(int format) {
  switch (format & SF_FORMAT_SUBMASK) {
    case SF_FORMAT_PCM_S8:
    case SF_FORMAT_PCM_U8:
      return VMR_AUDIO_FORMAT::sfmt_u8;
    case SF_FORMAT_PCM_16:
      return VMR_AUDIO_FORMAT::sfmt_s16_le;
    case SF_FORMAT_PCM_24:
    case SF_FORMAT_PCM_32:
      return VMR_AUDIO_FORMAT::sfmt_s32_le;
    default:
      return VMR_AUDIO_FORMAT::sfmt_f32_le;
  }
}

/// So many bytes of samples the header can count. Some room is left for what else a file holds.
int64_t MostBytes(int format) {
  switch (format & SF_FORMAT_TYPEMASK) {
    case SF_FORMAT_VOC:
      return (int64_t{1} << 24) - 64;
    case SF_FORMAT_WAV:
    case SF_FORMAT_WAVEX:
    case SF_FORMAT_AIFF:
    case SF_FORMAT_SVX:
      return (int64_t{1} << 32) - (1 << 20);
    default:
      return std::numeric_limits<int64_t>::max();
  }
}

/// With more than this before the sound, an update overruns the library's memory.
constexpr off_t kLongestHeader = 1 << 15;

/// What must be the same after an update. Empty for a file that the library can't read.
struct LAYOUT {
  off_t start = 0, end = 0;  ///< of the sound
  int format = 0, channels = 0, rate = 0;

  bool operator==(const LAYOUT&) const = default;
};

LAYOUT LayoutOf(int file, SF_INFO info) {
  lseek(file, 0, SEEK_SET);
  SNDFILE* const opened = sf_open_fd(file, SFM_READ, &info, SF_FALSE);
  if (!opened) return {};
  const auto place_of = [&](sf_count_t frame) {
    sf_seek(opened, frame, SEEK_SET);
    return lseek(file, 0, SEEK_CUR);
  };
  const LAYOUT layout = {place_of(0), place_of(info.frames), info.format, info.channels,
                         info.samplerate};
  sf_close(opened);
  return layout;
}

/// Whether a VOC file has more than one block: the library takes their headers for sound. Where the
/// only one's header counts too little, as in a recording that was cut off, what follows is sound,
/// and no chain of blocks that leads to the end.
bool HasMoreBlocks(int file, const LAYOUT& layout) {
  if ((layout.format & SF_FORMAT_TYPEMASK) != SF_FORMAT_VOC) return false;
  off_t place = 26;  // of the first block
  int blocks = 0;
  for (; place < layout.end; ++blocks) {
    unsigned char head[4] = {};  // its kind and length
    const bool is_read = pread(file, head, sizeof head, place) == sizeof head;
    const int length = head[1] | head[2] << 8 | head[3] << 16;
    if (!is_read || head[0] == 0 || length == 0) return false;
    place += sizeof head + length;
  }
  return blocks > 1 && place <= lseek(file, 0, SEEK_END);
}

/// One byte behind the sound ends a VOC file. Each update adds another one, and the old one would
/// become sound. Files with fewer than 16 bits, which the engine never writes, don't stay whole.
void RemoveEnd(SNDFILE* updated, SF_INFO info) {
  if (info.format == (SF_FORMAT_VOC | SF_FORMAT_PCM_16))
    sf_command(updated, SFC_FILE_TRUNCATE, &info.frames, sizeof info.frames);
}

/// As soon as a file is opened for an update, the library writes a header of its own. Where another
/// program has written a longer one, all samples move; and some files are refused only after that.
/// So it gets a copy first, in memory and without the sound.
bool KeepsItsSound(const std::string& name, const SF_INFO& format) {
  const int file = open(name.c_str(), O_RDONLY | O_CLOEXEC),
            copy = memfd_create("trial", MFD_CLOEXEC);
  const LAYOUT layout = LayoutOf(file, format);
  bool is_kept = layout != LAYOUT{} && layout.start <= kLongestHeader &&
                 !HasMoreBlocks(file, layout) && ftruncate(copy, lseek(file, 0, SEEK_END)) == 0;
  for (off_t place : {off_t{0}, layout.end})  // what stands before the sound and behind it
    is_kept = is_kept && lseek(copy, place, SEEK_SET) == place &&
              sendfile(copy, file, &place, kLongestHeader) >= 0;
  if (is_kept) {
    SF_INFO info = format;
    lseek(copy, 0, SEEK_SET);
    SNDFILE* const updated = sf_open_fd(copy, SFM_RDWR, &info, SF_FALSE);
    if (updated) RemoveEnd(updated, info);
    is_kept = updated && sf_close(updated) == 0 && LayoutOf(copy, format) == layout;
  }
  close(copy);
  close(file);
  return is_kept;
}

}  // namespace

SNDFILE_INTERFACE::~SNDFILE_INTERFACE() {
  if (is_open()) close();
}

void SNDFILE_INTERFACE::open() {
  keeps_old_ = io_mode() == io_write && has_old_file();
  finished_ = false;
  open_file();
  set_interleaved_channels(true);
  AUDIO_IO_BUFFERED::open();
}

void SNDFILE_INTERFACE::open_file() {
  const std::string name = file_name();
  const std::string format = get_parameter(3);
  // A folder's name says nothing about the file.
  const std::string ending =
      hxu_lowercase(format.empty() ? std::filesystem::path(name).filename().string() : format);

  struct MODE {
    int sndfile_mode;
    const char* purpose;
    const char* failed_purpose;
  };
  const MODE mode = io_mode() == io_read ? MODE{SFM_READ, " for reading.", " for reading."}
                    : io_mode() == io_write
                        ? MODE{SFM_WRITE, " for writing.", " for writing."}
                        : MODE{SFM_RDWR, " for read/write.", " for updating (read/write)."};
  SF_INFO info = {};
  if (io_mode() != io_read || ending.find(".raw") != ending.npos) info = info_for(ending);
  Log(VMR_LOGGER::INFO, "Using libsndfile to open file \"", name, "\"", mode.purpose);
  // The library refuses a format only after it has emptied the file.
  std::error_code error;
  const bool is_update = io_mode() == io_readwrite && has_old_file();
  const bool is_pipe = io_mode() != io_read && std::filesystem::is_fifo(name, error);
  const std::string problem =
      "AUDIOIO-SNDFILE: Can't open file \"" + name + "\"" + mode.failed_purpose;
  if (io_mode() != io_read && !is_update && !sf_format_check(&info))
    throw SETUP_ERROR(SETUP_ERROR::sample_format, problem + format_refusal());
  std::unique_ptr<SNDFILE, CLOSER> file;
  if (is_update && !KeepsItsSound(name, info)) {
    file.reset(sf_open(name.c_str(), SFM_READ, &info));
    throw SETUP_ERROR(SETUP_ERROR::io_mode,
                      problem + (file ? " Another program has written it, and an update would "
                                        "destroy its sound."
                                      : ""));
  }
  if (!keeps_old_)
    file.reset(sf_open(name.c_str(), is_pipe ? SFM_WRITE : mode.sndfile_mode, &info));
  else if (access(name.c_str(), W_OK) == 0)
    file.reset(sf_open_fd(memfd_create("trial", MFD_CLOEXEC), SFM_WRITE, &info, SF_TRUE));
  if (!file) throw SETUP_ERROR(SETUP_ERROR::io_mode, problem);
  if (is_update) RemoveEnd(file.get(), info);
  if (io_mode() == io_write)
    set_length_in_samples(0);
  else
    take_format(info);
  file_ = std::move(file);
  transfer_format_ = TransferFormat(info.format);
  most_bytes_ = MostBytes(info.format);
  is_updatable_ = io_mode() != io_read && std::filesystem::is_regular_file(name, error);
}

void SNDFILE_INTERFACE::close() {
  flush(true);
  if (const int error = sf_close(file_.release()); error != 0)
    report_transfer_error(sf_error_number(error));
  AUDIO_IO_BUFFERED::close();
}

SF_INFO SNDFILE_INTERFACE::info_for(const std::string& ending) const {
  SF_INFO info = {};
  info.samplerate = samples_per_second();
  info.channels = channels();
  const int container = ContainerFor(ending), format = container | SubtypeFor(*this);
  info.format = format | (sample_endianness() == se_big ? SF_ENDIAN_BIG : SF_ENDIAN_LITTLE);
  // Some kinds of files have only one byte order. Others may have both, but few programs read them
  // in the unusual one.
  const bool has_usual = container == SF_FORMAT_AU || (container == SF_FORMAT_AIFF && bits() > 16);
  if (has_usual || !sf_format_check(&info)) info.format = format;
  return info;
}

void SNDFILE_INTERFACE::take_format(const SF_INFO& info) {
  Log(VMR_LOGGER::OBJECTS, "audio file format: ", info.format & SF_FORMAT_SUBMASK);
  const VMR_AUDIO_FORMAT format = {info.channels, info.samplerate,
                                   parse_sample_format(SampleFormatText(info.format)), true};
  check_format("AUDIOIO-SNDFILE: ", format);
  assign_audio_format(format);
  set_length_in_samples(info.frames);
}

void SNDFILE_INTERFACE::seek_position() {
  if (!file_) return;
  // Some kinds of files can't seek while they are written, not even in an empty one.
  const bool is_there = position_in_samples() == 0 && length_in_samples() == 0;
  const bool moved = is_there || sf_seek(file_.get(), position_in_samples(), SEEK_SET) >= 0;
  finished_ = io_mode() == io_read && !moved;
}

int SNDFILE_INTERFACE::read_samples(unsigned char* target, int frames) {
  const auto read = [&]() -> sf_count_t {
    switch (transfer_format_) {
      case sfmt_u8: {  // the library has no functions for bytes
        shorts_.resize(static_cast<size_t>(frames) * channels());
        const sf_count_t count = sf_readf_short(file_.get(), shorts_.data(), frames);
        for (size_t i = 0; i < shorts_.size(); ++i) target[i] = (shorts_[i] >> 8) + 128;
        return count;
      }
      case sfmt_s16_le:
        return sf_readf_short(file_.get(), reinterpret_cast<short*>(target), frames);
      case sfmt_s32_le:
        return sf_readf_int(file_.get(), reinterpret_cast<int*>(target), frames);
      default:
        return sf_readf_float(file_.get(), reinterpret_cast<float*>(target), frames);
    }
  };
  const sf_count_t count = finished_ ? 0 : read();
  finished_ = count < frames;
  return static_cast<int>(count);
}

void SNDFILE_INTERFACE::write_samples(const unsigned char* source, int frames) {
  if (keeps_old_ && frames > 0) {
    keeps_old_ = false;
    try {
      open_file();
    } catch (const SETUP_ERROR& error) {
      keeps_old_ = finished_ = true;
      report_transfer_error(error.message());
      return;
    }
    seek_position();
  }
  const auto write = [&]() -> sf_count_t {
    switch (transfer_format_) {
      case sfmt_u8:
        shorts_.resize(static_cast<size_t>(frames) * channels());
        for (size_t i = 0; i < shorts_.size(); ++i) shorts_[i] = (source[i] - 128) * 256;
        return sf_writef_short(file_.get(), shorts_.data(), frames);
      case sfmt_s16_le:
        return sf_writef_short(file_.get(), reinterpret_cast<const short*>(source), frames);
      case sfmt_s32_le:
        return sf_writef_int(file_.get(), reinterpret_cast<const int*>(source), frames);
      default:
        return sf_writef_float(file_.get(), reinterpret_cast<const float*>(source), frames);
    }
  };
  if (!check_size(frames, most_bytes_)) {
    finished_ = true;
    return;
  }
  finished_ = write() < frames;
  if (finished_) report_transfer_error(sf_strerror(file_.get()));
}

/// The library writes nothing late but the header.
void SNDFILE_INTERFACE::flush(bool) {
  if (is_updatable_) sf_command(file_.get(), SFC_UPDATE_HEADER_NOW, nullptr, 0);
}

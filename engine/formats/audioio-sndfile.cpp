#include "formats/audioio-sndfile.h"

#include <algorithm>
#include <filesystem>

#include "base/hxu_utils.h"
#include "base/vmr-logger.h"

namespace {

void Log(int level, const std::string& text) {
  VMR_LOGGER::instance().log_message(level, "audioio-sndfile", "(audioio-sndfile) " + text);
}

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

}  // namespace

SNDFILE_INTERFACE::~SNDFILE_INTERFACE() {
  if (is_open()) close();
}

void SNDFILE_INTERFACE::open() {
  const std::string name = label() == "sndfile" ? get_parameter(2) : label();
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
  Log(VMR_LOGGER::INFO, "Using libsndfile to open file \"" + name + "\"" + mode.purpose);
  // The library refuses a format only after it has emptied the file.
  std::error_code error;
  const bool is_update =
      io_mode() == io_readwrite && std::filesystem::file_size(name, error) > 0 && !error;
  if (io_mode() == io_read || is_update || sf_format_check(&info))
    file_.reset(sf_open(name.c_str(), mode.sndfile_mode, &info));
  if (!file_)
    throw SETUP_ERROR(SETUP_ERROR::io_mode,
                      "AUDIOIO-SNDFILE: Can't open file \"" + name + "\"" + mode.failed_purpose);
  if (io_mode() != io_write) take_format(info);
  AUDIO_IO_BUFFERED::open();
}

void SNDFILE_INTERFACE::close() {
  if (file_ && sf_close(file_.release()) != 0)
    Log(VMR_LOGGER::ERROR, "Unable to write all of \"" + label() + "\".");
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
  Log(VMR_LOGGER::OBJECTS,
      "audio file format: " + hxu_number_to_string(info.format & SF_FORMAT_SUBMASK));
  set_samples_per_second(info.samplerate);
  set_channels(info.channels);
  set_sample_format_string(SampleFormatText(info.format));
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
  const sf_count_t count =
      finished_ ? 0 : sf_readf_float(file_.get(), reinterpret_cast<float*>(target), frames);
  finished_ = count < frames;
  return static_cast<int>(count);
}

void SNDFILE_INTERFACE::write_samples(const unsigned char* source, int frames) {
  const auto* samples = reinterpret_cast<const float*>(source);
  const bool failed = sf_writef_float(file_.get(), samples, frames) < frames;
  if (failed && !finished_)
    Log(VMR_LOGGER::ERROR, "Unable to write to \"" + label() + "\": " + sf_strerror(file_.get()));
  finished_ = failed;
}

unsigned char* SNDFILE_INTERFACE::space_for(int frames) {
  const size_t bytes = static_cast<size_t>(frames) * channels() * sizeof(float);
  if (floats_.size() < bytes) floats_.resize(bytes);
  return floats_.data();
}

void SNDFILE_INTERFACE::read_buffer(SAMPLE_BUFFER* buffer) {
  unsigned char* floats = space_for(buffersize());
  const int frames = read_samples(floats, buffersize());
  buffer->copy_from_interleaved_bytes(floats, frames, sfmt_f32_le, channels());
  move_position_in_samples(buffer->length_in_samples());
}

void SNDFILE_INTERFACE::write_buffer(SAMPLE_BUFFER* buffer) {
  const int frames = buffer->length_in_samples();
  set_buffersize(frames);
  unsigned char* floats = space_for(frames);
  buffer->copy_to_interleaved_bytes(floats, sfmt_f32_le, channels());
  write_samples(floats, frames);
  move_position_in_samples(frames);
  set_length_in_samples(std::max(length_in_samples(), position_in_samples()));
}

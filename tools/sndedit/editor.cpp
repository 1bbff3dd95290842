/*
 * Reads a WAV file into memory as float samples, loads plug-ins from shared libraries, and writes
 * the samples back together with the chunks that libsndfile is not asked to keep. A Sound owns the
 * samples and the selection, and exposes both through a SoundData that the free functions at the
 * end work on. A PluginObject holds a library open and finds its procedures by name. The helpers
 * for writing hand errors back as text, and Sound::write ends the program with it.
 */
#include "tools/sndedit/editor.h"

#include <dlfcn.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <limits>

#include "basics/safe_file.h"
#include "tools/common/program.h"

namespace {

/// A number of this machine in the byte order of a file with this format, and back.
uint32_t file_order(uint32_t number, int format) {
  // Swapping bytes is its own inverse, so one function serves both directions. Without an explicit
  // big-endian flag the file counts as little-endian, the usual order of WAV.
  const bool is_big = (format & SF_FORMAT_ENDMASK) == SF_ENDIAN_BIG;
  return is_big ? GUINT32_TO_BE(number) : GUINT32_TO_LE(number);
}

/// The chunks of a WAV file that don't describe its samples: tags, cue points and so on. The
/// program ends when the file has sound that its header doesn't count: written back, it would be
/// lost.
std::string read_further_chunks(const std::string& path, const SF_INFO& info) {
  std::error_code error;
  const auto end = static_cast<int64_t>(std::filesystem::file_size(path, error));
  if (error) return "";
  std::ifstream file(path, std::ios::binary);
  // Skips the RIFF mark, the total size and the WAVE mark, 4 bytes each.
  file.seekg(12);
  std::string chunks;
  char header[8];
  const auto is_printable = [](char letter) { return letter >= ' ' && letter <= '~'; };
  while (file.read(header, sizeof header) && std::all_of(header, header + 4, is_printable)) {
    uint32_t size;
    std::memcpy(&size, header + 4, sizeof size);
    size = file_order(size, info.format);
    // Leaving the loop here keeps the stream good and just behind the header, which the check for
    // unfinished files below relies on. In a file of 1000 bytes, a size of 4294967295 read at
    // offset 44 exceeds the remaining 956.
    const std::string_view id(header, 4);
    // Programs that were interrupted leave such sizes; the samples go to the file's end then.
    if (size > end - file.tellg() || (id == "data" && size == 0 && info.frames > 0)) break;
    // These belong to the samples as they were; copied behind newly written ones, they would be
    // doubled or out of date.
    if (id == "fmt " || id == "fact" || id == "PEAK" || id == "data") {
      file.seekg(size, std::ios::cur);
    } else {
      chunks.append(header, sizeof header);
      chunks.resize(chunks.size() + size);
      file.read(&chunks[chunks.size() - size], size);
      // Chunks start at even offsets: 5 bytes of content and the header make 13, which become 14
      // with a zero, even if the file itself had no padding.
      chunks.resize((chunks.size() + 1) / 2 * 2);
    }
    if (size % 2 == 1 && file.peek() == 0) file.ignore();  // Some programs don't pad.
  }
  const bool is_unfinished = info.frames == 0 && file && file.peek() != EOF;
  if (is_unfinished || end > std::numeric_limits<uint32_t>::max()) {
    fail("%s: The file has more sound than its header says.\n", path.c_str());
  }
  return chunks;
}

/// Puts chunks behind those of a WAV file.
void append_chunks(FileReplacement& file, const std::string& chunks, int format) {
  // The size in a RIFF header leaves out its first 8 bytes. A file of 1001 bytes gets 1 byte of
  // padding, and with 14 bytes of chunks the size is 1001 + 1 + 14 - 8 = 1008.
  const off_t end = lseek(file.descriptor(), 0, SEEK_END), size = end + end % 2 + chunks.size() - 8;
  if (size > std::numeric_limits<uint32_t>::max()) {
    return file.Fail(std::make_error_code(std::errc::file_too_large));
  }
  file.Write(std::string(end % 2, '\0') + chunks);
  const uint32_t stored = file_order(static_cast<uint32_t>(size), format);
  if (pwrite(file.descriptor(), &stored, sizeof stored, 4) != sizeof stored) {
    file.Fail({errno, std::generic_category()});
  }
}

/// Answers what went wrong; empty when all is written.
std::string write_samples(const std::string& path, SF_INFO info,
                          const std::vector<float>& samples) {
  SNDFILE* const file = sf_open(path.c_str(), SFM_WRITE, &info);
  if (!file) return sf_strerror(nullptr);
  // Otherwise samples beyond full scale would wrap around to the other sign in integer formats.
  sf_command(file, SFC_SET_CLIPPING, nullptr, SF_TRUE);
  std::string error;
  const auto count = static_cast<sf_count_t>(samples.size());
  if (sf_write_float(file, samples.data(), count) != count) error = sf_strerror(file);
  // Closing can fail too, as it may still write. An earlier error takes precedence, and its text
  // had to be fetched while the file was open.
  const int close_error = sf_close(file);
  return error.empty() && close_error != 0 ? sf_error_number(close_error) : error;
}

/// The same, beside an old file and then over it, with further chunks.
std::string replace_samples(const std::string& path, SF_INFO info,
                            const std::vector<float>& samples, const std::string& chunks) {
  FileReplacement file(path);
  if (!file.error()) {
    std::string error = write_samples(file.path(), info, samples);
    // Returns before Commit, the step that puts the new file over the old one.
    if (!error.empty()) return error;
    if (!chunks.empty()) append_chunks(file, chunks, info.format);
  }
  const std::error_code error = file.Commit();
  return error ? error.message() : "";
}

/// A file, or a name that the system looks for.
void* open_library(const char* path) {
  std::error_code ignored;
  const bool is_file = std::filesystem::exists(path, ignored);
  // Without a slash in the name, dlopen would search only the system's directories and miss a file
  // in the current one; the absolute path has one. RTLD_NOW reports unresolved functions here
  // rather than at their first call.
  return dlopen(is_file ? std::filesystem::absolute(path, ignored).c_str() : path, RTLD_NOW);
}

}  // namespace

Sound::Sound(const std::string& path) {
  SNDFILE* const file = sf_open(path.c_str(), SFM_READ, &info_);
  if (!file) fail("%s: %s\n", path.c_str(), sf_strerror(nullptr));
  const int container = info_.format & SF_FORMAT_TYPEMASK;
  if (container != SF_FORMAT_WAV && container != SF_FORMAT_WAVEX) {
    fail("%s: This is no WAV file.\n", path.c_str());
  }
  samples_ = xmalloc<float>(info_.frames * info_.channels);
  const auto count = static_cast<sf_count_t>(samples_.size());
  if (sf_read_float(file, samples_.data(), count) != count) {
    fail("%s: The file is damaged.\n", path.c_str());
  }
  sf_close(file);
  // Needs the frames and format that sf_open has put into info_.
  further_chunks_ = read_further_chunks(path, info_);

  data_.format = {info_.channels, info_.samplerate};
  data_.frames = info_.frames;
  // data_ points into samples_, and sample_ to data_, so samples_ must not be reallocated, nor
  // these members moved, while they are in use.
  data_.samples = samples_.data();
  data_.selection = g_array_new(false, false, sizeof(SelectedRegion));
  // Selects everything. Both ends are inclusive, so 100 frames are 0 to 99, and an empty sound
  // gets no region.
  if (data_.frames > 0) sounddata_add_selection_1(&data_, 0, data_.frames - 1);
  g_mutex_init(&data_.selection_mutex);
  sample_.sounddata = &data_;
  g_mutex_init(&sample_.ops_mutex);
}

Sound::~Sound() {
  g_mutex_clear(&sample_.ops_mutex);
  g_mutex_clear(&data_.selection_mutex);
  g_array_free(data_.selection, true);
}

void Sound::write(const std::string& path) const {
  std::error_code ignored;
  const auto status = std::filesystem::status(path, ignored);
  // A device or pipe can't be replaced by a new file, so it is written directly, without the
  // further chunks. A path that doesn't exist yet goes the other way.
  const bool is_device = exists(status) && !is_regular_file(status);
  const std::string error = is_device ? write_samples(path, info_, samples_)
                                      : replace_samples(path, info_, samples_, further_chunks_);
  if (!error.empty()) fail("%s: %s\n", path.c_str(), error.c_str());
}

PluginObject::PluginObject(const char* path) : library_(open_library(path)) {
  if (!library_) fail("%s\n", dlerror());
  plugin_ = static_cast<const Plugin*>(dlsym(library_, "plugin"));
  if (!plugin_) fail("%s: This is no plug-in of the editor.\n", path);
  GList* const list = plugin_->init();
  for (const GList* i = list; i; i = i->next) {
    procedures_.push_back(static_cast<const Procedure*>(i->data));
  }
  // Frees only the links of the list; the procedures remain with the plug-in, and procedures_
  // points to them.
  g_list_free(list);
}

PluginObject::~PluginObject() {
  // Must come before dlclose, which may unmap the code of cleanup. Pointers from find are invalid
  // after that as well.
  if (plugin_->cleanup) plugin_->cleanup();
  dlclose(library_);
}

const Procedure* PluginObject::find(std::string_view name) const {
  const auto found = std::find_if(procedures_.begin(), procedures_.end(),
                                  [&](const Procedure* each) { return each->name == name; });
  return found == procedures_.end() ? nullptr : *found;
}

SoundData* sample_get_sounddata(Sample* sample) { return sample->sounddata; }

gint64 frames_to_samples(const SoundFormat* format, gint64 frames) {
  return frames * format->channels;
}

gint64 frames_to_bytes(const SoundFormat* format, gint64 frames) {
  // 100 stereo frames are 200 samples, or 800 bytes.
  return frames_to_samples(format, frames) * sizeof(float);
}

gint64 sounddata_selection_nr_frames(SoundData* data) {
  gint64 frames = 0;
  for (guint i = 0; i < data->selection->len; ++i) {
    const auto& region = g_array_index(data->selection, SelectedRegion, i);
    // Regions 0 to 9 and 20 to 24 add up to 10 + 5 = 15 frames. Overlapping regions count twice.
    frames += region.last - region.first + 1;
  }
  return frames;
}

// The other selection functions don't lock by themselves, so callers that share the data hold this
// lock around them. It is not recursive: the same thread must not take it twice.
void sounddata_lock_selection(SoundData* data) { g_mutex_lock(&data->selection_mutex); }

void sounddata_unlock_selection(SoundData* data) { g_mutex_unlock(&data->selection_mutex); }

void sounddata_clear_selection(SoundData* data) { g_array_set_size(data->selection, 0); }

void sounddata_add_selection_1(SoundData* data, gint64 first, gint64 last) {
  const SelectedRegion region = {first, last};
  // The macro takes the address of its argument, hence the variable. Regions are neither sorted
  // nor merged.
  g_array_append_val(data->selection, region);
}

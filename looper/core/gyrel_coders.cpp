/*
 * Writes and reads sound files through a descriptor that stays the caller's. libsndfile serves
 * WAV, FLAC and AU, the Vorbis libraries the rest, and both reach the file through File, which
 * keeps the first write error so that an encoder's steps can report it. An encoder goes through
 * SetupFileForWriting, WriteSamplesToDisk and PrepareFileForClosing in that order. A decoder first
 * looks whether the file's end is there, then opens it, and is handed out only when its Check
 * accepts channels and rate.
 */
#include "looper/core/gyrel_coders.h"

#include <sndfile.h>
#include <unistd.h>
#include <vorbis/vorbisenc.h>
#include <vorbis/vorbisfile.h>

#include <algorithm>
#include <array>
#include <cerrno>
#include <cmath>
#include <cstdio>
#include <cstring>
#include <random>
#include <string>
#include <system_error>
#include <utility>
#include <vector>

namespace {

/// The libraries' way to the file. They keep quiet about some failed writes.
class File {
 public:
  explicit File(int descriptor) : descriptor_(descriptor) {}

  // An interrupted read is tried again; another error counts as 0 bytes, which looks like the end
  // of the file to the libraries.
  int64_t Read(void* data, size_t size) {
    ssize_t count;
    do {
      count = read(descriptor_, data, size);
    } while (count < 0 && errno == EINTR);
    return std::max<ssize_t>(count, 0);
  }

  // The system may take less than it is given: if 1000 of 4096 bytes went out, the loop goes on
  // with the other 3096. After the first error nothing more is written and each later call answers
  // false.
  bool Write(const void* data, size_t size) {
    const char* from = static_cast<const char*>(data);
    while (size > 0 && !error_) {
      const ssize_t count = write(descriptor_, from, size);
      if (count >= 0) {
        from += count;
        size -= count;
      } else if (errno != EINTR) {
        error_ = {errno, std::generic_category()};
        std::printf("DISK: ERROR: Couldn't write: %s\n", error_.message().c_str());
      }
    }
    return !error_;
  }

  int64_t Seek(int64_t offset, int whence) { return lseek(descriptor_, offset, whence); }

  /// Of the first write that failed.
  std::error_code error() const { return error_; }

 private:
  const int descriptor_;
  std::error_code error_;
};

// libsndfile.

File& ToFile(void* file) { return *static_cast<File*>(file); }

SF_VIRTUAL_IO file_calls = {
    .get_filelen = [](void* file) -> sf_count_t {
      // The descriptor has a single position, which the library relies on between calls, so it is
      // put back after the trip to the end.
      const int64_t here = ToFile(file).Seek(0, SEEK_CUR);
      const int64_t end = ToFile(file).Seek(0, SEEK_END);
      ToFile(file).Seek(here, SEEK_SET);
      return end;
    },
    .seek = [](sf_count_t offset, int whence, void* file) -> sf_count_t {
      return ToFile(file).Seek(offset, whence);
    },
    .read = [](void* data, sf_count_t size, void* file) -> sf_count_t {
      return ToFile(file).Read(data, size);
    },
    .write = [](const void* data, sf_count_t size, void* file) -> sf_count_t {
      return ToFile(file).Write(data, size) ? size : 0;
    },
    .tell = [](void* file) -> sf_count_t { return ToFile(file).Seek(0, SEEK_CUR); },
};

class SndFileEncoder : public iFileEncoder {
 public:
  SndFileEncoder(codec format, nframes_t srate, bool stereo) {
    info_.samplerate = static_cast<int>(srate);
    info_.channels = stereo ? 2 : 1;
    // An .au file is a WAV file, too.
    info_.format =
        format == codec::FLAC ? SF_FORMAT_FLAC | SF_FORMAT_PCM_24 : SF_FORMAT_WAV | SF_FORMAT_FLOAT;
  }
  ~SndFileEncoder() override {
    // Closing may still write through file_, which is destroyed only after this body. The
    // descriptor has to be open until then.
    if (sndoutfd_) sf_close(sndoutfd_);
  }

  bool SetupFileForWriting(int descriptor) override {
    file_ = std::make_unique<File>(descriptor);
    sndoutfd_ = sf_open_virtual(&file_calls, SFM_WRITE, &info_, file_.get());
    if (!sndoutfd_) {
      std::puts("DISK: Couldn't open output sound file!");
      return false;
    }
    // A sample above 1 ends a FLAC file otherwise, without any error.
    sf_command(sndoutfd_, SFC_SET_CLIPPING, nullptr, SF_TRUE);
    // A WAV file that is never closed has its length, too. FLAC needs none.
    if ((info_.format & SF_FORMAT_TYPEMASK) == SF_FORMAT_WAV)
      sf_command(sndoutfd_, SFC_SET_UPDATE_HEADER_AUTO, nullptr, SF_TRUE);
    return true;
  }

  bool WriteSamplesToDisk(const sample_t* left, const sample_t* right, nframes_t n) override {
    // Stereo goes to libsndfile interleaved: left {1, 2} and right {3, 4} become {1, 3, 2, 4}.
    // Mono is passed on without a copy.
    if (right) {
      tbuf_.resize(2 * n);
      for (nframes_t i = 0; i < n; ++i) {
        tbuf_[2 * i] = left[i];
        tbuf_[2 * i + 1] = right[i];
      }
      left = tbuf_.data();
    }
    return sf_writef_float(sndoutfd_, left, n) == n && !file_->error();
  }

  bool PrepareFileForClosing() override {
    // Closing comes first, since it can write and thereby fail. The exchange leaves null behind,
    // so the destructor doesn't close a second time.
    return sf_close(std::exchange(sndoutfd_, nullptr)) == 0 && !file_->error();
  }

  std::error_code GetError() const override { return file_->error(); }

 private:
  SF_INFO info_{};
  std::unique_ptr<File> file_;
  SNDFILE* sndoutfd_ = nullptr;
  std::vector<sample_t> tbuf_;  ///< both sides mixed
};

/// Whether the looper can use such a file.
bool CheckFormat(const char* library, int channels, int rate, nframes_t srate) {
  // ReadSamples has buffers for two sides at most, so other counts are refused here.
  if (channels != 1 && channels != 2) {
    std::printf("DISK: (%s) Unknown # of audio channels %d\n", library, channels);
    return false;
  }
  std::printf("DISK: (%s) %s loop\n", library, channels == 2 ? "Stereo" : "Mono");
  if (rate == static_cast<int>(srate)) return true;
  std::printf(
      "DISK: (%s) Audio encoded at %dHz but we are running at %dHz.\n"
      "Samplerate conversion not yet supported.\n",
      library, rate, static_cast<int>(srate));
  return false;
}

/// What isn't a number would silence the whole mix.
sample_t Finite(sample_t sample) { return std::isfinite(sample) ? sample : 0; }

/// libsndfile takes a WAV file that was cut short for a whole one.
bool IsWholeWav(File& file) {
  // Expects the descriptor at the file's start. A RIFF file gives in bytes 4 to 7, lowest first,
  // how many bytes follow the first 8: 24 08 00 00 in hex is 2084, so the file needs at least
  // 2092. What doesn't begin with RIFF, such as FLAC, passes as whole.
  std::array<uint8_t, 8> head{};
  file.Read(head.data(), head.size());
  const int64_t size = head[4] | head[5] << 8 | head[6] << 16 | int64_t{head[7]} << 24;
  const bool whole = std::memcmp(head.data(), "RIFF", 4) != 0 || file.Seek(0, SEEK_END) - 8 >= size;
  // libsndfile opens the file right after this and has to find its beginning.
  file.Seek(0, SEEK_SET);
  return whole;
}

class SndFileDecoder : public iFileDecoder {
 public:
  explicit SndFileDecoder(int descriptor)
      : file_(descriptor),
        whole_(IsWholeWav(file_)),
        sndinfd_(sf_open_virtual(&file_calls, SFM_READ, &info_, &file_)) {}
  ~SndFileDecoder() override {
    if (sndinfd_) sf_close(sndinfd_);
  }

  bool Check(nframes_t srate, int& rate) const {
    rate = info_.samplerate;
    if (!sndinfd_) std::puts("DISK: unable to open file for reading ");
    return sndinfd_ && CheckFormat("SndFile", info_.channels, info_.samplerate, srate);
  }

  bool IsStereo() const override { return info_.channels == 2; }
  uint64_t GetLength() override { return whole_ ? info_.frames : 0; }

  int ReadSamples(sample_t* left, sample_t* right, nframes_t n) override {
    // Damage is reported once as -1; from then on the answer is 0, so a caller that reads on past
    // errors comes to an end.
    if (damaged_) return 0;
    rbuf_.resize(n * info_.channels);
    const int count = static_cast<int>(sf_readf_float(sndinfd_, rbuf_.data(), n));
    if (count <= 0) {
      damaged_ = sf_error(sndinfd_) != SF_ERR_NO_ERROR;
      return damaged_ ? -1 : 0;
    }
    const int step = info_.channels;
    for (int i = 0; i < count; ++i) {
      left[i] = Finite(rbuf_[i * step]);
      if (IsStereo()) right[i] = Finite(rbuf_[i * step + 1]);
    }
    return count;
  }

 private:
  // The order of these members matters: the check for a whole file moves the position and must be
  // over before libsndfile opens it, and info_ must be zeroed before the opening fills it.
  File file_;
  const bool whole_;
  SF_INFO info_{};
  SNDFILE* const sndinfd_;
  bool damaged_ = false;
  std::vector<sample_t> rbuf_;  ///< both sides mixed
};

// libvorbis.

class VorbisEncoder : public iFileEncoder {
 public:
  VorbisEncoder(const GyrConfig& cfg, nframes_t srate, bool stereo) {
    vorbis_info_init(&vi_);
    ready_ = vorbis_encode_init_vbr(&vi_, stereo ? 2 : 1, srate, cfg.vorbis_encode_quality) == 0;
    vorbis_comment_init(&vc_);
    vorbis_comment_add_tag(&vc_, "ENCODER", "Gyrelle");
    // Without a usable setup the analysis, block and stream states stay uninitialized; ready_
    // keeps the destructor and SetupFileForWriting away from them.
    if (!ready_) return;
    vorbis_analysis_init(&vd_, &vi_);
    vorbis_block_init(&vd_, &vb_);
    ogg_stream_init(&os_, static_cast<int>(std::random_device()()));
  }
  ~VorbisEncoder() override {
    if (ready_) {
      ogg_stream_clear(&os_);
      vorbis_block_clear(&vb_);
      vorbis_dsp_clear(&vd_);
    }
    vorbis_comment_clear(&vc_);
    vorbis_info_clear(&vi_);
  }

  bool SetupFileForWriting(int descriptor) override {
    if (!ready_) {
      std::puts("DISK: Couldn't open output sound file!");
      return false;
    }
    file_ = std::make_unique<File>(descriptor);
    ogg_packet headers[3];
    // A Vorbis stream starts with these three packets. Flushing them at once lets the sound begin
    // on a page of its own.
    vorbis_analysis_headerout(&vd_, &vc_, &headers[0], &headers[1], &headers[2]);
    for (ogg_packet& header : headers) ogg_stream_packetin(&os_, &header);
    WritePages();
    return !file_->error();
  }

  bool WriteSamplesToDisk(const sample_t* left, const sample_t* right, nframes_t n) override {
    // The library takes stack for all frames that it is given at once.
    constexpr nframes_t kPiece = 1024;
    // 2500 frames go in as 1024, 1024 and 452.
    for (nframes_t done = 0; done < n; done += kPiece) {
      const nframes_t count = std::min(n - done, kPiece);
      float** const buffer = vorbis_analysis_buffer(&vd_, static_cast<int>(count));
      std::copy_n(left + done, count, buffer[0]);
      if (right) std::copy_n(right + done, count, buffer[1]);
      vorbis_analysis_wrote(&vd_, static_cast<int>(count));
      Encode();
    }
    // Encode leaves a page that isn't full in the stream; this sends it to the file, so that each
    // call writes out what has been encoded so far.
    WritePages();
    return !file_->error();
  }

  bool PrepareFileForClosing() override {
    // A count of 0 tells the library that the sound is over. The last packet then carries the end
    // mark, which makes ogg_stream_pageout give out even a page that isn't full, so no flush is
    // needed.
    vorbis_analysis_wrote(&vd_, 0);
    Encode();
    return !file_->error();
  }

  std::error_code GetError() const override { return file_ ? file_->error() : std::error_code(); }

  void Preprocess(sample_t* left, sample_t* right, nframes_t n) override {
    for (sample_t* const side : {left, right}) {
      for (nframes_t i = 0; side && i < n; ++i) side[i] *= 0.9f;
    }
  }

 private:
  void Encode() {
    // Gives a block only when enough frames have gathered; the others stay in vd_ for the next
    // call.
    while (vorbis_analysis_blockout(&vd_, &vb_) == 1) {
      vorbis_analysis(&vb_, nullptr);
      vorbis_bitrate_addblock(&vb_);
      ogg_packet packet;
      while (vorbis_bitrate_flushpacket(&vd_, &packet)) {
        ogg_stream_packetin(&os_, &packet);
        ogg_page page;
        while (ogg_stream_pageout(&os_, &page)) WritePage(page);
      }
    }
  }
  /// Also what would wait for more.
  void WritePages() {
    ogg_page page;
    while (ogg_stream_flush(&os_, &page)) WritePage(page);
  }
  void WritePage(const ogg_page& page) {
    file_->Write(page.header, page.header_len);
    file_->Write(page.body, page.body_len);
  }

  vorbis_info vi_;
  vorbis_comment vc_;
  vorbis_dsp_state vd_;
  vorbis_block vb_;
  ogg_stream_state os_;
  bool ready_;
  std::unique_ptr<File> file_;
};

/// libvorbisfile doesn't tell whether the end is missing. It lies in the last page.
bool IsWholeOgg(File& file) {
  // The largest Ogg page: 27 bytes of header, 255 segment sizes and 255 segments of 255 bytes, or
  // 27 + 255 + 65025. A tail of this length holds the whole last page.
  constexpr int64_t kMaxPage = 65307;
  file.Seek(std::max<int64_t>(file.Seek(0, SEEK_END) - kMaxPage, 0), SEEK_SET);
  std::string end(kMaxPage, '\0');
  end.resize(file.Read(end.data(), end.size()));
  file.Seek(0, SEEK_SET);
  // If no page is found, rfind gives the largest size_t and begin becomes the tail's end. The page
  // is then empty, its bytes read as 0, and the file counts as cut short.
  const size_t begin = std::min(end.rfind("OggS"), end.size());
  const auto byte = [&, page = end.substr(begin)](size_t i) {
    return i < page.size() ? static_cast<uint8_t>(page[i]) : 0;
  };
  // Byte 26 counts the segments and the table behind the header has their sizes. With sizes 255,
  // 255 and 40 the page takes 27 + 3 + 550 = 580 bytes, all of which must be there. Bit 4 of byte
  // 5 marks the stream's last page.
  const int segments = byte(26);
  size_t size = 27 + segments;
  for (int i = 0; i < segments; ++i) size += byte(27 + i);
  const bool is_last = byte(5) & 4;
  return is_last && begin + size <= end.size();
}

class VorbisDecoder : public iFileDecoder {
 public:
  explicit VorbisDecoder(int descriptor) : file_(descriptor), whole_(IsWholeOgg(file_)) {
    constexpr ov_callbacks kCalls = {
        .read_func = [](void* data, size_t size, size_t count, void* file) -> size_t {
          // Like fread, this answers in items, not bytes.
          return size ? ToFile(file).Read(data, size * count) / size : 0;
        },
        .seek_func = [](void* file, ogg_int64_t offset, int whence) -> int {
          return ToFile(file).Seek(offset, whence) < 0 ? -1 : 0;
        },
        .close_func = nullptr,
        .tell_func = [](void* file) -> long { return ToFile(file).Seek(0, SEEK_CUR); },
    };
    // With no close function, ov_clear leaves the descriptor open for the caller.
    open_ = ov_open_callbacks(&file_, &vf_, nullptr, 0, kCalls) == 0;
    if (open_) channels_ = ov_info(&vf_, -1)->channels;
  }
  ~VorbisDecoder() override {
    if (open_) ov_clear(&vf_);
  }

  bool Check(nframes_t srate, int& rate) {
    if (!open_) {
      std::puts("DISK: (VorbisFile) Input does not appear to be an Ogg bitstream.");
      return false;
    }
    rate = static_cast<int>(ov_info(&vf_, -1)->rate);
    return CheckFormat("VorbisFile", channels_, rate, srate);
  }

  bool IsStereo() const override { return channels_ == 2; }
  uint64_t GetLength() override { return whole_ ? ov_pcm_total(&vf_, -1) : 0; }

  int ReadSamples(sample_t* left, sample_t* right, nframes_t n) override {
    if (damaged_) return 0;
    float** frames = nullptr;
    int section = 0;
    const int count = static_cast<int>(ov_read_float(&vf_, &frames, static_cast<int>(n), &section));
    // Behind a hole the sound goes on. Another stream may follow, of another kind.
    damaged_ = (count < 0 && count != OV_HOLE) ||
               (count > 0 && ov_info(&vf_, section)->channels != channels_);
    // A hole gives -1 but doesn't set damaged_, so the next call reads on behind it. Other errors,
    // or a stream with another number of channels, give -1 once and 0 afterwards.
    if (count < 0 || damaged_) return -1;
    if (count == 0) return 0;
    // The frames lie in the library's own buffers, so they are copied out before the next read.
    std::transform(frames[0], frames[0] + count, left, Finite);
    if (IsStereo()) std::transform(frames[1], frames[1] + count, right, Finite);
    return count;
  }

 private:
  File file_;
  const bool whole_;
  OggVorbis_File vf_;
  bool open_, damaged_ = false;
  int channels_ = 0;
};

/// The decoder, if it can use its file.
template <typename Decoder>
std::unique_ptr<iFileDecoder> Open(int descriptor, nframes_t srate, int& rate) {
  auto decoder = std::make_unique<Decoder>(descriptor);
  // Check sets the rate before it compares, so a caller at 48000 still learns that a refused file
  // has 44100.
  if (!decoder->Check(srate, rate)) return nullptr;
  return decoder;
}

}  // namespace

std::unique_ptr<iFileEncoder> NewFileEncoder(codec format, const GyrConfig& cfg, nframes_t srate,
                                             bool stereo) {
  if (format == codec::WAV || format == codec::FLAC || format == codec::AU)
    return std::make_unique<SndFileEncoder>(format, srate, stereo);
  return std::make_unique<VorbisEncoder>(cfg, srate, stereo);
}

std::unique_ptr<iFileDecoder> NewFileDecoder(codec format, int descriptor, nframes_t srate,
                                             int* rate) {
  int unused;
  if (!rate) rate = &unused;
  // Unlike in NewFileEncoder, an unknown format goes to libsndfile here, which recognizes the kind
  // of file by its content.
  return format == codec::VORBIS ? Open<VorbisDecoder>(descriptor, srate, *rate)
                                 : Open<SndFileDecoder>(descriptor, srate, *rate);
}

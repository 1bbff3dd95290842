// Sound files: written for loops and for the live stream, read for loops.
#pragma once

#include <memory>
#include <system_error>

#include "looper/core/gyrel_config.h"

/// One file. Not for the audio thread. Each step answers false after an error, with its message;
/// the file is then worth nothing.
class iFileEncoder {
 public:
  virtual ~iFileEncoder() = default;

  /// The descriptor stays the caller's, who closes it after PrepareFileForClosing or, when that
  /// isn't reached, after this object's end.
  virtual bool SetupFileForWriting(int descriptor) = 0;
  /// All `n` frames. `right` is null for mono.
  virtual bool WriteSamplesToDisk(const sample_t* left, const sample_t* right, nframes_t n) = 0;
  virtual bool PrepareFileForClosing() = 0;
  /// After an error, what the system says of it; nothing when that had no part in it.
  virtual std::error_code GetError() const = 0;

  /// For a live mix, whose level nobody has checked: leaves the format some room. Changes the
  /// caller's copy in place.
  virtual void Preprocess(sample_t* /*left*/, sample_t* /*right*/, nframes_t /*n*/) {}
};

/// Vorbis for a format that isn't known.
std::unique_ptr<iFileEncoder> NewFileEncoder(codec format, const GyrConfig& cfg, nframes_t srate,
                                             bool stereo);

/// One file, which may hold anything.
class iFileDecoder {
 public:
  virtual ~iFileDecoder() = default;

  virtual bool IsStereo() const = 0;
  /// How many frames it should have; 0 when its end is missing. What can be read may be less.
  virtual uint64_t GetLength() = 0;
  /// Decodes up to `n` frames, all of them finite numbers; `right` isn't touched for mono. Answers
  /// how many: 0 at the end, -1 where the file is damaged. There may be more behind that.
  virtual int ReadSamples(sample_t* left, sample_t* right, nframes_t n) = 0;
};

/// Null, and a message, for what isn't mono or stereo with `srate` frames a second. The descriptor
/// stays the caller's, who closes it after the decoder's end. `rate` gets that of the file, if it
/// can be read.
std::unique_ptr<iFileDecoder> NewFileDecoder(codec format, int descriptor, nframes_t srate,
                                             int* rate = nullptr);

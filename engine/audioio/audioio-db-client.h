#pragma once

#include <string>

#include "audioio/audioio-proxy.h"

class AUDIO_IO_DB_BUFFER;
class AUDIO_IO_DB_SERVER;

/// Through this the engine reads or writes an object that may be slow, such as a file: the engine's
/// thread copies from or to a ring, and the server's disk thread does the rest. What the disk is
/// too slow for becomes silence of the same length, so that everything behind it keeps its time.
class AUDIO_IO_DB_CLIENT : public AUDIO_IO_PROXY {
 public:
  /// The server must outlive the client, and the child too unless it is handed over.
  AUDIO_IO_DB_CLIENT(AUDIO_IO_DB_SERVER* server, AUDIO_IO* child);
  AUDIO_IO_DB_CLIENT(AUDIO_IO_DB_SERVER* server, std::unique_ptr<AUDIO_IO> child);
  ~AUDIO_IO_DB_CLIENT() override;

  std::string name() const override { return "DB => " + child()->name(); }
  /// Not possible: both answer none.
  AUDIO_IO_DB_CLIENT* clone() const override;
  AUDIO_IO_DB_CLIENT* new_instance() const override { return clone(); }

  /// While open, only what one read delivers changes: blocks that were read ahead are cut.
  void set_buffersize(int samples) override;
  void read_buffer(SAMPLE_BUFFER* buffer) override;
  void write_buffer(SAMPLE_BUFFER* buffer) override;
  void open() override;
  /// An output is complete afterwards.
  void close() override;
  void flush(bool ended) override;
  bool finished() const override { return finished_; }
  std::string error() const override;
  /// What the disk was too slow for since open(), as a part of error(); it may still grow.
  std::string lateness() const;
  void seek_position() override;
  /// Gets another ring, of the size that the server gives now. An output is complete by then.
  void renew_ring();

  /// How often the disk was too slow.
  int xruns() const { return xruns_; }

 private:
  void init();
  void lose(int samples, bool is_new);

  AUDIO_IO_DB_SERVER* server_;
  AUDIO_IO_DB_BUFFER* ring_ = nullptr;  ///< the server's; none while closed
  int late_ = 0;               ///< samples that were silent and are still to come, to be left out
  Relaxed<int64_t> lost_ = 0;  ///< samples since open()
  int xruns_ = 0;
  bool finished_ = false;
};

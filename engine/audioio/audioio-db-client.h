#pragma once

#include <string>

#include "audioio/audioio-proxy.h"

class AUDIO_IO_DB_BUFFER;
class AUDIO_IO_DB_SERVER;

/// Through this the engine reads or writes an object that may be slow, such as a file: the engine's
/// thread copies from or to a ring, and the server's disk thread does the rest.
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
  bool finished() const override { return finished_; }
  void seek_position() override;
  /// Gets another ring, of the size that the server gives now. An output is complete by then.
  void renew_ring();

  /// How often a ring was empty or full when the engine needed it.
  int xruns() const { return xruns_; }

 private:
  void init();

  AUDIO_IO_DB_SERVER* server_;
  AUDIO_IO_DB_BUFFER* ring_ = nullptr;  ///< the server's; none while closed
  std::string xrun_text_;
  int xruns_ = 0;
  bool finished_ = false;
};

#pragma once

#include <memory>
#include <string>

#include "audioio/audioio.h"

/// An audio object that stands in front of another one, its child, and forwards to it. There is
/// always a child; at first it is a null object.
///
/// Derived classes that open in steps of their own do it in this order: pre_child_open(), the
/// child's open(), post_child_open(), AUDIO_IO::open().
class AUDIO_IO_PROXY : public AUDIO_IO {
 public:
  AUDIO_IO_PROXY();

  std::string name() const override { return "Proxy => " + child()->name(); }
  std::string description() const override { return child()->description(); }
  std::string parameter_names() const override { return child()->parameter_names(); }
  void set_parameter(int param, std::string value) override;
  std::string get_parameter(int param) const override { return child()->get_parameter(param); }
  AUDIO_IO_PROXY* clone() const override { return new_instance(); }
  AUDIO_IO_PROXY* new_instance() const override { return new AUDIO_IO_PROXY(); }

  int supported_io_modes() const override { return child()->supported_io_modes(); }
  bool supports_nonblocking_mode() const override { return child()->supports_nonblocking_mode(); }
  bool supports_seeking() const override { return child()->supports_seeking(); }
  bool finite_length_stream() const override { return child()->finite_length_stream(); }
  bool locked_audio_format() const override { return child()->locked_audio_format(); }
  std::string file_name() const override { return child()->file_name(); }

  void open() override;
  void close() override;
  void set_buffersize(int samples) override;
  int buffersize() const override { return buffersize_rep; }
  void read_buffer(SAMPLE_BUFFER* buffer) override { child()->read_buffer(buffer); }
  void write_buffer(SAMPLE_BUFFER* buffer) override { child()->write_buffer(buffer); }
  bool finished() const override { return child()->finished(); }
  std::string error() const override;
  std::string take_error() override;
  void flush(bool ended) override { child()->flush(ended); }
  void seek_position() override { child()->seek_position(); }

  // These change the proxy and its child.
  void set_samples_per_second(int rate) override;
  void assign_audio_format(const VMR_AUDIO_FORMAT& format) override;
  void set_channels(int channels) override;
  void set_sample_format(int number) override;
  void set_interleaved_channels(bool interleaved) override;

  AUDIO_IO* child() const { return child_; }
  /// The old child is destroyed if it was the proxy's own.
  void set_child(std::unique_ptr<AUDIO_IO> child);
  /// The child stays its owner's, and must outlive the proxy.
  void borrow_child(AUDIO_IO* child);

 protected:
  /// Gives the child the proxy's buffer size, mode and format.
  void pre_child_open();
  /// Takes the child's length, and its format when that is locked.
  void post_child_open();

  int buffersize_rep = 0;

 private:
  std::unique_ptr<AUDIO_IO> own_child_;
  AUDIO_IO* child_;
};

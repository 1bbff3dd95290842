#pragma once

#include <memory>
#include <string>
#include <utility>

#include "base/samplebuffer.h"
#include "base/vmr-audio-format.h"
#include "base/vmr-audio-position.h"
#include "base/vmr-audio-time.h"
#include "base/vmr-object.h"

class AUDIO_IO_MANAGER;

/// Base of every input and output of the engine: files, streams, devices, and proxies of these.
///
/// Order of use: set label, mode, format, buffer size and position; open(); then read_buffer() or
/// write_buffer() once a period until finished(); close(). One thread at a time uses an object.
/// Parameters are texts; number 1 is the label: a file name, a device name or a keyword.
class AUDIO_IO : public DYNAMIC_OBJECT<std::string>,
                 public VMR_AUDIO_FORMAT,
                 public VMR_AUDIO_POSITION {
 public:
  enum : int { io_read = 1, io_write = 2, io_readwrite = 4 };

  /// Thrown by open(): the object stays closed.
  class SETUP_ERROR {
   public:
    enum : int {
      sample_format = 0,
      channels = 1,
      sample_rate = 2,
      io_mode = 4,  ///< it can't be opened, or not in this mode
      buffersize = 5,
      object_type = 7,  ///< this kind of object can't serve the request
      unexpected = 8
    };

    SETUP_ERROR(int type, std::string message) : type_(type), message_(std::move(message)) {}
    int type() const { return type_; }
    const std::string& message() const { return message_; }

   private:
    int type_;
    std::string message_;
  };

  AUDIO_IO(std::string label, int mode) : label_(std::move(label)), io_mode_(mode) {}
  ~AUDIO_IO() override;
  AUDIO_IO(const AUDIO_IO&) = default;
  AUDIO_IO& operator=(const AUDIO_IO&) = delete;

  std::string parameter_names() const override { return "label"; }
  void set_parameter(int param, std::string value) override;
  std::string get_parameter(int param) const override { return param == 1 ? label_ : ""; }
  AUDIO_IO* clone() const override = 0;
  AUDIO_IO* new_instance() const override = 0;

  /// A new manager for objects of this kind; most kinds have none.
  virtual std::unique_ptr<AUDIO_IO_MANAGER> create_object_manager() const;

  /// The modes it can be opened in, one bit each.
  virtual int supported_io_modes() const { return io_read | io_write | io_readwrite; }
  virtual bool supports_nonblocking_mode() const { return false; }
  virtual bool supports_seeking() const { return true; }
  virtual bool finite_length_stream() const { return true; }
  /// The format comes from the object itself (a file's header, a server) and is known once it is
  /// open.
  virtual bool locked_audio_format() const { return false; }

  /// Samples of each channel that one read moves.
  virtual void set_buffersize(int samples) = 0;
  virtual int buffersize() const = 0;

  /// Fills the buffer, which takes the channel count and the number of samples that there were.
  virtual void read_buffer(SAMPLE_BUFFER* buffer) = 0;
  virtual void write_buffer(SAMPLE_BUFFER* buffer) = 0;
  /// Until the object has finished.
  void write_silence(int64_t samples);

  /// Derived classes do their own work, then call this one, which seeks to the position set before.
  /// Throws SETUP_ERROR.
  virtual void open();
  /// Derived classes end by calling this one.
  virtual void close();
  bool is_open() const { return open_; }

  /// The end of an input was reached, or an error has occurred.
  virtual bool finished() const = 0;
  /// What has kept the object from reading or writing all of its sound since open(), close()
  /// included: `Unable to write all of "take.wav": No space left on device.` The first error
  /// counts; empty without one. The object may go on in spite of it. Any thread may ask.
  virtual std::string error() const;
  /// An error that nobody has taken yet, also from before the last open(); empty without one. Who
  /// takes it tells the user: each is told once.
  virtual std::string take_error();
  /// Logs an error and keeps it for both. While one waits to be taken, others count as its
  /// consequences. Also for whoever reads or writes the object.
  void report_error(const std::string& text);

  /// Brings what was written so far into the file, where other programs find it. `ended`: the song
  /// has ended, and only another open() or a move to the beginning lets more be written.
  virtual void flush([[maybe_unused]] bool ended) {}

  virtual bool nonblocking_mode() const { return nonblocking_; }
  void toggle_nonblocking_mode(bool on) { nonblocking_ = on; }
  virtual bool is_readable() const { return open_ && io_mode_ != io_write; }
  virtual bool is_writable() const { return open_ && io_mode_ != io_read; }

  /// Two lines about position and format.
  virtual std::string status() const;
  /// One line about the format.
  std::string format_info() const;

  // The format and the position each know the rate; these keep them equal.
  int samples_per_second() const;
  void set_samples_per_second(int rate) override;
  void assign_audio_format(const VMR_AUDIO_FORMAT& format) override;

  /// Moves the file or stream to the position; called after each seek.
  void seek_position() override;

  /// The file that it reads or writes, also while it is closed. Empty for what has none, such as a
  /// device.
  virtual std::string file_name() const { return ""; }
  const std::string& label() const { return label_; }
  void set_label(std::string label) { label_ = std::move(label); }
  int io_mode() const { return io_mode_; }
  void set_io_mode(int mode) { io_mode_ = mode; }

  VMR_AUDIO_TIME position() const { return {position_in_samples(), samples_per_second()}; }
  VMR_AUDIO_TIME length() const { return {length_in_samples(), samples_per_second()}; }
  /// These take the count of samples, whatever its rate.
  void set_position(const VMR_AUDIO_TIME& time) { set_position_in_samples(time.samples()); }
  void set_length(const VMR_AUDIO_TIME& time) { set_length_in_samples(time.samples()); }

 protected:
  /// " s16_le/2ch/44100Hz, buffer 1024."
  std::string format_status() const;

 private:
  std::string label_;
  int io_mode_;
  bool nonblocking_ = false;
  bool open_ = false;
  std::string error_, untold_error_;
};

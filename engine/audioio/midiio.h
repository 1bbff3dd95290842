#pragma once

#include <string>
#include <utility>

#include "base/vmr-object.h"

/// Base of the MIDI devices: streams of bytes. Opened and closed by the control thread, read by the
/// MIDI server's thread.
class MIDI_IO : public DYNAMIC_OBJECT<std::string> {
 public:
  enum : int { io_read = 1, io_write = 2, io_readwrite = 4 };

  std::string parameter_names() const override { return "label,device_name"; }
  void set_parameter(int param, std::string value) override {
    if (param == 1 || param == 2) (param == 1 ? label_ : device_name_) = std::move(value);
  }
  std::string get_parameter(int param) const override {
    return param == 1 ? label_ : param == 2 ? device_name_ : "";
  }
  /// The copy is closed.
  MIDI_IO* clone() const override {
    MIDI_IO* copy = new_instance();
    copy->label_ = label_;
    copy->device_name_ = device_name_;
    copy->io_mode_ = io_mode_;
    copy->nonblocking_ = nonblocking_;
    return copy;
  }
  MIDI_IO* new_instance() const override = 0;

  virtual int supported_io_modes() const { return io_read | io_write | io_readwrite; }
  virtual bool supports_nonblocking_mode() const { return false; }

  /// Answers how many bytes were read; 0 when there are none now, below 0 after an error.
  virtual long read_bytes(void* target, long bytes) = 0;
  /// Answers how many bytes were written.
  virtual long write_bytes(const void* source, long bytes) = 0;

  /// On failure the device stays closed.
  virtual void open() = 0;
  virtual void close() = 0;
  bool is_open() const { return open_; }

  /// Readable when there is input; -1 without one.
  virtual int poll_descriptor() const { return -1; }
  /// An error has occurred, or the input has ended.
  virtual bool finished() const = 0;

  virtual bool nonblocking_mode() const { return nonblocking_; }
  void toggle_nonblocking_mode(bool on) { nonblocking_ = on; }
  virtual bool is_readable() const { return open_ && io_mode_ != io_write; }
  virtual bool is_writable() const { return open_ && io_mode_ != io_read; }

  const std::string& label() const { return label_; }
  int io_mode() const { return io_mode_; }
  void set_io_mode(int mode) { io_mode_ = mode; }

 protected:
  MIDI_IO(std::string label, std::string device_name)
      : label_(std::move(label)), device_name_(std::move(device_name)) {}
  const std::string& device_name() const { return device_name_; }
  void set_open(bool open) { open_ = open; }

 private:
  std::string label_, device_name_;
  int io_mode_ = io_read;
  bool nonblocking_ = false;
  bool open_ = false;
};

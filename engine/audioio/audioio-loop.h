#pragma once

#include <string>

#include "audioio/audio-object.h"
#include "audioio/audioio.h"

/// Routes audio from the outputs of some chains to the inputs of others within one chain setup.
/// What all writers write in a cycle is averaged and given to all readers. An empty write ends the
/// loop.
class LOOP_DEVICE : public AUDIO_OBJECT<LOOP_DEVICE, AUDIO_IO> {
 public:
  LOOP_DEVICE() : AUDIO_OBJECT("uninitialized", io_read) {}
  explicit LOOP_DEVICE(int id);
  ~LOOP_DEVICE() override;

  std::string name() const override { return "Internal loop device"; }
  std::string description() const override {
    return "Loop device that routes data from output to input.";
  }
  std::string parameter_names() const override { return "label,id_number"; }
  void set_parameter(int param, std::string value) override;
  std::string get_parameter(int param) const override;

  int id() const { return id_; }
  /// Each chain that reads from the loop, and each that writes to it, registers once.
  void register_input() { ++registered_inputs_; }
  void register_output() { ++registered_outputs_; }
  void unregister_input() { --registered_inputs_; }
  void unregister_output() { --registered_outputs_; }
  int registered_inputs() const { return registered_inputs_; }
  int registered_outputs() const { return registered_outputs_; }

  void set_buffersize(int) override {}
  int buffersize() const override { return 0; }
  void read_buffer(SAMPLE_BUFFER* buffer) override;
  void write_buffer(SAMPLE_BUFFER* buffer) override;
  bool finished() const override { return finished_; }
  /// Begins again after the end.
  void seek_position() override;
  /// Begins with silence, like a new one.
  void forget_sound();

 private:
  int id_ = 0;
  int writes_ = 0;  ///< in this cycle
  int registered_inputs_ = 0;
  int registered_outputs_ = 0;
  int empty_writes_ = 0;
  bool filled_ = false;
  bool finished_ = false;
  SAMPLE_BUFFER mix_;
};

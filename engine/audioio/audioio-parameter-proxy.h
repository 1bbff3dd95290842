#pragma once

#include <string>
#include <vector>

#include "audioio/audioio-proxy.h"

/// A proxy whose parameters describe its child: the first ones are the proxy's own, the others the
/// child's. The child is made at the first open().
class AUDIO_IO_PARAMETER_PROXY : public AUDIO_IO_PROXY {
 public:
  std::string parameter_names() const override;
  void set_parameter(int param, std::string value) override;
  std::string get_parameter(int param) const override;
  void close() override;

 protected:
  struct KIND {
    const char* module;      ///< for the log
    const char* log_prefix;  ///< of each line there
    const char* names;       ///< of the proxy's own parameters
    int own_count;
    int child_type;  ///< the number of the parameter that tells the object factory what to make
  };

  explicit AUDIO_IO_PARAMETER_PROXY(const KIND& kind) : kind_(kind) {}

  void log(const std::string& text) const;
  void store_parameter(int param, std::string value);
  /// False when the object factory doesn't know the type: the child is a null object then.
  bool make_child();
  /// Moves the child to a position, at once or when it opens.
  void seek_child(int64_t position);

 private:
  std::string stored_parameter(int param) const;

  const KIND kind_;
  std::vector<std::string> params_;
  bool made_ = false, known_ = false;
};

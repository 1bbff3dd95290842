#pragma once

#include <string>
#include <vector>

#include "audioio/audio-object.h"
#include "audioio/audioio-proxy.h"
#include "base/vmr-logger.h"

/// A proxy whose parameters describe its child: the first ones are the proxy's own, the others the
/// child's. The child is made as soon as its type is known, and anew when that changes.
class AUDIO_IO_PARAMETER_PROXY : public AUDIO_IO_PROXY {
 public:
  std::string parameter_names() const override;
  void set_parameter(int param, std::string value) override;
  std::string get_parameter(int param) const override;

 protected:
  struct KIND {
    MODULE_LOG log;
    const char* names;  ///< of the proxy's own parameters
    int own_count;
    int child_type;  ///< the number of the parameter that tells the object factory what to make
  };

  AUDIO_IO_PARAMETER_PROXY(AUDIO_OBJECT_FACTORY factory, const KIND& kind)
      : kind_(kind), factory_(factory) {}

  AUDIO_OBJECT_FACTORY factory() const { return factory_; }

  void store_parameter(int param, std::string value);
  /// Throws SETUP_ERROR when the object factory doesn't know the type: a null object would take a
  /// recording and lose it, and never end.
  void check_child(const std::string& section) const;
  /// Moves the child to a position, at once or when it opens.
  void seek_child(int64_t position);

  const KIND kind_;

 private:
  std::string stored_parameter(int param) const;
  void make_child();

  const AUDIO_OBJECT_FACTORY factory_;
  std::vector<std::string> params_;
  bool known_ = false;  ///< else the child is a null object
};

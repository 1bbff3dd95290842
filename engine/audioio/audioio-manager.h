#pragma once

#include <string>
#include <vector>

#include "audioio/audioio.h"

/// Looks after all audio objects of one kind in a chain setup, such as those that share one
/// connection to a server. It only borrows the objects.
class AUDIO_IO_MANAGER : public DYNAMIC_OBJECT<std::string> {
 public:
  AUDIO_IO_MANAGER* clone() const override = 0;
  AUDIO_IO_MANAGER* new_instance() const override = 0;

  virtual bool is_managed_type(const AUDIO_IO* object) const = 0;
  virtual void register_object(AUDIO_IO* object) = 0;
  /// -1 when the object is not registered.
  virtual int get_object_id(const AUDIO_IO* object) const = 0;
  virtual std::vector<int> get_object_ids() const = 0;
  virtual void unregister_object(int id) = 0;
};

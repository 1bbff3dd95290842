#pragma once

#include <string>

#include "base/resource-file.h"

/// The engine's settings: the user's own, and where those are silent the installed ones. Build one
/// where a setting is needed and let it go; a changed setting is saved at its end.
class VMR_RESOURCES {
 public:
  VMR_RESOURCES();
  ~VMR_RESOURCES();
  VMR_RESOURCES(const VMR_RESOURCES&) = delete;
  VMR_RESOURCES& operator=(const VMR_RESOURCES&) = delete;

  /// Empty for an unknown key. "user-resource-directory" is the directory of the user's own files.
  std::string resource(const std::string& key) const;
  bool resource_is_true(const std::string& key) const;
  bool has(const std::string& key) const;
  /// Sets it for this user.
  void set_resource(const std::string& key, const std::string& value);
  /// False when the installed settings are missing.
  bool is_available() const { return available_; }

 private:
  RESOURCE_FILE global_, user_;
  std::string user_directory_;
  bool available_ = true;
};

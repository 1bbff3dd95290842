#pragma once

#include <string>

/// A directory for temporary files that only this user can enter. It is removed at the end if its
/// files are gone by then.
class PRIVATE_TEMP_DIRECTORY {
 public:
  PRIVATE_TEMP_DIRECTORY() = default;
  explicit PRIVATE_TEMP_DIRECTORY(const std::string& name) { create_directory(name); }
  ~PRIVATE_TEMP_DIRECTORY();
  PRIVATE_TEMP_DIRECTORY(const PRIVATE_TEMP_DIRECTORY&) = delete;
  PRIVATE_TEMP_DIRECTORY& operator=(const PRIVATE_TEMP_DIRECTORY&) = delete;

  void set_base_directory(const std::string& path) { base_ = path; }
  /// The one that was set, else the environment's, else /tmp.
  std::string base_directory() const;

  /// Uses the directory of that name if it exists already. See `is_valid` for success.
  void create_directory(const std::string& name);
  void remove_directory();
  bool is_valid() const { return valid_; }
  /// Empty when there is no valid directory.
  std::string path() const { return valid_ ? path_ : std::string(); }

  /// The path of a file that doesn't exist yet; empty when there is none.
  std::string new_file_name(const std::string& prefix, const std::string& suffix);

 private:
  std::string path_, base_;
  int counter_ = 0;
  bool valid_ = false;
};

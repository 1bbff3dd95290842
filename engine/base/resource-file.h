#pragma once

#include <map>
#include <optional>
#include <string>
#include <vector>

/// A text file of settings, "key = value", that keeps its comments and its order when it is
/// written back. A missing file is an empty one.
class RESOURCE_FILE {
 public:
  /// Loads the file, unless the name is empty.
  explicit RESOURCE_FILE(const std::string& file_name = "");
  virtual ~RESOURCE_FILE() = default;

  const std::string& file_name() const { return file_name_; }
  void set_file_name(const std::string& name) { file_name_ = name; }

  /// Keys from before stay unless the file has them too.
  void load();
  /// Replaces the file as a whole. On failure the old file stays, a message is logged and
  /// `is_modified` stays true.
  void save();
  bool is_modified() const { return modified_; }

  bool has(const std::string& key) const { return values_.count(key) > 0; }
  /// Empty for an unknown key.
  std::string resource(const std::string& key) const;
  bool resource_is_true(const std::string& key) const { return resource(key) == "true"; }
  void set_resource(const std::string& key, const std::string& value);
  /// In the order of their bytes.
  std::vector<std::string> keys() const;

 private:
  /// A setting with the lines that continue it, or a comment, which has no key.
  struct Entry {
    std::optional<std::string> key;
    std::string text;
  };

  std::string file_name_;
  std::map<std::string, std::string> values_;
  std::vector<Entry> entries_;
  bool modified_ = false;
};

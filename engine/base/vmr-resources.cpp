/*
 * Looks settings up in two files, the user's first and then the installed one. Both are read when
 * the object is built; changes go only to the user's settings in memory, and the destructor writes
 * them out.
 */
#include "base/vmr-resources.h"

#include <cstdlib>
#include <filesystem>

#include "base/vmr-logger.h"
#include "base/vmr-version.h"
#include "basics/own_files.h"

namespace {

constexpr MODULE_LOG Log("vmr-resources.cpp");

std::string GlobalFile() { return OwnFile("share/volmira2.2/volmira/volmirarc"); }

void Warn(const std::string& text) { Log(VMR_LOGGER::INFO, "WARNING: ", text); }

}  // namespace

VMR_RESOURCES::VMR_RESOURCES() : global_(GlobalFile()) {
  // A file that is there but has no keys counts as missing too.
  if (global_.keys().empty()) {
    Warn("Global resource file '" + GlobalFile() +
         "' not available! Volmira may not function properly!");
    available_ = false;
  }
  const char* home = std::getenv("HOME");
  // Without a home directory `user_directory_` stays empty, which also keeps the destructor from
  // saving.
  if (home == nullptr) return;
  user_directory_ = std::string(home) + "/.volmira";
  user_.set_file_name(user_directory_ + "/volmirarc");
  user_.load();
  if (user_.has("user-resource-directory"))
    Warn("Old resource data found in '" + user_directory_ +
         ". You can reset configuration parameters by removing the old rc-file.");
}

VMR_RESOURCES::~VMR_RESOURCES() {
  if (!user_.is_modified() || user_directory_.empty()) return;
  // Written only along with a real change; merely reading settings leaves the user's file alone.
  user_.set_resource("volmira-version", VMR_LIBRARY_VERSION);
  // Should this fail, saving says why.
  std::error_code ignored;
  // The directory must exist before the file can be saved in it. One that is already there is no
  // error.
  std::filesystem::create_directory(user_directory_, ignored);
  user_.save();
}

std::string VMR_RESOURCES::resource(const std::string& key) const {
  if (key == "user-resource-directory") return user_directory_;
  // The key decides, not the value: an empty value of the user's still hides the installed one.
  return user_.has(key) ? user_.resource(key) : global_.resource(key);
}

bool VMR_RESOURCES::resource_is_true(const std::string& key) const {
  return user_.has(key) ? user_.resource_is_true(key) : global_.resource_is_true(key);
}

bool VMR_RESOURCES::has(const std::string& key) const { return user_.has(key) || global_.has(key); }

void VMR_RESOURCES::set_resource(const std::string& key, const std::string& value) {
  user_.set_resource(key, value);
}

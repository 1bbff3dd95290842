// How things appear at their destination: complete, and never in another's place.
#pragma once

#include <string>
#include <utility>

bool exists(const std::string& path);

/// Answers an error, or 0. What stands at `destination` already stays there.
int rename_new(const std::string& path, const std::string& destination);

/// The path of a hidden folder beside the destination, named after one that is moved.
std::string workshop_folder(const std::string& source_folder, const std::string& destination);

/// Such a folder. A new folder is there until it has its owner and mode, and a file from another
/// disk until the new one has it. One run at a time is in it.
class Workshop {
 public:
  explicit Workshop(std::string folder) : folder_(std::move(folder)) {}
  ~Workshop() { leave(); }
  Workshop(const Workshop&) = delete;
  Workshop& operator=(const Workshop&) = delete;

  /// Answers an error, or 0. EWOULDBLOCK says that another run is there: see `wait_for_other_run`.
  int enter(bool makes);
  /// Removes it, if it is empty. Answers an error when the disk takes no more changes, or 0.
  int leave();

  const std::string& folder() const { return folder_; }
  /// Since `enter`, or else -1.
  int descriptor() const { return lock_; }

 private:
  const std::string folder_;
  int lock_ = -1;
};

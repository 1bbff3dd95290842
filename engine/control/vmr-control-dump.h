#pragma once

#include <fstream>
#include <memory>
#include <string>

class AUDIO_IO;
class VMR_CONTROL_OBJECTS;

/// Writes what the control object knows as lines of a name and a value, for programs that read
/// them: on standard output or into a file. What isn't there has an empty value.
class VMR_CONTROL_DUMP {
 public:
  explicit VMR_CONTROL_DUMP(VMR_CONTROL_OBJECTS& control) : control_(control) {}

  /// Writes into this file from now on. When that fails, the answer is false and nothing changes.
  bool open(const std::string& filename);

  void status();
  void position();
  void length();
  void chainsetup_status();
  void selected_chains();
  /// Selects that operator of the selected chain. Both count from 1.
  void chain_operator_value(int chainop, int param);

  // `side` is "ai" or "ao"; the object may be none.

  void label(const std::string& side, const AUDIO_IO* object);
  void position(const std::string& side, const AUDIO_IO* object);
  void length(const std::string& side, const AUDIO_IO* object);
  void open_state(const std::string& side, const AUDIO_IO* object);

 private:
  void write(const std::string& name, const std::string& value);

  VMR_CONTROL_OBJECTS& control_;
  std::unique_ptr<std::ofstream> file_;
};

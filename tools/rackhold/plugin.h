// Plug-ins as they lie in their libraries.
#pragma once

#include <dssi.h>

#include <forward_list>
#include <optional>
#include <string>

struct host_dll_t {
  std::string name;       ///< as on the command line, which may give a whole path
  std::string base;       ///< the name without ".so"
  std::string directory;  ///< where it was found
  DSSI_Descriptor_Function dssi_descriptor;      ///< null in a library of LADSPA plug-ins
  LADSPA_Descriptor_Function ladspa_descriptor;  ///< used when the other one is null
};

struct host_plugin_t {
  int number;  ///< 0, 1, 2, ... as the command line names them
  const host_dll_t& dll;
  DSSI_Descriptor descriptor;  ///< of a LADSPA plug-in, without any DSSI function

  const LADSPA_Descriptor& ladspa() const { return *descriptor.LADSPA_Plugin; }
};

/// Opens a library, given as a whole path or as a name in a folder of DSSI_PATH. Answers the folder
/// that has it. `quiet`: without messages.
std::optional<std::string> load(const std::string& name, void*& handle, bool quiet = false);

/// All plug-ins that the command line names. They stay where they are.
class Plugins {
 public:
  /// The plug-in that "LIBRARY:LABEL" names; without a label, one of this library that was found
  /// before, or its first. The program ends when there is none.
  const host_plugin_t& find(const std::string& argument);

 private:
  const host_dll_t& open(const std::string& name);

  std::forward_list<host_dll_t> dlls_;
  std::forward_list<host_plugin_t> plugins_;  // the newest first
  int count_ = 0;
};

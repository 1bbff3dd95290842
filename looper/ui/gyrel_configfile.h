// The user's configuration file, $HOME/.gyrel/.gyrel.rc.
#pragma once

#include "looper/core/gyrel_app.h"
#include "looper/core/gyrel_config.h"
#include "looper/ui/gyrel_bindings.h"
#include "looper/ui/gyrel_screen.h"

/// All that the file says. It outlives everybody who reads it.
class ConfigFile {
 public:
  explicit ConfigFile(Gyrel& app) : im(app, settings) {}

  /// Installs the file when the user has none, and replaces one of another version, which is kept
  /// as a backup. Once, after the variables that the program itself declares. A file that can't be
  /// used ends the process.
  void Parse();

  GyrConfig settings;
  InputMatrix im;
  GyrScreen screen;
};

#pragma once

#include <sys/types.h>

#include <optional>
#include <string>

#include "tools/rackhold/plugin.h"

/// Starts a plug-in's GUI, if there is one: a program in the folder that is named after the library
/// and lies beside it. Its own name begins with the plug-in's label or else the library's name, and
/// an underscore. `url` is where it finds the plug-in, `tag` what tells the user which one it is.
/// Answers its process group, which has nobody else in it.
std::optional<pid_t> startGUI(const host_plugin_t& plugin, const std::string& url,
                              const std::string& tag);

/// Whether a program in this process group has that UDP port.
bool has_port(pid_t group, unsigned port);

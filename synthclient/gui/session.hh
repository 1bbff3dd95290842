// Session files: the names of the patches that were open.
#pragma once

#include <string>
#include <vector>

#include "synthclient/gui/program.hh"
#include "synthclient/library/client_hooks.hh"

namespace PeloGtk {

/// What a session's file says. Patches in its folder are named from there, so that the folder can
/// be moved. Those without a file of their own are left out, and reported.
std::string session_text(const std::string& session_file,
                         const std::vector<std::string>& patch_files, ClientHooks& hooks);

/// The same, back. What can't be read is reported; what stands before it isn't lost.
std::vector<std::string> read_session(const std::string& session_file, ClientHooks& hooks);

}  // namespace PeloGtk

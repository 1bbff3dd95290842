// Where the system's own files are.
#pragma once

#include <string>
#include <string_view>

/// The full path of one, such as "share/gyrel/general-midi.xml" or "bin/Tickora". It is found from
/// the place of the program or shared library that this call is linked into, so that the system
/// runs wherever it is installed, and in the build folder.
// Hidden, since each library has to ask for itself and not for the program that has loaded it.
[[gnu::visibility("hidden")]] std::string OwnFile(std::string_view path);

// The pieces of file names.
#pragma once

#include <string>
#include <string_view>

/// What stands behind the last slash that something follows: "b/" of "a/b/", "/" of "//".
std::string_view last_component(std::string_view name);

/// The same without the slashes at its end; "/" stays.
std::string_view base_name(std::string_view name);

/// "a" of "a/b/", "/" of "/a", "." of "a".
std::string directory_name(std::string_view name);

/// Removes the slashes behind the last component. Answers whether there were any.
bool strip_trailing_slashes(std::string& name);

/// A name within a directory, with one slash between them: "/usr/bin" of "/usr/" and "/bin".
std::string join_names(std::string_view directory, std::string_view name);

/// Whether both name the same entry of the same directory. Ends the program when one of their
/// directories can't be examined.
bool same_name(std::string_view a, std::string_view b);

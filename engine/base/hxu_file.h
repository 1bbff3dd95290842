#pragma once

#include <string>
#include <string_view>
#include <system_error>

/// Writes a file that somebody could miss: beside the old one, to the disk, then over it. On any
/// error the old file stays as it was. Links are followed and the file's mode is kept.
std::error_code hxu_replace_file(const std::string& path, std::string_view content);

#pragma once

#include <string>
#include <string_view>

namespace LibPeloClient {

/// As the C locale has it.
inline constexpr const char* kWhiteSpace = " \t\n\v\f\r";

/// The engine's names and values, and names of files, may be any bytes. Windows and XML can only
/// hold UTF-8, and XML no control characters: all other bytes become a character each, from a range
/// that nobody else uses. Clean text stays as it is.
std::string clean_text(std::string_view bytes);
/// The bytes again.
std::string original_text(std::string_view clean);

}  // namespace LibPeloClient

// Where in a module something was done, for findings.
#pragma once

#include <source_location>

namespace kern {

using Place = std::source_location;

}  // namespace kern

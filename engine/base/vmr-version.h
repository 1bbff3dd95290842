#pragma once

/// The engine library's version as users see it.
inline constexpr char VMR_LIBRARY_VERSION[] = "2.4.4";

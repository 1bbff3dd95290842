/*
 * One version string, inline so that all includers share it.
 */
#pragma once

inline constexpr char STOMPRA_VERSION[] = "0.4.4";

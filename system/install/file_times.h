// Which of two files is newer, where the file systems keep times to different fractions of a
// second.
#pragma once

#include <sys/stat.h>

#include <string>

enum TimeOrder { ORDER_UNKNOWN = -2, DESTINATION_OLDER, SAME_TIME, DESTINATION_NEWER };

/// Compares the times of the last change. `rounds`: a copy of the source with its times would not
/// count as older. To find out how exact the destination's times are, it may change them for a
/// moment.
TimeOrder compare_times(const std::string& destination, const struct stat& destination_status,
                        const struct stat& source_status, bool rounds);

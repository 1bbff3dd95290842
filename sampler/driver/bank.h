// Banks: all patches in one XML file, with the paths of their samples. GTK thread only.
#pragma once

#include <functional>
#include <string>

/// Answers the file's size, or -1 and leaves the old file as it was. It never writes over a sample
/// that a patch plays.
int beef_write(const std::string& path);

/// Puts the file's patches in place of all others. Answers 0; or -1, with the reason on standard
/// error and the patches as they were. A sample that can't be loaded is no failure: its patch keeps
/// the file's name and points for the next save. Start the driver first: older banks don't say the
/// rate of their points, and are taken to have the present one. Loading the samples takes its time:
/// `meanwhile` is called as by patch_sample_load, when all patches have their other settings
/// already.
int beef_read(const std::string& path, const std::function<void()>& meanwhile = {});

// Banks: all patches in one XML file, with the paths of their samples. GTK thread only.
#pragma once

#include <string>

/// Whether that file is there and holds a bank.
bool beef_is_bank(const std::string& path);

/// Answers the file's size, or -1 and leaves the old file as it was. It only replaces a bank or an
/// empty file.
int beef_write(const std::string& path);

/// Puts the file's patches in place of all others. Answers 0; or -1, with the reason on standard
/// error and the patches as they were. Their samples come later (see `patch_take_samples`); one
/// that can't be loaded is no failure: its patch keeps the file's name and points for the next
/// save. Start the driver first: older banks don't say the rate of their points, and are taken to
/// have the present one.
int beef_read(const std::string& path);

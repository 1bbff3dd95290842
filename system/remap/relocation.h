#pragma once

#include <cstdio>

#include "system/remap/device.h"

/// Turns the device into the image that its superblock describes, and says on `progress` how far it
/// is. Cut off at any moment, even by a power cut, it goes on where it was when it is called again.
/// Throws before it has changed anything when the device is damaged or too full.
void relocate(Device& device, std::FILE* progress);

#pragma once

#include <string>

/// Types into the window at the mouse: names of X, such as "L ampersand BackSpace". The X server
/// gets each key and its release in one message. xdotool sends two, and a busy machine that holds
/// it between them has the key down for long enough to repeat.
void Type(const std::string& keys);

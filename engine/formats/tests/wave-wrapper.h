/*
 * Picks a wrapper's child by the ending of its file name: a WAVE file, or another wrapper that
 * gets the same function and so can nest further. Other names give no child.
 */
#pragma once

#include <memory>
#include <string>

#include "base/hxu_utils.h"
#include "formats/audioio-vwf.h"
#include "formats/audioio-wave.h"

/// A wave wrapper for WAVE files and other wrappers.
struct WRAPPER : VWFFILE {
  WRAPPER() : VWFFILE(MakeChild) {}

  static std::unique_ptr<AUDIO_IO> MakeChild(const std::string& arguments) {
    const std::string name = hxu_get_argument(1, arguments);
    if (name.ends_with(".wav")) return std::make_unique<WAVEFILE>(name);
    if (name.ends_with(".vwf")) return std::make_unique<VWFFILE>(MakeChild, name);
    return nullptr;
  }
};

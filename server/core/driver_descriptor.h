#pragma once

#include <cstddef>
#include <cstdint>

/// What a driver file and the server exchange before a driver exists. Plain C records: drivers are
/// built apart from the server.
extern "C" {

enum jack_driver_option_type_t : int {
  JackDriverParamInt = 1,
  JackDriverParamUInt,
  JackDriverParamChar,
  JackDriverParamString,
  JackDriverParamBool
};

constexpr int JACK_DRIVER_NAME_MAX = 15;
constexpr int JACK_DRIVER_PARAM_STRING_MAX = 63;

union jack_driver_option_value_t {
  uint32_t ui;
  int32_t i;
  char c;
  char str[JACK_DRIVER_PARAM_STRING_MAX + 1];
};

struct jack_driver_option_desc_t {
  char name[JACK_DRIVER_NAME_MAX + 1];
  char character;  // the option's letter, not h
  jack_driver_option_type_t type;
  jack_driver_option_value_t value;  // when the option is not given
  char short_desc[64];
  char long_desc[1024];
};

struct jack_driver_option_t {
  char character;
  jack_driver_option_value_t value;
};

struct jack_driver_desc_t {
  char name[JACK_DRIVER_NAME_MAX + 1];
  char file[4096 + 1];  // filled in by the loader
  uint32_t nparams;
  jack_driver_option_desc_t* params;
};

/// A singly linked list; nodes come from malloc.
struct JSList {
  void* data;
  JSList* next;
};
}

/// Every driver file exports these two, with C linkage:
///   "driver_get_descriptor": a new descriptor, from malloc with its parameters; the file is closed
///   right afterwards.
///   "driver_initialize": the opened driver, or null with everything undone. `params` holds a
///   jack_driver_option_t for each option that was given.
class JackDriverClientInterface;
class JackEngine;
class JackSynchro;
using JackDriverDescFunction = jack_driver_desc_t* (*)();
using JackDriverInitFunction = JackDriverClientInterface* (*)(JackEngine*, JackSynchro**,
                                                              const JSList* params);

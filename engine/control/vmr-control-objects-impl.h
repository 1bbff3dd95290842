// Shared by the source files of VMR_CONTROL_OBJECTS only.
#pragma once

#include "base/dbc.h"
#include "base/hxu_utils.h"
#include "base/vmr-logger.h"
#include "control/vmr-control-objects.h"
#include "setup/vmr-chainsetup.h"

static constexpr char kUnit[] = "vmr-control-objects";

static inline void Log(const std::string& text) {
  VMR_LOGGER::instance().log_message(VMR_LOGGER::INFO, kUnit, text);
}

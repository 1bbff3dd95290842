// Shared by the source files of VMR_CONTROL_OBJECTS only.
#pragma once

#include "base/dbc.h"
#include "base/hxu_utils.h"
#include "base/vmr-logger.h"
#include "control/vmr-control-objects.h"
#include "setup/vmr-chainsetup.h"

static constexpr char kUnit[] = "vmr-control-objects";
static constexpr MODULE_LOG Log(kUnit);

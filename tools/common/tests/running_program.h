#pragma once

#include "support/running_program.h"

using house::FreePort;
using house::RunningProgram;

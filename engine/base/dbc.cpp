/*
 * Turns a broken contract into one warning line for the logger, then returns to the caller.
 */
#include "base/dbc.h"

#include "base/hxu_utils.h"
#include "base/vmr-logger.h"

void dbc_warn(const char* kind, const char* condition, const char* unit, int line) {
  VMR_LOGGER::warn({"Warning: ", kind, " failed - \"", condition, "\", ", unit, ", ",
                    hxu_number_to_string(line), "."});
}

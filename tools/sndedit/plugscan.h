// What Plugscan knows of a LADSPA plug-in that it offers to the editor.
#pragma once

#include <ladspa.h>

#include <vector>

#include "tools/sndedit/plugin_api.h"

struct LadspaEffect {
  const LADSPA_Descriptor* descriptor;
  std::vector<Parameter> parameters;  ///< of its control inputs, in their order
};

/// Runs the effect over the selected regions, channel by channel. `custom_data` is a LadspaEffect.
Sample* ladspa_meta_apply_filter(Sample* sample, const ParameterValue* values, void* custom_data);

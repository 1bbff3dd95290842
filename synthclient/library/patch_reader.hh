// What patch files say, piece by piece.
#pragma once

#include <libxml/tree.h>

#include <memory>

#include "synthclient/library/client_hooks.hh"
#include "synthclient/library/model.hh"

namespace LibPeloClient {

// Elements of the patch's file. What can't be used is reported through the hooks' `error`.

std::unique_ptr<NodeModel> parse_node(const PatchModel& patch, const xmlNode* element);
ConnectionModel parse_connection(const PatchModel& patch, const xmlNode* element);
PresetModel parse_preset(const PatchModel& patch, const xmlNode* element, ClientHooks& hooks);
/// The values that old files have outside of a preset.
PresetModel parse_older_controls(const PatchModel& patch, const xmlNode* root, ClientHooks& hooks);

/// Takes author and description from the patch's file, where the model doesn't know them.
void read_texts(PatchModel& patch);

/// If the patch's file has the digest that the engine tells, another client has loaded the patch
/// from there or saved it, so a save may replace what is there now. Author and description are then
/// the file's again, unless they were changed here.
void take_saved_file(PatchModel& patch);

/// Whether the patch isn't what its file says, or has none. Its subpatches' insides don't count,
/// and neither does what a partly loaded patch lacks.
bool differs_from_file(const PatchModel& patch);

}  // namespace LibPeloClient

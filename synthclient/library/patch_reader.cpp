/*
 * Turns the elements of a patch's XML into models, and tells whether a patch still says what its
 * file says. For that comparison the patch is first written to a document by patch_document; then
 * both documents go through the same parsing into a sorted map of texts, so that rounding or the
 * order of nodes makes no difference. The parsers leave the patch alone, while read_texts and
 * take_saved_file change it. Author and description are unknown when they have no value, which
 * isn't the same as empty.
 */
#include "synthclient/library/patch_reader.hh"

#include <algorithm>
#include <map>

#include "basics/number_text.h"
#include "synthclient/library/patch_writer.hh"
#include "synthclient/library/text.hh"
#include "synthclient/library/xml.hh"

namespace LibPeloClient {

namespace {

/// Ports in the engine have no "/" in their names, those in old files may.
std::string port_name(const xmlNode* element, std::string_view name) {
  std::string port = xml::child_text(element, name);
  std::ranges::replace(port, '/', '-');
  return port;
}

// An empty node name means a port of the patch itself: in "/synth", port "gain" becomes
// "/synth/gain", and with node "osc" it becomes "/synth/osc/gain". With `of_node` such a control
// is refused. One that can't be used is reported and left out, and the others still count.
void parse_control(PresetModel& preset, const xmlNode* element, bool of_node, ClientHooks& hooks) {
  const std::string node = xml::child_text(element, "node-name");
  const std::string port = port_name(element, "port-name");
  if (port.empty() || (node.empty() && of_node)) {
    hooks.error("Unable to parse control in patch file ( node = " + node + ", port = " + port +
                ")");
    return;
  }
  preset.controls.push_back({preset.patch_path + (node.empty() ? "" : "/" + node) + "/" + port,
                             leading_number(xml::child_text(element, "value"))});
}

/// What a patch's file says, as far as the patch would be another one without it: by paths and
/// keys.
class Contents {
 public:
  // The ports come first, as ranges and values are looked up in them and are ignored when the
  // patch has no such port.
  Contents(const PatchModel& patch, const xmlNode* root) {
    add_ports(patch);
    for (auto& [name, child] : patch.children) add_ports(*child);

    EmptyClientHooks nobody;
    for (const xmlNode* child = root->children; child; child = child->next) {
      const std::string name = xml::name(child);
      // An author that the model doesn't know is missing from the document made of it, so the
      // file's must not count as a difference.
      if ((name == "author" && patch.author) || (name == "description" && patch.description)) {
        if (const std::string text = xml::text(child); !text.empty()) all_[name] = text;
      } else if (name == "node" || name == "subpatch") {
        add_node(*parse_node(patch, child), name == "node");
      } else if (name == "connection") {
        const auto [source, destination] = parse_connection(patch, child);
        // The key alone is what counts, with an empty value; a connection listed twice is one
        // entry.
        all_[source + " -> " + destination];
      } else if (name == "preset") {
        const PresetModel preset = parse_preset(patch, child, nobody);
        if (preset.name == "default") add_controls(preset);
      }
    }
    // After the presets, so a value outside of them wins wherever it stands in the file.
    add_controls(parse_older_controls(patch, root, nobody));
  }

  bool operator==(const Contents& other) const { return all_ == other.all_; }
  // Compares keys with their values: {a=1, b=2} includes {a=1} but not {a=3}. Both maps are
  // sorted, as std::ranges::includes needs.
  bool includes(const Contents& other) const { return std::ranges::includes(all_, other.all_); }

 private:
  void add_ports(const NodeModel& node) {
    for (auto& port : node.ports) ports_[port->path] = port.get();
  }

  /// Also a subpatch. How many voices it has was chosen when it was loaded.
  void add_node(const NodeModel& node, bool has_plugin) {
    const PluginModel& plugin = *node.plugin;
    std::string& kind = all_[node.path()];
    if (has_plugin) {
      kind = std::string(plugin_type_name(plugin.type)) + "\n" + plugin.plugin_label + "\n" +
             (plugin.type == PluginModel::Internal ? "" : plugin.library_name) +
             (node.polyphonic() ? "\npolyphonic" : "");
    }
    for (auto& [key, value] : node.metadata) {
      if (key != "polyphony") all_[node.path() + "\n" + key] = value;
    }
    for (auto& port : node.ports) {
      const auto known = ports_.find(port->path);
      if (known == ports_.end()) continue;
      // The element's port has only the range from the file, so the port's real limits come from
      // the patch. If those are 0 and 1, a file's 0 to 1 adds nothing, just like a file without a
      // range.
      const auto [min, max] = std::pair(known->second->min, known->second->max);
      const std::string range = range_text(port->user_min, port->user_max);
      if (range != range_text(min, min < max ? max : min + 1)) {  // a slider needs some range
        all_[port->path + "\nrange"] = range;
      }
    }
  }

  /// Later ones replace earlier ones.
  void add_controls(const PresetModel& preset) {
    for (auto& [path, value] : preset.controls) {
      const auto known = ports_.find(path);
      if (known == ports_.end()) continue;
      const std::string text = NumberText(value, 6);
      // A default value is the same as none, also when it replaces another: 0.5 followed by the
      // default 0 leaves no entry. Both are compared as the text that a file would have.
      if (text == NumberText(known->second->default_value, 6)) {
        all_.erase(path + "\nvalue");
      } else {
        all_[path + "\nvalue"] = text;
      }
    }
  }

  static std::string range_text(float min, float max) {
    return NumberText(min, 6) + " " + NumberText(max, 6);
  }

  std::map<std::string, const PortModel*> ports_;  ///< those that the patch has now, by path
  std::map<std::string, std::string> all_;
};

}  // namespace

// Serves subpatches too, whose file name and polyphony become metadata. An element with no meaning
// of its own here is kept as metadata unless it is empty, so that a save can write it back.
std::unique_ptr<NodeModel> parse_node(const PatchModel& patch, const xmlNode* element) {
  auto node = std::make_unique<NodeModel>(patch.path() + "/" + xml::child_text(element, "name"));
  auto plugin = std::make_shared<PluginModel>();
  for (const xmlNode* child = element->children; child; child = child->next) {
    const std::string name = xml::name(child), text = xml::text(child);
    if (name.empty() || name == "name") continue;
    if (name == "polyphonic") {
      node->set_polyphonic(text == "true");
    } else if (name == "type") {
      plugin->type = plugin_type(text);
    } else if (name == "library-name") {
      plugin->library_name = text;
    } else if (name == "plugin-label") {
      plugin->plugin_label = text;
    } else if (name == "port") {
      auto port = std::make_shared<PortModel>();
      port->path = node->path() + "/" + xml::child_text(child, "name");
      port->min = port->user_min = leading_number(xml::child_text(child, "user-min"));
      port->max = port->user_max = leading_number(xml::child_text(child, "user-max"));
      node->ports.push_back(std::move(port));
    } else if (name == kDssiProgram) {
      // Bank 2 and program 5 become "2/5", which the writer takes apart again.
      node->metadata[name] =
          xml::child_text(child, "bank") + "/" + xml::child_text(child, "program");
    } else if (name == "dssi-configure") {
      node->metadata[std::string(kDssiConfigure) + xml::child_text(child, "key")] =
          xml::child_text(child, "value");
    } else if (!text.empty()) {
      node->metadata[name] = text;
    }
  }
  node->plugin = std::move(plugin);
  return node;
}

ConnectionModel parse_connection(const PatchModel& patch, const xmlNode* element) {
  const auto end = [&](const std::string& which) {
    return patch.path() + "/" + xml::child_text(element, which + "-node") + "/" +
           port_name(element, which + "-port");
  };
  return {end("source"), end("destination")};
}

PresetModel parse_preset(const PatchModel& patch, const xmlNode* element, ClientHooks& hooks) {
  PresetModel preset = {xml::child_text(element, "name"), patch.path(), {}};
  if (preset.name.empty()) {
    hooks.error("Preset in patch file has no name.");
    preset.name = "Unnamed";
  }
  for (const xmlNode* child = element->children; child; child = child->next) {
    if (xml::name(child) == "control") parse_control(preset, child, false, hooks);
  }
  return preset;
}

PresetModel parse_older_controls(const PatchModel& patch, const xmlNode* root, ClientHooks& hooks) {
  PresetModel preset = {"default", patch.path(), {}};
  for (const xmlNode* child = root->children; child; child = child->next) {
    if (xml::name(child) == "control") parse_control(preset, child, true, hooks);
  }
  return preset;
}

void read_texts(PatchModel& patch) {
  // Once the file was read both have a value, even if an empty one, so it isn't read again; after
  // a failure they stay unknown and a later call tries once more.
  if (patch.filename.empty() || (patch.author && patch.description)) return;
  std::string ignored;
  const xml::Document file = xml::read(original_text(patch.filename), ignored);
  const xmlNode* root = file ? xmlDocGetRootElement(file.get()) : nullptr;
  if (!root) return;
  if (!patch.author) patch.author = xml::child_text(root, "author");
  if (!patch.description) patch.description = xml::child_text(root, "description");
}

void take_saved_file(PatchModel& patch) {
  const std::string& told = patch.metadata[kFileDigest];
  if (told == patch.file_digest()) return;
  const auto old_text = patch.file_text;
  patch.set_file(patch.filename);
  if (told != patch.file_digest()) patch.file_text = old_text;  // somebody else has written it
  if (patch.file_text == old_text) return;
  const xml::Document old = xml::parse(old_text ? *old_text : "");
  const xmlNode* root = old ? xmlDocGetRootElement(old.get()) : nullptr;
  // A text equal to the old file's wasn't changed here: it becomes unknown, and read_texts can
  // take the new file's. A different one stays. Without a root of the old file nothing is
  // forgotten.
  const auto forget = [&](std::optional<std::string>& text, std::string_view name) {
    if (root && text == xml::child_text(root, name)) text.reset();
  };
  forget(patch.author, "author");
  forget(patch.description, "description");
}

bool differs_from_file(const PatchModel& patch) {
  const std::string filename = original_text(patch.filename);
  std::string ignored;
  const xml::Document file = xml::read(filename, ignored);
  const xmlNode* root = file ? xmlDocGetRootElement(file.get()) : nullptr;
  if (!root) return true;
  EmptyClientHooks nobody;
  const xml::Document document = patch_document(patch, folder_of(filename), nobody);
  const Contents saved(patch, root), now(patch, xmlDocGetRootElement(document.get()));
  // If the file has nodes a and b but just a was loaded, b may be missing; a new node c or another
  // value for a is still a difference.
  return patch.is_part_of(filename) ? !saved.includes(now) : saved != now;
}

}  // namespace LibPeloClient

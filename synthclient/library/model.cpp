/*
 * Keeps a client's records of patches, nodes and ports in step when paths change, parts go or
 * files are read. Children are filed under the last component of their path and connections are
 * pairs of port paths, so a rename has to change keys, paths and connections together. Patches
 * hold their children by shared pointers, while the way up is a weak one. Nothing is locked here:
 * copy() builds the separate tree for another thread.
 */
#include "synthclient/library/model.hh"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <filesystem>
#include <fstream>
#include <iostream>
#include <sstream>

#include "synthclient/library/text.hh"

namespace LibPeloClient {

namespace {

/// In the order of PluginModel::Type.
constexpr const char* kPluginTypes[] = {"LADSPA", "DSSI", "Internal", "Patch", ""};

/// Leaves a path alone that doesn't lead through the patch.
void move_into(std::string& path, const std::string& old_patch, const std::string& new_patch) {
  // The slash keeps neighbours out: with /a becoming /b, /a/osc/out turns into /b/osc/out, but
  // /ab/out stays.
  if (path.starts_with(old_patch + "/")) path.replace(0, old_patch.size(), new_patch);
}

template <typename Number>
Number read_start(std::string_view text) {
  const size_t begin = text.find_first_not_of(kWhiteSpace);
  if (begin == text.npos) return 0;
  text.remove_prefix(begin);
  // from_chars takes a minus but no plus, so a plus is skipped: "+3" gives 3. "+-3" keeps its plus
  // and gives 0.
  if (text.size() > 1 && text[0] == '+' && text[1] != '-') text.remove_prefix(1);
  Number number = 0;  // stays when there is none, or one out of range
  std::from_chars(text.data(), text.data() + text.size(), number);
  return number;
}

/// Null when it can't be read.
std::shared_ptr<const std::string> read_file(const std::string& name) {
  std::error_code ignored;
  if (!std::filesystem::is_regular_file(original_text(name), ignored)) return nullptr;
  const std::ifstream file(original_text(name), std::ios::binary);
  std::ostringstream text;
  text << file.rdbuf();
  // An empty file sets the failbit of text, as nothing was inserted, so bad() is asked instead:
  // the result is an empty string, not null.
  return file && !text.bad() ? std::make_shared<const std::string>(text.str()) : nullptr;
}

auto find(auto& connections, const std::string& source, const std::string& destination) {
  return std::ranges::find(connections, ConnectionModel{source, destination});
}

}  // namespace

float leading_number(std::string_view text) {
  const float number = read_start<float>(text);
  // from_chars also reads "inf" and "nan"; both become 0 here.
  return std::isfinite(number) ? number : 0;
}

int leading_integer(std::string_view text) { return read_start<int>(text); }

const char* plugin_type_name(PluginModel::Type type) { return kPluginTypes[type]; }

PluginModel::Type plugin_type(std::string_view name) {
  // The search leaves out the last entry, so a name that isn't found ends at its index, 4, which
  // is Unknown.
  const auto found = std::find(kPluginTypes, kPluginTypes + PluginModel::Unknown, name);
  return PluginModel::Type(found - kPluginTypes);
}

void NodeModel::set_path(const std::string& new_path) {
  path_ = new_path;
  for (auto& port : ports) port->path = path_ + "/" + last_path_component(port->path);
}

void NodeModel::copy_to(NodeModel& copy) const {
  copy.polyphonic_ = polyphonic_;
  for (auto& port : ports) copy.ports.push_back(std::make_shared<PortModel>(*port));
  copy.plugin = plugin;
  copy.polyphony = polyphony;
  copy.x = x;
  copy.y = y;
  copy.metadata = metadata;
}

void PatchModel::set_path(const std::string& new_path) {
  // Connections go first, as move_into needs the old path_. Below, set_path is virtual: a child
  // patch moves its own connections and children in turn.
  for (ConnectionModel& connection : connections) {
    move_into(connection.source, path_, new_path);
    move_into(connection.destination, path_, new_path);
  }
  path_ = new_path;
  for (auto& [name, child] : children) child->set_path(path_ + "/" + name);
}

bool PatchModel::polyphonic() const {
  const auto enclosing = parent.lock();
  // A patch of 4 voices is polyphonic in a parent of 4, but not in a parent of 1. Without a parent
  // its own count decides.
  return polyphony > 1 && (!enclosing || enclosing->polyphony == polyphony);
}

void PatchModel::add_node(std::shared_ptr<NodeModel> node) {
  node->parent = path_.empty() ? std::weak_ptr<PatchModel>() : weak_from_this();
  // std::move is a mere cast here: the key is read from the node before the assignment empties the
  // pointer.
  children[last_path_component(node->path())] = std::move(node);
}

std::shared_ptr<NodeModel> PatchModel::get_node(const std::string& name) const {
  const auto found = children.find(name);
  return found == children.end() ? nullptr : found->second;
}

void PatchModel::remove_node(const std::string& name) {
  if (!children.erase(name)) {
    std::cerr << "[PatchModel::remove_node] " << path_ << ": failed to find node " << name << "\n";
    return;
  }
  // A later node of that name must not get them.
  std::erase_if(connections, [path = path_ + "/" + name](const ConnectionModel& connection) {
    return parent_path(connection.source) == path || parent_path(connection.destination) == path;
  });
}

void PatchModel::rename_node(const std::string& old_path, const std::string& new_path) {
  auto entry = children.extract(last_path_component(old_path));
  if (!entry) {
    std::cerr << "[PatchModel::rename_node] " << path_ << ": failed to find node " << old_path
              << "\nNODE DUMP: \n";
    for (auto& [name, child] : children) std::cerr << "\t" << child->path() << "\n";
    return;
  }
  for (ConnectionModel& connection : connections) {
    for (std::string* end : {&connection.source, &connection.destination}) {
      // When /p/a becomes /p/b, /p/a/out turns into /p/b/out. Connections inside a child patch are
      // left to its set_path.
      if (parent_path(*end) == old_path) *end = new_path + "/" + last_path_component(*end);
    }
  }
  entry.mapped()->set_path(new_path);
  children[last_path_component(new_path)] = std::move(entry.mapped());
}

void PatchModel::add_connection(const ConnectionModel& connection) {
  if (!get_connection(connection.source, connection.destination)) {
    connections.push_back(connection);
  }
}

const ConnectionModel* PatchModel::get_connection(const std::string& source,
                                                  const std::string& destination) const {
  // The result points into the vector, so adding or removing connections can make it invalid.
  const auto found = find(connections, source, destination);
  return found == connections.end() ? nullptr : &*found;
}

void PatchModel::remove_connection(const std::string& source, const std::string& destination) {
  const auto found = find(connections, source, destination);
  if (found == connections.end()) {
    std::cerr << "[PatchModel::remove_connection] WARNING: Failed to find connection " << source
              << " -> " << destination << "\n";
    return;
  }
  connections.erase(found);
}

void PatchModel::set_file(const std::string& name) {
  filename = name;
  file_text = read_file(name);
}

std::string PatchModel::file_digest() const {
  uint64_t hash = 0xcbf29ce484222325;  // FNV-1a
  // Bytes are unsigned, so 0xE9 counts as 233 whatever the sign of char, and the product wraps at
  // 64 bits. An unknown text gives the same digest as an empty one.
  for (const uint8_t byte : file_text ? *file_text : "") hash = (hash ^ byte) * 0x100000001b3;
  return std::to_string(hash);
}

bool PatchModel::file_has_changed() const {
  // The answer is false, too, when the old text isn't known or the file can't be read now.
  const auto now = file_text ? read_file(filename) : nullptr;
  return now && *now != *file_text;
}

bool PatchModel::is_part_of(const std::string& file) const {
  std::error_code ignored;
  // The metadata that names the file may not have come yet.
  if (is_arriving) return std::filesystem::exists(file, ignored);
  const auto whole = metadata.find(kPartlyLoadedFile);
  return whole != metadata.end() &&
         std::filesystem::equivalent(original_text(whole->second), file, ignored);
}

std::shared_ptr<PatchModel> PatchModel::copy() const {
  auto copy = std::make_shared<PatchModel>(path_, polyphony);
  copy_to(*copy);
  for (auto& [name, child] : children) {
    std::shared_ptr<NodeModel> node;
    // A child patch is copied with what is below it; add_node then makes the new patch its parent.
    if (const auto* patch = dynamic_cast<const PatchModel*>(child.get())) {
      node = patch->copy();
    } else {
      node = std::make_shared<NodeModel>(child->path());
      child->copy_to(*node);
    }
    copy->add_node(std::move(node));
  }
  copy->connections = connections;
  copy->filename = filename;
  copy->file_text = file_text;
  copy->enabled = enabled;
  copy->is_arriving = is_arriving;
  copy->author = author;
  copy->description = description;
  return copy;
}

}  // namespace LibPeloClient

#include "synthclient/library/patch_librarian.hh"

#include <libxml/parser.h>
#include <unistd.h>

#include <algorithm>
#include <chrono>
#include <filesystem>
#include <iostream>
#include <thread>

#include "basics/number_text.h"
#include "synthclient/library/patch_writer.hh"
#include "synthclient/library/text.hh"
#include "synthclient/library/xml.hh"

namespace LibPeloClient {

using namespace std::chrono_literals;

namespace {

bool is_readable_file(const std::string& path) {
  std::error_code ignored;
  return std::filesystem::is_regular_file(path, ignored) && access(path.c_str(), R_OK) == 0;
}

/// Ports in the engine have no "/" in their names, those in old files may.
std::string port_name(const xmlNode* element, std::string_view name) {
  std::string port = xml::child_text(element, name);
  std::ranges::replace(port, '/', '-');
  return port;
}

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

}  // namespace

PatchLibrarian::PatchLibrarian(const std::string& search_path, OSCController& sender,
                               ClientHooks& hooks)
    : sender_(sender), hooks_(hooks), search_path_(search_path) {
  xmlInitParser();  // before several threads use it
}

void PatchLibrarian::set_search_path(const std::string& search_path) {
  std::lock_guard lock(search_path_mutex_);
  search_path_ = search_path;
}

std::string PatchLibrarian::find_file(const std::string& filename,
                                      const std::string& folder) const {
  // A subpatch lies beside its parent, whatever else has its name where the program was started.
  if (!folder.empty() && !filename.starts_with("/")) {
    std::string beside = folder + "/" + filename;
    if (is_readable_file(beside)) return beside;
  }
  if (is_readable_file(filename)) return filename;

  std::unique_lock lock(search_path_mutex_);
  std::string folders = folder + ":" + search_path_;
  lock.unlock();
  while (!folders.empty()) {
    const size_t end = std::min(folders.find(':'), folders.size());
    std::string path = folders.substr(0, end) + "/" + filename;
    folders.erase(0, end + 1);
    const bool found = is_readable_file(path);
    std::cout << "[PatchLibrarian] Looking for patch file " << path << " ... "
              << (found ? "found." : "not found.") << std::endl;
    if (found) return path;
  }
  return {};
}

bool PatchLibrarian::pause(std::chrono::milliseconds time) const {
  std::this_thread::sleep_for(time);
  return !sender_.gave_up();
}

std::string PatchLibrarian::load_patch(PatchModel& patch, const std::string& folder) {
  std::vector<std::string> loading;
  return load(patch, folder, loading);
}

std::string PatchLibrarian::load(PatchModel& patch, const std::string& folder,
                                 std::vector<std::string>& loading) {
  const std::string file = find_file(original_text(patch.filename), folder);
  std::cerr << "[PatchLibrarian] Loading patch " << file << std::endl;
  const auto fail = [&](const std::string& text, const std::string& reason = {}) {
    std::cerr << text << std::endl;
    hooks_.error(clean_text((file.empty() ? patch.filename : file) + ": " + text + reason));
    return std::string();
  };
  if (std::ranges::any_of(loading, [&](const std::string& parent) {
        std::error_code ignored;
        return std::filesystem::equivalent(parent, file, ignored);
      })) {
    return fail("The patch file contains itself.");
  }
  std::string error;
  const xml::Document document = xml::read(file, error);
  if (!document) return fail("Unable to parse patch file.", "\n" + error);
  const xmlNode* root = xmlDocGetRootElement(document.get());
  if (!root) return fail("Empty document.");
  if (xml::name(root) != "patch") {
    return fail("File is not an Pelo patch file, root node != patch");
  }

  std::string name = last_path_component(patch.path());
  if (name.empty()) name = xml::child_text(root, "name");
  if (name.empty()) return fail("The patch in this file has no name.");
  patch.set_path(parent_path(patch.path()) + "/" + name);
  if (patch.polyphony == 0) {
    patch.polyphony = std::max(leading_integer(xml::child_text(root, "polyphony")), 1);
  }
  patch.author = xml::child_text(root, "author");
  patch.description = xml::child_text(root, "description");
  patch.filename = std::filesystem::absolute(file);  // for clients that work in another folder

  const int id = sender_.next_id();
  sender_.set_wait_response_id(id);
  if (creating) creating(patch);
  sender_.create_patch(patch, id);
  if (!sender_.wait_for_response()) {
    if (refused) refused(patch);
    return {};
  }
  sender_.set_metadata(patch.path(), "filename", patch.filename);

  loading.push_back(file);
  const bool whole = replay(patch, root, loading);
  loading.pop_back();
  if (!whole) {
    sender_.set_metadata(patch.path(), kPartlyLoadedFile, patch.filename);
    hooks_.error(clean_text(patch.filename) +
                 ": Only a part of this patch could be loaded. The file stays as it is: saving the "
                 "patch will ask for a new name.");
  }
  if (sender_.gave_up()) return {};
  sender_.set_all_metadata(patch);
  sender_.enable_patch(patch.path());
  return patch.path();
}

bool PatchLibrarian::replay(const PatchModel& patch, const xmlNode* root,
                            std::vector<std::string>& loading) {
  bool whole = true;
  std::vector<int> requests;
  const auto next_request = [&] { return requests.emplace_back(sender_.next_noted_id()); };
  for (const xmlNode* child = root->children; child; child = child->next) {
    if (xml::name(child) == "node") {
      const auto node = parse_node(patch, child);
      sender_.create_node(*node, next_request());
      sender_.set_all_metadata(*node);
      for (auto& port : node->ports) {
        sender_.set_metadata(port->path, "user-min", NumberText(port->user_min, 6));
        sender_.set_metadata(port->path, "user-max", NumberText(port->user_max, 6));
      }
    }
    if (!pause(10ms)) return false;
  }
  for (const xmlNode* child = root->children; child; child = child->next) {
    if (xml::name(child) == "subpatch") whole &= load_subpatch(patch, child, loading);
    if (sender_.gave_up()) return false;
  }
  for (const xmlNode* child = root->children; child; child = child->next) {
    if (xml::name(child) == "connection") {
      const ConnectionModel connection = parse_connection(patch, child);
      sender_.connect(connection.source, connection.destination, next_request());
    }
    if (!pause(1ms)) return false;
  }
  for (const xmlNode* child = root->children; child; child = child->next) {
    if (xml::name(child) != "preset") continue;
    const PresetModel preset = parse_preset(patch, child);
    if (preset.name == "default") sender_.set_preset(preset);
  }
  PresetModel older = {"default", patch.path(), {}};  // files have them outside of a preset
  for (const xmlNode* child = root->children; child; child = child->next) {
    if (xml::name(child) == "control") parse_control(older, child, true);
  }
  sender_.set_preset(older);
  return sender_.wait_for_noted(requests) && whole;
}

bool PatchLibrarian::load_subpatch(const PatchModel& parent, const xmlNode* element,
                                   std::vector<std::string>& loading) {
  const int polyphony = leading_integer(xml::child_text(element, "polyphony"));
  PatchModel patch(parent.path() + "/" + xml::child_text(element, "name"), std::max(polyphony, 1));
  patch.filename = xml::child_text(element, "filename");
  for (const xmlNode* child = element->children; child; child = child->next) {
    const std::string name = xml::name(child), text = xml::text(child);
    if (name.empty() || name == "name" || name == "polyphony" || name == "filename") continue;
    if (!text.empty()) patch.metadata[name] = text;
  }
  return !load(patch, folder_of(parent.filename), loading).empty();
}

PresetModel PatchLibrarian::parse_preset(const PatchModel& patch, const xmlNode* element) {
  PresetModel preset = {xml::child_text(element, "name"), patch.path(), {}};
  if (preset.name.empty()) {
    hooks_.error("Preset in patch file has no name.");
    preset.name = "Unnamed";
  }
  for (const xmlNode* child = element->children; child; child = child->next) {
    if (xml::name(child) == "control") parse_control(preset, child, false);
  }
  return preset;
}

void PatchLibrarian::parse_control(PresetModel& preset, const xmlNode* element, bool of_node) {
  const std::string node = xml::child_text(element, "node-name");
  const std::string port = port_name(element, "port-name");
  if (port.empty() || (node.empty() && of_node)) {
    hooks_.error("Unable to parse control in patch file ( node = " + node + ", port = " + port +
                 ")");
    return;
  }
  preset.controls.push_back({preset.patch_path + (node.empty() ? "" : "/" + node) + "/" + port,
                             leading_number(xml::child_text(element, "value"))});
}

bool PatchLibrarian::save_patch(PatchModel& patch, const std::string& filename, bool recursive) {
  return PatchWriter(hooks_, recursive).save(patch, original_text(filename));
}

}  // namespace LibPeloClient

/*
 * Builds the XML of a patch, and saves a patch with its subpatches from the innermost outwards,
 * because a parent's document names the files where its subpatches have ended up. Before anything
 * is written, the files of the whole tree are collected; each write then claims its target, and a
 * subpatch that has to move gets a name that no other patch holds. A model takes over the written
 * text only after its file has been replaced, and the first failure ends the save.
 */
#include "synthclient/library/patch_writer.hh"

#include <libxml/tree.h>

#include <algorithm>
#include <initializer_list>
#include <iostream>
#include <string_view>

#include "basics/number_text.h"
#include "basics/safe_file.h"
#include "synthclient/library/patch_reader.hh"
#include "synthclient/library/text.hh"

namespace LibPeloClient {

namespace fs = std::filesystem;

namespace {

/// The same for all names of one file.
fs::path identity(const std::string& file) {
  // weakly_canonical follows links but doesn't need the file to exist, as a save also asks about
  // files that it has yet to write.
  std::error_code error;
  const fs::path path = fs::weakly_canonical(file, error);
  return error ? fs::path(file).lexically_normal() : path;
}

bool exists(const std::string& file) {
  std::error_code ignored;
  return fs::exists(file, ignored);
}

bool is_regular(const std::string& file) {
  std::error_code ignored;
  return fs::is_regular_file(file, ignored);
}

// A name that is absolute wins over the folder. An empty one stays empty, or it would become the
// folder itself.
std::string resolve(const std::string& file, const std::string& folder) {
  return file.empty() ? file : (fs::path(folder) / original_text(file)).string();
}

/// By which a patch in `folder` could find the subpatch's file if it lay there.
std::string name_beside(const PatchModel& patch, const std::string& folder) {
  fs::path name = fs::path(original_text(patch.filename)).lexically_normal();
  const fs::path last = name.filename();
  // For the folder "/p", "/p/sub/a.pelo" becomes "sub/a.pelo", while "/q/a.pelo" becomes
  // "../q/a.pelo" and, below, just "a.pelo". The result is empty when the folder is relative.
  if (name.is_absolute()) name = name.lexically_relative(fs::path(folder).lexically_normal());
  std::error_code ignored;
  // Whether it is empty must be asked first, since there would be no first part to look at. A
  // subfolder is kept only if it exists already.
  if (name.empty() || *name.begin() == ".." ||
      !fs::is_directory(fs::path(folder) / name.parent_path(), ignored)) {
    name = last;
  }
  // A patch without a file is named after itself. 200 bytes and ".pelo" make 205, which leaves
  // room for a number such as "-2".
  if (!name.has_filename() || name == "." || name == "..") {
    // Names of files are no longer than 255 bytes.
    name = original_text(last_path_component(patch.path())).substr(0, 200) + ".pelo";
  }
  return name;
}

PatchModel* as_patch(const std::shared_ptr<NodeModel>& node) {
  return dynamic_cast<PatchModel*>(node.get());
}

class PatchDocument {
 public:
  PatchDocument(const PatchModel& patch, const std::string& folder, ClientHooks& hooks)
      : patch_(patch), hooks_(hooks) {
    xmlDocSetRootElement(document_.get(), root_);
    add(root_, "name", last_path_component(patch.path()));
    add(root_, "polyphony", std::to_string(patch.polyphony));
    if (!patch.author.value_or("").empty()) add(root_, "author", *patch.author);
    if (!patch.description.value_or("").empty()) add(root_, "description", *patch.description);
    for (auto& [name, child] : patch.children) {
      if (const PatchModel* subpatch = as_patch(child)) {
        // During a save the subpatch has been dealt with by now, so this is its new place,
        // relative to the folder.
        add_subpatch(*subpatch, name_beside(*subpatch, folder));
      } else {
        add_node(*child);
      }
    }
    for (const ConnectionModel& connection : patch.connections) add_connection(connection);
    add_preset();
  }

  xml::Document take() { return std::move(document_); }

 private:
  void add_subpatch(const PatchModel& subpatch, const std::string& filename) {
    xmlNode* element = add(root_, "subpatch");
    add(element, "name", last_path_component(subpatch.path()));
    add(element, "filename", filename);
    add(element, "polyphony", std::to_string(subpatch.polyphony));
    for (auto& [key, value] : subpatch.metadata) {
      // The first two are written above from the model; the other two tell of a load, and would
      // come back as metadata if the file had them.
      if (key != "polyphony" && key != "filename" && key != kPartlyLoadedFile &&
          key != kFileDigest) {
        add_metadata(element, subpatch, key, value, {"name"});
      }
    }
  }

  void add_node(const NodeModel& node) {
    xmlNode* element = add(root_, "node");
    add(element, "name", last_path_component(node.path()));
    add(element, "polyphonic", node.polyphonic() ? "true" : "false");
    add(element, "type", plugin_type_name(node.plugin->type));
    add(element, "plugin-label", node.plugin->plugin_label);
    if (node.plugin->type != PluginModel::Internal) {
      add(element, "library-name", node.plugin->library_name);
    }
    for (auto& [key, value] : node.metadata) {
      if (key.starts_with(kDssiConfigure)) {
        xmlNode* configure = add(element, "dssi-configure");
        add(configure, "key", key.substr(kDssiConfigure.size()));
        add(configure, "value", value);
      } else if (key == kDssiProgram) {
        xmlNode* program = add(element, "dssi-program");
        add(program, "bank", value.substr(0, value.find('/')));
        add(program, "program", value.substr(value.find('/') + 1));
      } else {
        // These names have a meaning of their own in parse_node, so metadata under one of them
        // would be read as something else.
        add_metadata(element, node, key, value,
                     {"name", "polyphonic", "type", "plugin-label", "library-name", "port",
                      "dssi-configure"});
      }
    }
    for (auto& port : node.ports) {
      // A lower limit counts only for inputs, an upper one for outputs too. If one of them differs
      // both are written, as the reader takes both from the element.
      const bool narrower = port->direction == PortModel::INPUT && port->user_min != port->min;
      if (!narrower && port->user_max == port->max) continue;
      xmlNode* range = add(element, "port");
      add(range, "name", last_path_component(port->path));
      add(range, "user-min", NumberText(port->user_min, 6));
      add(range, "user-max", NumberText(port->user_max, 6));
    }
  }

  void add_connection(const ConnectionModel& connection) {
    xmlNode* element = add(root_, "connection");
    // "/synth/osc/out" becomes node "osc" and port "out". The patch's own path isn't stored with
    // it, so the file can be loaded under another one.
    add(element, "source-node", last_path_component(parent_path(connection.source)));
    add(element, "source-port", last_path_component(connection.source));
    add(element, "destination-node", last_path_component(parent_path(connection.destination)));
    add(element, "destination-port", last_path_component(connection.destination));
  }

  void add_preset() {
    xmlNode* preset = add(root_, "preset");
    add(preset, "name", "default");
    for (auto& [name, child] : patch_.children) {
      for (auto& port : child->ports) add_control(preset, &name, *port);
    }
    for (auto& port : patch_.ports) add_control(preset, nullptr, *port);
  }

  xmlNode* add(xmlNode* parent, const char* name) {
    return xmlNewChild(parent, nullptr, BAD_CAST name, nullptr);
  }
  void add(xmlNode* parent, const char* name, const std::string& text) {
    // Unlike xmlNewChild, this escapes an "&" in the text rather than taking it for the start of
    // an entity.
    xmlNewTextChild(parent, nullptr, BAD_CAST name, BAD_CAST clean_text(text).c_str());
  }

  /// `others`: elements that aren't metadata.
  void add_metadata(xmlNode* element, const NodeModel& node, const std::string& key,
                    const std::string& value, std::initializer_list<std::string_view> others) {
    // The key becomes the element's name, so it must be a valid one in XML: "2nd" or "my key" is
    // reported and left out.
    if (std::ranges::find(others, key) != others.end() ||
        xmlValidateQName(BAD_CAST key.c_str(), 0) != 0) {
      hooks_.error("The file of " + patch_.path() + " can't hold this metadata of " + node.path() +
                   ": " + key + " = " + value);
    } else {
      add(element, key.c_str(), value);
    }
  }

  void add_control(xmlNode* preset, const std::string* node, const PortModel& port) {
    if (!port.is_control_input()) return;
    xmlNode* control = add(preset, "control");
    if (node) add(control, "node-name", *node);
    add(control, "port-name", last_path_component(port.path));
    add(control, "value", NumberText(port.value, 6));
  }

  const PatchModel& patch_;
  ClientHooks& hooks_;
  xml::Document document_{xmlNewDoc(BAD_CAST "1.0")};
  xmlNode* const root_ = xmlNewNode(nullptr, BAD_CAST "patch");
};

/// Empty when memory ran out.
std::string text_of(const xml::Document& document) {
  xmlChar* text = nullptr;
  int size = 0;
  xmlDocDumpFormatMemoryEnc(document.get(), &text, &size, "UTF-8", 1);
  std::string copy(reinterpret_cast<char*>(text), text ? size : 0);
  xmlFree(text);
  return copy;
}

}  // namespace

xml::Document patch_document(const PatchModel& patch, const std::string& folder,
                             ClientHooks& hooks) {
  return PatchDocument(patch, folder, hooks).take();
}

std::string folder_of(const std::string& file) {
  const std::string folder = fs::path(file).parent_path();
  return folder.empty() ? "." : folder;
}

void PatchWriter::collect_files(const PatchModel& patch, const std::string& file, Files& files) {
  files.insert(identity(file));
  for (auto& [name, child] : patch.children) {
    if (const PatchModel* subpatch = as_patch(child)) {
      // A subpatch without a file passes on its parent's, so that relative names further down
      // still have a folder to start from.
      const std::string own = resolve(subpatch->filename, folder_of(file));
      collect_files(*subpatch, own.empty() ? file : own, files);
    }
  }
}

bool PatchWriter::save(PatchModel& patch, const std::string& filename) {
  patch.filename = original_text(patch.filename);
  // Must come before the first write, which changes file names. A patch that has no file yet owns
  // the one that it is about to get.
  collect_files(patch, patch.filename.empty() ? filename : patch.filename, owned_);
  return write(patch, fs::absolute(filename));
}

bool PatchWriter::write(PatchModel& patch, const std::string& filename) {
  std::cout << "Saving patch " << patch.path() << " to " << filename << std::endl;
  // Claimed before the subpatches are written, so that none of them takes their parent's file.
  taken_.insert(identity(filename));
  // Done while `patch.filename` is still the old file: texts that the model doesn't know would
  // otherwise be missing from the new one.
  read_texts(patch);
  const std::string folder = folder_of(filename);
  const std::string old_folder = patch.filename.empty() ? folder : folder_of(patch.filename);
  for (auto& [name, child] : patch.children) {
    PatchModel* subpatch = as_patch(child);
    if (subpatch && !write_subpatch(*subpatch, old_folder, folder)) return false;
  }

  const bool replaces_rest = patch.is_part_of(filename);  // the user wants it so
  std::string content = text_of(patch_document(patch, folder, hooks_));
  const std::error_code error = content.empty() ? std::make_error_code(std::errc::not_enough_memory)
                                                : ReplaceFile(filename, content);
  if (error) {
    hooks_.error("Could not save the patch " + patch.path() + " to " + clean_text(filename) + ": " +
                 error.message());
    return false;
  }
  if (patch.is_part_of(patch.filename) && !replaces_rest) {
    hooks_.error("Only a part of " + patch.path() + " was loaded, and is now in " +
                 clean_text(filename) + ". The rest is still in " + clean_text(patch.filename) +
                 ".");
  }
  patch.filename = filename;
  patch.file_text = std::make_shared<const std::string>(std::move(content));
  return true;
}

bool PatchWriter::is_free(const std::string& file) const {
  // A file in `owned_` may be gone from the disk and still isn't given to another patch.
  return !exists(file) && !taken_.contains(identity(file)) && !owned_.contains(identity(file));
}

PatchWriter::Place PatchWriter::place_for(const PatchModel& patch, const std::string& file) const {
  if (patch.filename.empty() || identity(patch.filename) != identity(file)) {
    return is_free(file) ? Place::HERE : Place::ANOTHER;
  }
  // Two subpatches may come from one file. When the first has been written there, the second needs
  // another, as their contents may differ.
  if (taken_.contains(identity(file))) return Place::ANOTHER;
  if (!exists(file)) return Place::HERE;
  if (!is_regular(file)) return Place::ANOTHER;
  const bool is_part = patch.is_part_of(file);
  // Then the file has all that is here, and more.
  if (!recursive_ || (is_part && !differs_from_file(patch))) return Place::STAYS;
  // Writing a part over its file would lose the rest, and writing over a changed file would lose
  // somebody else's work.
  return is_part || patch.file_has_changed() ? Place::ANOTHER : Place::HERE;
}

bool PatchWriter::write_subpatch(PatchModel& patch, const std::string& old_folder,
                                 const std::string& folder) {
  // Taken before the next line resolves the file name: "sub/a.pelo" from "/old" would become
  // "/old/sub/a.pelo", which for the folder "/new" is cut to "a.pelo".
  const fs::path wanted = name_beside(patch, folder);
  patch.filename = resolve(patch.filename, old_folder);
  std::string file = fs::path(folder) / wanted;
  const Place place = place_for(patch, file);
  if (place == Place::STAYS) {
    patch.filename = file;
    return true;
  }
  // Each round starts again from the wanted name and keeps its subfolder, so "sub/bass.pelo" is
  // followed by "sub/bass-2.pelo" and then "sub/bass-3.pelo".
  for (int i = 2; place == Place::ANOTHER && !is_free(file); i++) {
    fs::path name = wanted;
    name.replace_filename(wanted.stem().string() + "-" + std::to_string(i) +
                          wanted.extension().string());
    file = fs::path(folder) / name;
  }
  return write(patch, file);
}

}  // namespace LibPeloClient

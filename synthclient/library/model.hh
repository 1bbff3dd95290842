// What the client knows of the engine's objects. Records are built by the notification listener, by
// windows and by the patch librarian, and edited by whoever owns them: in pelo_gtk the GTK thread.
// Another thread gets a copy.
#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace LibPeloClient {

// An object's path is its parent's, "/" and its name: /patch/subpatch/node/port.

/// The name at a path's end; the whole text when it has no "/".
inline std::string last_path_component(std::string_view path) {
  return std::string(path.substr(path.rfind('/') + 1));
}

/// What stands before the name: "" of "/patch"; the whole text when it has no "/".
inline std::string parent_path(std::string_view path) {
  return std::string(path.substr(0, path.rfind('/')));
}

/// The number that a text begins with, whatever follows it: metadata and patch files hold what any
/// client wrote there. 0 when there is none, or none that is finite.
float leading_number(std::string_view text);
/// The same, whole. 0 also when it is too large.
int leading_integer(std::string_view text);

struct PluginModel {
  enum Type { LADSPA, DSSI, Internal, Patch, Unknown };

  Type type = Unknown;
  std::string library_name;  ///< of the file, as "amp.so"
  std::string plugin_label;  ///< inside that library
  std::string name;          ///< for people; empty when the engine announced a node
};

/// "LADSPA", "DSSI", "Internal", "Patch"; "" of Unknown.
const char* plugin_type_name(PluginModel::Type type);
/// The same, back. Unknown of any other text.
PluginModel::Type plugin_type(std::string_view name);

struct PortModel {
  enum Type { CONTROL, AUDIO, UNKNOWN };
  enum Direction { INPUT, OUTPUT };
  enum Hint { NONE, INTEGER, TOGGLE, LOGARITHMIC };

  std::string path;
  Type type = CONTROL;
  Direction direction = INPUT;
  Hint hint = NONE;
  float default_value = 0;
  float min = 0, user_min = 0;  ///< user_...: the range that the user chose
  float max = 0, user_max = 0;
  bool has_user_range = false;  ///< entered as such, not just widened by a value
  float value = 0;
  bool connected = false;  ///< to another port, which then decides the value

  bool is_control_input() const { return type == CONTROL && direction == INPUT; }
};

/// Two ports, by their paths.
struct ConnectionModel {
  std::string source, destination;
  bool operator==(const ConnectionModel&) const = default;
};

struct ControlModel {
  std::string port_path;
  float value = 0;
};

struct MetadataModel {
  std::string path;  ///< of any object
  std::string key, value;
};

// Metadata of nodes whose plug-in is a DSSI one. The first is followed by the plug-in's own key,
// the second one's value is "BANK/PROGRAM".
inline constexpr std::string_view kDssiConfigure = "dssi-configure--";
inline constexpr std::string_view kDssiProgram = "dssi-program";

/// Metadata of a patch that the engine has only a part of, as long as it is being loaded or for
/// good: the file that has the rest. Whoever loads a patch sets it first, and empties it last.
inline constexpr const char* kPartlyLoadedFile = "partly-loaded-file";

/// Metadata of a patch: its `file_digest`. Whoever loads or saves it sets this before "filename".
inline constexpr const char* kFileDigest = "file-digest";

struct PresetModel {
  std::string name, patch_path;
  std::vector<ControlModel> controls;
};

class PatchModel;

/// A node of the engine, or, as a PatchModel, a patch. Records are shared by all who show them, so
/// one stays valid when the engine destroys its object or its parent first.
class NodeModel {
 public:
  explicit NodeModel(const std::string& path) : path_(path) {}
  virtual ~NodeModel() = default;
  NodeModel(const NodeModel&) = delete;
  NodeModel& operator=(const NodeModel&) = delete;

  const std::string& path() const { return path_; }
  /// The ports' paths follow.
  virtual void set_path(const std::string& new_path);

  virtual bool polyphonic() const { return polyphonic_; }
  void set_polyphonic(bool polyphonic) { polyphonic_ = polyphonic; }

  std::weak_ptr<PatchModel> parent;  ///< none: a top-level patch, or the parent is gone
  std::vector<std::shared_ptr<PortModel>> ports;
  std::shared_ptr<const PluginModel> plugin;  ///< never null in a patch's child
  uint32_t polyphony = 1;
  float x = 0, y = 0;  ///< on the patch's canvas; 0, 0 when not known
  std::map<std::string, std::string> metadata;

 protected:
  std::string path_;

 private:
  friend class PatchModel;
  /// All but the path.
  void copy_to(NodeModel& copy) const;

  bool polyphonic_ = false;
};

class PatchModel : public NodeModel, public std::enable_shared_from_this<PatchModel> {
 public:
  PatchModel(const std::string& path, uint32_t polyphony) : NodeModel(path) {
    this->polyphony = polyphony;
  }

  /// Children and connections follow, all the way down. The patch's own ports keep their paths:
  /// NodeModel::set_path, called by that name, changes those.
  void set_path(const std::string& new_path) override;
  /// Whether it has several voices, and as many as its parent.
  bool polyphonic() const override;

  /// Puts a node or patch in its name's place and makes this patch its parent. Patches in the root
  /// patch, whose path is empty, have no parent. This patch must be held by a shared_ptr.
  void add_node(std::shared_ptr<NodeModel> node);
  /// Null when there is none of that name.
  std::shared_ptr<NodeModel> get_node(const std::string& name) const;
  /// With its connections.
  void remove_node(const std::string& name);
  /// Connections to the child follow.
  void rename_node(const std::string& old_path, const std::string& new_path);

  /// Each connection is kept once.
  void add_connection(const ConnectionModel& connection);
  const ConnectionModel* get_connection(const std::string& source,
                                        const std::string& destination) const;
  void remove_connection(const std::string& source, const std::string& destination);

  /// Says that this is the patch's file now, as it is on the disk.
  void set_file(const std::string& name);
  /// Of `file_text`, the same in all clients.
  std::string file_digest() const;
  /// Whether the patch's file says something else than `file_text`: another patch that came from
  /// it, too, or another program has written it. Saving the patch there would lose that.
  bool file_has_changed() const;

  /// Whether that file has more than has come so far: saving the patch there would lose it. While
  /// the patch `is_arriving`, this may be so of every file that exists.
  bool is_part_of(const std::string& file) const;

  /// For another thread: the patch and all that is in it, sharing nothing that can change. The copy
  /// itself has no parent.
  std::shared_ptr<PatchModel> copy() const;

  std::map<std::string, std::shared_ptr<NodeModel>> children;  ///< by name
  std::vector<ConnectionModel> connections;
  std::string filename;  ///< where it was loaded from or saved to last; may be empty
  /// What that file said when it was last read or written here; null: not known. Each time has an
  /// object of its own.
  std::shared_ptr<const std::string> file_text;
  bool enabled = false;
  bool is_arriving = false;  ///< the engine is telling a client that has come later what is in it
  bool in_engine = true;     ///< false: it hasn't told of the patch since it answers again
  /// Nothing: not known here, the patch's file keeps what it has. Only an empty text removes it.
  std::optional<std::string> author, description;
};

}  // namespace LibPeloClient

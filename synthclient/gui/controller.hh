#pragma once

#include <atomic>
#include <chrono>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

#include "synthclient/gui/events.hh"
#include "synthclient/gui/gtk_client_hooks.hh"
#include "synthclient/gui/loader.hh"
#include "synthclient/gui/saver.hh"
#include "synthclient/library/osc_controller.hh"
#include "synthclient/library/patch_librarian.hh"

namespace PeloGtk {

/// SOUGHT: it hasn't answered yet. TELLS: it does, but hasn't told yet what there is. SILENT: it
/// doesn't answer any longer.
enum class EngineState { SOUGHT, TELLS, ANSWERS, SILENT };

/// The windows' one way to the engine and to patch files. The GTK thread calls all of it. Unless a
/// comment says otherwise, calls return at once; what they bring about comes back as events.
class Controller {
 public:
  Controller();
  /// Finishes the saves, ends a load in its middle, then leaves the engine.
  ~Controller();
  Controller(const Controller&) = delete;
  Controller& operator=(const Controller&) = delete;

  /// Looks for the engine from now on, and has it tell all that there is. Ends the program with
  /// status 1 when the URL or the port can't be used.
  void attach(const std::string& url, int client_port);
  /// As given to `attach`.
  std::string engine_url() const;
  EngineState engine_state() const { return state_; }
  /// Whether the engine that told everything last has ended since, and this is another one: its
  /// patches are others, too.
  bool is_another_engine() const { return engine_ != told_engine_; }

  /// The shell's timer calls it every 20 ms. It hands up to five events to `execute`, oldest first,
  /// or all when a patch is to be saved. Then it takes in what the loader and the saver have done.
  void process_events(const std::function<void(const Event&)>& execute);
  /// Notices of this control's value are dropped from now on, while the user holds its slider.
  /// Empty: none are.
  void set_ignored_port(const std::string& path);
  /// Tells the user, as an ErrorEvent.
  void report(const std::string& text);

  // New objects. A patch's model keeps what only this client knows, such as its file, until the
  // engine has announced the patch and its event takes the model back.

  void create_patch(std::shared_ptr<PatchModel> patch);
  void create_node(const NodeModel& node);
  /// Null when this client neither created nor loaded it.
  std::shared_ptr<PatchModel> yank_added_patch(const std::string& path);

  // Files. Saves are done one after another, and so are loads; neither waits for the other.
  // Failures come back as ErrorEvents.

  /// See PatchLibrarian::load_patch for what the model says. It is the loader's from now on.
  void load_patch(std::unique_ptr<PatchModel> patch);
  /// Saves the patch to its own file. See Saver for when that can't be done.
  void save_patch(std::shared_ptr<PatchModel> patch);
  /// The user has chosen the name, and was asked if a file has it. Subpatches get theirs when they
  /// are written.
  void save_patch_as(std::shared_ptr<PatchModel> patch, const std::string& filename,
                     bool recursive);
  /// Whether more of any patch may still come: the engine has told or answered something in the
  /// last fifteen seconds.
  bool is_arriving() const;
  void load_session(const std::string& filename);
  /// `patch_files`: those of the top-level patches, by order of their paths; empty of one that has
  /// never been saved, which the user is told.
  void save_session(const std::string& filename, const std::vector<std::string>& patch_files);
  /// To be called before quitting: waits until all of the above saves are on the disk. `execute` is
  /// handed events as above; without it they are lost. False when a save has failed since the last
  /// call and no later one has made up for it.
  bool finish_saves(const std::function<void(const Event&)>& execute = [](const Event&) {});
  /// Folders separated by ":", in which patch files are looked for.
  void set_patch_path(const std::string& path);

  // Requests.

  void activate();
  void deactivate();
  void enable();
  void disable();
  void quit();
  void request_all_objects();
  void request_port_value(const std::string& port_path);
  void enable_patch(const std::string& path);
  void disable_patch(const std::string& path);
  /// One that the engine has lost goes whatever it answers.
  void destroy_patch(const PatchModel& patch);
  /// Says in the engine's place that the patch and those in it have gone.
  void forget_patch(const PatchModel& patch);
  void destroy_node(const std::string& path);
  void rename(const std::string& path, const std::string& new_name);
  void connect(const std::string& source, const std::string& destination);
  void disconnect(const std::string& source, const std::string& destination);
  void disconnect_all(const std::string& node_path);
  /// For all voices, or for one, counted from 0.
  void set_port_value(const std::string& path, float value);
  void set_port_value(const std::string& path, int voice, float value);
  void midi_learn(const std::string& node_path);
  void set_metadata(const std::string& path, const std::string& key, const std::string& value);

 private:
  /// The models of patches that are asked for, until the engine has made them. Any thread.
  class AddedPatches {
   public:
    void add(std::shared_ptr<PatchModel> model) {
      std::lock_guard lock(mutex_);
      models_[model->path()] = std::move(model);
    }
    std::shared_ptr<PatchModel> yank(const std::string& path) {
      std::lock_guard lock(mutex_);
      const auto model = models_.extract(path);
      return model ? std::move(model.mapped()) : nullptr;
    }

   private:
    std::mutex mutex_;
    std::map<std::string, std::shared_ptr<PatchModel>> models_;  ///< by path
  };

  /// Registers with the engine that answers next, and starts it.
  void greet_engine();
  void take_events(const std::function<void(const Event&)>& execute);
  /// Since the engine has told anything, or answered what is noted.
  std::chrono::steady_clock::duration silence() const;
  void send_position(const NodeModel& node);

  std::atomic<EngineState> state_ = EngineState::SOUGHT;
  std::atomic<bool> engine_runs_ = true;
  GtkClientHooks hooks_;
  OSCController sender_{&hooks_};
  PatchLibrarian librarian_{".", sender_, hooks_};
  AddedPatches added_patches_;
  Saver saver_{librarian_, sender_, hooks_};
  Loader loader_{librarian_, hooks_};
  int engine_ = 0;       ///< how many had ended before the one that was greeted last
  int told_engine_ = 0;  ///< and before the one that told everything last
  std::chrono::steady_clock::time_point last_ping_, last_news_;
  std::shared_ptr<const Answers> everything_;  ///< to the request to tell it; null: not sent yet
};

}  // namespace PeloGtk

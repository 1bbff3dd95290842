/*
 * Ties the windows to the engine, the loader and the saver. Requests go straight to the sender;
 * events queue up in `hooks_` until `process_events` hands them on in the GTK thread. The same
 * call drives the state: a greeting leads from SOUGHT to TELLS, a finished answer and a quiet
 * second to ANSWERS, and unanswered pings or an ended engine to SILENT, after which an answer
 * brings a new greeting. Models of patches that were asked for wait in `added_patches_` for the
 * event that announces them.
 */
#include "synthclient/gui/controller.hh"

#include <algorithm>
#include <iostream>

#include "basics/number_text.h"
#include "synthclient/library/patch_writer.hh"
#include "synthclient/library/text.hh"

namespace PeloGtk {

using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;

namespace {

/// One a second. A plug-in may keep the engine busy for seven.
constexpr int kMostUnansweredPings = 15;

/// Whether the engine has told something that patches may be made of. Values of controls change all
/// the time.
bool is_news(const Event& event) {
  // These don't count as news, or a control that changes all the time would keep `silence` from
  // reaching the second that ANSWERS needs.
  return !std::holds_alternative<ControlChangeEvent>(event) &&
         !std::holds_alternative<ErrorEvent>(event) &&
         !std::holds_alternative<IncompletePatchEvent>(event) &&
         !std::holds_alternative<NewNameEvent>(event);
}

}  // namespace

Controller::Controller() {
  librarian_.creating = [this](const PatchModel& patch) {
    // A copy, because the patch is const here and the model gets a mark of its own: the file it is
    // being loaded from.
    const auto model = patch.copy();
    model->metadata[kPartlyLoadedFile] = clean_text(patch.filename);
    added_patches_.add(model);
  };
  librarian_.refused = [this](const PatchModel& patch) { added_patches_.yank(patch.path()); };
  librarian_.incomplete = [this](const std::string& path) {
    hooks_.events.push(IncompletePatchEvent{path});
  };
}

Controller::~Controller() {
  // Comes first, while the sender and the loader still work.
  finish_saves();
  loader_.stop();
  sender_.give_up();
}

void Controller::attach(const std::string& url, int client_port) {
  sender_.open(url, client_port);
  greet_engine();
}

void Controller::greet_engine() {
  state_ = EngineState::SOUGHT;
  // Noted before the search: if an engine ends while it is being greeted, the counts differ, and
  // `process_events` starts over later.
  engine_ = sender_.ended_engines();
  everything_ = nullptr;
  // Waits for the engine, so it runs among the loader's tasks and doesn't hold up the GTK thread.
  loader_.push([this](const std::stop_token&) {
    if (!sender_.find_engine()) return;
    activate();
    // `engine_runs_` holds what was last told, so after a notice that the engine was disabled, a
    // new greeting doesn't enable it.
    if (engine_runs_) enable();
    const int id = sender_.next_id();
    do {
      sender_.set_wait_response_id(id);  // anew: the engine may have ended meanwhile
      sender_.register_client(id);
    } while (sender_.wait_for_response(5s) == OSCController::Answer::NONE && !sender_.gave_up());
    std::cout << "[Controller] Registered with engine" << std::endl;
    sender_.load_plugins(sender_.next_id());
    sender_.request_plugins();
    state_ = EngineState::TELLS;
  });
}

std::string Controller::engine_url() const { return sender_.engine_url(); }

void Controller::process_events(const std::function<void(const Event&)>& execute) {
  take_events(execute);
  saver_.advance();

  if (state_ == EngineState::SOUGHT) return;
  const auto now = Clock::now();
  if (now > last_ping_ + 1s) {
    last_ping_ = now;
    const bool answers = sender_.unanswered_pings() < kMostUnansweredPings;
    if (answers && state_ == EngineState::SILENT) return greet_engine();  // it may be another one
    if (!answers || sender_.ended_engines() != engine_) state_ = EngineState::SILENT;
    // Pings go on while the engine is silent, which is how its return is noticed.
    sender_.ping();
  }
  if (state_ != EngineState::TELLS) return;
  // Some of what it tells may come behind its answer.
  const bool has_answered = everything_ && everything_->missing == 0;
  if (has_answered && silence() > 1s) {
    state_ = EngineState::ANSWERS;
    told_engine_ = engine_;
  } else if (!everything_ || (!has_answered && silence() > 10s)) {
    // Asks at once when nothing was asked yet, and again after ten quiet seconds without a full
    // answer. `request_all_objects` restarts that time.
    request_all_objects();  // perhaps once more
  }
}

void Controller::take_events(const std::function<void(const Event&)>& execute) {
  // Five at a time keep each call short: 100 waiting events take 20 calls. A save needs the models
  // up to date, so all that wait are taken then; the size is read once, and later ones stay for
  // the next call.
  const size_t most = saver_.has_requests() ? hooks_.events.size() : 5;
  for (size_t i = 0; i < most; i++) {
    const std::optional<Event> event = hooks_.events.pop();
    if (!event) return;
    execute(*event);
    if (is_news(*event)) last_news_ = Clock::now();
    if (std::holds_alternative<EngineEnabledEvent>(*event)) engine_runs_ = true;
    if (std::holds_alternative<EngineDisabledEvent>(*event)) engine_runs_ = false;
    if (const auto* destroyed = std::get_if<PatchDestructionEvent>(&*event)) {
      saver_.drop_requests(destroyed->path);
    }
  }
}

Clock::duration Controller::silence() const {
  // The later of the two times counts, so either kind of sign ends the silence.
  return Clock::now() - std::max(last_news_, sender_.last_noted());
}

void Controller::set_ignored_port(const std::string& path) { hooks_.set_ignored_port(path); }

void Controller::report(const std::string& text) { hooks_.error(text); }

// New objects.

void Controller::create_patch(std::shared_ptr<PatchModel> patch) {
  sender_.create_patch(*patch, sender_.next_id());
  if (!patch->parent.expired()) send_position(*patch);
  enable_patch(patch->path());
  // Early enough, as events are handed out by a later `process_events` in this same thread. It
  // comes last because it moves the model away.
  added_patches_.add(std::move(patch));
}

void Controller::create_node(const NodeModel& node) {
  sender_.create_node(node, sender_.next_id());
  send_position(node);
}

void Controller::send_position(const NodeModel& node) {
  set_metadata(node.path(), "module-x", NumberText(node.x, 6).substr(0, 15));
  set_metadata(node.path(), "module-y", NumberText(node.y, 6).substr(0, 15));
}

std::shared_ptr<PatchModel> Controller::yank_added_patch(const std::string& path) {
  return added_patches_.yank(path);
}

// Files.

void Controller::load_patch(std::unique_ptr<PatchModel> patch) {
  const auto parent = patch->parent.lock();
  // Read before the patch is moved away. A parent without a file has no folder to give.
  const std::string folder = parent && !parent->filename.empty() ? folder_of(parent->filename) : "";
  loader_.load_patch(std::move(patch), folder);
}

void Controller::load_session(const std::string& filename) { loader_.load_session(filename); }

void Controller::save_patch(std::shared_ptr<PatchModel> patch) {
  saver_.save_patch(std::move(patch));
}

void Controller::save_patch_as(std::shared_ptr<PatchModel> patch, const std::string& filename,
                               bool recursive) {
  saver_.save_patch_as(std::move(patch), filename, recursive);
}

bool Controller::is_arriving() const { return silence() < 15s; }

void Controller::save_session(const std::string& filename,
                              const std::vector<std::string>& patch_files) {
  saver_.save_session(filename, patch_files);
}

bool Controller::finish_saves(const std::function<void(const Event&)>& execute) {
  // Brings the models up to date before `finish` waits for the writing.
  take_events(execute);
  return saver_.finish();
}

void Controller::set_patch_path(const std::string& path) { librarian_.set_search_path(path); }

// Requests.

void Controller::activate() { sender_.activate(); }
void Controller::deactivate() { sender_.deactivate(); }
void Controller::enable() { sender_.enable(); }
void Controller::disable() { sender_.disable(); }
void Controller::quit() { sender_.quit(); }
void Controller::request_all_objects() {
  const auto answers = std::make_shared<Answers>();
  sender_.request_all_objects(sender_.next_id(answers));
  everything_ = answers;
  // Starts the ten seconds that `process_events` allows before it asks again.
  last_news_ = Clock::now();
}
void Controller::request_port_value(const std::string& port_path) {
  sender_.request_port_value(port_path);
}
void Controller::enable_patch(const std::string& path) { sender_.enable_patch(path); }
void Controller::disable_patch(const std::string& path) { sender_.disable_patch(path); }
void Controller::destroy_patch(const PatchModel& patch) {
  sender_.destroy_patch(patch.path());
  // A patch in the engine goes when the engine says so; for one it has lost, the notices are made
  // up here.
  if (patch.in_engine) return;
  forget_patch(patch);
  if (!patch.parent.expired()) hooks_.node_removal(patch.path());
}
void Controller::forget_patch(const PatchModel& patch) {
  hooks_.patch_destruction(patch.path());
  for (auto& [name, child] : patch.children) {
    // Subpatches get a notice of their own, at any depth; plain nodes get none.
    if (const auto* subpatch = dynamic_cast<const PatchModel*>(child.get())) {
      forget_patch(*subpatch);
    }
  }
}
void Controller::destroy_node(const std::string& path) { sender_.destroy_node(path); }
void Controller::rename(const std::string& path, const std::string& new_name) {
  sender_.rename(path, new_name);
}
void Controller::connect(const std::string& source, const std::string& destination) {
  sender_.connect(source, destination);
}
void Controller::disconnect(const std::string& source, const std::string& destination) {
  sender_.disconnect(source, destination);
}
void Controller::disconnect_all(const std::string& node_path) { sender_.disconnect_all(node_path); }
void Controller::set_port_value(const std::string& path, float value) {
  sender_.set_port_value(path, value);
}
void Controller::set_port_value(const std::string& path, int voice, float value) {
  sender_.set_port_value(path, voice, value);
}
void Controller::midi_learn(const std::string& node_path) { sender_.midi_learn(node_path); }
void Controller::set_metadata(const std::string& path, const std::string& key,
                              const std::string& value) {
  sender_.set_metadata(path, key, value);
}

}  // namespace PeloGtk

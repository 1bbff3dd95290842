/*
 * Saves loops and scenes to the library, loads them back and renames their files. Events and calls
 * mostly leave requests in savequeue_, loadqueue_ or orders_, which SaveStep and LoadStep take up
 * piece by piece. A scene waits in savequeue_ behind its loops, and SaveLoopStep fills their
 * digests into it before StartScene has it written. The queues, the progress and the current scene
 * are shared under the lock from LockLoops. song_ changes whenever another scene begins, so that a
 * scene written late isn't taken for the current one.
 */
#include "looper/core/gyrel_files.h"

#include <sys/stat.h>

#include <algorithm>
#include <array>
#include <cstdio>
#include <cstdlib>
#include <ctime>
#include <filesystem>
#include <iterator>
#include <utility>

#include "looper/core/gyrel_pulse.h"

namespace {

// The constructor and the destructor both go through this list, so what is listened to is also let
// go. ReceiveEvent treats whatever has no case of its own as the erasing of all loops, so a new
// type here needs a case there.
constexpr std::array kEvents = {T_EV_SaveLoop,         T_EV_SaveNewScene,
                                T_EV_SaveCurrentScene, T_EV_SetAutoLoopSaving,
                                T_EV_SetLoadLoopId,    T_EV_SetDefaultLoopPlacement,
                                T_EV_EraseAllLoops};

constexpr const char* kNoLibrary = "CORE: ERROR: Library path not set in configuration!";

/// All that a loop or scene has in the library.
constexpr std::array kExtensions = {"ogg", "wav", "flac", "au", "xml"};

// When the path can't be examined, the answer is false.
bool Exists(const std::string& path) {
  std::error_code ignored;
  return std::filesystem::exists(path, ignored);
}

/// A file as a browser shows it; nothing when it is gone.
std::optional<BrowserFile> Describe(const std::string& base, const std::string& path) {
  struct stat status;
  if (stat(path.c_str(), &status) != 0) return {};
  const std::string filename = path.substr(0, path.rfind('.'));
  BrowserFile file{filename, status.st_mtime, {}, false};
  if (const auto parts = SplitFilename(base, filename)) file.name = parts->name;
  if (file.name.empty()) {
    std::array<char, 26> date{};
    ctime_r(&file.time, date.data());
    // A file without a name is shown by the first two digits of its digest and its time of change.
    // A filename too short to have digits gets "XX".
    const std::string begin =
        filename.size() > base.size() + 1 ? filename.substr(base.size() + 1, 2) : "XX";
    // ctime_r writes 24 characters, a line break and a zero; only the 24 are kept.
    file.name = begin + " " + std::string(date.data()).substr(0, 24);
    file.default_name = true;
  }
  return file;
}

// The pulse's present length goes before the one stored in the loop, which counts only without a
// pulse.
LoopData GetData(const Loop& loop) {
  return {.nbeats = loop.nbeats, .pulselen = loop.pulse ? loop.pulse->GetLength() : loop.pulselen};
}

/// Empty when all is well.
std::string GetUnsaved(const TriggerMap& map) {
  // The first loop in trouble is the one reported, and loops go before the scene. Slots count from
  // 0 but are shown from 1, so slot 0 is "Loop 1".
  for (int i = 0; map.IsValid(i); ++i) {
    const Loop* const loop = map.slots[i].loop.get();
    if (loop && !loop->trouble.empty())
      return "Loop " + std::to_string(i + 1) + " isn't saved: " + loop->trouble;
  }
  return map.trouble.empty() ? "" : "The scene isn't saved: " + map.trouble;
}

// Takes the first free number, so older backups stay: with ".backup.1" and ".backup.2" there, this
// one becomes ".backup.3". The content is read first, and when that fails no backup is begun.
std::error_code BackUp(const std::string& path) {
  const auto content = ReadSmallFile(path);
  if (!content) return std::make_error_code(std::errc::io_error);
  std::puts("INIT: Backup existing scene.");
  int n = 1;
  while (Exists(path + ".backup." + std::to_string(n))) ++n;
  return ReplaceFile(path + ".backup." + std::to_string(n), *content);
}

/// Everything that there is of it gets the new name, or nothing does. Answers how it is shown now.
std::optional<BrowserFile> RenameFiles(const std::string& base, const std::string& filename,
                                       const std::string& newname) {
  auto name = SplitFilename(base, filename);
  if (!name) {
    std::printf("SAVEABLE: Can't rename '%s'- poorly formatted filename.\n", filename.c_str());
    return {};
  }
  if (!IsNameAllowed(newname)) return {};
  name->name = newname;
  const std::string target = name->GetFilename();
  std::error_code error, ignored;
  std::vector<const char*> renamed;
  // All targets are looked at before the first rename, because renaming replaces a file that is
  // there. When the name stays the same, the files found would be its own, so they don't count.
  for (const char* const extension : kExtensions) {
    if (target != filename && Exists(target + "." + extension))
      error = std::make_error_code(std::errc::file_exists);
  }
  for (const char* const extension : kExtensions) {
    const std::string from = filename + "." + extension, to = target + "." + extension;
    if (error || !Exists(from)) continue;
    // This sets error on failure and clears it on success. Only extensions that did get the new
    // name go into renamed, since these are what has to be undone.
    std::filesystem::rename(from, to, error);
    if (error) break;
    std::printf("SAVEABLE: Rename file '%s' -> '%s'\n", from.c_str(), to.c_str());
    renamed.push_back(extension);
  }
  // The first extension renamed, in the order of kExtensions, stands for the whole: with "ogg" and
  // "xml" the browser gets the time of the "ogg" file.
  if (!error && !renamed.empty()) return Describe(base, target + "." + renamed.front());
  std::printf("SAVEABLE: Can't rename '%s'! %s\n", filename.c_str(),
              error ? error.message().c_str() : "It is gone.");
  // Takes back the renames done before the one that failed. Their own errors are ignored, as the
  // failure has been reported already.
  for (const char* const extension : renamed)
    std::filesystem::rename(target + "." + extension, filename + "." + extension, ignored);
  return {};
}

}  // namespace

LoopLibrary::LoopLibrary(Gyrel& app)
    : app_(app),
      loopbase_(app.cfg->librarypath + "/loop"),
      scenebase_(app.cfg->librarypath + "/scene"),
      default_looprange_{0, app.cfg->num_triggers} {
  RemoveRemains(app.cfg->librarypath);
  for (const EventType type : kEvents) app.emg->ListenEvent(this, nullptr, type);
  app.bmg->AddJob(loadjob_);
  app.bmg->AddJob(savejob_);
}

// The jobs are taken out before the events, in the reverse order of the constructor.
LoopLibrary::~LoopLibrary() {
  app_.bmg->DelJob(loadjob_);
  app_.bmg->DelJob(savejob_);
  for (const EventType type : kEvents) app_.emg->UnlistenEvent(this, nullptr, type);
}

void LoopLibrary::ReceiveEvent(Event& ev, EventProducer*) {
  const auto debug = [&](const char* text, auto... values) {
    if (app_.cfg->showdebug) std::printf(text, values...);
  };
  // Erasing all loops goes through even without a library, since it only resets what is kept in
  // memory.
  if (app_.cfg->librarypath.empty() && ev.GetType() != T_EV_EraseAllLoops) {
    std::puts(kNoLibrary);
    return;
  }
  // Held for the whole switch, so SaveScene and AddToSaveQueue run with the loops locked and don't
  // lock for themselves.
  const auto map = app_.loopmgr->LockLoops();
  switch (ev.GetType()) {
    case T_EV_SaveLoop: {
      const int index = static_cast<SaveLoopEvent&>(ev).index;
      debug("CORE: Received SaveLoopEvent (%d)\n", index);
      if (!map->IsValid(index))
        std::puts("GetMap: Invalid loop index!");
      else if (const uint64_t loop = map->slots[index].GetSerial())
        AddToSaveQueue(loop, true);
      break;
    }
    case T_EV_SaveNewScene:
      debug("CORE: Received SaveNewSceneEvent\n");
      SaveScene(*map, true);
      break;
    case T_EV_SaveCurrentScene:
      debug("CORE: Received SaveCurrentSceneEvent\n");
      SaveScene(*map, false);
      break;
    case T_EV_SetAutoLoopSaving:
      autosave_ = static_cast<SetAutoLoopSavingEvent&>(ev).save;
      debug("CORE: Received SetAutoLoopSavingEvent (%s)\n", autosave_ ? "on" : "off");
      break;
    case T_EV_SetLoadLoopId:
      loadloopid_ = static_cast<SetLoadLoopIdEvent&>(ev).index;
      debug("CORE: Received SetLoadLoopIdEvent (%d)\n", loadloopid_);
      break;
    case T_EV_SetDefaultLoopPlacement:
      default_looprange_ = static_cast<SetDefaultLoopPlacementEvent&>(ev).looprange;
      debug("CORE: Received SetDefaultLoopPlacementEvent (%d>%d)\n", default_looprange_.lo,
            default_looprange_.hi);
      break;
    default:  // all loops were erased
      curscene_ = {};
      // A scene that is being written now belongs to an older song, so SaveSceneStep won't make it
      // the current one.
      ++song_;
      // Only what is still queued is taken off; the load in progress will still be counted by its
      // own end. With 5 to load, 1 done, 1 in progress and 3 queued, numload becomes 2.
      progress_.numload -= static_cast<int>(loadqueue_.size());
      loadqueue_.clear();
      // LoadStep and LoadSceneLoops take an empty loading_ as a sign to drop what they have read.
      loading_.reset();
      missing_.clear();
      loadtrouble_.clear();
      map->trouble.clear();
  }
}

void LoopLibrary::SaveScene(TriggerMap& map, bool is_new) {
  // A loop that couldn't be loaded gives up its place once something else is there.
  std::erase_if(missing_, [&](const LoadRequest& loop) {
    return map.IsValid(loop.index) && map.slots[loop.index].IsTaken();
  });
  Scene scene = DescribeScene(map, is_new ? "" : curscene_.filename);
  // Nothing is written when the map is unchanged, each loop has its digest and the text equals
  // that of the current scene. This holds for a new scene too. An older trouble is over then.
  if (map.savestatus == SAVE_DONE && scene.IsSaved() && scene.GetText() == curscenetext_)
    return map.trouble.clear();
  // Later saves of the current scene carry the same number, by which SaveSceneStep gives them the
  // file that this one gets.
  if (is_new) scene.song = ++song_;
  // The loops have to be queued before the scene, because TakeSaveRequest takes a scene only from
  // the front. Loops that are saved already are queued as well; StartSaving passes over them if
  // their files are still there.
  for (const LoopSlot& slot : map.slots) {
    if (slot.IsTaken()) AddToSaveQueue(slot.GetSerial());
  }
  map.savestatus = NO_SAVE;  // until it is written: whoever undoes a change meanwhile saves again
  savequeue_.push_back({.scene = std::move(scene)});
  ++progress_.numsave;
}

// A loop is queued once at most; asking again can only make it wanted, never take that back.
// numsave grows only with a new entry. The callers hold the lock on the loops.
void LoopLibrary::AddToSaveQueue(uint64_t loop, bool is_wanted) {
  for (SaveRequest& request : savequeue_) {
    if (request.loop != loop) continue;
    request.is_wanted |= is_wanted;
    return;
  }
  savequeue_.push_back({.loop = loop, .is_wanted = is_wanted});
  ++progress_.numsave;
}

// What fails is tried again as soon as any loop has changed.
void LoopLibrary::QueueUnsaved(const TriggerMap& map) {
  std::vector<std::pair<uint64_t, uint32_t>> unsaved;
  for (const LoopSlot& slot : map.slots) {
    if (slot.loop && slot.loop->savestatus == NO_SAVE)
      unsaved.emplace_back(slot.loop->serial, slot.loop->revision());
  }
  // The list holds serials and revisions. If loop 7 fails at revision 2, it is {7, 2} again at the
  // next pass and nothing is queued; revision 3, or another unsaved loop, makes the lists differ.
  // Without this, a failing loop would be tried at every step.
  if (unsaved == unsaved_) return;
  for (const auto& [loop, revision] : unsaved) AddToSaveQueue(loop);
  unsaved_ = std::move(unsaved);
}

// Describes what the scene should have, not only what is there now: loops in their slots, loops
// still recorded, and loops yet to be loaded. Those without a digest keep their serial, by which
// SaveLoopStep completes them later.
LoopLibrary::Scene LoopLibrary::DescribeScene(const TriggerMap& map,
                                              const std::string& filename) const {
  Scene scene;
  scene.filename = filename;
  // SaveSceneStep compares this with the map's to see whether the map has changed since.
  scene.lastupdate = map.lastupdate;
  scene.song = song_;
  for (int i = 0; map.IsValid(i); ++i) {
    const LoopSlot& slot = map.slots[i];
    const Loop* const loop = slot.loop.get();
    if (!slot.IsTaken()) continue;
    const std::string hash =
        loop && loop->savestatus == SAVE_DONE ? GetHashText(loop->savehash) : "";
    // While it is recorded, its beats aren't counted yet.
    const LoopData data = slot.recorder ? LoopData() : GetData(*loop);
    // A recording has no loop yet and thus no volume. The -1 tells SaveLoopStep to fill it in.
    const float volume = loop ? loop->GetVolume() : -1;
    scene.loops.push_back(
        {{i, hash, volume, data}, slot.GetSerial(), loop ? loop->saved : LoopData()});
    if (!loop) ++scene.lastupdate;  // as the map's is when the loop comes
  }
  const auto add = [&](const LoadRequest& request) {
    const auto file = SplitFilename(loopbase_, request.filename);
    if (request.kind == LoadRequest::kScene || !file) return;
    // The first entry with a digest wins, so a loop that is in a slot already isn't added again
    // from the load queue.
    if (!scene.Has(file->hash))
      scene.loops.push_back({{request.index, file->hash, request.vol, request.data}});
  };
  if (loading_) add(*loading_);
  std::ranges::for_each(loadqueue_, add);
  // Loops that failed to load are kept when a scene is written over its own file, which would lose
  // them otherwise. A new scene goes without them.
  if (!filename.empty()) std::ranges::for_each(missing_, add);
  // Entries with the same id stay in the order in which they were added. StartScene feeds the
  // digests in this order, so it has a part in the scene's name.
  std::ranges::stable_sort(scene.loops, {}, &SceneLoop::loopid);
  return scene;
}

bool LoopLibrary::Scene::Has(const std::string& hash) const {
  return std::ranges::find(loops, hash, &SceneLoop::hash) != loops.end();
}

// A scene without loops counts as saved.
bool LoopLibrary::Scene::IsSaved() const {
  return std::ranges::none_of(loops, &std::string::empty, &SceneLoop::hash);
}

// Leaves out loops that have no digest. A loop's data is blanked where it equals what its own file
// has, so the scene keeps only what differs.
std::string LoopLibrary::Scene::GetText() const {
  std::vector<SceneLoop> saved;
  for (const Entry& loop : loops) {
    if (loop.hash.empty()) continue;
    saved.push_back(loop);
    if (loop.data == loop.saved) saved.back().data = {};
  }
  return GetSceneText(saved);
}

// Puts off work on files until SaveStep finds the disk idle, so a rename doesn't get between the
// parts of a write. Orders run in the order in which they came.
void LoopLibrary::Order(std::function<void()> order) {
  const auto map = app_.loopmgr->LockLoops();
  orders_.push_back(std::move(order));
}

void LoopLibrary::SaveStep() {
  std::vector<std::function<void()>> orders;
  {
    const auto map = app_.loopmgr->LockLoops();
    // Done even while the disk is busy, so erased loops don't pile up during a long write.
    LetGoOfErased(*map);
    if (disk_.IsBusy()) return;
    // The orders are taken out under the lock and run without it, since they take it themselves
    // and work on files.
    orders.swap(orders_);
  }
  for (const auto& order : orders) order();
  if (writer_)
    SaveLoopStep();
  else if (scene_)
    SaveSceneStep();
  else
    StartSaving();
}

// Those that somebody wants, or a scene still waits for, are saved first.
void LoopLibrary::LetGoOfErased(TriggerMap& map) {
  std::erase_if(map.erased, [&](std::unique_ptr<Loop>& loop) {
    if (is_wanted_ && writer_ && writer_->serial == loop->serial) return false;
    for (const SaveRequest& request : savequeue_) {
      if (request.is_wanted && request.loop == loop->serial) return false;
      // An entry with a digest is no reason to keep the loop, as the scene has all that it needs
      // from it.
      for (const Scene::Entry& entry : request.scene.loops) {
        if (entry.serial == loop->serial && entry.hash.empty()) return false;
      }
    }
    // The writer may still be reading these blocks, so it is told before the loop is handed over.
    if (writer_) writer_->RefDeleted(*loop->blocks);
    app_.queue->Dispose(std::move(loop));
    return true;
  });
}

// Takes the next request. A scene is started at once, while a loop's writer is left for the
// following steps. Only a loop whose file is there already is counted as done on the spot, up to
// 100 in one step: 250 of them take three.
void LoopLibrary::StartSaving() {
  // Those that the library has already take no time.
  for (int i = 0; i < 100; ++i) {
    const std::string saved = TakeSaveRequest();
    if (scene_) return StartScene();
    // What another program has deleted is saved again.
    if (saved.empty() || !FindFile(loopbase_, saved, kCodecNames)) return;
    writer_.reset();
    CountSave();
  }
}

// Starts the next one, and answers the file that the loop should have already.
std::string LoopLibrary::TakeSaveRequest() {
  const auto map = app_.loopmgr->LockLoops();
  // Once everything counted is done, both numbers start again from 0, so progress is that of the
  // present batch.
  if (progress_.cursave >= progress_.numsave) progress_.cursave = progress_.numsave = 0;
  if (autosave_) QueueUnsaved(*map);
  for (auto request = savequeue_.begin(); request != savequeue_.end(); ++request) {
    const int index = map->FindLoop(request->loop);
    // A scene has the loops that were to be saved before it.
    if (request->loop == 0 && request != savequeue_.begin()) continue;
    // A loop that is being recorded, or isn't still, keeps its place, and the search goes on to
    // later requests. Any scene behind it waits, as it isn't at the front.
    if (index >= 0 && map->slots[index].IsRecorded()) continue;
    const Loop* const loop = map->GetLoop(request->loop);
    if (loop && !loop->is_still) continue;
    SaveRequest taken = std::move(*request);
    savequeue_.erase(request);
    progress_.waits = false;
    if (taken.loop == 0) {
      scene_ = std::move(taken.scene);
    } else if (loop) {
      writer_.emplace(app_, disk_, *loop, GetData(*loop));
      is_wanted_ = taken.is_wanted;
      // The writer is set up even so. StartSaving throws it away if the file is found and keeps it
      // if the file is gone.
      if (loop->savestatus == SAVE_DONE)
        return SavedName{loopbase_, GetHashText(loop->savehash), loop->name}.GetFilename();
    } else {
      // A request for a loop that is gone counts as done, or the progress would never reach its
      // end.
      std::puts("DEBUG: Loop no longer exists- abort save!");
      ++progress_.cursave;
    }
    return {};
  }
  progress_.waits = !savequeue_.empty();
  // SaveStep gets here only with the disk idle and neither a loop nor a scene in work, so an empty
  // queue means that all is written. This wakes FinishSaving.
  if (finishing_ && savequeue_.empty()) {
    finished_ = true;
    finished_.notify_all();
  }
  return {};
}

void LoopLibrary::CountSave() {
  const auto map = app_.loopmgr->LockLoops();
  ++progress_.cursave;
}

void LoopLibrary::SaveLoopStep() {
  const LoopWriter::State state = writer_->Step();
  // States before kSaved mean that there is more to do, and those after it that saving has failed.
  if (state < LoopWriter::State::kSaved) return;
  const bool is_saved = state == LoopWriter::State::kSaved;
  std::string name = writer_->GetName();
  {
    const auto map = app_.loopmgr->LockLoops();
    Loop* const loop = map->GetLoop(writer_->serial);
    // The loop may have changed while it was written. A different pulse length doesn't count, only
    // whether there is one: 48000 against 47000 is still current, 48000 against 0 isn't.
    const bool is_current = loop && loop->revision() == writer_->revision &&
                            loop->nbeats == writer_->data.nbeats &&
                            (GetData(*loop).pulselen > 0) == (writer_->data.pulselen > 0);
    // Its new sound is saved before any scene that waits.
    if (loop && !is_current)
      savequeue_.push_front({.loop = writer_->serial, .is_wanted = is_wanted_ && !is_saved});
    else
      ++progress_.cursave;
    // Waiting scenes get the digest of what has just been written, even when the loop has changed
    // since. If it is saved again before them, the newer digest replaces this one.
    for (SaveRequest& request : savequeue_) {
      for (Scene::Entry& entry : request.scene.loops) {
        if (!is_saved || entry.serial != writer_->serial) continue;
        entry.hash = GetHashText(writer_->GetHash());
        entry.saved = writer_->GetSaved();
        if (entry.volume < 0 && loop) entry.volume = loop->GetVolume();
      }
    }
    if (loop) {
      // NO_SAVE also for a loop that was written but has changed since, so that it is saved again.
      loop->savestatus = is_saved && is_current ? SAVE_DONE : NO_SAVE;
      loop->trouble = writer_->GetTrouble();
      loop->savehash = writer_->GetHash();
      loop->saved = writer_->GetSaved();
      name = loop->name;
    }
  }
  if (is_saved) {
    const auto file = Describe(loopbase_, writer_->GetPath());
    // Browsers and renames come after the lock is gone; RenameSavedLoop takes it again for itself.
    if (file && writer_->IsNew() && app_.loop_browser) app_.loop_browser->AddFile(*file);
    // Somebody has typed a name meanwhile.
    if (file && name != writer_->GetName()) RenameSavedLoop(file->filename, name);
  }
  writer_.reset();
}

void LoopLibrary::StartScene() {
  // The digest is made from those of the loops alone, without their volumes and places. This is
  // why two different scenes can arrive at the same name.
  DigestMaker digest;
  for (const Scene::Entry& loop : scene_->loops) {
    if (const auto hash = ReadHashText(loop.hash)) {
      digest.Add(hash->data(), hash->size());
      continue;
    }
    std::printf("DISK: WARNING: Loop %d not saved yet but scene about to be saved!\n",
                *loop.loopid);
    // One that was erased before it had any sound is gone.
    if (app_.loopmgr->LockLoops()->GetLoop(loop.serial)) scene_->is_short = true;
  }
  const std::string text = scene_->GetText();
  scene_->hash = digest.Get();
  const bool is_new = scene_->filename.empty();
  if (is_new) {
    const auto name = [&] {
      scene_->filename = SavedName{scenebase_, GetHashText(scene_->hash), {}}.GetFilename();
      return scene_->filename + ".xml";
    };
    // The same loops make another scene when they are placed or mixed otherwise. A file may have
    // another scene by now than the one that gave it its name.
    for (std::string seed = text; Exists(name()) && ReadSmallFile(name()) != text; seed += text) {
      DigestMaker other;
      other.Add(seed.data(), seed.size());
      scene_->hash = other.Get();
    }
  }
  const std::string path = scene_->filename + ".xml";
  std::printf("DISK: Opening %s '%s' for saving.\n", is_new ? "new scene" : "existing scene",
              path.c_str());
  const bool exists = Exists(path);
  // EndScene turns the empty text into a trouble of its own, because is_short is set.
  if (exists && scene_->is_short) return EndScene("");  // the old one has more
  if (is_new && exists) {  // it was saved before, and is the current one again
    std::puts("DISK: ERROR: MD5 collision while saving scene- file exists!");
    // A job that does nothing: the next step still goes through SaveSceneStep, which makes the
    // scene current and marks the map as saved.
    return disk_.Start([] { return std::error_code(); });
  }
  // The job has copies of path and text, so it doesn't depend on scene_. An existing scene is
  // backed up before it is replaced, and the result of that goes to Fail ahead of Commit.
  disk_.Start([path, exists, text] {
    FileReplacement file(path);  // first, since a scene that can't be replaced needs no backup
    if (exists && !file.error()) file.Fail(BackUp(path));
    file.Write(text);
    return file.Commit();
  });
}

void LoopLibrary::SaveSceneStep() {
  const std::error_code error = disk_.GetResult();
  const auto file = Describe(scenebase_, scene_->filename + ".xml");
  if (error || !file) return EndScene(error ? error.message() : "Its file is gone.");
  std::puts("DISK: Close output.");
  {
    const auto map = app_.loopmgr->LockLoops();
    // The map counts as saved only if nothing has changed since the scene was described and none
    // of its loops lacks a digest.
    if (map->lastupdate == scene_->lastupdate && scene_->IsSaved()) {
      map->savestatus = SAVE_DONE;
      map->savehash = scene_->hash;
    }
    // Whoever has saved the same song again, while a recording went on, means this file.
    for (SaveRequest& request : savequeue_) {
      if (request.scene.song == scene_->song) request.scene.filename = file->filename;
    }
    // When another scene was loaded or begun, or all loops were erased, during the write, the file
    // is still good but isn't the current scene.
    if (song_ == scene_->song) {
      curscene_ = *file;
      curscenetext_ = scene_->GetText();
      std::erase_if(missing_, [&](const LoadRequest& loop) {
        // The result of SplitFilename is used unchecked: missing_ gets only requests from
        // LoadSceneLoops, which has tested their digests.
        return !scene_->Has(SplitFilename(loopbase_, loop.filename)->hash);
      });
    }
  }
  if (app_.scene_browser) app_.scene_browser->AddFile(*file);
  EndScene("");
}

// Each scene that was taken from the queue ends here, saved or not, and is counted once. An empty
// trouble clears the one that the map had before.
void LoopLibrary::EndScene(std::string trouble) {
  if (trouble.empty() && scene_->is_short) trouble = "One of its loops couldn't be.";
  if (!trouble.empty()) {
    std::printf("DISK: ERROR: Scene '%s' isn't saved! %s\n", scene_->filename.c_str(),
                trouble.c_str());
  }
  scene_.reset();
  const auto map = app_.loopmgr->LockLoops();
  map->trouble = trouble;
  ++progress_.cursave;
}

void LoopLibrary::LoadStep() {
  // At the end of the program, loads are dropped and only saving goes on.
  if (finishing_) {
    reader_.reset();
    const auto map = app_.loopmgr->LockLoops();
    loading_.reset();
    loadqueue_.clear();
    progress_.curload = progress_.numload = 0;
    return;
  }
  if (!reader_ && !StartLoading()) return;
  if (reader_->Step()) return;
  std::optional<LoadRequest> request;
  {
    const auto map = app_.loopmgr->LockLoops();
    // A copy, since erasing all loops can empty loading_ at any time. The loop isn't made then,
    // and FinishLoading only counts the request.
    request = loading_;
  }
  std::unique_ptr<Loop> loop = request ? reader_->GetLoop(request->vol, request->data) : nullptr;
  if (!loop) return FinishLoading(reader_->GetTrouble());
  const int index = app_.loopmgr->PlaceLoop(std::move(loop), reader_->GetPulseLen(), request->index,
                                            request->placement);
  FinishLoading(index < 0 ? "there is no free place" : "");
}

// True when reader_ has work for the next steps. False when the queue was empty, when the request
// was a scene, which only puts its loops into the queue, or when the loop is already here.
bool LoopLibrary::StartLoading() {
  LoadRequest request;
  {
    const auto map = app_.loopmgr->LockLoops();
    if (progress_.curload >= progress_.numload) progress_.curload = progress_.numload = 0;
    if (loadqueue_.empty()) return false;
    request = std::move(loadqueue_.front());
    loadqueue_.pop_front();
    // The range is set when loading begins, so a change of it also applies to requests that wait.
    // The index, in contrast, was fixed when the request was queued.
    request.placement = default_looprange_;
    loading_ = request;
  }
  if (request.kind == LoadRequest::kScene) {
    LoadSceneLoops(request.filename);
    return false;
  }
  reader_.emplace(app_, request.filename);
  // Without a digest there is nothing to compare, so the file is loaded in any case.
  if (!reader_->GetHash()) return true;
  const int index = app_.loopmgr->LockLoops()->ScanForHash(*reader_->GetHash());
  if (index < 0) return true;
  std::printf("DISK: (DUPLICATE) Loop to load is already loaded at ID #%d.\n", index);
  FinishLoading("");
  return false;
}

void LoopLibrary::FinishLoading(const std::string& trouble) {
  {
    const auto map = app_.loopmgr->LockLoops();
    if (loading_ && !trouble.empty()) {
      loadtrouble_ = "A loop isn't loaded: " + trouble;
      // Remembered so that DescribeScene can keep the loop in the scene's file. A loop that was
      // asked for by itself isn't part of that file.
      if (loading_->kind == LoadRequest::kSceneLoop) missing_.push_back(*loading_);
    }
    loading_.reset();
    ++progress_.curload;
  }
  reader_.reset();
}

void LoopLibrary::LoadSceneLoops(const std::string& filename) {
  // The file is read before the lock is taken. One that can't be read gives an empty text.
  const std::string text = ReadSmallFile(filename + ".xml").value_or("");
  const auto scene = ReadSceneText(text, filename);
  const auto file = Describe(scenebase_, filename + ".xml");
  const auto map = app_.loopmgr->LockLoops();
  // Counts the scene itself; its loops are added to numload further down. A scene with 4 usable
  // loops adds 5 to the total, with the 1 from AddToLoadQueue.
  ++progress_.curload;
  // Empty when all loops were erased while the file was read: the scene is dropped then, without a
  // trouble.
  if (!std::exchange(loading_, std::nullopt)) return;
  if (!scene || !file) {
    loadtrouble_ = "The scene isn't loaded: its file is missing or damaged";
    return;
  }
  std::vector<LoadRequest> loops;
  for (const SceneLoop& loop : *scene) {
    // A loop without an id of its own goes where single loops are loaded. Entries without a proper
    // digest are skipped, and the rest of the scene is still loaded.
    const int index = loop.loopid.value_or(loadloopid_);
    if (loop.hash.empty()) {
      std::printf("DISK: Scene definition for loop (id %d) has missing hash!\n", index);
    } else if (!ReadHashText(loop.hash)) {
      std::printf("DISK: Invalid MD5 hash '%s'\n", loop.hash.c_str());
    } else {
      loops.push_back({.filename = SavedName{loopbase_, loop.hash, {}}.GetFilename(),
                       .index = index,
                       .vol = loop.volume,
                       .data = loop.data,
                       .kind = LoadRequest::kSceneLoop});
      std::printf(" (loopid %d vol %.5f filename %s)\n", index, loop.volume,
                  loops.back().filename.c_str());
    }
  }
  // At once: who saves the scene before the others are loaded saves what its file says.
  app_.loopmgr->MixScene(*scene);
  // In front of what was queued before, and in the scene's own order.
  loadqueue_.insert(loadqueue_.begin(), loops.begin(), loops.end());
  progress_.numload += static_cast<int>(loops.size());
  curscene_ = *file;
  // SaveScene compares with this text, and writes nothing as long as the scene would come out the
  // same.
  curscenetext_ = text;
  ++song_;
  // These belonged to the scene before, and mustn't get into the file of this one.
  missing_.clear();
}

void LoopLibrary::AddToLoadQueue(LoadRequest request) {
  std::printf("DISK: Load '%s'\n", request.filename.c_str());
  const auto map = app_.loopmgr->LockLoops();
  // A new request clears the trouble of earlier loads, so GetTrouble tells only of what came
  // after.
  loadtrouble_.clear();
  request.index = loadloopid_;
  loadqueue_.push_back(std::move(request));
  ++progress_.numload;
}

void LoopLibrary::LoadLoop(const std::string& filename) {
  AddToLoadQueue({.filename = filename, .vol = app_.loopmgr->GetNewLoopVolume()});
}

void LoopLibrary::LoadScene(const std::string& filename) {
  AddToLoadQueue({.filename = filename, .kind = LoadRequest::kScene});
}

void LoopLibrary::RenameLoopFile(const std::string& filename, const std::string& newname) {
  std::printf("DISK: Rename '%s'\n", filename.c_str());
  Order([=, this] { RenameSavedLoop(filename, newname); });
}

void LoopLibrary::RenameSceneFile(const std::string& filename, const std::string& newname) {
  std::printf("DISK: Rename '%s'\n", filename.c_str());
  Order([=, this] {
    const auto file = RenameFiles(scenebase_, filename, newname);
    if (!file) return;
    {
      const auto map = app_.loopmgr->LockLoops();
      if (curscene_.filename == filename) curscene_ = *file;
      // Scenes that wait to be written over this file follow it to the new name. Otherwise they
      // would create the old one again.
      for (SaveRequest& request : savequeue_) {
        if (request.scene.filename == filename) request.scene.filename = file->filename;
      }
    }
    if (app_.scene_browser) app_.scene_browser->ItemRenamedOnDisk(filename, *file);
  });
}

// The loop is looked up only when the order runs, by its serial, since it may have moved or gone
// by then.
void LoopLibrary::RenameLoop(uint64_t serial, const std::string& newname) {
  Order([=, this] {
    SavedName file{loopbase_, {}, {}};
    {
      const auto map = app_.loopmgr->LockLoops();
      const int index = map->FindLoop(serial);
      if (index < 0) return;
      Loop& loop = *map->slots[index].loop;
      // There is no current file to rename yet. SaveLoopStep compares the names when the loop has
      // been written, and renames the file if they differ.
      if (loop.savestatus == NO_SAVE) {
        if (IsNameAllowed(newname)) loop.name = newname;
        return;
      }
      file.hash = GetHashText(loop.savehash);
      file.name = loop.name;
    }
    // The file may have a name on disk that differs from the loop's, so it is found by its digest.
    // If there is none, RenameFiles reports that.
    const auto found = FindFile(loopbase_, file.GetFilename(), kCodecNames);
    RenameSavedLoop(found ? found->filename : file.GetFilename(), newname);
  });
}

void LoopLibrary::RenameSavedLoop(const std::string& filename, const std::string& newname) {
  const auto file = RenameFiles(loopbase_, filename, newname);
  if (!file) return;
  // Neither result is checked: RenameFiles has succeeded, which it does only for a filename with a
  // valid digest.
  const auto hash = ReadHashText(SplitFilename(loopbase_, filename)->hash);
  {
    const auto map = app_.loopmgr->LockLoops();
    const int index = map->ScanForHash(*hash);
    if (index >= 0) map->slots[index].loop->name = newname;
  }
  if (app_.loop_browser) app_.loop_browser->ItemRenamedOnDisk(filename, *file);
}

void LoopLibrary::SetupBrowsers() {
  const auto scan = [this](BrowserList* browser, const std::string& base, const char* kind,
                           const char* things, std::span<const char* const> extensions) {
    if (!browser) return;
    if (app_.cfg->librarypath.empty()) {
      std::puts(kNoLibrary);
      std::exit(1);
    }
    std::vector<BrowserFile> files;
    for (const char* const extension : extensions) {
      std::printf("BROWSER: (%s) Scanning for %s in library: %s*.%s\n", kind, things, base.c_str(),
                  extension);
      // A file that only begins like base is listed as well, and Describe gives it a default name.
      // A loop that exists with two extensions appears twice.
      for (const std::string& filename : ListFiles(base, std::string(".") + extension)) {
        if (auto file = Describe(base, filename + "." + extension))
          files.push_back(std::move(*file));
      }
    }
    browser->SetFiles(std::move(files));
  };
  constexpr const char* kXml = "xml";
  scan(app_.loop_browser, loopbase_, "Loop", "loops", kCodecNames);
  scan(app_.scene_browser, scenebase_, "Scene", "scenes", {&kXml, 1});
}

std::string LoopLibrary::FinishSaving() {
  // Must come first: a save command handled after finishing_ is set could find the queue already
  // reported as empty.
  app_.emg->Drain();  // commands on their way
  {
    const auto map = app_.loopmgr->LockLoops();
    // With an empty list, QueueUnsaved sees a difference and queues the failed loops again, if
    // saving is automatic. It has to happen before finishing_ is set, or saving could end without
    // that attempt.
    unsaved_.clear();  // what has failed gets its last chance
  }
  finishing_ = true;
  // Waits until TakeSaveRequest finds the queue empty, so it must not be called from where
  // SaveStep runs. A queued loop that is still being recorded keeps it waiting.
  finished_.wait(false);
  return GetUnsaved(*app_.loopmgr->LockLoops());
}

LoopLibrary::Progress LoopLibrary::GetProgress() const {
  const auto map = app_.loopmgr->LockLoops();
  return progress_;
}

std::string LoopLibrary::GetTrouble() const {
  const auto map = app_.loopmgr->LockLoops();
  const std::string unsaved = GetUnsaved(*map);
  // What isn't saved goes before what isn't loaded.
  return unsaved.empty() ? loadtrouble_ : unsaved;
}

std::string LoopLibrary::GetSceneName() const {
  const auto map = app_.loopmgr->LockLoops();
  return curscene_.name;
}

// The library: loops and scenes as files.
#pragma once

#include <atomic>
#include <cstdint>
#include <deque>
#include <functional>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "looper/core/gyrel_app.h"
#include "looper/core/gyrel_blockmanager.h"
#include "looper/core/gyrel_browser.h"
#include "looper/core/gyrel_loopreader.h"
#include "looper/core/gyrel_loops.h"
#include "looper/core/gyrel_loopwriter.h"

/// Saves and loads in the block manager's thread, and carries out the commands for it: save, load,
/// automatic saving and where loaded loops go. A file is written under another name, which no
/// search finds, and gets its own when it is complete; only then is it shown and the loop counted
/// as saved.
class LoopLibrary : public EventListener {
 public:
  /// `app` has a block manager and a loop manager.
  explicit LoopLibrary(Gyrel& app);
  /// Drops what isn't finished; see FinishSaving.
  ~LoopLibrary() override;

  void ReceiveEvent(Event& ev, EventProducer* from) override;

  /// Shows the files of the library in the browsers.
  void SetupBrowsers();

  /// At the end, when nobody records any more: returns when everything that was to be saved is in
  /// its file, or has failed. Loads that wait are dropped. The block manager runs. Answers what
  /// isn't saved, and why; empty when all is.
  std::string FinishSaving();

  // By the browsers, in any thread that holds no lock. `filename` is that of the BrowserFile. They
  // return at once: the block manager's thread does the work.

  void LoadLoop(const std::string& filename);
  void LoadScene(const std::string& filename);
  /// Rename the files, then tell the loop and the browsers. A name that makes no file name, or a
  /// failed rename, changes nothing and prints why.
  void RenameLoopFile(const std::string& filename, const std::string& newname);
  void RenameSceneFile(const std::string& filename, const std::string& newname);
  /// The same for a loop in a slot, saved or not. One that has been erased is no error.
  void RenameLoop(uint64_t serial, const std::string& newname);

  // For the display.

  struct Progress {
    int numsave = 0, cursave = 0;  ///< asked for, done
    int numload = 0, curload = 0;
    bool waits = false;  ///< what is still to be saved, until it isn't recorded any more
  };
  Progress GetProgress() const;
  /// What isn't saved, or wasn't loaded, and why. Empty when all is well.
  std::string GetTrouble() const;
  /// Of the scene that was loaded or saved last; empty for none.
  std::string GetSceneName() const;

 private:
  // The block manager runs both side by side.
  struct SaveJob : Job {
    explicit SaveJob(LoopLibrary& its_library) : library(its_library) {}
    void Manage() override {
      // Somebody waits at the end.
      for (int i = library.finishing_ ? 20 : 1; i > 0; --i) library.SaveStep();
    }
    void RefDeleted(const BlockChain& chain) override {
      if (library.writer_) library.writer_->RefDeleted(chain);
    }
    const char* GetType() const override { return "BlockWrite"; }
    LoopLibrary& library;
  };
  struct LoadJob : Job {
    explicit LoadJob(LoopLibrary& its_library) : library(its_library) {}
    void Manage() override { library.LoadStep(); }
    void RefDeleted(const BlockChain&) override {}
    const char* GetType() const override { return "BlockRead"; }
    LoopLibrary& library;
  };

  /// A scene as it was when it was to be saved. Its loops are saved first, and what happens to them
  /// afterwards changes nothing.
  struct Scene {
    struct Entry : SceneLoop {
      uint64_t serial = 0;  ///< the loop's in its slot; 0: it isn't loaded
      LoopData saved = {};  ///< the loop's
    };

    std::string filename;  ///< to overwrite, without extension; empty for a new one
    /// Those that aren't saved yet have no hash, and a volume below 0 while they have no loop.
    std::vector<Entry> loops;
    uint64_t lastupdate = 0;  ///< the map's
    int song = 0;             ///< see song_
    // Once it is written.
    bool is_short = false;  ///< a loop that is there couldn't be saved
    Digest hash{};

    bool Has(const std::string& hash) const;
    bool IsSaved() const;
    std::string GetText() const;
  };
  struct SaveRequest {
    uint64_t loop = 0;  ///< its serial; 0 for the scene
    Scene scene = {};
    bool is_wanted = false;  ///< somebody has asked for that loop: it is saved though it is erased
  };
  struct LoadRequest {
    std::string filename;  ///< without extension
    int index = 0;
    float vol = 1;
    LoopData data = {};  ///< see SceneLoop
    Range placement = {};
    enum { kLoop, kSceneLoop, kScene } kind = kLoop;
  };

  // Any thread.
  void AddToLoadQueue(LoadRequest request);
  /// Leaves something to the block manager's thread, which alone touches files.
  void Order(std::function<void()> order);

  // With LoopManager's lock held.
  void AddToSaveQueue(uint64_t loop, bool is_wanted = false);
  void QueueUnsaved(const TriggerMap& map);
  void SaveScene(TriggerMap& map, bool is_new);
  Scene DescribeScene(const TriggerMap& map, const std::string& filename) const;

  // The block manager's thread.
  void SaveStep();
  void LetGoOfErased(TriggerMap& map);
  void StartSaving();
  std::string TakeSaveRequest();
  void SaveLoopStep();
  void StartScene();
  void SaveSceneStep();
  void EndScene(std::string trouble);
  void CountSave();
  void LoadStep();
  bool StartLoading();
  /// `trouble` is empty when the loop is in a slot now.
  void FinishLoading(const std::string& trouble);
  void LoadSceneLoops(const std::string& filename);
  void RenameSavedLoop(const std::string& filename, const std::string& newname);

  Gyrel& app_;
  const std::string loopbase_, scenebase_;  ///< what the files' paths begin with

  // Guarded by LoopManager's lock.
  std::deque<SaveRequest> savequeue_;
  std::deque<LoadRequest> loadqueue_;
  std::optional<LoadRequest> loading_;  ///< emptied when what is being read isn't wanted any more
  /// Loops of the current scene that couldn't be loaded. They stay in it until it is saved with
  /// others in their slots.
  std::vector<LoadRequest> missing_;
  std::vector<std::function<void()>> orders_;
  Progress progress_;
  bool autosave_ = false;
  std::vector<std::pair<uint64_t, uint32_t>> unsaved_;  ///< serials and revisions, at the last look
  int loadloopid_ = 0;
  Range default_looprange_;
  BrowserFile curscene_;
  std::string curscenetext_;
  int song_ = 0;             ///< raised when the musician goes on to another scene, or to none
  std::string loadtrouble_;  ///< the last loop's

  // The block manager's thread.
  std::optional<LoopWriter> writer_;
  bool is_wanted_ = false;  ///< see SaveRequest: the loop that it writes
  std::optional<Scene> scene_;
  std::optional<LoopReader> reader_;
  DiskThread disk_;  ///< ends before what it works on

  std::atomic<bool> finishing_ = false, finished_ = false;
  SaveJob savejob_{*this};
  LoadJob loadjob_{*this};
};

/*
 * Takes LoopLibrary through saving, loading, renaming and erasing loops and scenes, and compares
 * the folder and the loops that come back with what went in. A Session is a whole looper whose
 * periods pass when the test runs its rig. Commands go in through Send(), while the files are
 * worked on in steps by the block manager, so a test calls WaitForFiles() before it looks at the
 * result, or stops the work at a chosen point with a Pause. Restart() begins a new session on the
 * same folder, where just what is on the disk is left. Some tests limit the size of files, and the
 * last one kills a looper in another process.
 */
#include "looper/core/gyrel_files.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cmath>
#include <csignal>
#include <filesystem>
#include <fstream>
#include <functional>
#include <optional>
#include <random>
#include <set>
#include <string>
#include <utility>
#include <vector>

#include "looper/core/gyrel_audioio.h"
#include "looper/core/gyrel_pulse.h"
#include "looper/core/tests/looper_rig.h"
#include "support/process.h"
#include "support/scratch_folder.h"
#include "support/wait_for.h"

namespace {

using testing::ElementsAre;

using Samples = std::vector<sample_t>;

struct Sound {
  Samples left, right;  ///< mono: nothing on the right

  bool operator==(const Sound&) const = default;
};

Sound Noise(nframes_t len, bool stereo, float level = 1) {
  // Goes on from call to call, so that two loops differ in their sound. Files are named by a
  // digest of it, and equal loops would share theirs.
  static std::minstd_rand random;
  std::uniform_real_distribution<float> values(-level, level);
  Sound sound{Samples(len), Samples(stereo ? len : 0)};
  for (sample_t& sample : sound.left) sample = values(random);
  for (sample_t& sample : sound.right) sample = values(random);
  return sound;
}

// The largest difference between two samples. `b` must be at least as long as `a`, so callers
// compare the sizes first.
float GetDistance(const Samples& a, const Samples& b) {
  float distance = 0;
  for (size_t i = 0; i < a.size(); ++i) distance = std::max(distance, std::abs(a[i] - b[i]));
  return distance;
}

struct Browser : BrowserList {
  void SetFiles(std::vector<BrowserFile> all) override { files = std::move(all); }
  void AddFile(BrowserFile file) override {
    // A file that is saved again moves to the end of the list. So back() is the one that was saved
    // last, even if its name was there before.
    std::erase_if(files, [&](auto& other) { return other.filename == file.filename; });
    files.push_back(std::move(file));
  }
  void ItemRenamedOnDisk(const std::string& old_filename, BrowserFile file) override {
    for (BrowserFile& shown : files) {
      if (shown.filename == old_filename) shown = file;
    }
  }
  std::vector<BrowserFile> files;
};

/// A looper with a library, for one session.
class Session {
 public:
  explicit Session(const std::string& folder) : rig(256, {true, false}) {
    rig.cfg.librarypath = folder;
    rig.cfg.num_triggers = 16;
    rig.cfg.loopoutformat = codec::WAV;
    rig.app.audio = &audio;
    rig.app.loop_browser = &loops;
    rig.app.scene_browser = &scenes;
    rig.app.loopmgr = &manager.emplace(rig.app);
    // Comes last, when the folder, the browsers and the loop manager are in place. SetupBrowsers()
    // fills the lists with what the folder has from earlier sessions.
    library.emplace(rig.app).SetupBrowsers();
  }

  Loop* AddLoop(int slot, const Sound& sound, nframes_t pulselen = 0) {
    // An empty right side makes a mono loop.
    auto blocks = std::make_unique<BlockChain>(*rig.app.pre_audioblock, !sound.right.empty(), 500);
    blocks->AppendWithWait(sound.left.data(), sound.right.data(), sound.left.size());
    auto loop = std::make_unique<Loop>(rig.app, std::move(blocks), 1);
    Loop* const borrowed = loop.get();
    // The manager owns the loop from here on, and the period that follows lets the audio thread
    // take it over. The pointer that is returned is good until the loop is erased or the session
    // ends.
    EXPECT_EQ(manager->PlaceLoop(std::move(loop), pulselen, slot, {slot, slot}), slot);
    rig.Run();
    return borrowed;
  }
  /// Null when the slot is empty.
  Loop* GetLoop(int slot) { return manager->LockLoops()->slots[slot].loop.get(); }
  static Sound GetSound(const Loop& loop) {
    const nframes_t len = loop.blocks->GetTotalLen();
    Sound sound{Samples(len), Samples(loop.blocks->IsStereo() ? len : 0)};
    AudioBlockIterator(*loop.blocks, 0).CopyFragment(sound.left.data(), sound.right.data(), len);
    return sound;
  }

  template <typename Command>
  void Send() {
    Send(NewEvent<Command>(true));
  }
  template <typename Command, typename Value>
  void Send(Value Command::*field, Value value) {
    auto command = NewEvent<Command>(true);
    (*command).*field = value;
    Send(std::move(command));
  }
  void Send(std::unique_ptr<Event> command) {
    // Drain() waits for the event manager, so that a test can go on with the effect of the command
    // right after Send().
    rig.app.emg->BroadcastEventNow(std::move(command), nullptr);
    rig.app.emg->Drain();
  }
  /// Records or plays.
  void Trigger(int slot, bool overdub) {
    auto command = NewEvent<TriggerLoopEvent>(true);
    command->index = slot;
    command->engage = overdub;
    command->od = overdub;
    Send(std::move(command));
  }
  LoopStatus GetStatus(int slot) {
    rig.app.emg->Drain();
    return manager->LockLoops()->slots[slot].status;
  }

  bool IsSaved(int slot) {
    const auto map = manager->LockLoops();
    // A loop that has changed since it was saved doesn't count, nor does an empty slot.
    return map->slots[slot].loop && map->slots[slot].loop->savestatus == SAVE_DONE;
  }
  bool Save(int slot) {
    Send(&SaveLoopEvent::index, slot);
    WaitForFiles();
    return IsSaved(slot);
  }
  void WaitForFiles() {
    // Fails the test if loads or saves are still open when the waiting time is over, as with a
    // loop that is being recorded.
    EXPECT_TRUE(house::WaitFor([&] {
      const LoopLibrary::Progress progress = library->GetProgress();
      return progress.numsave == 0 && progress.numload == 0;
    }));
  }

  // The order matters at the end: the library goes first, then the manager, and the rig that they
  // work with goes last.
  LooperRig rig;
  AudioIO audio{rig.app};
  Browser loops, scenes;
  std::optional<LoopManager> manager;
  std::optional<LoopLibrary> library;
};

/// Stops the block manager between two steps, as soon as something is so.
class Pause : public Job {
 public:
  // `when` is asked in the manager's thread, once in each of its rounds until End(), and may
  // therefore count them. It must not wait for something that the manager itself has to do.
  Pause(BlockManager& bmg, std::function<bool()> when) : bmg_(bmg), when_(std::move(when)) {
    bmg.AddJob(*this);
  }
  ~Pause() override { bmg_.DelJob(*this); }

  void Wait() { reached_.wait(false); }
  // Has to follow once Wait() has returned, or the manager's thread would stay in Manage() for
  // good. `over_` remains true, so later rounds pass without a stop.
  void End() {
    over_ = true;
    over_.notify_all();
  }

  void Manage() override {
    // As long as the condition isn't met, the other jobs get their turns.
    if (!when_()) return;
    reached_ = true;
    reached_.notify_all();
    over_.wait(false);
  }
  void RefDeleted(const BlockChain&) override {}
  const char* GetType() const override { return "test"; }

 private:
  BlockManager& bmg_;
  const std::function<bool()> when_;
  std::atomic<bool> reached_ = false, over_ = false;
};

class FilesTest : public testing::Test {
 protected:
  /// What a user does next day.
  void Restart() {
    session_.reset();
    session_.emplace(folder_.path());
  }
  std::set<std::string> Files() const {
    std::set<std::string> files;
    for (const auto& entry : std::filesystem::directory_iterator(folder_.path()))
      files.insert(entry.path().filename());
    return files;
  }

  /// Answers its filename.
  std::string SaveNewScene() {
    session_->Send<SaveNewSceneEvent>();
    session_->WaitForFiles();
    // Works for a scene that was there already, too, since the browser moves it to the end.
    return session_->scenes.files.back().filename;
  }
  /// Saves the current scene with that loop at half its volume.
  void SaveOtherMix(int slot) {
    // The new volume gives the save something to write; a scene that hasn't changed is left as it
    // is.
    session_->GetLoop(slot)->vol = session_->GetLoop(slot)->vol / 2;
    session_->Send<SaveCurrentSceneEvent>();
    session_->WaitForFiles();
  }
  void Load(const std::string& scene) {
    session_->library->LoadScene(scene);
    session_->WaitForFiles();
  }
  /// That hold a loop, by the scene's file.
  static std::vector<int> GetSlots(const std::string& scene) {
    // The file has to exist and be readable, as both results are used unchecked.
    const auto loops = ReadSceneText(*ReadSmallFile(scene + ".xml"), scene);
    std::vector<int> slots;
    for (const SceneLoop& loop : *loops) slots.push_back(*loop.loopid);
    return slots;
  }
  std::string GetSoundFile(int slot) {
    // Fits loops without a name that are saved as WAV, which is what a session does unless a test
    // changes it.
    return folder_.path("loop-" + GetHashText(session_->GetLoop(slot)->savehash) + ".wav");
  }

  house::ScratchFolder folder_;
  // Declared after the folder, so that the session ends while its files are still there.
  std::optional<Session> session_{folder_.path()};
};

TEST_F(FilesTest, LoopsComeBack) {
  struct Case {
    codec format;
    bool stereo;
    nframes_t len;
    float level, tolerance;
  };
  // One step of a 24-bit sample, which FLAC may be off by. WAV and AU must return the very same
  // floats, even those of level 3, beyond full scale.
  constexpr float kBit = 1.0f / (1 << 23);
  for (const Case& c :
       {Case{codec::WAV, false, 1, 1, 0}, Case{codec::WAV, true, 10000, 3, 0},
        Case{codec::WAV, false, 10001, 1, 0}, Case{codec::AU, true, 20500, 1, 0},
        Case{codec::FLAC, true, 450001, 1, kBit}, Case{codec::FLAC, false, 64, 1, kBit},
        Case{codec::VORBIS, true, 30000, 0.01, 0.02}, Case{codec::VORBIS, false, 1, 0.5, 1}}) {
    SCOPED_TRACE(std::string(kCodecNames[static_cast<int>(c.format)]) + " " +
                 std::to_string(c.len));
    session_->rig.cfg.loopoutformat = c.format;
    const Sound sound = Noise(c.len, c.stereo, c.level);
    Loop* loop = session_->AddLoop(3, sound, 12345);
    loop->nbeats = 4;
    // A hyphen and a dot also separate the digest, the name and the extension in a filename, and
    // mustn't confuse the way back.
    loop->name = "a-b.c";
    EXPECT_TRUE(session_->Save(3));
    Restart();
    ASSERT_EQ(session_->loops.files.size(), 1);
    EXPECT_EQ(session_->loops.files[0].name, "a-b.c");
    session_->library->LoadLoop(session_->loops.files[0].filename);
    session_->WaitForFiles();
    // A loop that is loaded alone takes the first slot, and not number 3, from which it was saved.
    loop = session_->GetLoop(0);
    ASSERT_TRUE(loop);
    EXPECT_EQ(loop->name, "a-b.c");
    EXPECT_EQ(loop->nbeats, 4);
    ASSERT_TRUE(loop->pulse);
    EXPECT_EQ(loop->pulse->GetLength(), 12345);
    const Sound loaded = Session::GetSound(*loop);
    ASSERT_EQ(loaded.left.size(), c.len);
    ASSERT_EQ(loaded.right.size(), sound.right.size());
    EXPECT_LE(GetDistance(loaded.left, sound.left), c.tolerance);
    EXPECT_LE(GetDistance(loaded.right, sound.right), c.tolerance);
    // The next case needs empty slots and an empty folder, since it expects to find exactly one
    // loop.
    Restart();
    for (const std::string& file : Files()) std::filesystem::remove(folder_.path(file));
  }
}

/// Libraries that users have depend on every character here.
TEST_F(FilesTest, NamesAndTextsNeverChange) {
  Sound sound{Samples(10001), Samples(10001)};
  for (size_t i = 0; i < sound.left.size(); ++i) {
    // Multiples of 1/1024 are exact as floats, and so are their halves on the right. The digests
    // below therefore come out the same on each machine, which noise wouldn't guarantee.
    sound.left[i] = static_cast<float>(i % 1000) / 1024;
    sound.right[i] = -sound.left[i] / 2;
  }
  session_->AddLoop(5, sound, 4410)->vol = 0.5f;
  session_->GetLoop(5)->nbeats = 8;
  sound.left.resize(100);
  session_->AddLoop(2, {sound.left, {}})->name = "bass";
  session_->Send<SaveNewSceneEvent>();
  session_->WaitForFiles();
  // The digest of the sound makes the name, and a name that the user gave follows it after a
  // hyphen.
  const std::string stereo = "loop-F157C487749D1412A39B300A4214F509",
                    mono = "loop-635C313CA6F2F7630AD95C82ADA11D5A-bass",
                    scene = "scene-4F565F13252F40515D686C7DF00876C1.xml";
  EXPECT_EQ(Files(),
            (std::set{stereo + ".wav", stereo + ".xml", mono + ".wav", mono + ".xml", scene}));
  EXPECT_EQ(folder_.read(stereo + ".xml"),
            "<?xml version=\"1.0\"?>\n<loop version=\"1\" nbeats=\"8\" pulselen=\"4410\"/>\n");
  EXPECT_EQ(folder_.read(scene),
            "<?xml version=\"1.0\"?>\n<scene>\n"
            "  <loop loopid=\"2\" hash=\"635C313CA6F2F7630AD95C82ADA11D5A\" volume=\"1.00000\"/>\n"
            "  <loop loopid=\"5\" hash=\"F157C487749D1412A39B300A4214F509\" volume=\"0.50000\"/>\n"
            "</scene>\n");
}

TEST_F(FilesTest, ScenesComeBack) {
  const std::vector<Sound> sounds = {Noise(1000, true), Noise(30000, false)};
  session_->AddLoop(1, sounds[0])->vol = 0.25f;
  session_->AddLoop(7, sounds[1]);
  session_->Send<SaveNewSceneEvent>();
  session_->WaitForFiles();
  const std::set<std::string> files = Files();
  // Two files for each of the two loops, its sound and its data, and one for the scene.
  EXPECT_EQ(files.size(), 5);
  session_->Send<SaveNewSceneEvent>();  // nothing has changed
  session_->Send<SaveCurrentSceneEvent>();
  session_->WaitForFiles();
  EXPECT_EQ(Files(), files);

  // A new volume is kept, and the old scene beside it.
  const std::string scene = session_->scenes.files.at(0).filename;
  const std::string old = folder_.read(std::filesystem::path(scene).filename().string() + ".xml");
  session_->GetLoop(7)->vol = 0.75f;
  session_->Send<SaveCurrentSceneEvent>();
  session_->WaitForFiles();
  EXPECT_EQ(Files().size(), 6);
  // The sixth file is a backup with the text from before the save, beside the scene that has kept
  // its name.
  EXPECT_EQ(folder_.read(std::filesystem::path(scene).filename().string() + ".xml.backup.1"), old);

  // The same loops make another scene when they are mixed otherwise.
  session_->GetLoop(7)->vol = 0.5f;
  // The first turn writes a seventh file, the second scene. The second turn finds the same mix
  // saved and must add nothing.
  for (int i = 0; i < 2; ++i) {
    session_->Send<SaveNewSceneEvent>();
    session_->WaitForFiles();
    EXPECT_EQ(session_->scenes.files.size(), 2);
    EXPECT_EQ(Files().size(), 7);
  }

  Restart();
  // Leaves the scene in the list whose volume was changed to 0.75. The other one has the same
  // loops with 0.5.
  std::erase_if(session_->scenes.files, [&](const BrowserFile& f) { return f.filename != scene; });
  EXPECT_EQ(session_->library->GetSceneName(), "");
  for (int i = 0; i < 2; ++i) {  // the second time, all is there already
    session_->library->LoadScene(session_->scenes.files.at(0).filename);
    session_->WaitForFiles();
  }
  // The second load must not put copies of the loops into other slots.
  for (int slot = 0; slot < 16; ++slot) EXPECT_EQ(!session_->GetLoop(slot), slot != 1 && slot != 7);
  EXPECT_EQ(Session::GetSound(*session_->GetLoop(1)), sounds[0]);
  EXPECT_EQ(Session::GetSound(*session_->GetLoop(7)), sounds[1]);
  EXPECT_EQ(session_->GetLoop(1)->vol, 0.25f);
  EXPECT_EQ(session_->GetLoop(7)->vol, 0.75f);
  EXPECT_EQ(session_->library->GetSceneName(), session_->scenes.files[0].name);
}

/// The musician goes back and forth between mixes of the same loops.
TEST_F(FilesTest, EachMixKeepsItsOwnScene) {
  const auto volume = [](const std::string& scene) {
    // The volume of the scene's first loop, as its file has it now.
    return ReadSceneText(*ReadSmallFile(scene + ".xml"), scene)->at(0).volume;
  };
  session_->AddLoop(0, Noise(1000, false));
  const std::string first = SaveNewScene(), name = session_->library->GetSceneName();
  session_->AddLoop(1, Noise(1000, false));
  const std::string second = SaveNewScene();
  session_->Send(&EraseLoopEvent::index, 1);
  // Without loop 1 there is again what the first scene holds, so that one becomes the current
  // scene with its old file and name.
  EXPECT_EQ(SaveNewScene(), first);  // no new file
  EXPECT_EQ(session_->library->GetSceneName(), name);
  SaveOtherMix(0);
  EXPECT_EQ(volume(first), 0.5f);
  // The save went to the first scene, and the second one still has both loops.
  EXPECT_THAT(GetSlots(second), ElementsAre(0, 1));

  // Each file has another mix by now than when it got its name.
  for (const size_t scenes : {3, 4}) {
    // The first scene was saved with volume 1 and has 0.5 now. As no file holds a volume of 1, a
    // third scene is made; after that one is halved as well, a fourth.
    session_->GetLoop(0)->vol = 1;
    EXPECT_EQ(volume(SaveNewScene()), 1);
    EXPECT_EQ(session_->scenes.files.size(), scenes);
    SaveOtherMix(0);
  }

  // Loaded over another one that has its loop, it sounds as it was saved. Saving it changes
  // nothing, however soon that is.
  session_->GetLoop(0)->vol = 0.25f;
  SaveNewScene();
  // Stops when the loading has begun. The loop in slot 0 is already there with a volume of 0.25,
  // which the save during the pause must not write into the scene that has 0.5.
  Pause loading(*session_->rig.app.bmg,
                [&] { return session_->library->GetProgress().curload > 0; });
  session_->library->LoadScene(first);
  loading.Wait();
  session_->Send<SaveCurrentSceneEvent>();
  loading.End();
  session_->WaitForFiles();
  EXPECT_EQ(volume(first), 0.5f);
  session_->rig.Run();
  EXPECT_EQ(session_->GetLoop(0)->vol, 0.5f);
}

/// What isn't there yet, or can't be read today, is still part of it.
TEST_F(FilesTest, ASceneStaysWholeWhateverIsLoaded) {
  for (int slot = 0; slot < 4; ++slot) session_->AddLoop(slot, Noise(1000, false));
  // The sound of the loop in slot 2 is put aside, so that the scene can be loaded without it and
  // completed later.
  const std::string scene = SaveNewScene(), lost = GetSoundFile(2);
  std::filesystem::rename(lost, folder_.path("away"));

  // The key is pressed between two loops, and the program ends before the others are loaded.
  Restart();
  {
    // Stops when the first of the four loops is in its slot and the others are not.
    Pause loading(*session_->rig.app.bmg, [&] { return session_->GetLoop(0); });
    session_->library->LoadScene(scene);
    loading.Wait();
    session_->GetLoop(0)->vol = 0.5f;
    session_->Send<SaveCurrentSceneEvent>();
    session_->Send<EraseAllLoopsEvent>();
    loading.End();
    // Ends the session's work as the program does at its end, without waiting for the loads.
    session_->library->FinishSaving();
  }
  EXPECT_EQ(session_->library->GetSceneName(), "");  // the next song gets a scene of its own
  // The save came when one loop was there. The other three must stay in the file, and the erasing
  // afterwards doesn't count for this scene.
  EXPECT_THAT(GetSlots(scene), ElementsAre(0, 1, 2, 3));
  EXPECT_EQ(ReadSceneText(*ReadSmallFile(scene + ".xml"), scene)->at(0).volume, 0.5f);

  Restart();
  Load(scene);
  session_->Send(&EraseLoopEvent::index, 1);
  SaveOtherMix(3);
  // Loop 1 is gone because the user erased it. Loop 2 is just missing, and stays.
  EXPECT_THAT(GetSlots(scene), ElementsAre(0, 2, 3));
  std::filesystem::rename(folder_.path("away"), lost);
  Load(scene);
  SaveOtherMix(3);
  EXPECT_THAT(GetSlots(scene), ElementsAre(0, 2, 3));
  session_->Send(&EraseLoopEvent::index, 2);
  SaveOtherMix(3);
  // This time loop 2 was there when it was erased, so it leaves the scene.
  EXPECT_THAT(GetSlots(scene), ElementsAre(0, 3));
}

/// No place is free, and one of its loops is where another one belongs.
TEST_F(FilesTest, ASceneErasesNoneOfItsOwnLoops) {
  for (const int slot : {0, 1}) session_->AddLoop(slot, Noise(1000, false));
  const std::string scene = SaveNewScene(), first = GetSoundFile(0), second = GetSoundFile(1);
  // Now the second loop goes to slot 0, where the first one belongs, and new loops fill the other
  // 15 of the 16 slots.
  session_->Send(&EraseLoopEvent::index, 0);
  auto move = NewEvent<MoveLoopEvent>(true);
  move->oldloopid = 1;
  move->newloopid = 0;
  session_->Send(std::move(move));
  for (int slot = 1; slot < 16; ++slot) session_->AddLoop(slot, Noise(1000, false));
  SaveNewScene();
  Load(scene);
  // Loading must bring the first loop back to slot 0 and have the second one in slot 1 again,
  // instead of erasing it to make room.
  EXPECT_EQ(GetSoundFile(0), first);
  EXPECT_EQ(GetSoundFile(1), second);
}

/// The musician goes on with another song.
TEST_F(FilesTest, MissingLoopsStayInTheirOwnScene) {
  session_->AddLoop(0, Noise(1000, false));
  session_->AddLoop(1, Noise(1000, false));
  const std::string scene = SaveNewScene();
  // Gone for good: the scene still lists the loop, but it can't be loaded.
  std::filesystem::remove(GetSoundFile(1));
  Restart();
  Load(scene);
  session_->AddLoop(5, Noise(1000, false));
  const std::string next = SaveNewScene();
  // A new scene takes what is there. The missing loop 1 belongs to the scene that was loaded
  // before, and not to this one.
  EXPECT_THAT(GetSlots(next), ElementsAre(0, 5));
  SaveOtherMix(0);
  EXPECT_THAT(GetSlots(next), ElementsAre(0, 5));
  // Going through the incomplete scene once more must not carry its missing loop over into the
  // next one.
  Load(scene);
  Load(next);
  SaveOtherMix(0);
  EXPECT_THAT(GetSlots(next), ElementsAre(0, 5));

  // One that is still on its way belongs to the new scene, though it doesn't arrive.
  Restart();
  Pause loading(*session_->rig.app.bmg, [&] { return session_->GetLoop(0); });
  session_->library->LoadScene(scene);
  loading.Wait();
  // A volume that no saved scene has, so that the command makes a new scene.
  session_->GetLoop(0)->vol = 0.1f;
  session_->Send<SaveNewSceneEvent>();
  loading.End();
  session_->WaitForFiles();
  SaveOtherMix(0);
  // Loop 1 had been ordered but not read when the scene was saved, and therefore it counts as part
  // of it.
  EXPECT_THAT(GetSlots(session_->scenes.files.back().filename), ElementsAre(0, 1));
}

TEST_F(FilesTest, ErasingAllStopsTheLoading) {
  // Long enough that a loop isn't read in a single step of the manager.
  for (int slot = 0; slot < 3; ++slot) session_->AddLoop(slot, Noise(250'000, false));
  const std::string scene = SaveNewScene();
  Restart();
  // The second loop is being read.
  Pause loading(*session_->rig.app.bmg,
                [&, times = 0]() mutable { return session_->GetLoop(0) && ++times == 2; });
  session_->library->LoadScene(scene);
  loading.Wait();
  session_->Send<EraseAllLoopsEvent>();
  loading.End();
  session_->WaitForFiles();
  EXPECT_EQ(session_->manager->numloops, 0);
  session_->AddLoop(5, Noise(100, false));
  // The loops that were on their way when all was erased must not turn up in the next scene.
  EXPECT_THAT(GetSlots(SaveNewScene()), ElementsAre(5));
}

/// Loops that play in step do so the next day, in each scene at its own tempo.
TEST_F(FilesTest, ScenesKeepTheirTempos) {
  // Whole numbers of periods of 256 frames, 124 and 182, so that taps at the beginning of a period
  // can give exactly these lengths.
  constexpr nframes_t kOld = 31744, kNew = 46592;
  session_->AddLoop(0, Noise(kOld + 1024, false), kOld)->nbeats = 1;
  const std::string first = SaveNewScene();
  const std::string file = ReadSmallFile(session_->loops.files.at(0).filename + ".xml").value();
  Pulse* const pulse = session_->GetLoop(0)->pulse;
  // Taps twice with 182 periods in between, which makes the pulse 46592 frames long. The single
  // period at the end lets the second tap take effect.
  for (const nframes_t periods : {kNew / 256, 1u}) {
    pulse->Tap(true);
    session_->rig.Run(periods);
  }
  session_->AddLoop(1, Noise(2 * kNew + 1024, false), kNew)->nbeats = 2;
  session_->GetLoop(0)->Change();  // an overdub of silence
  const std::string second = SaveNewScene();
  // Loop 1 gets a pulse of its own with four beats: 4 * 23296 frames instead of 2 * 46592, which
  // is the same length.
  session_->manager->subdivide = 4;
  session_->Send(&SelectPulseEvent::pulse, 1);
  const std::string third = SaveNewScene();
  // The loop's own file keeps the tempo it was first saved with; the later ones are in the scenes.
  EXPECT_EQ(ReadSmallFile(session_->loops.files.at(0).filename + ".xml"), file);

  const auto load = [&](const std::string& scene) {
    Restart();
    Load(scene);
    std::vector<std::pair<nframes_t, int>> tempos;
    for (int slot = 0; slot < 2; ++slot) {
      if (const Loop* const loop = session_->GetLoop(slot))
        tempos.emplace_back(loop->pulse->GetLength(), loop->nbeats);
    }
    return tempos;
  };
  using Tempo = std::pair<nframes_t, int>;
  EXPECT_THAT(load(first), ElementsAre(Tempo(kOld, 1)));
  EXPECT_THAT(load(third), ElementsAre(Tempo(kNew, 1), Tempo(kNew / 2, 4)));
  EXPECT_THAT(load(second), ElementsAre(Tempo(kNew, 1), Tempo(kNew, 2)));
  // Equal tempos must end in one shared pulse, and not in two of the same length.
  EXPECT_EQ(session_->GetLoop(0)->pulse, session_->GetLoop(1)->pulse);

  // Also one that can't be loaded.
  const std::string lost = GetSoundFile(0);
  std::filesystem::rename(lost, folder_.path("away"));
  Restart();
  Load(second);
  // Writes the scene while loop 0 is missing. Its beats and pulse have to survive that, as the
  // last load shows.
  SaveOtherMix(1);
  std::filesystem::rename(folder_.path("away"), lost);
  EXPECT_THAT(load(second), ElementsAre(Tempo(kNew, 1), Tempo(kNew, 2)));
}

/// They have different lengths, each scene has a tempo of its own, and it lacks the last loop.
TEST_F(FilesTest, PlayingLoopsStayInStepWhenAnotherSceneIsLoaded) {
  constexpr nframes_t kBeat = 24000;
  const auto add = [&](int slot, int beats) {
    session_->AddLoop(slot, Noise(beats * kBeat + 1024, false), kBeat)->nbeats = beats;
  };
  add(0, 4);
  add(1, 8);
  const std::string scene = SaveNewScene();
  add(2, 4);
  // The text of this scene is written anew with other tempos further on, while the loops and their
  // order stay.
  std::vector<SceneLoop> loops = *ReadSceneText(*ReadSmallFile(scene + ".xml"), scene);
  // Gives the two loops of the scene other beats and pulse lengths, loads it and lets one period
  // pass.
  const auto load = [&](const LoopData& first, const LoopData& second) {
    loops[0].data = first;
    loops[1].data = second;
    folder_.write(std::filesystem::path(scene + ".xml").filename(), GetSceneText(loops));
    Load(scene);
    session_->rig.Run();
  };
  const auto position = [&](int slot) {
    LoopView view;
    session_->manager->GetLoopView(slot, view);
    return view.curcnt;
  };
  const auto expect_one_tempo = [&](int beats, nframes_t pulselen) {
    const Pulse* const pulse = session_->GetLoop(0)->pulse;
    EXPECT_EQ(pulse->GetLength(), pulselen);
    for (const int slot : {0, 1, 2}) {
      EXPECT_EQ(session_->GetLoop(slot)->pulse, pulse);
      // Loop 1 is twice as long as the others and so has twice their beats. Loop 2 isn't in the
      // scene and has to follow all the same.
      EXPECT_EQ(session_->GetLoop(slot)->nbeats, slot == 1 ? 2 * beats : beats);
    }
    // New loops and other instruments follow it.
    EXPECT_EQ(session_->rig.app.rp->GetCurrentPulse(), pulse);
    std::vector<PulseView> pulses;
    session_->manager->GetPulseViews(pulses);
    // The pulse that was replaced must be gone from the list, where the new one takes its number.
    ASSERT_EQ(pulses.size(), 1);
    EXPECT_TRUE(pulses[0].index == 0 && pulses[0].current);
  };
  const auto expect_in_step = [&](int beats, nframes_t pulselen) {
    expect_one_tempo(beats, pulselen);
    const Pulse* const pulse = session_->GetLoop(0)->pulse;
    const nframes_t round = beats * pulselen;
    // 1000 periods are 256000 frames, more than one round of the longest loop with its 192000. So
    // each loop passes its end while they are compared.
    for (int i = 0; i < 1000; ++i) {
      session_->rig.Run();
      ASSERT_EQ(position(0) % pulselen, pulse->GetPos() % pulselen) << i;
      ASSERT_EQ(position(0) % round, position(1) % round) << i;
      ASSERT_EQ(position(0), position(2)) << i;
    }
  };

  session_->Send(&SelectPulseEvent::pulse, 0);
  for (const int slot : {0, 1, 2}) session_->Send(&TriggerLoopEvent::index, slot);
  // 179200 frames: the short loops of 96000 are in their second round and the long one is near the
  // end of its first.
  session_->rig.Run(700);
  const nframes_t before = position(1);
  load({8, kBeat / 2}, {16, kBeat / 2});
  // Twice the beats at half the length leave the sound as it was, so the loop has just moved on by
  // the one period in load().
  EXPECT_EQ(position(1), before + 256);  // nothing is heard of it
  expect_in_step(8, kBeat / 2);
  load({0, kBeat}, {0, kBeat});  // the beats are those in the loops' files
  expect_in_step(4, kBeat);
  // Stops in the sixth of eight beats, so that the change to shorter beats comes in the second
  // half of the long loop.
  session_->rig.RunUntil([&] { return position(1) > 5 * kBeat; });
  load({4, 20000}, {8, 20000});
  expect_in_step(4, 20000);

  // A tempo that one of them keeps stays, with all others in it.
  const Pulse* const pulse = session_->GetLoop(0)->pulse;
  load({4, 20000}, {8, 15000});
  EXPECT_EQ(session_->GetLoop(0)->pulse, pulse);
  EXPECT_EQ(session_->GetLoop(1)->pulse->GetLength(), 15000);
  // Loop 0 keeps its 20000 frames and loop 1 leaves for 15000. Loop 2, which the scene doesn't
  // mention, stays with the pulse that remains.
  EXPECT_EQ(session_->GetLoop(2)->pulse, pulse);
  load({4, 15000}, {8, 15000});
  expect_one_tempo(4, 15000);

  // Another program's tempo holds for all.
  session_->rig.StartTransport(130, 0);
  session_->rig.Run();
  load({8, kBeat / 2}, {16, kBeat / 2});
  // The scene asks for 8 beats, but the loops stay at 4 while a transport with 130 beats a minute
  // is rolling.
  expect_one_tempo(4, session_->GetLoop(0)->pulse->GetLength());
}

/// Its only loop doesn't play, and can have one long beat in it instead of four.
TEST_F(FilesTest, AScenesTempoDisturbsNobodyElse) {
  constexpr nframes_t kBeat = 6000;
  const auto add = [&](int slot, int beats) {
    session_->AddLoop(slot, Noise(beats * kBeat, false), kBeat)->nbeats = beats;
  };
  const auto get_pulses = [&] {
    std::vector<PulseView> pulses;
    session_->manager->GetPulseViews(pulses);
    return pulses;
  };
  add(0, 4);
  session_->Send(&SelectPulseEvent::pulse, 0);
  const std::string scene = SaveNewScene();
  // Now the loop is one beat of 24000 frames instead of four of 6000.
  session_->Send(&SelectPulseEvent::pulse, 1);  // the loop's length is a beat
  const std::string coarse = SaveNewScene();

  // Both tempos were chosen by their numbers.
  session_->rig.Run(10);
  Load(scene);
  session_->rig.Run();
  // The user has chosen both pulses, so loading a scene that uses one of them must not remove the
  // other.
  ASSERT_EQ(get_pulses().size(), 2);
  EXPECT_TRUE(get_pulses()[0].current);

  // Other instruments stay in step.
  session_->rig.Run(5);
  const float pos = get_pulses()[0].pos;
  std::vector<SceneLoop> loops = *ReadSceneText(*ReadSmallFile(scene + ".xml"), scene);
  // The current pulse becomes twice as long, 12000 frames, and must go on from the same place in
  // its round.
  loops[0].data = {4, 2 * kBeat};
  folder_.write(std::filesystem::path(scene + ".xml").filename(), GetSceneText(loops));
  Load(scene);
  session_->rig.Run();
  EXPECT_NEAR(get_pulses()[0].pos, pos, 0.03);  // a period later

  // Three of its beats are no whole number of the long ones.
  session_->AddLoop(1, Noise(6 * kBeat, false), 2 * kBeat)->nbeats = 3;
  Load(coarse);
  EXPECT_EQ(session_->GetLoop(0)->nbeats, 1);
  // The loop has 36000 frames, one and a half beats of 24000, and so keeps its three beats of
  // 12000.
  EXPECT_EQ(session_->GetLoop(1)->nbeats, 3);
}

/// The first loop, which is silent, is one long beat in it.
TEST_F(FilesTest, ASceneWithTwoTemposKeepsTheStep) {
  constexpr nframes_t kBeat = 6000, kTapped = 6100;
  for (const int slot : {0, 1, 2}) {
    const int beats = slot == 0 ? 4 : 8;
    session_->AddLoop(slot, Noise(beats * kBeat, false), kBeat)->nbeats = beats;
  }
  session_->Send(&SelectPulseEvent::pulse, 0);
  const std::string scene = SaveNewScene();
  std::vector<SceneLoop> loops = *ReadSceneText(*ReadSmallFile(scene + ".xml"), scene);
  // The silent loop asks for one beat of 24000 frames, the two that will be playing for eight
  // beats of 6100.
  loops[0].data = {1, 4 * kBeat};
  loops[1].data = loops[2].data = {8, kTapped};
  folder_.write(std::filesystem::path(scene + ".xml").filename(), GetSceneText(loops));

  const auto position = [&](int slot) {
    LoopView view;
    session_->manager->GetLoopView(slot, view);
    return view.curcnt;
  };
  session_->Send(&TriggerLoopEvent::index, 1);
  // Starts the second loop three beats after the first, so that their distance shows whether the
  // step is kept.
  session_->rig.RunUntil([&] { return position(1) > 3 * kBeat; });
  session_->Send(&TriggerLoopEvent::index, 2);
  session_->rig.Run(5);
  ASSERT_EQ(position(1) - position(2), 3 * kBeat);
  Load(scene);
  session_->rig.Run();
  // Still three beats apart, now 18300 frames instead of 18000.
  EXPECT_EQ(position(1) - position(2), 3 * kTapped);
  // New loops and other instruments follow those that kept their beats.
  EXPECT_EQ(session_->rig.app.rp->GetCurrentPulse()->GetLength(), kTapped);
}

TEST_F(FilesTest, LeavesAWriteProtectedSceneAlone) {
  session_->AddLoop(1, Noise(1000, true));
  session_->Send<SaveNewSceneEvent>();
  session_->WaitForFiles();
  const std::string scene = session_->scenes.files.at(0).filename + ".xml";
  chmod(scene.c_str(), 0444);
  // The write protection doesn't hold for root, so there would be nothing to test.
  if (access(scene.c_str(), W_OK) == 0) GTEST_SKIP() << "Root may write it.";
  const std::set<std::string> files = Files();
  const auto old = ReadSmallFile(scene);
  session_->GetLoop(1)->vol = 0.5f;
  session_->Send<SaveCurrentSceneEvent>();
  session_->WaitForFiles();
  // Neither a backup nor another scene may appear in place of the save.
  EXPECT_EQ(Files(), files);
  EXPECT_EQ(ReadSmallFile(scene), old);
}

TEST_F(FilesTest, ALoopThatChangesMeanwhileIsSavedAsItIsThen) {
  Loop* const loop = session_->AddLoop(4, Noise(50'000, true));
  // Stops when the first file has appeared, which means that the writing has begun and the loop is
  // not yet saved.
  Pause writing(*session_->rig.app.bmg, [&] { return !Files().empty(); });
  session_->Send<SaveNewSceneEvent>();
  writing.Wait();
  // The overdub changes the sound that is being written, so what is on the disk by then no longer
  // fits it.
  session_->Trigger(4, true);
  session_->library->RenameLoop(loop->serial, "new");
  writing.End();
  session_->rig.Run(100);
  // Other loops needn't wait for it; the scene does, whatever else is to be saved.
  session_->AddLoop(5, Noise(100, false));
  session_->Send(&SetAutoLoopSavingEvent::save, char{1});
  ASSERT_TRUE(house::WaitFor([&] { return session_->IsSaved(5); }));
  // Both files are those of loop 5. The half-written one of loop 4 is gone, and the scene waits
  // for the overdub to end.
  EXPECT_EQ(Files().size(), 2);
  session_->Trigger(4, false);
  session_->rig.RunUntil([&] { return session_->GetStatus(4) == T_LS_Off; });
  session_->WaitForFiles();
  EXPECT_EQ(Files().size(), 5);
  // Taken after the overdub and before the restart, which ends the loop's life.
  const Sound sound = Session::GetSound(*loop);
  Restart();
  session_->library->LoadScene(session_->scenes.files.at(0).filename);
  session_->WaitForFiles();
  ASSERT_TRUE(session_->GetLoop(4));
  EXPECT_FALSE(session_->GetLoop(5));  // it came later
  EXPECT_EQ(Session::GetSound(*session_->GetLoop(4)), sound);
  EXPECT_EQ(session_->GetLoop(4)->name, "new");
}

/// The one that somebody wanted to be saved is whole.
TEST_F(FilesTest, AnErasedLoopLeavesNoStump) {
  session_->AddLoop(4, Noise(500'000, true));
  session_->AddLoop(5, Noise(100, true));
  Pause writing(*session_->rig.app.bmg, [&] { return !Files().empty(); });
  session_->Send(&SetAutoLoopSavingEvent::save, char{1});
  writing.Wait();
  session_->Send(&SaveLoopEvent::index, 5);
  // Loop 4 was to be saved automatically, loop 5 at the user's command as well. Both are erased
  // before either is finished.
  for (const int slot : {4, 5}) session_->Send(&EraseLoopEvent::index, slot);
  session_->rig.Run(2);
  writing.End();
  session_->WaitForFiles();
  // Those of loop 5. The file that was begun for loop 4 has been removed.
  EXPECT_EQ(Files().size(), 2);
  session_->library->LoadLoop(session_->loops.files.at(0).filename);
  session_->WaitForFiles();
  EXPECT_EQ(session_->GetLoop(0)->blocks->GetTotalLen(), 100);
}

/// Somebody has saved the loop before.
TEST_F(FilesTest, AnErasedOverdubIsNotSaved) {
  session_->AddLoop(4, Noise(5000, true));
  EXPECT_TRUE(session_->Save(4));
  session_->Send(&SetAutoLoopSavingEvent::save, char{1});
  session_->Trigger(4, true);
  session_->rig.Run(10);
  // The library has noticed the overdub and waits for its end, which will not come.
  EXPECT_TRUE(house::WaitFor([&] { return session_->library->GetProgress().waits; }));
  session_->Send(&EraseLoopEvent::index, 4);
  session_->rig.Run(2);
  session_->WaitForFiles();
  // The two files from the first save stay, and the overdub adds none.
  EXPECT_EQ(Files().size(), 2);
}

/// Both commands may come before it has.
TEST_F(FilesTest, ARecordingIsSavedWhenItHasEnded) {
  for (const int slot : {3, 4}) {
    session_->Trigger(slot, true);
    session_->rig.Run(10);
    // Slot 3 is saved as a loop, slot 4 through a scene, both while the recording goes on.
    if (slot == 3)
      session_->Send(&SaveLoopEvent::index, slot);
    else
      session_->Send<SaveNewSceneEvent>();
    session_->Trigger(slot, false);
    session_->rig.RunUntil([&] { return session_->GetStatus(slot) == T_LS_Off; });
    session_->WaitForFiles();
    EXPECT_TRUE(session_->IsSaved(slot));
  }
  EXPECT_THAT(GetSlots(session_->scenes.files.at(0).filename), ElementsAre(3, 4));
}

/// Each time with one loop more, in one long take.
TEST_F(FilesTest, ASongThatIsSavedTwiceInARecordingIsOneScene) {
  session_->AddLoop(0, Noise(500, true));
  const std::string first = SaveNewScene();
  session_->Trigger(9, true);
  session_->rig.Run(10);
  session_->AddLoop(1, Noise(500, true));
  // This scene has to wait for the recording in slot 9. The next save comes before it has a file,
  // and must go into the same scene instead of making a third.
  session_->Send<SaveNewSceneEvent>();
  session_->AddLoop(2, Noise(500, true));
  session_->Send<SaveCurrentSceneEvent>();
  session_->Trigger(9, false);
  session_->rig.RunUntil([&] { return session_->GetStatus(9) == T_LS_Off; });
  session_->WaitForFiles();
  ASSERT_EQ(session_->scenes.files.size(), 2);
  // The scene that was current before the recording isn't touched by either save.
  EXPECT_THAT(GetSlots(first), ElementsAre(0));
  EXPECT_THAT(GetSlots(session_->scenes.files.back().filename), ElementsAre(0, 1, 2, 9));
}

/// Though the scene is then what it was before both saves.
TEST_F(FilesTest, ABadTakeIsLeftOutOfTheNextSave) {
  session_->AddLoop(0, Noise(500, true));
  const std::string scene = SaveNewScene();
  session_->Trigger(9, true);
  session_->rig.Run(10);
  // This save waits for the recording. When the take is erased, the second save has to replace
  // what the first one wanted.
  session_->Send<SaveCurrentSceneEvent>();
  session_->Send(&EraseLoopEvent::index, 9);
  session_->Send<SaveCurrentSceneEvent>();
  session_->rig.Run(2);
  session_->WaitForFiles();
  EXPECT_THAT(GetSlots(scene), ElementsAre(0));
}

/// The key for the next song comes while the last one is still being saved.
TEST_F(FilesTest, ASceneIsSavedWholeThoughItsLoopsAreErased) {
  const Sound sound = Noise(30'000, true);
  session_->AddLoop(2, sound, 4410)->nbeats = 6;
  session_->AddLoop(3, Noise(500, false));
  // Slot 3 gets an overdub and slot 4 a new recording, so neither can be saved before the erasing
  // ends it.
  for (const int slot : {3, 4}) session_->Trigger(slot, true);  // both go on until the end
  session_->rig.Run(2);
  Pause writing(*session_->rig.app.bmg, [&] { return !Files().empty(); });
  session_->Send<SaveNewSceneEvent>();
  writing.Wait();
  session_->Send<EraseAllLoopsEvent>();
  session_->rig.Run(2);
  writing.End();
  session_->WaitForFiles();
  // Two for each of the three loops and one for the scene, although the slots were emptied during
  // the first write.
  EXPECT_EQ(Files().size(), 7);
  // Erased loops are kept until they are saved, and have to be let go then.
  EXPECT_TRUE(house::WaitFor([&] { return session_->manager->LockLoops()->erased.empty(); }));
  ASSERT_EQ(session_->scenes.files.size(), 1);
  session_->library->LoadScene(session_->scenes.files[0].filename);
  session_->WaitForFiles();
  ASSERT_TRUE(session_->GetLoop(2) && session_->GetLoop(3) && session_->GetLoop(4));
  EXPECT_EQ(Session::GetSound(*session_->GetLoop(2)), sound);
  EXPECT_EQ(session_->GetLoop(2)->nbeats, 6);
  EXPECT_EQ(session_->GetLoop(2)->pulse->GetLength(), 4410);
}

/// There is room for the scene's text, and none for a loop.
TEST_F(FilesTest, ASceneIsNotReplacedByOneThatLacksALoop) {
  // A write beyond the limit raises this signal, which would end the process. When it is ignored,
  // the write fails with "File too large" instead.
  const auto handler = std::signal(SIGXFSZ, SIG_IGN);
  rlimit unlimited;
  getrlimit(RLIMIT_FSIZE, &unlimited);
  session_->AddLoop(0, Noise(100, true));
  session_->AddLoop(1, Noise(5000, true));
  session_->Send<SaveNewSceneEvent>();
  session_->WaitForFiles();
  const std::string scene = session_->scenes.files.at(0).filename;
  const auto old = ReadSmallFile(scene + ".xml");
  std::filesystem::remove(
      folder_.path("loop-" + GetHashText(session_->GetLoop(1)->savehash) + ".wav"));
  // With its sound file gone and the loop marked as changed, the next save has to write all 5000
  // frames again.
  session_->manager->LockLoops()->slots[1].loop->Change();
  // 3000 bytes are enough for the text of the scene, but not for the sound of the second loop.
  const rlimit full = {3000, unlimited.rlim_max};
  setrlimit(RLIMIT_FSIZE, &full);
  session_->Send<SaveCurrentSceneEvent>();
  session_->WaitForFiles();
  setrlimit(RLIMIT_FSIZE, &unlimited);
  // The limit and the handler hold for the whole process, so they are put back before the next
  // test.
  std::signal(SIGXFSZ, handler);
  EXPECT_EQ(ReadSmallFile(scene + ".xml"), old);
  EXPECT_TRUE(session_->Save(1));
  // Saving the loop alone doesn't clear the message, as the scene still isn't saved. The next save
  // of the scene does.
  EXPECT_EQ(session_->library->GetTrouble(),
            "The scene isn't saved: One of its loops couldn't be.");
  session_->Send<SaveCurrentSceneEvent>();
  session_->WaitForFiles();
  EXPECT_EQ(session_->library->GetTrouble(), "");
}

TEST_F(FilesTest, AFullDiskIsNoticedAtEveryByte) {
  const auto handler = std::signal(SIGXFSZ, SIG_IGN);
  rlimit unlimited;
  getrlimit(RLIMIT_FSIZE, &unlimited);
  for (const codec format : {codec::WAV, codec::FLAC, codec::VORBIS}) {
    session_->rig.cfg.loopoutformat = format;
    const std::string extension = std::string(".") + kCodecNames[static_cast<int>(format)];
    session_->AddLoop(0, Noise(25000, true));
    ASSERT_TRUE(session_->Save(0));
    std::string file;
    for (const std::string& name : Files()) {
      if (name.ends_with(extension)) file = name;
    }
    const rlim_t size = std::filesystem::file_size(folder_.path(file));
    // Removed, so that each Save() below has to write the sound again, although the loop was saved
    // before.
    std::filesystem::remove(folder_.path(file));
    const std::set<std::string> before = Files();
    // One byte too few, a little of the end missing, half of the file, and hardly the beginning.
    // The encoders may report a failure at different moments, and at the last byte perhaps not
    // before the file is closed.
    for (const rlim_t limit : {size - 1, size - 1000, size / 2, rlim_t{30}}) {
      const rlimit full = {limit, unlimited.rlim_max};
      setrlimit(RLIMIT_FSIZE, &full);
      EXPECT_FALSE(session_->Save(0)) << file << " " << limit;
      EXPECT_EQ(session_->library->GetTrouble(), "Loop 1 isn't saved: File too large");
      // A failed attempt leaves nothing behind, neither a stump nor a temporary file.
      EXPECT_EQ(Files(), before);
    }
    setrlimit(RLIMIT_FSIZE, &unlimited);
    EXPECT_TRUE(session_->Save(0));
    EXPECT_EQ(session_->library->GetTrouble(), "");
    EXPECT_EQ(std::filesystem::file_size(folder_.path(file)), size);
    Restart();
  }
  std::signal(SIGXFSZ, handler);
}

TEST_F(FilesTest, RenamesAllThatBelongsToALoop) {
  const uint64_t loop = session_->AddLoop(0, Noise(100, false))->serial;
  // Renaming is an order that is carried out later. The save that follows gives the test something
  // to wait for, and the answer is the name that the loop then has.
  const auto rename = [&](const std::string& name) {
    session_->library->RenameLoop(loop, name);
    session_->Send(&SaveLoopEvent::index, 0);
    session_->WaitForFiles();  // orders are carried out first
    return session_->GetLoop(0)->name;
  };
  EXPECT_EQ(rename("one"), "one");  // not saved yet
  const std::string hash = GetHashText(session_->GetLoop(0)->savehash);
  const auto files = [&](const std::string& end) {
    return std::set{"loop-" + hash + end + ".wav", "loop-" + hash + end + ".xml"};
  };
  EXPECT_EQ(Files(), files("-one"));
  EXPECT_EQ(rename("v1.2"), "v1.2");
  // A slash would lead into another folder, and 300 characters are more than a filename may have.
  // Both times the old name stays.
  EXPECT_EQ(rename("a/b"), "v1.2");
  EXPECT_EQ(rename(std::string(300, 'x')), "v1.2");
  EXPECT_EQ(Files(), files("-v1.2"));
  EXPECT_EQ(session_->loops.files[0].name, "v1.2");
  // A name that somebody else has isn't taken.
  folder_.write("loop-" + hash + "-two.xml", "");
  EXPECT_EQ(rename("two"), "v1.2");
  std::filesystem::remove(folder_.path("loop-" + hash + "-two.xml"));
  EXPECT_EQ(Files(), files("-v1.2"));

  session_->library->RenameLoopFile(session_->loops.files[0].filename, "");
  // This name is refused again; the call waits for the order before it and shows that the loop has
  // no name now.
  EXPECT_EQ(rename("a/b"), "");
  EXPECT_EQ(Files(), files(""));
  EXPECT_TRUE(session_->loops.files[0].default_name);
  // Without a name, the browser shows one that begins with two digits of the digest and a space.
  EXPECT_EQ(session_->loops.files[0].name.substr(0, 3), hash.substr(0, 2) + " ");
}

TEST_F(FilesTest, BringsTheLibraryUpToDate) {
  session_->AddLoop(0, Noise(1000, true));
  session_->Send<SaveNewSceneEvent>();
  session_->WaitForFiles();
  const std::set<std::string> files = Files();
  const std::string loop = session_->loops.files.at(0).filename;
  // Another program has deleted the sound.
  std::filesystem::remove(loop + ".wav");
  // The loop counted as saved, so the library has to look for the file to find that the sound is
  // gone.
  EXPECT_TRUE(session_->Save(0));
  EXPECT_EQ(Files(), files);
  // The tempo comes later than the loop, and is saved before the next period.
  session_->manager->subdivide = 4;
  session_->Send(&SelectPulseEvent::pulse, 0);
  EXPECT_TRUE(session_->Save(0));
  EXPECT_EQ(ReadLoopText(*ReadSmallFile(loop + ".xml"))->nbeats, 4);
  // 1000 frames divided into four beats.
  EXPECT_EQ(ReadLoopText(*ReadSmallFile(loop + ".xml"))->pulselen, 250);
  // The scene has another name than when it was saved.
  session_->library->RenameSceneFile(session_->scenes.files.at(0).filename, "song");
  ASSERT_TRUE(house::WaitFor([&] { return session_->library->GetSceneName() == "song"; }));
  session_->GetLoop(0)->vol = 0.5f;
  // Set back by hand, so that the new date can be told from the old one even within the same
  // second.
  session_->scenes.files.at(0).time = 0;
  session_->Send<SaveCurrentSceneEvent>();
  session_->WaitForFiles();
  const std::string scene = session_->scenes.files.at(0).filename;
  EXPECT_TRUE(scene.ends_with("-song"));
  EXPECT_GT(session_->scenes.files.at(0).time, 0);  // it is shown with its new date
  EXPECT_EQ(ReadSceneText(*ReadSmallFile(scene + ".xml"), scene)->at(0).volume, 0.5f);
  EXPECT_EQ(Files().size(), files.size() + 1);  // the backup
}

TEST_F(FilesTest, LoadsWhatIsLeftOfBrokenFiles) {
  const Sound sound = Noise(20000, true);
  Loop* loop = session_->AddLoop(0, sound);
  ASSERT_TRUE(session_->Save(0));
  const std::string name = "loop-" + GetHashText(loop->savehash),
                    audio = folder_.read(name + ".wav");
  const std::string data = "<loop version=\"1\" nbeats=\"3\"/>";
  struct Case {
    std::string audio, data;
    // 19936 is 20000 less the 64 frames that smoothing takes off: it happens where the data has no
    // version or can't be read.
    nframes_t len;  ///< 0: nothing to load
    SaveStatus status;
    int nbeats;
  };
  // In the third case the beats come from the lengths: 20000 / 5000 = 4. In the sixth, 80000 bytes
  // less are 10000 stereo frames of two 4-byte samples, so half of the loop is left. Broken data
  // or sound gives NO_SAVE, while the old format counts as saved.
  for (const Case& c : std::vector<Case>{
           {audio, data, 20000, SAVE_DONE, 3},
           {audio, "<loop nbeats=\"-3\" pulselen=\"x\"/>", 19936, SAVE_DONE,
            0},  // older than versions
           {audio, "<loop version=\"1\" nbeats=\"0\" pulselen=\"5000\"/>", 20000, SAVE_DONE, 4},
           {audio, "<loop", 19936, NO_SAVE, 0},
           {audio, "", 19936, NO_SAVE, 0},
           {audio.substr(0, audio.size() - 80000), data, 10000, NO_SAVE, 3},
           {audio.substr(0, 60), data, 0, NO_SAVE, 0},
           {"", data, 0, NO_SAVE, 0}}) {
    SCOPED_TRACE(std::to_string(c.audio.size()) + " " + c.data);
    folder_.write(name + ".wav", c.audio);
    folder_.write(name + ".xml", c.data);
    Restart();
    session_->library->LoadLoop(folder_.path(name));
    session_->WaitForFiles();
    loop = session_->GetLoop(0);
    ASSERT_EQ(loop ? loop->blocks->GetTotalLen() : 0, c.len);
    if (!loop) continue;
    EXPECT_EQ(loop->savestatus, c.status);
    EXPECT_EQ(loop->nbeats, c.nbeats);
  }
}

TEST_F(FilesTest, SaysWhyALoopIsRefused) {
  session_->AddLoop(0, Noise(1000, true));
  ASSERT_TRUE(session_->Save(0));
  Restart();
  // The loop was saved at 44100, so a server with another rate would play it at the wrong speed.
  session_->rig.app.srate = 48000;
  const auto load = [&](const std::string& filename) {
    session_->library->LoadLoop(filename);
    session_->WaitForFiles();
    return session_->library->GetTrouble();
  };
  const std::string filename = session_->loops.files.at(0).filename;
  EXPECT_EQ(load(filename),
            "A loop isn't loaded: recorded at 44100 Hz, and the audio server has 48000 Hz");
  EXPECT_EQ(load(folder_.path("none")), "A loop isn't loaded: its file is missing");
  session_->rig.app.srate = 44100;
  // A load that succeeds also clears the message of the one before.
  EXPECT_EQ(load(filename), "");
  session_->library->LoadScene(folder_.path("none"));
  session_->WaitForFiles();
  EXPECT_EQ(session_->library->GetTrouble(),
            "The scene isn't loaded: its file is missing or damaged");
}

TEST_F(FilesTest, NoticesAMissingEnd) {
  for (const codec format : {codec::WAV, codec::FLAC, codec::VORBIS, codec::AU}) {
    session_->rig.cfg.loopoutformat = format;
    session_->AddLoop(0, Noise(20000, true));
    ASSERT_TRUE(session_->Save(0));
    const std::string filename = session_->loops.files.back().filename;
    const std::string path = filename + "." + kCodecNames[static_cast<int>(format)];
    // A single byte is cut off. The loop still has to be loaded, but must not count as saved.
    std::filesystem::resize_file(path, std::filesystem::file_size(path) - 1);
    Restart();
    session_->library->LoadLoop(filename);
    session_->WaitForFiles();
    ASSERT_TRUE(session_->GetLoop(0)) << path;
    EXPECT_EQ(session_->GetLoop(0)->savestatus, NO_SAVE) << path;
    Restart();
  }
}

TEST_F(FilesTest, FinishesWhatWasToBeSaved) {
  session_->AddLoop(0, Noise(500'000, true));
  session_->Send(&SetAutoLoopSavingEvent::save, char{1});
  session_->Send<SaveNewSceneEvent>();
  session_->AddLoop(1, Noise(100, true));  // as if it had been recorded meanwhile
  // A load that can't succeed mustn't keep the library from finishing the saves.
  session_->library->LoadLoop(folder_.path("none"));
  session_->library->FinishSaving();
  // Two files for each loop and the scene. The second loop isn't part of the scene and is there
  // because of the automatic saving.
  EXPECT_EQ(Files().size(), 5);
}

TEST_F(FilesTest, TriesAgainAtTheEndWhatFoundNoRoom) {
  const auto handler = std::signal(SIGXFSZ, SIG_IGN);
  rlimit unlimited;
  getrlimit(RLIMIT_FSIZE, &unlimited);
  // 30 bytes, too few even for the beginning of a sound file.
  const rlimit full = {30, unlimited.rlim_max};
  setrlimit(RLIMIT_FSIZE, &full);
  session_->AddLoop(0, Noise(1000, true));
  session_->Send(&SetAutoLoopSavingEvent::save, char{1});
  EXPECT_FALSE(session_->Save(0));
  setrlimit(RLIMIT_FSIZE, &unlimited);
  std::signal(SIGXFSZ, handler);
  // Nobody asks for the loop again, so the library itself has to remember the save that failed.
  session_->library->FinishSaving();
  EXPECT_EQ(Files().size(), 2);
}

/// Saves, changes and renames loops, and notes the digests of those that count as saved.
[[noreturn]] void WorkUntilTheEnd(const house::ScratchFolder& folder, const std::string& notes) {
  Session session(folder.path());
  // Appends, since the processes that are killed one after another share these notes.
  std::ofstream saved(notes, std::ios::app);
  session.Send(&SetAutoLoopSavingEvent::save, char{1});
  for (int i = 0;; ++i) {
    const int slot = i % 16;
    {
      const auto map = session.manager->LockLoops();
      for (const LoopSlot& each : map->slots) {
        // Noted before the slot is used again. Each line is flushed at once, as a killed process
        // loses what is still in its buffers.
        if (each.loop && each.loop->savestatus == SAVE_DONE)
          saved << GetHashText(each.loop->savehash) << std::endl;
      }
    }
    session.Send(&EraseLoopEvent::index, slot);
    Loop* const loop = session.AddLoop(slot, Noise(30'000 + i, true));
    session.library->RenameLoop(loop->serial, std::to_string(i));
    if (i % 4 == 3) session.Send<SaveNewSceneEvent>();
    if (i % 4 == 3) session.Send<SaveCurrentSceneEvent>();
    // On a slow machine, too, loops are saved before their slots' turn comes again.
    house::WaitFor([&] {
      const LoopLibrary::Progress progress = session.library->GetProgress();
      return progress.numsave - progress.cursave < 8;
    });
  }
}

TEST(KilledLooperTest, LosesNothingThatWasSaved) {
  const house::ScratchFolder folder, outside;
  // Another seed in each run, so that the looper is killed at other moments.
  std::minstd_rand random(std::random_device{}());
  for (int i = 0; i < 10; ++i) {
    // The child begins with a copy of this process and its generator. Drawing a value here moves
    // the generator on for the next child.
    Noise(1, false);  // so that the next one has other loops
    house::Process looper([&] { WorkUntilTheEnd(folder, outside.path("saved")); });
    if (i == 0) {  // there is something to lose
      ASSERT_TRUE(house::WaitFor([&] { return !outside.read("saved").empty(); }));
    } else {
      // Up to half a second, so that the end comes at some point of the writing, or even while the
      // library is being set up.
      usleep(random() % 500'000);
    }
    looper.End(SIGKILL);
  }
  Session session(folder.path());
  std::set<std::string> found;
  for (const BrowserFile& file : session.loops.files) {
    session.library->LoadLoop(file.filename);
    session.WaitForFiles();
    Loop* const loop = session.GetLoop(0);
    ASSERT_TRUE(loop) << file.filename;
    const Sound sound = Session::GetSound(*loop);
    DigestMaker digest;
    for (size_t done = 0; done < sound.left.size(); done += 10000) {
      // The digest takes both sides in turns, 10000 frames at a time, and has to match the one in
      // the filename. All loops here are stereo, so the right side is as long as the left.
      const size_t n = std::min<size_t>(sound.left.size() - done, 10000);
      digest.Add(&sound.left[done], n * sizeof(sample_t));
      digest.Add(&sound.right[done], n * sizeof(sample_t));
    }
    const std::string hash = GetHashText(digest.Get());
    EXPECT_NE(file.filename.find(hash), std::string::npos);
    EXPECT_EQ(loop->savestatus, SAVE_DONE);
    found.insert(hash);
    // Frees the first slot, where the next loop will be looked for.
    session.Send(&EraseLoopEvent::index, 0);
  }
  EXPECT_FALSE(found.empty());
  // A full digest has 32 characters. If a stump of 10 stands before the next one, the line has 42
  // and the last 32 count; a shorter line proves nothing and is passed over.
  std::ifstream saved(outside.path("saved"));
  // Of a line that was being written at the end, a part may stand before the next one.
  for (std::string hash; saved >> hash;)
    EXPECT_TRUE(hash.size() < 32 || found.contains(hash.substr(hash.size() - 32))) << hash;
  // Files that were being written when a looper was killed have ".new" in their names, and none
  // may be left once a new session has opened the folder.
  for (const auto& entry : std::filesystem::directory_iterator(folder.path()))
    EXPECT_EQ(entry.path().string().find(".new"), std::string::npos);
}

}  // namespace

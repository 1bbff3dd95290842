#include "looper/session.h"

#include <SDL/SDL.h>
#include <sys/mman.h>
#include <sys/resource.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <memory>
#include <string>
#include <utility>
#include <vector>

#include "looper/core/gyrel_filestreamer.h"
#include "looper/core/gyrel_fluidsynth.h"
#include "looper/core/gyrel_loopprocessors.h"
#include "looper/ui/gyrel_browsers.h"

// Of Xlib, whose header has macros with names of ours.
extern "C" int XInitThreads();
extern "C" int (*XSetIOErrorHandler(int (*handler)(void* display)))(void*);

namespace {

/// So that the audio thread never waits for the disk. With a limit, the looper would end on the
/// first loop that exceeds it.
void LockMemory() {
  rlimit limit;
  if (getrlimit(RLIMIT_MEMLOCK, &limit) == 0 && limit.rlim_cur == RLIM_INFINITY)
    mlockall(MCL_CURRENT | MCL_FUTURE);
}

/// By these names the configuration says what a browser shows.
constexpr std::pair<const char*, int32_t> kBrowseVariables[] = {{"BROWSE_loop", B_Loop},
                                                                {"BROWSE_scene", B_Scene},
                                                                {"BROWSE_loop_tray", B_Loop_Tray},
                                                                {"BROWSE_scene_tray", B_Scene_Tray},
                                                                {"BROWSE_patch", B_Patch}};

}  // namespace

int Session::setup() {
  LockMemory();
  setenv("SDL_VIDEODRIVER", "x11", 0);  // without a screen, SDL would draw letters
  if (XInitThreads() == 0) {
    std::puts("MAIN: ERROR: Gyrelle requires threaded Xlib support");
    return 1;
  }
  if (SDL_Init(SDL_INIT_VIDEO | SDL_INIT_JOYSTICK) != 0) {
    std::printf("MAIN: ERROR: Can't initialize SDL: %s\n", SDL_GetError());
    return 1;
  }
  std::atexit(SDL_Quit);

  app_.mmg = &mmg_.emplace();
  Event::SetupEventTypeTable(*mmg_);
  app_.emg = &emg_.emplace();
  config_.emplace(app_);
  app_.cfg = &config_->settings;
  app_.im = &config_->im;
  SystemVariables(false);
  for (const auto& [name, type] : kBrowseVariables) config_->im.AddEmptyVariable(name) = type;
  config_->Parse();

  if (vid_.emplace(app_, config_->im, config_->screen).activate() != 0) {
    std::puts("MAIN: ERROR: Can't start video handler!");
    return 1;
  }
  app_.abufs = &abufs_.emplace(*app_.cfg);
  app_.iset = &iset_.emplace(*app_.cfg);
  app_.audio = &audio_.emplace(app_);
  if (audio_->open() != 0) {
    std::puts("MAIN: ERROR: Can't start system level audio!");
    return 1;
  }
  std::printf("MAIN: Core block size: %u\n", app_.fragmentsize);

  app_.pre_audioblock = &blocks_.emplace(*mmg_, 40, PoolMode::kUseOnce);
  app_.bmg = &bmg_.emplace();
  app_.queue = &queue_.emplace();
  CreateProcessors();
  CreateLoops();
  sdlio_.emplace(app_);
  app_.midi = &midi_.emplace(app_);
  if (midi_->activate() != 0) {
    std::puts("(start) cant start midi");
    return 1;
  }
  SystemVariables(true);
  config_->im.Start();
  queue_->Start();
  if (audio_->activate() != 0) {
    std::puts("MAIN: Error with signal processing start!");
    return 1;
  }
  return 0;
}

void Session::CreateProcessors() {
  app_.rp = &rp_.emplace(app_);
  std::puts("MAIN: Creating integrated FluidSynth.");
  app_.fluidp = rp_->AddChild(std::make_unique<FluidSynthProcessor>(app_), ProcessorKind::kInput);
  if (PatchBrowser* const patches = config_->screen.patch_browser) {
    patches->Setup(app_, config_->im, config_->screen);
    app_.patch_browser = patches;
    app_.fluidp->SetupPatches();
  }
  rp_->AddChild(std::make_unique<PassthroughProcessor>(app_), ProcessorKind::kMonitor);
  app_.fs = rp_->AddChild(std::make_unique<FileStreamer>(app_), ProcessorKind::kOutput);
  app_.amrec = rp_->AddChild(std::make_unique<AudioMemory>(app_), ProcessorKind::kMemory);
}

void Session::CreateLoops() {
  app_.loopmgr = &loopmgr_.emplace(app_);
  app_.library = &library_.emplace(app_);
  GyrScreen& screen = config_->screen;
  app_.loop_browser = screen.loop_browser;
  app_.scene_browser = screen.scene_browser;
  for (BrowserDisplay* const browser : {static_cast<BrowserDisplay*>(screen.loop_browser),
                                        static_cast<BrowserDisplay*>(screen.scene_browser),
                                        static_cast<BrowserDisplay*>(screen.loop_tray)}) {
    if (browser) browser->Setup(app_, config_->im, screen);
  }
  library_->SetupBrowsers();
}

void Session::SystemVariables(bool link) {
  InputMatrix& im = config_->im;
  const auto show = [&](const std::string& name, const auto* object, auto member) {
    if (link) {
      im.LinkSystemVariable(name, object->*member);
    } else {
      im.AddEmptyVariable(name);
    }
  };
  show("SYSTEM_num_midi_outs", app_.cfg, &GyrConfig::midiouts);
  show("SYSTEM_midi_transpose", app_.cfg, &GyrConfig::transpose);
  show("SYSTEM_master_in_volume", app_.rp, &RootProcessor::inputvol);
  show("SYSTEM_master_out_volume", app_.rp, &RootProcessor::outputvol);
  show("SYSTEM_cur_pitchbend", app_.midi, &MidiIO::curbender);
  show("SYSTEM_bender_tune", app_.midi, &MidiIO::bendertune);
  show("SYSTEM_cur_limiter_gain", app_.rp, &RootProcessor::curlimitvol);
  show("SYSTEM_audio_cpu_load", app_.audio, &AudioIO::cpuload);
  show("SYSTEM_sync_active", app_.audio, &AudioIO::sync_active);
  show("SYSTEM_sync_transmit", app_.audio, &AudioIO::timebase_master);
  show("SYSTEM_midisync_transmit", &app_, &Gyrel::midisyncxmit);
  show("SYSTEM_fluidsynth_enabled", app_.fluidp, &FluidSynthProcessor::enable);
  show("SYSTEM_num_help_pages", vid_ ? &*vid_ : nullptr, &VideoIO::numhelppages);
  show("SYSTEM_num_loops_in_map", app_.loopmgr, &LoopManager::numloops);
  show("SYSTEM_num_recording_loops_in_map", app_.loopmgr, &LoopManager::numrecordingloops);
  show("SYSTEM_cur_pulse", app_.loopmgr, &LoopManager::curpulse);
  if (!link || config_->screen.patch_browser)
    show("SYSTEM_num_patchbanks", config_->screen.patch_browser, &PatchBrowser::num_pb);
  for (int i = 0; i < 8; ++i) {
    const std::string name = "SYSTEM_loopid_lastrecord_" + std::to_string(i);
    if (link) {
      im.LinkSystemVariable(name, loopmgr_->lastrecidx[i]);
    } else {
      im.AddEmptyVariable(name);
    }
  }
  // The inputs' variables are declared by whoever reads how many there are.
  for (int i = 0; link && i < iset_->GetNumInputs(); ++i) {
    const std::string name = "SYSTEM_in_" + std::to_string(i + 1);
    im.LinkSystemVariable(name + "_volume", (*iset_)[i].vol);
    im.LinkSystemVariable(name + "_peak", (*iset_)[i].peak);
    im.LinkSystemVariable(name + "_record", (*iset_)[i].selected);
  }
}

std::string Session::go() {
  app_.running = true;
  if (auto start = NewEvent<StartSessionEvent>()) {
    app_.emg->BroadcastEventNow(std::move(start), &app_);
  }
  std::puts("\n-- ** OKIE DOKIE, KIDDO! ** --");
  playing_ = this;
  XSetIOErrorHandler(LoseDisplay);
  sdlio_->run_sdl_thread();
  vid_->close();
  playing_ = nullptr;
  const std::string unsaved = KeepLoops();
  return unsaved.empty() && audio_->IsLost() ? "The audio server has ended or changed" : unsaved;
}

// Others may still look at what is closed here, until the audio thread has ended.
Session::~Session() {
  if (vid_) vid_->close();
  if (queue_) queue_->Stop();
  // Everything is saved. An audio server that stands still doesn't keep us for ever; one on a busy
  // machine gets its time.
  std::signal(SIGALRM, [](int) { _exit(1); });
  alarm(20);
  if (audio_) audio_->close();
  alarm(0);
  if (emg_) emg_->Drain();
  std::puts("MAIN: end stage 4");
}

// Both threads that use the display may come here, and neither may go back to SDL. They may hold
// SDLIO's window lock, for which nobody else waits.
int Session::LoseDisplay(void*) {
  static std::atomic_flag is_lost;
  while (is_lost.test_and_set()) pause();
  if (playing_) {
    std::puts("VIDEO: ERROR: The display has gone! exiting..");
    playing_->KeepLoops();
  }
  std::fflush(stdout);
  _exit(1);
}

std::string Session::KeepLoops() {
  midi_->close();
  std::puts("MAIN: end stage 1");
  StopMusic();
  queue_->Stop();
  std::puts("MAIN: end stage 2");
  std::string unsaved = library_->FinishSaving();
  std::puts("MAIN: end stage 3");
  return unsaved;
}

/// Fades everything out and keeps what is being recorded. A recording that waits for its downbeat
/// gets silence until then, in periods that run here: so nobody waits, nor needs the server.
void Session::StopMusic() {
  loopmgr_->EndRecordings();
  rp_->SetInputVolume(0);
  rp_->SetOutputVolume(0);
  const uint64_t end = rp_->samplecnt + 2 * app_.fragmentsize;
  for (int i = 0; i < 1000 && rp_->samplecnt < end && !audio_->IsLost(); ++i) SDL_Delay(1);
  audio_->Stop();

  app_.transport = {};
  std::vector<sample_t> left(app_.fragmentsize), right(app_.fragmentsize);
  std::ranges::fill(abufs_->ins, StereoBuffer());
  abufs_->out = {left.data(), app_.cfg->IsStereoMaster() ? right.data() : nullptr};
  while (loopmgr_->numrecordingloops > 0) {
    rp_->process(*abufs_);
    emg_->Drain();
  }
}

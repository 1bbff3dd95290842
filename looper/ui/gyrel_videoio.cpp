/*
 * Keeps one thread that redraws the whole window, frame after frame, from what the loop manager,
 * the library and the file streamer report at that moment. activate() loads the fonts, lays out
 * the help, begins to listen and starts the thread, which waits for the looper to run before it
 * opens the window. Events arrive in their senders' threads; most handlers only store a flag, a
 * range or a page, which the next frame reads. The SDL surface thus stays with the display thread,
 * even when full screen is asked for elsewhere. close() goes the other way: no more events, then
 * no thread, then no fonts.
 */
#include "looper/ui/gyrel_videoio.h"

#include <SDL/SDL.h>
#include <SDL/SDL_ttf.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <thread>

#include "basics/number_text.h"
#include "looper/core/gyrel_config.h"
#include "looper/core/gyrel_files.h"
#include "looper/core/gyrel_filestreamer.h"
#include "looper/events/gyrel_event.h"
#include "looper/ui/gyrel_browsers.h"
#include "looper/ui/gyrel_sdlio.h"

namespace {

// activate() and close() both walk this list, so what is listened to is also given up. A type
// added here needs its case in ReceiveEvent, which drops what it doesn't know.
constexpr EventType kEvents[] = {
    T_EV_VideoShowLoop,     T_EV_VideoShowLayout, T_EV_VideoShowDisplay,
    T_EV_VideoShowHelp,     T_EV_VideoFullScreen, T_EV_Input_MouseButton,
    T_EV_Input_MouseMotion, T_EV_RenameLoop,      T_EV_TriggerSet};

/// For every fourth slot.
constexpr LoopColours kLoopColours[] = {
    {{95, 124, 43}, {211, 255, 130}, {255, 255, 255}, {222, 226, 213}},
    {{142, 117, 98}, {255, 156, 76}, {255, 255, 255}, {224, 218, 213}},
    {{98, 140, 133}, {67, 242, 213}, {255, 255, 255}, {169, 198, 193}},
    {{105, 75, 137}, {168, 86, 255}, {255, 255, 255}, {223, 203, 244}}};

// In pixels, whatever the window's size. DrawStream ends its text where the logo begins, and half
// the height is what DrawLogo keeps between the logo's centre and the bottom edge.
constexpr int kLogoWidth = 223, kLogoHeight = 42;

}  // namespace

// Keeps references only: all three objects must outlive this one, whose destructor still uses them
// through close().
VideoIO::VideoIO(Gyrel& app, InputMatrix& im, GyrScreen& screen)
    : app_(app), im_(im), config_(screen) {}

int VideoIO::activate() {
  std::puts("VIDEO: Starting handler..");
  if (TTF_Init() != 0) {
    std::fprintf(stderr, "Couldn't initialize TTF: %s\n", TTF_GetError());
    return 1;
  }
  if (!OpenFonts()) return 1;
  // Needs helpfont_ from OpenFonts, and has to be done before events come: ShowHelp checks pages
  // against its count.
  PaginateHelp();
  for (const EventType type : kEvents) app_.emg->ListenEvent(this, nullptr, type);
  // Set before the thread starts, as the thread leaves at once when it finds this false. close()
  // does nothing without it either, so the failure path below depends on it too.
  go_ = true;
  if (thread_.Start("VIDEO", 0x20000, [this] { run_video_thread(); })) return 0;
  std::puts("VIDEO: (start) pthread_create failed, exiting");
  close();
  return 1;
}

void VideoIO::close() {
  // The destructor calls this again after an explicit close(), and also when activate() gave up
  // early; both end here.
  if (!go_) return;
  for (const EventType type : kEvents) app_.emg->UnlistenEvent(this, nullptr, type);
  // A name being typed holds a callback with `this` in it, see RenameLoop, so it must not outlast
  // this object.
  config_.renamer.Cancel();
  go_ = false;
  // The thread looks at go_ once per frame, or every 10 ms while it waits for the looper. Fonts
  // may only be closed after it has ended, because a last frame may still be drawing with them.
  thread_.Join();
  for (const auto& font : config_.fonts) font->Close();
  logofont_.Close();
  TTF_Quit();
  SDL_QuitSubSystem(SDL_INIT_VIDEO);
  std::puts("VIDEO: end");
}

bool VideoIO::OpenFonts() {
  for (const auto& font : config_.fonts) {
    // An entry that lacks a name, a file or a size is passed over without an error. It matters
    // only if it was one of the three fonts looked up below.
    if (font->name.empty() || font->filename.empty() || font->size <= 0) continue;
    if (!font->Open(config_.vsize[1])) return false;
  }
  mainfont_ = FindFont("main");
  helpfont_ = FindFont("help");
  smallfont_ = FindFont("small");
  if (!mainfont_ || !helpfont_ || !smallfont_) return false;
  logofont_.name = "logo";
  logofont_.filename = mainfont_->filename;
  logofont_.size = 26;
  // The other fonts are opened for the window's height, this one for a constant, so that it keeps
  // fitting the logo's fixed pixel sizes.
  return logofont_.Open(GyrFont::kLines);
}

// The first font of that name with a height wins; the height rules out entries that OpenFonts
// passed over. The font still belongs to config_.fonts.
const GyrFont* VideoIO::FindFont(const char* name) const {
  for (const auto& font : config_.fonts) {
    if (font->name == name && font->GetHeight() > 0) return font.get();
  }
  std::printf("VIDEO: Error, no '%s' font loaded!\n", name);
  return nullptr;
}

// Gives each help line a page and a height, and measures the columns. With a window 480 high and
// lines of 20, top is 10 and limit 460: plain lines go to 10, 30 and so on up to 430, which makes
// 22, and the next one, at 450, opens a new page.
void VideoIO::PaginateHelp() {
  const int line = helpfont_->GetHeight(), margin = line / 2;
  const int top = config_.vsize[1] / 48, limit = config_.vsize[1] * 23 / 24;
  // Starting at the limit makes the first line open page 1. Without help lines the count stays 0,
  // and ShowHelp then accepts page 0 only.
  int page = 0, y = limit, alone = 0, second = 0;
  for (const GyrHelpLine& help : config_.help) {
    // What has no right column is a heading: it may run on, and stays with the next line.
    const bool heading = help.str2.empty();
    // Headings are measured apart, so that a long one doesn't push the second column to the right.
    int& widest = heading ? alone : helpcolumn_;
    widest = std::max(widest, helpfont_->GetWidth(help.str));
    second = std::max(second, helpfont_->GetWidth(help.str2));
    if (heading) y += margin;
    // A heading asks for room for two lines, so it can't be the last on a page. The space added
    // above it is lost when it opens a page, as y is set anew.
    if (y + (heading ? 2 : 1) * line >= limit) {
      ++page;
      y = top;
    }
    help_.push_back({page, y});
    y += line;
    // The largest over all pages: the box keeps its size when pages are turned.
    helpbottom_ = std::max(helpbottom_, y);
  }
  numhelppages = page;
  // The left column is drawn one margin in, so two margins remain between its widest text and the
  // second column.
  helpcolumn_ += 3 * margin;
  helpwidth_ =
      std::min(std::max(helpcolumn_ + second, margin + alone) + margin, config_.vsize[0] - 1);
}

void VideoIO::run_video_thread() {
  std::puts("VIDEO: Thread start..");
  const auto sleep = [](int microseconds) {
    std::this_thread::sleep_for(std::chrono::microseconds(microseconds));
  };
  while (go_ && !app_.running) sleep(10000);
  // close() may come before the looper ever ran; then no window is opened.
  if (!go_) return;
  if (!SetVideoMode(false)) {
    // _exit() doesn't flush the standard streams, so the messages that tell the reason would be
    // lost without this.
    std::fflush(nullptr);
    _exit(1);
  }
  std::puts("VIDEO: SDL Ready!");
  pictures_.emplace(app_, config_);
  // DrawLogo counts its seconds from here, so the logo's fall begins with the first frame and not
  // with the program.
  starttime_ = mygettime();
  while (go_) {
    // At least a millisecond, even if the configured delay is zero or negative, so that the loop
    // can't take a whole processor.
    sleep(std::max(config_.vdelay, 1000));
    // Compares what was asked for with what the window is, so several requests between two frames
    // cost one change at most. When the new mode fails, the wish is taken back first, or each
    // frame would try again; then the former mode is opened anew.
    if (is_fullscreen_ != fullscreen_ && !SetVideoMode(fullscreen_)) {
      fullscreen_ = is_fullscreen_;
      if (!SetVideoMode(is_fullscreen_)) return;  // the music goes on without a picture
    }
    DrawFrame();
    SDL_Flip(screen_);
  }
  std::puts("VIDEO: thread done");
}

bool VideoIO::SetVideoMode(bool fullscreen) {
  constexpr int kBits = 32;  // SDL converts it for screens that have others
  const std::lock_guard lock(SDLIO::window_lock);
  std::printf("VIDEO: SetVideoMode: Using %d-bit color\n", kBits);
  const auto [width, height] = config_.vsize;
  // SDL owns this surface and replaces it at the next call, so it is never freed here. After a
  // failure screen_ keeps its old value, and the caller must get another mode or stop before it
  // draws again.
  SDL_Surface* const screen =
      SDL_SetVideoMode(width, height, kBits, SDL_SWSURFACE | (fullscreen ? SDL_FULLSCREEN : 0));
  if (!screen) {
    std::printf("VIDEO: Couldn't set %ix%i video mode: %s\n", width, height, SDL_GetError());
    return false;
  }
  SDL_WM_SetCaption("Gyrelle", "Gyrelle");
  screen_ = screen;
  is_fullscreen_ = fullscreen;
  return true;
}

// Starts from black and paints in layers: what comes later covers what came before, so help lies
// over the loops and displays, and the logo over everything.
void VideoIO::DrawFrame() {
  SDL_FillRect(screen_, nullptr, 0);
  for (const auto& layout : config_.layouts) {
    if (layout->show) DrawLayout(*layout);
  }
  DrawPulses();
  DrawStream();
  const int margin = mainfont_->GetHeight() / 4, width = config_.vsize[0] / 3 - 2 * margin;
  mainfont_->Draw(screen_, app_.library->GetSceneName(), margin, margin, kInfoColour, J_Start,
                  J_Start, width);
  for (const auto& display : config_.displays) {
    if (display->show) display->Draw(screen_);
  }
  DrawProgress();
  // Read once, since another thread may change the page between the test and the drawing.
  if (const int page = showhelppage_) DrawHelp(page);
  DrawLogo();
}

// ForPlaces pairs each element with a slot. An element's label is drawn after its boxes, which
// would cover it.
void VideoIO::DrawLayout(const GyrLayout& layout) {
  layout.ForPlaces([&](const GyrLayoutElement& element, int slot) {
    DrawPlace(element, slot);
    if (layout.showelabel) {
      mainfont_->Draw(screen_, element.name, element.nxpos, element.nypos, kLabelColour);
    }
  });
  if (layout.showlabel) {
    mainfont_->Draw(screen_, layout.name, layout.nxpos, layout.nypos, kLabelColour);
  }
}

void VideoIO::DrawPlace(const GyrLayoutElement& element, int slot) {
  // view_ is reused from place to place, so it may only be read when this is true; otherwise it
  // can't be taken for this slot's loop.
  const bool taken = app_.loopmgr->GetLoopView(slot, view_);
  // The last two bits choose the set: slot 5 gets set 1, as slots 1 and 9 do.
  const LoopColours& colours = kLoopColours[slot & 3];
  const float light = taken ? LoopPictures::GetMagnitude(view_) : 0.5f;
  const Colour colour = taken && view_.selected ? kSelectedColour : colours.background * light;
  for (const GyrLayoutBox& box : element.geo) {
    DrawBox(screen_, box.left, box.top, box.right, box.bottom, colour);
    if (box.lineleft) DrawBox(screen_, box.left, box.top, box.left, box.bottom, kBlack);
    if (box.linetop) DrawBox(screen_, box.left, box.top, box.right, box.top, kBlack);
    if (box.lineright) DrawBox(screen_, box.right, box.top, box.right, box.bottom, kBlack);
    if (box.linebottom) DrawBox(screen_, box.left, box.bottom, box.right, box.bottom, kBlack);
  }
  // loopx and loopy are the centre: a size of 60 around 100 begins at 70.
  const int size = element.loopsize, x = element.loopx - size / 2, y = element.loopy - size / 2;
  if (!taken || size < 1) return;
  // With a main font 16 high, pictures smaller than 96 get the small one.
  const GyrFont& font = size < 6 * mainfont_->GetHeight() ? *smallfont_ : *mainfont_;
  if (!pictures_->DrawLoop(screen_, slot, view_, colours, x, y, size, font)) return;
  if (view_.lastrecorded > 0) {
    smallfont_->Draw(screen_, "L" + std::to_string(view_.lastrecorded), x + size, y, kLabelColour,
                     J_End);
  }
}

// Puts the pulses in a column at the right. In a window of 640 by 480 the centres are at x 600 and
// y 20, 60, 100; the current pulse has a radius of 20, the others 10.
void VideoIO::DrawPulses() {
  const auto [width, height] = config_.vsize;
  const int x = width * 15 / 16;
  int y = height / 24;
  app_.loopmgr->GetPulseViews(pulses_);
  for (const PulseView& pulse : pulses_) {
    const int radius = width / (pulse.current ? 32 : 64);
    DrawDisc(screen_, x, y, radius, {50, 50, 50});
    DrawPie(screen_, x, y, radius, pulse.pos, {127, 127, 127});
    mainfont_->Draw(screen_, std::to_string(pulse.index + 1), x, y, kAlertColour, J_Centre,
                    J_Centre);
    y += height / 12;
  }
}

void VideoIO::DrawStream() {
  const FileStreamer::Status stream = app_.fs->GetStatus();
  if (stream.name.empty()) {
    streamtext_ = "stream off";
    // Back to 0, so that the next stream's name shows in its first frame instead of up to 19
    // frames later.
    framecount_ = 0;
  } else if (framecount_++ % 20 == 0) {
    struct stat status;
    // Without a slash rfind gives npos, and adding 1 wraps it to 0: the whole name is kept.
    streamtext_ = stream.name.substr(stream.name.rfind('/') + 1) + "   ";
    if (stat(stream.name.c_str(), &status) == 0) {
      // 1572864 bytes make 1.5.
      streamtext_ += NumberText(static_cast<double>(status.st_size) / (1 << 20), 1) + " mb";
    } else {
      streamtext_ += std::to_string(stream.frames) + " frames";
    }
  }
  const auto [width, height] = config_.vsize;
  const int x = width * 7 / 128;
  mainfont_->Draw(screen_, streamtext_, x, height * 73 / 80, kInfoColour, J_Start, J_Start,
                  width - kLogoWidth - x);
}

// Loading goes before saving when both have something to do. The same strip of the window shows
// troubles while there is no bar.
void VideoIO::DrawProgress() {
  const LoopLibrary::Progress progress = app_.library->GetProgress();
  const bool loads = progress.numload > 0;
  const int all = loads ? progress.numload : progress.numsave;
  const int x1 = config_.vsize[0] / 32, x2 = config_.vsize[0] - x1;
  const int y1 = config_.vsize[1] * 5 / 6, y2 = y1 + config_.vsize[1] / 24;
  // Also keeps a zero total away from the division below.
  if (all <= 0 || (!loads && progress.waits)) {
    std::string trouble = app_.library->GetTrouble();
    const std::string stream = app_.fs->GetStatus().trouble;
    if (!trouble.empty() && !stream.empty()) trouble += ". ";
    mainfont_->Draw(screen_, trouble + stream, x1, y1, kAlertColour, J_Start, J_Start, x2 - x1);
    return;
  }
  const int done = std::clamp(loads ? progress.curload : progress.cursave, 0, all);
  // In a window 640 wide the bar runs from 20 to 620, so 3 of 4 loops fill it up to 470.
  const int filled = x1 + (x2 - x1) * done / all;
  DrawBox(screen_, x1, y1, x2, y2, {50, 50, 10});
  if (done == 0) return;
  DrawBox(screen_, x1, y1, filled, y2, {255, 255, 30});
  DrawOutline(screen_, x1, y1, filled, y2, {40, 40, 40});
}

void VideoIO::DrawHelp(int page) {
  const int top = config_.vsize[1] / 48, margin = helpfont_->GetHeight() / 2;
  DrawBox(screen_, 0, top, helpwidth_, helpbottom_, kBlack, 230);
  DrawOutline(screen_, 0, top, helpwidth_, helpbottom_, kWhite, 127);
  // help_ has one entry for each line of config_.help, in the same order. The two are matched by
  // index, so the help text must not change after PaginateHelp.
  for (size_t i = 0; i < help_.size(); ++i) {
    if (help_[i].page != page) continue;
    const auto& [left, right] = config_.help[i];
    helpfont_->Draw(screen_, left, margin, help_[i].y, right.empty() ? kLabelColour : kValueColour);
    helpfont_->Draw(screen_, right, helpcolumn_, help_[i].y, kWhite, J_Start, J_Start,
                    helpwidth_ - helpcolumn_ - margin);
  }
}

/// The logo falls into its corner, and the version looks in from the side for a moment.
void VideoIO::DrawLogo() {
  const auto [width, height] = config_.vsize;
  const double time = mygettime() - starttime_;
  constexpr int kRadius = 16;
  const int x = width - kLogoWidth;
  // Falls from above the top edge and lands after one second, with its centre 21 pixels above the
  // bottom.
  const int y = static_cast<int>(height * std::min(time, 1.)) - kLogoHeight / 2;
  DrawDisc(screen_, x + kRadius, y, kRadius, kInfoColour);
  DrawPie(screen_, x + kRadius, y, kRadius, 0.2f, kBlack);
  DrawDisc(screen_, x + kRadius, y, kRadius / 3, kBlack);
  logofont_.Draw(screen_, "gyrelle", x + 2 * kRadius + 8, y, kInfoColour, J_Start, J_Centre);

  if (time <= 2 || time >= 5) return;
  // Falls from 1 to 0 between seconds 2 and 3, stays 0 for a second, then rises to 1 at 5. At 2.25
  // it is 0.75, and a quarter of the text is in view.
  const double out = std::max({0., 3 - time, time - 4});  // how much of it is off the screen
  const int textwidth = mainfont_->GetWidth(kGyrelleVersion) + 5;
  mainfont_->Draw(screen_, kGyrelleVersion, width - static_cast<int>((1 - out) * textwidth),
                  height - 5, kWhite, J_Start, J_End);
}

void VideoIO::ReceiveEvent(Event& ev, EventProducer*) {
  switch (ev.GetType()) {
    case T_EV_Input_MouseButton:
      return MouseButton(static_cast<MouseButtonInputEvent&>(ev));
    case T_EV_Input_MouseMotion:
      if (config_.loop_tray && config_.loop_tray->show) {
        config_.loop_tray->MouseMotion(static_cast<MouseMotionInputEvent&>(ev));
      }
      return;
    case T_EV_VideoShowLoop:
      return ShowLoop(static_cast<VideoShowLoopEvent&>(ev));
    case T_EV_VideoShowLayout:
      return ShowLayout(static_cast<VideoShowLayoutEvent&>(ev));
    case T_EV_VideoShowDisplay:
      return ShowDisplay(static_cast<VideoShowDisplayEvent&>(ev));
    case T_EV_VideoShowHelp:
      return ShowHelp(static_cast<VideoShowHelpEvent&>(ev));
    case T_EV_VideoFullScreen:
      // Only notes the wish; run_video_thread changes the window before its next frame.
      fullscreen_ = static_cast<VideoFullScreenEvent&>(ev).fullscreen != 0;
      if (app_.cfg->showdebug) {
        std::printf("VIDEO: set full screen = %s\n", fullscreen_ ? "on" : "off");
      }
      return;
    case T_EV_RenameLoop:
      return RenameLoop(static_cast<RenameLoopEvent&>(ev));
    case T_EV_TriggerSet: {
      // A name that is being typed goes with its loop.
      const auto item = config_.renamer.GetItem();
      // The renamer may be at work on something other than a loop. Only a loop's serial number can
      // be looked up in the map.
      const auto* const loop = item ? std::get_if<uint64_t>(&*item) : nullptr;
      // The locked map is a temporary of this condition, so it is gone before Cancel() runs.
      if (loop && app_.loopmgr->LockLoops()->FindLoop(*loop) < 0) config_.renamer.Cancel();
      return;
    }
    default:
      return;
  }
}

void VideoIO::MouseButton(const MouseButtonInputEvent& ev) {
  // The tray has the first claim on a click; what it takes doesn't reach the layouts behind it.
  if (config_.loop_tray && config_.loop_tray->show && config_.loop_tray->MouseButton(ev)) return;
  for (const auto& layout : config_.layouts) {
    if (!layout->show) continue;
    // A return in here only goes on to the next place. Where places overlap, each one under the
    // pointer sends its own event.
    layout->ForPlaces([&](const GyrLayoutElement& element, int slot) {
      const auto is_inside = [&](const GyrLayoutBox& box) { return box.Inside(ev.x, ev.y); };
      if (std::none_of(element.geo.begin(), element.geo.end(), is_inside)) return;
      if (auto click = NewEvent<LoopClickedEvent>()) {
        click->button = ev.button;
        click->down = ev.down;
        click->loopid = slot;
        click->in = 1;
        app_.emg->BroadcastEventNow(std::move(click), this);
      }
      if (app_.cfg->showdebug) {
        std::printf("MOUSE: Button #%d %s in element: %s\n", ev.button,
                    ev.down ? "pressed" : "released", element.name.c_str());
      }
    });
  }
}

void VideoIO::ShowLoop(const VideoShowLoopEvent& ev) {
  const Range range = ev.loopid;
  if (app_.cfg->showdebug) {
    std::printf("VIDEO: Show loop (layout %d): %d>%d\n", ev.layoutid, range.lo, range.hi);
  }
  // Both ends count: with 64 triggers 32>63 is accepted and 32>64 refused. A refused range leaves
  // the layouts as they were.
  if (range.lo < 0 || range.lo > range.hi || range.hi >= app_.cfg->num_triggers) {
    std::printf("VIDEO: Invalid loopid range for layout %d: %d>%d\n", ev.layoutid, range.lo,
                range.hi);
    return;
  }
  bool found = false;
  for (const auto& layout : config_.layouts) {
    if (layout->id != ev.layoutid) continue;
    layout->loopids = range;
    found = true;
  }
  if (!found) std::printf("VIDEO: Invalid layoutid %d.\n", ev.layoutid);
}

void VideoIO::ShowLayout(const VideoShowLayoutEvent& ev) {
  if (app_.cfg->showdebug) {
    std::printf("VIDEO: %s layout (i%d) %s\n", ev.show ? "show" : "hide", ev.layoutid,
                ev.hideothers ? "(hide others)" : "");
  }
  bool found = false;
  // Goes through all layouts, since several may share an id and the others may have to be hidden.
  for (const auto& layout : config_.layouts) {
    if (layout->id == ev.layoutid) {
      layout->show = ev.show != 0;
      found = true;
    } else if (ev.hideothers) {
      layout->show = false;
    }
  }
  if (!found) std::printf("VIDEO: Invalid layoutid %d.\n", ev.layoutid);
}

void VideoIO::ShowDisplay(const VideoShowDisplayEvent& ev) {
  if (app_.cfg->showdebug) {
    std::printf("VIDEO: %s display (id %d)\n", ev.show ? "show" : "hide", ev.displayid);
  }
  for (const auto& display : config_.displays) {
    if (display->id != ev.displayid) continue;
    display->show = ev.show != 0;
    // Unlike with layouts, only the first display of this id is changed.
    return;
  }
  std::printf("VIDEO: Invalid display (id %d).\n", ev.displayid);
}

void VideoIO::ShowHelp(const VideoShowHelpEvent& ev) {
  if (app_.cfg->showdebug) {
    std::printf("VIDEO: show help page - %d%s\n", ev.page, ev.page == 0 ? " - off" : "");
  }
  // 0 turns help off. A page beyond the last would show an empty box, as DrawHelp finds no lines
  // for it.
  if (ev.page < 0 || ev.page > numhelppages) {
    std::printf("VIDEO: invalid help page - %d (valid range: 0-%d)\n", ev.page,
                int32_t{numhelppages});
    return;
  }
  showhelppage_ = ev.page;
}

void VideoIO::RenameLoop(const RenameLoopEvent& ev) {
  if (app_.cfg->showdebug) {
    std::printf("%s: Received RenameLoop(loopid: %d)\n", ev.in ? "LOOPMGR" : "LOOPTRAY", ev.loopid);
  }
  // The loop may move to another slot while its new name is typed, so it is remembered by serial
  // number. The block below lets go of the map before the typing starts.
  uint64_t serial;
  std::string name;
  {
    const auto map = app_.loopmgr->LockLoops();
    if (!map->IsValid(ev.loopid)) {
      std::puts("GetMap: Invalid loop index!");
      return;
    }
    const Loop* const loop = map->slots[ev.loopid].loop.get();
    if (!loop) return;
    serial = loop->serial;
    name = loop->name;
  }
  // Runs when the new name is there, which may be long after this event, so it takes a copy of the
  // serial number and nothing from the map.
  config_.renamer.Start(im_, serial, name, [this, serial](const std::string& newname) {
    app_.library->RenameLoop(serial, newname);
  });
}

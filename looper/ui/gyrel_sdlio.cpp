/*
 * Polls SDL for keyboard, mouse and joystick input in a thread of its own and broadcasts it as the
 * program's events. run_sdl_thread takes one event at a time under the window lock and passes it
 * on through HandleEvent after the lock is released. Keys also go to HandleDirectKey when nobody
 * is typing. A table of names, built once, translates between key symbols and the names used for
 * them. The loop ends when leaving_ is set, for which the exit event calls Leave.
 */
#include "looper/ui/gyrel_sdlio.h"

#include <SDL/SDL.h>

#include <array>
#include <cstdio>
#include <memory>
#include <sstream>
#include <string>
#include <vector>

#include "looper/core/gyrel_blockmanager.h"
#include "looper/core/gyrel_config.h"
#include "looper/core/gyrel_loops.h"
#include "looper/core/gyrel_processor.h"
#include "looper/events/gyrel_event.h"

namespace {

// One more than the highest symbol in the table below, undo with 322; it bounds each lookup of a
// name.
constexpr int kNumKeys = 323;

/// Those of successive symbols.
constexpr struct {
  // The symbol of the first word; each further word takes the next number, so in the second row
  // clear is 12 and return 13. A word added in the middle of a row would shift those after it.
  int first;
  const char* names;
} kKeyNames[] = {
    {8, "backspace tab"},
    {12, "clear return"},
    {19, "pause"},
    {27, "escape"},
    {32, "space exclamation dblquote numbersign dollarsign"},
    {38, "ampersand backquote openparen closeparen asterisk plus comma minus period slash"},
    {48, "zero one two three four five six seven eight nine"},
    {58, "colon semicolon lessthan equal greaterthan questionmark at"},
    {91, "squarebracketopen backslash squarebracketclose caret underscore tilde"},
    {97, "a b c d e f g h i j k l m n o p q r s t u v w x y z"},
    {127, "delete"},
    {256, "KP0 KP1 KP2 KP3 KP4 KP5 KP6 KP7 KP8 KP9"},
    {266, "KPperiod KPslash KPasterisk KPminus KPplus enter equals"},
    {273, "up down right left insert home end pageup pagedown"},
    {282, "f1 f2 f3 f4 f5 f6 f7 f8 f9 f10 f11 f12 f13 f14 f15"},
    {300, "numlock capslock scrolllock rightshift leftshift rightctrl leftctrl rightalt leftalt"},
    {309, "rightmeta leftmeta leftsuper rightsuper altgr compose help printscreen sysreq break"},
    {319, "menu power euro undo"}};

// Built at the first call, which C++ makes sure happens once even with several threads. Symbols
// that no row covers keep an empty name.
const std::array<std::string, kNumKeys>& GetKeyNames() {
  static const std::array<std::string, kNumKeys> names = [] {
    std::array<std::string, kNumKeys> all;
    for (const auto& row : kKeyNames) {
      std::istringstream words(row.names);
      int symbol = row.first;
      for (std::string word; words >> word; ++symbol) all[symbol] = word;
    }
    // These fill the symbols 160 to 255.
    for (int i = 0; i < 96; ++i) all[160 + i] = "world" + std::to_string(i);
    return all;
  }();
  return names;
}

struct CloseJoystick {
  void operator()(SDL_Joystick* joystick) const { SDL_JoystickClose(joystick); }
};
using Joysticks = std::vector<std::unique_ptr<SDL_Joystick, CloseJoystick>>;

Joysticks OpenJoysticks() {
  Joysticks joysticks;
  const int count = SDL_NumJoysticks();
  std::printf("SDLIO: Detected %d joysticks..\n", count);
  for (int i = 0; i < count; ++i) {
    std::printf("  Joystick #%d: %s\n", i + 1, SDL_JoystickName(i));
    // A joystick that can't be opened leaves a null entry, for which the deleter isn't called.
    joysticks.emplace_back(SDL_JoystickOpen(i));
  }
  return joysticks;
}

const char* GetActionName(bool down) { return down ? "pressed" : "released"; }

}  // namespace

int GetSDLKey(std::string_view name) {
  // Without this, an empty name would match the first gap in the table. 0 means that there is no
  // such key.
  if (name.empty()) return 0;
  for (int symbol = 1; symbol < kNumKeys; ++symbol) {
    if (GetKeyNames()[symbol] == name) return symbol;
  }
  return 0;
}

std::string_view GetSDLName(int symbol) {
  return symbol >= 0 && symbol < kNumKeys ? std::string_view(GetKeyNames()[symbol]) : "";
}

SDLIO::SDLIO(Gyrel& app) : app_(app) { app_.emg->ListenEvent(this, nullptr, T_EV_ExitSession); }

SDLIO::~SDLIO() {
  // Takes the same arguments as the call in the constructor, to undo exactly that registration.
  app_.emg->UnlistenEvent(this, nullptr, T_EV_ExitSession);
  std::puts("SDLIO: end");
}

void SDLIO::ReceiveEvent(Event&, EventProducer*) {
  std::puts("\n** Event: Exit session");
  Leave();
}

void SDLIO::run_sdl_thread() {
  std::puts("SDLIO: SDL Input thread start.");
  Joysticks joysticks = OpenJoysticks();
  SDL_EnableUNICODE(1);
  bool typing = false;
  while (!leaving_) {
    SDL_Event event;
    bool got;
    {
      const std::lock_guard lock(window_lock);
      // The local copy shows when typing_ has changed, so key repeat is set once per change and
      // not in every round. A delay of 0 turns repeat off, so a held key gives a single press
      // outside typing.
      if (typing != typing_) {
        typing = typing_;
        SDL_EnableKeyRepeat(typing ? SDL_DEFAULT_REPEAT_DELAY : 0,
                            typing ? SDL_DEFAULT_REPEAT_INTERVAL : 0);
      }
      got = SDL_PollEvent(&event) != 0;
    }
    // Handled with the lock released, so that receivers don't run under it. Waiting events are
    // taken one after another without a pause; the delay comes only when the queue is empty.
    if (got) {
      HandleEvent(event);
    } else {
      // SDL has no better way to wait; its own takes five times as long to see a key.
      SDL_Delay(2);
    }
  }
  // Otherwise another run of this loop would end at once.
  leaving_ = false;
  std::puts("Closing joysticks.");
  joysticks.clear();
  std::puts("SDLIO: SDL Input thread done.");
}

void SDLIO::HandleEvent(const SDL_Event& event) {
  const bool debug = app_.cfg->showdebug;
  switch (event.type) {
    case SDL_KEYDOWN:
    case SDL_KEYUP:
      return HandleKey(event.key.keysym, event.type == SDL_KEYDOWN);
    case SDL_MOUSEMOTION:
      // Without an event object the input isn't broadcast, though buttons are still logged. The
      // fields are filled in first, since the broadcast takes the object over.
      if (auto motion = NewEvent<MouseMotionInputEvent>()) {
        motion->x = event.motion.x;
        motion->y = event.motion.y;
        app_.emg->BroadcastEventNow(std::move(motion), this);
      }
      return;
    case SDL_MOUSEBUTTONDOWN:
    case SDL_MOUSEBUTTONUP: {
      const bool down = event.type == SDL_MOUSEBUTTONDOWN;
      if (auto button = NewEvent<MouseButtonInputEvent>()) {
        button->button = event.button.button;
        button->down = down;
        button->x = event.button.x;
        button->y = event.button.y;
        app_.emg->BroadcastEventNow(std::move(button), this);
      }
      if (debug) {
        std::printf("MOUSE: Button #%d %s @ (%d,%d)\n", event.button.button, GetActionName(down),
                    event.button.x, event.button.y);
      }
      return;
    }
    case SDL_JOYBUTTONDOWN:
    case SDL_JOYBUTTONUP: {
      const bool down = event.type == SDL_JOYBUTTONDOWN;
      if (auto button = NewEvent<JoystickButtonInputEvent>()) {
        button->joystick = event.jbutton.which;
        button->button = event.jbutton.button;
        button->down = down;
        app_.emg->BroadcastEventNow(std::move(button), this);
      }
      if (debug) {
        std::printf("JOYSTICK: Joystick #%d, button #%d %s\n", event.jbutton.which,
                    event.jbutton.button, GetActionName(down));
      }
      return;
    }
    default:
      return;
  }
}

void SDLIO::HandleKey(const SDL_keysym& key, bool down) {
  // The names are indexed by symbol further down, so higher symbols must stop here.
  if (key.sym >= kNumKeys) {
    std::puts("KEYBOARD: Invalid key");
    return;
  }
  // Read once, before the broadcast: an Enter on the keypad that ends a renaming still counts as
  // typing below, and doesn't report the status as well.
  const bool typing = typing_;
  // SDL gives the character only with the press, so it is kept by scancode for the release.
  if (down) typed_[key.scancode] = key.unicode;
  if (auto input = NewEvent<KeyInputEvent>()) {
    input->down = down;
    input->keysym = key.sym;
    // 0 outside typing, while `typed` carries the character in either case.
    input->unicode = typing ? key.unicode : 0;
    input->position = key.scancode;
    input->typed = typed_[key.scancode];
    app_.emg->BroadcastEventNow(std::move(input), this);
  }
  if (app_.cfg->showdebug) {
    std::printf("KEYBOARD: Key %s: %d (%s)\n", GetActionName(down), key.sym,
                GetKeyNames()[key.sym].c_str());
  }
  if (down && !typing) HandleDirectKey(key);
}

/// Some keys work without a binding.
void SDLIO::HandleDirectKey(const SDL_keysym& key) {
  // Counts presses of the same key in a row. Every key that gets here takes part, so pressing
  // Shift anew also starts the count again.
  repeats_ = key.sym == lastkey_ ? repeats_ + 1 : 0;
  lastkey_ = key.sym;
  const bool shift = key.mod & KMOD_SHIFT;
  if (key.sym == SDLK_BACKSLASH) {
    if (shift) {
      app_.rp->ResetLimiter();
    } else {
      app_.rp->ToggleLimiterFreeze();
    }
  } else if (key.sym == SDLK_KP_ENTER) {
    app_.bmg->ReportStatus();
  } else if (shift && key.sym >= SDLK_F1 && key.sym <= SDLK_F10) {
    // With Shift held down, pressing F4 three times gives 4, 8 and 12.
    app_.loopmgr->subdivide = (key.sym - SDLK_F1 + 1) * (repeats_ + 1);
  }
}

// Keyboard, mouse and joysticks.
#pragma once

#include <array>
#include <atomic>
#include <cstdint>
#include <mutex>
#include <string_view>

#include "looper/core/gyrel_app.h"

union SDL_Event;
struct SDL_keysym;

/// A key's number, 1 to 322, by the name that the configuration uses. 0 when there is none.
int GetSDLKey(std::string_view name);
/// Empty for a key without a name.
std::string_view GetSDLName(int symbol);

class SDLIO : public EventProducer, public EventListener {
 public:
  explicit SDLIO(Gyrel& app);
  ~SDLIO() override;

  /// Turns input into events, in the main thread, until an ExitSessionEvent comes.
  void run_sdl_thread();
  /// Ends it, now or as soon as it begins. Any thread, also in a signal handler.
  static void Leave() { leaving_ = true; }

  void ReceiveEvent(Event& ev, EventProducer* from) override;

  /// While a name is typed: keys repeat, and their events have `unicode`. Any thread.
  static void EnableTyping(bool on) { typing_ = on; }

  /// Held while somebody opens or changes the window: SDL would lose events that it waits for.
  static inline std::mutex window_lock;

 private:
  void HandleEvent(const SDL_Event& event);
  void HandleKey(const SDL_keysym& key, bool down);
  void HandleDirectKey(const SDL_keysym& key);

  static inline std::atomic<bool> leaving_ = false, typing_ = false;

  Gyrel& app_;
  int lastkey_ = 0, repeats_ = 0;     ///< how often the last key was pressed again
  std::array<int32_t, 256> typed_{};  ///< the last character of each position
};

// The window and its thread, which draws everything.
#pragma once

#include <atomic>
#include <optional>
#include <string>
#include <vector>

#include "basics/relaxed.h"
#include "looper/core/gyrel_app.h"
#include "looper/core/gyrel_loops.h"
#include "looper/events/gyrel_thread.h"
#include "looper/ui/gyrel_bindings.h"
#include "looper/ui/gyrel_looppicture.h"
#include "looper/ui/gyrel_screen.h"

class VideoIO : public EventProducer, public EventListener {
 public:
  VideoIO(Gyrel& app, InputMatrix& im, GyrScreen& screen);
  ~VideoIO() override { close(); }

  /// Starts the display, which opens its window once the looper runs. Answers 0 when its fonts are
  /// loaded; else it has said what is missing.
  int activate();
  void close();

  void ReceiveEvent(Event& ev, EventProducer* from) override;

  Relaxed<int32_t> numhelppages = 0;  ///< for all threads to read

 private:
  // Before the display's thread starts.

  bool OpenFonts();
  const GyrFont* FindFont(const char* name) const;
  void PaginateHelp();

  // In the display's thread.

  void run_video_thread();
  bool SetVideoMode(bool fullscreen);
  void DrawFrame();
  void DrawLayout(const GyrLayout& layout);
  void DrawPlace(const GyrLayoutElement& element, int slot);
  void DrawPulses();
  void DrawStream();
  void DrawProgress();
  void DrawHelp(int page);
  void DrawLogo();

  // In the thread that sends the event.

  void MouseButton(const MouseButtonInputEvent& ev);
  void ShowLoop(const VideoShowLoopEvent& ev);
  void ShowLayout(const VideoShowLayoutEvent& ev);
  void ShowDisplay(const VideoShowDisplayEvent& ev);
  void ShowHelp(const VideoShowHelpEvent& ev);
  void RenameLoop(const RenameLoopEvent& ev);

  Gyrel& app_;
  InputMatrix& im_;
  GyrScreen& config_;
  const GyrFont *mainfont_ = nullptr, *helpfont_ = nullptr, *smallfont_ = nullptr;
  GyrFont logofont_;

  Thread thread_;
  std::atomic<bool> go_ = false;
  Relaxed<bool> fullscreen_ = false;   ///< as asked for
  Relaxed<int32_t> showhelppage_ = 0;  ///< from 1; 0 for none

  struct HelpPlace {
    int page, y;
  };
  std::vector<HelpPlace> help_;         ///< of each line
  int helpbottom_ = 0;                  ///< of the fullest page
  int helpcolumn_ = 0, helpwidth_ = 0;  ///< where the second column begins and ends

  // The display thread's own.
  SDL_Surface* screen_ = nullptr;
  bool is_fullscreen_ = false;
  std::optional<LoopPictures> pictures_;
  LoopView view_;
  std::vector<PulseView> pulses_;
  double starttime_ = 0;
  int framecount_ = 0;
  std::string streamtext_;
};

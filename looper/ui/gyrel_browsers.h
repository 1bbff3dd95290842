// The lists that the musician picks from: loops, scenes, patches and the loops in memory.
#pragma once

#include <list>
#include <mutex>
#include <optional>
#include <vector>

#include "basics/relaxed.h"
#include "looper/core/gyrel_app.h"
#include "looper/core/gyrel_browser.h"
#include "looper/ui/gyrel_bindings.h"
#include "looper/ui/gyrel_looppicture.h"
#include "looper/ui/gyrel_screen.h"

/// For messages.
const char* GetTypeName(BrowserItemType type);

/// What all browsers share: a cursor that events move, and a list that unfolds while it moves.
class BrowserDisplay : public GyrDisplay, public EventListener, public EventProducer {
 public:
  explicit BrowserDisplay(BrowserItemType btype) : btype_(btype) {}

  /// Follows events from now on. All that the browser calls is there.
  virtual void Setup(Gyrel& app, InputMatrix& im, GyrScreen& screen);
  void Draw(SDL_Surface* screen) override;
  void ReceiveEvent(Event& ev, EventProducer* from) override;

  // By the reader of the configuration.
  bool xpand = false;  ///< unfolds
  int xpand_x1 = 0, xpand_y1 = 0, xpand_x2 = 0, xpand_y2 = 0;
  float xpand_delay = 1;  ///< seconds until it folds up

 protected:
  void Listen(EventType type);
  /// Each destructor of a class that events reach calls this first.
  void StopListening();
  /// It was used: it unfolds. With the lock held.
  void MarkActivity();

  // The items, in groups. With the lock held.

  virtual int GetNumItems() const = 0;
  virtual bool EndsGroup(int /*item*/) const { return false; }
  /// Its name, or what the user is typing in its place.
  virtual void DrawItem(SDL_Surface* screen, int item, int x, int y, int maxwidth) const = 0;

  // What happens to the item at the cursor. Without the lock.

  virtual void ItemBrowsed() {}
  virtual void Select() {}
  virtual void Rename() {}

  const BrowserItemType btype_;
  Gyrel* app_ = nullptr;
  InputMatrix* im_ = nullptr;
  GyrScreen* screen_ = nullptr;

  /// Guards items and cursor. Free while the browser broadcasts or calls others.
  std::mutex browser_lock_;
  int cur_ = 0;  ///< the cursor; valid while there are items
  bool xpanded_ = false;

 private:
  void MoveTo(int adjust, int jumpadjust, bool from_start);
  void Jump(int groups);
  void DrawList(SDL_Surface* screen) const;

  double xpand_lastactivity_ = 0;
  std::vector<EventType> listening_;
};

/// Loop or scene files.
class Browser : public BrowserDisplay, public BrowserList {
 public:
  /// B_Loop or B_Scene.
  using BrowserDisplay::BrowserDisplay;
  ~Browser() override { StopListening(); }

  void SetFiles(std::vector<BrowserFile> files) override;
  void AddFile(BrowserFile file) override;
  void ItemRenamedOnDisk(const std::string& old_filename, BrowserFile file) override;

 private:
  int GetNumItems() const override { return static_cast<int>(files_.size()); }
  bool EndsGroup(int item) const override;
  void DrawItem(SDL_Surface* screen, int item, int x, int y, int maxwidth) const override;
  void Select() override;
  void Rename() override;
  std::optional<BrowserFile> GetCurItem();

  std::vector<BrowserFile> files_;  ///< the newest first
};

/// The patches of one bank at a time.
class PatchBrowser : public BrowserDisplay, public PatchList {
 public:
  PatchBrowser() : BrowserDisplay(B_Patch) {}
  ~PatchBrowser() override { StopListening(); }

  void Setup(Gyrel& app, InputMatrix& im, GyrScreen& screen) override;
  void ReceiveEvent(Event& ev, EventProducer* from) override;

  /// Adds a bank behind the others and shows it.
  void PB_Add(PatchBank bank);
  void PB_AddBegin(PatchBank bank) override;
  void SetMIDIEcho() override;

  Relaxed<int32_t> num_pb = 0;  ///< banks, for all threads to read

 private:
  struct Bank {
    PatchBank bank;
    int cur = 0;  ///< the cursor while another bank is shown
  };

  int GetNumItems() const override;
  bool EndsGroup(int item) const override;
  void DrawItem(SDL_Surface* screen, int item, int x, int y, int maxwidth) const override;
  void ItemBrowsed() override;
  void Select() override;
  void Add(std::list<Bank>::iterator before, PatchBank bank);
  void Show(std::list<Bank>::iterator bank);
  void PB_MoveTo(int direction);
  void PB_MoveToIndex(int index);

  std::list<Bank> banks_;  ///< others keep pointers to the patches
  std::list<Bank>::iterator pb_cur_ = banks_.end();
};

/// The loops in the slots, as pictures in a window that can be moved and resized.
class LoopTray : public BrowserDisplay {
 public:
  LoopTray() : BrowserDisplay(B_Loop_Tray) {}
  ~LoopTray() override { StopListening(); }

  void Setup(Gyrel& app, InputMatrix& im, GyrScreen& screen) override;
  void Draw(SDL_Surface* screen) override;

  /// An event of the mouse is used up when they answer true.
  bool MouseButton(const MouseButtonInputEvent& ev);
  bool MouseMotion(const MouseMotionInputEvent& ev);

  int loopsize = 0;  ///< of each picture; by the reader of the configuration

 private:
  struct Place {
    int slot, x, y;  ///< the corner, inside the tray
  };
  /// What the mouse does to the tray while a button is held.
  struct Drag {
    int button, xhand, yhand;       ///< where it began
    int x1, y1, x2, y2;             ///< the tray at that time
    bool left, top, right, bottom;  ///< the edges that follow; none: the whole tray does
  };

  int GetNumItems() const override { return static_cast<int>(places_.size()); }
  void DrawItem(SDL_Surface*, int, int, int, int) const override {}
  void PlaceLoops();
  void DrawLoop(SDL_Surface* screen, const Place& place);
  int FindLoop(int x, int y) const;
  Drag StartDrag(const MouseButtonInputEvent& ev) const;

  int basepos_ = 0;   ///< the width of the border, and of the gaps
  int iconsize_ = 0;  ///< of the square that opens and closes the tray
  std::vector<Place> places_;
  std::optional<Drag> drag_;
  std::optional<LoopPictures> pictures_;
  LoopView view_;
};

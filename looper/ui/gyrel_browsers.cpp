/*
 * Keeps lists of saved files and patches and a tray of loops in memory, draws them and carries out
 * the events that move through them. BrowserDisplay has the current item, the movement and the
 * unfolding list; subclasses say how many items there are, where groups end and what selecting
 * does. browser_lock_ guards cur_ and the items, and is released before events are broadcast or
 * the library and MIDI are called. Setup has to come before events and drawing. LoopTray draws in
 * its own way and also takes the mouse.
 */
#include "looper/ui/gyrel_browsers.h"

#include <algorithm>
#include <cstdio>
#include <utility>

#include "looper/core/gyrel_config.h"
#include "looper/core/gyrel_files.h"
#include "looper/core/gyrel_midiio.h"
#include "looper/events/gyrel_event.h"

namespace {

constexpr LoopColours kTrayLoopColours = {
    {98, 98, 98}, kSelectedColour, {255, 255, 255}, {224, 218, 213}};
constexpr Colour kTrayColour = {100, 100, 90}, kTrayFrameColour = {40, 40, 40};
constexpr Colour kCursorColour = {119, 119, 119};

}  // namespace

const char* GetTypeName(BrowserItemType type) {
  // The names stand in the order of the enum. A type added there without a name here would answer
  // null, which MoveTo prints with %s.
  constexpr const char* kNames[B_Last] = {"**UNKNOWN**", "Loop Tray", "Scene Tray", "Loop",
                                          "Scene",       "Patch",     "Division"};
  return type >= 0 && type < B_Last ? kNames[type] : kNames[B_Undefined];
}

// The pointers are set before listening starts, because Listen uses app_ and an event may arrive
// as soon as a type is registered.
void BrowserDisplay::Setup(Gyrel& app, InputMatrix& im, GyrScreen& screen) {
  app_ = &app;
  im_ = &im;
  screen_ = &screen;
  for (const EventType type : {T_EV_BrowserMoveToItem, T_EV_BrowserMoveToItemAbsolute,
                               T_EV_BrowserSelectItem, T_EV_BrowserRenameItem}) {
    Listen(type);
  }
}

void BrowserDisplay::Listen(EventType type) {
  app_->emg->ListenEvent(this, nullptr, type);
  listening_.push_back(type);
}

void BrowserDisplay::StopListening() {
  for (const EventType type : std::exchange(listening_, {})) {
    app_->emg->UnlistenEvent(this, nullptr, type);
  }
}

// The callers hold browser_lock_. BrowserDisplay::Draw folds the list again when xpand_delay has
// passed since the last call.
void BrowserDisplay::MarkActivity() {
  if (!xpand) return;
  xpand_lastactivity_ = mygettime();
  xpanded_ = true;
}

void BrowserDisplay::ReceiveEvent(Event& ev, EventProducer*) {
  const bool debug = app_->cfg->showdebug;
  switch (ev.GetType()) {
    case T_EV_BrowserMoveToItem: {
      const auto& move = static_cast<BrowserMoveToItemEvent&>(ev);
      if (move.browserid != id) return;
      if (debug) {
        std::printf(
            "BROWSER: Received BrowserMoveToItem (browser id: %d, adjust: %d, "
            "jumpadjust: %d)\n",
            move.browserid, move.adjust, move.jumpadjust);
      }
      return MoveTo(move.adjust, move.jumpadjust, false);
    }
    case T_EV_BrowserMoveToItemAbsolute: {
      const auto& move = static_cast<BrowserMoveToItemAbsoluteEvent&>(ev);
      if (move.browserid != id) return;
      if (debug) {
        std::printf("BROWSER: Received BrowserMoveToItemAbsolute (browser id: %d, idx: %d)\n",
                    move.browserid, move.idx);
      }
      // An absolute move is a relative one from item 0: idx 3 leads to the fourth item, or to the
      // last if there are fewer.
      return MoveTo(move.idx, 0, true);
    }
    case T_EV_BrowserSelectItem:
      if (static_cast<BrowserSelectItemEvent&>(ev).browserid != id) return;
      if (debug) std::puts("BROWSER: Received BrowserSelectItem");
      return Select();
    case T_EV_BrowserRenameItem:
      if (static_cast<BrowserRenameItemEvent&>(ev).browserid != id) return;
      if (debug) std::puts("BROWSER: Received BrowserRenameItem");
      return Rename();
    default:
      return;
  }
}

void BrowserDisplay::MoveTo(int adjust, int jumpadjust, bool from_start) {
  bool empty;
  {
    const std::lock_guard lock(browser_lock_);
    MarkActivity();
    const int items = GetNumItems();
    empty = items == 0;
    if (!empty) {
      if (from_start) cur_ = 0;
      Jump(jumpadjust);
      // Counted from where the group jump ended. With 10 items, cur_ at 4 and adjust 100, the sum
      // of 104 is cut to 9; 64 bits keep it from overflowing.
      cur_ = static_cast<int>(std::clamp<int64_t>(int64_t{cur_} + adjust, 0, items - 1));
    }
  }
  if (empty) std::printf("BROWSER: No elements to move to for browser '%s'\n", GetTypeName(btype_));
  // Sent for an empty list too, while ItemBrowsed needs an item. Both come after the lock is
  // released, since what they set off may take it again, as SetMIDIEcho does.
  if (auto browsed = NewEvent<BrowserItemBrowsedEvent>()) {
    browsed->browserid = id;
    app_->emg->BroadcastEventNow(std::move(browsed), this);
  }
  if (!empty) ItemBrowsed();
}

/// Goes to the first item of another group. The last group is left only backwards.
void BrowserDisplay::Jump(int groups) {
  const auto to_start = [this] {
    while (cur_ > 0 && !EndsGroup(cur_ - 1)) --cur_;
  };
  // First to the start of the present group, so that each step then reaches the start of the one
  // before. With groups 0-2, 3-4 and 5-6, a jump of -1 from 6 goes to 5, then 4, then 3.
  if (groups < 0) to_start();
  for (; groups < 0 && cur_ > 0; ++groups) {
    --cur_;
    to_start();
  }
  for (; groups > 0; --groups) {
    int next = cur_;
    while (next < GetNumItems() && !EndsGroup(next)) ++next;
    // No item follows this group, so cur_ stays, whether or not the last item is marked as the end
    // of a group.
    if (next + 1 >= GetNumItems()) return;
    cur_ = next + 1;
  }
}

void BrowserDisplay::Draw(SDL_Surface* screen) {
  if (!font) return;
  const std::lock_guard lock(browser_lock_);
  if (xpanded_) {
    DrawList(screen);
    if (mygettime() - xpand_lastactivity_ >= xpand_delay) xpanded_ = false;
  }
  if (cur_ < GetNumItems()) {
    // On a screen 640 wide the column begins at 580, so an item at xpos 20 gets a width of 560. A
    // browser that starts inside the column may use the rest of the screen.
    const int width = screen_->vsize[0], pulses = width * 29 / 32;  // where their column begins
    DrawItem(screen, cur_, xpos, ypos, (xpos < pulses ? pulses : width) - xpos);
  }
}

void BrowserDisplay::DrawList(SDL_Surface* screen) const {
  DrawBox(screen, xpand_x1, xpand_y1, xpand_x2, xpand_y2, kBlack, 230);
  DrawOutline(screen, xpand_x1, xpand_y1, xpand_x2, xpand_y2, {127, 127, 127});
  const int line = font->GetHeight(), margin = line / 4;
  // A line height of zero would be a divisor below.
  if (line == 0 || GetNumItems() == 0) return;
  const int centre = (xpand_y1 + xpand_y2) / 2 - line / 2;
  const int spread = (xpand_y2 - xpand_y1) / 2 / line;
  DrawBox(screen, xpand_x1 + 1, centre, xpand_x2 - 1, centre + line, {127, 0, 0});

  const auto draw = [&](int item, int row) {
    DrawItem(screen, item, xpand_x1 + margin, centre + row * line,
             xpand_x2 - xpand_x1 - 2 * margin);
  };
  draw(cur_, 0);
  // An empty line stands between groups.
  for (int item = cur_ - 1, row = -1; item >= 0; --item, --row) {
    // An item that ends its group moves up one row more. If item 2 ends a group and cur_ is 3,
    // item 2 stands in row -2 and row -1 stays empty.
    if (EndsGroup(item)) --row;
    if (-row > spread) break;
    draw(item, row);
  }
  for (int item = cur_ + 1, row = 1; item < GetNumItems(); ++item, ++row) {
    if (EndsGroup(item - 1)) ++row;
    if (row > spread - 1) break;
    draw(item, row);
  }
}

// Files.

void Browser::SetFiles(std::vector<BrowserFile> files) {
  // Newest first, which AddFile relies on to find a place. Files of the same time keep their
  // order. `files` belongs to this call, so sorting needs no lock.
  std::stable_sort(files.begin(), files.end(), [](auto& a, auto& b) { return a.time > b.time; });
  const std::lock_guard lock(browser_lock_);
  files_ = std::move(files);
  cur_ = 0;
}

void Browser::AddFile(BrowserFile file) {
  const std::lock_guard lock(browser_lock_);
  const auto shown = std::ranges::find(files_, file.filename, &BrowserFile::filename);
  if (shown != files_.end()) {
    shown->name = std::move(file.name);
    return;
  }
  const auto place = std::find_if(files_.begin(), files_.end(),
                                  [&](auto& other) { return other.time < file.time; });
  // A file put at or before the current one pushes it down, and cur_ follows to stay on the same
  // file: with cur_ 2 and place 1 it becomes 3. In an empty list the new file is item 0.
  if (place - files_.begin() <= cur_ && !files_.empty()) ++cur_;
  files_.insert(place, std::move(file));
}

void Browser::ItemRenamedOnDisk(const std::string& old_filename, BrowserFile file) {
  const std::lock_guard lock(browser_lock_);
  // Replaced where it stands, so cur_ stays on its entry. A file that isn't listed is not added.
  const auto item = std::find_if(files_.begin(), files_.end(),
                                 [&](auto& other) { return other.filename == old_filename; });
  if (item != files_.end()) *item = std::move(file);
}

/// Files that nobody named stay together while each was made within an hour of the next.
bool Browser::EndsGroup(int item) const {
  if (item + 1 >= GetNumItems()) return false;
  const BrowserFile &file = files_[item], &next = files_[item + 1];
  // Unnamed files of 10:00, 9:30 and 8:45 form one group, as the gaps are 30 and 45 minutes; one
  // of 7:00 starts another. A named file stands alone, since a group ends on either side of it.
  return !file.default_name || !next.default_name || file.time - next.time >= 3600;
}

void Browser::DrawItem(SDL_Surface* screen, int item, int x, int y, int maxwidth) const {
  const BrowserFile& file = files_[item];
  const std::string prefix = btype_ == B_Loop ? "loop-" : "scene-";
  if (const auto typed = screen_->renamer.GetText(file.filename)) {
    font->DrawTyped(screen, prefix + *typed, x, y, kLabelColour, kCursorColour, maxwidth);
  } else if (!file.name.empty()) {
    font->Draw(screen, prefix + file.name, x, y, kLabelColour, J_Start, J_Start, maxwidth);
  }
}

// Answers a copy, because the list may change in another thread as soon as the lock is released.
std::optional<BrowserFile> Browser::GetCurItem() {
  const std::lock_guard lock(browser_lock_);
  if (files_.empty()) return {};
  return files_[cur_];
}

void Browser::Select() {
  const auto file = GetCurItem();
  if (!file) return;
  if (btype_ == B_Loop) {
    app_->library->LoadLoop(file->filename);
  } else {
    app_->library->LoadScene(file->filename);
  }
}

void Browser::Rename() {
  const auto file = GetCurItem();
  if (!file) return;
  // The callback keeps the filename, as cur_ may move while the user types. It also keeps `this`,
  // so the browser must outlive the renaming. For a default name the typing starts empty.
  screen_->renamer.Start(*im_, file->filename, file->default_name ? "" : file->name,
                         [this, filename = file->filename](const std::string& newname) {
                           if (btype_ == B_Loop) {
                             app_->library->RenameLoopFile(filename, newname);
                           } else {
                             app_->library->RenameSceneFile(filename, newname);
                           }
                         });
}

// Patches.

void PatchBrowser::Setup(Gyrel& app, InputMatrix& im, GyrScreen& screen) {
  BrowserDisplay::Setup(app, im, screen);
  Listen(T_EV_PatchBrowserMoveToBank);
  Listen(T_EV_PatchBrowserMoveToBankByIndex);
}

void PatchBrowser::ReceiveEvent(Event& ev, EventProducer* from) {
  const bool debug = app_->cfg->showdebug;
  if (ev.GetType() == T_EV_PatchBrowserMoveToBank) {
    const int direction = static_cast<PatchBrowserMoveToBankEvent&>(ev).direction;
    PB_MoveTo(direction);
    if (debug) {
      std::printf("PATCH BROWSER: Received PatchBrowserMoveToBank (direction: %d)\n", direction);
    }
  } else if (ev.GetType() == T_EV_PatchBrowserMoveToBankByIndex) {
    const int index = static_cast<PatchBrowserMoveToBankByIndexEvent&>(ev).index;
    PB_MoveToIndex(index);
    if (debug) {
      std::printf("PATCH BROWSER: Received PatchBrowserMoveToBankByIndex (index: %d)\n", index);
    }
  } else {
    BrowserDisplay::ReceiveEvent(ev, from);
  }
}

int PatchBrowser::GetNumItems() const {
  return banks_.empty() ? 0 : static_cast<int>(pb_cur_->bank.items.size());
}

bool PatchBrowser::EndsGroup(int item) const { return pb_cur_->bank.items[item].division; }

void PatchBrowser::DrawItem(SDL_Surface* screen, int item, int x, int y, int maxwidth) const {
  const PatchItem& patch = pb_cur_->bank.items[item];
  char number[16];
  std::snprintf(number, sizeof(number), "%02d: ", patch.id);
  font->Draw(screen, number + patch.name, x, y, kLabelColour, J_Start, J_Start, maxwidth);
}

// Each bank remembers its own item: leave one at item 5, come back, and 5 is current again. Saving
// comes before loading, so showing the same bank again changes nothing. The caller holds
// browser_lock_.
void PatchBrowser::Show(std::list<Bank>::iterator bank) {
  if (pb_cur_ != banks_.end()) pb_cur_->cur = cur_;
  pb_cur_ = bank;
  cur_ = bank->cur;
}

void PatchBrowser::PB_Add(PatchBank bank) { Add(banks_.end(), std::move(bank)); }

void PatchBrowser::PB_AddBegin(PatchBank bank) { Add(banks_.begin(), std::move(bank)); }

void PatchBrowser::Add(std::list<Bank>::iterator before, PatchBank bank) {
  {
    const std::lock_guard lock(browser_lock_);
    // A new bank becomes the one shown. Inserting into a std::list leaves its iterators good, so
    // Show can still save cur_ through the old pb_cur_.
    Show(banks_.insert(before, Bank{std::move(bank)}));
    num_pb += 1;
  }
  SetMIDIEcho();
}

void PatchBrowser::PB_MoveTo(int direction) {
  {
    const std::lock_guard lock(browser_lock_);
    if (banks_.empty()) return;
    MarkActivity();
    // Only the sign of the direction counts, with 0 going back like -1. At either end the bank
    // stays.
    if (direction > 0 && std::next(pb_cur_) != banks_.end()) Show(std::next(pb_cur_));
    if (direction <= 0 && pb_cur_ != banks_.begin()) Show(std::prev(pb_cur_));
  }
  SetMIDIEcho();
}

void PatchBrowser::PB_MoveToIndex(int index) {
  {
    const std::lock_guard lock(browser_lock_);
    if (banks_.empty()) return;
    MarkActivity();
    // Of 3 banks, index 2 shows the third, while 3 and -1 show the first. num_pb has to keep step
    // with banks_, or std::next would run past the end.
    const bool exists = index > 0 && index < num_pb;
    Show(std::next(banks_.begin(), exists ? index : 0));
  }
  SetMIDIEcho();
}

void PatchBrowser::SetMIDIEcho() {
  // Banks may be added before Setup, when app_ is still null.
  if (!app_ || !app_->midi) return;
  int port = 0;
  const PatchItem* patch = nullptr;
  {
    const std::lock_guard lock(browser_lock_);
    if (!banks_.empty()) port = pb_cur_->bank.port;
    // Adding a bank doesn't move those already in the list, so the pointer can be used after the
    // lock is released.
    if (GetNumItems() > 0) patch = &pb_cur_->bank.items[cur_];
  }
  app_->midi->SetMIDIEcho(port, patch);
}

// Moving onto a patch already selects it; no select event is needed.
void PatchBrowser::ItemBrowsed() {
  SetMIDIEcho();
  Select();
}

void PatchBrowser::Select() {
  if (!app_->midi) return;
  const PatchBank* bank;
  const PatchItem* patch;
  {
    const std::lock_guard lock(browser_lock_);
    if (GetNumItems() == 0) return;
    bank = &pb_cur_->bank;
    patch = &bank->items[cur_];
  }
  app_->midi->SelectPatch(*bank, *patch);
}

// Loops in memory.

void LoopTray::Setup(Gyrel& app, InputMatrix& im, GyrScreen& screen) {
  BrowserDisplay::Setup(app, im, screen);
  basepos_ = static_cast<int>(screen.vsize[0] * 0.016);
  iconsize_ = static_cast<int>(screen.vsize[0] * 0.03);
  pictures_.emplace(app, screen);
  xpanded_ = xpand;
}

void LoopTray::Draw(SDL_Surface* screen) {
  const std::lock_guard lock(browser_lock_);
  const int x2 = xpos + iconsize_, y2 = ypos + iconsize_, half = iconsize_ / 2;
  const int radius = iconsize_ * 3 / 8;
  DrawBox(screen, xpos, ypos, x2, y2, kTrayColour);
  DrawOutline(screen, xpos, ypos, x2, y2, kTrayFrameColour);
  DrawDisc(screen, xpos + half, ypos + half, radius, kSelectedColour);
  DrawPie(screen, xpos + half, ypos + half, radius, 1.f / 12, kTrayColour);
  DrawCircle(screen, xpos + half, ypos + half, radius, kTrayFrameColour);

  // Made anew at each drawing and read by FindLoop, so clicks go by the places last drawn.
  PlaceLoops();
  if (!xpanded_) return;
  DrawBox(screen, xpand_x1, xpand_y1, xpand_x2, xpand_y2, kTrayColour);
  DrawBox(screen, xpand_x1 + basepos_, xpand_y1 + basepos_, xpand_x2 - basepos_,
          xpand_y2 - basepos_, kBlack);
  DrawOutline(screen, xpand_x1, xpand_y1, xpand_x2, xpand_y2, kTrayFrameColour);
  for (const Place& place : places_) DrawLoop(screen, place);
}

/// In rows, as many as there is room for; the highest slot comes first.
void LoopTray::PlaceLoops() {
  places_.clear();
  const int step = loopsize + basepos_;
  // A picture's x has to be below xend. In a tray 300 wide, with loopsize 50 and basepos_ 10, step
  // is 60 and xend 240: pictures stand at 10, 70, 130 and 190, and 250 starts a new row.
  const int xend = xpand_x2 - xpand_x1 - step, yend = xpand_y2 - xpand_y1 - step;
  int x = basepos_, y = basepos_;
  if (x >= xend) return;
  const auto map = app_->loopmgr->LockLoops();
  for (int slot = static_cast<int>(map->slots.size()) - 1; slot >= 0 && y < yend; --slot) {
    if (!map->slots[slot].loop) continue;
    places_.push_back({slot, x, y});
    x += step;
    if (x >= xend) {
      x = basepos_;
      y += step;
    }
  }
}

void LoopTray::DrawLoop(SDL_Surface* screen, const Place& place) {
  // The loop may be gone since PlaceLoops looked, so the view is asked for again.
  if (!font || !app_->loopmgr->GetLoopView(place.slot, view_)) return;
  const int x = xpand_x1 + place.x, y = xpand_y1 + place.y;
  if (!pictures_->DrawLoop(screen, place.slot, view_, kTrayLoopColours, x, y, loopsize, *font)) {
    return;
  }
  font->Draw(screen, screen_->GetPlaceName(place.slot), x, y, kLabelColour, J_Start, J_Start,
             loopsize);
}

/// The slot of the picture there, or -1.
int LoopTray::FindLoop(int x, int y) const {
  for (const Place& place : places_) {
    // Only the disc counts, not its square. With a loopsize of 50, a point 15 and 20 from the
    // centre is a hit, as 225 + 400 = 25 * 25; one 18 and 18 away gives 648 and isn't.
    const int radius = loopsize / 2;
    const int dx = x - xpand_x1 - place.x - radius, dy = y - xpand_y1 - place.y - radius;
    if (dx * dx + dy * dy <= radius * radius) return place.slot;
  }
  return -1;
}

/// The middle moves the tray, its border resizes it.
LoopTray::Drag LoopTray::StartDrag(const MouseButtonInputEvent& ev) const {
  Drag drag = {ev.button, ev.x, ev.y, xpand_x1, xpand_y1, xpand_x2, xpand_y2, {}, {}, {}, {}};
  const auto find_side = [&](int width) {
    drag.left = ev.x <= xpand_x1 + width;
    drag.right = !drag.left && ev.x >= xpand_x2 - width;
    return drag.left || drag.right;
  };
  const auto find_end = [&](int width) {
    drag.top = ev.y <= xpand_y1 + width;
    drag.bottom = !drag.top && ev.y >= xpand_y2 - width;
    return drag.top || drag.bottom;
  };
  // Near a corner both of its edges follow.
  const bool on_side = find_side(basepos_), on_end = find_end(basepos_);
  // With basepos_ 10, a press 5 from the left and 25 from the top is outside the top's 10 but
  // within 30, so left and top both follow. A press in the middle finds no edge, which MouseMotion
  // takes as moving the whole tray.
  if (on_side && !on_end) find_end(3 * basepos_);
  if (on_end && !on_side) find_side(3 * basepos_);
  return drag;
}

bool LoopTray::MouseButton(const MouseButtonInputEvent& ev) {
  int clicked;
  {
    const std::lock_guard lock(browser_lock_);
    // Letting go ends the drag wherever the pointer is by then, so this comes before the tests of
    // place.
    if (drag_ && !ev.down && ev.button == drag_->button) {
      drag_.reset();
      return true;
    }
    const auto is_inside = [&](int x1, int y1, int x2, int y2) {
      return x1 <= ev.x && ev.x <= x2 && y1 <= ev.y && ev.y <= y2;
    };
    // The unfolded tray comes before the icon: where it covers the icon, the click is the tray's.
    if (!xpanded_ || !is_inside(xpand_x1, xpand_y1, xpand_x2, xpand_y2)) {
      if (!is_inside(xpos, ypos, xpos + iconsize_, ypos + iconsize_)) return false;
      if (ev.down) xpanded_ = !xpanded_;
      return true;
    }
    if (!ev.down) return true;
    clicked = FindLoop(ev.x, ev.y);
    if (clicked < 0) drag_ = StartDrag(ev);
  }
  if (clicked < 0) return true;
  // Sent without the lock, as listeners may call back into the tray. Releases have returned above,
  // so `down` is true here.
  if (auto click = NewEvent<LoopClickedEvent>()) {
    click->button = ev.button;
    click->down = ev.down;
    click->loopid = clicked;
    app_->emg->BroadcastEventNow(std::move(click), this);
  }
  return true;
}

bool LoopTray::MouseMotion(const MouseMotionInputEvent& ev) {
  const std::lock_guard lock(browser_lock_);
  if (!drag_) return false;
  // Measured from the press, not from the last motion, so an edge held back by the limit is in
  // step again once the pointer returns.
  const int dx = ev.x - drag_->xhand, dy = ev.y - drag_->yhand, min = 2 * basepos_;
  if (!drag_->left && !drag_->top && !drag_->right && !drag_->bottom) {
    xpand_x1 = drag_->x1 + dx;
    xpand_y1 = drag_->y1 + dy;
    xpand_x2 = drag_->x2 + dx;
    xpand_y2 = drag_->y2 + dy;
  }
  // An edge moves only if the tray keeps at least min. With edges at 100 and 300 and min 20, dx
  // 150 puts the left one at 250; dx 190 would make it 310 and is ignored, so the edge stays where
  // it was.
  if (drag_->left && drag_->x1 + dx + min <= xpand_x2) xpand_x1 = drag_->x1 + dx;
  if (drag_->top && drag_->y1 + dy + min <= xpand_y2) xpand_y1 = drag_->y1 + dy;
  if (drag_->right && drag_->x2 + dx - min >= xpand_x1) xpand_x2 = drag_->x2 + dx;
  if (drag_->bottom && drag_->y2 + dy - min >= xpand_y1) xpand_y2 = drag_->y2 + dy;
  return true;
}

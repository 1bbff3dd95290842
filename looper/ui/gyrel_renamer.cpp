/*
 * Edits one item's name in place by taking key events before they reach their bindings. Start
 * stores the item and its text and adds the hook, HookEvent changes the text or ends the typing,
 * and Cancel removes the hook and then frees the item for the next Start. The lock covers the item
 * and the text, which the getters copy out.
 */
#include "looper/ui/gyrel_renamer.h"

#include <SDL/SDL_keysym.h>

#include <cstdio>
#include <utility>

#include "looper/events/gyrel_event.h"
#include "looper/ui/gyrel_sdlio.h"

namespace {

// In bytes of UTF-8, not characters.
constexpr size_t kMaxLength = 511;

bool IsPrintable(int c) { return (c > ' ' && c < 0x7f) || (c > 0xa0 && c < 0xd800); }

// For example, 0xe9 becomes 0xc3 0xa9. Three bytes are enough, as IsPrintable stops below 0xd800.
std::string ToUtf8(int c) {
  if (c < 0x80) return {static_cast<char>(c)};
  const char last = static_cast<char>(0x80 | (c & 0x3f));
  if (c < 0x800) return {static_cast<char>(0xc0 | c >> 6), last};
  return {static_cast<char>(0xe0 | c >> 12), static_cast<char>(0x80 | (c >> 6 & 0x3f)), last};
}

}  // namespace

ItemRenamer::~ItemRenamer() { Cancel(); }

void ItemRenamer::Start(InputMatrix& im, Item item, std::string oldname, Rename rename) {
  {
    const std::lock_guard lock(lock_);
    if (item_) {
      // Starting the same item again is silent and keeps what has been typed.
      if (item_ != item) std::puts("RENAME: You can only rename one item at a time.");
      return;
    }
    item_ = std::move(item);
    text_ = std::move(oldname);
    im_ = &im;
    rename_ = std::move(rename);
    typed_.reset();
  }
  SDLIO::EnableTyping(true);
  im.AddEventHook(*this);
}

void ItemRenamer::Cancel() {
  if (!GetItem()) return;
  im_->RemoveEventHook(*this);
  SDLIO::EnableTyping(false);
  // Last, since it lets the next one start.
  const std::lock_guard lock(lock_);
  item_.reset();
}

std::optional<ItemRenamer::Item> ItemRenamer::GetItem() const {
  const std::lock_guard lock(lock_);
  return item_;
}

std::optional<std::string> ItemRenamer::GetText(const Item& item) const {
  const std::lock_guard lock(lock_);
  if (item_ != item) return {};
  return text_;
}

bool ItemRenamer::HookEvent(Event& ev, EventProducer*) {
  const auto& key = static_cast<const KeyInputEvent&>(ev);
  if (key.keysym < 0 || key.keysym >= static_cast<int>(typed_.size())) return false;
  if (!key.down) {
    // A key that was already down when typing began has no bit here, so its release passes
    // through.
    const bool typed = typed_[key.keysym];
    typed_.reset(key.keysym);
    return typed;
  }
  switch (key.keysym) {
    case SDLK_RETURN:
    case SDLK_KP_ENTER: {
      // Taken out before Cancel, after which another Start may overwrite both.
      const std::string newname = text_;
      const Rename rename = std::move(rename_);
      Cancel();
      rename(newname);
      return true;
    }
    case SDLK_ESCAPE:
      Cancel();
      return true;
    default:
      typed_[key.keysym] = Type(key);
      return typed_[key.keysym];
  }
}

bool ItemRenamer::Type(const KeyInputEvent& key) {
  const std::lock_guard lock(lock_);
  if (key.keysym == SDLK_BACKSPACE) {
    // Bytes that continue a UTF-8 character go first, then its leading byte, so one key press
    // removes a whole character.
    const auto follows = [this] { return (text_.back() & 0xc0) == 0x80; };
    while (text_.size() > 1 && follows()) text_.pop_back();
    if (!text_.empty()) text_.pop_back();
    return true;
  }
  // A blank also does what it is bound to.
  const bool blank = key.keysym == SDLK_SPACE;
  if (!blank && !IsPrintable(key.unicode)) return false;
  const std::string character = blank ? " " : ToUtf8(key.unicode);
  // A character that doesn't fit whole is dropped, yet its key still counts as typed.
  if (text_.size() + character.size() <= kMaxLength) text_ += character;
  return !blank;
}

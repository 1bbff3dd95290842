// Typing a new name.
#pragma once

#include <bitset>
#include <cstdint>
#include <functional>
#include <mutex>
#include <optional>
#include <string>
#include <variant>

#include "looper/ui/gyrel_bindings.h"

struct KeyInputEvent;

/// Takes the keyboard while a new name is typed, for one item at a time.
class ItemRenamer : public EventHook {
 public:
  /// A loop in memory by its serial, or a file by its path.
  using Item = std::variant<uint64_t, std::string>;
  using Rename = std::function<void(const std::string& newname)>;

  ~ItemRenamer() override;

  /// Return ends it and calls `rename`, in the thread of the keyboard; Escape ends it, too. Prints
  /// a message when another name is being typed. In the dispatch thread.
  void Start(InputMatrix& im, Item item, std::string oldname, Rename rename);
  /// With no lock held.
  void Cancel();

  /// What is being renamed.
  std::optional<Item> GetItem() const;
  /// The text so far, if this is the item.
  std::optional<std::string> GetText(const Item& item) const;

  bool HookEvent(Event& ev, EventProducer* from) override;

 private:
  bool Type(const KeyInputEvent& key);

  InputMatrix* im_ = nullptr;
  Rename rename_;
  std::bitset<512> typed_;  ///< keys that are down and wrote something: their release is ours, too

  mutable std::mutex lock_;  ///< guards those below
  std::optional<Item> item_;
  std::string text_;
};

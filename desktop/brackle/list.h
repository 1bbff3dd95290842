/*
 * Wraps std::vector for the manager's collections, with int indices that at checks before item,
 * remove and move_to_start use them. Iteration from outside is read-only.
 */
#pragma once

#include <X11/Xlib.h>

#include <algorithm>
#include <cassert>
#include <new>
#include <utility>
#include <vector>

/// A growable array. A wrong index and missing memory end the program.
template <typename Item>
class List {
 public:
  void append(Item item) {
    try {
      items_.push_back(std::move(item));
    } catch (const std::bad_alloc&) {
      assert(!"m_items");
    }
  }
  // Erasing destroys the item: a ClientList loses just a pointer, while a list of unique_ptr ends
  // the object itself.
  void remove(int index) { items_.erase(at(index)); }
  Item& item(int index) { return *at(index); }
  /// The items before it move up by one.
  void move_to_start(int index) {
    // For a, b, c, d and index 2, the rotation gives c, a, b, d.
    const auto moved = at(index);
    std::rotate(items_.begin(), moved, moved + 1);
  }

  int count() const { return static_cast<int>(items_.size()); }
  const Item* data() const { return items_.data(); }
  auto begin() const { return items_.begin(); }
  auto end() const { return items_.end(); }
  auto rbegin() const { return items_.rbegin(); }
  auto rend() const { return items_.rend(); }

 private:
  auto at(int index) {
    [[maybe_unused]] const int m_count = count();
    assert(index >= 0 && index < m_count);
    return items_.begin() + index;
  }

  std::vector<Item> items_;
};

class Client;
using ClientList = List<Client*>;
using RectangleList = List<XRectangle>;

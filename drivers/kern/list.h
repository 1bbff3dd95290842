// Lists whose links lie in the objects themselves: nothing is allocated.
#pragma once

namespace kern {

/// A member of what can stand in a list, once for each list at the same time.
struct Link {
  Link* next = nullptr;
  Link* previous = nullptr;
  bool is_linked() const { return next != nullptr; }
  /// Out of its list.
  void unlink() {
    previous->next = next;
    next->previous = previous;
    next = previous = nullptr;
  }
};

/// A list of T, linked by its member `LINK`. It must stay where it is, and not be copied.
template <typename T, Link T::*LINK>
class List {
 public:
  class Iterator {
   public:
    explicit Iterator(Link* link) : link_(link) {}
    T& operator*() const { return owner(link_); }
    Iterator& operator++() {
      link_ = link_->next;
      return *this;
    }
    bool operator==(const Iterator&) const = default;

   private:
    Link* link_;
  };

  /// Also empties it, whatever it held: memory from the allocator begins as a list with this.
  void clear() { ends_.next = ends_.previous = &ends_; }

  bool empty() const { return ends_.next == &ends_; }
  T& front() { return owner(ends_.next); }
  void push_front(T& item) { insert(item, &ends_, ends_.next); }
  void push_back(T& item) { insert(item, ends_.previous, &ends_); }
  T& pop_front() {
    T& item = front();
    (item.*LINK).unlink();
    return item;
  }
  /// An item may be unlinked while it is visited only after its successor was looked up.
  Iterator begin() { return Iterator(ends_.next); }
  Iterator end() { return Iterator(&ends_); }

 private:
  static T& owner(Link* link) {
    const auto offset = reinterpret_cast<char*>(&(reinterpret_cast<T*>(PROBE)->*LINK)) -
                        reinterpret_cast<char*>(PROBE);
    return *reinterpret_cast<T*>(reinterpret_cast<char*>(link) - offset);
  }
  static void insert(T& item, Link* before, Link* after) {
    Link& link = item.*LINK;
    link.previous = before;
    link.next = after;
    before->next = after->previous = &link;
  }
  static constexpr unsigned long PROBE = 4096;  // no object lies there, and none is read

  Link ends_;
};

}  // namespace kern

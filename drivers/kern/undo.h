// Gives back what was taken when a later step fails.
#pragma once

namespace kern {

/// Calls a function at the end of its block, unless `keep` was called. Several of them run in
/// reverse order.
template <typename Function>
class Undo {
 public:
  explicit Undo(Function function) : function_(function) {}
  ~Undo() {
    if (armed_) function_();
  }
  Undo(const Undo&) = delete;
  Undo& operator=(const Undo&) = delete;
  void keep() { armed_ = false; }

 private:
  Function function_;
  bool armed_ = true;
};

/// For the end of a bring-up that has succeeded.
template <typename... Undos>
void keep_all(Undos&... undos) {
  (undos.keep(), ...);
}

}  // namespace kern

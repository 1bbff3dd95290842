#pragma once

/// The program's modes, as the user goes from one to another.
enum Mode { LIBRARIAN = 1, EDITOR, QUIT };

/// What a mode shows on the console, and what keys do there.
class Screen {
 public:
  virtual ~Screen() = default;
  virtual void Enter() = 0;
  virtual void Leave() = 0;
  virtual void Draw() = 0;
  /// Answers the mode that the user asks for.
  virtual Mode Press(int key) = 0;
};

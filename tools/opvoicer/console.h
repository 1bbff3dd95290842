// The terminal: keys, colours, messages and questions.
#pragma once

#include <signal.h>

#include <optional>
#include <span>
#include <string>

#include "tools/common/keys.h"

/// The user wants to leave. Every key is this one when the program is ending, so that whatever
/// waits for keys comes to its end.
constexpr int QUIT_KEY = META + 'q';

/// Pairs of colours, named by what they are for.
enum Color {
  NOTICE = 1,
  LABEL,
  TEXT,
  IN_BLOCK,
  UNDER_CURSOR,
  MARKING,
  OPERATOR_ON,
  OPERATOR_OFF,
};

/// For messages: of a long path only the end.
std::string ShortPath(const std::string& path);

/// A page of 80 x 24 characters. A smaller terminal shows its upper left part; nothing on it is
/// lost when the terminal changes its size. Whatever ends the program, the terminal is as it was
/// before.
class Console {
 public:
  Console() = default;
  ~Console() { End(); }
  Console(const Console&) = delete;
  Console& operator=(const Console&) = delete;

  /// False when this terminal can't do it.
  bool Start();
  /// Gives the terminal back.
  void End();
  /// The program shall end, by a signal or since the terminal is gone. No signal interrupts it on
  /// its way.
  bool IsEnding() const;

  void Clear();
  /// Where the next text begins.
  void MoveTo(int row, int column);
  /// Where messages begin, in their colour.
  void MoveToMessageLine() {
    MoveTo(MESSAGE_ROW, 2);
    SetColor(TEXT);
  }
  void SetColor(Color color);
  /// At most 511 bytes.
  [[gnu::format(printf, 2, 3)]] void Print(const char* format, ...);
  void Symbol(chtype symbol);
  /// A voice's name. Bytes that are no printable characters show as some that say so.
  void Name(std::span<const uint8_t> name);

  /// Shows this on the message line when it next waits for a key, and only until that comes.
  [[gnu::format(printf, 2, 3)]] void Message(const char* format, ...);
  void Bell() { beep(); }

  /// Shows the page and waits for a key, as `read_key` names it.
  int Key();
  void PressAnyKey();
  /// Asks for a file's name, however long. Nothing when the user cancels the question or gives an
  /// empty one.
  std::optional<std::string> AskFileName(const char* title);

 private:
  static constexpr int ROWS = 24, COLUMNS = 80;
  static constexpr int MESSAGE_ROW = 20, MESSAGE_WIDTH = 54;  // the editor's diagram is beside it

  void Show();

  SCREEN* terminal_ = nullptr;
  WINDOW* page_ = nullptr;
  sigset_t waiting_mask_;  ///< of the signals that are blocked while `Key` waits
  std::string message_;
};

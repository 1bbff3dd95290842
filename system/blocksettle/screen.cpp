/*
 * Draws the device on the terminal through ncurses. `mark` just notes a block's state, and `draw`
 * paints the whole picture at most once per interval, while messages appear at once in the bottom
 * line. Signals are held back so that none breaks into a drawing: `attend` and `wait_for_key` look
 * for those that end the program, and stop and resize are dealt with before output. The
 * constructor sets the terminal up for the other methods, and the destructor takes that back.
 */
#include "system/blocksettle/screen.h"

#include <curses.h>
#include <poll.h>
#include <sys/ioctl.h>
#include <sys/signalfd.h>
#include <unistd.h>

#include <algorithm>
#include <clocale>
#include <cstdio>

#include "system/blocksettle/failure.h"

namespace {

// At 15 lines the map still gets 8, frame included, above a box of 6 and the message line.
constexpr int LEAST_LINES = 15, LEAST_COLUMNS = 80;
constexpr int BOX_LINES = 6;
constexpr std::chrono::milliseconds DRAW_INTERVAL(40);  // nobody sees more

struct Look {
  char character;  ///< 0: ncurses' solid block
  // Null for the marks that the legend leaves out.
  const char* name;
  short colour;
  attr_t attributes;
};
/// In the order of Mark.
constexpr Look LOOKS[] = {
    {'R', nullptr, COLOR_GREEN, A_BOLD},
    {'W', nullptr, COLOR_RED, A_BOLD},
    {'S', " Superblock", COLOR_CYAN, A_BOLD},
    {'M', " Bitmap ", COLOR_CYAN, A_NORMAL},
    {'I', " Inode block ", COLOR_MAGENTA, A_NORMAL},
    {'B', " Bad block", COLOR_RED, A_NORMAL},
    {0, " Data block", COLOR_YELLOW, A_NORMAL},
    {'.', " Free block", COLOR_WHITE, A_DIM},
};

/// Leaves a signal's action as it was.
class ActionKeeper {
 public:
  // Without a new action, sigaction only reports the present one.
  explicit ActionKeeper(int signal) : signal_(signal) { sigaction(signal, nullptr, &action_); }
  ~ActionKeeper() { sigaction(signal_, &action_, nullptr); }

 private:
  const int signal_;
  struct sigaction action_;
};

void draw_mark(int line, int column, Mark mark) {
  const int number = static_cast<int>(mark);
  const Look& look = LOOKS[number];
  // ACS_BLOCK has its value only after `initscr`, so the constant table holds 0 in its place.
  const chtype character = look.character ? look.character : ACS_BLOCK;
  mvaddch(line, column, character | look.attributes | COLOR_PAIR(number + 1));
}

void draw_box(int top, int left, int lines, int columns, const std::string& title) {
  const int bottom = top + lines - 1, right = left + columns - 1;
  // The edges run over the full length, and the corners then replace their ends. The title covers
  // part of the top edge.
  mvhline(top, left, ACS_HLINE, columns);
  mvhline(bottom, left, ACS_HLINE, columns);
  mvvline(top, left, ACS_VLINE, lines);
  mvvline(top, right, ACS_VLINE, lines);
  mvaddch(top, left, ACS_ULCORNER);
  mvaddch(top, right, ACS_URCORNER);
  mvaddch(bottom, left, ACS_LLCORNER);
  mvaddch(bottom, right, ACS_LRCORNER);
  mvaddstr(top, left + 2, title.c_str());
}

void draw_legend(int top, int left, int columns) {
  draw_box(top, left, BOX_LINES, columns, " Legend ");
  int entry = 0;
  for (const Mark mark :
       {Mark::SUPER_BLOCK, Mark::BITMAP, Mark::INODES, Mark::BAD, Mark::DATA, Mark::FREE}) {
    // Four entries fit between the edges. Entry 4 starts again on the first line, half a box
    // further right.
    const int line = top + 1 + entry % 4, column = left + 2 + entry / 4 * (columns / 2);
    draw_mark(line, column, mark);
    addstr(LOOKS[static_cast<int>(mark)].name);
    ++entry;
  }
}

void show_greeting() {
  const std::string text = has_colors() ? " starting in Colour " : "starting in Monochrome";
  // Centres the text on 80 columns: 20 characters start at 30, 22 at 29.
  const int column = has_colors() ? 30 : 29;
  const std::string blank(text.size(), ' ');
  attron(A_REVERSE);
  mvaddstr(5, column, blank.c_str());
  mvaddstr(6, column, text.c_str());
  mvaddstr(7, column, blank.c_str());
  attroff(A_REVERSE);
  refresh();
  napms(1000);
}

}  // namespace

Screen::Screen(int blocks, Signals& signals) : signals_(signals), marks_(blocks, Mark::FREE) {
  std::signal(SIGINT, SIG_IGN);
  signals.hold();
  // Once blocked, these signals stay pending until `handle_terminal_signals` lets them through
  // between two drawings.
  sigemptyset(&terminal_signals_);
  for (const int signal : {SIGTSTP, SIGWINCH}) sigaddset(&terminal_signals_, signal);
  sigprocmask(SIG_BLOCK, &terminal_signals_, nullptr);

  std::setlocale(LC_CTYPE, "");
  {
    // ncurses has handlers of its own, one of which would end the program in the midst of its work.
    const ActionKeeper term(SIGTERM), stop(SIGTSTP), resize(SIGWINCH);
    initscr();
  }
  if (LINES < LEAST_LINES || COLS < LEAST_COLUMNS) {
    // The destructor doesn't run when the constructor throws, so the terminal is restored here.
    endwin();
    throw Failure{COLS < LEAST_COLUMNS ? "Need at least 80-columns display to work"
                                       : "Need at least 15-lines display to work"};
  }
  if (has_colors()) {
    start_color();
    // Pair 0 is the terminal's default, so a mark's pair is its number plus 1, as `draw_mark`
    // expects.
    for (short pair = 1; const Look& look : LOOKS) init_pair(pair++, look.colour, COLOR_BLACK);
  }
  curs_set(0);
  cbreak();
  noecho();
  show_greeting();
  draw_all();
}

Screen::~Screen() {
  progress("");  // on terminals with a single screen the shell goes on in this line
  endwin();
  for (const std::string& line : warnings_) std::puts(line.c_str());
}

void Screen::progress(const std::string& line) {
  status_ = line;
  handle_terminal_signals();
  draw_status();
  refresh();
}

void Screen::warn(const std::string& line) {
  warnings_.push_back(line);
  progress(line);
}

void Screen::table(const std::string& title, const std::vector<std::string>& lines) {
  title_ = title;
  table_ = lines;
  draw_all();
}

void Screen::draw() {
  // A call that comes too early does nothing; `marks_` keeps the changes for the next drawing.
  if (std::chrono::steady_clock::now() >= next_draw_) draw_all();
}

void Screen::draw_all() {
  next_draw_ = std::chrono::steady_clock::now() + DRAW_INTERVAL;
  // Has to come before the size is used, as it may change LINES and COLS.
  handle_terminal_signals();
  erase();
  if (LINES >= LEAST_LINES && COLS >= LEAST_COLUMNS) {
    // On 24 lines of 80 columns the map gets 17 lines, the table 38 columns and the legend 42.
    const int top = LINES - 1 - BOX_LINES, middle = COLS / 2 - 2;
    const int blocks_per_cell = draw_map(top, COLS);
    draw_table(top, middle, blocks_per_cell);
    draw_legend(top, middle, COLS - middle);
  }
  draw_status();
  refresh();
}

void Screen::attend() {
  // The exception destroys the Screen on its way to `main`, so the terminal is in order before the
  // signal takes effect.
  if (signals_.is_waiting()) throw Interrupted();
}

void Screen::wait_for_key() {
  status_ = "Press any key to quit";
  sigset_t signals;
  sigorset(&signals, &signals_.set(), &terminal_signals_);
  // Blocked signals don't interrupt `poll`, but they make this descriptor readable. It is never
  // read, so they stay pending for `draw_all` and `is_waiting` to find.
  const int signal_source = signalfd(-1, &signals, SFD_CLOEXEC);
  pollfd sources[] = {{STDIN_FILENO, POLLIN, 0}, {signal_source, POLLIN, 0}};
  flushinp();
  // A stop or resize signal only leads to another drawing. A key, the end of the input or a held
  // signal ends the loop.
  do {
    draw_all();
  } while (poll(sources, 2, -1) < 0 || (sources[0].revents == 0 && !signals_.is_waiting()));
  // Keeps the pressed key from reaching the shell.
  flushinp();
  close(signal_source);
}

void Screen::handle_terminal_signals() {
  sigset_t waiting;
  sigpending(&waiting);
  sigandset(&waiting, &waiting, &terminal_signals_);
  if (sigisemptyset(&waiting)) return;
  // Whoever stops the program gets a normal terminal back; the next refresh returns to the
  // picture.
  if (sigismember(&waiting, SIGTSTP)) endwin();
  sigprocmask(SIG_UNBLOCK, &terminal_signals_, nullptr);  // here the program stops
  sigprocmask(SIG_BLOCK, &terminal_signals_, nullptr);
  // The constructor took ncurses' resize handler away, so the size is asked for here. A size of 0
  // means unknown, and the old one stays.
  winsize size;
  if (ioctl(STDOUT_FILENO, TIOCGWINSZ, &size) == 0 && size.ws_row > 0 && size.ws_col > 0)
    resize_term(size.ws_row, size.ws_col);
  // Something else may have written on the terminal meanwhile, so the next refresh paints all of
  // it.
  clearok(curscr, true);
}

void Screen::draw_status() const {
  move(LINES - 1, 0);
  clrtoeol();
  // One less than the width, so that the terminal's last cell stays empty.
  addnstr(status_.c_str(), COLS - 1);
}

int Screen::draw_map(int lines, int columns) const {
  draw_box(0, 0, lines, columns, "");
  const int blocks = static_cast<int>(marks_.size()), width = columns - 2;
  const int most_cells = width * (lines - 2);
  // Rounded up so that the cells suffice: 20000 blocks on 1170 cells make 18 each. That fills 1111
  // cells, the last of which also takes the 2 blocks left over.
  const int blocks_per_cell = std::max((blocks + most_cells - 1) / most_cells, 1);
  const int cells = blocks / blocks_per_cell;
  for (int cell = 0; cell < cells; ++cell) {
    const auto begin = marks_.begin() + cell * blocks_per_cell;
    const auto end = cell + 1 < cells ? begin + blocks_per_cell : marks_.end();
    // The lowest mark wins, so a single block being read shows up among many data blocks.
    draw_mark(1 + cell / width, 1 + cell % width, *std::min_element(begin, end));
  }
  return blocks_per_cell;
}

void Screen::draw_table(int top, int columns, int blocks_per_cell) const {
  draw_box(top, 0, BOX_LINES, columns, title_);
  for (int line = top; const std::string& text : table_) mvaddstr(++line, 1, text.c_str());
  mvaddstr(
      top + BOX_LINES - 1, 2,
      text_of("%6d block%s in each screen cell", blocks_per_cell, blocks_per_cell == 1 ? "" : "s")
          .c_str());
}

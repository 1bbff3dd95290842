// Plays MNG animations on the Linux framebuffer, over what it shows: moving pictures while the
// computer starts.

#include <arpa/inet.h>
#include <fcntl.h>
#include <getopt.h>
#include <malloc.h>
#include <sys/ioctl.h>
#include <sys/time.h>
#include <termios.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <fstream>
#include <iterator>
#include <memory>
#include <new>
#include <string>

#include "desktop/splashreel/screen.h"
#include "libmng.h"  // after <cstdio>, which it needs

namespace {

// The text is itself the format for `fprintf`, with the program's name as its one argument, so a
// percent sign in it would have to be doubled.
constexpr char USAGE[] =
    "\nusage: %s [ -x <val> ] [ -y <val> ] [ -a <val> ] [-b] [-v] [-s] [file.mng [file.mng "
    "[...]]]\n"
    "\n\t-x: x coordinate\n\t-y: y coordinate\n\t-a, --alpha: default alpha channel 1..100\n"
    "\t-v, --verbose: verbose mode\n\t-b, --buffered: buffered mode\n"
    "\t-s, --signal: wait for SIGUSR1 between animations\n"
    "\t-p, --position: dynamically select position\n\t-V, --version: show version and exit\n"
    "\t-?, -h, --help: print this help.\n"
    "\t-S --start-console: only output animation on console it was started on.\n"
    "       -c: start output animation on specified console.\n\n";
constexpr char VERSION[] = "Splashreel 0.5.1\n";

// Each long name maps to the letter of its short form, so both meet in one `switch`. The empty
// entry at the end tells `getopt_long` where the table stops.
constexpr option OPTIONS[] = {{"alpha", required_argument, nullptr, 'a'},
                              {"buffered", no_argument, nullptr, 'b'},
                              {"verbose", no_argument, nullptr, 'v'},
                              {"signal", no_argument, nullptr, 's'},
                              {"delta", required_argument, nullptr, 'd'},
                              {"lhowlong", required_argument, nullptr, 'l'},
                              {"txdelta", required_argument, nullptr, 't'},
                              {"zydelta", required_argument, nullptr, 'z'},
                              {"start-console", no_argument, nullptr, 'S'},
                              {"console", required_argument, nullptr, 'c'},
                              {"version", no_argument, nullptr, 'V'},
                              {"help", no_argument, nullptr, 'h'},
                              {}};

struct Settings {
  // The place of the picture's upper left corner in pixels, which may lie outside the screen, and
  // the opacity in percent.
  int x = 15, y = 15, opacity = 100;
  int fade_step = 0, frames = -1;  ///< before the fade; -1: it never fades
  // Pixels that the picture moves after each frame; negative ones go left or up.
  int x_step = 0, y_step = 0;
  bool buffered = false, verbose = false, waits_for_signal = false;
  int console = -1;  ///< the only one to draw on, from 0; -1: any
};

// SIGTERM sets the first, which ends the whole program; SIGINT sets the second, which ends only
// the present file and is reset before the next one. Handlers write them while the loops read
// them, hence the type.
volatile std::sig_atomic_t must_stop = 0, must_fade = 0;
volatile std::sig_atomic_t is_decoding = 0;  ///< libmng works on the next frame
/// Seconds for that frame, once a signal has come. They are the processor's: on a busy machine a
/// good picture may wait for its turn.
constexpr int PATIENCE = 1;

/// The most memory that one film may take. A damaged file would take all of it.
constexpr size_t LARGEST_FILM = 1 << 28;
// `play` sets it to 0 before libmng allocates anything. `process_header` adds canvas and
// background to it, which don't come from `allocate`.
size_t memory = 0;  ///< what the present film takes; libmng's allocations don't name their player

// Open for as long as the program runs, as `foreground_console` asks it again for every picture
// when only one console is wanted.
int terminal = -1;

[[noreturn]] void fail(const char* message) {
  std::fputs(message, stderr);
  std::exit(1);
}

/// Sends SIGPROF after that much work; 0: never.
void set_alarm(int seconds) {
  // The interval comes first and is zero, so the alarm rings once. A value of zero turns off one
  // that is still running.
  const itimerval time = {{}, {seconds, 0}};
  setitimer(ITIMER_PROF, &time, nullptr);
}

/// While one lives, the alarm waits: what `Player::restore` needs is being changed.
class AlarmHeld {
 public:
  // Two of them must not be nested: the end of the inner one would already let the signal through.
  // One that comes in the meantime stays pending and is delivered at the end.
  AlarmHeld() { set(SIG_BLOCK); }
  ~AlarmHeld() { set(SIG_UNBLOCK); }
  AlarmHeld(const AlarmHeld&) = delete;
  AlarmHeld& operator=(const AlarmHeld&) = delete;

 private:
  static void set(int how) {
    sigset_t signals;
    sigemptyset(&signals);
    sigaddset(&signals, SIGPROF);
    sigprocmask(how, &signals, nullptr);
  }
};

/// The library counts the bytes of a picture with 32 bits. `chunk` is a type and its data.
bool is_countable(const uint8_t* chunk, size_t size) {
  // For example, 16384 x 16384 is exactly 2^28 pixels and passes, while 32768 x 32768 is 2^30 and
  // doesn't. The product is taken in 64 bits, where two 32-bit sides can't overflow.
  constexpr struct {
    const char* type;
    size_t place;  ///< of width and height
  } PICTURES[] = {{"IHDR", 4}, {"JHDR", 4}, {"BASI", 4}, {"DHDR", 8}};
  for (const auto& [type, place] : PICTURES) {
    // The size is compared first, so neither the type nor the sides are read beyond the data.
    if (size < place + 8 || std::memcmp(chunk, type, 4) != 0) continue;
    uint32_t sides[2];
    // The sides may stand at any address, so they are copied out; the file has them with the high
    // byte first.
    std::memcpy(sides, chunk + place, sizeof sides);
    return uint64_t{ntohl(sides[0])} * ntohl(sides[1]) <= LARGEST_FILM;
  }
  // Other chunks, and pieces too short to hold the sides, are left for libmng to judge.
  return true;
}

// The kernel takes the request from the byte and returns the console as the result of the call,
// counted from 0 as in `Settings::console`. A failure gives -1.
int foreground_console() {
  constexpr char FOREGROUND = 12;
  char request = FOREGROUND;
  return ioctl(terminal, TIOCLINUX, &request);
}

/// One file after the other on the screen.
class Player {
 public:
  Player(Screen& screen, const Settings& settings) : screen_(screen), settings_(settings) {}

  /// False after saying why, when something is wrong with it.
  bool play(const char* file);
  /// Before the next file: nothing of this one is left to draw.
  void clear() { canvas_.clear(); }
  /// Puts back what the pictures cover.
  void restore();

 private:
  // `play` hands `this` to `mng_initialize` as the user data, and each callback that needs the
  // player gets it back here.
  static Player& of(mng_handle handle) { return *static_cast<Player*>(mng_get_userdata(handle)); }

  // What libmng calls.
  static mng_ptr allocate(mng_size_t size) {
    // Comparing with what is left can't overflow. The inner `min` is needed because
    // `process_header` can lift `memory` above the limit; without it the difference would wrap to
    // a huge number.
    if (size > LARGEST_FILM - std::min(memory, LARGEST_FILM)) return nullptr;
    const mng_ptr pointer = std::calloc(1, size);
    // The usable size may be more than was asked for, and is 0 for null, so a failed allocation
    // adds nothing.
    memory += malloc_usable_size(pointer);
    return pointer;
  }
  /// The size that libmng names here is often another one.
  static void release(mng_ptr pointer, mng_size_t) {
    // The same measure as in `allocate`, so the sum comes out even. It has to be taken before the
    // block is freed.
    memory -= malloc_usable_size(pointer);
    std::free(pointer);
  }
  static mng_bool open(mng_handle handle) { return of(handle).open_file(); }
  static mng_bool close(mng_handle handle) {
    of(handle).stream_.close();
    of(handle).content_.clear();
    return MNG_TRUE;
  }
  static mng_bool read(mng_handle handle, mng_ptr out, mng_uint32 wanted, mng_uint32p count);
  static mng_uint32 ticks(mng_handle) {
    // The cast keeps the low 32 bits, so the count wraps after some 49 days. Unsigned differences
    // across the wrap still come out right.
    timeval now;
    gettimeofday(&now, nullptr);
    return static_cast<mng_uint32>(now.tv_sec * 1000 + now.tv_usec / 1000);
  }
  static mng_bool set_timer(mng_handle handle, mng_uint32 milliseconds) {
    // Nothing sleeps here: the loop in `play` waits once the decoder has returned.
    of(handle).delay_ = milliseconds;
    return MNG_TRUE;
  }
  static mng_bool process_header(mng_handle handle, mng_uint32 width, mng_uint32 height);
  // libmng writes its pixels straight into the canvas, which `process_header` has sized before.
  static mng_ptr get_row(mng_handle handle, mng_uint32 row) {
    return of(handle).canvas_.row(static_cast<int>(row));
  }
  static mng_bool refresh(mng_handle handle, mng_uint32, mng_uint32, mng_uint32, mng_uint32);
  static mng_bool report(mng_handle handle, mng_int32 code, mng_int8 severity, mng_chunkid chunk,
                         mng_uint32 sequence, mng_int32 extra_1, mng_int32 extra_2, mng_pchar text);

  /// One step of libmng, which may never come back from a damaged picture.
  mng_retcode decode(mng_retcode (*step)(mng_handle), mng_handle handle);
  bool is_shown() const {
    return settings_.console < 0 || foreground_console() == settings_.console;
  }
  mng_bool open_file();
  void wait_for_frame();
  /// Moves, and fades when it is time. False when nothing is left to see.
  bool advance();

  Screen& screen_;
  const Settings settings_;
  const char* file_ = nullptr;
  std::ifstream stream_;
  std::string content_;  ///< in buffered mode
  // How much of `content_` has been handed out; never more than its size.
  size_t read_ = 0;
  Canvas canvas_;
  mng_uint32 delay_ = 0;
  // These start from the settings for each file, and `advance` changes them from frame to frame.
  int x_ = 0, y_ = 0, opacity_ = 0, frames_ = 0;
};

// An open `stream_` is the sign for `read` to take the bytes from the file; a closed one sends it
// to `content_`. So buffering closes the stream only after everything has been copied, and when
// memory runs out the stream stays open and goes back to its start.
mng_bool Player::open_file() {
  stream_ = std::ifstream(file_, std::ios::binary);
  if (stream_.peek() == std::ifstream::traits_type::eof()) {  // a folder opens, too
    std::fprintf(stderr, "unable to open '%s'\n", file_);
    return MNG_FALSE;
  }
  if (settings_.buffered) {
    try {
      content_.assign(std::istreambuf_iterator<char>(stream_), {});
      read_ = 0;
      stream_.close();
    } catch (const std::bad_alloc&) {
      std::fputs("Reverted to non buffered mode.", stderr);
      content_.clear();
      stream_.clear();
      stream_.seekg(0);
    }
  }
  return MNG_TRUE;
}

mng_bool Player::read(mng_handle handle, mng_ptr out, mng_uint32 wanted, mng_uint32p count) {
  Player& player = of(handle);
  // Near the end both ways deliver fewer bytes than wanted, and `count` tells libmng how many.
  if (player.stream_.is_open()) {
    player.stream_.read(static_cast<char*>(out), wanted);
    *count = static_cast<mng_uint32>(player.stream_.gcount());
  } else {
    *count = static_cast<mng_uint32>(
        player.content_.copy(static_cast<char*>(out), wanted, player.read_));
    player.read_ += *count;
  }
  // After a chunk's length, it asks for all the rest of it at once.
  return is_countable(static_cast<const uint8_t*>(out), *count) ? MNG_TRUE : MNG_FALSE;
}

mng_bool Player::process_header(mng_handle handle, mng_uint32 width, mng_uint32 height) {
  constexpr uint64_t PIXEL = 8;  // of the canvas and the background
  // Dividing the limit avoids an overflow, and the zero check must come first. The limit is 2^25
  // pixels: with a height of 10000 the width may be at most 3355.
  if (width == 0 || height == 0 || width > LARGEST_FILM / PIXEL / height) return MNG_FALSE;
  const AlarmHeld held;
  // Counted before the memory is taken, so that what `allocate` still grants is smaller by this
  // much.
  memory += PIXEL * width * height;
  // This also forgets the background, so the next `refresh` saves one of the new size.
  // `Screen::draw` finds its way in the background by the canvas's width, so the two must agree.
  of(handle).restore();  // the last file's rectangle has another size
  Canvas& canvas = of(handle).canvas_;
  canvas.width = static_cast<int>(width);
  canvas.height = static_cast<int>(height);
  try {
    canvas.pixels.assign(size_t{4} * width * height, 0);
  } catch (const std::bad_alloc&) {
    fail("could not allocate copy buffer.\n");
  }
  // The byte order of `Canvas`: blue, green, red, alpha.
  mng_set_canvasstyle(handle, MNG_CANVAS_BGRA8);
  return MNG_TRUE;
}

// libmng names the part that changed, but the whole canvas is drawn: place and opacity may differ
// from those of the last frame.
mng_bool Player::refresh(mng_handle handle, mng_uint32, mng_uint32, mng_uint32, mng_uint32) {
  Player& player = of(handle);
  Canvas& canvas = player.canvas_;
  if (!player.is_shown()) return MNG_TRUE;
  if (!player.screen_.has_saved()) {
    // `save` first fills the background with black. An alarm before the copy was complete would
    // put that black on the screen.
    const AlarmHeld held;
    try {
      player.screen_.save(player.x_, player.y_, canvas.width, canvas.height);
    } catch (const std::bad_alloc&) {
      fail("could not allocate background buffer.\n");
    }
  }
  player.screen_.draw(canvas, player.x_, player.y_, player.opacity_);
  // Nothing of this frame stays in the canvas for the next one.
  canvas.clear();
  return MNG_TRUE;
}

mng_bool Player::report(mng_handle handle, mng_int32 code, mng_int8, mng_chunkid chunk, mng_uint32,
                        mng_int32, mng_int32, mng_pchar text) {
  // The chunk's four letters are packed into one number, the first in the highest byte: 0x49484452
  // becomes "IHDR".
  const char name[] = {static_cast<char>(chunk >> 24), static_cast<char>(chunk >> 16),
                       static_cast<char>(chunk >> 8), static_cast<char>(chunk), 0};
  std::fprintf(stderr, "error playing '%s' chunk %s (%d):\n%s\n", of(handle).file_, name, code,
               text ? text : "");
  return MNG_FALSE;
}

// The alarm's handler comes here too. Without a saved background, `Screen::restore` does nothing.
void Player::restore() {
  if (is_shown()) screen_.restore();
  screen_.forget();  // another console has other things there
}

void Player::wait_for_frame() {
  // A delay of 1250 becomes 1 second and 250,000,000 nanoseconds.
  const timespec time{delay_ / 1000, static_cast<long>(delay_ % 1000) * 1'000'000};
  // From here on, a delay above 0 means that the next step has asked for a new one.
  delay_ = 0;
  nanosleep(&time, nullptr);  // a signal may want something else
}

bool Player::advance() {
  x_ += settings_.x_step;
  y_ += settings_.y_step;
  // Counts down to 1 and stays there, so the fade goes on once it has begun. With 3, the first
  // call leaves 2 and the second reaches 1 and starts it. A negative number never changes.
  if (frames_ > 1) --frames_;
  if (!must_fade && frames_ != 0 && frames_ != 1) return true;
  if (settings_.fade_step == 0) {
    restore();
    return false;
  }
  // The answer is whether it was visible before this step. With steps of 30 the opacity goes 100,
  // 70, 40, 10, 0, and the frame at 0 must still be drawn, as it puts the background over the last
  // faint picture. Only the call after it returns false.
  const bool was_visible = opacity_ > 0;
  opacity_ = std::max(0, opacity_ - settings_.fade_step);
  return was_visible;
}

mng_retcode Player::decode(mng_retcode (*step)(mng_handle), mng_handle handle) {
  // Set before the flags are tested. A signal that came earlier is seen by the test, and a later
  // one finds this set and starts the alarm itself.
  is_decoding = 1;
  if (must_stop || must_fade) set_alarm(PATIENCE);
  const mng_retcode result = step(handle);
  // Cleared before the alarm is turned off; in the other order, a signal in between could start an
  // alarm that nobody stops.
  is_decoding = 0;
  set_alarm(0);
  return result;
}

bool Player::play(const char* file) {
  file_ = file;
  x_ = settings_.x;
  y_ = settings_.y;
  opacity_ = settings_.opacity;
  frames_ = settings_.frames;
  delay_ = 0;
  // Must come before `mng_initialize`, which already allocates.
  memory = 0;
  // The handle is cleaned up on every return. The lambda is there because `mng_cleanup` wants the
  // address of a handle.
  const std::unique_ptr<mng_data_struct, void (*)(mng_handle)> handle(
      mng_initialize(this, allocate, release, nullptr),
      [](mng_handle used) { mng_cleanup(&used); });
  if (!handle) fail("could not initialize libmng.\n");
  mng_setcb_errorproc(handle.get(), report);
  mng_setcb_openstream(handle.get(), open);
  mng_setcb_closestream(handle.get(), close);
  mng_setcb_readdata(handle.get(), read);
  mng_setcb_gettickcount(handle.get(), ticks);
  mng_setcb_settimer(handle.get(), set_timer);
  mng_setcb_processheader(handle.get(), process_header);
  mng_setcb_getcanvasline(handle.get(), get_row);
  mng_setcb_refresh(handle.get(), refresh);

  // This one call opens the file, reads the header and goes on until libmng wants a pause or is
  // done. Each later step draws one more frame.
  mng_retcode result = decode(mng_readdisplay, handle.get());
  while (result == MNG_NEEDTIMERWAIT && delay_ > 0 && !must_stop) {
    wait_for_frame();
    // SIGTERM may have cut the sleep short, and then no further frame is decoded.
    if (must_stop) break;
    result = decode(mng_display_resume, handle.get());
    // Only while more is to come: after the last frame the picture stays until the next file's
    // header or the end of `main`.
    if (result == MNG_NEEDTIMERWAIT && !advance()) break;
  }
  // A film that was stopped or had faded is still waiting for its timer, which is no error.
  return result == MNG_NOERROR || result == MNG_NEEDTIMERWAIT;
}

// Signals.

void handle_signals(const Settings& settings, Player& player) {
  // While blocked, the signal stays pending instead of ending the program. No handlers are
  // installed in this mode.
  if (settings.waits_for_signal) {  // it is for `wait_for_signal`, whenever it comes
    sigset_t signals;
    sigemptyset(&signals);
    sigaddset(&signals, SIGUSR1);
    sigprocmask(SIG_BLOCK, &signals, nullptr);
    return;
  }
  struct sigaction action = {};
  // The alarm is needed only during decoding, as a signal wakes `nanosleep` anyway. The flags are
  // set last because the test reads them to tell a first signal from a second.
  action.sa_handler = [](int signal) {
    // A second signal doesn't put it off.
    if (is_decoding && !must_stop && !must_fade) set_alarm(PATIENCE);
    (signal == SIGTERM ? must_stop : must_fade) = 1;
  };
  sigaction(SIGINT, &action, nullptr);
  sigaction(SIGTERM, &action, nullptr);
  // A handler is a plain function and can't capture the player.
  static Player* playing;
  playing = &player;
  // The decoder can't be interrupted and resumed, so the program ends here, with the background
  // put back but without destructors or exit handlers.
  action.sa_handler = [](int) {
    playing->restore();
    _exit(1);
  };
  sigaction(SIGPROF, &action, nullptr);
}

// `handle_signals` must have blocked SIGUSR1 before. One sent while the film still played is taken
// at once, and several of them count as one.
void wait_for_signal() {
  sigset_t signals;
  sigemptyset(&signals);
  sigaddset(&signals, SIGUSR1);
  while (sigwaitinfo(&signals, nullptr) < 0 && errno == EINTR) {
  }
}

Settings read_options(int argc, char** argv) {
  Settings settings;
  bool only_one_console = false;
  // No messages from `getopt_long`: an unknown letter prints the usage below.
  opterr = 0;
  for (int letter;
       (letter = getopt_long(argc, argv, "a:x:y:bh?vsd:VSc:l:t:z:", OPTIONS, nullptr)) != -1;) {
    const int value = optarg ? std::atoi(optarg) : 0;
    switch (letter) {
      case 'a':
        // The blending relies on this range: above 100, a pixel's weight could pass 256.
        settings.opacity = std::clamp(value, 0, 100);
        break;
      case 'x':
        settings.x = value;
        break;
      case 'y':
        settings.y = value;
        break;
      case 'b':
        settings.buffered = true;
        break;
      case 'v':
        settings.verbose = true;
        break;
      case 's':
        settings.waits_for_signal = true;
        break;
      case 'd':
        settings.fade_step = std::max(0, value);
        break;
      case 'l':
        settings.frames = value;
        break;
      case 't':
        settings.x_step = value;
        break;
      case 'z':
        settings.y_step = value;
        break;
      case 'c':
        // Typed from 1 and kept from 0: `-c 3` becomes 2. With `-c 0` it is -1, and the console in
        // front is taken as for `-S`.
        settings.console = value - 1;
        [[fallthrough]];
      case 'S':
        only_one_console = true;
        break;
      case 'V':
        std::fputs(VERSION, stderr);
        std::exit(0);
      default:
        std::fprintf(stderr, USAGE, argv[0]);
        std::exit(0);
    }
  }
  // Done after all options, so that a console given with `-c` wins, whichever comes first.
  if (only_one_console && settings.console < 0) settings.console = foreground_console();
  return settings;
}

}  // namespace

int main(int argc, char** argv) {
  // Comes before the options, as `-S` already asks for the foreground console.
  terminal = open("/dev/tty0", O_RDWR | O_NONBLOCK | O_NOCTTY | O_CLOEXEC);
  if (terminal < 0) fail("Could not open virtual terminal.\n");
  const Settings settings = read_options(argc, argv);
  if (optind == argc) {
    std::puts("Which files do you want to play?");
    return 0;
  }
  Screen screen;
  if (!screen.is_supported()) fail("depth not supported.");
  Player player(screen, settings);
  handle_signals(settings, player);
  bool is_whole = true;
  for (int i = optind; i < argc && !must_stop; ++i) {
    if (settings.verbose) std::fprintf(stderr, "playing %s\n", argv[i]);
    // A file that fails doesn't keep the next ones from playing; it only changes the exit status.
    is_whole &= player.play(argv[i]);
    if (i + 1 == argc || must_stop) break;
    if (settings.waits_for_signal) wait_for_signal();
    player.clear();
    must_fade = 0;
  }
  player.restore();
  return is_whole ? 0 : 1;
}

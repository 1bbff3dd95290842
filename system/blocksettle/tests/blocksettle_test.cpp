// The program on images and loop devices, as a user would call it.

#include <fcntl.h>
#include <gmock/gmock.h>
#include <unistd.h>

#include <array>
#include <utility>

#include "support/command.h"
#include "support/process.h"
#include "support/scratch_folder.h"
#include "support/wait_for.h"
#include "system/blocksettle/tests/minix_image.h"

using testing::EndsWith;
using testing::HasSubstr;
using testing::StartsWith;

namespace {

/// A folder with an "image" of scattered files.
class Folder : public house::ScratchFolder {
 public:
  // The seed is constant, so that a given number of blocks yields the same layout; the exact
  // figures in the Picture test depend on it.
  explicit Folder(int blocks = 1000) : image(blocks) {
    std::mt19937 random(1);
    image.Fill(random, 0.7);
    write("image", image.bytes);
    contents_ = image.Contents();
  }

  house::Outcome Run(const std::string& line) const {
    return house::Run("cd " + path() + "; " + line);
  }
  // Needs the image back under its name. Fsck must print nothing beyond its greeting, the inodes
  // must lead to their old contents, and a further read-only run must find no buffer to read, so
  // nothing is left to move.
  void ExpectSettled() const {
    EXPECT_EQ(Run("/sbin/fsck.minix -f image").output, "Forcing filesystem check on image.\n");
    EXPECT_TRUE(MinixImage(read("image")).Contents() == contents_);
    EXPECT_THAT(Run("Blocksettle -nr image").output, HasSubstr("     0 buffer  reads in"));
  }

  MinixImage image;

 private:
  std::map<int, std::string> contents_;
};

/// The program, which prints so much that it stands still until somebody reads.
class PausedProgram {
 public:
  explicit PausedProgram(const std::string& image)
      : pipe_(NewPipe()), process_([&] {
          dup2(pipe_[1], STDOUT_FILENO);
          const std::string program = house::BuildFolder() + "/bin/Blocksettle";
          execl(program.c_str(), program.c_str(), "-nvvp20", image.c_str(), nullptr);
        }) {
    // The child has its own copy. With this one left open, Read() would never meet the end of the
    // output.
    close(pipe_[1]);
  }
  ~PausedProgram() { close(pipe_[0]); }

  void ReadUntil(const std::string& text) {
    std::string output;
    while (output.find(text) == output.npos && Read(output)) {
    }
  }
  void Signal(int signal) { process_.Signal(signal); }
  /// -1 when a signal ended it.
  int Wait() {
    // The pipe is emptied first, since a program that is blocked on a full pipe could not end.
    std::string output;
    while (Read(output)) {
    }
    return process_.Wait();
  }
  // The -1 keeps the destructor from closing the same number again, when it may already belong to
  // something else.
  void Close() { close(std::exchange(pipe_[0], -1)); }

 private:
  static std::array<int, 2> NewPipe() {
    std::array<int, 2> ends;
    // The program must not inherit the reading end, or it would count as its own reader and never
    // get SIGPIPE. The copy that dup2() makes for standard output lacks the flag and stays open.
    if (pipe2(ends.data(), O_CLOEXEC) < 0) abort();
    // With room for only 4096 bytes, verbose output soon fills the pipe, and the program blocks in
    // a write not far beyond what was read.
    fcntl(ends[0], F_SETPIPE_SZ, 4096);
    return ends;
  }
  bool Read(std::string& output) const {
    char text[256];
    const ssize_t size = read(pipe_[0], text, sizeof text);
    if (size > 0) output.append(text, size);
    return size > 0;
  }

  // Must stay ahead of process_: members are initialised in this order, and the child uses the
  // pipe.
  std::array<int, 2> pipe_;
  house::Process process_;
};

/// The program in a terminal, with a user who presses keys and looks.
class Session {
 public:
  explicit Session(const Folder& folder, const std::string& size = "-x 80 -y 24")
      : folder_(folder) {
    // The server has its socket in the folder, so kill-server in the destructor ends this one
    // alone.
    Tmux("new-session -d " + size + " 'cd " + folder.path() + "; PS1=: exec bash --norc'");
    Type("stty -g >before");
  }
  ~Session() { Tmux("kill-server"); }

  /// Followed by Enter.
  void Type(const std::string& line) { Tmux("send-keys '" + line + "' Enter"); }
  void Press(const std::string& key) { Tmux("send-keys " + key); }
  void Resize(const std::string& size) { Tmux("resize-window " + size); }
  std::string Screen() const { return Tmux("capture-pane -p"); }
  /// Waits until the screen shows this.
  bool Shows(const std::string& text) const {
    return house::WaitFor([&] { return Screen().find(text) != std::string::npos; });
  }
  /// The shell has its screen, cursor and settings back.
  void ExpectRestored(const std::string& status) {
    // The typed line shows "status $?", so a number can only come from the shell's echo after the
    // program has ended.
    EXPECT_TRUE(Shows("status " + status)) << Screen();
    Type("stty -g | cmp - before && echo same settings");
    // The line break tells the output from the typed command, where these words follow "echo".
    EXPECT_TRUE(Shows("\nsame settings")) << Screen();
    EXPECT_EQ(Tmux("display -p '#{alternate_on} #{cursor_flag}'"), "0 1\n");
  }

 private:
  std::string Tmux(const std::string& command) const {
    return house::Run("tmux -u -f /dev/null -S " + folder_.path("tmux") + " " + command).output;
  }

  const Folder& folder_;
};

}  // namespace

// No case may alter the image, which is compared at the end. It has 352 inodes: 353 lies just
// outside, while 352 exists but is free.
TEST(Blocksettle, CommandLine) {
  const Folder folder;
  const std::string usage = "Usage: Blocksettle [-Vdrsv] [-i inode-list] [-b bad-inode] [-p ";
  const struct {
    std::string arguments, output;
    int status;
  } cases[] = {
      {"", usage, 1},
      {"-n image image", usage, 1},
      {"-x image", usage, 1},
      {"-np many image", usage, 1},
      {"-V", "Blocksettle 1.0\nRCS version ", 0},
      {"-n none", "Blocksettle (none): unable to open 'none'\n", 1},
      {"-n /dev/null", "Blocksettle (/dev/null): unable to read super-block\n", 1},
      {"-ni none image", "Blocksettle (image): unable to open 'none'\n", 1},
      {"-ni . image", "Blocksettle (image): unable to open '.'\n", 1},
      {"-nb 0 image", "Blocksettle (image): Invalid bad block inode\n", 1},
      {"-nb 353 image", "Blocksettle (image): Invalid bad block inode\n", 1},
      {"-nb 1 image", "Blocksettle (image): Root inode cannot be bad block inode\n", 1},
      {"-nb 352 image", "Blocksettle (image): Requested bad block inode is not in use\n", 1},
      {"-nr image", "  1000 blocks,    ", 0},
      {"-r -d image", "  1000 blocks,    ", 0},
  };
  for (const auto& [arguments, output, status] : cases) {
    const auto outcome = folder.Run("Blocksettle " + arguments);
    EXPECT_THAT(outcome.output, HasSubstr(output)) << arguments;
    EXPECT_EQ(outcome.status, status) << arguments;
  }
  EXPECT_TRUE(folder.read("image") == folder.image.bytes);

  // Without standard error, messages must not get into the image.
  EXPECT_EQ(folder.Run("echo =3 9 | Blocksettle -n -p 1 -i - image <&0 >&- 2>&-").status, 0);
  folder.ExpectSettled();
}

// The mount is approached from two sides: through a link to the loop device, and through the file
// behind that device. Once it is unmounted the device is accepted, and the status changes from 2
// to 1 because ext2 has another magic number.
TEST(Blocksettle, MountedFileSystems) {
  if (!house::IsRoot() || !house::MayMount()) GTEST_SKIP() << "needs root, who may mount";
  const house::ScratchFolder scratch;
  const auto outcome = house::Run("cd " + scratch.path() + R"(
    truncate -s 1M image; /sbin/mke2fs -q image; mkdir m
    loop=$(/sbin/losetup -f --show image); mount $loop m; ln -s $loop name
    Blocksettle -n name; echo $?; Blocksettle image; echo $?; umount m
    Blocksettle -n name; echo $?; /sbin/losetup -d $loop)");
  EXPECT_EQ(outcome.output,
            "Cannot work on a mounted device: name\n2\n"
            "Cannot work on a mounted device: image\n2\n"
            "Blocksettle (name): bad magic number in super-block\n1\n");
}

// The copy is sparse and head takes up the remaining room, so a write into a hole would fail
// midway. The first run must give up with the image unchanged; the second has room again and
// succeeds. The mv brings the result to where ExpectSettled() looks.
TEST(Blocksettle, FullDisk) {
  if (!house::MayMount()) GTEST_SKIP() << "needs the right to mount";
  const Folder folder;
  // The image has holes, which the disk has no room for.
  const auto outcome = folder.Run(R"(
    mkdir m; mount -t tmpfs -o size=2M m m; cp --sparse=always image m
    head -c 2M /dev/zero 2>/dev/null >m/file 2>/dev/null
    Blocksettle -n m/image >/dev/null; cmp image m/image && echo same
    rm m/file; Blocksettle -n m/image >/dev/null; echo $?; mv m/image image; umount m)");
  EXPECT_THAT(
      outcome.output,
      EndsWith("Blocksettle (m/image): unable to fill the holes of the image: No space left "
               "on device\nsame\n0\n"));
  folder.ExpectSettled();
}

TEST(Blocksettle, OneRunAtATime) {
  const Folder folder(3000);
  PausedProgram first(folder.path("image"));
  first.ReadUntil("Relocating disk blocks");
  // The first program now stands still behind its full pipe, in the midst of the work. Wait()
  // below empties the pipe and lets it finish.
  const auto second = folder.Run("Blocksettle -n image");
  EXPECT_EQ(second.output, "Cannot work on a mounted device: image\n");
  EXPECT_EQ(second.status, 2);
  EXPECT_EQ(first.Wait(), 0);
  folder.ExpectSettled();
}

// While the program still scans, a signal ends it at once and the image keeps its bytes. Once
// blocks are being moved the signal has to wait: the work is completed first, and then the signal
// ends the program, so Wait() answers -1 in both cases.
TEST(Blocksettle, Signals) {
  const Folder folder(3000);
  for (const int signal : {SIGHUP, SIGINT, SIGQUIT, SIGTERM, SIGALRM, SIGUSR1, SIGABRT}) {
    SCOPED_TRACE(signal);
    const std::string image = folder.write("image", folder.image.bytes);
    PausedProgram early(image);
    early.ReadUntil("Scanning inode 9...");
    early.Signal(signal);
    EXPECT_EQ(early.Wait(), -1);
    EXPECT_TRUE(folder.read("image") == folder.image.bytes);

    PausedProgram late(image);
    late.ReadUntil("Relocating disk blocks");
    late.Signal(signal);
    EXPECT_EQ(late.Wait(), -1);
    folder.ExpectSettled();
  }
  PausedProgram deserted(folder.write("image", folder.image.bytes));
  deserted.ReadUntil("Relocating disk blocks");
  deserted.Close();  // SIGPIPE
  EXPECT_EQ(deserted.Wait(), -1);
  folder.ExpectSettled();
}

TEST(Blocksettle, Picture) {
  const Folder folder;
  Session session(folder);
  session.Type("Blocksettle image; echo status $?");
  ASSERT_TRUE(session.Shows("Press any key to quit")) << session.Screen();
  const std::string screen = session.Screen();
  EXPECT_THAT(screen, StartsWith("┌────"));
  EXPECT_THAT(screen, HasSubstr("\n│SMMIIIIIIIIIIII▮▮▮"));
  EXPECT_THAT(screen, EndsWith(R"(────┘
┌─ Relocation statistics ────────────┐┌─ Legend ───────────────────────────────┐
│   689 buffer  reads in   2 groups  ││ S Superblock         ▮ Data block      │
│    of which     239  read-aheads.  ││ M Bitmap             . Free block      │
│   689 buffer writes in   2 groups  ││ I Inode block                          │
│     0 migrations,        0 forces  ││ B Bad block                            │
└─     1 block in each screen cell───┘└────────────────────────────────────────┘
Press any key to quit
)"));

  session.Press("C-c");  // ignored
  session.Press("C-z");
  EXPECT_TRUE(session.Shows("Stopped"));
  // The size changes while the program is stopped, so it has to notice on its return. The legend's
  // frame has a line this long only at the new width.
  session.Resize("-x 120 -y 50");
  session.Type("fg; echo status $?");
  EXPECT_TRUE(session.Shows("┌─ Legend ──────────────────────────────────────────────"));
  session.Press("Up");
  session.ExpectRestored("0");
  folder.ExpectSettled();
}

TEST(Blocksettle, EndsOfThePicture) {
  const Folder folder;
  // The exec keeps the process number, so the pid that the shell notes is that of the program,
  // also under strace.
  folder.write("start", "echo $$ >pid; exec Blocksettle image");
  Session session(folder);
  // The greeting is gone after a second: the program is stopped in the midst of it.
  const std::string stops = "strace -o /dev/null -e inject=clock_nanosleep:signal=STOP:when=1 ";
  // The shell reports 128 plus the number of the signal: 143 for TERM (15), 129 for HUP (1), 131
  // for QUIT (3).
  const struct {
    std::string launcher;
    const char *screen, *signal, *status;
  } cases[] = {{stops, "starting in", "TERM", "143"},
               {"", "Press any key to quit", "HUP", "129"},
               {"", "Press any key to quit", "QUIT", "131"}};
  for (const auto& [launcher, screen, signal, status] : cases) {
    session.Type("clear; " + launcher + "sh start; echo status $?");
    ASSERT_TRUE(session.Shows(screen)) << session.Screen();
    // A stopped process keeps TERM pending until CONT wakes it. For the others, which are running,
    // CONT changes nothing.
    folder.Run(std::string("pid=$(cat pid); kill -") + signal + " $pid; kill -CONT $pid");
    session.ExpectRestored(status);
    // TERM strikes during the greeting, before anything is written; the others come when the work
    // is done and the picture waits for a key.
    if (signal == std::string("TERM")) {
      EXPECT_TRUE(folder.read("image") == folder.image.bytes);
    } else {
      folder.ExpectSettled();
    }
  }
  session.Type("clear; Blocksettle none; echo status $?");
  session.ExpectRestored("1");
  session.Resize("-x 79 -y 24");
  session.Type("clear; Blocksettle image; echo status $?");
  EXPECT_TRUE(session.Shows("(image): Need at least 80-columns display to work\n"));
  session.ExpectRestored("1");
}

/*
 * Runs the built `start` through a shell and compares its output and exit status. The fixture
 * makes a scratch home folder with a small "reader" for text files and points the environment
 * there, so the user's own settings don't count. The tests add scripts, documents, a private bus
 * or a window manager as they need them. Since `start` inherits the environment of the test
 * process, a `setenv` before `Output` decides what it sees.
 */
#include <gio/gio.h>
#include <gmock/gmock.h>

#include "support/command.h"
#include "support/running_program.h"
#include "support/scratch_folder.h"

using testing::HasSubstr;
using testing::StartsWith;

namespace {

/// A home folder in which "reader" is the program for text files, and nothing for all others.
class Start : public testing::Test {
 protected:
  // Sets everything anew for each test, as others change the language. "/usr/share" stays in the
  // path because GIO finds there how to tell types of files, while the associations come from the
  // scratch folder.
  Start() {
    setenv("HOME", scratch_.path().c_str(), 1);
    setenv("XDG_DATA_HOME", scratch_.path().c_str(), 1);
    setenv("XDG_CONFIG_HOME", scratch_.path().c_str(), 1);
    setenv("XDG_DATA_DIRS", "/usr/share", 1);
    setenv("LC_ALL", "C.UTF-8", 1);
    // Would go before LC_ALL in GLib's list of languages, and the tests expect English texts.
    unsetenv("LANGUAGE");
    // The unusual status 4 shows that "/W" hands on the reader's exit code, and the word "read"
    // that the reader was the one to run.
    Script("reader", "echo read \"$@\"; exit 4");
    std::filesystem::create_directory(scratch_.path("applications"));
    scratch_.write("applications/reader.desktop",
                   "[Desktop Entry]\nType=Application\nName=Reader\n"
                   "Exec=" +
                       scratch_.path("reader") +
                       " %f\n"
                       "MimeType=text/plain;\n");
    scratch_.write("mimeapps.list", "[Default Applications]\ntext/plain=reader.desktop\n");
  }

  // The first line lets the system run the file directly, which also needs the permission set
  // here.
  void Script(const std::string& name, const std::string& text) {
    scratch_.write(name, "#!/bin/sh\n" + text + "\n");
    std::filesystem::permissions(scratch_.path(name), std::filesystem::perms::owner_all);
  }
  /// In the home folder; its output and exit status.
  std::string Output(const std::string& line) const {
    // The last line of the result is the exit status of `start`, so "0\n" alone means success
    // without any output.
    return house::Run("cd " + scratch_.path() + "; start " + line + "; echo $?").output;
  }

  const house::ScratchFolder scratch_;
};

}  // namespace

TEST_F(Start, RunsProgramsAndOpensDocuments) {
  // Prints the number of arguments first, since the words alone wouldn't show where they were
  // separated.
  Script("count", "echo $#: \"$@\"; exit 3");
  scratch_.write("a song.txt", "la la");
  // Could be taken for an address with the scheme "co"; as the file exists, it must be opened by
  // its path.
  scratch_.write("co:lon.txt", "la la");
  scratch_.write("run.txt", "echo no program");
  // Executable, but without a "#!" line. It must go to the reader and not run as a script, which
  // would print "no program".
  std::filesystem::permissions(scratch_.path("run.txt"), std::filesystem::perms::owner_all);
  // The bytes 0 and 1 keep the content from passing for text, for which there is a reader. The
  // length is given because a zero byte would end the literal.
  scratch_.write("unknown.gyrel", std::string("\0\1", 2));
  for (const auto& [line, output] : {
           // The shell takes the single quotes away and `start` joins with spaces, so two
           // arguments arrive as three. In the next case the double quotes get through to `start`
           // and keep the words together.
           std::pair<std::string, std::string>{"/W ./count one 'two three'",
                                               "3: one two three\n3\n"},
           {"/m/w/r ./count '\"two three\"'", "1: two three\n3\n"},
           {"/Wait 'a song.txt'", "read " + scratch_.path("a song.txt") + "\n4\n"},
           {"/W run.txt", "read " + scratch_.path("run.txt") + "\n4\n"},
           {"/W co:lon.txt", "read " + scratch_.path("co:lon.txt") + "\n4\n"},
           {"true", "0\n"},
       }) {
    EXPECT_EQ(Output(line), output) << line;
  }
  // The text for a failed start, then the ": " that `fail` puts before the reason.
  const std::string failed =
      "Application could not be started, or no application associated with the specified "
      "file.\nShellExecuteEx failed: ";
  EXPECT_EQ(Output("unknown.gyrel"),
            failed + "No program is associated with this kind of file.\n1\n");
  // Neither a program nor a file has this name, so ENOENT from the try as a document is what is
  // reported.
  EXPECT_EQ(Output("nothing.txt"), failed + "No such file or directory\n1\n");
}

// Goes through three states of one desktop file: with a command line, without one while the
// program isn't there, and without one while it runs and answers.
TEST_F(Start, CallsOverTheBusWhoeverHasNoCommandLine) {
  const house::RunningProgram bus("dbus-daemon --session --nofork --print-address");
  // The daemon prints its address with the "guid=" part near the end, so the address before it can
  // be read once this has appeared.
  ASSERT_TRUE(bus.Says("guid="));
  const std::string output = bus.Output(), address = output.substr(output.find("unix:"));
  setenv("DBUS_SESSION_BUS_ADDRESS", address.substr(0, address.find('\n')).c_str(), 1);
  const std::string entry =
      "[Desktop Entry]\nType=Application\nName=Reader\nDBusActivatable=true\n"
      "MimeType=text/plain;\n";
  // The entry asks for the bus, but also has a command line. That one must be used, or "/W"
  // couldn't give back the 4.
  scratch_.write("applications/house.Reader.desktop",
                 entry + "Exec=" + scratch_.path("reader") + " %f\n");
  scratch_.write("mimeapps.list", "[Default Applications]\ntext/plain=house.Reader.desktop\n");
  const std::string song = scratch_.write("song.txt", "la la");
  EXPECT_EQ(Output("/W song.txt"), "read " + song + "\n4\n");

  // Now without a command line, so the bus alone can reach the program.
  scratch_.write("applications/house.Reader.desktop", entry);
  EXPECT_THAT(Output("song.txt"), testing::EndsWith("\n1\n"));  // it doesn't run
  const house::Process reader([this] {
    GApplication* const application = g_application_new("house.Reader", G_APPLICATION_HANDLES_OPEN);
    // The plus sign turns the lambda into a plain function pointer, which G_CALLBACK can cast.
    const auto open = +[](GApplication*, GFile** files, int, const char*, const char* log) {
      std::ofstream(log, std::ios::app) << g_file_peek_path(files[0]) << '\n';
    };
    // The signal handler gets a pointer into this string, so it must live until
    // `g_application_run` returns.
    const std::string log = scratch_.path("log");
    g_signal_connect(application, "open", G_CALLBACK(open), const_cast<char*>(log.c_str()));
    // Keeps the application running though it has no window; otherwise it would soon end by
    // itself.
    g_application_hold(application);
    g_application_run(application, 0, nullptr);
  });
  // Goes on once the program has its name on the bus, so the calls below can't come too early.
  ASSERT_EQ(house::Run("gdbus wait --session house.Reader").status, 0);
  EXPECT_EQ(Output("song.txt"), "0\n");
  // "/W" has no process to wait for here, so the status is 0 and not one from the reader.
  EXPECT_EQ(Output("/W song.txt"), "0\n");
  // One line for each of the two calls: nothing was opened twice, and the failed call before left
  // nothing behind.
  EXPECT_EQ(scratch_.read("log"), song + "\n" + song + "\n");
}

TEST_F(Start, ShowsItsTexts) {
  const std::string usage = "Start a program, or open a document in the program normally";
  EXPECT_THAT(Output(""), StartsWith(usage));
  EXPECT_THAT(Output("/W"), testing::EndsWith("\n1\n"));
  // "/W" is accepted, then "X" ends the program. The message has the rest of the argument, and the
  // "/L" in it is no longer acted on.
  EXPECT_THAT(Output("/W/Xy/L"), StartsWith("Option '/Xy/L' not recognized\n" + usage));
  // The other way round, "/L" ends the program before the unknown option is reached.
  EXPECT_THAT(Output("/L/X"), StartsWith("start 1.0\n"));
  // The table has no "sv_FI". The expected text shows that "sv" is tried before "de", the next
  // language in the list.
  setenv("LANGUAGE", "sv_FI:de", 1);
  setenv("LC_ALL", "de_DE.UTF-8", 1);
  EXPECT_THAT(Output(""), StartsWith("Startar ett program"));
}

TEST_F(Start, SizesTheFirstWindow) {
  const house::RunningProgram manager("openbox --config-file /dev/null");
  // `start` looks at this property to choose its way. Before the window manager has set it, "/MAX"
  // would just resize the window, and the state looked for below would never appear.
  ASSERT_TRUE(house::WaitFor([] {
    return house::Run("xprop -root _NET_SUPPORTED").output.find("MAXIMIZED_HORZ") !=
           std::string::npos;
  }));
  for (const auto& [option, state] :
       {std::pair{"/M", "window state: Iconic"}, {"/MAX", "_NET_WM_STATE_MAXIMIZED_HORZ"}}) {
    // The option without its slash, "M" or "MAX", names the clock's window, so each round finds
    // its own.
    const std::string name = option + 1;
    EXPECT_EQ(Output(std::string(option) + " xclock -name " + name + " >/dev/null 2>&1"), "0\n");
    // Without "/W" `start` ends right after the launch, and its watcher changes the window later,
    // so the state is asked for until it shows.
    EXPECT_TRUE(house::WaitFor([&] {
      return house::Run("xprop -name " + name + " WM_STATE _NET_WM_STATE 2>&1")
                 .output.find(state) != std::string::npos;
    })) << option;
    // The clock doesn't end by itself. `sed` takes the window's id out of the output of `xwininfo`
    // for `xkill`.
    house::Run("xkill -id $(xwininfo -name " + name + " | sed -n 's/.*id: \\([^ ]*\\).*/\\1/p')");
  }
}

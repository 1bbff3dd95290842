/*
 * Tests the formatter against tables of expected texts, then the interpreter through scripts, then
 * the program as a process. The tests of ShellTest share one interpreter, started with made-up
 * arguments, so variables and built-in files of one test are still there in the next; the working
 * folder is new each time. Most of them evaluate a script and compare its result, an error message
 * included. They need a display, since the interpreter starts Tk.
 */
#include "desktop/quandor/shell.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cmath>
#include <filesystem>

#include "desktop/quandor/format.h"
#include "support/command.h"
#include "support/scratch_folder.h"

namespace {

/// Takes the text and frees it.
std::string Taken(char* text) {
  std::string result = text;
  Tcl_Free(text);
  return result;
}

// The value travels through variable arguments, so its type must be the one that the conversion
// reads: int, double or a pointer to characters.
template <typename Value>
struct Case {
  const char* format;
  Value value;
  const char* text;
};

// Callers name the type, because it can't be deduced from nested braces.
template <typename Value>
void ExpectTexts(std::initializer_list<Case<Value>> cases) {
  for (const auto& [format, value, text] : cases) {
    EXPECT_EQ(Taken(FormatToNewString(format, value)), text) << format << " of " << value;
  }
}

TEST(FormatTest, FormatsIntegers) {
  // The smallest int is written as a difference, since 2147483648 itself is no int.
  ExpectTexts<int>({{"%d", -2147483647 - 1, "-2147483648"},
                    {"%+d|", 5, "+5|"},
                    {"% 05d", 42, " 0042"},
                    {"%-6d|", 42, "42    |"},
                    {"%=7d|", 42, "  42   |"},
                    {"%.4ld", 42, "0042"},
                    {"%u", -1, "4294967295"},
                    {"%#x", 255, "0xff"},
                    {"%#X", 255, "0XFF"},
                    {"%#o", 8, "010"},
                    {"%#o", 0, "0"},
                    {"%#b", 5, "0b101"},
                    {"%r", 1, "1st"},
                    {"%r", 2, "2nd"},
                    {"%r", 3, "3rd"},
                    {"%r", 4, "4th"},
                    {"%r", 11, "11th"},
                    {"%r", 12, "12th"},
                    {"%r", 13, "13th"},
                    {"%r", 21, "21st"},
                    {"%r", 111, "111th"},
                    {"%.3c", 'x', "xxx"},
                    {"%.0c", 'x', ""}});
  // The width -4 stands for "-" and 4, and the precision 2 makes "05" of 5.
  EXPECT_EQ(Taken(FormatToNewString("%*.*d|", -4, 2, 5)), "05  |");
  // This address exceeds 32 bits and would lose its upper part if it were read as an int.
  EXPECT_EQ(Taken(FormatToNewString("%p", reinterpret_cast<void*>(0x123456789))), "4886718345");
}

TEST(FormatTest, FormatsReals) {
  // Covers carries (9.9999999), both ends of the range that %g writes out (0.0001 and 100000, next
  // to 0.00001 and 1000000) and an infinite value, which also reads "NaN".
  ExpectTexts<double>({{"%f", 3.14159265, "3.141593"},
                       {"%.2f", 0.005, "0.01"},
                       {"%.0f", 9.5, "10"},
                       {"%#.0f", 9.5, "10."},
                       {"%08.2f", -1.5, "-0001.50"},
                       {"%f", 1e-9, "0.000000"},
                       {"%e", 0, "0.000000e+00"},
                       {"%.2E", 123456, "1.23E+05"},
                       {"%e", 9.9999999, "1.000000e+01"},
                       {"%e", 1.5e-300, "1.500000e-300"},
                       {"%g", 100000, "100000"},
                       {"%g", 1000000, "1e+06"},
                       {"%g", 0.0001, "0.0001"},
                       {"%G", 0.00001, "1E-05"},
                       {"%#g", 1.5, "1.50000"},
                       {"%g", HUGE_VAL, "NaN"},
                       {"%5f", std::nan(""), "  NaN"}});
  // A text too long to be written out.
  EXPECT_THAT(Taken(FormatToNewString("%.700f", 1e300)), testing::EndsWith("000e+300"));
}

TEST(FormatTest, FormatsTexts) {
  // The last format takes no argument. Its pieces are "%", "%" by way of %', "--", the unknown
  // "%k" and an unfinished "%5", which leaves "%".
  ExpectTexts<const char*>({{"%=7s|", "ab", "  ab   |"},
                            {"%.2s", "abc", "ab"},
                            {"%s", nullptr, "(null)"},
                            {"%q", nullptr, "(NULL)"},
                            {"%q", "\"$a\t[b]{\\\xe9", "\\\"\\$a\\t\\[b\\]\\173\\\\\\351"},
                            {"%%%'%%.2'-%k%5", "", "%%--%k%"}});
  // Long enough to outgrow both the engine's work area and the first 200 characters of the growing
  // text.
  const std::string long_text(3000, '$');
  EXPECT_EQ(Taken(FormatToNewString("%q", long_text.c_str())).size(), 6000u);
  EXPECT_EQ(Taken(FormatToNewString("%2000s", "a")).size(), 990u);

  Tcl_FindExecutable(nullptr);  // without it there are no objects
  int count = 0;
  Tcl_Obj* text = Tcl_NewObj();
  EXPECT_EQ(AppendFormattedToObj(text, "abc%nde", &count), 5);
  EXPECT_EQ(count, 3);
  EXPECT_EQ(AppendFormattedToObj(text, "f%"), -1);
  EXPECT_STREQ(Tcl_GetString(text), "abcdef%");
  // A new object has no references yet, and taking one away from it frees it.
  Tcl_DecrRefCount(text);
}

/// The program as its scripts see it.
class ShellTest : public testing::Test {
 protected:
  static void SetUpTestSuite() {
    // The blank in the second argument shows whether `argv` is a proper list: it must come back as
    // {t wo}.
    char name[] = "Quandor", first[] = "one", second[] = "t wo";
    char* argv[] = {name, first, second, nullptr};
    interp = StartInterpreter(3, argv);
    ASSERT_TRUE(interp);
  }
  static void TearDownTestSuite() { Tcl_DeleteInterp(interp); }

  void SetUp() override { std::filesystem::current_path(folder.path()); }
  // The fixture destroys `folder` after this, when the process no longer stands in it.
  void TearDown() override { std::filesystem::current_path("/"); }

  // Drops the result code, so a failed script answers its error message. The script runs at global
  // level, and its variables last into later calls.
  static std::string Eval(const std::string& script) {
    Tcl_EvalEx(interp, script.c_str(), -1, TCL_EVAL_GLOBAL);
    return Tcl_GetStringResult(interp);
  }

  static inline Tcl_Interp* interp;
  house::ScratchFolder folder;
};

TEST_F(ShellTest, SetsVariables) {
  EXPECT_EQ(Eval("list $argc $argv $argv0 $tcl_interactive $et_version $Et_EvalTrace"),
            "2 {one {t wo}} Quandor 0 3.11 0");
  // The names hold Tcl's version, so these texts change with a move away from 8.6.
  EXPECT_EQ(Eval("list $tcl_library $tcl_libPath $env(TCL_LIBRARY) $tk_library $env(TK_LIBRARY)"),
            "../tcltk-quandor-0.7/local/lib/tcl8.6 ../tcltk-quandor-0.7/local/lib/tcl8.6 "
            "../tcltk-quandor-0.7/local/lib/tcl8.6 ../tcltk-quandor-0.7/local/lib/tk8.6 "
            "../tcltk-quandor-0.7/local/lib/tk8.6");
}

TEST_F(ShellTest, SourcesBuiltinFilesOnly) {
  folder.write("disk.tcl", "set x disk");
  // The script below asks for this name on the disk before it adds the built-in file, so a name
  // already looked up must still lead to the built-in one.
  folder.write("a.tcl", "set x disk");
  EXPECT_EQ(
      Eval("file exists a.tcl; Et_NewBuiltinFile a.tcl {set x built-in; return}; source a.tcl;"
           "set x"),
      "built-in");
  EXPECT_EQ(Eval("source disk.tcl"), "no such file: \"disk.tcl\"");
  // A built-in file is found by its name as written; "./" in front makes it another name.
  EXPECT_EQ(Eval("source ./a.tcl"), "no such file: \"./a.tcl\"");
  EXPECT_EQ(Eval("source"), "wrong # args: should be \"source FILENAME\"");
  Eval("Et_NewBuiltinFile b.tcl \"\\nerror oh\"; source b.tcl");
  EXPECT_THAT(Eval("set errorInfo"), testing::HasSubstr("\n    (file \"b.tcl\" line 2)"));
  // C3 A9 is one character in UTF-8, so a length of 1 shows that the option is heeded; read as
  // single bytes they would be two.
  Eval("Et_NewBuiltinFile c.tcl \"set x \\xc3\\xa9\"");
  EXPECT_EQ(Eval("source -encoding utf-8 c.tcl; string length $x"), "1");
  EXPECT_EQ(Eval("Et_NewBuiltinFile a"),
            "wrong # args: should be \"Et_NewBuiltinFile filename data\"");
}

TEST_F(ShellTest, ReadsBuiltinFiles) {
  Eval("Et_NewBuiltinFile n 0123456789");
  EXPECT_EQ(
      Eval("lmap q {exists readable writable executable isfile isdirectory size} {file $q n}"),
      "1 1 0 0 0 0 10");
  // Opened for writing, the file can be read but not written: `puts` fails, hence the last 1.
  // Seeking to 99 stops at the end, 10.
  EXPECT_EQ(
      Eval("set f [open n w]; seek $f -3 end; set x [read $f]; seek $f 99; lappend x [tell $f];"
           "seek $f 2; lappend x [read $f 3] [catch {puts $f a}]; close $f; set x"),
      "789 10 234 1");
  // Opening with "w" would have created the file had the name gone to the disk.
  EXPECT_FALSE(std::filesystem::exists("n"));
  // The scratch folder has no such picture, so Tk must have read it from the built-in files.
  EXPECT_EQ(Eval("image width [image create photo -file data/img_wine.ppm]"), "186");
}

TEST_F(ShellTest, CopiesBuiltinFilesToDisk) {
  // A null, a line break and a byte that is no valid UTF-8 show that the copy is made byte for
  // byte, without translation.
  Eval("Et_NewBuiltinFile n \"a\\0\\n\\xff\"");
  EXPECT_EQ(Eval("file copy -force n out"), "");
  EXPECT_EQ(folder.read("out"), std::string("a\0\n\xff", 4));
  EXPECT_EQ(Eval("file copy -force n no/out"), "error opening file \"no/out\"");
  // On Linux this device can be opened, but writing to it fails as if the disk were full.
  EXPECT_EQ(Eval("file copy -force n /dev/full"), "error writing file \"/dev/full\"");

  // The disk's own file of that name is another one.
  EXPECT_EQ(Eval("file copy -force out n; file writable n"), "1");
  EXPECT_EQ(folder.read("n"), folder.read("out"));
  // Removes the disk's file, while the built-in one goes on existing under that name.
  Eval("file delete n");
  EXPECT_FALSE(std::filesystem::exists("n"));
  EXPECT_EQ(Eval("file exists n"), "1");
}

// The library's names begin with "..": another user may own what lies there.
TEST_F(ShellTest, ReadsNoLibraryFileFromTheDisk) {
  std::filesystem::create_directory("tcltk-quandor-0.7");
  folder.write("tcltk-quandor-0.7/x", "x");
  std::filesystem::create_directory("below");
  std::filesystem::current_path("below");
  // The file does lie there, as `file writable` proves by answering 1 from the disk, but `file
  // exists` and `open` must not see it.
  EXPECT_EQ(Eval("set n ../tcltk-quandor-0.7/x; list [file exists $n] [file writable $n]"), "0 1");
  EXPECT_EQ(Eval("open $n"), "couldn't open \"../tcltk-quandor-0.7/x\": no such file or directory");
}

TEST_F(ShellTest, SetsTheUmask) {
  // 022 is octal for 18. A call answers the mask it replaces, so the last one still gives 18 while
  // it restores the mask the process had before.
  EXPECT_EQ(Eval("set old [file umask 022]; list [file umask 18] [file umask] [file umask $old]"),
            "18 18 18");
  // 9 is no octal digit.
  EXPECT_EQ(Eval("file umask 09"), "file umask: invalid umask value");
  EXPECT_EQ(Eval("file umask 1 2"), "wrong # args: should be file umask [newmask]");
}

TEST_F(ShellTest, HasTheWholeLibrary) {
  // Second 0 fell on a Thursday, and its German name comes from the library's message files.
  EXPECT_EQ(Eval("clock format 0 -gmt 1 -locale de -format %A"), "Donnerstag");
  EXPECT_EQ(Eval("source auto_path.tcl; package require Iwidgets;"
                 "winfo class [iwidgets::scrolledtext .t]"),
            "Scrolledtext");
  // Types a command into the console's text and enters it, which must add the output and a new
  // prompt. The content is saved before the window goes, so that the shared interpreter keeps no
  // window of this test.
  EXPECT_EQ(Eval("source builtin:/console.tcl; console:create .c; set t .c.console.text;"
                 "$t insert end {puts [expr {6 * 7}]};"
                 "console:enter $t; set x [$t get 1.0 end]; destroy .c; set x"),
            "% puts [expr {6 * 7}]\n42\n% \n");
}

TEST(ProgramTest, FailsWithoutADisplay) {
  // This needs a process of its own, because here the display is set and a failing start ends the
  // program. Without Tk the message goes to standard error.
  const house::Outcome outcome = house::Run("env -u DISPLAY Quandor");
  EXPECT_EQ(outcome.status, 1);
  EXPECT_EQ(outcome.output, "no display name and no $DISPLAY environment variable\n");
}

}  // namespace

/*
 * Checks the tillbox functions one area at a time, mostly with tables of input and expected
 * result. Tests that touch files work in a scratch folder. Code that ends the process runs inside
 * EXPECT_EXIT, which uses a child process and checks its status and standard error. Locale, umask,
 * environment and working directory are shared by the whole process, so tests that depend on them
 * set them first.
 */
#include <fcntl.h>
#include <gmock/gmock.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <filesystem>
#include <limits>
#include <new>

#include "support/scratch_folder.h"
#include "system/tillbox/backup.h"
#include "system/tillbox/hash.h"
#include "system/tillbox/io.h"
#include "system/tillbox/message.h"
#include "system/tillbox/mkdirs.h"
#include "system/tillbox/modes.h"
#include "system/tillbox/names.h"
#include "system/tillbox/number.h"
#include "system/tillbox/quote.h"
#include "system/tillbox/working_directory.h"

using testing::ExitedWithCode;
using testing::HasSubstr;

TEST(Quote, MakesEveryNameReadable) {
  // Quoting depends on the locale: with UTF-8 the two bytes C3 A4 are one printable character and
  // stay as they are. FF begins no character and 01 can't be printed, so both turn octal.
  std::setlocale(LC_ALL, "C.UTF-8");
  EXPECT_EQ(quote("a b"), "`a b'");
  EXPECT_EQ(quote("it's\n\\ \xC3\xA4 \xFF\x01"), "`it\\'s\\n\\\\ \xC3\xA4 \\377\\001'");
  // The length is given because a plain C string would end at the zero byte.
  EXPECT_EQ(quote(std::string_view("\0", 1)), "`\\000'");

  // In the order of QuotingStyle.
  const char* const expected[][2] = {{"a'\"b", "abc"},
                                     {"'a'\\''\"b'", "abc"},
                                     {"'a'\\''\"b'", "'abc'"},
                                     {"\"a'\\\"b\"", "\"a\\bc\""},
                                     {"a'\"b", "a\\bc"},
                                     {"`a\\'\"b'", "`a\\bc'"},
                                     {"\"a'\\\"b\"", "\"a\\bc\""}};
  // The index is both the style and the row, so a new style needs its row at the same place. The
  // first column has both kinds of quotes, the second an extra character to escape, which the
  // literal and shell styles ignore.
  for (size_t i = 0; i < std::size(QUOTING_STYLES); ++i) {
    const auto style = static_cast<QuotingStyle>(i);
    EXPECT_EQ(quote_argument("a'\"b", style), expected[i][0]) << QUOTING_STYLES[i];
    EXPECT_EQ(quote_argument("abc", style, "b"), expected[i][1]) << QUOTING_STYLES[i];
  }
  // Three characters that C would read as one.
  EXPECT_EQ(quote_argument("?\?=?", QuotingStyle::C), "\"?\\?=?\"");
  // "#" and "~" matter to the shell only at the beginning, and braces only when one stands alone.
  // The control character shows that this style doesn't care whether a name can be printed.
  for (const char* plain : {"a#~{}", "%+,-./:]_@\x01", "{}"})
    EXPECT_EQ(quote_argument(plain, QuotingStyle::SHELL), plain);
  for (const char* special : {"#a", "~", "{", "}", "a b", "a*"})
    EXPECT_EQ(quote_argument(special, QuotingStyle::SHELL), "'" + std::string(special) + "'");
}

// The table covers the edges of the splitting rules: slashes at the end, doubled slashes, nothing
// but slashes, and an empty name.
TEST(Names, AreTakenApartAndJoined) {
  const struct {
    const char *name, *last, *base, *directory;
  } names[] = {{"a/b/", "b/", "b", "a"}, {"a", "a", "a", "."},        {"/a", "a", "a", "/"},
               {"//", "/", "/", "/"},    {"a//b//", "b//", "b", "a"}, {"", "", "", "."},
               {"/", "/", "/", "."}};
  for (const auto& name : names) {
    EXPECT_EQ(last_component(name.name), name.last) << name.name;
    EXPECT_EQ(base_name(name.name), name.base) << name.name;
    EXPECT_EQ(directory_name(name.name), name.directory) << name.name;
  }
  EXPECT_EQ(join_names("/usr/", "/bin"), "/usr/bin");
  EXPECT_EQ(join_names("dir", "f"), "dir/f");
  EXPECT_EQ(join_names("/", "f"), "/f");
  // An empty directory must not make the name absolute.
  EXPECT_EQ(join_names("", "f"), "f");
  std::string name = "a/b//";
  EXPECT_TRUE(strip_trailing_slashes(name));
  EXPECT_EQ(name, "a/b");
  EXPECT_FALSE(strip_trailing_slashes(name));

  // The paths differ as text, but both directories are /tmp. No entry "x" is needed there, since
  // only the directories are examined.
  EXPECT_TRUE(same_name("/tmp/x", "/tmp/../tmp/x/"));
  EXPECT_FALSE(same_name("/tmp/x", "/usr/x"));
  // Both names end in "x"; otherwise the answer would come before the missing directory is
  // noticed. Status 1 is the initial value of `exit_failure`.
  EXPECT_EXIT(same_name("/none/x", "x"), ExitedWithCode(1), "`/none': No such file");
}

// `rest` is what the returned pointer should point at. For an invalid number that is the whole
// text with its white space, as for " -1".
TEST(Numbers, HaveBasesAndSuffixes) {
  constexpr unsigned long MOST = std::numeric_limits<unsigned long>::max();
  // "2bx" is 2 * 512 with "x" left over. "1T" keeps its "T" because only k is allowed. "4k"
  // remains 4096 despite the "0" among the suffixes, since no "B" or "D" follows. "1Y" would be 2
  // to the power of 80, more than 64 bits hold.
  const struct {
    const char* text;
    int base;
    const char* suffixes;
    unsigned faults;
    unsigned long value;
    const char* rest;
  } cases[] = {
      {"  42", 10, nullptr, 0, 42, ""},
      {" -1", 10, nullptr, NUMBER_INVALID, 0, " -1"},
      {"", 10, "k", NUMBER_INVALID, 0, ""},
      {"0x10", 0, nullptr, 0, 16, ""},
      {"12abc", 10, nullptr, NUMBER_INVALID_SUFFIX, 12, "abc"},
      {"99999999999999999999", 10, nullptr, NUMBER_OVERFLOW, MOST, ""},
      {"k", 10, "k", 0, 1024, ""},
      {"4k", 10, "bkKMG0", 0, 4096, ""},
      {"1MB", 10, "bkKMG0", 0, 1000000, ""},
      {"1MiB", 10, "bkKMG0", 0, 1048576, ""},
      {"2bx", 10, "b", NUMBER_INVALID_SUFFIX, 1024, "x"},
      {"1T", 10, "k", NUMBER_INVALID_SUFFIX, 1, "T"},
      {"1Y", 10, "Y", NUMBER_OVERFLOW, MOST, ""},
  };
  for (const auto& one : cases) {
    const NumberRead number = xstrtoul(one.text, one.base, one.suffixes);
    EXPECT_EQ(number.faults, one.faults) << one.text;
    EXPECT_EQ(number.value, one.value) << one.text;
    EXPECT_STREQ(number.end, one.rest) << one.text;
  }
}

namespace {

// The hash is the remainder, so a test can choose the bucket: values below the number of buckets
// each have one to themselves.
HashTable<int> Numbers(size_t size, const HashTuning& tuning = {}) {
  return {size, [](int value, size_t buckets) { return value % buckets; }, std::equal_to<>(),
          tuning};
}

}  // namespace

TEST(Hash, GrowsAndShrinks) {
  EXPECT_EQ(Numbers(16).buckets(), 23U);
  EXPECT_EQ(Numbers(61).buckets(), 79U);
  EXPECT_EQ(Numbers(1).buckets(), 11U);
  EXPECT_THROW(Numbers(16, {.growth_threshold = 0.95F}), std::invalid_argument);
  EXPECT_THROW(Numbers(size_t(1) << 33), std::length_error);

  // The values 0 to 103 use 104 of the 131 buckets without growth. The repeated 5 adds nothing,
  // and 104, the 105th value, makes the table grow.
  HashTable<int> table = Numbers(103);
  EXPECT_EQ(table.buckets(), 131U);
  const int* const first = table.insert(0).first;
  for (int i = 1; i < 104; ++i) table.insert(i);
  EXPECT_FALSE(table.insert(5).second);
  EXPECT_EQ(table.buckets(), 131U);
  table.insert(104);
  EXPECT_GT(table.buckets(), 131U);
  EXPECT_EQ(table.entries(), 105U);
  // Growing must leave the entry at its address, so pointers from `insert` remain usable.
  EXPECT_EQ(table.find(0), first);

  // The remainder is 0, so this value shares a bucket with 0. That makes 106 entries in 105 of 191
  // buckets, which is the 54.97% printed below.
  table.insert(static_cast<int>(table.buckets()));  // into the bucket of 0
  EXPECT_EQ(table.longest_chain(), 2U);
  testing::internal::CaptureStdout();
  table.print_statistics(stdout);
  EXPECT_EQ(testing::internal::GetCapturedStdout(),
            "# entries:         106\n# buckets:         191\n# buckets used:    105 (54.97%)\n"
            "max bucket length: 2\n");

  EXPECT_TRUE(table.remove(0));
  EXPECT_FALSE(table.remove(0));
  EXPECT_EQ(table.find(0), nullptr);
  // The bucket of 0 is still in use by the value that shared it.
  EXPECT_EQ(table.used_buckets(), 105U);
  // The walk stops at the first false and counts that entry too: the one left in bucket 0, then 1,
  // 2 and 3.
  EXPECT_EQ(table.walk([](int value) { return value != 3; }), 4U);
  table.clear();
  EXPECT_EQ(table.walk([](int) { return true; }), 0U);

  // Here the size is the number of buckets itself, 100, for which 101 are made. Removing 1 leaves
  // a single used bucket, far below the threshold of 0.3, and half of 101 leads to 53. The
  // remaining value has to survive the move.
  HashTable<int> shrinking =
      Numbers(100, {.shrink_threshold = 0.3F, .shrink_factor = 0.5F, .sizes_are_buckets = true});
  EXPECT_EQ(shrinking.buckets(), 101U);
  shrinking.insert(1);
  shrinking.insert(2);
  shrinking.remove(1);
  EXPECT_EQ(shrinking.buckets(), 53U);
  EXPECT_NE(shrinking.find(2), nullptr);
}

TEST(Backup, CountsOn) {
  const house::ScratchFolder scratch;
  const std::string file = scratch.path("f");
  // As long as there is no numbered backup, `numbered_existing_backups` answers like the simple
  // kind.
  EXPECT_EQ(backup_name(file, simple_backups), file + "~");
  EXPECT_EQ(backup_name(file, numbered_existing_backups), file + "~");
  EXPECT_EQ(backup_name(file, numbered_backups), file + ".~1~");
  // None of these is a numbered backup of "f": a leading zero, a letter, no digits, another file,
  // and no closing tilde.
  for (const char* other : {"f.~09~", "f.~1x~", "f.~~", "g.~50~", "f.~99"})
    scratch.write(other, "");
  EXPECT_EQ(backup_name(file, numbered_existing_backups), file + "~");
  // The files pile up, so each step has to find the highest number so far. 10 after 9 fails if
  // numbers are compared as text, and 199 and 999 test the carry, the latter with one digit more.
  const std::pair<const char*, const char*> steps[] = {
      {"1", "2"}, {"9", "10"}, {"10", "11"}, {"199", "200"}, {"999", "1000"}};
  for (const auto& [present, next] : steps) {
    scratch.write("f.~" + std::string(present) + "~", "");
    EXPECT_EQ(backup_name(file, numbered_existing_backups), file + ".~" + next + "~");
  }
  // 255 bytes is the usual limit for one name, so the tilde has to replace the last character
  // instead of following it.
  const std::string longest = scratch.path(std::string(255, 'n'));
  EXPECT_EQ(backup_name(longest, simple_backups), longest.substr(0, longest.size() - 1) + "~");
}

TEST(Backup, KnowsKeywordsByTheirBeginning) {
  // Stands in for a usage message; its status of 7 shows that this function ended the child.
  const auto refuse = [] { std::exit(7); };
  unsetenv("VERSION_CONTROL");
  EXPECT_EQ(choose_backups("type", nullptr, refuse), numbered_existing_backups);
  EXPECT_EQ(choose_backups("type", "nu", refuse), numbered_backups);
  EXPECT_EQ(choose_backups("type", "ex", refuse), numbered_existing_backups);
  // An empty argument counts as none, so the environment decides. An empty variable in turn leads
  // to the default.
  setenv("VERSION_CONTROL", "never", 1);
  EXPECT_EQ(choose_backups("type", "", refuse), simple_backups);
  setenv("VERSION_CONTROL", "", 1);
  EXPECT_EQ(choose_backups("type", nullptr, refuse), numbered_existing_backups);
  // "n" begins keywords with different meanings. In the list of valid ones, those with the same
  // meaning share a line.
  EXPECT_EXIT(choose_backups("type", "n", refuse), ExitedWithCode(7),
              "ambiguous argument `n' for `type'\nValid arguments are:\n  - `none', `off'\n");

  // "on" begins both "one" and "only", but their values are equal, so the first is the answer.
  // "only" matches exactly. An empty text begins all three, and their values differ.
  constexpr Keyword KEYWORDS[] = {{"one", 1}, {"only", 1}, {"two", 2}};
  EXPECT_EQ(match_keyword("on", KEYWORDS), 0);
  EXPECT_EQ(match_keyword("only", KEYWORDS), 1);
  EXPECT_EQ(match_keyword("", KEYWORDS), AMBIGUOUS_KEYWORD);
  EXPECT_EQ(match_keyword("onlyest", KEYWORDS), NO_KEYWORD);
  EXPECT_EQ(keyword_of_value(1, KEYWORDS), "one");
  EXPECT_EQ(keyword_of_value(3, KEYWORDS), "");
}

TEST(Modes, AreWrittenInManyWays) {
  // Some cases depend on the order or on what was there before. "u+r-w+x" takes 0200 to 0600, 0400
  // and 0500. "o=g" on 0750 copies 5 from the group. "=r" without a class ignores the old 0777 and
  // gives 0444 under a umask of 022. "+X" adds x to the directory but not to the file with the
  // same permissions.
  const struct {
    const char* text;
    mode_t old, umask, expected;
  } cases[] = {
      {"755", 0, 0, 0755},
      {"0755", 07777, 0, 0755},
      {"u=rwx,go=rx", 0, 0, 0755},
      {"a-w", 0644, 0, 0444},
      {"g=u", 0640, 0, 0660},
      {"+X", 0644, 0, 0644},
      {"+X", S_IFDIR | 0644, 0, 0755},
      {"+w", 0444, 022, 0644},
      {"=r", 0777, 022, 0444},
      {"u+s,g+s,o+t", 0, 0, 07000},
      {"u+r-w+x", 0200, 0, 0500},
      {"go=", 0777, 0, 0700},
      {"u+s", 0, 0, 04000},
      {"o=g", 0750, 0, 0755},
      {"ug=o", 0001, 0, 0111},
  };
  for (const auto& one : cases) {
    const auto changes = compile_mode(one.text);
    // The next line dereferences `changes`, so the test can't go on without it.
    ASSERT_TRUE(changes) << one.text;
    EXPECT_EQ(apply_mode(one.old, *changes, one.umask), one.expected) << one.text;
  }
  // Each breaks one rule: no operation, a comma without a clause on either side, a digit or letter
  // that doesn't exist, a value above 07777, or a permission after a copied class. The last has so
  // many digits that its value would overflow if the limit were checked only at the end.
  for (const char* text :
       {"", "u", "u+r,", "8", "07777x", "17777", "u+y", "u=gr", ",u+r", "77777777777777777"})
    EXPECT_FALSE(compile_mode(text)) << text;

  const house::ScratchFolder scratch;
  // `chmod` isn't subject to the umask, so the file has exactly this mode.
  chmod(scratch.write("f", "").c_str(), 0604);
  EXPECT_EQ(apply_mode(0777, mode_of_file(scratch.path("f")).value(), 0), 0604U);
  EXPECT_FALSE(mode_of_file(scratch.path("none")));
}

TEST(Directories, GetTheirModesWhenAllIsInThem) {
  const house::ScratchFolder scratch;
  const std::string start = std::filesystem::current_path();
  const auto mode = [&](const std::string& name) {
    // Zeroed, so that a missing file gives mode 0 instead of a random one.
    struct stat status = {};
    stat(scratch.path(name).c_str(), &status);
    return status.st_mode & 07777;
  };
  // Would turn 0555 into 0550 if it applied to the parents.
  const mode_t old_umask = umask(027);
  int error = 0;
  // 0555 doesn't let an ordinary user create anything inside. This works because the parents are
  // writable until "c" is in place. The doubled slash and the one at the end must not count as
  // components.
  EXPECT_TRUE(
      make_directories(scratch.path("a//b/c/"), {.mode = 0700, .parent_mode = 0555}, error));
  EXPECT_EQ(mode("a"), 0555U);
  EXPECT_EQ(mode("a/b"), 0555U);
  EXPECT_EQ(mode("a/b/c"), 0700U);

  // What is there already keeps its mode, unless there are special bits; or keeps it altogether.
  EXPECT_TRUE(make_directories(scratch.path("a"), {.mode = 0700}, error));
  EXPECT_EQ(mode("a"), 0555U);
  EXPECT_TRUE(make_directories(scratch.path("a"), {.mode = 01755, .keeps_existing = true}, error));
  EXPECT_EQ(mode("a"), 0555U);
  EXPECT_TRUE(make_directories(scratch.path("a"), {.mode = 01755}, error));
  EXPECT_EQ(mode("a"), 01755U);
  // Once "new" is made, "." is there already, which must not count as a failure.
  EXPECT_TRUE(make_directories(scratch.path("new/."), {}, error));

  // A failure halfway leaves the process where and as it was.
  std::filesystem::create_symlink("nowhere", scratch.path("broken"));
  testing::internal::CaptureStderr();
  // "x" is created, ".." leads back, and then `mkdir` fails at the broken link because its name is
  // taken. It can't be entered either, and the message has to give the first reason, "File
  // exists", not that of `chdir`.
  EXPECT_FALSE(make_directories(scratch.path("x/../broken/y"), {}, error));
  EXPECT_THAT(
      testing::internal::GetCapturedStderr(),
      HasSubstr("cannot create directory `" + scratch.path("x/../broken") + "': File exists\n"));
  EXPECT_EQ(std::filesystem::current_path(), start);
  // The umask can only be read by setting it, so this line checks it and restores the one from
  // before the test.
  EXPECT_EQ(umask(old_umask), 027U);
  EXPECT_EQ(error, 0);
}

TEST(WorkingDirectory, HasAWayBackOfAnyLength) {
  const house::ScratchFolder scratch;
  const SavedDirectory start;
  ASSERT_TRUE(start.is_known());
  std::string deep = scratch.path();
  ASSERT_EQ(chdir(deep.c_str()), 0);
  const std::string part(200, 'd');
  // Goes beyond the 4096 bytes that Linux accepts in one path. The directories have to be made
  // step by step, since no single call could take the full name.
  while (deep.size() < 5000) {
    mkdir(part.c_str(), 0755);
    ASSERT_EQ(chdir(part.c_str()), 0);
    deep += "//" + part;
  }
  // The text of such a path can't be checked with one `stat`, so the inode of "." tells whether
  // the same place was reached.
  struct stat expected, found;
  ASSERT_EQ(stat(".", &expected), 0);
  ASSERT_EQ(start.restore(), 0);

  EXPECT_EQ(chdir_long(deep), 0);
  ASSERT_EQ(stat(".", &found), 0);
  EXPECT_EQ(found.st_ino, expected.st_ino);
  ASSERT_EQ(start.restore(), 0);
  EXPECT_EQ(chdir_long(deep + "/none"), -1);
  EXPECT_EQ(errno, ENOENT);
  // A single component of this length can't be divided into shorter steps, so the error remains.
  EXPECT_EQ(chdir_long(std::string(5000, 'd')), -1);
  EXPECT_EQ(errno, ENAMETOOLONG);
}

TEST(WorkingDirectory, IsNotTheOnlyBeginningOfANamePath) {
  const house::ScratchFolder scratch;
  scratch.write("f", "text");
  std::filesystem::create_symlink("f", scratch.path("link"));
  std::filesystem::create_directory(scratch.path("d"));
  const int directory = open_at(FROM_WORKING_DIRECTORY, scratch.path().c_str(), O_RDONLY);
  struct stat status;
  // "link" points to "f". With the flag the link itself is examined, without it the file behind
  // it.
  EXPECT_EQ(status_at(directory, "link", &status, STATUS_OF_LINK), 0);
  EXPECT_TRUE(S_ISLNK(status.st_mode));
  EXPECT_EQ(status_at(directory, "link", &status, 0), 0);
  EXPECT_TRUE(S_ISREG(status.st_mode));
  // A directory is removed only when the flag asks for it.
  EXPECT_EQ(remove_at(directory, "d", 0), -1);
  EXPECT_EQ(remove_at(directory, "d", REMOVE_DIRECTORY), 0);
  // Takes away the link and not its target: "f" is the one entry found below.
  EXPECT_EQ(remove_at(directory, "link", 0), 0);
  DIR* const stream = read_at(directory);
  ASSERT_TRUE(stream);
  closedir(stream);
  EXPECT_EQ(read_directory(scratch.path()), std::vector<std::string>{"f"});
  EXPECT_FALSE(read_directory(scratch.path("f")));
}

TEST(Io, ReadsLinksOfAnyLength) {
  const house::ScratchFolder scratch;
  // The lengths lie on both sides of 128, and the last is close to the longest target that Linux
  // allows. The targets needn't exist, since a link is read without being followed.
  for (const size_t length : {1, 127, 128, 129, 4000}) {
    const std::string target(length, 't');
    std::filesystem::create_symlink(target, scratch.path(std::to_string(length)));
    EXPECT_EQ(read_link(scratch.path(std::to_string(length))), target);
  }
  // A directory is no link and gives no result.
  EXPECT_FALSE(read_link(scratch.path()));
}

TEST(Io, KeepsFilesOffTheStandardDescriptors) {
  // `open` takes the lowest free descriptor, which would be 0 here. The result has to be above 2,
  // and the failing `close(0)` shows that nothing was left open in that place.
  EXPECT_EXIT(
      {
        close(0);
        close(1);
        std::exit(safe_open("/dev/null", O_RDONLY) > 2 && close(0) != 0 ? 0 : 1);
      },
      ExitedWithCode(0), "");
}

TEST(Message, EndsTheProgram) {
  // The handler is called directly, so no memory has to run out. `begin_program` changes the whole
  // process, which is one more reason for the child.
  EXPECT_EXIT(
      {
        begin_program("tool", 3);
        std::get_new_handler()();
      },
      ExitedWithCode(3), "^tool: memory exhausted\n$");
  // Every write to /dev/full fails for lack of space. The text waits in the buffer until the check
  // at exit closes stdout, and that check replaces the status 0 with 3.
  EXPECT_EXIT(
      {
        begin_program("tool", 3);
        output_name = "list";
        std::freopen("/dev/full", "w", stdout);
        std::puts("text");
        std::exit(0);
      },
      ExitedWithCode(3), "^tool: list: write error: No space left on device\n$");
}

TEST(Message, NamesUpToNineAuthors) {
  // Without a command the first line is just product and version. The names are compared from
  // "Written" on, so the notice before it may change.
  const auto authors = [](std::initializer_list<const char*> names) {
    testing::internal::CaptureStdout();
    print_version(nullptr, "product", "1", names);
    const std::string text = testing::internal::GetCapturedStdout();
    EXPECT_EQ(text.find("product 1\n"), 0U);
    return text.substr(text.find("Written"));
  };
  EXPECT_EQ(authors({"A"}), "Written by A.\n");
  // Two names have no comma, three have one before "and" too, and from the tenth on "others"
  // stands for the rest.
  EXPECT_EQ(authors({"A", "B"}), "Written by A and B.\n");
  EXPECT_EQ(authors({"A", "B", "C"}), "Written by A, B, and C.\n");
  EXPECT_EQ(authors({"A", "B", "C", "D", "E", "F", "G", "H", "I", "J"}),
            "Written by A, B, C, D, E, F, G, H, I, and others.\n");
}

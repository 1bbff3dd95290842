// The copy engine with all its options, most of which `install` never uses.

#include <gmock/gmock.h>
#include <sys/acl.h>
#include <sys/stat.h>

#include "system/install/access_list.h"
#include "system/install/tests/work_folder.h"

using testing::HasSubstr;
using testing::StartsWith;

namespace {

/// There are a file `f` ("old"), its second name `hard`, its link `soft`, another file `g` ("new")
/// and an empty directory `d`.
void Check(std::initializer_list<Case> cases) {
  // Each case begins with these files anew. It expects what the command prints, errors included,
  // then `= ` and the exit status.
  CheckAfter("echo old >f; ln f hard; ln -s f soft; echo new >g; mkdir d", cases);
}

// Sorting is needed, as find follows the directory's own order, which may differ between two equal
// trees.
constexpr char LIST[] = "find . -mindepth 1 -printf '%P %M %n %U %s %l %T@\\n' | sort";

}  // namespace

// `f`, `hard` and the target of `soft` are one inode, so writing to one would overwrite the data
// being read. Removing the destination first helps if it is another name, as the source keeps its
// own; with `f f` the source itself would go. With `hard_link` nothing is left to do, as the names
// are linked already.
TEST(Copy, KnowsFilesThatAreTheSame) {
  Check({
      {"copy-driver -- f f", "copy: `f' and `f' are the same file\n= 1\n"},
      {"copy-driver -- f hard", "copy: `f' and `hard' are the same file\n= 1\n"},
      {"copy-driver follow_links=4 -- f soft", "copy: `f' and `soft' are the same file\n= 1\n"},
      {"copy-driver -- f soft", "copy: `f' and `soft' are the same file\n= 1\n"},
      {"copy-driver -- soft soft", "copy: `soft' and `soft' are the same file\n= 1\n"},
      {"copy-driver hard_link -- f hard", "= 0\n"},
      // A new file takes the place of a second name.
      {"copy-driver remove_before_open -- f hard && stat -c %h f hard", "1\n1\n= 0\n"},
      {"copy-driver remove_before_open follow_links=4 -- f soft && stat -c %F soft",
       "regular file\n= 0\n"},
      {"copy-driver remove_before_open -- f f", "copy: `f' and `f' are the same file\n= 1\n"},
      {"copy-driver backup_type=1 -- f hard && ls && stat -c %h hard",
       "d\nf\ng\nhard\nhard~\nsoft\n1\n= 0\n"},
      {"copy-driver backup_type=1 -- f f", "copy: `f' and `f' are the same file\n= 1\n"},
      // Its backup would leave the link leading to nothing.
      {"copy-driver backup_type=1 follow_links=4 -- soft f",
       "copy: `soft' and `f' are the same file\n= 1\n"},
  });
}

// With `tables`, a destination made earlier in the same run is protected: `g` may not replace the
// `d/x` just made from `f`. A numbered backup lifts this, since `old` survives in `x.~1~`. A
// source named twice, even as `./f`, is copied once, so the final status 2 is that of ls.
TEST(Copy, LooksAtWhatIsThere) {
  // In the loop of answers only `y` replaces `g`. The new file is writable, so the later questions
  // no longer mention mode 0444. Questions end without a line break, so the next output continues
  // their line.
  Check({
      {"copy-driver -- none x; copy-driver -- f g/x; copy-driver -- d x",
       "copy: cannot stat `none': No such file or directory\n"
       "copy: cannot stat `g/x': Not a directory\n"
       "copy: omitting directory `d'\n= 1\n"},
      {"copy-driver -- f d; copy-driver recursive -- d f",
       "copy: cannot overwrite directory `d' with non-directory\n"
       "copy: cannot overwrite non-directory `f' with directory `d'\n= 1\n"},
      {"copy-driver tables -- f d/x g d/x; cat d/x",
       "copy: will not overwrite just-created `d/x' with `g'\nold\n= 0\n"},
      {"copy-driver tables backup_type=3 -- f x g x && cat x x.~1~", "new\nold\n= 0\n"},
      {"copy-driver tables -- f x ./f y; ls x y",
       "copy: warning: source file `./f' specified more than once\n"
       "ls: cannot access 'y': No such file or directory\nx\n= 2\n"},
      {"copy-driver prompt_mode=2 -- f g; cat g", "new\n= 0\n"},
      {"chmod 444 g; for answer in y n ''; do echo $answer | powerless copy-driver "
       "remove_before_open verbose prompt_mode=3 -- f g; done; cat g",
       "copy: overwrite `g', overriding mode 0444? `f' -> `g'\n"
       "copy: overwrite `g'? copy: overwrite `g'? old\n= 0\n"},
  });
}

// The second name `hard` tells the two ways apart: it shows `new` if the old inode was written
// into, and `old` if `f` became a new file.
TEST(Copy, ReplacesOrRewritesTheOldFile) {
  // Backing up `g` as `g~` would overwrite the source `./g~`, so that copy is refused. The 6
  // entries at the end are `d f g g~ hard soft`: a failed backup neither loses a file nor leaves
  // one behind.
  Check({
      // Into the old file: all its names see it. A shorter text leaves no tail.
      {"echo longer than that >f; copy-driver -- g f && cat hard", "new\n= 0\n"},
      {"copy-driver remove_before_open -- g f && cat f hard", "new\nold\n= 0\n"},
      {"copy-driver keep_links -- g f && cat f hard", "new\nold\n= 0\n"},
      {"chmod 444 f; powerless copy-driver -- g f; powerless copy-driver "
       "remove_after_failed_open -- g f; cat f hard",
       "copy: cannot create regular file `f': Permission denied\nnew\nold\n= 0\n"},
      // The target of a link is written, or made; but a link that is to go leads nowhere.
      {"copy-driver follow_links=4 -- g soft && cat f; ln -s target empty; copy-driver "
       "follow_links=4 -- g empty && cat target",
       "new\nnew\n= 0\n"},
      {"ln -s target empty; copy-driver follow_links=4 remove_before_open backup_type=1 -- g empty "
       "&& cat empty && readlink empty~; ls target",
       "new\ntarget\nls: cannot access 'target': No such file or directory\n= 2\n"},
      {"echo x >g~; copy-driver verbose backup_type=1 -- f g && cat g g~",
       "`f' -> `g' (backup: `g~')\nold\nnew\n= 0\n"},
      {"copy-driver backup_type=1 -- f g~; copy-driver backup_type=1 -- ./g~ g; cat g g~",
       "copy: backing up `g' would destroy source;  `./g~' not copied\nnew\nold\n= 0\n"},
      {"touch d/x; chmod 555 d; for how in remove_before_open backup_type=1; do powerless "
       "copy-driver $how -- f d/x; done",
       "copy: cannot remove `d/x': Permission denied\n"
       "copy: cannot backup `d/x': Permission denied\n= 1\n"},
      {"mkdir g~; copy-driver backup_type=1 -- f g; cat g; ls -A | wc -l",
       "copy: cannot backup `g': Is a directory\nnew\n6\n= 0\n"},
  });
}

// A relative link is read from the folder that holds it, so `d/x` leading to `f` would mean `d/f`.
// That is why `./y` may get such a link and `d/x` may not, while `/dev/null` works from anywhere.
TEST(Copy, MakesLinks) {
  // The output `2 2 1 2` is two link counts and then the names `1` and `2`: the old `d/2` gave way
  // to a link, and nothing else stayed in `d`.
  Check({
      {"copy-driver hard_link -- f x && stat -c %h x", "3\n= 0\n"},
      {"copy-driver hard_link -- f g; copy-driver hard_link remove_before_open -- f g && cat g",
       "copy: cannot create link `g': File exists\nold\n= 0\n"},
      {"copy-driver symbolic_link -- f x && readlink x; copy-driver symbolic_link -- f ./y; "
       "copy-driver symbolic_link -- f d/x",
       "f\ncopy: `d/x': can make relative symbolic links only in current directory\n= 1\n"},
      {"copy-driver symbolic_link -- /dev/null d/x && readlink d/x; copy-driver symbolic_link -- "
       "/dev/null g",
       "/dev/null\ncopy: cannot create symbolic link `g' to `/dev/null': File exists\n= 1\n"},
      {"copy-driver -- soft x && readlink x; ln -s other y; copy-driver -- soft y && readlink y",
       "f\nf\n= 0\n"},
      // Names of one file stay that.
      {"copy-driver keep_links -- f d/1 hard d/2 && stat -c %h d/1 d/2", "2\n2\n= 0\n"},
      {"touch d/2; copy-driver keep_links -- f d/1 hard d/2 && stat -c %h d/* && ls -A d",
       "2\n2\n1\n2\n= 0\n"},
      {"{ copy-driver hard_link symbolic_link -- f x; true; } 2>&1 | grep -o 'Assertion.*'",
       "Assertion `!(options.hard_link && options.symbolic_link)' failed.\n= 0\n"},
  });
}

// `renamed` means that the caller has no source left to remove, so it also appears when the move
// was declined. Moving `f` onto `hard` is special: rename(2) does nothing for two names of one
// file, and yet `f` must be gone afterwards.
TEST(Copy, Moves) {
  // `stdin_is_tty` is only a claim here, as the answer `n` comes through a pipe. It brings up the
  // question for an unwritable `g` even without `prompt_mode`.
  Check({
      {"copy-driver verbose move_mode -- f g && cat g && ls",
       "`f' -> `g'\nrenamed\nold\nd\ng\nhard\nsoft\n= 0\n"},
      {"copy-driver move_mode backup_type=3 -- f g && cat g g.~1~", "renamed\nold\nnew\n= 0\n"},
      {"copy-driver move_mode -- f hard && ls", "renamed\nd\ng\nhard\nsoft\n= 0\n"},
      {"copy-driver move_mode recursive -- d d/x; ls -d d",
       "copy: cannot move `d' to a subdirectory of itself, `d/x'\ninto itself\nd\n= 0\n"},
      {"copy-driver move_mode -- f none/x; copy-driver move_mode backup_type=1 -- f~ f",
       "copy: cannot move `f' to `none/x': No such file or directory\n"
       "copy: cannot stat `f~': No such file or directory\n= 1\n"},
      {"echo x >f~; copy-driver move_mode backup_type=1 -- f~ f",
       "copy: backing up `f' would destroy source;  `f~' not moved\n= 1\n"},
      // Not moved, and yet nothing is left to do.
      {"copy-driver move_mode prompt_mode=2 -- f g && cat g", "renamed\nnew\n= 0\n"},
      {"chmod 444 g; echo n | powerless copy-driver move_mode stdin_is_tty -- f g; cat g",
       "copy: overwrite `g', overriding mode 0444? renamed\nnew\n= 0\n"},
  });
}

// rename(2) can't cross file systems, so the file is copied instead. `f` is still listed and
// `renamed` is not printed: removing the source is left to the caller. Mode 640 arrives without
// `keep_mode`, as a move keeps it anyway.
TEST(Copy, MovesToAnotherDisk) {
  if (!house::MayMount()) GTEST_SKIP() << "needs the right to mount";
  Check({
      {"mount -t tmpfs t d; chmod 640 f; echo x >d/f; copy-driver move_mode backup_type=1 -- f "
       "d/f; "
       "stat -c %a d/f; cat d/f d/f~; ls",
       "640\nold\nx\nd\nf\ng\nhard\nsoft\n= 0\n"},
      {"mount -t tmpfs t d; mkdir -p from/sub d/from; copy-driver move_mode recursive -- from "
       "d/from; "
       "copy-driver move_mode recursive -- from d/to; ls d/to",
       "copy: inter-device move failed: `from' to `d/from'; unable to remove target: Is a "
       "directory\nsub\n= 0\n"},
  });
}

TEST(Copy, CopiesWholeTrees) {
  // Unlike the cases of Check(), these commands share one folder and build on each other.
  const WorkFolder run;
  // The order matters: `closed` loses its write permission only once its file is there, and the
  // times are set last, since adding entries changes a directory's time.
  run(R"(mkdir -p from/closed from/sub/deep; cd from
         echo 1 >closed/a; ln closed/a sub/hard; ln -s nowhere sub/link; mkfifo -m 604 pipe
         echo 2 >'sub/deep/a b'; chmod 4755 sub/deep/*; touch -d '2001-02-03 04:05:06.789012' closed/a
         chmod 555 closed; chmod 3777 sub; find . ! -type l -exec touch -r closed/a {} +)");
  EXPECT_EQ(run("copy-driver recursive keep_owner keep_mode keep_times keep_links -- from to"),
            "= 0\n");
  // `sub/link` got no fixed time above, so its line is dropped. `sub/hard` stays in, and its link
  // count of 2 shows whether `keep_links` worked.
  const std::string before = run("cd from; " + std::string(LIST) + " | grep -v link");
  EXPECT_EQ(run("cd to; " + std::string(LIST) + " | grep -v link"), before);
  // Size 2 is the digit and its line break; two spaces follow because the link target is empty.
  // The set-user-ID bit is the delicate part: a change of owner can clear it, so the mode has to
  // be set after the owner.
  EXPECT_THAT(before, HasSubstr("sub/deep/a b -rwsr-xr-x 1 " + std::to_string(getuid()) +
                                " 2  981173106.7890120000\n"));

  // Without these options the umask holds; a directory that is closed to its owner stays so.
  EXPECT_EQ(run("umask 77; copy-driver recursive verbose -- from/closed new; stat -c %a new new/a"),
            "`from/closed' -> `new'\n`from/closed/a' -> `new/a'\n500\n600\n= 0\n");
  // Without this check the copy would keep finding its own new directory inside the source.
  EXPECT_EQ(run("copy-driver recursive -- from from/sub/new"),
            "copy: cannot copy a directory, `from', into itself, `from/sub/new'\ninto itself\n"
            "= 1\n");
  EXPECT_EQ(run("mkdir loop; ln -s . loop/again; copy-driver recursive follow_links=4 -- loop x"),
            "copy: cannot copy cyclic symbolic link `loop/again'\n= 1\n");
  // Mode 300 lets the owner enter the directory but not list it. Root would not be stopped by
  // that, hence `powerless`.
  EXPECT_EQ(run("mkdir secret; chmod 300 secret; powerless copy-driver recursive -- secret x2"),
            "copy: cannot access `secret': Permission denied\n= 1\n");
  if (!house::MayMount()) GTEST_SKIP() << "the last case needs the right to mount";
  // The mount point is made as an empty directory, but `b` on the other file system is left out.
  EXPECT_EQ(run("mkdir -p disk/other; mount -t tmpfs t disk/other; touch disk/a disk/other/b\n"
                "copy-driver recursive same_file_system_only -- disk copied; find copied | sort"),
            "copied\ncopied/a\ncopied/other\n= 0\n");
}

// A skipped file counts as a success and prints `renamed`. The first two cases differ by a tenth
// of a second, so comparing whole seconds would not do. In the third, 100.123456789 counts as
// 100.123456 and is skipped in the second round, while 100.123457 is newer and is copied.
TEST(Copy, LeavesNewerFilesAlone) {
  Check({
      {"touch -d @100.5 f; touch -d @100.4 g; copy-driver update_only -- g f; cat f",
       "renamed\nold\n= 0\n"},
      {"touch -d @100.5 f; touch -d @100.4 g; copy-driver update_only -- f g; cat g", "old\n= 0\n"},
      // What was copied with its times counts as new, though nanoseconds got lost.
      {"touch -d @100.123456789 f; for i in 1 2; do copy-driver verbose update_only keep_times -- "
       "f "
       "x; done; touch -d @100.123457 f; copy-driver verbose update_only keep_times -- f x",
       "`f' -> `x'\nrenamed\n`f' -> `x'\n= 0\n"},
      // Times that look like full seconds may have come from a coarser disk: it is tried out.
      {"touch -d @100 x; touch -d @100.7 f; copy-driver verbose update_only keep_times -- f x",
       "`f' -> `x'\n= 0\n"},
  });
}

// Mode 1 makes no holes, mode 2 makes them where the source has some, and mode 3 also for zeros
// that were written out. stat counts blocks of 512 bytes: 100000 bytes need at least 196 when
// written out, so fewer than 100 means a hole.
TEST(Copy, KeepsHoles) {
  // The second command stops the copy at its first lseek, appends `live` to the source and lets it
  // go on, so the hole is no longer the end. The log's first word is the process number. Leak
  // detection is off, as it doesn't work under strace.
  const WorkFolder run;
  run("truncate -s 1M hole; truncate -s 100000 end; echo x >>end; head -c 100000 /dev/zero >full; "
      "{ echo x; head -c 99999 /dev/zero; } >begin");
  EXPECT_EQ(run(R"(
    for mode in 1 2 3; do for file in hole end full begin; do
      copy-driver sparse_mode=$mode -- $file x && cmp $file x && stat -c '%b' x >blocks
      if [ $(cat blocks) -lt 100 ]; then echo $mode $file; fi
      rm x
    done; done)"),
            "2 hole\n2 end\n3 hole\n3 end\n3 full\n3 begin\n= 0\n");
  // A recording goes on just when its last hole was found.
  EXPECT_EQ(run(R"(
    ASAN_OPTIONS=detect_leaks=0 strace -f -o log -e inject=lseek:signal=STOP:when=1 \
      copy-driver sparse_mode=3 -- hole x &
    until grep -qs 'stopped by' log; do sleep 0.01; done
    echo live >>hole; kill -CONT $(sed 's/ .*//;q' log); wait; cmp hole x)"),
            "= 0\n");
}

// The 100000 bytes don't fit into 64k, so each copy fails midway. The folder must then look as
// before: `f` and `f~` with their own texts, and no unfinished file.
TEST(Copy, LosesNothingToAFullDisk) {
  if (!house::MayMount()) GTEST_SKIP() << "needs the right to mount";
  const WorkFolder run;
  run("mkdir disk; mount -t tmpfs -o size=64k t disk; head -c 100000 /dev/urandom >big; cd disk; "
      "echo old >f; echo older >f~");
  for (const std::string how : {"remove_before_open", "backup_type=1", "keep_times"}) {
    const std::string output =
        run("copy-driver verbose " + how + " -- big disk/" + (how == "keep_times" ? "new" : "f"));
    EXPECT_THAT(output, HasSubstr("No space left on device\n"));
    EXPECT_THAT(output, testing::EndsWith("= 1\n"));
    // The backup takes the name of the existing `f~`, so undoing it has to bring back both files:
    // `old` as `f` and `older` as `f~`.
    if (how == "backup_type=1") {
      EXPECT_THAT(output, StartsWith("`big' -> `disk/f' (backup: `disk/f~')\n"));
      EXPECT_THAT(output, HasSubstr("\n`disk/f~' -> `disk/f' (unbackup)\n"));
    }
    EXPECT_EQ(run("cd disk; ls -A; cat f f~"), "f\nf~\nold\nolder\n= 0\n") << how;
  }
}

// Without root's rights a file can't be given to user 1. This passes in silence unless
// `owner_change_privileged` is set. Even with `require_keep` the old text survives only if
// `remove_before_open` is given too; otherwise `f` has already been written into. Where cat comes
// last, the status is cat's.
TEST(Copy, SaysWhatItCannotKeep) {
  if (!CanGiveFilesAway()) GTEST_SKIP() << "needs root";
  // Other users can't, and know it.
  Check({
      {"chown 1 g; powerless copy-driver keep_owner -- g x", "= 0\n"},
      {"chown 1 g; powerless copy-driver keep_owner owner_change_privileged -- g x; cat x",
       "copy: failed to preserve ownership for `x': Operation not permitted\nnew\n= 0\n"},
      {"chown 1 g; powerless copy-driver keep_owner owner_change_privileged require_keep -- g f; "
       "cat f",
       "copy: failed to preserve ownership for `f': Operation not permitted\nnew\n= 0\n"},
      {"chown 1 g; powerless copy-driver keep_owner owner_change_privileged require_keep "
       "remove_before_open -- g f; cat f",
       "copy: failed to preserve ownership for `f': Operation not permitted\nold\n= 0\n"},
  });
}

TEST(Copy, KeepsAccessLists) {
  const WorkFolder run;
  run("echo text >f; chmod 640 f; echo old >g; mkdir d");
  const auto set = [&](const char* name, acl_type_t type, const char* text) {
    const acl_t acl = acl_from_text(text);
    EXPECT_EQ(acl_set_file(run.path(name).c_str(), type, acl), 0) << name;
    acl_free(acl);
  };
  const auto get = [&](const char* name, acl_type_t type = ACL_TYPE_ACCESS) {
    const acl_t acl = acl_get_file(run.path(name).c_str(), type);
    char* const text = acl_to_text(acl, nullptr);
    // The text belongs to the ACL library, so it has to be copied before it is freed.
    const std::string result = text;
    acl_free(text);
    acl_free(acl);
    return result;
  };
  // Written just as acl_to_text() prints it, so it can be compared directly. With such a list the
  // group bits of the mode show the mask, which turns the 640 of `f` into 660.
  constexpr char FOR_A_USER[] = "user::rw-\nuser:root:rw-\ngroup::r--\nmask::rw-\nother::---\n";
  set("f", ACL_TYPE_ACCESS, FOR_A_USER);
  struct stat status;
  ASSERT_EQ(stat(run.path("f").c_str(), &status), 0);
  EXPECT_EQ(has_access_list(run.path("f"), status), 1);
  // The status passed is still that of `f`, so the 0 has to come from the list of `g` itself.
  EXPECT_EQ(has_access_list(run.path("g"), status), 0);

  for (const char* name : {"new", "g"}) {
    EXPECT_EQ(run("copy-driver keep_mode -- f " + std::string(name)), "= 0\n");
    EXPECT_EQ(get(name), FOR_A_USER);
  }
  // A file of one exact mode has nobody else's entries, even if the directory hands them out.
  set("d", ACL_TYPE_DEFAULT, FOR_A_USER);
  EXPECT_EQ(run("copy-driver -- f d/1; copy-driver force_mode mode=0600 -- f d/2; install f d/3"),
            "= 0\n");
  EXPECT_THAT(get("d/1"), HasSubstr("user:root"));
  EXPECT_EQ(get("d/2"), "user::rw-\ngroup::---\nother::---\n");
  // Mode 755 comes from `install`, which was given none, and the inherited entry for root is gone.
  EXPECT_EQ(get("d/3"), "user::rwx\ngroup::r-x\nother::r-x\n");

  // A directory has a second list, the one its new entries inherit, which has to be copied as
  // well.
  EXPECT_EQ(run("copy-driver recursive keep_mode -- d e"), "= 0\n");
  EXPECT_EQ(get("e", ACL_TYPE_DEFAULT), FOR_A_USER);

  // A file system without lists.
  if (run("mkdir plain; mount -t ramfs r plain").ends_with("= 0\n")) {
    // Losing the list is reported, but the mode still arrives as 660, with the mask as its group
    // bits. Reading from `plain` is no error, so `3` gets its 4711 in silence.
    EXPECT_EQ(run("copy-driver keep_mode -- f plain/1; copy-driver force_mode mode=04711 -- f "
                  "plain/2; copy-driver keep_mode -- plain/2 3; stat -c %a plain/* 3"),
              "copy: preserving permissions for `plain/1': Operation not supported\n"
              "660\n4711\n4711\n= 0\n");
  }
}

// The label for new files stays in force until it is changed, so it is reset to '' after the copy;
// later files would get it otherwise. An existing `g` is not created anew, so its label is set on
// the open file.
TEST(Copy, KeepsSecurityContexts) {
  // In the loop `g` shows 1 twice: the first copy goes on despite the refused label, while the
  // second, with `require_keep`, stops before the 2 reaches `g`.
  Check({
      {"preloaded copy-driver keep_context -- f x",
       "[create as 'label-of-f']\n[create as '']\n= 0\n"},
      {"preloaded copy-driver keep_context -- f g",
       "[create as 'label-of-f']\n[open file becomes 'label-of-f']\n[create as '']\n= 0\n"},
      {"echo 1 >refused; for how in '' require_keep; do preloaded copy-driver keep_context $how -- "
       "refused g; cat g; echo 2 >refused; done",
       "copy: cannot set setfscreatecon `label-of-refused': Invalid argument\n1\n"
       "copy: cannot set setfscreatecon `label-of-refused': Invalid argument\n1\n= 0\n"},
      {"touch unlabelled; preloaded copy-driver keep_context -- unlabelled g", "= 0\n"},
      {"touch unlabelled-broken; preloaded copy-driver keep_context -- unlabelled-broken g; cat g",
       "copy: cannot lgetfilecon `unlabelled-broken': Input/output error\nnew\n= 0\n"},
  });
}

// `g` still reads `new` after a refusal, although `remove_before_open` is set: the source has to
// be opened and compared with what was seen before, and only then may the destination be removed.
TEST(Copy, RefusesASourceThatWasReplaced) {
  Check(
      {{"REPLACED=f REPLACEMENT=hard2 preloaded copy-driver remove_before_open -- f g; cat g",
        "old\n= 0\n"},
       {"REPLACED=f REPLACEMENT=soft preloaded copy-driver remove_before_open -- f g; cat g",
        "copy: cannot open `f' for reading: Too many levels of symbolic links\nnew\n= 0\n"},
       {"echo other >h; REPLACED=f REPLACEMENT=h preloaded copy-driver remove_before_open -- f g; "
        "cat g",
        "copy: skipping file `f', as it was replaced while being copied\nnew\n= 0\n"}});
}

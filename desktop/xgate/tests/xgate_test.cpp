#include <gmock/gmock.h>

#include "support/command.h"
#include "support/scratch_folder.h"

using testing::HasSubstr;
using testing::Not;

namespace {

/// Runs a line where /etc/X11 and /tmp are new, and `X` is a server that tells what it gets. `user`
/// starts a program as nobody. The wrapper is ./xgate, with root's rights.
std::string Start(const std::string& config, const std::string& line) {
  const house::ScratchFolder scratch;
  const std::string script = scratch.write("script", R"(
    set -e
    renice -n 0 $$ >/dev/null  # the server's priority counts from there
    mount -t tmpfs none /etc/X11; cd /etc/X11
    cp "$HOUSE_BUILD/bin/xgate" .; chmod 4755 xgate
    cat >server <<'END'
#!/bin/bash -p
echo "arguments: $*; user $EUID of $UID; $(nice); $PWD; ${HOME-no home} $(umask) ${EVIL-clean}"
END
    chmod +x server; ln -s server X
    )" + (config.empty() ? "" : "printf '" + config + "' >xgate.config\n") +
                                                         R"(
    mount -t tmpfs -o mode=1777 none /tmp
    user() { umask 0; EVIL=1 HOME=/home setpriv --reuid=65534 --regid=65534 --clear-groups "$@"; }
    set +e
    )" + line + "\necho $?");
  return house::Run("unshare -m bash " + script).output;
}

constexpr char REFUSED[] = "X: user not authorized to run the X server, aborting.\n1\n";

}  // namespace

TEST(Xgate, AdmitsWhomTheConfigurationNames) {
  if (!house::IsRoot() || !house::MayMount()) GTEST_SKIP() << "needs root, who may mount";
  EXPECT_THAT(Start("", "user ./xgate :1"),
              testing::AllOf(HasSubstr("unable to open wrapper config file /etc/X11/xgate.config"),
                             HasSubstr(REFUSED)));
  EXPECT_EQ(Start("# everybody\n allowed_users = anybody  \n", "user ./xgate :1 -dpi 96"),
            "arguments: :1 -dpi 96; user 0 of 65534; 0; /etc/X11; /home 0022 clean\n0\n");
  EXPECT_EQ(Start("allowed_users=Console\n", "user ./xgate </dev/null"), REFUSED);
  EXPECT_EQ(Start("allowed_users=Console\n", "user ./xgate </dev/tty0"),
            "arguments: ; user 0 of 65534; 0; /etc/X11; /home 0022 clean\n0\n");
  // A descriptor for which nobody needs the right to open the console.
  const std::string naming =
      "user /usr/bin/python3 -c 'import os; os.dup2(os.open(\"/dev/tty0\", os.O_PATH), 0); "
      "os.execl(\"./xgate\", \"xgate\")'";
  EXPECT_EQ(Start("allowed_users=Console\n", naming), REFUSED);
  EXPECT_EQ(Start("allowed_users=anybody\nallowed_users=root\n", "user ./xgate"), REFUSED);
  // Whoever isn't admitted may still ask.
  EXPECT_THAT(Start("allowed_users\n", "cd /; user /etc/X11/xgate -version"),
              HasSubstr("arguments: -version; user 65534 of 65534;"));
}

TEST(Xgate, DropsItsRightsForStrangeArguments) {
  if (!house::IsRoot() || !house::MayMount()) GTEST_SKIP() << "needs root, who may mount";
  const std::string anybody = "allowed_users=anybody\n";
  EXPECT_THAT(Start(anybody, "user ./xgate -config /root/x"), HasSubstr("; user 65534 of 65534;"));
  EXPECT_THAT(Start(anybody, "user ./xgate " + std::string(257, 'a')),
              HasSubstr("; user 65534 of 65534;"));
  EXPECT_THAT(Start(anybody, "user ./xgate " + std::string(256, 'a')),
              HasSubstr("; user 0 of 65534;"));
}

TEST(Xgate, SetsThePriority) {
  if (!house::IsRoot() || !house::MayMount()) GTEST_SKIP() << "needs root, who may mount";
  EXPECT_THAT(Start("nice_value=-10\n", "./xgate"), HasSubstr("; -10; "));
  EXPECT_THAT(Start("nice_value=-25\n", "./xgate"), HasSubstr("; 0; "));
}

TEST(Xgate, StopsWhereSomethingIsWrong) {
  if (!house::IsRoot() || !house::MayMount()) GTEST_SKIP() << "needs root, who may mount";
  const struct {
    const char *line, *message;
  } cases[] = {
      {"rm X; ./xgate", "X: cannot stat /etc/X11/X (No such file or directory), aborting.\n"},
      {"ln -sf /usr/bin/X11/X X; ./xgate",
       "X: /etc/X11/X points back to X wrapper executable, aborting.\n"},
      {"ln -s /etc /tmp/other; ln -sf /tmp/other/X11/xgate X; ./xgate",
       "X: /etc/X11/X points back to X wrapper executable, aborting.\n"},
      {"chmod -x server; ./xgate", "/etc/X11/X is not executable\n"},
      {"user mkdir /tmp/.X11-unix; ./xgate",
       "X: /tmp/.X11-unix has suspicious ownership (not root:root), aborting.\n"},
      {"mkdir /tmp/.X11-unix; ./xgate",
       "X: /tmp/.X11-unix has suspicious mode (not 1777) or is not a directory, aborting.\n"},
  };
  for (const auto& [line, message] : cases)
    EXPECT_EQ(Start("nice_value=0\n", line), std::string(message) + "1\n");
}

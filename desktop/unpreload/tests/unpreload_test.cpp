#include <gtest/gtest.h>

#include "support/command.h"
#include "support/scratch_folder.h"

TEST(Unpreload, RemovesTheList) {
  if (!house::IsRoot() || !house::MayMount()) GTEST_SKIP() << "needs root, who may mount";
  // In a mount space where /etc is another folder.
  const house::ScratchFolder scratch;
  scratch.write("ld.so.preload", "");
  const std::string line = "unshare -m sh -c 'mount --bind " + scratch.path() +
                           " /etc && exec \"$HOUSE_BUILD/bin/unpreload\"'; echo $?; ls " +
                           scratch.path();
  EXPECT_EQ(house::Run(line).output, "0\n");
  EXPECT_EQ(house::Run(line).output, "0\n");  // there is none any more
}

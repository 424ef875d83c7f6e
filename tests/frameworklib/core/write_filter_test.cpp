/*
 * Checks that committed files survive a restart of a protected disk, and that the same calls still
 * succeed or fail sensibly where no filter exists. The library keeps its state between
 * WriteFilter_Init and WriteFilter_Deinit, so the fixture deinitializes after each test to give
 * the next a fresh start.
 */
#include "frameworklib/core/write_filter.h"

#include <gmock/gmock.h>

#include "frameworklib/core/last_log_line.h"
#include "platform/files/files.h"
#include "platform/settings.h"
#include "support/host/protected_disk.h"
#include "support/host/temporary_folder.h"

using testing::MatchesRegex;

class WriteFilter : public testing::Test {
 protected:
  // This body runs before folder_ is destroyed, so the library is shut down while the folder still
  // exists.
  ~WriteFilter() override { WriteFilter_Deinit(); }

  TemporaryFolder folder_;
};

TEST_F(WriteFilter, IsNotNeededWhereNothingIsProtected) {
  EXPECT_TRUE(WriteFilter_CommitFile("before the start"));
  EXPECT_TRUE(WriteFilter_Init());
  EXPECT_EQ(last_log_line(), "writefilterlib: write filter not available on this machine");
  // A second start without WriteFilter_Deinit in between is refused.
  EXPECT_FALSE(WriteFilter_Init());

  // With nothing protected there is nothing to commit, so even a missing file succeeds; on the
  // protected disk below the same call fails.
  EXPECT_TRUE(WriteFilter_CommitFile("missing.dat"));
  EXPECT_TRUE(WriteFilter_ReplaceFile("users.dat", "new"));
  EXPECT_EQ(folder_.read("users.dat"), "new");
  EXPECT_FALSE(WriteFilter_ReplaceFile("missing folder/users.dat", "new"));
  EXPECT_FALSE(WriteFilter_Enable());
  EXPECT_FALSE(WriteFilter_IsEnabled());
}

TEST_F(WriteFilter, MayBeMissingOnThePanelComputer) {
  const plat::SettingOverride panel("panel_computer", "on");
  EXPECT_FALSE(WriteFilter_InitForEdition());
  WriteFilter_Deinit();
  EXPECT_TRUE(WriteFilter_Init());
  EXPECT_TRUE(WriteFilter_EmbeddedEdition());
  EXPECT_TRUE(WriteFilter_CommitFile("missing.dat"));
}

TEST_F(WriteFilter, KeepsCommittedFilesOnAProtectedDisk) {
  ProtectedDisk computer;
  if (!computer.IsThere()) GTEST_SKIP() << "no overlay can be mounted here";
  ASSERT_TRUE(WriteFilter_Init());
  EXPECT_EQ(last_log_line(), "writefilterlib: initialization completed");
  EXPECT_TRUE(WriteFilter_IsEnabled());
  EXPECT_FALSE(WriteFilter_Disable() || WriteFilter_Enable()) << "the system switches it";

  EXPECT_TRUE(WriteFilter_ReplaceFile("users.dat", "new"));
  // Written without the filter library, so the wide-character commit on the next line is what has
  // to keep it.
  ASSERT_TRUE(plat::replace_file("café.dat", "wide"));
  EXPECT_TRUE(WriteFilter_CommitFileW(L"café.dat"));
  ASSERT_TRUE(plat::make_folder("Media/deep/er"));
  // A hidden file and one two folders down show that a folder is committed with everything beneath
  // it.
  for (const char* file : {"Media/.hidden", "Media/deep/er/file"}) ASSERT_TRUE(plat::replace_file(file, "a"));
  EXPECT_TRUE(WriteFilter_CommitFolder("Media"));
  EXPECT_TRUE(WriteFilter_CommitFolder("missing"));
  EXPECT_FALSE(WriteFilter_CommitFile("missing.dat"));
  EXPECT_THAT(last_log_line(), MatchesRegex("writefilterlib: '.+/missing.dat' commit failed \\(-1\\)"));

  ASSERT_TRUE(computer.StartAnew());
  EXPECT_EQ(plat::read_file("users.dat"), "new");
  EXPECT_EQ(plat::read_file("café.dat"), "wide");
  EXPECT_TRUE(plat::file_exists("Media/.hidden") && plat::file_exists("Media/deep/er/file"));
}

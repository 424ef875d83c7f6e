#include "frameworklib/core/write_filter.h"

#include <gmock/gmock.h>

#include "frameworklib/core/last_log_line.h"
#include "platform/settings.h"
#include "support/host/temporary_folder.h"

using testing::EndsWith;
using testing::MatchesRegex;

class WriteFilter : public testing::Test {
 protected:
  ~WriteFilter() override { WriteFilter_Deinit(); }

  TemporaryFolder folder_;
};

TEST_F(WriteFilter, IsNotNeededWhereNothingIsProtected) {
  EXPECT_TRUE(WriteFilter_CommitFile("before the start"));
  EXPECT_TRUE(WriteFilter_Init());
  EXPECT_EQ(last_log_line(), "writefilterlib: write filter not available on this machine");
  EXPECT_FALSE(WriteFilter_Init());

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

TEST_F(WriteFilter, KeepsCommittedFilesOnAProtectedVolume) {
  const plat::SettingOverride panel("panel_computer", "on");
  const plat::SettingOverride volume("volume", (folder_.path() / "volume").string());
  folder_.write("volume/state", "an-earlier-start 0 1\n");
  ASSERT_TRUE(WriteFilter_Init());
  EXPECT_EQ(last_log_line(), "writefilterlib: initialization completed");
  EXPECT_TRUE(WriteFilter_IsEnabled());

  const std::string committed = "volume/committed" + folder_.path().string() + "/";
  EXPECT_TRUE(WriteFilter_ReplaceFile("users.dat", "new"));
  EXPECT_EQ(folder_.read(committed + "users.dat"), "new");

  folder_.write("café.dat", "wide");
  EXPECT_TRUE(WriteFilter_CommitFileW(L"café.dat"));
  EXPECT_EQ(folder_.read(committed + "café.dat"), "wide");

  folder_.write("Media/.hidden", "a");
  folder_.write("Media/deep/er/file", "b");
  EXPECT_TRUE(WriteFilter_CommitFolder("Media"));
  EXPECT_EQ(folder_.read(committed + "Media/.hidden") + folder_.read(committed + "Media/deep/er/file"), "ab");
  EXPECT_TRUE(WriteFilter_CommitFolder("missing"));

  EXPECT_FALSE(WriteFilter_CommitFile("missing.dat"));
  EXPECT_THAT(last_log_line(), MatchesRegex("writefilterlib: '.+/missing.dat' commit failed \\(-1\\)"));

  EXPECT_TRUE(WriteFilter_Disable());
  EXPECT_TRUE(WriteFilter_IsEnabled()) << "until the next start";
  EXPECT_THAT(folder_.read("volume/state"), EndsWith(" 1 0\n"));
  EXPECT_TRUE(WriteFilter_Enable());
  EXPECT_THAT(folder_.read("volume/state"), EndsWith(" 1 1\n"));
}

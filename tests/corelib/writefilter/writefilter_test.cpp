#include "corelib/writefilter/writefilter.h"

#include <gtest/gtest.h>

#include <filesystem>
#include <optional>
#include <string>
#include <vector>

#include "corelib/writefilter/uwf_filter.h"
#include "platform/settings.h"
#include "support/temporary_folder.h"

using Log = std::vector<std::string>;

class WriteFilter : public testing::Test {
 protected:
  WriteFilter() { log_.clear(); }
  ~WriteFilter() override { tw_writefilter_deinit(); }

  /// The protected volume, in the state after a start of the computer with the filter switched on.
  void protect() {
    folder_.write("volume/state", "another-start 0 1\n");
    volume_.emplace("volume", (folder_.path() / "volume").string());
  }
  [[nodiscard]] std::string committed(const std::string& name) const {
    return folder_.read("volume/committed" + (folder_.path() / name).string());
  }

  static void log(const char* text, int level) { log_.push_back(std::to_string(level) + " " + text); }

  static inline Log log_;
  static constexpr tw_writefilter_config config_{0, &log};
  TemporaryFolder folder_;
  std::optional<plat::SettingOverride> volume_;
};

TEST_F(WriteFilter, CommitsFilesThroughTheFilter) {
  protect();
  folder_.write("Data/a.par", "a");
  folder_.write("Data/b.par", "b");
  folder_.write("Data/c.par", "c");
  ASSERT_EQ(tw_writefilter_init(&config_), 0);
  EXPECT_EQ(tw_writefilter_commit("Data/a.par"), 0);
  EXPECT_EQ(tw_writefilter_commit("C:\\Data\\b.par"), 0);
  EXPECT_EQ(tw_writefilter_commit((folder_.path() / "Data/c.par").c_str()), 0);
  EXPECT_EQ(committed("Data/a.par") + committed("Data/b.par") + committed("Data/c.par"), "abc");
  EXPECT_EQ(log_, Log{});

  EXPECT_EQ(tw_writefilter_commit("Data/missing.par"), -1);
  EXPECT_EQ(tw_writefilter_commit(nullptr), -1);
  EXPECT_EQ(log_, (Log{"1 cannot commit file 'Data/missing.par' (error code = 0x2)", "1 invalid filename"}));
}

TEST_F(WriteFilter, IsSwitchedForTheNextStart) {
  protect();
  ASSERT_EQ(tw_writefilter_init(nullptr), 0);
  bool now = false, next = true;
  EXPECT_EQ(tw_writefilter_disable(), 0);
  EXPECT_EQ(tw_writefilter_query(&now, &next), 0);
  EXPECT_TRUE(now);
  EXPECT_FALSE(next);
  EXPECT_EQ(tw_writefilter_enable(), 0);
  EXPECT_EQ(tw_writefilter_query(&now, &next), 0);
  EXPECT_TRUE(next);
}

TEST_F(WriteFilter, SaysWhenThereIsNone) {
  EXPECT_EQ(tw_writefilter_init(&config_), -2);
  EXPECT_EQ(log_, Log{"1 could not retrieve UWF Filter Object through query (error code = 0x1)"});
  EXPECT_EQ(tw_writefilter_commit("a"), -1);
  protect();
  EXPECT_EQ(tw_writefilter_init(&config_), 0);
}

TEST_F(WriteFilter, RefusesCallsOutOfOrder) {
  EXPECT_EQ(tw_writefilter_deinit(), 0);
  protect();
  ASSERT_EQ(tw_writefilter_init(&config_), 0);
  EXPECT_EQ(tw_writefilter_init(nullptr), -1);
  EXPECT_EQ(tw_writefilter_enable(), 0);
  EXPECT_EQ(tw_writefilter_deinit(), 0);

  bool now = true, next = true;
  EXPECT_EQ(tw_writefilter_query(&now, &next), -1);
  EXPECT_TRUE(now && next);
  EXPECT_EQ(tw_writefilter_commit(nullptr), -1);
  EXPECT_EQ(log_,
            (Log{"1 bad api call (called init function more than once)",
                 "1 bad api call (library not initialized)", "1 bad api call (library not initialized)"}));
}

TEST_F(WriteFilter, ReportsAVolumeThatIsGone) {
  protect();
  ASSERT_EQ(tw_writefilter_init(&config_), 0);
  std::filesystem::remove_all(folder_.path() / "volume");
  bool now = true, next = true;
  EXPECT_EQ(tw_writefilter_query(&now, &next), -1);
  EXPECT_EQ(tw_writefilter_disable(), -1);
  EXPECT_EQ(log_, (Log{"1 could not retrieve current UWF Filter state",
                       "1 could not execute method (error code = 0x5)"}));

  try {
    (void)tw::writefilter::uwf::UWFFilter().query();
    FAIL();
  } catch (const tw::writefilter::WriteFilterException& error) {
    EXPECT_STREQ(error.what(), "WMI services not initialized");
    EXPECT_EQ(error.code(), -1);
  }
}

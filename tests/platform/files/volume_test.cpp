#include "platform/files/volume.h"

#include <gtest/gtest.h>

#include <filesystem>

#include "platform/settings.h"
#include "support/host/temporary_folder.h"

namespace volume = plat::volume;

namespace {

/// The state in one word, as "now/after restart".
std::string state() {
  volume::State state;
  if (!volume::query(state)) return "unknown";
  return std::string(state.active_now ? "on" : "off") + (state.active_after_restart ? "/on" : "/off");
}

/// What another start of the computer leaves of the state.
void start_anew(const TemporaryFolder& folder) {
  folder.write("volume/state", "another-start" + folder.read("volume/state").substr(36));
}

}  // namespace

TEST(Volume, WithoutASettingNothingIsProtected) {
  EXPECT_FALSE(volume::exists());
  EXPECT_EQ(state(), "unknown");
  EXPECT_EQ(volume::commit("/no/such/file"), 0);
}

TEST(Volume, SwitchesAtTheNextStart) {
  const TemporaryFolder folder;
  const plat::SettingOverride setting("volume", (folder.path() / "volume").string());
  EXPECT_TRUE(volume::exists());
  EXPECT_EQ(state(), "unknown");
  EXPECT_NE(volume::set_active_after_restart(true), 0);

  std::filesystem::create_directory("volume");
  EXPECT_EQ(state(), "off/off");
  EXPECT_EQ(volume::set_active_after_restart(true), 0);
  EXPECT_EQ(state(), "off/on");
  start_anew(folder);
  EXPECT_EQ(state(), "on/on");
  EXPECT_EQ(volume::set_active_after_restart(false), 0);
  EXPECT_EQ(state(), "on/off");
  start_anew(folder);
  EXPECT_EQ(state(), "off/off");

  folder.write("volume/state", "torn");
  EXPECT_EQ(state(), "unknown");
  EXPECT_NE(volume::commit((folder.path() / "a.par").string()), 0);
}

TEST(Volume, KeepsCommittedFilesWhileActive) {
  const TemporaryFolder folder;
  const plat::SettingOverride setting("volume", (folder.path() / "volume").string());
  const std::string copy = "volume/committed" + (folder.path() / "Data/a.par").string();
  folder.write("Data/a.par", "1");
  std::filesystem::create_directory("volume");
  EXPECT_EQ(volume::commit("C:/Data/a.par"), 0);
  EXPECT_FALSE(std::filesystem::exists(copy));

  ASSERT_EQ(volume::set_active_after_restart(true), 0);
  start_anew(folder);
  EXPECT_EQ(volume::commit("C:/Data/a.par"), 0);
  EXPECT_EQ(folder.read(copy), "1");
  folder.write("Data/a.par", "22");
  EXPECT_EQ(volume::commit((folder.path() / "x/../Data/a.par").string()), 0);
  EXPECT_EQ(folder.read(copy), "22");

  std::filesystem::remove("Data/a.par");
  EXPECT_EQ(volume::commit("C:\\Data\\a.par"), 2);
  EXPECT_EQ(volume::commit("Z:/a.par"), 2) << "there is no such drive";
  EXPECT_FALSE(std::filesystem::exists(copy));
}

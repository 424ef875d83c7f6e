/*
 * Runs the library in its automatic mode, where one upgrade call checks the configured products
 * and then upgrades those that are due. SetUp writes four sections but new files for only three of
 * them, so HMI gives no line. The tests compare the told lines with the files left behind and the
 * programs started.
 */
#include <filesystem>

#include "support/peers/windows_files.h"
#include "upgrade_fixture.h"

namespace {

class AutomaticUpgrade : public UpgradeFixture {
 protected:
  void SetUp() override {
    const auto section = [](const std::string& product, const std::string& tag, const std::string& files) {
      return '"' + product +
             R"(_upgrade": {"install_path": "C:\\Old", "update_path": "C:\\New", "service_name": "s",
          "process_name": "p", "version_name_tag": ")" +
             tag + R"(", "files_to_update": [)" + files + "]}";
    };
    configure(section("meteor", "ProductVersion", R"("engine")") + ',' + section("hmi", "V ", R"("hmi")") +
              ',' + section("shell", "V ", R"("shell")") + ',' + section("plc", "V ", R"("app", "crc")"));
    c.write("New/engine", windows_files::package("4.0.0"));
    c.write("New/shell", "V 3");
    c.write("New/app", "V 2");
    c.write("New/crc", "");
    expect_success(init(Kind::AUTOMATIC), {});
  }
};

TEST_F(AutomaticUpgrade, ChecksInTheFilesOrderAndUpgradesInItsOwn) {
  expect_success(tw_upgradelib_check(), {});
  expect_success(tw_upgradelib_upgrade(),
                 {"Info: Upgrade to do for METEOR ", "Info: Upgrade to do for SHELL ",
                  "Info: Upgrade to do for PLC ", "Info: PLC 2 updated successfully",
                  "Info: SHELL 3 updated successfully", "Info: METEOR 4.0.0 updated successfully"});

  // The installed 4,0,0,0 now equals the offered 4.0.0, so only SHELL, with 5 over 3, is due.
  // Refusals are told as Info and leave the result at 0.
  c.write("Old/PrintEngine.dll", windows_files::program("4,0,0,0"));
  c.write("New/shell", "V 5");
  expect_success(
      tw_upgradelib_upgrade(),
      {"Info: Error: upgradelib: No upgrade to do for METEOR 4.0.0.0", "Info: Upgrade to do for SHELL 3",
       "Info: Error: upgradelib: No upgrade to do for PLC 2", "Info: SHELL 5 updated successfully"});
}

TEST_F(AutomaticUpgrade, StopsAtAFailure) {
  // PLC is upgraded first, so its missing file stops the run before SHELL and METEOR, which are
  // due as well.
  std::filesystem::remove("New/crc");
  EXPECT_EQ(tw_upgradelib_upgrade(), 0);
  EXPECT_EQ(told().back(), R"(Info: Error: upgradelib: PLC, file C:\New\crc not exist)");
  EXPECT_FALSE(std::filesystem::exists("Old"));
  EXPECT_EQ(started(), "");

  // The upgrade needs the configuration again, although init has already succeeded with it.
  std::filesystem::remove("upgrade_configuration.json");
  EXPECT_EQ(tw_upgradelib_upgrade(), -1);
  EXPECT_EQ(told(), Lines{"Error: Error: Unable to open the file for reading"});
}

}  // namespace

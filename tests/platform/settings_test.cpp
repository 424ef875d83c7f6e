/*
 * Checks how settings are read from the file that ELKFW_HOST_CONF names, looked up as text,
 * switches, ports or addresses, and overridden for the lifetime of a SettingOverride. The variable
 * has to be set before the first lookup in a process.
 */
#include "platform/settings.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cstdio>
#include <cstdlib>
#include <fstream>

#include "platform/files/descriptor.h"

using testing::ElementsAre;
using testing::Pair;

// In a process of its own, which has not read its settings yet.
TEST(SettingsDeathTest, AreReadFromTheNamedFile) {
  // This style runs the test program anew for the child, so nothing that earlier tests read is
  // carried over.
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  const auto check = [] {
    std::string file = testing::TempDir() + "elkfw-XXXXXX";
    const plat::Descriptor made(mkstemp(file.data()));
    // The temporary stream closes at the end of this statement, which puts the text into the file
    // before the first lookup. Only the first `=` splits a line, and the later of two equal keys
    // wins.
    std::ofstream(file) << "# panel_computer = off\r\n"
                           "panel_computer=Yes\r\n"
                           "no value here\n"
                           "  key\t= a = #b  \n"
                           "drive.D = /first\n"
                           "drive.D = /media/USB stick\n"
                           "drive.E =\n"
                           "port.80 = 8080";
    setenv("ELKFW_HOST_CONF", file.c_str(), 1);
    EXPECT_TRUE(plat::setting_is_on("panel_computer"));
    EXPECT_EQ(plat::setting("key"), "a = #b");
    EXPECT_EQ(plat::setting("no value here", "none"), "none");
    EXPECT_THAT(plat::settings_under("drive."), ElementsAre(Pair("D", "/media/USB stick"), Pair("E", "")));
    EXPECT_EQ(plat::host_port(80), 8080);
    std::remove(file.c_str());
  };
  // Failed expectations in the child do not reach the parent, so the exit code carries them.
  EXPECT_EXIT((check(), std::_Exit(testing::Test::HasFailure())), testing::ExitedWithCode(0), "");
}

TEST(Settings, AreRestoredAfterAnOverride) {
  {
    const plat::SettingOverride outer("test.x", "1");
    {
      const plat::SettingOverride inner("test.x", "off");
      EXPECT_FALSE(plat::setting_is_on("test.x"));
    }
    EXPECT_TRUE(plat::setting_is_on("test.x"));
  }
  EXPECT_EQ(plat::setting("test.x", "unset"), "unset");
}

TEST(Settings, ReplacePortsAndNetworks) {
  const plat::SettingOverride network("network.2.1", "127.1");
  // The prefix matches whole parts only: 2.1 is replaced here but not in 2.10.
  EXPECT_EQ(plat::host_address("2.1.1.102"), "127.1.1.102");
  EXPECT_EQ(plat::host_address("2.10.1.102"), "2.10.1.102");
  EXPECT_EQ(plat::host_address("localhost"), "localhost");

  // 65536 is one more than the highest port, and 12a is no number, so both ports stay as they are.
  const plat::SettingOverride port("port.502", "1502"), no_port("port.503", "65536"), text("port.504", "12a");
  EXPECT_EQ(plat::host_port(502), 1502);
  EXPECT_EQ(plat::host_port(503), 503);
  EXPECT_EQ(plat::host_port(504), 504);
  EXPECT_EQ(plat::host_port(505), 505);
}

#include "drivers/legacy/firmware_update.h"

#include <gmock/gmock.h>

#include <cstdlib>
#include <filesystem>

#include "frameworklib/automation/canopen/libraries.h"
#include "platform/can/bus.h"
#include "simulation/bus/boot_loader.h"
#include "support/s_records.h"
#include "units.h"

using testing::Contains;
using testing::ElementsAre;
using testing::IsEmpty;

namespace {

const std::string data = "S1051000ABCD72\r\n", end = "S9031000EC\r\n";

struct LegacyFirmware : LegacyRig {
  /// In place of the flash tool: notes its arguments and does what the next of `runs` says.
  std::string Tool(std::initializer_list<const char*> runs) {
    std::string script = "#!/bin/sh\n(IFS='|'; echo \"$*\") >> runs\ncase $(wc -l < runs) in\n";
    for (int number = 0; const char* run : runs) script += std::to_string(++number) + ") " + run + ";;\n";
    folder.write("runs", "");
    folder.write("tool", script + "esac\n");
    std::filesystem::permissions("tool", std::filesystem::perms::owner_all);
    return folder.path() / "tool";
  }

  const std::shared_ptr<Legacy_InkSupply_PLC> driver = AddInk(automation);
};

/// Notes what the start-up page would show.
struct Machine : TWFauto {
  void SetProgressText(std::string_view text) override { progress.emplace_back(text); }
  std::vector<std::string> progress;
};

}  // namespace

TEST_F(LegacyFirmware, ChecksEachRecordUpToTheLast) {
  const std::pair<std::string, const char*> cases[] = {
      {SRecords(folder, FirmwareImage(500), 3), nullptr},
      {data + end + "anything", nullptr},
      {data + "S9031000ec", nullptr},
      {"S1051000ABCD73\r\n" + end, "Wrong checksum"},
      {"S1051000ABCD72\n" + end, "Invalid format"},
      {"S100FF\r\n" + end, "Invalid format"},
      {"S1051000A CD72\r\n" + end, "Invalid format"},
      {data + "S9031000E", "Invalid format"},
      {data, "Invalid format"},
      {"", "Invalid format"},
  };
  for (int number = 0; const auto& [content, fault] : cases) {
    const std::string path = std::to_string(++number) + ".mhx", prefix = "SREC(" + path + ") ";
    folder.write(path, content);
    EXPECT_EQ(LEGACY_CheckSrecFile(*driver, path), fault == nullptr) << path;
    EXPECT_EQ(app.logged(prefix), fault ? std::vector{prefix + fault} : std::vector<std::string>());
  }
  EXPECT_FALSE(LEGACY_CheckSrecFile(*driver, "missing.mhx"));
}

TEST_F(LegacyFirmware, RunsTheToolAgainOnlyAfterAFailedTransfer) {
  const char* const name = "-reset $(touch x); 'a'.mhx";
  folder.write(name, data + end);
  const std::string last = "-node=104|" + (folder.path() / name).string() + "\n";
  periodMs = 500;
  const auto expect = [&](std::initializer_list<const char*> runs, int result) {
    SCOPED_TRACE(*runs.begin());
    const std::int64_t begin = Now();
    EXPECT_EQ(LEGACY_UpdateUnit(*driver, "", 104, std::string("C:\\") + name, Tool(runs)), result);
    std::string expected = "-reset|";
    for (std::size_t i = 0; i < runs.size(); ++i) expected += last;
    EXPECT_EQ(folder.read("runs"), expected);
    EXPECT_NEAR(Now() - begin, 15'000 * runs.size(), 1500);
  };
  expect({"exit 16", "exit 99", "exit 0"}, initRestartBus);
  expect({"exit 15", "exit 15", "exit 18"}, initUpgradeFailed);
  expect({"exit 14"}, initUpgradeFailed);
  expect({"kill -TERM $$"}, initUpgradeFailed);
  expect({"exec >&- 2>&-; sleep 0.1; exit 0"}, initRestartBus);
  EXPECT_THAT(app.logged("TarnFlash"),
              ElementsAre("TarnFlash CAN Recv error", "TarnFlash ended with 99", "TarnFlash CAN Recv timeout",
                          "TarnFlash CAN Recv timeout", "TarnFlash Echo/Checksum error",
                          "TarnFlash CAN Set Rx Filter failed", "TarnFlash ended with -1"));
  EXPECT_EQ(LEGACY_FlashUnit(*driver, "", 104, name, true, "./missing"), 4);
}

TEST_F(LegacyFirmware, ABadPackageEndsTheStartAndThoseOfOtherUnitsAreIgnored) {
  Attach(inkAddress, std::make_shared<sim::InkUnit>(104));
  for (const char* name : {"InkSupply-110", "InkSupply3-111"}) {
    folder.write(std::string("Updates/") + name + ".mhx", data);
  }
  EXPECT_TRUE(Start());
  Stop();
  AddInk(automation, "InkSupply3");
  EXPECT_FALSE(Start());
  EXPECT_THAT(Errors(), ElementsAre("429"));
}

/// Both units on the real CAN bus, which the flash tool joins.
TEST(LegacyUnitsOnTheBus, AreUpdatedOnceByTheFlashTool) {
  const TemporaryFolder folder;
  const plat::SettingOverride channel("can", "unix:" + (folder.path() / "can").string());
  folder.write("host.conf", "can = " + plat::can_channel());
  setenv("ELKFW_HOST_CONF", (folder.path() / "host.conf").c_str(), 1);
  const std::string package = SRecords(folder, FirmwareImage(3000), 3);
  folder.write("Updates/Motion1step2-105.mhx", package);
  folder.write("Updates/InkSupply-120.mhx", package);

  // The motion unit goes back to an older version; the ink unit keeps reporting its old one.
  const auto motionUnit = std::make_shared<sim::MotionUnit>(103);
  const auto inkUnit = std::make_shared<sim::InkUnit>(104);
  sim::BootLoader motionLoader(motionUnit, sim::BootLoader::Protocol::blocks);
  sim::BootLoader inkLoader(inkUnit, sim::BootLoader::Protocol::blocks);
  motionLoader.on_firmware([&](const auto&) { return motionUnit->set_version(105), true; });

  const plat::TestClock fastClock({}, 50);
  const sim::CanNodes nodes({motionUnit, inkUnit});
  const CopLibraries libraries;
  TestApp app;
  const FreshWords words;
  Machine machine;
  const auto motion = AddMotion(machine);
  const auto ink = AddInk(machine);
  ASSERT_TRUE(machine.Start()) << testing::PrintToString(app.errors());

  EXPECT_EQ(motion->version.get(), "IOB801 V1.05");
  EXPECT_EQ(ink->version.get(), "IOB801 V1.10");
  EXPECT_THAT(motionLoader.firmware(), testing::Not(IsEmpty()));
  EXPECT_EQ(inkLoader.firmware(), motionLoader.firmware());
  for (const char* text : {"Updating motion unit... 1%", "Updating inksupply unit... 99%"}) {
    EXPECT_THAT(machine.progress, Contains(text).Times(1));
  }
  EXPECT_THAT(machine.progress, Contains("Update done: reconnecting...").Times(2));
}

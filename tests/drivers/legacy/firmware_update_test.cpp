#include "drivers/legacy/firmware_update.h"

#include <gmock/gmock.h>

#include <filesystem>

#include "support/peers/s_records.h"
#include "units.h"

using testing::ElementsAre;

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

/*
 * Checks the application from outside and from inside. The first four tests run a small program as
 * a child process and judge it by its exit code, the files it leaves and the time it takes. The
 * others call TWFapp directly, each in a temporary folder of its own.
 */
#include "frameworklib/core/app.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <chrono>
#include <filesystem>

#include "last_log_line.h"
#include "platform/files/files.h"
#include "platform/processes/process.h"
#include "platform/processes/program.h"
#include "platform/settings.h"
#include "support/host/temporary_folder.h"
#include "upgrade/upgradelib.h"

using testing::ElementsAre;
using testing::HasSubstr;

namespace {

class ApplicationProgram : public testing::Test {
 protected:
  /// Its exit code.
  std::int64_t Run(std::vector<std::string> arguments) {
    const std::filesystem::path own = plat::program_path();
    arguments.insert(arguments.begin(), own.parent_path() / "application_program");
    const plat::RunResult result = plat::run(arguments);
    EXPECT_EQ(result.outcome, plat::RunResult::Outcome::exited);
    return result.exit_code;
  }

  TemporaryFolder folder;
};

TEST_F(ApplicationProgram, StartsAgainWithTheSameArguments) {
  // The first run asks for -1, and a run that finds the file "runs" ends with 7, so 7 proves the
  // restart. The timer goes from 11 to 12 because the second run loads what the first one saved.
  EXPECT_EQ(Run({"-exit=-1", "-no_auto", "-MP", "-VAVE=2", "-VAVE=1", "/framework_path=my data"}), 7);
  const std::string seen =
      " no_auto 1 debug_auto 0 plc 0 report 1 vave 1 data my data error B|Connection Lost!\n";
  EXPECT_EQ(folder.read("runs"), "timer 11" + seen + "timer 12" + seen);
  EXPECT_THAT(folder.read("TWF.par"), HasSubstr("TWF.AdminsLogoutTimer=12\r\n"));
}

TEST_F(ApplicationProgram, EndsWithTheCodeOfItsRun) {
  EXPECT_EQ(Run({"-exit=2", "framework_path=no switch", "-framework_path=", "-VAVE=3", "-debug_auto"}), 2);
  EXPECT_THAT(folder.read("runs"),
              HasSubstr("debug_auto 1 plc 0 report 0 vave 0 data ..\\src\\frameworklib\\data"));
}

TEST_F(ApplicationProgram, LogsWhatItCouldNotSaveAtItsEnd) {
  // The program puts a folder in the place of TWF.par and then changes a parameter, so the last
  // save fails while the exit code stays 0.
  EXPECT_EQ(Run({"-exit=0", "-unwritable"}), 0);
  const std::string log = folder.read("Logs/" + plat::list_files("Logs/*.log").at(0).name);
  EXPECT_THAT(log, HasSubstr("Parms:  cannot write TWF.par\r\n"));
}

TEST_F(ApplicationProgram, PausesBeforeItEndsWithOne) {
  const auto start = std::chrono::steady_clock::now();
  EXPECT_EQ(Run({"-exit=1"}), 1);
  // The program's clock runs ten times as fast, so 600 ms measured here are six seconds on it.
  EXPECT_GE(std::chrono::steady_clock::now() - start, std::chrono::milliseconds(600));
}

TEST(App, KeepsOneVersionOfEachComponent) {
  const TemporaryFolder folder;
  TWFapp app;
  app.SetVersion("Engine", "1.0");
  app.SetVersion("PLC SW", "2.0");
  app.SetVersion("Engine", "1.1");
  app.SetVersion("PLC", "3.0");
  EXPECT_THAT(app.Versions(), ElementsAre("Engine: 1.1", "PLC: 3.0"));
}

TEST(App, UpgradesAndLogsTheOutcome) {
  const TemporaryFolder folder;
  const tw_upgradelib_config config{tw_upgradelib_kind::SHELL, TWFapp::UpgradeLog};
  ASSERT_TRUE(TWFapp::UpgradeInit(&config));
  EXPECT_FALSE(TWFapp::UpgradeCheck());
  folder.write("Updates/TW-Shell.exe", "InstallerVersion 2 %s");
  EXPECT_TRUE(TWFapp::UpgradeCheck());
  EXPECT_TRUE(TWFapp::UpgradeRun());
  // The "%s" of the version must reach the log as plain text, not as a format.
  EXPECT_THAT(last_log_line(), HasSubstr("SHELL 2 %s updated successfully"));
  TWFapp::UpgradeCleanup();
  EXPECT_FALSE(TWFapp::UpgradeRun());
}

TEST(App, FindsTheNewestUpdatePackage) {
  const TemporaryFolder folder;
  TWFapp app;
  app.dataFolder = "data";
  for (const char* file :
       {"data/Updates/Engine-7.pkg", "data/Updates/engine-12_final.PKG", "Updates/Engine-9.pkg",
        "Updates/Engine-.pkg", "Updates/Engine-99.txt", "Updates/Engine2-50.pkg", "Updates/Head-.pkg",
        "Updates/Head-99999999999.pkg", "drive/Updates/Engine-3.pkg"}) {
    folder.write(file, "");
  }
  std::string path;
  // Case and the text after the digits do not matter, so "engine-12_final.PKG" counts as 12 and
  // beats 9. Engine-99.txt has the wrong extension, Engine2 is another name, and a missing or too
  // large number counts as none.
  EXPECT_EQ(app.FindUpdatePackage("Engine", "pkg", &path), 12);
  EXPECT_EQ(path, "data/Updates/engine-12_final.PKG");
  EXPECT_EQ(app.FindUpdatePackage("Head", "pkg", nullptr), 0);

  const plat::SettingOverride panel("panel_computer", "on"),
      drive("drive.C", (folder.path() / "drive").string());
  // On a panel computer the package on drive C wins with 3, although 12 still lies in the data
  // folder.
  EXPECT_EQ(app.FindUpdatePackage("Engine", "pkg", &path), 3);
  EXPECT_EQ(path, "C:/Updates/Engine-3.pkg");
}

}  // namespace

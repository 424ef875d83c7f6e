#include <filesystem>

#include "platform/clock.h"
#include "support/peers/windows_files.h"
#include "upgrade/installer.h"
#include "upgrade_fixture.h"

namespace {

namespace fs = std::filesystem;
namespace utils = tw::upgradelib::utils;
using windows_files::package;
using windows_files::program;

using Installers = UpgradeFixture;

TEST_F(Installers, AnswerTheirCodeOrWhyThereIsNone) {
  let_end("msiexec", 3010);
  // The program is found despite the capital letter, quotes keep "a b" together, and no shell
  // expands $HOME or splits at the semicolon.
  EXPECT_EQ(utils::run_process(LR"(Msiexec "a b" $HOME;c)"), 3010u);
  EXPECT_EQ(started(), "[msiexec][a b][$HOME;c]\n");
  let_end("msiexec", 0, "kill -9 $$");
  EXPECT_EQ(utils::run_process(L"Msiexec"), 0xFFFF'FFFFu);
  // A program that cannot be started answers with the Windows error code: 2 for a file not found,
  // 5 for one that exists but may not be run.
  EXPECT_EQ(utils::run_process(L"missing"), 2u);
  c.write("text", "");
  EXPECT_EQ(utils::run_process(LR"(C:\text)"), 5u);
}

TEST_F(Installers, ThePrintEngineTellsEveryOutcome) {
  // The blank, the quotes and the dollar sign in the folder's name must reach msiexec unchanged,
  // within a single argument.
  configure(R"("meteor_upgrade": {"install_path": "C:\\Engine", "update_path": "C:\\New \"one\" $x",
      "version_name_tag": "ProductVersion", "files_to_update": ["an engine.msi"]})");
  const std::string folder = R"(New "one" $x)", file = folder + "/an engine.msi";
  const std::string path = R"(C:\New "one" $x\an engine.msi)";
  expect_success(init(Kind::METEOR), {});
  expect_refusal(tw_upgradelib_check(), "METEOR, file " + path + " not exist");
  EXPECT_TRUE(fs::is_directory(folder));
  c.write(file, "no package");
  expect_refusal(tw_upgradelib_check(),
                 "METEOR, version tag 'ProductVersion' not found in '" + path + "' file.");

  // Nothing is installed yet, so any readable package is due and the told line ends without a
  // version.
  c.write(file, package("1.16.0"));
  expect_success(tw_upgradelib_check(), {"Info: Upgrade to do for METEOR "});
  // 1,16,0,0 equals the offered 1.16.0, as the missing fourth part counts as zero.
  c.write("Engine/PrintEngine.dll", program("1,16,0,0"));
  expect_refusal(tw_upgradelib_check(), "No upgrade to do for METEOR 1.16.0.0");
  expect_refusal(tw_upgradelib_upgrade(), "METEOR is not upgradable");
  c.write("Engine/PrintEngine.dll", program("1,0,0,0"));
  expect_success(tw_upgradelib_check(), {"Info: Upgrade to do for METEOR 1.0.0.0"});

  const std::pair<unsigned, const char*> outcomes[] = {
      {0, "Info: METEOR 1.16.0 updated successfully"},
      {3010, "Info: METEOR 1.16.0 updated successfully. A restart is required."},
      {740, "Error: METEOR update failed. Error: Administrator elevation required."},
      {1602, "Error: METEOR update failed. Error: User canceled the installation."},
      {1605, "Error: METEOR update failed. Error: Unknown product."},
      {0x8007'0005, "Error: METEOR update failed. Error code: 2147942405"},
  };
  for (const auto& [code, line] : outcomes) {
    let_end("msiexec", code);
    expect_success(tw_upgradelib_upgrade(), {line});
    EXPECT_EQ(started(), "[msiexec][/i][C:/" + file + "][/qb!][/l*v][meteor_install.log]\n");
  }
}

class OperatorProgram : public UpgradeFixture {
 protected:
  void SetUp() override {
    // The program is installed in the user's own folder, so HOME has to lead into the temporary
    // drive.
    setenv("HOME", (c.path() / "home").c_str(), 1);
    expect_success(init(Kind::HMI), {});
  }

  const std::string setup = "Updates/Hmi/TW VXK-hmi-0.0.51-setup.exe";
  const std::string setup_path = R"(C:\Updates\Hmi\TW VXK-hmi-0.0.51-setup.exe)";
  const std::string installed = "home/AppData/Local/Programs/vx-firmware-hmi/vx-firmware.exe";
};

TEST_F(OperatorProgram, IsUpgradedByANewerSetup) {
  // The version that counts for the installed program is the text 0.0.51, not the number 7,0,0,0.
  c.write(installed, program("7,0,0,0", "0.0.51"));
  c.write(setup, program("0,0,51,0"));
  expect_refusal(tw_upgradelib_check(), "No upgrade to do for HMI 0.0.51");
  c.write(setup, windows_files::program_of(R"(1 16 { 8, 0, 0, 0 })"));
  expect_refusal(tw_upgradelib_check(), "HMI, no version found in " + setup_path);
  // The setup's name still says 0.0.51: its version is read from the content, and 0.0.52 is due.
  c.write(setup, program("0,0,52,0"));
  expect_success(tw_upgradelib_check(), {"Info: Upgrade to do for HMI 0.0.51"});

  let_end("launcher", 1602);
  expect_success(tw_upgradelib_upgrade(),
                 {"Error: HMI update failed. Error: User canceled the installation."});
  EXPECT_EQ(started(), "[launcher][C:/" + setup + "]\n");
  c.write("new", program("7,0,0,0", "0.0.52"));
  let_end("launcher", 0, "/bin/cp new " + installed);
  expect_success(tw_upgradelib_upgrade(), {"Info: HMI 0.0.52 updated successfully."});
  let_end("launcher", 3010);
  expect_success(tw_upgradelib_upgrade(), {"Info: HMI 0.0.52 updated successfully. A restart is required."});

  fs::remove(setup);
  expect_refusal(tw_upgradelib_check(), "HMI, file " + setup_path + " not exist");
  expect_refusal(tw_upgradelib_upgrade(), "HMI is not upgradable");
}

TEST_F(OperatorProgram, IsAlwaysInstalledTheFirstTime) {
  // Here the setup is started by itself, without the launcher in front, so it must be a script
  // that can be executed.
  const plat::SettingOverride directly("setup_launcher", "");
  c.write(setup, std::string("#!/bin/sh\n") + stand_in);
  fs::permissions(setup, fs::perms::owner_all);
  // Unlike METEOR, a first installation of HMI is due without any line being told.
  expect_success(tw_upgradelib_check(), {});
  // This setup installs nothing.
  EXPECT_EQ(tw_upgradelib_upgrade(), -1);
  EXPECT_EQ(told(), Lines{"Error: Failed to get version info size. Error code: 2"});
  EXPECT_EQ(started(), "[TW VXK-hmi-0.0.51-setup.exe]\n");
}

class Runtime : public UpgradeFixture {
 protected:
  Runtime() {
    // Each wait moves the test clock by a second instead of taking real time, so that the tests
    // can measure how long an upgrade would wait.
    clock_.on_wait([this] { clock_.advance_ms(1000); });
  }

  void put(const std::string& name, const std::string& content = {}) const {
    c.write("Updates/Rte/" + name, content);
  }

  const std::string folder = "Program Files/CODESYS/CODESYS Control RTE3/";
  const std::string installed = folder + "CODESYSControlRTESysTray.exe";
  const std::string adapter = "CODESYS EtherExpress GB Ethernet Adapter";
  const std::string installation =
      "[launcher][C:/Updates/Rte/CODESYS Control RTE new.exe][/f1C:/Updates/Rte/rte_installer.iss]\n";

 private:
  plat::TestClock clock_;
};

TEST_F(Runtime, SaysWhatItsFolderLacksAndStartsNothing) {
  expect_success(init(Kind::RTE), {});
  expect_refusal(tw_upgradelib_check(),
                 R"(RTE, C:\Updates\Rte created. Add at least one setup to continue.)");
  expect_refusal(tw_upgradelib_check(),
                 R"(RTE, C:\Updates\Rte' directory is empty. Add at least one setup to continue.)");
  c.write(installed, program("3,5,17,30"));
  // A readable version is not enough: a setup whose name does not fit is passed over.
  put("other.exe", program("3,5,17,30"));
  expect_refusal(tw_upgradelib_check(), R"('C:\Updates\Rte' directory must contain valid setup files.)");
  for (const char* same_version : {"3,5,1730,0", "3,5,17,300"}) {
    put("CODESYS Control RTE new.exe", program(same_version));
    expect_refusal(tw_upgradelib_check(), "No upgrade to do for RTE 3.5.17.30");
  }
  expect_refusal(tw_upgradelib_upgrade(), "RTE is not upgradable");

  put("CODESYS Control RTE new.exe", program("8,0,0,0"));
  expect_success(tw_upgradelib_check(), {"Info: Upgrade to do for RTE 3.5.17.30"});
  // Each attempt gets one requirement further: the installer's response file, the setup of the
  // installed version, then the uninstaller's response file. All are looked for before anything
  // starts, so a working runtime is not removed without a way to install the next.
  expect_refusal(
      tw_upgradelib_upgrade(),
      R"(RTE update failed. Installer response file 'C:\Updates\Rte\rte_installer.iss' not found.)");
  put("rte_installer.iss");
  expect_refusal(
      tw_upgradelib_upgrade(),
      R"(Setup to Uninstall the current '3.5.17.30' version not presente in 'C:\Updates\Rte' directory.)");
  put("CODESYS Control RTE old.exe", program("3,5,1730,0"));
  expect_refusal(
      tw_upgradelib_upgrade(),
      R"(RTE update failed. Uninstaller response file 'C:\Updates\Rte\rte_uninstaller.iss' not found.)");
  EXPECT_EQ(started(), "");
}

TEST_F(Runtime, IsUninstalledThenInstalledWithItsDriver) {
  // Makes the adapter present, without which the driver could not be updated.
  const plat::SettingOverride present("adapter." + adapter, "lo");
  c.write(installed, program("3,5,17,30"));
  c.write("new", program("3,5,19,10"));
  put("CODESYS Control RTE new.exe", program("3,5,1910,0"));
  put("CODESYS Control RTE old.exe", program("3,5,1730,0"));
  // Neither this file nor other.exe may be chosen, although other.exe has the highest version of
  // all.
  put("CODESYS Control RTE without version.exe");
  put("other.exe", program("4,0,0,0"));
  put("rte_installer.iss");
  put("rte_uninstaller.iss");
  expect_success(init(Kind::RTE), {});
  expect_success(tw_upgradelib_check(), {"Info: Upgrade to do for RTE 3.5.17.30"});
  const std::string both =
      "[launcher][C:/Updates/Rte/CODESYS Control RTE "
      "old.exe][/s][/x][/f1C:/Updates/Rte/rte_uninstaller.iss]\n" +
      installation;

  // Code 740 ends both steps: the installation is still tried after a failed uninstallation, but
  // pnputil is not called.
  let_end("launcher", 740);
  const std::int64_t begin = plat::ticks_ms();
  expect_success(tw_upgradelib_upgrade(),
                 {"Error: RTE administrator rights required.",
                  "Error: RTE update failed. Error: Administrator elevation required."});
  // The ten seconds belong to the uninstallation: the first installation in the next test waits
  // for nothing.
  EXPECT_EQ(plat::ticks_ms() - begin, 10'000);
  EXPECT_EQ(started(), both);

  let_end("launcher", 3010, "/bin/cp new '" + installed + "'");
  expect_success(
      tw_upgradelib_upgrade(),
      {"Info: RTE 3.5.19.10 updated successfully and ethernet driver updated. A restart is required."});
  EXPECT_EQ(started(), both + "[pnputil][/add-driver][C:/" + folder + "CmpEt1000MPD][/install]\n");

  // A driver that fails does not undo the upgrade. It turns the line into a warning, and the
  // restart asked for by the setup is still mentioned.
  let_end("pnputil", 1603);
  expect_success(
      tw_upgradelib_upgrade(),
      {"Warning: RTE 3.5.19.10 updated successfully, but ethernet driver not updated: Driver for device '" +
       adapter + "' update failed. Error code: 1603. A restart is required."});
}

TEST_F(Runtime, IsInstalledTheFirstTimeAlsoWithoutAnAdapter) {
  configure(R"("rte_upgrade": {"install_path": "C:", "executable_version_check": "runtime.exe",
      "update_path": "C:\\Updates\\Rte", "version_name_tag": "v"})");
  const std::string empty = " is empty. Check file: " + configuration + ". Ethernet driver will not updated.";
  expect_success(init(Kind::RTE),
                 {"Info: RTE ethernet driver update path" + empty, "Info: RTE ethernet device name" + empty});
  // Two setups of the same version: the one called new is expected to run, and only that one.
  put("CODESYS Control RTE early.exe", program("3,5,19,10"));
  put("CODESYS Control RTE new.exe", program("3,5,19,10"));
  // No response file for uninstalling is needed while nothing is installed.
  put("rte_installer.iss");
  expect_success(tw_upgradelib_check(), {"Info: Upgrade to do for RTE "});

  // The launcher's first argument is the setup, so copying it to runtime.exe makes the installed
  // version 3.5.19.10.
  let_end("launcher", 0, R"(/bin/cp "$1" runtime.exe)");
  const std::int64_t begin = plat::ticks_ms();
  expect_success(tw_upgradelib_upgrade(),
                 {"Warning: RTE 3.5.19.10 updated successfully, but ethernet driver update failed: "
                  "Error: device '' not found in the list of network devices"});
  EXPECT_EQ(plat::ticks_ms(), begin);
  EXPECT_EQ(started(), installation);
}

}  // namespace

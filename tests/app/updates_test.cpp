/*
 * Runs the update of the dryer's program in a temporary folder that takes the place of drive C,
 * with packages built on the spot as offers. The steps form one sequence: each call finds the
 * files the former one left, so their order matters. A replacement in place returns false; true
 * means that an installer was laid ready as fw_update.pkg.
 */
#include "app/updates.h"

#include <gtest/gtest.h>

#include <filesystem>

#include "frameworklib/core/archives/packages.h"
#include "model/parameters.h"
#include "model/words/machine_state.h"
#include "platform/settings.h"
#include "support/host/temporary_folder.h"

namespace {

TEST(Updates, TheDryersProgramIsReplacedInPlaceOrByItsInstaller) {
  const TemporaryFolder folder;
  const plat::SettingOverride drive("drive.C", folder.path().string());
  const plat::SettingOverride install("install_folders", "C:/Calor-X");
  const ParameterCatalogue parameters;
  folder.write("Firmware/.keep", "");
  std::filesystem::current_path("Firmware");

  constexpr const char* program = "Calor-X/TW-CDryer64.exe";
  const auto offer = [&](const std::string& version, const char* expected) {
    const std::string content = package(
        {{7, std::string("C:/") + program, compressed("InstallerVersion " + version)}, {5, expected, ""}},
        version);
    folder.write("Updates/TW-CalorX-" + version + ".exe", content);
    return content;
  };
  folder.write(program, "InstallerVersion 2.8.0.0");
  offer("2.9.0.0", "C:/Calor-X");
  // Versions must be compared number by number: as text, 2.9 would come after 2.10 and win.
  offer("2.10.0.0", "C:/Calor-X");
  folder.write("Updates/TW-CalorX-9.exe", "no package");

  Parm("Options.EnableDryer").SetInt(dryerProgram);
  EXPECT_FALSE(UpdateDryerProgram());
  EXPECT_EQ(folder.read(program), "InstallerVersion 2.8.0.0") << "this is no panel computer";

  const plat::SettingOverride panel("panel_computer", "on");
  EXPECT_FALSE(UpdateDryerProgram());
  EXPECT_EQ(folder.read(program), "InstallerVersion 2.10.0.0");
  // The added words would vanish if the next call wrote the same version again.
  folder.write(program, "InstallerVersion 2.10.0.0 as it was");
  EXPECT_FALSE(UpdateDryerProgram());

  // With this entry in the package the program file stays as it is, and the whole package is
  // copied instead.
  const std::string newest = offer("3.0.0.0", "C:/Calor-X/runtime.dll");
  EXPECT_TRUE(UpdateDryerProgram());
  EXPECT_EQ(folder.read("Updates/fw_update.pkg"), newest);
  EXPECT_EQ(folder.read(program), "InstallerVersion 2.10.0.0 as it was");
  EXPECT_FALSE(UpdateDryerProgram()) << "nobody has installed it";
  EXPECT_TRUE(UpdateDryerProgram()) << "the next start tries it once more";

  Parm("Options.EnableDryer").SetInt(dryerLinkPlc);
  EXPECT_FALSE(UpdateDryerProgram());
}

}  // namespace

// One life of the program under a careless hand. In the suite it is short; scripts/careless-hand makes long
// ones through the environment:
//   ELKFW_MODEL, ELKFW_SEED, ELKFW_TOUCHES
//   ELKFW_BATCH  a folder, for the diary and the counts, and for the files that one life leaves to the next
#include "careless_hand.h"

#include <fmt/ostream.h>

#include <filesystem>
#include <fstream>
#include <iostream>

#include "support/host/system_commands.h"

namespace {

namespace fs = std::filesystem;

int NumberFromEnvironment(const char* name, int otherwise) {
  return qEnvironmentVariableIsSet(name) ? qEnvironmentVariableIntValue(name) : otherwise;
}

/// Whatever a touch asks of the computer is refused or stays in the test's folder.
class Careless : public testing::Test {
 protected:
  Careless() {
    program.AllowDamage();
    program.folder.write("stick/TW VXK 9.exe", "no installer");
    program.folder.write("stick/Navigo-9.exe", "no installer");
    program.folder.write("stick/old.vxbk", "no backup");
    // Without it the two motors of a beam cannot be jogged.
    if (build.family() == sim::Family::vxk) program.Do("set key.service 1");
  }

  const SystemCommands noCommands{};
  const plat::SettingOverride computer{"panel_computer", "off"};
  const plat::SettingOverride listen{"listen", "127.0.0.1"};
  const plat::SettingOverride operatorUnit{"network.4.1", "127.4"};
  const sim::Build build{NumberFromEnvironment("ELKFW_MODEL", 8)};
  TestProgram program{build};
  const plat::SettingOverride stick{"drive.D", (program.folder.path() / "stick").string()};
};

TEST_F(Careless, HandLeavesThePanelAliveAndNoAxisMoving) {
  const int seed = NumberFromEnvironment("ELKFW_SEED", 1);
  const int touches = NumberFromEnvironment("ELKFW_TOUCHES", 100);
  const fs::path batch = qEnvironmentVariable("ELKFW_BATCH").toStdString();
  const fs::path leftFiles = batch / "files";
  std::cout << "seed " << seed << std::endl;

  if (!batch.empty() && fs::exists(leftFiles)) {
    // With what the hand has set, the machine need not start.
    fs::copy(leftFiles, ".", fs::copy_options::recursive | fs::copy_options::overwrite_existing);
    program.Preset(fmt::format("Settings.Simulator.Model={}", build.model));
    static_cast<void>(program.Start());
  } else {
    ASSERT_TRUE(program.StartAndHome());
  }

  std::ofstream file;
  if (!batch.empty()) file.open(batch / "diary", std::ios::app);
  CarelessHand hand(program, seed, batch.empty() ? std::cout : file);
  hand.Work(touches);
  hand.Leave();
  program.End();
  if (batch.empty()) return;

  std::ofstream counts(batch / "counts", std::ios::app);
  for (const auto& [what, count] : hand.Counts()) fmt::print(counts, "{}\t{}\n", what, count);
  fs::remove_all(leftFiles);
  fs::copy(".", leftFiles, fs::copy_options::recursive);
}

}  // namespace

// The program as a process: alone, and under the script that pairs it with the simulator.
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <signal.h>

#include <chrono>
#include <cstdlib>
#include <filesystem>
#include <thread>

#include "frameworklib/http/web.h"
#include "model/machine_model.h"
#include "platform/files/files.h"
#include "platform/network/socket.h"
#include "platform/processes/process.h"
#include "platform/processes/program.h"
#include "support/eventually.h"
#include "support/host/reserved_port.h"
#include "support/host/temporary_folder.h"
#include "support/simulated_run.h"

namespace fs = std::filesystem;
using testing::HasSubstr;
using testing::SizeIs;

namespace {

// Starts real processes and judges them by their exit codes, their output and the files they
// leave. One test installs the program and runs it alone, another ends it in a simulated run while
// a control is held. The `Simulate` tests run scripts/simulate over two small shell scripts, which
// append each start to the file `told`, so that its text shows who was started, in which order and
// folder. Tests work with paths relative to their temporary folder, so the folder of the built
// programs is found before any of them runs.
const fs::path programs = fs::path(plat::program_path()).parent_path();

TEST(Program, RunsOnceFromItsInstalledFolderUntilItIsAskedToEnd) {
  const TemporaryFolder folder;
  const ReservedPort port;
  // Port 80 gets the reserved number, at which the test connects below. The file and both
  // variables have to be in place before the first start.
  folder.write("host.conf", "port.51667 = 0\nport.9201 = 0\nport.80 = " + std::to_string(port.number()));
  setenv("ELKFW_HOST_CONF", (folder.path() / "host.conf").c_str(), 1);
  setenv("QT_QPA_PLATFORM", "offscreen", 1);
  ASSERT_TRUE(plat::run({"cmake", "--install", programs.parent_path(), "--prefix", folder.path()},
                        {.folder = "", .input = "", .output = [](char) {}})
                  .succeeded());
  std::filesystem::current_path("opt/elkfw");
  for (const char* file : {"TarnFlash", "Languages.csv", "Skins/Default/Fonts.txt"}) {
    EXPECT_TRUE(plat::file_exists(file)) << file;
  }

  auto why = plat::RunResult::Outcome::running;
  std::string said;
  plat::RunOptions options;
  // Gathers into `said` by reference. The text is compared only after `wait`, when the program can
  // add nothing more.
  options.output = [&](char c) { said += c; };
  const auto first = plat::Child::start({"./ELKfw", "-run_once", "-no_ctrl"}, options, why);
  ASSERT_TRUE(first);
  // The program needs a while until it listens; a request right after the start could find nobody
  // there.
  EXPECT_TRUE(Eventually([&] {
    return plat::TcpSocket().connect(*plat::Endpoint::parse("127.0.0.1", port.number()), 1000) == 0;
  }));
  EXPECT_THAT(Client(port.number()).Ask("GET /css/bootstrap.min.css HTTP/1.1\r\n\r\n"), HasSubstr(" 200 "));
  // The first program still runs here, so this start has to end by itself, and with success.
  EXPECT_TRUE(plat::run({"./ELKfw", "-run_once"}).succeeded());

  kill(first->id(), SIGTERM);
  EXPECT_TRUE(first->wait()->succeeded());
  EXPECT_EQ(said,
            "No display: the panel is at http://localhost:" + std::to_string(port.number()) + "/remote\n");
  // Two starts lie behind, yet there is one log: the second start may not add its own.
  const auto logs = plat::list_files("Logs/*.log");
  ASSERT_THAT(logs, SizeIs(1));
  EXPECT_THAT(folder.read("opt/elkfw/Logs/" + logs[0].name),
              HasSubstr("MainApp:  Booting Version 7.84.11\r\n"));
  EXPECT_THAT(folder.read("opt/elkfw/Settings.par"), HasSubstr("Settings.LanguageString=<English>\r\n"));
  EXPECT_TRUE(plat::file_exists("admins.dat") && plat::file_exists("users.dat"));
}

TEST(Program, EndsUnderAHeldArrowWithCappedHeadsAndACarriageThatStands) {
  using namespace std::chrono_literals;
  constexpr int legacy = 3, leftX = 399, leftY = 299;
  SimulatedRun run("-vxk3");
  ASSERT_TRUE(Eventually([&] { return run.HasStarted(legacy); }));
  ASSERT_TRUE(run.Initialize());
  ASSERT_TRUE(Eventually([&] { return run.IsReady(); }));
  std::this_thread::sleep_for(1s);  // the page follows at its next refresh
  // Nothing releases this press, so the carriage is still driven when the program ends.
  run.Press(leftX, leftY);
  // A press from afar lasts for as long as somebody looks.
  ASSERT_TRUE(Eventually([&] { return run.ServesItsPanel() && run.Value("x.speed") != 0; }));

  // Ends the program but not the machine, whose values are still read below.
  ASSERT_TRUE(run.EndProgram());
  EXPECT_EQ(run.Value("capped"), 1);
  const double place = run.Value("x");
  std::this_thread::sleep_for(1s);
  EXPECT_EQ(run.Value("x"), place);
}

/// The script with the real simulator's start files, but a machine and a program that only tell where they
/// run.
class Simulate : public testing::Test {
 protected:
  /// `program` is its script, which finds the number of its run in `$run`.
  plat::RunResult Run(const std::string& program, const std::string& argument) {
    // Only a call with `prepare` goes to the real simulator. There `exec` replaces the shell, so
    // nothing is written to `told`; any other call falls through to the lines that follow.
    const std::string prepare =
        "[ $1 != prepare ] || exec " + (programs / "field-simulator").string() + " $*\n";
    Write("field-simulator",
          prepare +
              "echo machine $1 >>../../told; echo on; read line; echo $line >>../../typed; exec sleep 100");
    // Counts the program's lines before it adds its own, so `$run` is 0 on the first run and 1 on
    // the second. The line tells the last part of the working folder and the model in the
    // settings, without the carriage return that would spoil the comparison.
    Write("ELKfw",
          "run=$(grep -c program ../../told)\n"
          "echo program in ${PWD##*/} $(grep Simulator.Model Settings.par | tr -d '\\r') >>../../told\n" +
              program);
    return plat::run({SOURCE_FOLDER "/scripts/simulate", "build", "var", argument},
                     {.folder = "", .input = "show\n", .output = nullptr}, 60'000);
  }

  const TemporaryFolder folder;

 private:
  void Write(const std::string& name, const std::string& script) {
    folder.write("build/bin/" + name, "#!/bin/sh\n" + script + "\n");
    fs::permissions("build/bin/" + name, fs::perms::owner_all);
  }
};

// For a model of value 8 the file has to read "machine 8", then "program in 8
// Settings.Simulator.Model=8". It is emptied for each row, as the scripts only append.
TEST_F(Simulate, KnowsTheSwitchOfEachModel) {
  for (const ModelRow& row : modelRows) {
    folder.write("told", "");
    EXPECT_TRUE(Run("", row.option).succeeded());
    const std::string index = std::to_string(static_cast<int>(row.model));
    EXPECT_EQ(folder.read("told"),
              "machine " + index + "\nprogram in " + index + " Settings.Simulator.Model=" + index + "\n");
  }
}

TEST_F(Simulate, TakesNoOtherSwitchForAModel) {
  EXPECT_TRUE(Run("", "-VAVE=1").succeeded());
}

// The empty `told` shows that neither machine nor program was started. A call to prepare would not
// show there.
TEST_F(Simulate, RefusesWhatIsNoModel) {
  folder.write("told", "");
  for (const char* argument : {"vx3", "-vx6", "-zo7", ""})
    EXPECT_EQ(Run("", argument).exit_code, 2) << argument;
  EXPECT_EQ(folder.read("told"), "");
}

TEST_F(Simulate, KeepsTheMachineOverARestartAndChangesItWithTheModel) {
  const plat::RunResult result =
      Run("until [ -s ../../typed ]; do sleep 0.01; done\n"
          "case $run in 0) exit 3;; 1) sed -i s/Model=11/Model=8/ Settings.par; exit 3;;\n"
          "2) sed -i s/Model=8/Model=11/ Settings.par; exit 3;; *) exit 2;; esac",
          "-window");
  EXPECT_EQ(result.exit_code, 2);
  EXPECT_EQ(
      folder.read("told"),
      "machine 11\nprogram in 11 Settings.Simulator.Model=11\nprogram in 11 Settings.Simulator.Model=11\n"
      "machine 8\nprogram in 8 Settings.Simulator.Model=8\n"
      "machine 11\nprogram in 11 Settings.Simulator.Model=11\n");
  // Each later machine appends a line too, so only the beginning is certain.
  EXPECT_THAT(folder.read("typed"), testing::StartsWith("show\n"));
}

// Without a limit on restarts this would never return, as each run ends with 3.
TEST_F(Simulate, GivesUpAProgramThatKeepsCrashing) {
  EXPECT_EQ(Run("exit 3", "-vx3").exit_code, 3);
}

}  // namespace

#pragma once

#include <gtest/gtest.h>

#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "machine/plotter.h"
#include "platform/clock.h"
#include "simulation/machines/machine.h"
#include "simulation/machines/stepper.h"
#include "support/machine_network.h"
#include "support/temporary_folder.h"

/// Machine control with its real drivers, buses and threads, the parameters of the start files, and a
/// simulated machine. There is no panel. One in a process: words and parameters are not made anew.
///
///     TestMachine machine(11);                   // or ({11, sim::Variant::big_roll})
///     Parm("Options.EnableDryer").SetInt(0);     // what the configuration is to see
///     ASSERT_TRUE(machine.Start());              // or StartAndHome
///     ASSERT_TRUE(CTRL_Execute(CMD_MEDIA_FEED | commandWait, feedingForward));
///     machine.Do("set media 0");
///     EXPECT_TRUE(machine.AwaitError(errorUnwinder, rollUpperLimit));
///     EXPECT_TRUE(machine.RunUntil([&] { return machine.Value("belt.speed") == 0; }, 2000));
///
/// Time passes while the test's thread waits: in the operations below, and in all of the program that it
/// calls. At the end the machine is stopped; damage, or an error that the test has not taken, fails it.
class TestMachine {
 public:
  static constexpr int any = -1;

  /// `switches`: the program's command line. Those that a variant needs are added.
  explicit TestMachine(const sim::Build& build, std::string_view switches = "-simulator");
  ~TestMachine();

  // A failure of these tells the errors and the end of the log.
  /// Until the tasks run.
  [[nodiscard]] testing::AssertionResult Start();
  /// As the operator does; succeeds when the machine is ready.
  [[nodiscard]] testing::AssertionResult Home();
  [[nodiscard]] testing::AssertionResult StartAndHome();
  /// Of motion control, until it has started again or failed to. It is not homed.
  [[nodiscard]] testing::AssertionResult Restart();
  void Stop();

  // In ms of the machine's time.
  void RunFor(std::int64_t ms) { time.pass(ms); }
  [[nodiscard]] testing::AssertionResult RunUntil(const std::function<bool()>& done,
                                                  std::int64_t limit = 60'000);

  // The plant: simulation/machines/machine.h has its names and lines.
  [[nodiscard]] double Value(std::string_view name) const { return plant.value(name); }
  [[nodiscard]] bool IsOn(std::string_view name) const { return plant.is_on(name); }
  /// "set emergency 1", "fail 0:11 A320", "unplug 0:9".
  void Do(std::string_view line);
  /// For a test that is about it.
  void AllowDamage() { damageAllowed_ = true; }

  // Errors reach machine control as they do in the program, and open the error box.
  /// Runs until one was raised, and takes all of its kind.
  [[nodiscard]] testing::AssertionResult AwaitError(int code, int sub1 = any, std::int64_t limit = 60'000);
  /// Those that were not taken yet.
  std::vector<TWFerrorEvent> TakeErrors();
  /// The operator closes the box.
  void CloseErrorBox();
  /// The commands that were posted to the panel since the last call. Nobody carries them out.
  [[nodiscard]] std::vector<int> TakePanelCommands();

  /// The lines of the log with `part` in them.
  [[nodiscard]] std::vector<std::string> Logged(std::string_view part) const;

 private:
  class App;
  [[nodiscard]] testing::AssertionResult Check(bool holds, std::string_view otherwise) const;
  /// For what joins threads.
  bool WhileTimeRuns(const std::function<bool()>& work);

  bool damageAllowed_ = false;
  const MachineNetwork network_;
  const plat::SettingOverride accessCode_{"servo_access_code", "SIMU"};

 public:
  const TemporaryFolder folder;
  plat::TestClock clock;
  sim::Machine plant;

 private:
  const std::unique_ptr<App> app_;

 public:
  PLOTTER plotter;
  sim::Stepper time;
};

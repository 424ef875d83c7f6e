#pragma once

#include <gtest/gtest.h>

#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "machine/inside/machine_axis.h"
#include "machine/plotter.h"
#include "support/test_plant.h"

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
class TestMachine final : public TestPlant {
 public:
  static constexpr int any = -1;

  /// `switches`: the program's command line. Those that a variant needs are added.
  explicit TestMachine(const sim::Build& build, std::string_view switches = "-simulator");
  ~TestMachine() override;

  // A failure of these tells the errors and the end of the log.
  /// Until the tasks run.
  [[nodiscard]] testing::AssertionResult Start();
  /// As the operator does; succeeds when the machine is ready.
  [[nodiscard]] testing::AssertionResult Home();
  [[nodiscard]] testing::AssertionResult StartAndHome();
  /// Of motion control, until it has started again or failed to. It is not homed.
  [[nodiscard]] testing::AssertionResult Restart();
  void Stop();

  // Errors reach machine control as they do in the program, and open the error box.
  /// Runs until one was raised, and takes all of its kind.
  [[nodiscard]] testing::AssertionResult AwaitError(int code, int sub1 = any, std::int64_t limit = 60'000);
  /// Those that were not taken yet.
  std::vector<TWFerrorEvent> TakeErrors();
  /// The operator closes the box.
  void CloseErrorBox();
  /// The commands that were posted to the panel since the last call. Nobody carries them out.
  [[nodiscard]] std::vector<int> TakePanelCommands();

 private:
  class App;
  std::string Circumstances() override;
  /// For what joins threads.
  bool WhileTimeRuns(const std::function<bool()>& work);

  const std::unique_ptr<App> app_;

 public:
  PLOTTER plotter;

 private:
  sim::Stepper stepper_;
};

/*
 * Tells which rolls the machine calls not ready and winds them tight by plant lines until their
 * warnings go. MakeRollsReady takes the list from UnreadyRolls and hands its entries to Tighten
 * one after another; the warning that put a roll on the list is also what ends its tightening.
 * ChangeRoll sets the opposite scene and waits until the machine has noticed it.
 */
#include "support/roll_keys.h"

#include <fmt/format.h>

std::vector<UnreadyRoll> UnreadyRolls(sim::Family family) {
  std::vector<UnreadyRoll> rolls = {
      {"unwinder", "key.unwinder_reverse", warningUnwinderNotReady},
      {"winder", family == sim::Family::vx3 ? "key.winder_reverse" : "key.winder_forward",
       warningWinderNotReady},
  };
  // A roll stays only if its warning stands at this moment, so the list may be empty.
  std::erase_if(rolls, [](const UnreadyRoll& roll) { return !HasMachineWarning(roll.warning); });
  return rolls;
}

testing::AssertionResult Tighten(TestProgram& program, const UnreadyRoll& roll) {
  program.Do(fmt::format("set {}.dancer 300", roll.name));
  program.RunFor(100);
  program.Do(fmt::format("set {} 1", roll.key));
  const testing::AssertionResult isReady =
      program.RunUntil([&] { return !HasMachineWarning(roll.warning); }, 120'000);
  // Let go even when the wait ran out, so a failed try leaves no key held.
  program.Do(fmt::format("set {} 0", roll.key));
  program.RunFor(1000);
  return isReady;
}

void ChangeRoll(TestProgram& program, sim::Family family) {
  const bool isVxk = family == sim::Family::vxk;
  program.Do(isVxk ? "set key.unwinder_runs_forward 0" : "set media 0");
  if (isVxk) program.Do("set key.unwinder_runs_reverse 1");
  EXPECT_TRUE(program.RunUntil([] { return HasMachineWarning(warningsOfUnwinding); }));
  program.RunFor(4000);
  program.Do("set media 1");
  program.RunFor(1000);
  if (family != sim::Family::vx3) return;
  program.Do("set unwinder.dancer 348");  // at a tight web nobody is asked
  program.RunFor(500);
}

testing::AssertionResult MakeRollsReady(TestProgram& program, sim::Family family) {
  if (family == sim::Family::vxk) {
    program.Do("set key.unwinder_runs_reverse 0");
    program.Do("set unwinder.dancer 300");
    program.RunFor(100);
    program.Do("set key.unwinder_runs_forward 1");
    program.RunFor(5000);
  }
  for (const UnreadyRoll& roll : UnreadyRolls(family)) {
    if (testing::AssertionResult isReady = Tighten(program, roll); !isReady) return isReady;
  }
  return testing::AssertionSuccess();
}

#include "support/roll_keys.h"

#include <fmt/format.h>

std::vector<UnreadyRoll> UnreadyRolls(sim::Family family) {
  std::vector<UnreadyRoll> rolls = {
      {"unwinder", "key.unwinder_reverse", warningUnwinderNotReady},
      {"winder", family == sim::Family::vx3 ? "key.winder_reverse" : "key.winder_forward",
       warningWinderNotReady},
  };
  std::erase_if(rolls, [](const UnreadyRoll& roll) { return !HasMachineWarning(roll.warning); });
  return rolls;
}

testing::AssertionResult Tighten(TestProgram& program, const UnreadyRoll& roll) {
  program.Do(fmt::format("set {}.dancer 300", roll.name));
  program.RunFor(100);
  program.Do(fmt::format("set {} 1", roll.key));
  const testing::AssertionResult isReady =
      program.RunUntil([&] { return !HasMachineWarning(roll.warning); }, 120'000);
  program.Do(fmt::format("set {} 0", roll.key));
  program.RunFor(1000);
  return isReady;
}

#pragma once

#include <vector>

#include "model/words/warnings.h"
#include "support/test_program.h"

/// A roll that the status line calls not ready: the machine does not know which way it turns.
struct UnreadyRoll {
  const char* name;
  const char* key;  ///< that takes its web up
  MachineWarning warning;
};
[[nodiscard]] std::vector<UnreadyRoll> UnreadyRolls(sim::Family family);

/// What an operator does about it: he holds the key until the web is tight, which teaches the machine.
[[nodiscard]] testing::AssertionResult Tighten(TestProgram& program, const UnreadyRoll& roll);

/// Nothing tells which way a new roll turns; on a VXK somebody has set its selector wrong. There the machine
/// says so until MakeRollsReady.
void ChangeRoll(TestProgram& program, sim::Family family);
[[nodiscard]] testing::AssertionResult MakeRollsReady(TestProgram& program, sim::Family family);

/*
 * Pins down the numbers and names that the machine's words are built on: which models belong to
 * each set, which bits the warnings occupy, and how command codes map to names. The expected
 * values are written out by hand, so that they do not lean on the definitions under test. The
 * warnings live in one global word, which the warning test must leave at zero.
 */
#include <gtest/gtest.h>

#include <utility>
#include <vector>

#include "model/codes/commands.h"
#include "model/codes/status_codes.h"
#include "model/machine_model.h"
#include "model/words/warnings.h"

// The sets are made of each other; a slip in one would spread.
TEST(Models, SetsHoldTheirNumbers) {
  using namespace models;
  const std::pair<ModelSet, std::vector<int>> sets[] = {
      {legacyFamily, {0, 1, 2, 3, 4, 5, 6, 7, 9}}, {withWasher, {0, 1, 2, 3, 4, 5, 6, 12, 13}},
      {withGlueApplication, {0, 1, 2, 4, 5, 6}},   {withVacuumPlate, {7, 8, 9, 10, 11, 14}},
      {withRollControl, {8, 10, 11, 14}},          {withFoldSensors, {3, 4, 5, 6, 12, 13}},
      {withPlainMovingRoll, {0, 1, 2, 4}},         {withLegacyWiper, {3, 4, 5, 6, 7, 9}},
      {withTwoPositionWiper, {4, 7, 9}},           {withWiperDriver, {10, 11, 12, 13, 14}},
      {withZLimitSwitches, {0, 1, 2, 3, 5, 6}},    {withPmu, {8, 10, 11, 12, 13, 14}},
      {withSharedHeads, {4, 7, 8, 10, 14}},
  };
  for (const auto& [set, numbers] : sets) {
    // Filled in ascending order of model number, so the expected lists must be ascending too.
    std::vector<int> held;
    for (int number = 0; number < std::ssize(modelRows); ++number) {
      if (set.Contains(static_cast<MachineModel>(number))) held.push_back(number);
    }
    EXPECT_EQ(held, numbers);
  }
}

TEST(Warnings, EachChangesAloneAndTellsItsEdges) {
  EXPECT_TRUE(SetMachineWarning(warningFold, true));
  // False, because the bit was already set: the result tells a change, not the state.
  EXPECT_FALSE(SetMachineWarning(warningFold, true));
  EXPECT_TRUE(SetMachineWarning(warningInkEmpty, true));
  EXPECT_TRUE(SetMachineWarning(warningFold, false));
  EXPECT_FALSE(SetMachineWarning(warningFold, false));
  // Fold was set and cleared again, so what remains is the ink-empty bit alone, bit 20.
  EXPECT_EQ(MachineWarnings, 1U << 20);
  EXPECT_TRUE(HasMachineWarning(warningInkEmpty | warningInkLow));
  MachineWarnings = 0;
}

TEST(Codes, CommandsHaveTheirNamesAndInksTheirCodes) {
  // The wait flag is added to the code and must be masked off before the lookup.
  EXPECT_STREQ(CommandName((CMD_WASHER | commandWait) & commandCodeMask), "CMD_WASHER");
  EXPECT_STREQ(CommandName(CMD_UW_FIND_DIAMETERS), "CMD_UW_FIND_DIAMETERS");
  EXPECT_STREQ(CommandName(22), "?");
  EXPECT_STREQ(CommandName(-1), "?");
  EXPECT_EQ(static_cast<int>(ForInk(OutputCode::negativePressureValve, 2)), 125);
}

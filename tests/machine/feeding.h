#pragma once

#include <initializer_list>
#include <string>
#include <vector>

#include "machine/commands/commands.h"
#include "machine/commands/events.h"
#include "model/words/shared_variables.h"
#include "simulation/devices/drives/drive.h"
#include "support/test_machine.h"

inline bool Feed(FeedDirection direction) {
  return CTRL_Execute(CMD_MEDIA_FEED | commandWait, direction);
}

inline bool SetRolls(RollMode mode) {
  return CTRL_Execute(CMD_UW_SETOPMODE | commandWait, mode);
}

/// Asks the rolls for automatic mode and takes that back while they still search. That is no fault of theirs.
inline void BreakSearchOff(TestMachine& machine, std::initializer_list<RollUnit*> rolls) {
  CTRL_Execute(CMD_UW_SETOPMODE, rollsAutomatic);
  machine.RunFor(500);
  EXPECT_FALSE(RollModeEvent().is_set());
  for (RollUnit* const roll : rolls) roll->EnableAutoMode = rollsManual;
  machine.RunFor(100);
  EXPECT_TRUE(RollModeEvent().is_set());
  EXPECT_TRUE(SetRolls(rollsManual));
  EXPECT_TRUE(machine.TakeErrors().empty());
}

/// It keeps its fault, whatever it is told. The operator has closed the box.
template <class Device = sim::Drive>
void Break(TestMachine& machine, const char* place) {
  Device& drive = machine.plant.device<Device>(place);
  drive.ignore(Device::Demand::fault_reset);
  drive.fail(0x1300);
  machine.RunFor(1000);
  machine.TakeErrors();
  machine.CloseErrorBox();
}

inline void Press(TestMachine& machine, const std::string& key, int ms = 100) {
  machine.Do("set key." + key + " 1");
  machine.RunFor(ms);
  machine.Do("set key." + key + " 0");
  machine.RunFor(100);
}

/// Feeds a metre and stops. None of the plant's `dancers` may come within `margin` mm of an end of its way.
inline testing::AssertionResult FeedsAMetre(TestMachine& machine,
                                            const std::vector<std::string>& dancers = {},
                                            double margin = 25) {
  const double start = machine.Value("belt");
  std::string outOfRange;
  const auto hasFed = [&] {
    for (const std::string& dancer : dancers) {
      const double place = machine.Value(dancer + ".dancer");
      if (place < margin || place > 500 - margin) outOfRange = dancer + " at " + std::to_string(place);
    }
    return machine.Value("belt") - start >= 1000;
  };
  const bool hasBegun = Feed(feedingForward);
  if (auto fed = machine.RunUntil(hasFed, hasBegun ? 120'000 : 0); !fed) return fed;
  if (!Feed(feedingStopped)) return testing::AssertionFailure() << "the stop failed";
  if (!outOfRange.empty()) return testing::AssertionFailure() << "the dancer of the " << outOfRange;
  return machine.RunUntil([&] { return hasFed() && machine.Value("belt.speed") == 0; }, 2000);
}

/*
 * Leaves functions running that occupy the carriage or the heads by themselves, such as an ink
 * fill-up, and checks that they give way to whoever needs the carriage next. The table pairs the
 * call that begins a function with a look at the plant that tells when it is in full swing. The
 * fixture starts it and waits for that moment; the test then jogs, parks, homes or cleans.
 * Afterwards the axes must stand still and no long function may be left.
 */
#include "machine/commands/long_functions.h"

#include <array>
#include <ostream>
#include <string>

#include "machine/commands/apply.h"
#include "machine/commands/commands.h"
#include "machine/commands/parking.h"
#include "machine/measures.h"
#include "machine/units/cleaning/heads_cleaning.h"
#include "machine/units/cleaning/recipes.h"
#include "model/parameters.h"
#include "support/test_machine.h"

namespace {

// Directions for the jog commands. Both give a positive speed in the plant, which ExpectToJog
// relies on.
constexpr int left = 1, up = 0;

/// What is left running, and when it is in full swing.
struct Function {
  const char* name;
  int model;
  void (*begin)();
  bool (*isInFullSwing)(TestMachine& machine);

  friend void PrintTo(const Function& function, std::ostream* out) { *out << function.name; }
};

void LoadInk() {
  ThePlotter->ink.fillUp[0].request = 1;
}
// LeaveItRunning sets the tank to 60, so a value under 58 means that more than 2 has flowed out.
bool PurgesInk(TestMachine& machine) {
  return machine.Value("tank.1") < 58;
}
void TryHeight() {
  ThePlotter->ZDurabilityRun = 1;
}
bool RisesFast(TestMachine& machine) {
  return machine.Value("z") > 2;
}
bool Creeps(TestMachine& machine) {
  return machine.Value("x") > 60;
}

constexpr Function functions[] = {
    {"FillUpWithOwnValves", 0, LoadInk, PurgesInk}, {"FillUpOfLegacyUnit", 3, LoadInk, PurgesInk},
    {"FillUpOfVx3", 8, LoadInk, PurgesInk},         {"FillUpOfVx4", 11, LoadInk, PurgesInk},
    {"FillUpOfCorvina", 12, LoadInk, PurgesInk},    {"HeightOfVx3", 8, TryHeight, RisesFast},
    {"HeightOfVx4", 11, TryHeight, RisesFast},      {"EncoderCheck", 12, CTRL_ToggleDualXCheck, Creeps},
};

/// Whoever needs the carriage next. The plant notes ink that is pressed onto the belt.
class LongFunction : public testing::TestWithParam<Function> {
 protected:
  void SetUp() override {
    machine.Do("set vacuum 900");
    machine.Do("set pressure 6000");
    ASSERT_TRUE(machine.StartAndHome());
  }

  // A failed ASSERT leaves just this function, so callers wrap it in ASSERT_NO_FATAL_FAILURE to
  // stop as well.
  void LeaveItRunning() {
    ASSERT_TRUE(CTRL_SetCapping(cappingOpen));
    machine.Do("set tank.1 60");
    GetParam().begin();
    ASSERT_TRUE(machine.RunUntil([&] { return GetParam().isInFullSwing(machine); }));
    EXPECT_TRUE(CTRL_RunsLongFunction());
  }
  void ExpectToJog(MachineCommand jog, int direction, const std::string& axis) {
    ASSERT_NO_FATAL_FAILURE(LeaveItRunning());
    const std::int64_t touched = plat::ticks_ms();
    CTRL_Execute(jog, true, direction);
    machine.RunFor(500);
    EXPECT_GT(machine.Value(axis + ".speed"), 0);
    // The time includes the wait inside CTRL_Execute. With 500 spent in RunFor, the function has
    // less than 2000 ms to give way.
    EXPECT_LT(plat::ticks_ms() - touched, 2500);
    CTRL_Execute(jog | commandWait, false);
    ExpectToStand();
  }
  void ExpectToStand() {
    machine.RunFor(500);
    const auto places = [&] { return std::array{machine.Value("x"), machine.Value("z")}; };
    const auto before = places();
    machine.RunFor(15'000);
    // Compared exactly after 15'000, so a function that merely paused and resumed would be
    // noticed.
    EXPECT_EQ(places(), before);
    EXPECT_FALSE(CTRL_RunsLongFunction());
  }

  TestMachine machine{GetParam().model};
};
INSTANTIATE_TEST_SUITE_P(, LongFunction, testing::ValuesIn(functions),
                         [](const auto& info) { return std::string(info.param.name); });

TEST_P(LongFunction, GivesWayToWhoeverMovesTheCarriage) {
  ExpectToJog(CMD_X_JOG, left, "x");
  // Caps the heads again, so that the next round opens them from the same state.
  ASSERT_TRUE(CTRL_ParkCarriage());
  ExpectToJog(CMD_Z_JOG, up, "z");
  ASSERT_TRUE(CTRL_ParkCarriage());

  ASSERT_NO_FATAL_FAILURE(LeaveItRunning());
  EXPECT_TRUE(CTRL_ParkCarriage());
  EXPECT_TRUE(machine.IsOn("capped"));
  ExpectToStand();

  ASSERT_NO_FATAL_FAILURE(LeaveItRunning());
  EXPECT_TRUE(machine.Home());
  ExpectToStand();

  ASSERT_NO_FATAL_FAILURE(LeaveItRunning());
  Parm("Color%dManualCleaning", 0).SetInt(1);
  EXPECT_TRUE(WIPING_CleanHeads(cleaningSoft));
  EXPECT_TRUE(machine.IsOn("capped"));
  ExpectToStand();
}

}  // namespace

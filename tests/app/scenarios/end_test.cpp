// A program that is asked to end leaves a machine that stands, whatever was under way.
#include <vector>

#include "app/scenarios/scenario.h"
#include "frameworklib/ui/touch.h"
#include "frameworklib/ui/window/gui_thread.h"
#include "machine/commands/commands.h"
#include "model/words/job_state.h"
#include "model/words/plotter_words.h"
#include "pages/mechanics/speed_calibration.h"

namespace {

// Ends the program in the middle of a motion or a print, lets the simulated machine run on, and
// judges it by its own values. `ProgramEnd` does so for each row of a table: begin the motion, see
// it move, end, then compare the places at two later times. The other tests do it with a roll, a
// capping station and a print. A held control is a press without a release, so its motion does not
// end before the program does; a control without a place gets no press.
void HoldControl(int id) {
  if (const auto place = PlaceOfControl(id)) {
    QueuePointer(QEvent::MouseButtonPress, *place, Qt::LeftButton, Qt::LeftButton);
  }
}

struct Motion {
  int model;
  const char* name;
  void (*begin)();  ///< on the panel's thread
  const char* axis;
};
// Also makes the name of each test, such as Arrow3, so name and model together must be unique in
// the table.
void PrintTo(const Motion& motion, std::ostream* out) {
  *out << motion.name << motion.model;
}

class ProgramEnd : public testing::WithParamInterface<Motion>, public Scenario {
 protected:
  ProgramEnd() : Scenario(GetParam().model) {}

  // Takes all three places whichever axis was moved, so one that starts to move after the end is
  // noticed too.
  [[nodiscard]] std::vector<double> Places() const {
    return {program.Value("x"), program.Value("z"), program.Value("belt")};
  }
};

constexpr auto holdLeft = [] { HoldControl(ID_LEFT); };
const Motion motions[] = {
    {0, "Arrow", holdLeft, "x"},
    {3, "Arrow", holdLeft, "x"},
    {7, "Arrow", holdLeft, "x"},
    {8, "Arrow", holdLeft, "x"},
    {11, "Arrow", holdLeft, "x"},
    {12, "Arrow", holdLeft, "x"},
    {3, "Feed", [] { HoldControl(ID_DOWN); }, "belt"},
    {3, "Calibration", UI_PAGE_SpeedCalibration::Calibrate, "x"},
    {3, "Height", [] { CTRL_Execute(CMD_Z_JOG, true, 0); }, "z"},
};
INSTANTIATE_TEST_SUITE_P(Scenario, ProgramEnd, testing::ValuesIn(motions), testing::PrintToStringParamName());

TEST_P(ProgramEnd, LeavesAMachineThatStands) {
  constexpr double tolerance = 0.1;  // mm
  ASSERT_TRUE(GetsReady());
  program.OnPanel([] { UI_Post(GetParam().begin); });
  // Without this a motion that never began would pass as a machine that stands.
  ASSERT_TRUE(Moves(GetParam().axis));
  program.RunFor(300);
  EXPECT_EQ(program.End(), 0);
  program.RunFor(200);  // drives brake by themselves
  // Taken after the braking, whose way is allowed. From here on a place may differ by 0.1 at most.
  const std::vector<double> places = Places();
  program.RunFor(5000);
  EXPECT_THAT(Places(), testing::Pointwise(testing::DoubleNear(tolerance), places));
}

/// No bit of its unit tells of that.
TEST(LegacyMachine, StopsItsMovingRollOnTheWayHome) {
  TestProgram program(3);
  program.Preset("Options.EnableMovingRoll=1");
  ASSERT_TRUE(program.Start());
  program.Tap(ID_INITIALIZE);
  // The roll moves during initialization, so the end comes before the machine is ready.
  ASSERT_TRUE(program.RunUntil([&] { return program.Value("moving_roll.speed") != 0; }));
  EXPECT_EQ(program.End(), 0);
  program.RunFor(200);
  const double place = program.Value("moving_roll");
  program.RunFor(5000);
  EXPECT_NEAR(program.Value("moving_roll"), place, 0.1);
}

TEST(LegacyMachine, CapsHeadsThatItsStationWasJustSettingFree) {
  TestProgram program(0);
  ASSERT_TRUE(program.StartAndHome());
  program.Give(ID_FULLDENSITY);
  // Waits for the station to begin to open, and a little longer, so that the end has to turn an
  // opening round.
  ASSERT_TRUE(program.RunUntil([] { return Plotter.motionUnit.cappingOpen != 0; }));
  program.RunFor(200);
  EXPECT_EQ(program.End(), 0);
  program.RunFor(2000);
  EXPECT_TRUE(program.IsOn("capped"));
}

/// It serves them also without a master.
TEST(LegacyMachine, KeepsItsHeadsUnderPowerAndVacuumAfterAJobThatTheEndHasCutShort) {
  TestProgram program(3);
  ASSERT_TRUE(program.StartAndHome());
  program.Give(ID_FULLDENSITY);
  ASSERT_TRUE(program.RunUntil([] { return PrintedSwathes == 1; }));
  EXPECT_EQ(program.End(), 0);
  program.RunFor(500);  // the unit gives up a master that is silent for seconds of real time
  EXPECT_TRUE(program.IsOn("capped") && program.IsOn("heads_power"));
  // Anything from 33 to 37 will do.
  EXPECT_NEAR(program.Value("meniscus.1"), 35, 2);
}

}  // namespace

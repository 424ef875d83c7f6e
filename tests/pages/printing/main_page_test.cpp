// What the main page and its status pane show. What they do to a machine:
// tests/app/pages/main_pages_test.cpp.
#include <gmock/gmock.h>

#include "machine/commands/background/timed_events.h"
#include "machine/commands/environment.h"
#include "model/machine_model.h"
#include "model/words/head_state.h"
#include "model/words/job_state.h"
#include "model/words/warnings.h"
#include "pages/pages_fixture.h"
#include "printing/status_text.h"

using enum MachineModel;
using testing::ElementsAre;

namespace {

// Starts each test on the main page of a machine whose heads are ready.
class MainPage : public PagesTest {
 protected:
  // The heads' state is set first because idle heads would put "Heads switched off!" in the status
  // where the tests expect "Ready".
  MainPage() {
    HeadsInitState = HeadsStateCode::ready;
    Show("LocalModePage");
  }

  // Refreshes before reading, so a word changed just before the call is already taken into
  // account.
  std::string Status() {
    panel.RefreshPages(false);
    return Text(ID_STATUS);
  }
  // Shows the page again after the change, since its strip of units is laid out for the equipment
  // found at that moment.
  void Equip(MachineModel model, bool fully) {
    ModelIndex = model;
    EquipMachine(fully);
    Show("LocalModePage");
  }
};

TEST_F(MainPage, TellsWhatJobAndMachineDo) {
  Set("Devices.Enable.PowerControl", 1);
  Show("LocalModePage");
  EXPECT_EQ(Status(), "Ready");
  EXPECT_TRUE(IsShown(ID_POWEROFF) && PowerOffAllowed);
  SpittingRunning = 1;
  EXPECT_EQ(Status(), "Spitting...");
  SpittingRunning = 0;

  JobState = JobStateCode::receiving;
  // More has arrived than was announced, 30 of 20. That would be 150 %, but the text must stop at
  // 100 %.
  JobAmountReceived = 30, JobAmountExpected = 20;
  EXPECT_EQ(Status(), "Receiving data: 100 %");
  EXPECT_TRUE(IsShown(ID_ABORTPRINT));
  EXPECT_FALSE(PowerOffAllowed || IsEnabled(ID_MEDIANAME) || IsEnabled(ID_SETUP) || IsEnabled(ID_PRINTWIDTH));
  JobState = JobStateCode::printing;
  EXPECT_EQ(Status(), "Ready to print...");

  // The start-up page, kept up to date for a browser, would allow it and leave for this page.
  MachineState = MachineStateCode::ready;
  // With a web client the pages that aren't on the panel are refreshed too, so their side effects
  // could reach the machine.
  panel.hasWebClient = true;
  panel.RefreshAllPages(-1);
  Show("Standby");
  Pass(600);
  EXPECT_FALSE(PowerOffAllowed);
  EXPECT_EQ(PageName(), "Standby");
  Tap(ID_STANDBY);
  EXPECT_EQ(PageName(), "LocalModePage");

  RemoteMode = true;
  Pass(600);
  EXPECT_EQ(PageName(), "RemoteModePage");
}

TEST_F(MainPage, WarningsTakeTurnsAndANewOneShowsAtOnce) {
  MachineWarnings = warningMediaEnd | warningInkLow;
  FoldDetectedLatch = true;
  std::vector<std::string> shown = {Status()};
  // Three warnings and three turns of 1500 ms: the fourth text must be the first one again.
  for (int turn = 0; turn < 3; ++turn) {
    Pass(1500);
    shown.push_back(Status());
  }
  EXPECT_THAT(shown, ElementsAre("Fold detected!", "End of media", "Low ink level", "Fold detected!"));

  // When the warning on display ends, the next one follows at once and doesn't wait for its turn.
  FoldDetectedLatch = false;
  EXPECT_EQ(Status(), "End of media");
  MachineWarnings = 0;
  EXPECT_EQ(Status(), "Ready");
  HeadsInitState = HeadsStateCode::idle;
  EXPECT_EQ(Status(), "Heads switched off!");
}

TEST_F(MainPage, UnitsHaveEqualCellsWhileTheyFit) {
  Equip(VXK, false);
  // A single unit takes the whole strip of 792 pixels. Three units share it with 792 / 3 = 264
  // each, which gives the left edges 5, 269 and 533 below.
  EXPECT_EQ(std::pair(Widget(ID_WASHER).x, Widget(ID_WASHER).width), std::pair(4, 792));
  Set("Options.EnableWidener", 1);
  Set("Options.EnableIRlamps", 1);
  Show("LocalModePage");
  EXPECT_THAT((std::array{Widget(ID_WIDENER).x, Widget(ID_WASHER).x, Widget(ID_IR_MODULE).x}),
              ElementsAre(5, 269, 533));
  // The button sits at the right end of its unit: the unit starts at 533, is 264 wide, and the
  // button begins 67 pixels before its end, at 730.
  EXPECT_EQ(Widget(ID_IR_POWER_BUTTON).x, 533 + 264 - 67);
}

TEST_F(MainPage, NoButtonOfAFullStripLeavesItsUnit) {
  for (const MachineModel model : {VXK, VXKevo, VX4evo_17, Corvina}) {
    Equip(model, true);
    Set("Options.EnableWidener", 2);
    Set("Options.EnableDryer", dryerProgram);
    Set("Status.WidenerSelvedgesPresent", 1);
    Show("LocalModePage");
    int units = 0, left = 0, right = 0;
    for (const TWFcontrol& control : panel.GetCurrentPage()->Controls()) {
      if ((control.style & UI_ALTERNATE_SKIN) == 0) continue;
      const TWFwidget& button = Widget(control.id);
      // A control that isn't linked begins a new unit and must lie to the right of the one before.
      // Linked controls that follow are its buttons and are measured against its edges.
      if ((control.style & UI_LINKED) == 0) {
        EXPECT_GT(button.x, right) << control.name;
        left = button.x, right = button.x + button.width, ++units;
      }
      // One pixel beyond the right edge is allowed.
      EXPECT_TRUE(button.x >= left && button.x + button.width <= right + 1) << control.name;
    }
    EXPECT_EQ(units, 9);
    EXPECT_LE(right, 800);
  }
}

TEST_F(MainPage, AJobGuardsItsUnitsAndGlueStopsThem) {
  Equip(VXK, true);
  Tap(ID_WASHER);
  Tap(ID_PRESSURE_ROLL);
  JobState = JobStateCode::printing;
  Pass(600);
  // During a job a short tap leaves the roll on; only holding the button switches it off.
  Tap(ID_PRESSURE_ROLL);
  EXPECT_TRUE(Parm("PressureRoll").IsOn());
  Hold(ID_PRESSURE_ROLL);
  EXPECT_FALSE(Parm("PressureRoll").IsOn());
  EXPECT_FALSE(IsEnabled(ID_WASHER));

  JobState = JobStateCode::idle;
  GlueApplicationMode = 1;
  // Long enough for the periodic work to see the glue mode and to stop the washer that was
  // switched on at the beginning.
  Pass(1100);
  EXPECT_FALSE(Parm("Status.Washer").IsOn());
  EXPECT_FALSE(IsEnabled(ID_WASHER) || IsEnabled(ID_PRESSURE_ROLL) || IsShown(ID_UP));
  EXPECT_EQ(Status(), "Glue application mode");
}

TEST_F(MainPage, ShowsTheRoomsClimateOnlyWithASensor) {
  EXPECT_EQ(Parm("Settings.LeftInfoPane").GetInt(), 0);
  Set("Settings.LeftInfoPane", 2);
  Room.temperature = 27, Room.humidity = 49;
  Equip(VX3, true);
  EXPECT_EQ(Text(ID_ENV_T_TEXT) + Text(ID_ENV_H_TEXT), "27°49%");
  EXPECT_THAT(Widget(ID_ENV_T_ICON).GetIconName(), testing::EndsWith("#00000000"));
  // One degree more changes the colour at the end of the icon's name, so the limit lies between 27
  // and 28.
  Room.temperature = 28;
  Pass(600);
  EXPECT_THAT(Widget(ID_ENV_T_ICON).GetIconName(), testing::EndsWith("#00FF0000"));
}

TEST_F(MainPage, ShowsTheDryerProgramsZonesUntilItFails) {
  DryerProgramWords& dryer = ThePlotter->dryerProgram;
  // The word counts tenths of a degree: 1234 is 123.4, shown without its decimal as 123.
  dryer.Temp[0].Set(1234);
  dryer.Power.Set(1);
  Set("Options.EnableDryer", dryerProgram);
  Show("LocalModePage");
  EXPECT_EQ(Text(ID_DRYER_TEMPERATURE_1), "123°");
  EXPECT_TRUE(IsShown(ID_DRYER_TEMPERATURE_2) && !IsShown(ID_DRYER_TEMPERATURE_3));
  EXPECT_EQ(Widget(ID_DRYER_POWER_CONTROL).State(), 1);

  dryer.Fault.Set(true);
  Pass(600);
  EXPECT_FALSE(IsShown(ID_DRYER_TEMPERATURE_1));
  const TWFwidget& unit = Widget(ID_CALORX_SHOW_PANEL);
  EXPECT_EQ(unit.GetIconName(), "Icon_Warning");
  // Taps near the lower left corner of the unit, 10 pixels in from both edges, so the tap lands on
  // the unit itself and opens the dryer's panel.
  Tap(unit.x + 10, unit.y + unit.height - 10);
  EXPECT_TRUE(DryerPanelShown);
  EXPECT_TRUE(IsShown(ID_CLOSE_REMOTE_PANEL));
}

}  // namespace

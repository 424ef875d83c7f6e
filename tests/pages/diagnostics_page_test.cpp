// What the motion diagnostics offer on each model. What their buttons do:
// tests/app/pages/diagnostics_test.cpp.
#include <gtest/gtest.h>

#include <string>
#include <vector>

#include "model/machine_model.h"
#include "pages/pages_fixture.h"

namespace {

using enum MachineModel;

// Rebuilds the list of rows from the captions of the page's group controls and compares it as one
// string, so a missing, extra or misplaced row fails alike.
TEST_F(PagesTest, DiagnosticsHaveTheRowsOfTheMachineAndAllOnTheScreen) {
  struct Case {
    MachineModel model;
    bool fullyEquipped;
    const char* rows;  ///< after those of the three axes
  };
  const Case cases[] = {
      {VXK, false, "Wiper|Washer|Capping|Signals|"},
      {ZE7, true, "Wiper|Washer|Capping|Pressure roll|Signals|"},
      {VX3, true, "Wiper|Capping|"},
      {VX3evo, false, "Wiper|Capping|Unwinder|Winder|"},
      {VX4_16, true, "Wiper|Capping|Unwinder|Winder|Media feeder|Front winder|"},
      {VXK_20, false, "Wiper|Washer|Capping|Pressure roll|Unwinder|"},
  };
  for (const Case& one : cases) {
    // Set before the equipment and the page, as both depend on the model.
    ModelIndex = one.model;
    EquipMachine(one.fullyEquipped);
    Show("Diagnostics");
    std::string rows;
    for (const TWFcontrol& control : panel.GetCurrentPage()->Controls()) {
      // Only group frames stand for rows; buttons, labels and lamps inside them are passed over.
      if ((control.style & UI_KIND_MASK) != UI_GROUP) continue;
      // Cuts off what follows " - ". A caption without it is kept whole, since find then returns
      // npos.
      rows += control.caption.substr(0, control.caption.find(" - ")) + '|';
      EXPECT_LE(control.y + control.height, 10) << control.caption;
    }
    // For the bare VX3evo this gives the three axes, then "Wiper|Capping|Unwinder|Winder|", then
    // "Inputs|".
    EXPECT_EQ(rows, std::string("Feeding (Y)|Carriage (X)|Carriage Height (Z)|") + one.rows + "Inputs|");
  }
}

// Shows the same page twice on one model, with the user's level, the simulation of the control and
// the glue mode changed in between. The reset of the X drive and the homing of X swap places.
TEST_F(PagesTest, DiagnosticsOfferWhatDriveAndOperatorAllow) {
  ModelIndex = VX4;
  app.login.set({.userName = "Anna", .userLevel = levelPowerUser});
  Show("Diagnostics");
  EXPECT_TRUE(IsShown(ID_DEBUG_X_DRIVE_RESET));
  EXPECT_FALSE(IsShown(ID_DEBUG_X_HOME));
  EXPECT_FALSE(IsShown(ID_HEADS_DOWN));
  EXPECT_EQ(*Parm("WiperTarget").choices(), (std::vector<std::string>{"Down", "Start"}));

  ControlSimulation = true;
  GlueApplicationMode = 1;
  app.login.set({.userName = "Anna", .userLevel = levelAdministrator});
  // Shown anew, because which controls exist is settled when the page is built.
  Show("Diagnostics");
  EXPECT_FALSE(IsShown(ID_DEBUG_X_DRIVE_RESET));
  EXPECT_TRUE(IsShown(ID_DEBUG_X_HOME));
  EXPECT_TRUE(IsShown(ID_HEADS_DOWN));
  EXPECT_FALSE(IsShown(ID_UP));
}

TEST_F(PagesTest, DiagnosticsOfferNoMoveOfARollThatOnlyFollows) {
  ModelIndex = ZE7;
  EquipMachine(true);
  app.login.set({.userName = "Anna", .userLevel = levelAdministrator});
  Plotter.SEncoderPosition = 1234;
  Show("Diagnostics");
  EXPECT_EQ(Widget(ID_DEBUG_S_ENCODER).GetValueText(), "1234");
  Tap(ID_DEBUG_S_ENCODER, {});
  // The encoder's field shows its position, but a touch on it must start no command, even for an
  // administrator.
  EXPECT_EQ(panel.GetPendingCommand(), 0);
}

TEST_F(PagesTest, DiagnosticsInputsShowReadingsOnlyInTheirOwnLines) {
  ModelIndex = VX4evo_17;
  Set("Options.BuiltinWinderUnwinder", 1);
  // Two points of a line: raw 0 reads 0 and raw 100 reads 10. Raw 499 therefore reads 49.9 and raw
  // 500 reads 50.0, where the lamp goes out.
  ThePlotter->BuiltinUnwinderDiameter.Calibrate(0, 0, 100, 10);
  ThePlotter->BuiltinUnwinderDiameter.RawPtr() = 499;
  Show("Diagnostics");
  EXPECT_EQ(Text(ID_LED1[1]), "Unwinder diameter [49.9]");
  EXPECT_EQ(Widget(ID_LED1[1]).State(), 1);
  ThePlotter->BuiltinUnwinderDiameter.RawPtr() = 500;
  // The raw value was changed behind the page's back; the lamp follows with the next refresh.
  panel.RefreshPages(false);
  EXPECT_EQ(Widget(ID_LED1[1]).State(), 0);

  // Without the built-in winder the same lamp line stands for another input, whose caption must
  // not keep the diameter's reading. The dryer's line has no reading in brackets at all.
  Set("Options.BuiltinWinderUnwinder", 0);
  Show("Diagnostics");
  EXPECT_EQ(Text(ID_LED1[1]), "Winder sensor [0]");
  EXPECT_EQ(Text(ID_LED1[3]), "Dryer Heater");
}

}  // namespace

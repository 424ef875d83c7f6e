#include "pages/diagnostics/diagnostics_rows.h"

#include <algorithm>
#include <array>
#include <memory>
#include <optional>
#include <span>
#include <vector>

#include "frameworklib/core/app.h"
#include "frameworklib/ui/panel/panel_api.h"
#include "machine/plotter.h"
#include "model/machine_model.h"
#include "pages/diagnostics/drive_header.h"

namespace {

using namespace models;
using enum StatusCode;
using Status = TWFdrv::Status;

constexpr ModelSet corvina = {Corvina};

// A Condition decides by the state of a row's drive whether the row has a control. Those with "OrEditing" in
// their name are also true while the layout editor shows all controls of the page.
using Condition = bool (*)(DriveState);
constexpr Condition always = [](DriveState) { return true; };
constexpr Condition ifReady = [](DriveState drive) { return drive.isReady; };
constexpr Condition ifNotReady = [](DriveState drive) { return !drive.isReady; };
constexpr Condition ifReadyOrEditing = [](DriveState drive) {
  return drive.isReady || ThePanel->ShowsAllWidgets();
};
constexpr Condition ifNotReadyOrEditing = [](DriveState drive) {
  return !drive.isReady || ThePanel->ShowsAllWidgets();
};
/// True while the drive is ready, and has neither an error nor a warning.
constexpr Condition ifSound = [](DriveState drive) { return drive.code == Status::ready; };
constexpr Condition ifNotSound = [](DriveState drive) { return drive.code != Status::ready; };
constexpr Condition ifOnline = [](DriveState drive) { return drive.code != Status::offline; };

// The styles of the controls. They differ in the access level that the operator needs.
constexpr std::uint32_t ButtonFor(int level) {
  return UI_BUTTON | UI_LEVEL(level);
}
constexpr std::uint32_t button = ButtonFor(levelPowerUser);
constexpr std::uint32_t jog = button | UI_MOMENTARY;
constexpr std::uint32_t serviceButton = ButtonFor(levelTWAdministrator);
constexpr std::uint32_t field = UI_EDIT | UI_SMALL | UI_RIGHT | UI_LEVEL(levelPowerUser);

/// A button or a field in the row of a unit. The controls of a row stand side by side, without a gap for
/// those that the machine does not have.
struct Control {
  ControlId id;
  const char* caption;
  std::uint32_t style;
  ModelSet models = anyModel;  ///< the models that have the control
  Condition when = always;
  std::optional<StatusCode> shows = {};  ///< the status that lights the button, if there is one
  double width = driveButtonSize;        ///< in cells
};

/// A small lamp in the row of a unit, which shows for example whether a switch is on. The lamps stand at the
/// right end of the row, one below the other.
struct Lamp {
  ControlId id;
  const char* caption;
  PageLamp colour;
  int line;  ///< 0 for the upper lamp, 1 for the middle one, 2 for the lower one
  ModelSet models;
  std::optional<StatusCode> shows = {};  ///< the status that lights the lamp; empty: the page lights it
  double shift = 0;  ///< how far to the right of its usual place the lamp stands, in cells
};

constexpr Control beltControls[] = {
    {ID_DEBUG_Y_ENCODER, "Position", field},
    {ID_DEBUG_Y_DRIVE_RESET, "Reset", button, anyModel, ifNotReadyOrEditing},
    {ID_DEBUG_Y_ENABLE, "Enable", button | lampGreen, anyModel, ifReadyOrEditing},
    {ID_DEBUG_VACUUM_PLATE, "Vacuum", UI_BUTTON | lampGreen, withVacuumPlate, always, vacuum},
};

constexpr Control carriageControls[] = {
    {ID_DEBUG_X_ENCODER, "Position", field},
    {ID_DEBUG_X_HOME, "Home", button | lampBlue, anyModel, ifReady, xReferenced},
    {ID_DEBUG_X_ENABLE, "Enable", button | lampGreen, anyModel, ifReady},
    {ID_DEBUG_X_MOVETO, "Move To", button, anyModel, ifReady},
    {ID_DEBUG_X_DRIVE_RESET, "Reset", button, anyModel, ifNotReady},
};
constexpr Lamp carriageLamps[] = {
    {ID_LED_X_HOME, "Home", lampYellow, 0, anyModel, xHomeSwitch},
    {ID_LED_X_MAX_LIMIT, "Left sw ok", lampGreen, 1, legacyFamily | vx4Family, xPositiveLimit},
    {ID_LED_X_MIN_LIMIT, "Right sw ok", lampGreen, 2, legacyFamily | vx4Family, xNegativeLimit},
};

constexpr Control heightControls[] = {
    {ID_DEBUG_Z_ENCODER, "Position", field},
    {ID_DEBUG_Z_DRIVE_RESET, "Reset", button, anyModel, ifNotSound},
    // A Corvina offers the homing only while its drive is sound, and the other models always.
    {ID_DEBUG_Z_HOME, "Home", button | lampBlue, corvina, ifSound, zReferenced},
    {ID_DEBUG_Z_HOME, "Home", button | lampBlue, anyModel - corvina, always, zReferenced},
    {ID_DEBUG_Z_ADV_DIAG, "More...", ButtonFor(levelAdministrator), corvina, ifOnline},
    {ID_DEBUG_Z_ENABLE, "Enable", button | lampGreen, anyModel - corvina},
    {ID_DEBUG_Z_UNLOCK, "Unlock", button | lampRed, vx3Family | vx4Family, always, zBrakeReleased},
    {ID_DEBUG_Z_DURABILITY, durabilityCaption, button | lampGreen, vx3Family | vx4Family, ifSound},
};
constexpr Lamp heightLamps[] = {
    {ID_LED_Z_HOME, "Home", lampYellow, 0, anyModel - corvina, zHomeSwitch},
    {ID_LED_Z_MAX_LIMIT, "Up sw", lampGreen, 1, withZLimitSwitches, zUpperLimit},
    {ID_LED_Z_MIN_LIMIT, "Down sw", lampGreen, 2, withZLimitSwitches, zLowerLimit},
};

constexpr Control wiperControls[] = {
    {ID_DEBUG_WIPER_ENCODER, "Position", field, withWiperDriver},
    {ID_DEBUG_WIPER_HOME, "Home", button | lampBlue, withWiperDriver, always, wiperReferenced},
    {ID_DEBUG_WIPER_DOWN, "Down", button, vx3Family},
    {ID_DEBUG_WIPER_MOVETO, "Move To", button, withLegacyWiper | withWiperDriver},
    {ID_DEBUG_WIPER_JOG, "Jog", jog, anyModel - withLegacyCapping},
    {ID_DEBUG_WIPING, "Cycle", button},
    {ID_DEBUG_CHECK_WIPER_SPEED, checkSpeedCaption, button | lampGreen, withMotion3Unit, always, {}, 1.125},
};
constexpr Lamp wiperLamps[] = {
    // On the oldest machines the wiper is part of the capping station, and this lamp shows the station's
    // sensor.
    {ID_LED_WIPER_UP, "Up", lampRed, 0, withLegacyCapping, cappingUpSensor},
    {ID_LED_WIPER_DOWN, "Down", lampGreen, 0, anyModel - withLegacyCapping, wiperAtHome},
    {ID_LED_WIPER_START, "Start", lampYellow, 1, withLegacyWiper, legacyWiperAtStart},
    {ID_LED_WIPER_END, "End", lampYellow, 2, withMotion3Unit, legacyWiperAtEnd},
    {ID_LED_WATER_TANK_LOW, "Water low", lampYellow, 1, withPmu, waterTankLow},
    {ID_LED_WASTE_TANK_FULL, "Waste full", lampRed, 2, vx3Family | vx4Family, wasteTankFull},
};

constexpr Control washerControls[] = {
    {ID_DEBUG_WASHER_TOGGLE, "Raise", serviceButton | lampBlue, vxkFamily, ifReadyOrEditing},
    // This button has no effect, because nothing answers its command.
    {ID_DEBUG_WASHER_DRIVE_RESET, "Reset", button, vxkFamily, ifNotReadyOrEditing},
    {ID_DEBUG_WASHER_BRUSHES, "Brushes", ButtonFor(levelUser) | lampGreen, vxkFamily},
    {ID_DEBUG_WASHER_BLADE_RAISE, "BladeUP", serviceButton | lampBlue, corvina},
    {ID_DEBUG_WASHER_BLADE_ROTATE, "BladeRT", serviceButton | lampBlue, corvina},
    {ID_DEBUG_WASHER_WATER1, "Water1", button | lampGreen},
    {ID_DEBUG_WASHER_WATER2, "Water2", button | lampGreen},
    {ID_WASHER_DEBUG_ANTIFOAM, "Pump", button | lampGreen},
};
constexpr Lamp washerLamps[] = {
    {ID_DEBUG_WASHER_BLADE_UP, "Blade up", lampGreen, 0, corvina},
    // On the line 1 two lamps stand side by side, and on the line 2 as well. The left lamp has the caption of
    // both.
    {ID_DEBUG_WASHER_BLADE_ROT_UP, "Rot. up/down", lampGreen, 1, corvina, {}, -0.15},
    {ID_DEBUG_WASHER_BLADE_ROT_DOWN, "", lampGreen, 1, corvina},
    {ID_DEBUG_WASHER_IN, "Washer in/up", lampGreen, 2, vxkFamily, {}, -0.15},
    {ID_DEBUG_WASHER_UP, "", lampGreen, 2, vxkFamily},
};

constexpr Control cappingControls[] = {
    {ID_DEBUG_CAPPING_WATER, "Water", button | lampGreen, anyModel - withLegacyCapping},
    {ID_DEBUG_CAPPING_DOWN, "Open", button | lampGreen, anyModel, always, StatusCode::cappingOpen},
    {ID_DEBUG_CAPPING_UP, "Close", button | lampGreen, anyModel, always, cappingClosed},
    // While this button is on, the capping stays open.
    {ID_KEEPCAPPINGOPEN, "Disable", button | lampRed},
    {ID_DEBUG_CAPPING_LOCK, "Unlock", button | lampRed, withLegacyCapping},
};
constexpr Lamp cappingLamps[] = {
    {ID_LED_CAPPING_UP, "up", lampYellow, 0, withLegacyCapping, cappingUpSensor},
    {ID_LED_CAPPING_DOWN, "Down", lampGreen, 2, withLegacyCapping, cappingOpenFresh},
};

constexpr Control pressureRollControls[] = {
    {ID_DEBUG_S_ENCODER, "Position", field, vxkFamily},
    {ID_DEBUG_S_HOME, "Home", button | lampBlue, vxkFamily, ifSound, movingRollReferenced},
    // No page answers the commands of these two buttons. The driver of the keypad reads whether the buttons
    // are pressed, and the roll then jogs as it does for the keypad's own keys.
    {ID_KEYPAD_MOVING_ROLL_JOG_REV, "Jog rev", jog, vxkFamily, ifSound},
    {ID_KEYPAD_MOVING_ROLL_JOG_FWD, "Jog fwd", jog, vxkFamily, ifSound},
    // On a legacy machine this field only shows the roll's position, because nothing can send the roll to a
    // position there.
    {ID_DEBUG_S_ENCODER, "", field | UI_READ_ONLY, withMotion3Unit},
    {ID_DEBUG_RESET_MOVING_PRESSURE_ROLL, "Home", button, withLegacyWasher},
};
constexpr Lamp pressureRollLamps[] = {
    {ID_LED_S_HOME, "Home", lampYellow, 0, vxkFamily, movingRollHomeSwitch},
    {ID_LED_PRESSURE_ROLL_UP, "Up sw", lampGreen, 1, vxkFamily, rollUp},
    {ID_LED_PRESSURE_ROLL_DOWN, "Down sw", lampGreen, 2, vxkFamily, rollDown},
};

/// Returns the controls in the row of a roll. While the roll's drive is not ready, the row has only the
/// button `reset`.
constexpr std::array<Control, 4> RollControls(ControlId enable, ControlId reverse, ControlId forward,
                                              ControlId reset, std::uint32_t jogStyle = jog) {
  return {{
      {enable, "Enable", button | lampGreen, anyModel, ifReady},
      {reverse, "Jog rev", jogStyle, anyModel, ifReady},
      {forward, "Jog fwd", jogStyle, anyModel, ifReady},
      {reset, "Reset", button, anyModel, ifNotReady},
  }};
}
constexpr auto unwinderControls = RollControls(ID_DEBUG_UNWINDER_ENABLE, ID_DEBUG_UNWINDER_JOG_REV,
                                               ID_DEBUG_UNWINDER_JOG_FWD, ID_DEBUG_UNWINDER_DRIVE_RESET);
constexpr auto winderControls = RollControls(ID_DEBUG_WINDER_ENABLE, ID_DEBUG_WINDER_JOG_REV,
                                             ID_DEBUG_WINDER_JOG_FWD, ID_DEBUG_WINDER_DRIVE_RESET);
constexpr auto feederControls =
    RollControls(ID_DEBUG_FEEDER_ENABLE, ID_DEBUG_FEEDER_JOG_REV, ID_DEBUG_FEEDER_JOG_FWD,
                 ID_DEBUG_FEEDER_DRIVE_RESET, serviceButton | UI_MOMENTARY);
constexpr auto frontWinderControls =
    RollControls(ID_DEBUG_FRONTWINDER_ENABLE, ID_DEBUG_FRONTWINDER_JOG_REV, ID_DEBUG_FRONTWINDER_JOG_FWD,
                 ID_DEBUG_FRONTWINDER_DRIVE_RESET);

constexpr Control signalControls[] = {
    {ID_BEEP, "Beep", jog},
    {ID_REDFLAG, "Red", button | lampRed},
    {ID_YELLOWFLAG, "Yellow", button | lampYellow},
};

/// A row of the page, which shows one unit of the machine.
struct Row {
  const char* name;
  ModelSet models;  ///< the models that can have the unit
  /// The slot of the driver whose state the row shows. Null for a unit without a driver of its own.
  DriverSlot PLOTTER::*drive;
  double places;  ///< the width of the row's frame, as the number of buttons that have room in it
  std::span<const Control> controls;
  std::span<const Lamp> lamps = {};
  /// Returns true when this machine has the unit. Null when all machines of these models have it.
  bool (*isFitted)() = nullptr;
};

bool HasMovingRoll() {
  return Parm("Options.EnableMovingRoll").IsOn();
}
bool HasFeeder() {
  return Parm("Options.BuiltinWinderUnwinder").GetInt() == 1;  // 1 stands for the choice "Big roll"
}
bool HasFrontWinder() {
  return Parm("Devices.Enable.FrontWinder").IsOn();
}

/// All rows, from the top down.
constexpr Row rows[] = {
    {"Feeding (Y)", anyModel, &PLOTTER::YAxis, 6, beltControls},
    {"Carriage (X)", anyModel, &PLOTTER::XAxis, 6, carriageControls, carriageLamps},
    {"Carriage Height (Z)", anyModel, &PLOTTER::ZAxis, 6, heightControls, heightLamps},
    {"Wiper", withWiperDriver, &PLOTTER::WiperDrv, 6, wiperControls, wiperLamps},
    {"Wiper", anyModel - withWiperDriver, nullptr, 6, wiperControls, wiperLamps},
    {"Washer", vxkFamily, &PLOTTER::WasherDrv, 8.45, washerControls, washerLamps},
    {"Washer", withLegacyWasher, nullptr, 8.45, washerControls},
    {"Capping", anyModel, nullptr, 5, cappingControls, cappingLamps},
    {"Pressure roll", vxkFamily, &PLOTTER::PressureRollDrv, 5, pressureRollControls, pressureRollLamps},
    {"Pressure roll", withLegacyWasher, &PLOTTER::MotionDrv, 5, pressureRollControls, {}, HasMovingRoll},
    {"Unwinder", vx4Family | vxkFamily, &PLOTTER::UnwinderDrv, 5, unwinderControls},
    {"Winder", vx4Family, &PLOTTER::WinderDrv, 5, winderControls},
    {"Media feeder", vx4Family, &PLOTTER::FeederDrv, 5, feederControls, {}, HasFeeder},
    {"Front winder", vx4Family, &PLOTTER::FrontWinderDrv, 5, frontWinderControls, {}, HasFrontWinder},
    {"Signals", withLegacyWasher, nullptr, 3, signalControls},
};

constexpr int lineHeight = 14;  // the distance between two lamps of a row, in pixels

bool IsInMachine(const Row& row) {
  return ModelIs(row.models) && (!row.isFitted || row.isFitted());
}

/// Declares the frame of a row, with the unit's name as its title. Returns the state of the unit's drive. A
/// unit without a driver counts as a drive that is offline.
DriveState AddHeader(PageBuilder& page, const Row& row, double y, double height) {
  if (row.drive) {
    return AddDriveHeader(page, row.name, (ThePlotter->*row.drive).View(),
                          {driveRowLeft, y, row.places * driveButtonSize, height});
  }
  page.Frame(row.name, {driveRowLeft, y, row.places * driveButtonSize, height});
  return {};
}

/// Declares a row with its upper edge at `y`. `step` is the distance from one row to the next. Both are in
/// cells.
void AddRow(PageBuilder& page, const Row& row, double y, double step) {
  // Where the rows stand closer together than usual, the height of their frames shrinks by as much. So the
  // gap between two frames stays the same.
  const DriveState drive = AddHeader(page, row, y, driveButtonSize - (driveRowStep - step));
  for (const Control& control : row.controls) {
    if (!ModelIs(control.models) || !control.when(drive)) continue;
    const auto added =
        page.Add(control.id, control.caption, control.style, {afterLast, y, control.width, driveButtonSize});
    if (control.shows) added.ShowsStatus(*control.shows);
  }
  // The lamps stand a little inside the right edge of the frame. The text "[17,17]" is only a convention of
  // the pages: a lamp always shows the skin's own pictures.
  const double lampX = driveRowLeft + row.places * driveButtonSize - 0.13;
  for (const Lamp& lamp : row.lamps) {
    if (!ModelIs(lamp.models)) continue;
    const auto added = page.Add(lamp.id, {lamp.caption, "[17,17]"},
                                UI_LED | UI_SMALL | UI_RIGHT | UI_FONT_TINY | lamp.colour,
                                {lampX + lamp.shift, PixelsBelow(y, lamp.line * lineHeight)});
    if (lamp.shows) added.ShowsStatus(*lamp.shows);
  }
}

/// Declares the texts that show the positions of a Corvina's second motor and of both its sensors. They stand
/// in the row of the heads' height, where other models have their lamps.
void AddZPartPositions(PageBuilder& page, double y) {
  for (int line = 0; const ControlId& id : {ID_DEBUG_Z_ENCODER2, ID_DEBUG_Z_ENCODER3, ID_DEBUG_Z_ENCODER4}) {
    page.Add(id, "", UI_LABEL | UI_RIGHT | UI_FONT_TINY,
             {5.25, PixelsBelow(y, lineHeight * line++), driveButtonSize, Pixels(lineHeight)});
  }
}

/// Offers in the wiper's button "Move To" only the positions to which a legacy wiper can go.
void OfferWiperTargets() {
  std::vector<std::string> targets = {"Down", "Start", "End"};
  // A wiper that knows only two positions is down at the end of its stroke. So "Down" stands for both.
  if (ModelIs(withTwoPositionWiper)) targets.pop_back();
  Parm("WiperTarget").SetChoices(std::make_shared<const std::vector<std::string>>(std::move(targets)));
}

}  // namespace

void AddUnitRows(PageBuilder& page) {
  // The wiper's button "Move To" opens a list of positions, which is not the same for all legacy wipers.
  if (ModelIs(withLegacyWiper)) OfferWiperTargets();

  // Eight rows fit the screen. With a feeder and a front winder there are nine, which stand closer together.
  constexpr double firstY = 0.5, lowestY = 9.25;
  const auto count = static_cast<double>(std::ranges::count_if(rows, IsInMachine));
  const double step = std::min(driveRowStep, (lowestY - firstY) / (count - 1));
  for (int k = 0; const Row& row : rows) {
    if (!IsInMachine(row)) continue;
    const double y = firstY + step * k++;
    AddRow(page, row, y, step);
    if (row.drive == &PLOTTER::ZAxis && ModelIs(corvina)) AddZPartPositions(page, y);
  }
}

// This file decides which units the strip has, and where their buttons lie. What the buttons show is in
// unit_strip_values.cpp.
#include "pages/printing/unit_strip.h"

#include <algorithm>
#include <vector>

#include "machine/plotter.h"
#include "model/machine_model.h"
#include "model/words/machine_state.h"

namespace {

// In cells of the panel's grid: the strip's upper edge, its height, and the height of a small button.
constexpr double stripY = 8.7, stripHeight = 1.3, smallHeight = 0.65;
// In pixels: both margins of the strip together, the gap between two units, and the two widths that small
// buttons have.
constexpr int stripMargins = 6, cellGap = 2, wide = 65, narrow = 44;
// In pixels. In a crowded strip `lampRoom` stays free of small buttons, so that the lamp in the upper left
// corner of a unit's button can be seen. The other two are the least width of any unit, and that of a dryer
// with a program of its own.
constexpr int lampRoom = 32, leastWidth = 52, dryerProgramWidth = 110;

// The styles of a unit's button, and of a small button that lies on it.
constexpr std::uint32_t unitStyle = UI_ALTERNATE_SKIN | UI_BUTTON | UI_FONT_MEDIUM;
constexpr std::uint32_t onUnit = UI_LINKED | UI_ALTERNATE_SKIN | UI_BUTTON;

/// A button for a setting of a unit, which lies on the unit's own button.
struct SmallButton {
  ControlId id;
  int width = wide;  ///< pixels
  const char* icon = "";
  std::uint32_t style = UI_CENTER | UI_FONT_MEDIUM;
};

/// A unit of the machine, as the strip shows it.
struct Unit {
  ControlId id;  ///< of the button that switches the unit
  const char* caption;
  std::vector<SmallButton> small = {};  ///< the first one stands at the right, the next one left of it
  std::uint32_t style = lampGreen;

  /// Returns the width that the unit's cell needs for small buttons of their usual width, in pixels. The gap
  /// to the next cell is included, but `lampRoom` is not.
  [[nodiscard]] int NeededWidth() const {
    if (id == ID_CALORX_SHOW_PANEL) return dryerProgramWidth;
    int width = cellGap;
    for (const SmallButton& button : small) width += button.width;
    return std::max(width, leastWidth);
  }
};

Unit Vacuum() {
  Unit unit{ID_VACUUM, "<Vacuum>"};
  // With 0 levels the vacuum can only be switched on and off.
  if (ModelIs(models::vx4Family) && ThePlotter->vacuum.levels != 0)
    unit.small = {{ID_VACUUM_PLATE_POWER_BUTTON}};
  return unit;
}

Unit Widener() {
  Unit unit{ID_WIDENER, "<Widener>"};
  if (WidenerHasGrip()) unit.small = {{ID_STATIC_BAR_WIDENER_GRIP}};
  return unit;
}

Unit StaticBars() {
  Unit unit{ID_STATIC_BARS, "<Static bars>", {{ID_STATIC_BARS_POWER_BUTTON}}};
  if (Parm("Options.StaticDischargeBar").IsOn()) {
    unit.small.push_back({ID_STATIC_BARS_DISCHARGE, narrow, "Icon_Discharge", 0});
  }
  return unit;
}

/// Returns the pressure roll with the buttons for its heater and for the mode in which it moves, as far as
/// this machine's roll has them. On the VXK family the button of the selvedge opener, a device for the
/// media's edges, may stand beside them.
Unit PressureRoll() {
  constexpr SmallButton mode = {ID_PRESSURE_ROLL_MODE, narrow, "Icon_Roll_Loop", UI_CENTER | UI_FONT_TINY};
  Unit unit{ID_PRESSURE_ROLL, "<Pressure roll>"};
  if (ModelIs(models::vxkFamily)) {
    unit.small = {{ID_PRESSURE_ROLL_HEATER, narrow}, mode};
    if (Parm("Status.WidenerSelvedgesPresent").IsOn()) {
      unit.small.push_back({ID_STATIC_BAR_EL_SELVEDGES, wide, "icon_selvedge5", lampGreen});
    }
    return unit;
  }
  if (Parm("Options.MovingRollHeater").IsOn()) {
    unit.small.push_back({ID_PRESSURE_ROLL_HEATER, narrow, "Icon_Warm", UI_NO_ICON_TINT});
  }
  // A plain moving roll has no modes. It is only on or off.
  if (Parm("Options.EnableMovingRoll").IsOn() && !ModelIs(models::withPlainMovingRoll))
    unit.small.push_back(mode);
  return unit;
}

Unit Extraction() {
  return {ID_EXTRACTION, "<Extraction>", {{ID_EXTRACTION_COMPENSATION_BUTTON}}, lampGreen | UI_DOUBLE_LED};
}

Unit Washer() {
  if (ModelIs(models::vxkFamily))
    return {ID_WASHER, "<Washer>", {{ID_WASHER_OPTIONS, narrow, "Icon_Options"}}};
  return {ID_WASHER, "<Washer>", {{ID_WASHER_WATER_FLOW_BUTTON}}};
}

/// Returns the dryer with the button for what can be set of this kind of dryer. A dryer with a program of its
/// own gets its small buttons from AddDryerProgramButtons.
Unit Dryer() {
  switch (MODEL_GetOption()) {  // the kind of the dryer
    case dryerProgram:
      return {ID_CALORX_SHOW_PANEL, "<Dryer>", {}, UI_ICON_RIGHT};
    case dryerTemperatureControlled:
      return {ID_DRYER, "<Dryer>", {{ID_DRYER_TEMPERATURE_BUTTON}}};
    default:
      return {ID_DRYER, "<Dryer>", {{ID_DRYER_POWER_BUTTON}}};
  }
}

Unit BeltHeater() {
  Unit unit{ID_BELT_HEATER, "<Heater>"};
  if (ModelIs(models::vxkFamily)) unit.small = {{ID_BELT_HEATER_POWER_BUTTON}};
  return unit;
}

/// Returns the units that this machine has, from left to right. There is at least one, because each model has
/// a vacuum plate or a washer.
std::vector<Unit> FittedUnits() {
  std::vector<Unit> units;
  if (ModelIs(models::withVacuumPlate)) units.push_back(Vacuum());
  if (Parm("Options.EnableWidener").IsOn()) units.push_back(Widener());
  if (Parm("Options.EnableStaticBars").IsOn()) units.push_back(StaticBars());
  if (Parm("Options.PressureRoll").IsOn()) units.push_back(PressureRoll());
  if (Parm("Options.EnableExtraction").IsOn()) units.push_back(Extraction());
  if (ModelIs(models::withWasher)) units.push_back(Washer());
  // MODEL_GetOption returns the kind of the dryer. A dryer with a PLC of its own needs no button, because the
  // program only tells it how the media moves.
  if (MODEL_GetOption() != dryerNone && MODEL_GetOption() != dryerLinkPlc) units.push_back(Dryer());
  if (Parm("Options.EnableIRlamps").IsOn())
    units.push_back({ID_IR_MODULE, "<IR Lamps>", {{ID_IR_POWER_BUTTON}}});
  if (Parm("Options.EnableBeltHeater").IsOn()) units.push_back(BeltHeater());
  if (Parm("Options.ExternalFeeder").IsOn()) units.push_back({ID_EXTERNAL_FEEDER, "<Feeder>"});
  return units;
}

/// The place that a unit gets in the strip.
struct Cell {
  int width;               ///< pixels
  int smallPercent = 100;  ///< how wide the small buttons are, in % of their usual width
};

/// Divides the strip among the units. All cells are equally wide if every unit's small buttons fit into such
/// a cell. Otherwise the strip is crowded. Each cell then gets the width that its small buttons need,
/// `lampRoom` for the lamp of the unit's own button, and an equal share of what is left. If the strip is too
/// short for that, all small buttons become narrower.
std::vector<Cell> CellsOf(const std::vector<Unit>& units) {
  const int count = static_cast<int>(units.size()), strip = UI_GetScreenWidth() - stripMargins;
  if (std::ranges::all_of(units, [&](const Unit& unit) { return unit.NeededWidth() <= strip / count; })) {
    return std::vector(units.size(), Cell{strip / count});
  }
  int neededWidth = 0;  // by the small buttons of all units
  for (const Unit& unit : units) neededWidth += unit.NeededWidth();
  const int buttonRoom = strip - count * lampRoom;
  const int percent = std::min(100, 100 * buttonRoom / neededWidth);
  const int share = (buttonRoom - neededWidth * percent / 100) / count;
  std::vector<Cell> cells;
  for (const Unit& unit : units)
    cells.push_back({lampRoom + unit.NeededWidth() * percent / 100 + share, percent});
  return cells;
}

/// Adds the small buttons of a dryer that has a program of its own. The power button stands at the left, and
/// beside it the temperatures of the dryer's four zones in two rows. `x` and `width` are those of the dryer's
/// main button, in pixels.
void AddDryerProgramButtons(PageBuilder& page, int x, int width) {
  // In cells: the height of the upper row, and the upper edge of the lower row.
  constexpr double upperHeight = 0.67, lowerY = 9.35;
  const auto part = [=](int percent) { return width * percent / 100; };  // of the main button's width
  page.Add(ID_DRYER_POWER_CONTROL, Icon("Icon_Dryer[30, 30]"), onUnit | UI_FONT_TINY | lampGreen,
           {Pixels(x), stripY, Pixels(part(46)), upperHeight});
  // The fields are 1 or 2 pixels wider than their part, so that rounded numbers leave no gap between them.
  const auto addZones = [&](ControlId left, ControlId right, double y, double height) {
    page.Add(left, "", onUnit | UI_FONT_SMALL, {Pixels(x + part(46) - 1), y, Pixels(part(27) + 2), height});
    page.Add(right, "", onUnit | UI_FONT_SMALL, {Pixels(x + part(73)), y, Pixels(part(27) + 1), height});
  };
  addZones(ID_DRYER_TEMPERATURE_1, ID_DRYER_TEMPERATURE_2, stripY, upperHeight);
  addZones(ID_DRYER_TEMPERATURE_3, ID_DRYER_TEMPERATURE_4, lowerY, smallHeight);
}

/// Adds the buttons of a unit. `x` is the left edge of the unit's cell, in pixels.
void AddUnit(PageBuilder& page, const Unit& unit, int x, Cell cell) {
  const int width = cell.width - cellGap;
  page.Add(unit.id, unit.caption, unitStyle | unit.style, {Pixels(x), stripY, Pixels(width), stripHeight});
  if (unit.id == ID_CALORX_SHOW_PANEL) return AddDryerProgramButtons(page, x, width);

  // The small buttons are placed from the right edge to the left.
  int left = x + width;
  for (const SmallButton& button : unit.small) {
    const int smallWidth = button.width * cell.smallPercent / 100;
    left -= smallWidth;
    page.Add(button.id, Icon(button.icon), onUnit | button.style,
             {Pixels(left), stripY, Pixels(smallWidth), smallHeight});
  }
}

}  // namespace

bool WidenerHasGrip() {
  constexpr int withGrip = 2;
  return Parm("Options.EnableWidener").GetInt() == withGrip;
}

void DeclareUnitStrip(PageBuilder& page) {
  const std::vector<Unit> units = FittedUnits();
  const std::vector<Cell> cells = CellsOf(units);
  // The strip stands in the middle of the screen, so half of the free pixels lie at its left. The last cell
  // ends with a gap that nobody sees, which therefore counts as free.
  int free = UI_GetScreenWidth() + cellGap;
  for (const Cell& cell : cells) free -= cell.width;

  int x = free / 2;
  for (std::size_t i = 0; i < units.size(); ++i) {
    AddUnit(page, units[i], x, cells[i]);
    x += cells[i].width;
  }
}

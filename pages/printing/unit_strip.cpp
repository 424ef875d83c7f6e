// Which units the strip has, and where their buttons lie. What they show: unit_strip_values.cpp.
#include "pages/printing/unit_strip.h"

#include <algorithm>
#include <vector>

#include "machine/plotter.h"
#include "model/machine_model.h"
#include "model/words/machine_state.h"

namespace {

constexpr double stripY = 8.7, stripHeight = 1.3, smallHeight = 0.65;
// In pixels.
constexpr int stripMargins = 6, cellGap = 2, wide = 65, narrow = 44;
constexpr int lampRoom = 32, leastWidth = 52, dryerProgramWidth = 110;

constexpr std::uint32_t unitStyle = UI_ALTERNATE_SKIN | UI_BUTTON | UI_FONT_MEDIUM;
constexpr std::uint32_t onUnit = UI_LINKED | UI_ALTERNATE_SKIN | UI_BUTTON;

struct SmallButton {
  ControlId id;
  int width = wide;
  const char* icon = "";
  std::uint32_t style = UI_CENTER | UI_FONT_MEDIUM;
};

struct Unit {
  ControlId id;
  const char* caption;
  std::vector<SmallButton> small = {};  ///< from the right
  std::uint32_t style = lampGreen;

  /// The narrowest cell that holds its buttons.
  [[nodiscard]] int Need() const {
    if (id == ID_CALORX_SHOW_PANEL) return dryerProgramWidth;
    int width = cellGap;
    for (const SmallButton& button : small) width += button.width;
    return std::max(width, leastWidth);
  }
};

Unit Vacuum() {
  Unit unit{ID_VACUUM, "<Vacuum>"};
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

Unit Dryer() {
  switch (MODEL_GetOption()) {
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

/// Never empty: a model has a vacuum plate or a washer.
std::vector<Unit> FittedUnits() {
  std::vector<Unit> units;
  if (ModelIs(models::withVacuumPlate)) units.push_back(Vacuum());
  if (Parm("Options.EnableWidener").IsOn()) units.push_back(Widener());
  if (Parm("Options.EnableStaticBars").IsOn()) units.push_back(StaticBars());
  if (Parm("Options.PressureRoll").IsOn()) units.push_back(PressureRoll());
  if (Parm("Options.EnableExtraction").IsOn()) units.push_back(Extraction());
  if (ModelIs(models::withWasher)) units.push_back(Washer());
  if (MODEL_GetOption() != dryerNone && MODEL_GetOption() != dryerLinkPlc) units.push_back(Dryer());
  if (Parm("Options.EnableIRlamps").IsOn())
    units.push_back({ID_IR_MODULE, "<IR Lamps>", {{ID_IR_POWER_BUTTON}}});
  if (Parm("Options.EnableBeltHeater").IsOn()) units.push_back(BeltHeater());
  if (Parm("Options.ExternalFeeder").IsOn()) units.push_back({ID_EXTERNAL_FEEDER, "<Feeder>"});
  return units;
}

struct Cell {
  int width;
  int smallPercent = 100;  ///< of their width, that the small buttons get
};

/// Equal ones, if every unit fits into such a one. Else each has what its unit needs and its share of the
/// rest; and where there is no rest, all small buttons become narrower.
std::vector<Cell> CellsOf(const std::vector<Unit>& units) {
  const int count = static_cast<int>(units.size()), strip = UI_GetScreenWidth() - stripMargins;
  if (std::ranges::all_of(units, [&](const Unit& unit) { return unit.Need() <= strip / count; })) {
    return std::vector(units.size(), Cell{strip / count});
  }
  int need = 0;
  for (const Unit& unit : units) need += unit.Need();
  const int room = strip - count * lampRoom;
  const int percent = std::min(100, 100 * room / need), share = (room - need * percent / 100) / count;
  std::vector<Cell> cells;
  for (const Unit& unit : units) cells.push_back({lampRoom + unit.Need() * percent / 100 + share, percent});
  return cells;
}

/// The power button, and beside it the four zones in two rows.
void AddDryerProgramButtons(PageBuilder& page, int x, int width) {
  constexpr double upperHeight = 0.67, lowerY = 9.35;
  const auto part = [=](int percent) { return width * percent / 100; };
  page.Add(ID_DRYER_POWER_CONTROL, Icon("Icon_Dryer[30, 30]"), onUnit | UI_FONT_TINY | lampGreen,
           {Pixels(x), stripY, Pixels(part(46)), upperHeight});
  const auto addZones = [&](ControlId left, ControlId right, double y, double height) {
    page.Add(left, "", onUnit | UI_FONT_SMALL, {Pixels(x + part(46) - 1), y, Pixels(part(27) + 2), height});
    page.Add(right, "", onUnit | UI_FONT_SMALL, {Pixels(x + part(73)), y, Pixels(part(27) + 1), height});
  };
  addZones(ID_DRYER_TEMPERATURE_1, ID_DRYER_TEMPERATURE_2, stripY, upperHeight);
  addZones(ID_DRYER_TEMPERATURE_3, ID_DRYER_TEMPERATURE_4, lowerY, smallHeight);
}

void AddUnit(PageBuilder& page, const Unit& unit, int x, Cell cell) {
  const int width = cell.width - cellGap;
  page.Add(unit.id, unit.caption, unitStyle | unit.style, {Pixels(x), stripY, Pixels(width), stripHeight});
  if (unit.id == ID_CALORX_SHOW_PANEL) return AddDryerProgramButtons(page, x, width);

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
  int free = UI_GetScreenWidth() + cellGap;
  for (const Cell& cell : cells) free -= cell.width;

  int x = free / 2;
  for (std::size_t i = 0; i < units.size(); ++i) {
    AddUnit(page, units[i], x, cells[i]);
    x += cells[i].width;
  }
}

#include "pages/ink/ink_supply.h"

#include <fmt/format.h>

#include <algorithm>

#include "frameworklib/core/app.h"
#include "frameworklib/core/log/logger.h"
#include "machine/commands/apply.h"
#include "machine/commands/commands.h"
#include "machine/commands/environment.h"
#include "machine/commands/long_functions.h"
#include "machine/commands/parking.h"
#include "machine/commands/status.h"
#include "machine/measures.h"
#include "machine/plotter.h"
#include "machine/units/ink/ink_fill_up.h"
#include "machine/units/ink/ink_valves.h"
#include "model/app_log.h"
#include "model/inks.h"
#include "model/machine_model.h"
#include "model/words/head_state.h"
#include "model/words/machine_state.h"
#include "pages/frame/efw_panel_api.h"
#include "pages/ink/pmu_calibration.h"
#include "pages/kit/read_out.h"

namespace {

// The columns of the inks and the rows in them, in cells.
constexpr double firstColumn = 1.8, columnWidth = 0.75, rowHeight = 0.55;

constexpr std::uint32_t setPoint = UI_EDIT | UI_CENTER | UI_LEVEL(levelPowerUser);
constexpr std::uint32_t readOut = UI_EDIT | UI_SMALL | UI_CENTER | UI_FONT_TINY;
constexpr std::uint32_t toggle = UI_BUTTON | UI_RIGHT | UI_FONT_TINY | UI_ICON_LEFT | UI_LED_ROUND;
constexpr std::uint32_t valve = toggle | lampGreen | UI_LEVEL(levelPowerUser);

/// A row of buttons, one for each ink. Each button switches an output of its ink, and shows by its lamp
/// whether the output is on.
struct Switches {
  const char* label;
  ControlRun ids;
  const char* caption;
  std::uint32_t style;
  OutputCode output;

  /// Returns the status that tells whether the output of this ink is on. Status and output have the same
  /// code.
  [[nodiscard]] StatusCode Status(int ink) const { return static_cast<StatusCode>(ForInk(output, ink)); }
};
constexpr Switches pressureValves[] = {
    {"High\npressure", ID_INK1_HIPRESS_VALVE, "Vp", valve, OutputCode::positivePressureValve},
    {"Negative\npressure", ID_INK1_NEGPRESS_VALVE, "Vn", valve, OutputCode::negativePressureValve},
    {"Atmospheric\npressure", ID_INK1_AIR_VALVE, "Vd", valve, OutputCode::atmosphericValve},
};
constexpr Switches inlets = {"Ink\ninlet", ID_INK1_INTERC_VALVE, "Vi", valve, OutputCode::inkValveA};
constexpr Switches outlets = {"Ink\noutlet", ID_INK1_RECYCLE_VALVE, "Vr", valve, OutputCode::inkValveB};
constexpr Switches cappingPumps = {"Capping\npump", ID_INK1_CAPPING_PUMP, "Cp", toggle | lampBlue,
                                   OutputCode::cappingPump};
constexpr Switches allSwitches[] = {
    inlets, outlets, pressureValves[0], pressureValves[1], pressureValves[2], cappingPumps};

// The layout

double ColumnX(int column) {
  return firstColumn + columnWidth * column;
}

/// Adds the label of a row, left of the columns.
void AddLabel(PageBuilder& page, const char* text, double y, double height = rowHeight) {
  page.Label(text, UI_CENTER | UI_FONT_TINY, {1, y, 0.8, height});
}

/// Adds the drops of the inks, and beside each drop the lamps for the level of the ink's carriage tank. The
/// model Corvina has two carriage tanks for each ink.
void AddTanks(PageBuilder& page) {
  const bool hasTwoTanks = ModelIs({models::Corvina});
  // With a second set of heads there are more columns than inks. The further columns have a drop, but no
  // tanks of their own.
  for (int column = 0; column < HeadColumnCount(); ++column) {
    const PagePlace place{ColumnX(column) - (hasTwoTanks ? 0.02 : 0), 0};
    // Drop and warning take turns in the same place. The brackets hold the size of a picture in pixels. The
    // drop's picture has no name yet, because OnEnter chooses it by the ink's colour. The drop is also a
    // button: the ink's pump runs while an engineer of the maker holds it (ForceLoading).
    page.Add(ID_COLOR1[column], Icon("[40,35]"), UI_MOMENTARY, place);
    page.Add(ID_INK1_LOW_LEVEL[column], Icon("Icon_LowInk[40,35]"), UI_LABEL, place);
  }
  const auto addLevelLamps = [&](ControlId full, ControlId low, double x) {
    page.Add(full, Icon("[17,17]"), UI_LED | lampRed, {x, 0.01});
    page.Add(low, Icon("[17,17]"), UI_LED | lampYellow, {x, 0.32});
  };
  for (int ink = 0; ink < InkChannelCount; ++ink) {
    addLevelLamps(ID_INK1_L2MAX[ink], ID_INK1_L2MIN[ink], ColumnX(ink) + (hasTwoTanks ? 0.37 : 0.42));
    if (hasTwoTanks) addLevelLamps(ID_INK1_L2MAX2[ink], ID_INK1_L2MIN2[ink], ColumnX(ink) + 0.55);
  }
}

/// Adds the rows with the temperatures of the heads: the targets and the readings. The colours that share a
/// head have one heater, so they get one field in each row.
void AddTemperatures(PageBuilder& page) {
  AddLabel(page, "Temperature\nsetpoint", 0.7);
  AddLabel(page, "Avg. Temp.", 1.25, 0.4);
  const int perHead = HeadDpiFactor();  // how many colours share a head
  for (int column = 0; column < HeadColumnCount(); column += perHead) {
    page.Add(ID_TARGET_TEMP1[column], "", setPoint, {ColumnX(column), 0.7, columnWidth * perHead, rowHeight});
    page.Add(ID_INK1_TEMPERATURE[column], "", readOut, {ColumnX(column), 1.25, columnWidth * perHead, 0.4});
  }
}

/// Returns the control of this ink from the run `ids`. `isAlone` is true when the page has only the first
/// control of the run, which then serves all inks. Layout files know this control by the name of the run.
ControlId Member(const ControlRun& ids, int ink, bool isAlone) {
  return isAlone ? ControlId(ids) : ids[ink];
}

/// Adds the rows for the pressure above the inks: its target, its reading, and the valves. On a machine with
/// a pressure unit each of these has one control, which serves all inks. On a legacy machine each ink has its
/// own buttons for the valves, and inks that share their pressure also share the fields for target and
/// reading. `y` is the upper edge of the first row, in cells.
void AddPressures(PageBuilder& page, double y) {
  // On a legacy machine an administrator who holds the reading for 3 s can calibrate the pressure sensor.
  constexpr std::uint32_t reading = readOut | heldToChange | UI_LEVEL(levelAdministrator);
  constexpr double pmuWidth = 0.7, readingHeight = 0.45;
  const bool hasPmu = ModelIs(models::withPmu);
  const int columns = hasPmu ? 1 : InkChannelCount.load();
  const double width = hasPmu ? pmuWidth : columnWidth;
  const InkChannelMode mode = hasPmu ? InkChannelMode::allFromFirst : ThePlotter->ink.channelMode.load();
  const bool isOneForAll = mode == InkChannelMode::allFromFirst;  // also on some legacy machines
  // `group` is how many neighbouring inks share their pressure, and with it the fields for target and
  // reading.
  const int group = isOneForAll ? columns : mode == InkChannelMode::paired ? 2 : 1;

  AddLabel(page, "Pressure\nvalue", y);
  AddLabel(page, "Current P.", y + rowHeight, readingHeight);
  for (int ink = 0; ink < columns; ink += group) {
    const double span = width * std::min(group, columns - ink);
    // With a pressure unit the field's caption is hidden, and serves only as the title of the keyboard.
    page.Add(Member(ID_TARGET_MENISCUS1, ink, isOneForAll), hasPmu ? "Pressure value" : "",
             hasPmu ? setPoint | UI_FONT_NONE : setPoint, {ColumnX(ink), y, span, rowHeight});
    page.Add(Member(ID_MENISCUS1, ink, isOneForAll), "", reading,
             {ColumnX(ink), y + rowHeight, span, readingHeight});
  }

  y += 1.2;
  for (const Switches& row : pressureValves) {
    AddLabel(page, row.label, y);
    for (int ink = 0; ink < columns; ++ink) {
      page.Add(Member(row.ids, ink, hasPmu), row.caption, row.style, {ColumnX(ink), y, width, rowHeight})
          .ShowsStatus(row.Status(ink));
    }
    y += rowHeight;
  }
  // The option "-test_pump" starts the program for a test of the ink pumps. The page then also has a field
  // for the usual speed of the pumps, from 0 to 255.
  if (hasPmu && TheApp->commandLine.Contains("-test_pump")) {
    page.Add(ID_PMU_PWM_FACTOR, "PWM Factor", readOut | UI_LEVEL(levelTWAdministrator),
             {firstColumn, y, width, 0.75});
  }
}

/// Adds the rows for the ink's way through the heads: the valves at the heads' inlet and outlet, the fill-up,
/// the button that takes an ink out of service, and the pumps of the capping. `y` is the upper edge of the
/// first row, in cells.
void AddInkLines(PageBuilder& page, double y) {
  const auto at = [](int ink, double rowY) { return PagePlace{ColumnX(ink), rowY, columnWidth, rowHeight}; };
  const auto addSwitches = [&](const Switches& row, double rowY) {
    AddLabel(page, row.label, rowY);
    for (int ink = 0; ink < InkChannelCount; ++ink) {
      page.Add(row.ids[ink], row.caption, row.style, at(ink, rowY)).ShowsStatus(row.Status(ink));
    }
  };
  addSwitches(inlets, y);
  addSwitches(outlets, y + rowHeight);
  AddLabel(page, "Ink fill up", y + 1.25);
  AddLabel(page, "Disable\nink loading", y + 1.9);
  for (int ink = 0; ink < InkChannelCount; ++ink) {
    page.Add(ID_INK1_FILL_UP[ink], "F", toggle | lampGrey, at(ink, y + 1.25));
    page.Add(ID_INK1_DISABLE_LOADING[ink], "D", toggle | lampRed, at(ink, y + 1.9));
  }
  if (HasCappingPumps()) addSwitches(cappingPumps, y + 2.55);
}

/// Adds the lamps of the traps that catch ink in the vacuum pipes. A lamp is lit while its trap is dry.
void AddTraps(PageBuilder& page) {
  constexpr std::uint32_t lamp = UI_LED | UI_SMALL | UI_RIGHT | UI_FONT_TINY | lampGreen;
  const auto addPair = [&](ControlId air, ControlId degasser, bool hasCaptions, double x) {
    const double width = hasCaptions ? 1.2 : 0.15;
    page.Add(air, {hasCaptions ? "Air trap" : "", "[17,17]"}, lamp, {x, 9.35, width, 0.3});
    page.Add(degasser, {hasCaptions ? "Degasser trap" : "", "[17,17]"}, lamp, {x, 9.65, width, 0.3});
  };
  // The Corvina has two traps of each kind. Their lamps stand side by side, and share the caption.
  const bool hasTwo = ModelIs({models::Corvina});
  addPair(ID_INKSUPPLY_AIR_TRAP, ID_INKSUPPLY_DEGASSER_TRAP, true, hasTwo ? 7.65 : 7.8);
  if (hasTwo) addPair(ID_INKSUPPLY_AIR_TRAP2, ID_INKSUPPLY_DEGASSER_TRAP2, false, 7.8);
}

/// Adds the row at the lower edge of the page: the button of the capping, and what only some models have. The
/// field "Number of tanks" tells whether eight inks have eight main tanks or share four. The field "Vacuum
/// type" tells what makes the vacuum.
void AddBottomRow(PageBuilder& page) {
  constexpr std::uint32_t list = UI_EDIT | UI_SMALL | UI_LEFT | UI_FONT_TINY | UI_LEVEL(levelAdministrator);
  const auto at = [](double x, double width) { return PagePlace{x, 9.25, width, 0.75}; };
  const bool isLegacy = !ModelIs(models::withPmu);
  page.Add(ID_CAPPING, "Capping", UI_BUTTON | lampGreen, at(1.8, 0.75));
  if (isLegacy) {
    // This button switches from the Venturi nozzle to the pump, or back. Its choice is only for the moment:
    // at the end of a job, for example, the setting "Vacuum type" counts again.
    page.Add(ID_DEBUG_DEGASSER_POWER, "Degasser", UI_BUTTON | lampGreen | UI_LEVEL(levelPowerUser),
             at(2.55, 0.75))
        .ShowsStatus(StatusCode::inkVacuumByPump);
  }
  if (CanShareTanks()) {
    // On a legacy machine the settings of the recirculation reach down to the usual place of this field.
    const bool givesWay = isLegacy && Parm("InkSupply.Recirculation.Installed").IsOn();
    page.Add(ID_NUMBER_OF_TANKS, "Number of tanks", list, at(givesWay ? 3.5 : 6.25, 1));
  } else if (isLegacy) {
    page.Add(ID_VACUUM_TYPE, "Vacuum type", list, at(3.5, 1));
  }
  if (ModelIs(models::vxkFamily)) AddTraps(page);
}

/// Returns the mean temperature of the heads in this column, in °C.
double MeanTemperature(int column) {
  double sum = 0;
  for (int row = 0; row < HeadRowsInUse(); ++row) sum += HeadTemperature[column][row];
  return sum / HeadRowsInUse();
}

// Commands

/// Runs the ink's pump while the operator holds the ink's drop, even if the carriage tank needs no ink. Only
/// the maker's engineers may do that.
void ForceLoading(CommandCall call) {
  TWFflag& isForced = ThePlotter->ink.forceLoading[call.which];
  // A press is ignored without the access level. A release is ignored only when the pump was not forced to
  // run. So the pump also stops when the login has run out meanwhile.
  const bool isIgnored = call.pressed ? UserLevel() < levelTWAdministrator : !isForced;
  if (isIgnored) return;
  isForced = call.pressed;
  TWFlogger::Printf(MainAppLog(), "Plotter.InkSupply.ForceLoading[%d]=%d", call.which, call.pressed);
}

/// Switches an output on when it is off, and off when it is on.
void Invert(OutputCode output) {
  CTRL_SetOutput(output, CTRL_GetStatus(static_cast<StatusCode>(output)) == 0);
}

/// Switches the output of the button that was touched, and shows its new state.
void ToggleSwitch(CommandCall call) {
  for (const Switches& row : allSwitches) {
    if (ControlRange(row.ids).Contains(call.id)) Invert(ForInk(row.output, call.id - row.ids));
  }
  ThePanel->RefreshPages(/*timerTick=*/false);
}

/// Answers the choice of a type of vacuum. This switches the same output as the button "Degasser": on for the
/// type "Pump", and off for "Venturi".
void TakeVacuumType() {
  CTRL_SetOutput(OutputCode::inkVacuumByPump, Parm("InkSupply.VacuumType").IsOn());
}

/// Gives the new target temperature to all colours of the same head, because they have one heater.
void TakeTemperature(CommandCall call) {
  const double target = Parm("InkSupply.Color%d.TargetTemperature", call.which).GetDouble();
  const int first = call.which - call.which % HeadDpiFactor();
  for (int column = first; column < first + HeadDpiFactor(); ++column) {
    Parm("InkSupply.Color%d.TargetTemperature", column).SetDouble(target, /*notify=*/true);
  }
}

/// Answers the field "Current P.", which shows an ink's pressure, when the operator has held it for 3 s. On a
/// legacy machine he can then calibrate the ink's pressure sensor. On a machine with a pressure unit the
/// button "Calibration" does that, and the field only makes the keyboard of that button begin with 0.
void OnPressureHeld(CommandCall call) {
  // The keyboard that asks for a pressure begins with this value.
  Parm("EnteredPressure").SetValue(0, /*notify=*/true);
  if (!ModelIs(models::withPmu)) CalibratePressureOffset(call.which);
}

/// Puts an ink back into service. An error that has taken the ink out of service has also shut the ink's
/// valves, and has told a legacy ink unit that the ink's main tank is missing. So the tank is reported as
/// present again, and the valves are set anew.
void TakeIntoService(int ink) {
  INK_SetOutput(OutputCode::mainTankPresent, ink, true);
  // While the pressure unit has a fault, the valves stay shut. The unit opens them itself, once it has
  // brought the pressure back. `a` is the valve at the inlet of the heads. A test bench for pressure units
  // (PmuTestMode) has no heads, so this valve stays shut there.
  if (ThePlotter->pmu.fault == 0) INK_SetChannelValves(ink, {.a = INK_IsUsable(ink) && !PmuTestMode});
}

/// Brings the heads over the open capping, so that ink which runs out of them in a fill-up runs into the
/// capping. Returns false when that has failed.
[[nodiscard]] bool StandOverCapping() {
  const auto isRequested = [](const InkFillUp& ink) { return ink.request != 0; };
  // During the fill-up of another ink the heads are over the capping already. A test bench for pressure units
  // has no carriage.
  if (PmuTestMode || std::ranges::any_of(ThePlotter->ink.fillUp, isRequested)) return true;
  // A long function that still uses the carriage or the heads has to end first.
  if (!CTRL_EndLongFunctions()) return false;
  // A legacy machine knows the position of the carriage only after its encoders were read.
  CTRL_UpdateEncoders();
  const bool isOverOpenCapping = CTRL_GetStatus(StatusCode::cappingOpen) != 0 && !INK_HasLeftCapping();
  if (isOverOpenCapping) return true;
  // CTRL_LeaveCapping opens the capping, unless it is open already. Then the carriage goes to its place over
  // the open capping.
  const bool isThere = CTRL_LeaveCapping() && CTRL_Execute(CMD_X_POSITION | commandWait,
                                                           Parm("Motion.Carriage.CappingPosition").GetInt(),
                                                           moveAbsolute, XJogSpeed());
  // The fill-up would end at once if the carriage still seemed to be elsewhere.
  CTRL_UpdateEncoders();
  return isThere;
}

}  // namespace

void UI_PAGE_InkSupplyParms3::Declare(PageBuilder& page) {
  page.Embed("MenuParms", ID_INKSUPPLYPARMS);
  AddTanks(page);
  AddTemperatures(page);
  // A machine with capping pumps has a further row for them. `lowered` is by how many cells all that stands
  // below this row is then lower.
  const double lowered = HasCappingPumps() ? 0.42 : 0;
  if (ModelIs(models::withPmu)) {
    AddInkLines(page, 1.8);
    AddPressures(page, 4.85 + lowered);
  } else {
    AddPressures(page, 1.8);
    AddInkLines(page, 4.8);
  }
  AddBottomRow(page);
  PressurePanel::Declare(page, lowered);
}

void UI_PAGE_InkSupplyParms3::OnEnter() {
  InkSupplyPageShown = true;
  for (int column = 0; column < inkChannelLimit; ++column) {
    GetWidget(ID_COLOR1[column])
        .SetIcon(EfwPanelApi::InkDropPicture(InkChannelColour[column], EfwPanelApi::DropSize::medium),
                 /*blink=*/false);
  }
  // On a test bench for pressure units only this page is of use, so the buttons of the menu that lead to
  // other pages are disabled.
  if (PmuTestMode) {
    Enable(false,
           {ID_DEBUG, ID_HEADS_DIAGNOSTICS, ID_HEADS_LAYOUT, ID_HEADS_ALIGNMENT_PAGE, ID_HEADS_VOLTAGES,
            ID_MECHPARMS, ID_ADVANCEDTEST, ID_DEBUG_VIEWLOG_FROM_PARMS, ID_SAVEPARMS});
  }
  panel_.OnEnter();
}

void UI_PAGE_InkSupplyParms3::OnLeave() {
  // OnLeave is also called after the page was only built out of sight for a browser. The panel has not shown
  // the page then, so there is nothing to clear.
  if (IsShown()) InkSupplyPageShown = false;
}

void UI_PAGE_InkSupplyParms3::Refresh(bool timerTick) {
  if (timerTick) isDark_ = !isDark_;
  EfwPanelApi::ShowCapping(GetWidget(ID_CAPPING));
  ShowStatus(CTRL_GetStatus);  // lights the lamps of the valves and pumps that are on
  for (int column = 0; column < HeadColumnCount(); ++column) {
    GetWidget(ID_INK1_TEMPERATURE[column]).ShowText(ReadOut(MeanTemperature(column)));
    // A column of a second set of heads has no tank that could be low, so its warning is hidden. The page is
    // refreshed once before it is drawn, so this does not wipe the drop in the same place.
    if (column >= InkChannelCount) Show(false, {ID_INK1_LOW_LEVEL[column]});
  }
  for (int ink = 0; ink < InkChannelCount; ++ink) {
    // Inks that share their pressure have only the field of the first ink. For the others this call does
    // nothing.
    GetWidget(ID_MENISCUS1[ink]).ShowText(ReadOut(InkChannelMeniscus[ink]));
    GetWidget(ID_INK1_DISABLE_LOADING[ink]).SetState(INK_IsOutOfService(ink));
    ShowTanks(ink);
    ShowFillUp(ink);
    EnableValves(ink);
  }
  ShowTraps();
  panel_.Refresh();
}

void UI_PAGE_InkSupplyParms3::ShowTanks(int ink) {
  const bool isLow = CTRL_GetStatus(ForInk(StatusCode::mainTankReserve, ink)) != 0;
  const bool isPumped = CTRL_GetStatus(ForInk(StatusCode::inkPumpActive, ink)) != 0;
  const ControlId drop = ID_COLOR1[ink], warning = ID_INK1_LOW_LEVEL[ink];
  // Hiding a control wipes whatever is shown in its place. Drop and warning share one place, so the one that
  // is to be seen is shown last.
  Show(false, {isLow ? drop : warning});
  Show(isLow || !(isPumped && isDark_), {isLow ? warning : drop});

  const auto& supply = Plotter.inkSupply;
  // These are the lamps of the carriage tanks. `levelFull` and `levelLow` hold the levels of all inks' first
  // tanks, and after them those of the second tanks.
  GetWidget(ID_INK1_L2MAX[ink]).SetState(supply.levelFull[ink]);
  GetWidget(ID_INK1_L2MIN[ink]).SetState(supply.levelLow[ink]);
  GetWidget(ID_INK1_L2MAX2[ink]).SetState(supply.levelFull[inkChannelLimit + ink]);
  GetWidget(ID_INK1_L2MIN2[ink]).SetState(supply.levelLow[inkChannelLimit + ink]);
}

void UI_PAGE_InkSupplyParms3::ShowFillUp(int ink) {
  const InkFillUp& fillUp = ThePlotter->ink.fillUp[ink];
  // A fill-up goes on for a while after its request was taken back.
  const bool isEnding = !fillUp.request && fillUp.mode != InkFillUp::done;
  TWFwidget& button = GetWidget(ID_INK1_FILL_UP[ink]);
  // The ink comes from its main tank, so this tank must neither be empty nor on its reserve. When
  // this tank runs low or the waste tank is full, a fill-up that is under way ends by itself, without the
  // button.
  const bool isUsable = !isEnding && INK_MayFillUp() && !INK_IsOutOfService(ink) &&
                        InkChannelLevel[ink] == InkLevel::filled &&
                        CTRL_GetStatus(StatusCode::wasteTankFull) == 0 && Plotter.inkSupply.ready;
  button.Enable(isUsable);
  // The maker's engineers also see how many seconds the last filling of the ink's carriage tank took.
  if (UserLevel() >= levelTWAdministrator) button.ShowText(fmt::format("F [{}]", fillUp.duration.load()));
  // The numbers of the fill-up's modes are colours of the lamp: green while ink is loaded, yellow while the
  // ink waits for others.
  button.SetStateEx(fillUp.request, fillUp.mode, /*blink=*/false);
}

/// A fill-up switches the valves itself. So the ink's buttons for valves and pumps, and its button "D", are
/// disabled while the ink is filled up. Where all inks share their pressure valves, a fill-up of any ink
/// disables the buttons of all, and so does a cleaning on every machine.
void UI_PAGE_InkSupplyParms3::EnableValves(int ink) {
  const bool areFree =
      Plotter.inkSupply.ready && !INK_IsFilledUp(ink) && ThePlotter->ink.cleaningRunning == 0;
  for (const Switches& row : allSwitches) Enable(areFree, {row.ids[ink]});
  // The button "D" also takes the ink's partner out of service, which shares its main tank. So the button of
  // the first ink serves both. Only machines with common valves have such partners.
  const bool followsPartner = ThePlotter->ink.commonValves && TankPartnerOf(ink) < ink;
  Enable(areFree && !followsPartner, {ID_INK1_DISABLE_LOADING[ink]});
}

void UI_PAGE_InkSupplyParms3::ShowTraps() {
  const auto& carriage = Plotter.carriage;
  GetWidget(ID_INKSUPPLY_AIR_TRAP).SetState(carriage.vacuumTrap[0]);
  GetWidget(ID_INKSUPPLY_AIR_TRAP2).SetState(carriage.vacuumTrap[1]);
  GetWidget(ID_INKSUPPLY_DEGASSER_TRAP).SetState(carriage.degasserTrap[0]);
  GetWidget(ID_INKSUPPLY_DEGASSER_TRAP2).SetState(carriage.degasserTrap[1]);
}

bool UI_PAGE_InkSupplyParms3::OnCommand(const TWFcommand& command) {
  using Tab = PressurePanel::Tab;
  const CommandTable table = {
      {ID_COLOR1, held, ForceLoading},
      {ID_VACUUM_TYPE, atOnce, TakeVacuumType},
      {ID_INK1_DISABLE_LOADING, atOnce, [this](CommandCall call) { TakeDisabling(call.which); }},
      {ID_INK1_FILL_UP, atOnce, [this](CommandCall call) { ToggleFillUp(call.which); }},
      // These are the buttons of `allSwitches`.
      {FromTo(ID_INK1_INTERC_VALVE, ID_INK1_CAPPING_PUMP[inkChannelLimit - 1]), atOnce, ToggleSwitch},
      {ID_TARGET_TEMP1, atOnce, TakeTemperature},
      {ID_MENISCUS1, atOnce, OnPressureHeld},
      {ID_DEBUG_DEGASSER_POWER, atOnce, [] { Invert(OutputCode::inkVacuumByPump); }},

      {ID_PMU_TAB, atOnce, [this] { panel_.Select(Tab::pmu); }},
      {ID_SPITTING_TAB, atOnce, [this] { panel_.Select(Tab::spitting); }},
      {ID_RECIRCULATION_TAB, atOnce, [this] { panel_.Select(Tab::recirculation); }},
      {ID_PMU_PID_ENABLED, atOnce,
       [] { ThePlotter->pmu.controller.SetEnabled(!ThePlotter->pmu.controller.enabled); }},
      // The pressure unit has shut down after a fault. It starts again when this flag is cleared.
      {ID_PMU_RESET_FAULT, atOnce, [] { ThePlotter->pmu.fault = 0; }},
      {ID_PMU_CALIBRATION, atOnce, CalibratePmuSensor},
  };
  return RunCommand(command, table);
}

void UI_PAGE_InkSupplyParms3::TakeDisabling(int ink) {
  // The touch of the button has already changed the parameter that INK_IsOutOfService reads.
  const bool isDisabled = INK_IsOutOfService(ink);
  // An ink without a partner is its own partner. It is then set twice, which does no harm.
  for (const int concerned : {ink, TankPartnerOf(ink)}) {
    Parm("InkSupply.Color%d.DisableInkLoading", concerned).SetInt(isDisabled);
    INK_SetOutput(OutputCode::inkDisabled, concerned, isDisabled);
    if (!isDisabled) TakeIntoService(concerned);
  }
  Refresh(/*timerTick=*/false);
}

void UI_PAGE_InkSupplyParms3::ToggleFillUp(int ink) {
  auto& fillUps = ThePlotter->ink.fillUp;
  const bool begins = !fillUps[ink].request;
  if (begins && !StandOverCapping()) return;
  // An ink without a partner is its own partner. Its request is then set twice, which does no harm.
  for (const int concerned : {ink, TankPartnerOf(ink)}) fillUps[concerned].request = begins;
  Refresh(/*timerTick=*/false);
}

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

constexpr double firstColumn = 1.8, columnWidth = 0.75, rowHeight = 0.55;

constexpr std::uint32_t setPoint = UI_EDIT | UI_CENTER | UI_LEVEL(levelPowerUser);
constexpr std::uint32_t readOut = UI_EDIT | UI_SMALL | UI_CENTER | UI_FONT_TINY;
constexpr std::uint32_t toggle = UI_BUTTON | UI_RIGHT | UI_FONT_TINY | UI_ICON_LEFT | UI_LED_ROUND;
constexpr std::uint32_t valve = toggle | lampGreen | UI_LEVEL(levelPowerUser);

/// A row of buttons that each switch an output of their ink, and show it.
struct Switches {
  const char* label;
  ControlRun ids;
  const char* caption;
  std::uint32_t style;
  OutputCode output;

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

void AddLabel(PageBuilder& page, const char* text, double y, double height = rowHeight) {
  page.Label(text, UI_CENTER | UI_FONT_TINY, {1, y, 0.8, height});
}

void AddTanks(PageBuilder& page) {
  const bool hasTwoTanks = ModelIs({models::Corvina});
  for (int column = 0; column < HeadColumnCount(); ++column) {
    const PagePlace place{ColumnX(column) - (hasTwoTanks ? 0.02 : 0), 0};
    page.Add(ID_COLOR1[column], Icon("[40,35]"), UI_MOMENTARY, place);
    page.Add(ID_INK1_LOW_LEVEL[column], Icon("Icon_LowInk[40,35]"), UI_LABEL, place);
  }
  const auto addSwitches = [&](ControlId full, ControlId low, double x) {
    page.Add(full, Icon("[17,17]"), UI_LED | lampRed, {x, 0.01});
    page.Add(low, Icon("[17,17]"), UI_LED | lampYellow, {x, 0.32});
  };
  for (int ink = 0; ink < InkChannelCount; ++ink) {
    addSwitches(ID_INK1_L2MAX[ink], ID_INK1_L2MIN[ink], ColumnX(ink) + (hasTwoTanks ? 0.37 : 0.42));
    if (hasTwoTanks) addSwitches(ID_INK1_L2MAX2[ink], ID_INK1_L2MIN2[ink], ColumnX(ink) + 0.55);
  }
}

void AddTemperatures(PageBuilder& page) {
  AddLabel(page, "Temperature\nsetpoint", 0.7);
  AddLabel(page, "Avg. Temp.", 1.25, 0.4);
  const int perHead = HeadDpiFactor();
  for (int column = 0; column < HeadColumnCount(); column += perHead) {
    page.Add(ID_TARGET_TEMP1[column], "", setPoint, {ColumnX(column), 0.7, columnWidth * perHead, rowHeight});
    page.Add(ID_INK1_TEMPERATURE[column], "", readOut, {ColumnX(column), 1.25, columnWidth * perHead, 0.4});
  }
}

/// The control of that ink; if it `isAlone`, the first of the run, under the run's own name.
ControlId Member(const ControlRun& ids, int ink, bool isAlone) {
  return isAlone ? ControlId(ids) : ids[ink];
}

/// Target, reading and valves of the air above the inks. The pressure unit has one of each for all.
void AddPressures(PageBuilder& page, double y) {
  constexpr std::uint32_t reading = readOut | heldToChange | UI_LEVEL(levelAdministrator);
  constexpr double pmuWidth = 0.7, readingHeight = 0.45;
  const bool hasPmu = ModelIs(models::withPmu);
  const int columns = hasPmu ? 1 : InkChannelCount.load();
  const double width = hasPmu ? pmuWidth : columnWidth;
  const InkChannelMode mode = hasPmu ? InkChannelMode::allFromFirst : ThePlotter->ink.channelMode.load();
  const bool isOneForAll = mode == InkChannelMode::allFromFirst;
  const int group = isOneForAll ? columns : mode == InkChannelMode::paired ? 2 : 1;

  AddLabel(page, "Pressure\nvalue", y);
  AddLabel(page, "Current P.", y + rowHeight, readingHeight);
  for (int ink = 0; ink < columns; ink += group) {
    const double span = width * std::min(group, columns - ink);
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
          .Shows(row.Status(ink));
    }
    y += rowHeight;
  }
  if (hasPmu && TheApp->commandLine.Contains("-test_pump")) {
    page.Add(ID_PMU_PWM_FACTOR, "PWM Factor", readOut | UI_LEVEL(levelTWAdministrator),
             {firstColumn, y, width, 0.75});
  }
}

/// From the heads' valves down to the capping pumps.
void AddInkLines(PageBuilder& page, double y) {
  const auto at = [](int ink, double rowY) { return PagePlace{ColumnX(ink), rowY, columnWidth, rowHeight}; };
  const auto addSwitches = [&](const Switches& row, double rowY) {
    AddLabel(page, row.label, rowY);
    for (int ink = 0; ink < InkChannelCount; ++ink) {
      page.Add(row.ids[ink], row.caption, row.style, at(ink, rowY)).Shows(row.Status(ink));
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

void AddTraps(PageBuilder& page) {
  constexpr std::uint32_t lamp = UI_LED | UI_SMALL | UI_RIGHT | UI_FONT_TINY | lampGreen;
  const auto addPair = [&](ControlId air, ControlId degasser, bool hasCaptions, double x) {
    const double width = hasCaptions ? 1.2 : 0.15;
    page.Add(air, {hasCaptions ? "Air trap" : "", "[17,17]"}, lamp, {x, 9.35, width, 0.3});
    page.Add(degasser, {hasCaptions ? "Degasser trap" : "", "[17,17]"}, lamp, {x, 9.65, width, 0.3});
  };
  const bool hasTwo = ModelIs({models::Corvina});
  addPair(ID_INKSUPPLY_AIR_TRAP, ID_INKSUPPLY_DEGASSER_TRAP, true, hasTwo ? 7.65 : 7.8);
  if (hasTwo) addPair(ID_INKSUPPLY_AIR_TRAP2, ID_INKSUPPLY_DEGASSER_TRAP2, false, 7.8);
}

void AddBottomRow(PageBuilder& page) {
  constexpr std::uint32_t list = UI_EDIT | UI_SMALL | UI_LEFT | UI_FONT_TINY | UI_LEVEL(levelAdministrator);
  const auto at = [](double x, double width) { return PagePlace{x, 9.25, width, 0.75}; };
  const bool isLegacy = !ModelIs(models::withPmu);
  page.Add(ID_CAPPING, "Capping", UI_BUTTON | lampGreen, at(1.8, 0.75));
  if (isLegacy) {
    page.Add(ID_DEBUG_DEGASSER_POWER, "Degasser", UI_BUTTON | lampGreen | UI_LEVEL(levelPowerUser),
             at(2.55, 0.75))
        .Shows(StatusCode::inkSupplyPrinting);
  }
  if (CanShareTanks()) {
    // Without tabs the recirculation reaches down into its place.
    const bool givesWay = isLegacy && Parm("InkSupply.Recirculation.Installed").IsOn();
    page.Add(ID_NUMBER_OF_TANKS, "Number of tanks", list, at(givesWay ? 3.5 : 6.25, 1));
  } else if (isLegacy) {
    page.Add(ID_VACUUM_TYPE, "Vacuum type", list, at(3.5, 1));
  }
  if (ModelIs(models::vxkFamily)) AddTraps(page);
}

double MeanTemperature(int column) {
  double sum = 0;
  for (int row = 0; row < HeadRowsInUse(); ++row) sum += HeadTemperature[column][row];
  return sum / HeadRowsInUse();
}

// Commands

void ForceLoading(CommandCall call) {
  TWFflag& isForced = ThePlotter->ink.forceLoading[call.which];
  // The release stops the pump even when the login has run out meanwhile.
  if (call.pressed ? UserLevel() < levelTWAdministrator : !isForced) return;
  isForced = call.pressed;
  TWFlogger::Printf(MainAppLog(), "Plotter.InkSupply.ForceLoading[%d]=%d", call.which, call.pressed);
}

void Invert(OutputCode output) {
  CTRL_SetOutput(output, CTRL_GetStatus(static_cast<StatusCode>(output)) == 0);
}

void ToggleSwitch(CommandCall call) {
  for (const Switches& row : allSwitches) {
    if (ControlRange(row.ids).Contains(call.id)) Invert(ForInk(row.output, call.id - row.ids));
  }
  ThePanel->RefreshPages(false);
}

void TakeVacuumType() {
  CTRL_SetOutput(OutputCode::inkSupplyPrinting, Parm("InkSupply.VacuumType").IsOn());
}

/// The colours of one head have one heater.
void TakeTemperature(CommandCall call) {
  const double target = Parm("InkSupply.Color%d.TargetTemperature", call.which).GetDouble();
  const int first = call.which - call.which % HeadDpiFactor();
  for (int column = first; column < first + HeadDpiFactor(); ++column) {
    Parm("InkSupply.Color%d.TargetTemperature", column).SetDouble(target, true);
  }
}

void EnterPressure(CommandCall call) {
  Parm("EnteredPressure").SetValue(0, true);
  if (!ModelIs(models::withPmu)) CalibratePressureOffset(call.which);
}

/// An error that has taken the ink out of service has also shut its valves. A pressure unit that has a fault
/// opens them itself, once it has brought the pressure back.
void TakeIntoService(int ink) {
  INK_SetOutput(OutputCode::mainTankPresent, ink, true);
  if (ThePlotter->pmu.fault == 0) INK_SetChannelValves(ink, {.a = INK_IsUsable(ink) && !PmuTestMode});
}

/// Takes the heads to where the ink can run into the station. Other inks may be loaded there already.
[[nodiscard]] bool StandOverCapping() {
  const auto isRequested = [](const InkFillUp& ink) { return ink.request != 0; };
  if (PmuTestMode || std::ranges::any_of(ThePlotter->ink.fillUp, isRequested)) return true;
  if (!CTRL_EndLongFunctions()) return false;
  CTRL_UpdateEncoders();
  if (CTRL_GetStatus(StatusCode::cappingOpen) != 0 && !INK_HasLeftCapping()) return true;
  const bool isThere =
      CTRL_LeaveCapping() && CTRL_Execute(CMD_X_POSITION | commandWait,
                                          Parm("Motion.Carriage.CappingPosition").GetInt(), 0, XJogSpeed());
  CTRL_UpdateEncoders();
  return isThere;
}

}  // namespace

void UI_PAGE_InkSupplyParms3::Declare(PageBuilder& page) {
  page.Embed("MenuParms", ID_INKSUPPLYPARMS);
  AddTanks(page);
  AddTemperatures(page);
  // What follows the inks' lines makes room for their capping pumps.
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
        .SetIcon(EfwPanelApi::InkDropPicture(InkChannelColour[column], EfwPanelApi::DropSize::medium), false);
  }
  if (PmuTestMode) {
    Enable(false,
           {ID_DEBUG, ID_HEADS_DIAGNOSTICS, ID_HEADS_LAYOUT, ID_HEADS_ALIGNMENT_PAGE, ID_HEADS_VOLTAGES,
            ID_MECHPARMS, ID_ADVANCEDTEST, ID_DEBUG_VIEWLOG_FROM_PARMS, ID_SAVEPARMS});
  }
  panel_.OnEnter();
}

void UI_PAGE_InkSupplyParms3::OnLeave() {
  if (IsShown()) InkSupplyPageShown = false;
}

void UI_PAGE_InkSupplyParms3::Refresh(bool timerTick) {
  if (timerTick) isDark_ = !isDark_;
  EfwPanelApi::ShowCapping(GetWidget(ID_CAPPING));
  ShowStatus(CTRL_GetStatus);
  for (int column = 0; column < HeadColumnCount(); ++column) {
    GetWidget(ID_INK1_TEMPERATURE[column]).ShowText(ReadOut(MeanTemperature(column)));
    if (column >= InkChannelCount) Show(false, {ID_INK1_LOW_LEVEL[column]});
  }
  for (int ink = 0; ink < InkChannelCount; ++ink) {
    GetWidget(ID_MENISCUS1[ink]).ShowText(ReadOut(InkChannelMeniscus[ink]));
    GetWidget(ID_INK1_DISABLE_LOADING[ink]).SetState(INK_HasFault(ink));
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
  // Hiding a control wipes its place, which these two share: so the one to be seen comes last.
  Show(false, {isLow ? drop : warning});
  Show(isLow || !(isPumped && isDark_), {isLow ? warning : drop});

  const auto& supply = Plotter.inkSupply;
  GetWidget(ID_INK1_L2MAX[ink]).SetState(supply.levelFull[ink]);
  GetWidget(ID_INK1_L2MIN[ink]).SetState(supply.levelLow[ink]);
  GetWidget(ID_INK1_L2MAX2[ink]).SetState(supply.levelFull[inkChannelLimit + ink]);
  GetWidget(ID_INK1_L2MIN2[ink]).SetState(supply.levelLow[inkChannelLimit + ink]);
}

void UI_PAGE_InkSupplyParms3::ShowFillUp(int ink) {
  const InkFillUp& fillUp = ThePlotter->ink.fillUp[ink];
  const bool isEnding = !fillUp.request && fillUp.mode != InkFillUp::done;
  TWFwidget& button = GetWidget(ID_INK1_FILL_UP[ink]);
  button.Enable(!isEnding && !INK_HasFault(ink) && InkChannelLevel[ink] == InkLevel::filled &&
                CTRL_GetStatus(StatusCode::wasteTankFull) == 0 && Plotter.inkSupply.ready);
  if (UserLevel() >= levelTWAdministrator) button.ShowText(fmt::format("F [{}]", fillUp.duration.load()));
  button.SetStateEx(fillUp.request, fillUp.mode, false);
}

/// They belong to a fill-up while it runs.
void UI_PAGE_InkSupplyParms3::EnableValves(int ink) {
  const bool areCommon = ThePlotter->ink.commonValves;
  const unsigned filling = ThePlotter->ink.fillUpMask;
  const bool areFree = Plotter.inkSupply.ready && (areCommon ? filling : filling & (1U << ink)) == 0;
  for (const Switches& row : allSwitches) Enable(areFree, {row.ids[ink]});
  const bool followsPartner = areCommon && TankPartnerOf(ink) < ink;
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
      {FromTo(ID_INK1_INTERC_VALVE, ID_INK1_CAPPING_PUMP[inkChannelLimit - 1]), atOnce, ToggleSwitch},
      {ID_TARGET_TEMP1, atOnce, TakeTemperature},
      {ID_MENISCUS1, atOnce, EnterPressure},
      {ID_DEBUG_DEGASSER_POWER, atOnce, [] { Invert(OutputCode::inkSupplyPrinting); }},

      {ID_PMU_TAB, atOnce, [this] { panel_.Select(Tab::pmu); }},
      {ID_SPITTING_TAB, atOnce, [this] { panel_.Select(Tab::spitting); }},
      {ID_RECIRCULATION_TAB, atOnce, [this] { panel_.Select(Tab::recirculation); }},
      {ID_PMU_PID_ENABLED, atOnce,
       [] { ThePlotter->pmu.controller.SetEnabled(!ThePlotter->pmu.controller.enabled); }},
      {ID_PMU_RESET_FAULT, atOnce, [] { ThePlotter->pmu.fault = 0; }},
      {ID_PMU_CALIBRATION, atOnce, CalibratePmuSensor},
  };
  return RunCommand(command, table);
}

void UI_PAGE_InkSupplyParms3::TakeDisabling(int ink) {
  const bool isDisabled = INK_HasFault(ink);
  for (const int concerned : {ink, TankPartnerOf(ink)}) {
    Parm("InkSupply.Color%d.DisableInkLoading", concerned).SetInt(isDisabled);
    INK_SetOutput(OutputCode::inkDisabled, concerned, isDisabled);
    if (!isDisabled) TakeIntoService(concerned);
  }
  Refresh(false);
}

void UI_PAGE_InkSupplyParms3::ToggleFillUp(int ink) {
  auto& fillUps = ThePlotter->ink.fillUp;
  const bool begins = !fillUps[ink].request;
  if (begins && !StandOverCapping()) return;
  for (const int concerned : {ink, TankPartnerOf(ink)}) fillUps[concerned].request = begins;
  Refresh(false);
}

#include "pages/ink/pressure_panel.h"

#include <array>
#include <span>
#include <string>

#include "frameworklib/core/app.h"
#include "frameworklib/core/utilities.h"
#include "machine/plotter.h"
#include "machine/units/ink/pmu.h"
#include "model/machine_model.h"
#include "model/words/job_state.h"
#include "pages/kit/read_out.h"
#include "platform/number.h"

namespace {

constexpr std::uint32_t smallButton = UI_BUTTON | UI_SMALL | UI_FONT_TINY;
constexpr std::uint32_t smallField = UI_EDIT | UI_SMALL | UI_RIGHT;
constexpr std::uint32_t forAdmins = UI_LEVEL(levelAdministrator), forMaker = UI_LEVEL(levelTWAdministrator);

bool HasSpitting() {
  return Parm("InkSupply.Spitting.globalEnabled").IsOn();
}

bool HasRecirculation() {
  return Parm("InkSupply.Recirculation.Installed").IsOn();
}

// The pressure unit

/// A row of the tab "PMU": a title and four fields. Places and heights are in cells. The places count from
/// the upper edge of the tab.
struct PmuRow {
  ControlId titleId;
  const char* title;
  double titleY;  ///< the place of the title
  std::array<ControlId, 4> ids;
  std::array<const char*, 4> captions;
  std::uint32_t style;
  double y, height;  ///< the place and the height of the fields
};

constexpr std::array tankCaptions = {"Min (mbar)", "Current (mbar)", "Max (mbar)", "Switch"};

constexpr PmuRow vacuumTankRow = {
    .titleId = ID_T_VTK,
    .title = "Vacuum tank",
    .titleY = 0.35,
    .ids = {ID_PMU_NEG_PRESS_MIN, ID_PMU_NEG_PRESS_CURRENT, ID_PMU_NEG_PRESS_MAX, ID_PMU_NEG_VALVE_SWITCH},
    .captions = tankCaptions,
    .style = UI_FONT_TINY | forMaker,
    .y = 0,
    .height = 0.75};
/// The captions of this row are hidden, because the row above shows the same captions. The keyboard still
/// shows them when a field is edited.
constexpr PmuRow pressureTankRow = {
    .titleId = ID_T_PTK,
    .title = "Pressure tank",
    .titleY = 0.85,
    .ids = {ID_PMU_POS_PRESS_MIN, ID_PMU_POS_PRESS_CURRENT, ID_PMU_POS_PRESS_MAX, ID_PMU_POS_VALVE_SWITCH},
    .captions = tankCaptions,
    .style = UI_FONT_NONE | forMaker,
    .y = 0.75,
    .height = 0.5};
constexpr PmuRow pumpRow = {
    .titleId = ID_T_PCY,
    .title = "Pump cycles",
    .titleY = 1.6,
    .ids = {ID_PMU_PUMP_NEG_CYCLE, ID_PMU_PUMP_POS_CYCLE, ID_PMU_PUMP_RUNNING_TIME, ID_PMU_PUMP_SWITCH},
    .captions = {"Last neg. time", "Last pos. time", "Total time", "Switch"},
    .style = UI_FONT_TINY | forMaker,
    .y = 1.25,
    .height = 0.75};
/// The vacuum in the carriage tanks as two sensors read it: the meniscus sensor (CKD), and the pressure
/// regulator's own sensor (SMC). The fields "fb" are in mbar, and the fields "analog" show the raw values.
constexpr PmuRow sensorRow = {.titleId = ID_T_CTK,
                              .title = "Carriage tanks",
                              .titleY = 2.35,
                              .ids = {ID_PMU_CKD_FB, ID_PMU_SMC_FB, ID_PMU_CKD_A, ID_PMU_SMC_A},
                              .captions = {"CKD fb", "SMC fb", "CKD analog", "SMC analog"},
                              .style = UI_FONT_TINY,
                              .y = 2,
                              .height = 0.75};

/// The captions of `sensorRow` on a machine whose meniscus sensor is the precision sensor (HPS).
constexpr std::array precisionCaptions = {"HPS fb", "SMC2 fb", "HPS analog", "SMC2 analog"};

/// Adds a row to the tab "PMU". `top` is the upper edge of the tab, in cells.
void AddPmuRow(PageBuilder& page, const PmuRow& row, double top) {
  constexpr double width = 0.84;
  const bool isOfSensors = &row == &sensorRow;
  const auto& captions = isOfSensors && PMU_HasPrecisionSensor() ? precisionCaptions : row.captions;
  // Layout files know the fields of `sensorRow` by names such as "ID_PMU_CKD_FB". Add would put the id behind
  // the name, and AddWithPlainName does not.
  const auto add = isOfSensors ? &PageBuilder::AddWithPlainName : &PageBuilder::Add;
  page.Add(row.titleId, row.title, UI_RIGHT | UI_FONT_TINY, {3, top + row.titleY, 0.9, 0.4});
  for (std::size_t i = 0; i < row.ids.size(); ++i) {
    (page.*add)(row.ids[i], captions[i], smallField | row.style,
                {4 + width * static_cast<double>(i), top + row.y, width, row.height});
  }
}

/// Adds the tab "PMU", with the readings and limits of the pressure unit, its status, and the buttons for its
/// service. `top` is the upper edge of the tab, in cells.
void AddPmu(PageBuilder& page, double top) {
  page.Frame("", {3, top, 4.35, 4});
  for (const PmuRow* row : {&vacuumTankRow, &pressureTankRow, &pumpRow, &sensorRow})
    AddPmuRow(page, *row, top);
  page.Add(ID_T_STS, "Status", UI_RIGHT, {3, top + 2.85, 0.9, 0.4});
  page.Add(ID_PMU_STATUS, "", UI_LEFT, {4, top + 2.85, 3, 0.4});

  const double y = top + 3.35;
  // The lamp stands at the left of the buttons. With UI_RIGHT its caption reaches from the lamp to the left,
  // and so does not cover the buttons. All pages declare their lamps with the picture "[17,17]". A new
  // lamp needs none, because a lamp always shows pictures of its own.
  page.Add(ID_PMU_DEGASSER_TRAP, {"Degasser trap", "[17,17]"},
           UI_LED | UI_SMALL | UI_RIGHT | UI_FONT_TINY | lampRed, {3.84, y, 1.05, 0.4});
  page.Add(ID_PMU_RESET_FAULT, "Reset fault", smallButton, {4, y, 1, 0.6});
  page.Add(ID_PMU_CALIBRATION, "Calibration", smallButton | lampYellow | heldToChange | forMaker,
           {5, y, 1, 0.6});
  page.Add(ID_PMU_PID_ENABLED, "PID enabled", smallButton | lampGreen | forMaker, {6, y, 1, 0.6});
}

/// Adds the buttons of the tabs, side by side. Spitting and recirculation have a tab only on a machine that
/// has them. `y` is the upper edge of the buttons, in cells.
void AddTabs(PageBuilder& page, double y) {
  constexpr double width = 0.8;
  double x = 3;
  const auto add = [&](ControlId id, const char* caption) {
    page.Add(id, caption, smallButton | lampGreen | forAdmins, {x, y, width, 0.6});
    x += width;
  };
  add(ID_PMU_TAB, "PMU");
  if (HasSpitting()) add(ID_SPITTING_TAB, "Spitting");
  if (HasRecirculation()) add(ID_RECIRCULATION_TAB, "Recirculation");
}

// Spitting and recirculation

/// A control for the spitting or the recirculation. Its place depends on whether the machine has tabs.
struct Setting {
  ControlId id;
  const char* caption;
  std::uint32_t style;
  PagePlace onTab, withoutTabs;
};
constexpr std::uint32_t onOff = smallButton | lampGreen | heldToChange | forAdmins;
constexpr std::uint32_t number = smallField | UI_FONT_TINY | forAdmins;

constexpr Setting spittingSettings[] = {
    {ID_SPIT_ONIDLE_ENABLE, "SpittingOnIdle", onOff, {3.3, 5.3, 1, 0.6}, {1.5, 7.5, 1, 0.6}},
    {ID_SPIT_ONIDLE_FREQ, "Freq[sec]", number, {4.8, 5.3, 0.6, 0.6}, {2.6, 7.5, 0.6, 0.6}},
    {ID_SPIT_ONIDLE_COUNT, "Count[n]", number, {5.4, 5.3, 0.6, 0.6}, {3.2, 7.5, 0.6, 0.6}},
    {ID_SPIT_ONIDLE_DOT, "Dot[1-4]", number, {6, 5.3, 0.6, 0.6}, {3.8, 7.5, 0.6, 0.6}},
    {ID_SPIT_ONPRINT_ENABLE, "SpittingOnPrint", onOff, {3.3, 6, 1, 0.6}, {1.5, 8.2, 1, 0.6}},
    {ID_SPIT_ONPRINT_SPACE, "Space[mt]", number, {4.8, 6, 0.6, 0.6}, {2.6, 8.2, 0.6, 0.6}},
    {ID_SPIT_ONPRINT_COUNT, "Count[n]", number, {5.4, 6, 0.6, 0.6}, {3.2, 8.2, 0.6, 0.6}},
    {ID_SPIT_ONPRINT_DOT, "Dot[1-4]", number, {6, 6, 0.6, 0.6}, {3.8, 8.2, 0.6, 0.6}},
    {ID_SPIT_ONPRINT_POWERCOUNT, "PowerCnt[n]", number, {5.35, 6.7, 0.7, 0.6}, {4.4, 8.2, 0.7, 0.6}},
    {ID_ONIDLE_CLEAN_ENABLE, "CleaningOnIdle", onOff, {3.3, 7.4, 1, 0.6}, {5.3, 7.5, 1, 0.6}},
    {ID_ONIDLE_CLEAN_FREQ, "Freq[min]", number, {4.8, 7.3, 0.9, 0.7}, {5.3, 8.1, 0.9, 0.7}},
};
constexpr Setting recirculationSettings[] = {
    {ID_RECIRC_ENABLE, "Recirculation", onOff, {3.3, 5.3, 1, 0.6}, {6.5, 7.5, 1, 0.6}},
    {ID_RECIRC_ONIDLE_FREQ, "Freq[min]", number, {4.8, 5.3, 0.6, 0.6}, {6.5, 8.1, 0.9, 0.7}},
    {ID_RECIRC_ONIDLE_DURATION, "Duration[sec]", number, {5.4, 5.3, 0.6, 0.6}, {6.5, 8.8, 0.9, 0.7}},
};

/// Adds the controls in `settings`, each `lowered` cells below its usual place.
void AddSettings(PageBuilder& page, std::span<const Setting> settings, double lowered) {
  for (const Setting& setting : settings) {
    PagePlace place = ModelIs(models::withPmu) ? setting.onTab : setting.withoutTabs;
    place.y += lowered;
    page.Add(setting.id, setting.caption, setting.style, place);
  }
}

}  // namespace

void PressurePanel::Declare(PageBuilder& page, double lowered) {
  if (ModelIs(models::withPmu)) {
    AddPmu(page, 5.15 + lowered);
    AddTabs(page, 4.5 + lowered);
  }
  // On a machine without tabs these settings stand side by side.
  if (HasSpitting()) AddSettings(page, spittingSettings, lowered);
  if (HasRecirculation()) AddSettings(page, recirculationSettings, lowered);
}

void PressurePanel::OnEnter() {
  if (ModelIs(models::withPmu)) ShowTab(Tab::pmu);
}

void PressurePanel::Select(Tab tab) {
  selected_ = tab;
  ShowTab(tab);
  Refresh();
}

void PressurePanel::ShowTab(Tab tab) {
  const auto show = [&](Tab which, bool on) {
    switch (which) {
      case Tab::pmu:
        return page_.Show(on,
                          {FromTo(ID_PMU_NEG_PRESS_MIN, ID_PMU_DEGASSER_TRAP), FromTo(ID_T_VTK, ID_T_STS)});
      case Tab::spitting:
        return page_.Show(on, {FromTo(ID_SPIT_ONIDLE_ENABLE, ID_ONIDLE_CLEAN_FREQ)});
      case Tab::recirculation:
        return page_.Show(on, {FromTo(ID_RECIRC_ENABLE, ID_RECIRC_ONIDLE_DURATION)});
    }
  };
  // Hiding a control wipes whatever is shown in its place. All tabs use the same place, so the chosen tab is
  // shown last. The calls for a tab that the machine does not have do nothing.
  for (const Tab other : {Tab::pmu, Tab::spitting, Tab::recirculation}) {
    if (other != tab) show(other, false);
    // The buttons of the tabs have ids that follow each other. The button of the chosen tab is lit.
    page_.GetWidget(ID_PMU_TAB + static_cast<int>(other)).SetState(other == tab);
  }
  show(tab, true);
}

/// Enables the settings whose function is switched on, and disables the others. On a machine with tabs this
/// concerns the tab that was chosen last. On a machine without tabs `selected_` stays at `pmu`, and only the
/// settings of the recirculation are disabled. Those of the spitting can be edited there even while it is
/// off.
void PressurePanel::Refresh() {
  const bool hasTabs = ModelIs(models::withPmu);
  if (hasTabs) ShowPmu();
  // The spitting can be switched off for the whole machine while the page shows. Its tab then stays on the
  // page, but is disabled.
  page_.Enable(HasSpitting(), {ID_SPITTING_TAB});
  if (selected_ == Tab::spitting) {
    page_.Enable(Parm("InkSupply.Spitting.OnIdleEnable").IsOn(),
                 {FromTo(ID_SPIT_ONIDLE_FREQ, ID_SPIT_ONIDLE_DOT)});
    page_.Enable(Parm("InkSupply.Spitting.OnPrintEnable").IsOn(),
                 {FromTo(ID_SPIT_ONPRINT_SPACE, ID_SPIT_ONPRINT_POWERCOUNT)});
    page_.Enable(Parm("InkSupply.OnIdleCleaning.Enable").IsOn(), {ID_ONIDLE_CLEAN_FREQ});
  }
  if (!hasTabs || selected_ == Tab::recirculation) {
    page_.Enable(Parm("InkSupply.Recirculation.Enable").IsOn(),
                 {ID_RECIRC_ONIDLE_FREQ, ID_RECIRC_ONIDLE_DURATION});
  }
}

void PressurePanel::ShowPmu() {
  const PmuWords& pmu = ThePlotter->pmu;
  // The machine's words count a vacuum as a positive number, but the operator sees it as a negative one.
  const auto whole = [](const Scaler& gauge) { return plat::clamp_to_integer<int>(gauge.GetValue()); };
  // The ids with CKD belong to the meniscus sensor, and those with SMC to the pressure regulator's own
  // sensor.
  const std::pair<int, int> numbers[] = {
      {ID_PMU_NEG_PRESS_CURRENT, -whole(pmu.negativeTank)},
      {ID_PMU_NEG_VALVE_SWITCH, pmu.negativeValveOperations},
      {ID_PMU_POS_PRESS_CURRENT, whole(pmu.positiveTank)},
      {ID_PMU_POS_VALVE_SWITCH, pmu.positiveValveOperations},
      {ID_PMU_PUMP_NEG_CYCLE, pmu.lastNegativeCycle},
      {ID_PMU_PUMP_POS_CYCLE, pmu.lastPositiveCycle},
      {ID_PMU_PUMP_SWITCH, pmu.pumpCycles},
      {ID_PMU_CKD_A, pmu.meniscus.GetRaw()},
      {ID_PMU_SMC_A, pmu.analogInput3.GetRaw()},
  };
  for (const auto& [id, value] : numbers) page_.GetWidget(id).ShowText(std::to_string(value));
  page_.GetWidget(ID_PMU_PUMP_RUNNING_TIME).ShowText(TIME_Format(timeDuration, pmu.pumpTime));
  page_.GetWidget(ID_PMU_CKD_FB).ShowText(ReadOut(-pmu.MeniscusMbar()));
  // `analogInput3` is in 1/10 mbar.
  page_.GetWidget(ID_PMU_SMC_FB).ShowText(ReadOut(pmu.analogInput3.GetValue() / -10));
  page_.GetWidget(ID_PMU_STATUS).ShowText(pmu.statusText.load());
  page_.GetWidget(ID_PMU_PID_ENABLED).SetState(pmu.controller.enabled);
  page_.GetWidget(ID_PMU_DEGASSER_TRAP).SetState(pmu.degasserTrap);
  page_.Enable(pmu.fault, {ID_PMU_RESET_FAULT});

  // The button "Calibration" has a green lamp while the sensor is calibrated, and none while it is not. The
  // precision sensor needs no calibration, so its lamp is always green. A blue lamp warns that only the
  // parameters hold the calibration, so it is lost when the unit's board is moved to another machine.
  const bool isPrecise = PMU_HasPrecisionSensor();
  const PmuCalibrationSource source = isPrecise ? PmuCalibrationSource::eeprom : pmu.calibrationSource.load();
  TWFwidget& calibration = page_.GetWidget(ID_PMU_CALIBRATION);
  // Only the maker's engineers can use the button (see AddPmu). An administrator who touches it is asked for
  // another login. For everybody below his level the touch does nothing. A calibration shuts the inlets of
  // the heads, so there is none during a job or a cleaning.
  const bool needsInk = JobRuns() || ThePlotter->ink.cleaningRunning != 0;
  calibration.Enable(!isPrecise && !needsInk && UserLevel() >= levelAdministrator);
  calibration.SetStateEx(source != PmuCalibrationSource::none,
                         source == PmuCalibrationSource::parameters ? lampBlue : lampGreen, /*blink=*/false);
}

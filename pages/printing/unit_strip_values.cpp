// This file fills the buttons of the unit strip. Most functions here don't look whether the machine has the
// unit, because calls for a button that the page does not have do nothing.
#include <fmt/format.h>

#include <array>

#include "machine/plotter.h"
#include "model/machine_model.h"
#include "model/words/job_state.h"
#include "model/words/machine_state.h"
#include "pages/frame/efw_panel_api.h"
#include "pages/printing/unit_strip.h"

namespace {

/// The small buttons that show the value of a setting, in % or °C.
constexpr struct {
  ControlId id;
  ParmHandle setting;
  const char* format;
} settings[] = {
    {ID_IR_POWER_BUTTON, "Settings.Belt.IRpower", "{}%"},
    {ID_DRYER_POWER_BUTTON, "Settings.Belt.DryerPower", "{}%"},
    {ID_DRYER_TEMPERATURE_BUTTON, "Settings.Belt.DryerTemperature", "{}°"},
    {ID_WASHER_WATER_FLOW_BUTTON, "Settings.Washer.WaterFlow", "{}%"},
    {ID_STATIC_BARS_POWER_BUTTON, "Status.ElectrostaticBars.Power", "{}%"},
    {ID_EXTRACTION_COMPENSATION_BUTTON, "Settings.Belt.ExtractionCompensation", "{:+}%"},
    {ID_BELT_HEATER_POWER_BUTTON, "Settings.Belt.HeaterPower", "{}°"},
};

/// Writes the widget's text in blue when its unit is too cold, in red when it is too hot, and else in black.
void ShowWarmth(TWFwidget& widget, bool isCold, bool isHot = false) {
  widget.SetTextColor(isHot ? 255 : 0, 0, isCold ? 255 : 0);
}

/// Shows a heated unit: the caption with the measured temperature on the unit's button `unit`. The small
/// button `setting`, which shows the set point, tells by its colour whether the unit is too cold or too hot.
/// All temperatures are in °C.
void ShowHeater(TWFwidget& unit, const char* caption, TWFwidget& setting, double temperature, int setPoint) {
  constexpr int coldBelow = 2, hotAbove = 10;  // °C below and above the set point
  unit.ShowText(fmt::format("{} {:.1f}°", caption, temperature));
  const bool isCold = temperature < setPoint - coldBelow;
  const bool isHot = temperature > setPoint + hotAbove;
  ShowWarmth(setting, isCold, isHot);
}

/// Shows the text and no icon when `isText` is true, and otherwise the icon and no text.
void ShowTextOrIcon(TWFwidget& widget, bool isText, const std::string& text, const char* icon) {
  widget.SetIcon(isText ? "" : icon, /*blink=*/false);
  widget.ShowText(isText ? text : "");
}

void ShowVacuum(OperatorPage& pane) {
  const int levels = ThePlotter->vacuum.levels;
  if (levels == 0) return;  // the vacuum of this machine can only be switched on and off
  const int level = Parm("Settings.VacuumPlate.Power").GetInt();  // 0 is the lowest level
  pane.GetWidget(ID_VACUUM_PLATE_POWER_BUTTON).ShowText(fmt::format("{}%", (level + 1) * 100 / levels));
}

void ShowWidener(OperatorPage& pane) {
  ShowTextOrIcon(pane.GetWidget(ID_STATIC_BAR_WIDENER_GRIP), Parm("Motion.EL.WithGrip").IsOn(),
                 fmt::format("{}%", Parm("Motion.EL.TensionSetpoint").GetInt()), "Icon_No_Grip");
}

/// Shows the heater of the pressure roll. On the VXK family the set point is a temperature in °C, or 0 for
/// off. On all other machines the heater is only on or off, and the set point is 1 or 0.
void ShowRollHeater(OperatorPage& pane) {
  TWFwidget& heater = pane.GetWidget(ID_PRESSURE_ROLL_HEATER);
  const int setPoint = Parm("Status.PressureRollTemperatureSetpoint").GetInt();
  if (!ModelIs(models::vxkFamily))
    return heater.SetIcon(setPoint != 0 ? "Icon_Warm" : "Icon_Cold", /*blink=*/false);
  ShowTextOrIcon(heater, setPoint != 0, fmt::format(" {}°", setPoint), "Icon_Cold");
  ShowHeater(pane.GetWidget(ID_PRESSURE_ROLL), "<Pressure roll>", heater,
             Plotter.introduction.temperature / 10.0, setPoint);  // the word counts in 0.1 °C
}

/// Shows by an icon which mode the operator has selected for the moving roll: whether it stands, swings to
/// and fro or follows the belt. For a roll that swings, also shows its speed.
void ShowRollMode(OperatorPage& pane) {
  // In the order of the modes' numbers.
  constexpr std::array icons = {"Icon_Roll_Stop", "Icon_Roll_Pendulum", "Icon_Roll_Auto"};
  constexpr std::size_t pendulum = 1;
  const std::size_t mode = Plotter.introduction.mode;
  if (!Parm("Options.EnableMovingRoll").IsOn() || mode >= icons.size()) return;
  TWFwidget& button = pane.GetWidget(ID_PRESSURE_ROLL_MODE);
  button.SetIcon(icons[mode], /*blink=*/false);
  const int speed = Parm("Motion.PressureRoll.PendulumSpeed").GetInt();
  button.ShowText(mode == pendulum ? fmt::format("{} %", speed) : "");
}

void ShowBeltHeater(OperatorPage& pane) {
  if (!ModelIs(models::vxkFamily)) return;
  // On this family the setting "HeaterPower" is a temperature in °C, in spite of its name.
  ShowHeater(pane.GetWidget(ID_BELT_HEATER), "<Heater>", pane.GetWidget(ID_BELT_HEATER_POWER_BUTTON),
             ThePlotter->beltHeater.temperature / 10.0, Parm("Settings.Belt.HeaterPower").GetInt());
}

void ShowDryerTemperature(OperatorPage& pane) {
  constexpr double coldBelow = 0.8;  // °C below the set point
  const double temperature = ThePlotter->dryer.temperature.GetValue();
  pane.GetWidget(ID_DRYER).ShowText(fmt::format("<Dryer>: {:.1f}°", temperature));
  ShowWarmth(pane.GetWidget(ID_DRYER_TEMPERATURE_BUTTON),
             temperature < Parm("Settings.Belt.DryerTemperature").GetInt() - coldBelow);
}

/// Decides whether the operator has to hold the button for 3 seconds to switch its unit off.
void RequireHold(TWFwidget& widget, bool isRequired) {
  widget.ModifyStyle(isRequired ? UI_HOLD_TO_CLEAR : 0, UI_HOLD_TO_CLEAR);
}

/// Shows what a dryer with a program of its own reports: the temperatures of its four zones, and whether it
/// is on. While the dryer reports a fault, its button shows a warning sign instead.
void ShowDryerProgram(OperatorPage& pane) {
  constexpr int zones = 4;
  const DryerProgramWords& dryer = ThePlotter->dryerProgram;
  const bool hasFault = dryer.Fault.Value();
  for (int zone = 0; zone < zones; ++zone) {
    TWFwidget& field = pane.GetWidget(ID_DRYER_TEMPERATURE_1 + zone);
    const int tenths = dryer.Temp[zone].Value();  // 0.1 °C
    // The zones come in pairs. When the first zone of a pair reads 0, the dryer does not have this pair, and
    // both fields are hidden.
    field.Show(!hasFault && dryer.Temp[zone - zone % 2].Value() != 0);
    field.Enable(false);  // the field only shows a value, and can't be touched
    field.ShowText(tenths != 0 ? fmt::format("{:3}°", tenths / 10) : "");
    ShowWarmth(field, tenths / 10 < dryer.TempSetPoint[zone].Value());
  }
  pane.GetWidget(ID_CALORX_SHOW_PANEL).SetIcon(hasFault ? "Icon_Warning" : "", /*blink=*/false);
  if (hasFault) return;
  TWFwidget& power = pane.GetWidget(ID_DRYER_POWER_CONTROL);
  power.SetState(dryer.Power.Value() != 0);
  // Only switching the dryer off shall need a hold. The panel knows from a button's parameter whether the
  // button is on, but this button has no parameter. So the hold is required only while the dryer is on.
  RequireHold(power, dryer.Power.Value() != 0);
}

/// Returns true when the operator may switch the washer now. He can't in glue application mode. During a job
/// he can't switch the washer off, unless the machine's options allow that.
bool MaySwitchWasher() {
  const bool isNeeded = JobRuns() && Parm("Status.Washer").IsOn();
  return !GlueApplicationMode && (!isNeeded || Parm("Options.AllowDisableWasherWhilePrinting").IsOn());
}

}  // namespace

void EnterUnitStrip(OperatorPage& pane) {
  if (GlueApplicationMode) {
    // The belt is being coated with glue, so neither the pressure roll nor the washer may touch it. The roll
    // follows its parameter by itself, and the washer only after the command ID_WASHER.
    Parm("PressureRoll").SetInt(0);
    Parm("Status.Washer").SetInt(0);
    EfwPanelApi::GiveCommand(ID_WASHER);
  }
  pane.GetWidget(ID_PRESSURE_ROLL_HEATER).SetMargins(0, 0);  // its text may use the whole width

  // During a job a short touch must not switch these units off, because that would spoil the print. It is
  // enough to decide that here, because when a job begins or ends, this page is displayed anew or another
  // page takes its place.
  for (const int id : {ID_WASHER, ID_PRESSURE_ROLL, ID_STATIC_BARS, ID_STATIC_BAR_EL_SELVEDGES}) {
    RequireHold(pane.GetWidget(id), JobRuns());
  }
  RequireHold(pane.GetWidget(ID_WIDENER), JobRuns() && WidenerHasGrip());
}

void RefreshUnitStrip(OperatorPage& pane) {
  for (const auto& [id, setting, format] : settings) {
    pane.GetWidget(id).ShowText(fmt::format(fmt::runtime(format), Parm(setting).GetInt()));
  }
  pane.Enable(MaySwitchWasher(), {ID_WASHER});
  pane.Enable(EfwPanelApi::IsPressureRollUsable(), {ID_PRESSURE_ROLL});
  ShowVacuum(pane);
  ShowWidener(pane);
  ShowRollHeater(pane);
  ShowRollMode(pane);
  ShowBeltHeater(pane);
  if (MODEL_GetOption() == dryerTemperatureControlled) ShowDryerTemperature(pane);
  if (MODEL_GetOption() == dryerProgram) ShowDryerProgram(pane);
}

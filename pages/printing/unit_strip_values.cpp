// What the buttons of the unit strip show. Those of a unit that the machine lacks ignore it.
#include <fmt/format.h>

#include <array>

#include "machine/plotter.h"
#include "model/machine_model.h"
#include "model/words/job_state.h"
#include "model/words/machine_state.h"
#include "pages/frame/efw_panel_api.h"
#include "pages/printing/unit_strip.h"

namespace {

/// The small buttons that show a setting as it is.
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

/// Blue when it is too cold, red when it is too hot.
void ShowWarmth(TWFwidget& widget, bool isCold, bool isHot = false) {
  widget.SetTextColor(isHot ? 255 : 0, 0, isCold ? 255 : 0);
}

/// Of the pressure roll and the belt: the temperature on the unit's button, and how it compares on the small.
void ShowHeater(TWFwidget& unit, const char* caption, TWFwidget& setting, double temperature, int setPoint) {
  constexpr int coldBelow = 2, hotAbove = 10;
  unit.ShowText(fmt::format("{} {:.1f}°", caption, temperature));
  ShowWarmth(setting, temperature<setPoint - coldBelow, temperature> setPoint + hotAbove);
}

/// The one or the other.
void ShowTextOrIcon(TWFwidget& widget, bool isText, const std::string& text, const char* icon) {
  widget.SetIcon(isText ? "" : icon, false);
  widget.ShowText(isText ? text : "");
}

void ShowVacuum(OperatorPage& pane) {
  const int levels = ThePlotter->vacuum.levels;
  if (levels == 0) return;
  const int level = Parm("Settings.VacuumPlate.Power").GetInt();
  pane.GetWidget(ID_VACUUM_PLATE_POWER_BUTTON).ShowText(fmt::format("{}%", (level + 1) * 100 / levels));
}

void ShowWidener(OperatorPage& pane) {
  ShowTextOrIcon(pane.GetWidget(ID_STATIC_BAR_WIDENER_GRIP), Parm("Motion.EL.WithGrip").IsOn(),
                 fmt::format("{}%", Parm("Motion.EL.TensionSetpoint").GetInt()), "Icon_No_Grip");
}

void ShowRollHeater(OperatorPage& pane) {
  TWFwidget& heater = pane.GetWidget(ID_PRESSURE_ROLL_HEATER);
  const int setPoint = Parm("Status.PressureRollTemperatureSetpoint").GetInt();
  if (!ModelIs(models::vxkFamily)) return heater.SetIcon(setPoint != 0 ? "Icon_Warm" : "Icon_Cold", false);
  ShowTextOrIcon(heater, setPoint != 0, fmt::format(" {}°", setPoint), "Icon_Cold");
  ShowHeater(pane.GetWidget(ID_PRESSURE_ROLL), "<Pressure roll>", heater,
             Plotter.introduction.temperature / 10.0, setPoint);
}

void ShowRollMode(OperatorPage& pane) {
  constexpr std::array icons = {"Icon_Roll_Stop", "Icon_Roll_Pendulum", "Icon_Roll_Auto"};
  constexpr std::size_t pendulum = 1;
  const std::size_t mode = Plotter.introduction.mode;
  if (!Parm("Options.EnableMovingRoll").IsOn() || mode >= icons.size()) return;
  TWFwidget& button = pane.GetWidget(ID_PRESSURE_ROLL_MODE);
  button.SetIcon(icons[mode], false);
  const int speed = Parm("Motion.PressureRoll.PendulumSpeed").GetInt();
  button.ShowText(mode == pendulum ? fmt::format("{} %", speed) : "");
}

void ShowBeltHeater(OperatorPage& pane) {
  if (!ModelIs(models::vxkFamily)) return;
  ShowHeater(pane.GetWidget(ID_BELT_HEATER), "<Heater>", pane.GetWidget(ID_BELT_HEATER_POWER_BUTTON),
             ThePlotter->beltHeater.temperature / 10.0, Parm("Settings.Belt.HeaterPower").GetInt());
}

void ShowDryerTemperature(OperatorPage& pane) {
  constexpr double coldBelow = 0.8;
  const double temperature = ThePlotter->dryer.temperature.GetValue();
  pane.GetWidget(ID_DRYER).ShowText(fmt::format("<Dryer>: {:.1f}°", temperature));
  ShowWarmth(pane.GetWidget(ID_DRYER_TEMPERATURE_BUTTON),
             temperature < Parm("Settings.Belt.DryerTemperature").GetInt() - coldBelow);
}

void RequireHold(TWFwidget& widget, bool isRequired) {
  widget.ModifyStyle(isRequired ? UI_HOLD_TO_CLEAR : 0, UI_HOLD_TO_CLEAR);
}

void ShowDryerProgram(OperatorPage& pane) {
  constexpr int zones = 4;
  const DryerProgramWords& dryer = ThePlotter->dryerProgram;
  const bool hasFault = dryer.Fault.Value();
  for (int zone = 0; zone < zones; ++zone) {
    TWFwidget& field = pane.GetWidget(ID_DRYER_TEMPERATURE_1 + zone);
    const int tenths = dryer.Temp[zone].Value();
    // They come in pairs, of which the first tells whether the dryer has them.
    field.Show(!hasFault && dryer.Temp[zone - zone % 2].Value() != 0);
    field.Enable(false);
    field.ShowText(tenths != 0 ? fmt::format("{:3}°", tenths / 10) : "");
    ShowWarmth(field, tenths / 10 < dryer.TempSetPoint[zone].Value());
  }
  pane.GetWidget(ID_CALORX_SHOW_PANEL).SetIcon(hasFault ? "Icon_Warning" : "", false);
  if (hasFault) return;
  TWFwidget& power = pane.GetWidget(ID_DRYER_POWER_CONTROL);
  power.SetState(dryer.Power.Value() != 0);
  RequireHold(power, dryer.Power.Value() != 0);
}

bool MaySwitchWasher() {
  const bool isNeeded = JobRuns() && Parm("Status.Washer").IsOn();
  return !GlueApplicationMode && (!isNeeded || Parm("Options.AllowDisableWasherWhilePrinting").IsOn());
}

}  // namespace

void EnterUnitStrip(OperatorPage& pane) {
  if (GlueApplicationMode) {
    Parm("PressureRoll").SetInt(0);
    Parm("Status.Washer").SetInt(0);
    EfwPanelApi::GiveCommand(ID_WASHER);
  }
  pane.GetWidget(ID_PRESSURE_ROLL_HEATER).SetMargins(0, 0);

  // A slip of the finger must not spoil a job.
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

// The units beside the belt: their buttons on the operating pages, and their keys on the machine.
#include <fmt/format.h>

#include "frameworklib/core/mandate.h"
#include "machine/commands/apply.h"
#include "machine/commands/service.h"
#include "machine/commands/status.h"
#include "machine/plotter.h"
#include "model/machine_model.h"
#include "model/words/job_state.h"
#include "model/words/shared_variables.h"
#include "pages/frame/efw_panel_api.h"
#include "pages/frame/panel_commands.h"
#include "pages/kit/operator_page.h"

namespace {

constexpr int antiFoamRunMs = 5000;
constexpr double feedingCompensationStep = 0.01;

void ApplySettings() {
  CTRL_ApplyMotionParameters(true);
  ThePanel->RefreshPages(false);
}

/// The button has toggled the unit's parameter already.
void SwitchUnit(OutputCode output, ParmHandle status) {
  CTRL_SetOutput(output, Parm(status).GetInt());
  ApplySettings();
}

/// The numbers of a list under a unit's small button, each followed by its unit.
struct Steps {
  int first, last, step;
  const char* unit = "%";
};
constexpr Steps percentages = {10, 100, 10};
constexpr Steps temperatures = {20, 60, 5, "°"};

/// `zero`: the text of a further choice before all others, which gives 0.
std::optional<int> AskNumber(int button, std::string_view title, Steps steps, const char* zero = nullptr,
                             TWFatStop atStop = TWFatStop::stays) {
  std::vector<int> numbers;
  std::vector<std::string> texts;
  if (zero) {
    numbers.push_back(0);
    texts.emplace_back(zero);
  }
  for (int number = steps.first; number <= steps.last; number += steps.step) {
    numbers.push_back(number);
    texts.push_back(fmt::format("{}{}{}", steps.first < 0 && number > 0 ? "+" : "", number, steps.unit));
  }
  const auto chosen = EfwPanelApi::AskChoice(title, texts, button, atStop);
  return chosen ? std::optional(numbers[*chosen]) : std::nullopt;
}

void Store(ParmHandle setting, std::optional<int> value) {
  if (!value) return;
  Parm(setting).SetInt(*value);
  ApplySettings();
}

CommandHandler Chooses(ParmHandle setting, const char* title, Steps steps = percentages) {
  return [=](CommandCall call) { Store(setting, AskNumber(call.id, title, steps)); };
}

void ChooseVacuumLevel(CommandCall call) {
  const int levels = ThePlotter->vacuum.levels;
  std::vector<std::string> texts;
  for (int level = 0; level < levels; ++level)
    texts.push_back(fmt::format("{}%", (level + 1) * 100 / levels));
  const auto chosen = EfwPanelApi::AskChoice("<Vacuum>", texts, call.id);
  if (chosen) Store("Settings.VacuumPlate.Power", static_cast<int>(*chosen));
}

void EditDryerTemperature() {
  if (ThePanel->ShowKeyboard("<Heater temperature>", Parm("Settings.Belt.DryerTemperature"), false))
    ApplySettings();
}

void ChooseGrip(CommandCall call) {
  // A roll that is down is pulled to that tension at once.
  const auto tension = AskNumber(call.id, "<Widener>", percentages, "<Off>", TWFatStop::closes);
  if (!tension) return;
  if (*tension != 0) Parm("Motion.EL.TensionSetpoint").SetInt(*tension);
  Store("Motion.EL.WithGrip", *tension != 0);
}

void SetRollHeater(CommandCall call) {
  constexpr ParmHandle setPoint = "Status.PressureRollTemperatureSetpoint";
  // That of a legacy machine is on or off.
  if (!ModelIs(models::vxkFamily)) return Store(setPoint, !Parm(setPoint).IsOn());
  Store(setPoint, AskNumber(call.id, "<Pressure roll>", temperatures, "<Off>"));
}

void ChooseRollMode(CommandCall call) {
  // There a selector on the machine chooses the mode.
  if (ModelIs(models::vxkFamily)) {
    return Store("Motion.PressureRoll.PendulumSpeed", AskNumber(call.id, "<Roll speed>", percentages));
  }
  const auto mode = EfwPanelApi::AskChoice("<Pressure roll>", {"<Stop>", "<Pendulum>", "<Automatic>"},
                                           call.id, TWFatStop::closes);
  if (!mode) return;
  Plotter.introduction.mode = static_cast<std::uint8_t>(*mode);
  ApplySettings();
}

void FollowRollSelector() {
  Plotter.introduction.mode = (Plotter.buttons.rollPendulum != 0) + 2 * (Plotter.buttons.rollAuto != 0);
}

void SwitchRollByKey() {
  TWFparm& roll = Parm("PressureRoll");
  const bool isHeldUp = Plotter.introduction.holdUp && roll.IsOn();
  if ((isHeldUp || !roll.IsOn()) && !TWFmandate::Current().Holds()) return;
  if (isHeldUp) {
    Plotter.introduction.lowerRequest = 1;
  } else {
    roll.SetInt(!roll.IsOn() && !GlueApplicationMode);
  }
  ThePanel->Widget(ID_PRESSURE_ROLL).RefreshValue();
}

void ShowDryerPower() {
  ThePanel->Widget(ID_DRYER_POWER_CONTROL).SetState(ThePlotter->dryerProgram.Power.Value() != 0);
}

void ResetMediaCounter() {
  if (EfwPanelApi::AskYesNo("<Reset counter ?>")) CTRL_ResetMediaCounter();
}

void StepFeedingCompensation(double step) {
  TWFparm& compensation = Parm("FeedingCompensation");
  compensation.SetDouble(compensation.GetDouble() + step, true);
  ThePanel->Widget(ID_FEEDING_COMP).RefreshValue();
}

}  // namespace

bool RunUnitCommand(const TWFcommand& command) {
  using enum TWFwork;
  const CommandTable table = {
      {ID_WIDENER, atOnce, [] { SwitchUnit(OutputCode::widener, "Status.Widener"); }},
      {ID_EXTRACTION, atOnce, [] { SwitchUnit(OutputCode::extraction, "Status.Extraction"); }},
      {ID_DRYER, atOnce, [] { SwitchUnit(OutputCode::dryer, "Status.Dryer"); }},
      {ID_BELT_HEATER, atOnce, [] { SwitchUnit(OutputCode::beltHeater, "Status.BeltHeater"); }},
      {ID_VACUUM, atOnce, [] { SwitchUnit(OutputCode::vacuum, "Status.Vacuum"); }},
      {ID_IR_MODULE, atOnce, [] { SwitchUnit(OutputCode::irLamps, "Status.IR"); }},

      {ID_STATIC_BARS_POWER_BUTTON, atOnce, Chooses("Status.ElectrostaticBars.Power", "<Static bars>")},
      {ID_EXTRACTION_COMPENSATION_BUTTON, atOnce,
       Chooses("Settings.Belt.ExtractionCompensation", "<Extraction>", {-25, 25, 5})},
      {ID_DRYER_POWER_BUTTON, atOnce, Chooses("Settings.Belt.DryerPower", "<Dryer>")},
      {ID_BELT_HEATER_POWER_BUTTON, atOnce, Chooses("Settings.Belt.HeaterPower", "<Heater>", temperatures)},
      {ID_WASHER_WATER_FLOW_BUTTON, atOnce, Chooses("Settings.Washer.WaterFlow", "<Washer>")},
      {ID_IR_POWER_BUTTON, atOnce, Chooses("Settings.Belt.IRpower", "<IR Lamps>")},
      {ID_VACUUM_PLATE_POWER_BUTTON, atOnce, ChooseVacuumLevel},
      {ID_DRYER_TEMPERATURE_BUTTON, atOnce, EditDryerTemperature},
      {ID_STATIC_BAR_WIDENER_GRIP, atOnce, ChooseGrip},
      {ID_DRYER_POWER_CONTROL, atOnce, ShowDryerPower},

      {ID_PRESSURE_ROLL_HEATER, atOnce, SetRollHeater},
      {ID_PRESSURE_ROLL_MODE, atOnce, ChooseRollMode},
      {keyIntroductionMode, atOnce, FollowRollSelector},
      {keyPressureRoll, atOnce, SwitchRollByKey},

      {ID_WASHER, atOnce, CTRL_FollowWasherSwitch},
      {ID_ANTIFOAM, atOnce, [] { Plotter.washer.antiFoamPulse = antiFoamRunMs; }},

      {ID_MEDIA_COUNTER, atOnce, ResetMediaCounter},
      {ID_MEDIA_COMP_MORE, atOnce, [] { StepFeedingCompensation(feedingCompensationStep); }},
      {ID_MEDIA_COMP_LESS, atOnce, [] { StepFeedingCompensation(-feedingCompensationStep); }},
  };
  return RunCommandTable(command, table);
}

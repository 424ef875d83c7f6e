// The commands of the units along the belt. They come from the buttons of the operating pages and from the
// machine's keys.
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

/// How long the washer's anti-foam pump runs for one touch of its button.
constexpr int antiFoamRunMs = 5000;
constexpr double feedingCompensationStep = 0.01;  ///< mm for each 300 mm of an advance

/// Carries the new settings into the machine, also into a legacy motion unit, and shows them.
void ApplySettings() {
  CTRL_ApplyMotionParameters(/*updateUnit=*/true);
  ThePanel->RefreshPages(/*timerTick=*/false);
}

/// Switches a unit's output as the parameter `status` says, which the unit's button has already changed.
void SwitchUnit(OutputCode output, ParmHandle status) {
  CTRL_SetOutput(output, Parm(status).GetInt());
  ApplySettings();
}

/// The numbers that a list offers: from `first` to `last` in steps of `step`. Each is shown with `unit`
/// behind it.
struct Steps {
  int first, last, step;
  const char* unit = "%";
};
constexpr Steps percentages = {10, 100, 10};
constexpr Steps temperatures = {20, 60, 5, "°"};

/// Lets the operator choose a number from a list, which opens at the control `button`. Returns nothing when
/// the list was closed without a choice. `zero` is the text of a further choice before all others, which
/// stands for 0. `atStop` tells whether a stop of the machine closes the list.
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
    // In a list with negative numbers the positive ones get their sign too.
    texts.push_back(fmt::format("{}{}{}", steps.first < 0 && number > 0 ? "+" : "", number, steps.unit));
  }
  const auto chosen = EfwPanelApi::AskChoice(title, texts, button, atStop);
  return chosen ? std::optional(numbers[*chosen]) : std::nullopt;
}

/// Stores the value and applies it. Does nothing without a value, as when the operator has chosen none.
void Store(ParmHandle setting, std::optional<int> value) {
  if (!value) return;
  Parm(setting).SetInt(*value);
  ApplySettings();
}

/// Returns a handler that lets the operator choose a number for the setting, and stores his choice.
CommandHandler Chooses(ParmHandle setting, const char* title, Steps steps = percentages) {
  return [=](CommandCall call) { Store(setting, AskNumber(call.id, title, steps)); };
}

/// Lets the operator choose the vacuum. The vacuum plate has only a few levels: the list shows them in
/// percent, and the setting holds the level's number from 0.
void ChooseVacuumLevel(CommandCall call) {
  const int levels = ThePlotter->vacuum.levels;
  std::vector<std::string> texts;
  for (int level = 0; level < levels; ++level)
    texts.push_back(fmt::format("{}%", (level + 1) * 100 / levels));
  const auto chosen = EfwPanelApi::AskChoice("<Vacuum>", texts, call.id);
  if (chosen) Store("Settings.VacuumPlate.Power", static_cast<int>(*chosen));
}

void EditDryerTemperature() {
  if (ThePanel->ShowKeyboard("<Heater temperature>", Parm("Settings.Belt.DryerTemperature"),
                             /*password=*/false))
    ApplySettings();
}

/// Lets the operator choose the tension to which the widener pulls the media. With "<Off>" the widener does
/// not control the tension.
void ChooseGrip(CommandCall call) {
  // While the pressure roll is down, a new tension takes effect at once and can start the widener's motor. So
  // the list closes at a stop.
  const auto tension = AskNumber(call.id, "<Widener>", percentages, "<Off>", TWFatStop::closes);
  if (!tension) return;
  if (*tension != 0) Parm("Motion.EL.TensionSetpoint").SetInt(*tension);
  Store("Motion.EL.WithGrip", *tension != 0);
}

/// Lets the operator choose the temperature of the pressure roll, in °C.
void SetRollHeater(CommandCall call) {
  constexpr ParmHandle setPoint = "Status.PressureRollTemperatureSetpoint";
  // Only the VXK family controls the temperature. On all other machines the button switches the heater on and
  // off.
  if (!ModelIs(models::vxkFamily)) return Store(setPoint, !Parm(setPoint).IsOn());
  Store(setPoint, AskNumber(call.id, "<Pressure roll>", temperatures, "<Off>"));
}

/// Lets the operator choose whether the moving roll stands, swings to and fro or follows the belt.
void ChooseRollMode(CommandCall call) {
  // On the VXK family a selector on the machine chooses the mode. There the button sets the speed at which
  // the roll swings to and fro.
  if (ModelIs(models::vxkFamily)) {
    return Store("Motion.PressureRoll.PendulumSpeed", AskNumber(call.id, "<Roll speed>", percentages));
  }
  // The list closes at a stop, because the roll can begin to swing as soon as "<Pendulum>" is chosen.
  const auto mode = EfwPanelApi::AskChoice("<Pressure roll>", {"<Stop>", "<Pendulum>", "<Automatic>"},
                                           call.id, TWFatStop::closes);
  if (!mode) return;
  Plotter.introduction.mode = static_cast<std::uint8_t>(*mode);
  // On a legacy machine a stop may have ended the mode "<Pendulum>". That mode would come back when the roll
  // is next lowered, but now the operator's new choice counts.
  Plotter.introduction.pendulumIsEnded = 0;
  ApplySettings();
}

/// Takes the mode of the moving roll from the selector on the machine: 0 off, 1 pendulum, 2 automatic.
void FollowRollSelector() {
  Plotter.introduction.mode = (Plotter.buttons.rollPendulum != 0) + 2 * (Plotter.buttons.rollAuto != 0);
}

/// Answers the machine's key for the pressure roll, which switches the roll on and off. But a roll that is on
/// can have gone up by itself, for example in an emergency. The key then leaves the roll switched on, and
/// lowers it again.
void SwitchRollByKey() {
  TWFparm& roll = Parm("PressureRoll");
  const bool isHeldUp = Plotter.introduction.holdUp && roll.IsOn();
  const bool goesDown = isHeldUp || !roll.IsOn();
  // To lower the roll is a motion, which a stop forbids. To raise it is always allowed.
  if (goesDown && !TWFmandate::Current().Holds()) return;
  if (isHeldUp) {
    Plotter.introduction.lowerRequest = 1;
  } else {
    // While the belt is coated with glue, the roll stays off.
    roll.SetInt(!roll.IsOn() && !GlueApplicationMode);
  }
  ThePanel->Widget(ID_PRESSURE_ROLL).RefreshValue();
}

/// Answers the dryer's power button, which then shows whether the dryer is on. The dryer has a program of its
/// own, which is told of the touch as well and switches the dryer.
void ShowDryerPower() {
  ThePanel->Widget(ID_DRYER_POWER_CONTROL).SetState(ThePlotter->dryerProgram.Power.Value() != 0);
}

void ResetMediaCounter() {
  if (EfwPanelApi::AskYesNo("<Reset counter ?>")) CTRL_ResetMediaCounter();
}

/// Changes the feeding compensation of the media profile by `step`.
void StepFeedingCompensation(double step) {
  TWFparm& compensation = Parm("FeedingCompensation");
  compensation.SetDouble(compensation.GetDouble() + step, /*notify=*/true);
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
      // Only the VXK family has this button. There the setting is a temperature, in spite of its name.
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

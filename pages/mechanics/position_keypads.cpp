#include "pages/mechanics/position_keypads.h"

#include <fmt/format.h>

#include "machine/commands/commands.h"
#include "machine/commands/service.h"
#include "machine/commands/status.h"
#include "machine/commands/stops.h"
#include "machine/measures.h"
#include "machine/plotter.h"
#include "pages/frame/jog_cross.h"

namespace {

// The names of the keypads' pages.
constexpr const char* xKeypad = "X_Encoder_Keyboard";
constexpr const char* zKeypad = "Z_Encoder_Keyboard";
constexpr const char* sKeypad = "S_Encoder_Keyboard";
constexpr const char* wiperKeypad = "Wiper_Encoder_Keyboard";
constexpr const char* abortKeypad = "FoldSensor_Abort_Keyboard";
constexpr const char* pauseKeypad = "FoldSensor_Pause_Keyboard";

/// The parameters that hold a position, each with the keypad that helps to type it.
constexpr struct {
  ParmHandle parameter;
  const char* keypad;
} positions[] = {
    {"Motion.Carriage.MinPulsesLimit", xKeypad},
    {"Motion.Carriage.MaxPulsesLimit", xKeypad},
    {"Motion.Carriage.PrintingPosition", xKeypad},
    {"Motion.Carriage.CappingPosition", xKeypad},
    {"Motion.Carriage.WipingPosition", xKeypad},
    {"Motion.Carriage.MaintenancePosition", xKeypad},
    {"Motion.CarriageHeight.Offset", zKeypad},
    {"Motion.Carriage.CappingPositionZ", zKeypad},
    {"Motion.Carriage.WipingPositionZ", zKeypad},
    {"Motion.CarriageHeight.MinPulsesLimit", zKeypad},
    {"Motion.CarriageHeight.MaxPulsesLimit", zKeypad},
    {"Motion.PressureRoll.StartMargin", sKeypad},
    {"Motion.PressureRoll.StopMargin", sKeypad},
    {"Motion.PressureRoll.MinRange", sKeypad},
    {"Motion.PressureRoll.MaxRange", sKeypad},
    {"Motion.Wiper.StartPos", wiperKeypad},
    {"Motion.Wiper.EndPos", wiperKeypad},
    {"Motion.Wiper.DownPos", wiperKeypad},
    // Each of the two parameters has the other one's name: the abort sensor's offset is called "Pause".
    {"Motion.Belt.FoldSensorPauseOffset", abortKeypad},
    {"Motion.Belt.FoldSensorAbortOffset", pauseKeypad},
};

// The styles of a button that moves an axis by one step, and of one that jogs the axis while it is held.
constexpr std::uint32_t step = UI_BUTTON | UI_ICON_RIGHT, jog = step | UI_MOMENTARY;

/// Returns the machine's status with this code. The code is no argument, because a keypad calls its function
/// without arguments.
template <StatusCode code>
std::int32_t Status() {
  return CTRL_GetStatus(code);
}

/// Moves the heads up by `mm`, or down when `mm` is negative, and waits until they are there.
void StepHeight(double mm) {
  // The command does not compare the new height with those of the wiper and the belt. The comparison would
  // use the stored heights of both, and the operator may be using this keypad to correct one of them.
  constexpr bool unchecked = true;
  CTRL_Execute(CMD_Z_POSITION | commandWait, Status<StatusCode::zPosition>() + ZCounts(mm), moveAbsolute,
               unchecked);
}

std::int32_t WiperPosition() {
  return ThePlotter->WiperEncoderPosition;
}

/// Turns the wiper back by five steps. The wiper goes back by eight steps and then forward by three. So it
/// arrives in the same direction as after a step forward.
void StepWiperBack() {
  constexpr int speed = 200;  // in the unit of the wiper's drive
  CTRL_StepWiper(-8, speed);
  CTRL_StepWiper(3, speed);
}

}  // namespace

void AttachPositionKeypads() {
  for (const auto& [parameter, keypad] : positions) Parm(parameter).SetPage(keypad);
}

void PositionKeypad::Declare(PageBuilder& page) {
  page.Add(ID_CURRENT_VALUE, "Current position", UI_BUTTON | UI_LEFT | UI_FONT_MEDIUM, {0, 9, 3, 1});
}

void PositionKeypad::Refresh(bool /*timerTick*/) {
  GetWidget(ID_CURRENT_VALUE).ShowText(fmt::format("  Current position: {}", position_()));
}

bool PositionKeypad::OnCommand(const TWFcommand& command) {
  return RunCommand(command, {{ID_CURRENT_VALUE, atOnce, [this] { Window().SetParmValue(position_()); }}});
}

UI_PAGE_S_Encoder_Keyboard::UI_PAGE_S_Encoder_Keyboard()
    : PositionKeypad(sKeypad, Status<StatusCode::movingRollPosition>) {}

UI_PAGE_FoldSensor_Abort_Keyboard::UI_PAGE_FoldSensor_Abort_Keyboard()
    : PositionKeypad(abortKeypad, Status<StatusCode::foldAbortValue>) {}

UI_PAGE_FoldSensor_Pause_Keyboard::UI_PAGE_FoldSensor_Pause_Keyboard()
    : PositionKeypad(pauseKeypad, Status<StatusCode::foldPauseValue>) {}

// The keypad of the carriage

UI_PAGE_X_Encoder_Keyboard::UI_PAGE_X_Encoder_Keyboard()
    : PositionKeypad(xKeypad, Status<StatusCode::xPosition>) {}

void UI_PAGE_X_Encoder_Keyboard::Declare(PageBuilder& page) {
  PositionKeypad::Declare(page);
  page.Add(ID_LEFT_MP, Icon("Arrow_left"), UI_BUTTON | UI_MOMENTARY, {6, 9, 1, 1});
  page.Add(ID_RIGHT_MP, Icon("Arrow_right"), UI_BUTTON | UI_MOMENTARY, {7, 9, 1, 1});
}

bool UI_PAGE_X_Encoder_Keyboard::OnCommand(const TWFcommand& command) {
  const CommandTable table = {
      {ID_LEFT_MP, held, [](CommandCall call) { JogCarriage(jogLeft, call.pressed); }},
      {ID_RIGHT_MP, held, [](CommandCall call) { JogCarriage(jogRight, call.pressed); }},
  };
  return RunCommand(command, table) || PositionKeypad::OnCommand(command);
}

// The keypad of the heads' height

UI_PAGE_Z_Encoder_Keyboard::UI_PAGE_Z_Encoder_Keyboard()
    : PositionKeypad(zKeypad, Status<StatusCode::zPosition>) {}

void UI_PAGE_Z_Encoder_Keyboard::Declare(PageBuilder& page) {
  PositionKeypad::Declare(page);
  page.Add(ID_HEADS_UP_01, {"+0.1", "Icon_Heads_up"}, step, {7, 6, 1, 1});
  page.Add(ID_HEADS_UP, {"Jog", "Icon_Heads_up"}, jog, {7, 7, 1, 1});
  page.Add(ID_HEADS_DOWN, {"Jog", "Icon_Heads_down"}, jog, {7, 8, 1, 1});
  page.Add(ID_HEADS_DOWN_01, {"-0.1", "Icon_Heads_down"}, step, {7, 9, 1, 1});
}

bool UI_PAGE_Z_Encoder_Keyboard::OnCommand(const TWFcommand& command) {
  const CommandTable table = {
      {ID_HEADS_UP, held, [](CommandCall call) { JogHeight(headsUp, call.pressed); }},
      {ID_HEADS_DOWN, held, [](CommandCall call) { JogHeight(headsDown, call.pressed); }},
      // A step holds up the GUI thread until the heads are there. So the keyboard takes no touches meanwhile.
      {ID_HEADS_UP_01, atOnce, [] { StepHeight(0.1); }},
      {ID_HEADS_DOWN_01, atOnce, [] { StepHeight(-0.1); }},
  };
  return RunCommand(command, table) || PositionKeypad::OnCommand(command);
}

// The keypad of the wiper

UI_PAGE_Wiper_Encoder_Keyboard::UI_PAGE_Wiper_Encoder_Keyboard()
    : PositionKeypad(wiperKeypad, WiperPosition) {}

void UI_PAGE_Wiper_Encoder_Keyboard::Declare(PageBuilder& page) {
  PositionKeypad::Declare(page);
  page.Add(ID_DEBUG_WIPER_HOME, "Home", UI_BUTTON, {7, 6, 1, 1});
  page.Add(ID_WIPER_STEP_FWD, {"+1", "Icon_Heads_up"}, step, {7, 8, 1, 1});
  page.Add(ID_WIPER_JOG, {"Jog", "Icon_Heads_up"}, jog, {7, 9, 1, 1});
}

bool UI_PAGE_Wiper_Encoder_Keyboard::OnCommand(const TWFcommand& command) {
  const CommandTable table = {
      // The homing and the steps hold up the GUI thread until the wiper has arrived. So the keyboard takes no
      // touches meanwhile.
      {ID_DEBUG_WIPER_HOME, atOnce, [] { CTRL_Execute(CMD_WIPER_HOME | commandWait); }},
      {ID_WIPER_STEP_FWD, atOnce, [] { CTRL_StepWiper(1); }},
      // At present no page has a button for this command.
      {ID_WIPER_STEP_REV, atOnce, StepWiperBack},
      {ID_WIPER_JOG, held, [](CommandCall call) { JogWiper(call.pressed); }},
  };
  // On a machine without a driver for the wiper, the buttons that move the wiper do nothing.
  return (ThePlotter->WiperDrv.IsSet() && RunCommand(command, table)) || PositionKeypad::OnCommand(command);
}

// What the buttons of the motion diagnostics do.
#include <fmt/format.h>

#include <optional>

#include "frameworklib/ui/window/revocable.h"
#include "heads/heads.h"
#include "machine/commands/apply.h"
#include "machine/commands/commands.h"
#include "machine/commands/long_functions.h"
#include "machine/commands/service.h"
#include "machine/commands/status.h"
#include "machine/measures.h"
#include "machine/plotter.h"
#include "model/machine_model.h"
#include "model/words/head_state.h"
#include "pages/diagnostics/diagnostics.h"
#include "pages/diagnostics/diagnostics_rows.h"
#include "platform/clock.h"

namespace {

/// As the homing commands take it: also an axis that is referenced already.
constexpr int forced = 1;

void Toggle(TWFflag& flag) {
  flag = flag == 0;
}

void Toggle(OutputCode output, StatusCode status) {
  CTRL_SetOutput(output, CTRL_GetStatus(status) == 0);
}

// The three axes.

void ResetAxis(OutputCode resetFault) {
  CTRL_SetOutput(OutputCode::resetLegacyDrives, 1);
  CTRL_SetOutput(resetFault, 1);
}

struct AxisPower {
  StatusCode hasPower, keepsPosition;
  OutputCode power, keepPosition;
};
constexpr AxisPower xPower = {StatusCode::xPower, StatusCode::xKeepPosition, OutputCode::xPower,
                              OutputCode::xKeepPosition};
constexpr AxisPower yPower = {StatusCode::yPower, StatusCode::yKeepPosition, OutputCode::yPower,
                              OutputCode::yKeepPosition};

/// Off, on, holding its position, and off again.
void StepPower(const AxisPower& axis) {
  if (CTRL_GetStatus(axis.hasPower) == 0) {
    CTRL_SetOutput(OutputCode::resetLegacyDrives, 1);
    CTRL_SetOutput(axis.power, 1);
  } else if (CTRL_GetStatus(axis.keepsPosition) == 0) {
    CTRL_SetOutput(axis.keepPosition, 1);
  } else {
    CTRL_SetOutput(axis.power, 0);
    CTRL_SetOutput(axis.keepPosition, 0);
  }
}

void ToggleZPower() {
  if (CTRL_GetStatus(StatusCode::zPower) == 0) CTRL_SetOutput(OutputCode::resetLegacyDrives, 1);
  Toggle(OutputCode::zPower, StatusCode::zPower);
}

void HomeCarriage() {
  constexpr int settleMs = 500;
  if (!CTRL_Execute(CMD_X_HOME | commandWait, forced)) return;
  CTRL_Delay(settleMs);
  CTRL_UpdateEncoders();
  HEAD_ResetEncoder(Plotter.XEncoderPosition);
}

void MoveCarriage(std::int32_t position) {
  CTRL_Execute(CMD_X_POSITION | commandWait, position, moveAbsolute, XJogSpeed());
}

void MoveCarriageToChoice() {
  // The choices after these put one colour each over the wiper.
  constexpr ParmHandle places[] = {"Motion.Carriage.MaintenancePosition", "Motion.Carriage.PrintingPosition",
                                   "Motion.Carriage.CappingPosition"};
  const int choice = Parm("XTarget").GetInt();
  const int colour = choice - static_cast<int>(std::size(places));
  MoveCarriage(colour < 0 ? Parm(places[choice]).GetInt()
                          : Parm("Motion.Carriage.WipingPosition").GetInt() - XCounts(HeadOffset(0)) +
                                XCounts(HeadOffset(colour)));
  Redisplay();
}

void ShowZMotors() {
  if (ModelIs({MachineModel::Corvina})) ThePanel->ShowPage("AdvancedZdiag");
}

/// The belt is endless: what is typed is a distance.
void MoveBelt() {
  CTRL_Execute(CMD_Y_POSITION | commandWait, Parm("YPosition").GetInt(), moveRelative, YJogSpeed());
}

// Wiper, washer and capping.

void JogWiper(CommandCall call) {
  if (!call.pressed) {
    CTRL_Execute(CMD_WIPER_JOG, false);
  } else {
    const TWFrevocable revocable;
    CTRL_Execute(CMD_WIPER_JOG, true);
  }
}

bool MoveWiper(int target) {
  return target <= wiperEnd && CTRL_Execute(CMD_WIPER_MOVETO | commandWait, target);
}

void Wipe() {
  CTRL_UpdateEncoders();
  CTRL_Execute(CMD_WIPING | commandWait, Plotter.XEncoderPosition.load());
}

/// In ms, from its start to its end. None when a move has failed.
std::optional<std::int64_t> TimeWiperStroke() {
  if (!MoveWiper(wiperStart)) return std::nullopt;
  const std::int64_t start = plat::ticks_ms();
  if (!MoveWiper(wiperEnd)) return std::nullopt;
  const std::int64_t duration = plat::ticks_ms() - start;
  if (!MoveWiper(wiperDown)) return std::nullopt;
  return duration;
}

void ToggleWasher() {
  if (Plotter.washer.WasherInInput != 0) Toggle(Plotter.washer.WasherRaiseOutput);
}

void RotateBlade() {
  Plotter.washer.bladeUnlock = 1;
  Toggle(Plotter.washer.BladeRotateOutput);
}

void SwitchCappingWater() {
  CTRL_SetOutput(OutputCode::wiperWater, Parm("CappingWater").IsOn() ? wiperWaterNow : wiperWaterOff);
}

void SetCapping(CappingTarget target) {
  CTRL_SetCapping(target);
  Redisplay();
}

// Rolls and signals.

CommandHandler ResetRoll(const DriverSlot& roll) {
  return [&roll] { CTRL_ResetDrive(roll); };
}

CommandHandler EnableRoll(const DriverSlot& roll, ParmHandle isOn) {
  return [&roll, isOn] { CTRL_HoldRoll(roll, Parm(isOn).IsOn()); };
}

CommandHandler JogFeeder(TWFdirection direction) {
  return [direction](CommandCall call) { CTRL_JogFeeder(call.pressed, direction, Parm("FeederOn").IsOn()); };
}

CommandHandler SetWhileHeld(TWFflag& request) {
  return [&request](CommandCall call) { request = call.pressed; };
}

void Beep(CommandCall call) {
  constexpr int longestMs = 10'000;
  CTRL_SetOutput(OutputCode::beeperOnTime, longestMs);
  CTRL_SetOutput(OutputCode::beeperOffTime, 0);
  CTRL_SetOutput(OutputCode::beeper, call.pressed);
}

}  // namespace

void UI_PAGE_Diagnostics::ToggleDurability() {
  const bool begins = ThePlotter->ZDurabilityRun == 0;
  ThePlotter->ZDurabilityRun = begins && CTRL_EndLongFunctions();
  ThePlotter->ZDurabilityError = 0;
  ShowDurability();
}

void UI_PAGE_Diagnostics::CheckWiperSpeed() {
  constexpr double nominalMs = 1750, least = 0.9, most = 1.1;
  const std::optional<std::int64_t> duration = TimeWiperStroke();
  TWFwidget& button = GetWidget(ID_DEBUG_CHECK_WIPER_SPEED);
  if (!duration) {
    button.ShowText(checkSpeedCaption);
    return button.SetState(0);
  }
  const double ratio = static_cast<double>(*duration) / nominalMs;
  button.ShowText(fmt::format("Speed: {:.3f}", ratio));
  button.SetStateEx(1, ratio < least ? lampRed : ratio > most ? lampBlue : lampGreen, false);
}

bool UI_PAGE_Diagnostics::OnCommand(const TWFcommand& command) {
  PLOTTER& plotter = *ThePlotter;
  const CommandTable table = {
      {ID_DEBUG_Y_ENCODER, takesTime, MoveBelt},
      {ID_DEBUG_Y_DRIVE_RESET, atOnce, [] { ResetAxis(OutputCode::yResetFault); }},
      {ID_DEBUG_Y_ENABLE, atOnce, [] { StepPower(yPower); }},
      {ID_DEBUG_VACUUM_PLATE, atOnce, [] { Toggle(OutputCode::vacuum, StatusCode::vacuum); }},

      {ID_DEBUG_X_ENCODER, takesTime, [] { MoveCarriage(Parm("XPosition").GetInt()); }},
      {ID_DEBUG_X_DRIVE_RESET, atOnce, [] { ResetAxis(OutputCode::xResetFault); }},
      {ID_DEBUG_X_ENABLE, atOnce, [] { StepPower(xPower); }},
      {ID_DEBUG_X_HOME, takesTime, HomeCarriage},
      {ID_DEBUG_X_MOVETO, takesTime, MoveCarriageToChoice},

      {ID_DEBUG_Z_ENCODER, takesTime,
       [] { CTRL_Execute(CMD_Z_POSITION | commandWait, Parm("ZPosition").GetInt()); }},
      {ID_DEBUG_Z_DRIVE_RESET, atOnce, [] { ResetAxis(OutputCode::zResetFault); }},
      {ID_DEBUG_Z_ENABLE, atOnce, ToggleZPower},
      {ID_DEBUG_Z_HOME, takesTime, [] { CTRL_Execute(CMD_Z_HOME | commandWait, forced); }},
      {ID_DEBUG_Z_UNLOCK, atOnce, [] { Toggle(OutputCode::zBrakeRelease, StatusCode::zBrakeReleased); }},
      {ID_DEBUG_Z_DURABILITY, atOnce, [this] { ToggleDurability(); }},
      {ID_DEBUG_Z_ADV_DIAG, atOnce, ShowZMotors},

      {ID_DEBUG_WIPER_HOME, takesTime, [] { CTRL_Execute(CMD_WIPER_HOME | commandWait); }},
      {ID_DEBUG_WIPER_MOVETO, takesTime, [] { MoveWiper(Parm("WiperTarget").GetInt()); }},
      {ID_DEBUG_WIPER_DOWN, takesTime, [] { MoveWiper(wiperDown); }},
      {ID_DEBUG_WIPER_JOG, held, JogWiper},
      {ID_DEBUG_WIPING, takesTime, Wipe},
      {ID_DEBUG_CHECK_WIPER_SPEED, takesTime, [this] { CheckWiperSpeed(); }},

      {ID_DEBUG_WASHER_TOGGLE, atOnce, ToggleWasher},
      {ID_DEBUG_WASHER_BLADE_RAISE, atOnce, [] { Toggle(Plotter.washer.BladeRaiseOutput); }},
      {ID_DEBUG_WASHER_BLADE_ROTATE, atOnce, RotateBlade},

      {ID_DEBUG_CAPPING_WATER, atOnce, SwitchCappingWater},
      {ID_DEBUG_CAPPING_DOWN, takesTime, [] { SetCapping(cappingOpen); }},
      {ID_DEBUG_CAPPING_UP, takesTime, [] { SetCapping(cappingCloseUnchecked); }},
      {ID_DEBUG_CAPPING_LOCK, atOnce, [] { Toggle(OutputCode::cappingUnlock, StatusCode::cappingUnlock); }},

      {ID_DEBUG_S_ENCODER, atOnce,
       [&] { return plotter.PressureRollDrv.IsSet() ? CommandAnswer::notMine : CommandAnswer::done; }},
      {ID_DEBUG_S_ENCODER, takesTime, [] { CTRL_MoveMovingRoll(Parm("PressureRollPosition").GetInt()); }},
      {ID_DEBUG_S_HOME, takesTime, CTRL_HomeMovingRoll},
      {ID_DEBUG_RESET_MOVING_PRESSURE_ROLL, atOnce, [] { Plotter.motionUnit.sHomeRequest = 1; }},

      {ID_DEBUG_UNWINDER_DRIVE_RESET, atOnce, ResetRoll(plotter.UnwinderDrv)},
      {ID_DEBUG_UNWINDER_ENABLE, atOnce, EnableRoll(plotter.UnwinderDrv, "UnwinderOn")},
      {ID_DEBUG_UNWINDER_JOG_FWD, held, SetWhileHeld(plotter.UnwinderJogFwd)},
      {ID_DEBUG_UNWINDER_JOG_REV, held, SetWhileHeld(plotter.UnwinderJogRev)},
      {ID_DEBUG_WINDER_DRIVE_RESET, atOnce, ResetRoll(plotter.WinderDrv)},
      {ID_DEBUG_WINDER_ENABLE, atOnce, EnableRoll(plotter.WinderDrv, "WinderOn")},
      {ID_DEBUG_WINDER_JOG_FWD, held, SetWhileHeld(plotter.WinderJogFwd)},
      {ID_DEBUG_WINDER_JOG_REV, held, SetWhileHeld(plotter.WinderJogRev)},
      {ID_DEBUG_FEEDER_DRIVE_RESET, atOnce, ResetRoll(plotter.FeederDrv)},
      {ID_DEBUG_FEEDER_ENABLE, atOnce, EnableRoll(plotter.FeederDrv, "FeederOn")},
      {ID_DEBUG_FEEDER_JOG_FWD, held, JogFeeder(directionForward)},
      {ID_DEBUG_FEEDER_JOG_REV, held, JogFeeder(directionReverse)},
      {ID_DEBUG_FRONTWINDER_DRIVE_RESET, atOnce, ResetRoll(plotter.FrontWinderDrv)},
      {ID_DEBUG_FRONTWINDER_ENABLE, atOnce, EnableRoll(plotter.FrontWinderDrv, "FrontWinderOn")},
      {ID_DEBUG_FRONTWINDER_JOG_FWD, held, SetWhileHeld(plotter.FrontWinderJogFwd)},
      {ID_DEBUG_FRONTWINDER_JOG_REV, held, SetWhileHeld(plotter.FrontWinderJogRev)},

      {ID_BEEP, held, Beep},
      {ID_REDFLAG, atOnce, [] { CTRL_SetOutput(OutputCode::redLamp, Parm("RedBeacon").GetInt()); }},
      {ID_YELLOWFLAG, atOnce, [] { CTRL_SetOutput(OutputCode::yellowLamp, Parm("YellowBeacon").GetInt()); }},
      {ID_EXIT_TO_SHELL, atOnce, [] { ThePanel->EndModal(TWFpanelApi::closed); }},
  };
  return RunCommand(command, table);
}

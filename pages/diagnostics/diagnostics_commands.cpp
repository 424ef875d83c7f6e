// This file answers the buttons of the motion diagnostics.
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
#include "pages/frame/jog_cross.h"
#include "platform/clock.h"

namespace {

/// The argument with which CMD_Z_HOME also homes an axis that has its reference already. CMD_X_HOME always
/// does that.
constexpr int forced = 1;

/// Switches a flag of the machine on when it is off, and off when it is on.
void Toggle(TWFflag& flag) {
  flag = flag == 0;
}

/// Switches an output on when it is off, and off when it is on. `status` is the code of the status that tells
/// whether the output is on.
void Toggle(OutputCode output, StatusCode status) {
  CTRL_SetOutput(output, CTRL_GetStatus(status) == 0);
}

// The carriage (X), the belt (Y) and the height of the heads (Z)

/// Resets the drive of an axis, because a drive that an error has stopped does not move again before that. On
/// a legacy machine first resets all drives, which takes half a second.
void ResetAxis(OutputCode resetFault) {
  CTRL_SetOutput(OutputCode::resetLegacyDrives, 1);
  CTRL_SetOutput(resetFault, 1);
}

/// The codes of one axis for StepPower: two status codes, which tell whether the axis has power and keeps its
/// position, and two output codes, which switch both.
struct AxisPower {
  StatusCode hasPower, keepsPosition;
  OutputCode power, keepPosition;
};
constexpr AxisPower xPower = {StatusCode::xPower, StatusCode::xKeepPosition, OutputCode::xPower,
                              OutputCode::xKeepPosition};
constexpr AxisPower yPower = {StatusCode::yPower, StatusCode::yKeepPosition, OutputCode::yPower,
                              OutputCode::yKeepPosition};

/// Takes the next of three steps with each touch: gives the axis power, has it keep its position, and takes
/// the power away. On all but legacy machines an axis with power always keeps its position, so the second
/// step is missing there.
void StepPower(const AxisPower& axis) {
  if (CTRL_GetStatus(axis.hasPower) == 0) {
    // An error may have stopped a drive of a legacy machine. So all drives of such a machine are reset first.
    // On other machines this output does nothing.
    CTRL_SetOutput(OutputCode::resetLegacyDrives, 1);
    CTRL_SetOutput(axis.power, 1);
  } else if (CTRL_GetStatus(axis.keepsPosition) == 0) {
    CTRL_SetOutput(axis.keepPosition, 1);
  } else {
    CTRL_SetOutput(axis.power, 0);
    CTRL_SetOutput(axis.keepPosition, 0);
  }
}

/// Switches the power of the heads' height on or off. Before the power goes on, the drives of a legacy
/// machine are reset, as in StepPower.
void ToggleZPower() {
  if (CTRL_GetStatus(StatusCode::zPower) == 0) CTRL_SetOutput(OutputCode::resetLegacyDrives, 1);
  Toggle(OutputCode::zPower, StatusCode::zPower);
}

/// Homes the carriage, even if it has its reference already. Then tells the heads' controllers where the
/// carriage is.
void HomeCarriage() {
  constexpr int settleMs = 500;  // the carriage rests so long before its position is read
  if (!CTRL_Execute(CMD_X_HOME | commandWait, forced)) return;
  CTRL_Delay(settleMs);
  // The homing has set the carriage's position anew. The heads' controllers count the carriage's way by
  // themselves, so they have to be told the new position, from which they count on.
  CTRL_UpdateEncoders();
  HEAD_ResetEncoder(Plotter.XEncoderPosition);
}

/// Moves the carriage to a position, in encoder counts, and waits until it is there.
void MoveCarriage(std::int32_t position) {
  CTRL_Execute(CMD_X_POSITION | commandWait, position, moveAbsolute, XJogSpeed());
}

/// Moves the carriage to the place that the operator has chosen in the list that the button "Move To" opens.
void MoveCarriageToChoice() {
  // The first choices stand for these places. Each further choice stands for an ink, and takes the heads of
  // this ink over the wiper.
  constexpr ParmHandle places[] = {"Motion.Carriage.MaintenancePosition", "Motion.Carriage.PrintingPosition",
                                   "Motion.Carriage.CappingPosition"};
  const int choice = Parm("XTarget").GetInt();
  const int colour = choice - static_cast<int>(std::size(places));  // below 0 for one of these places
  // At "WipingPosition" the heads of the first ink are over the wiper. HeadOffset tells where the heads of an
  // ink stand on the carriage, in mm. So for another ink the target differs by the difference of the two
  // offsets.
  MoveCarriage(colour < 0 ? Parm(places[choice]).GetInt()
                          : Parm("Motion.Carriage.WipingPosition").GetInt() - XCounts(HeadOffset(0)) +
                                XCounts(HeadOffset(colour)));
  Redisplay();  // the page shows the new position at once, and not only at its next refresh
}

/// Shows the page of the two motors that a Corvina has for the height of its heads.
void ShowZMotors() {
  if (ModelIs({MachineModel::Corvina})) ThePanel->ShowPage("AdvancedZdiag");
}

/// Moves the belt by the number of encoder counts that the operator has typed. The belt is endless, so this
/// number is a distance and not a position.
void MoveBelt() {
  MoveMedia(Parm("YPosition").GetInt());
}

// Wiper, washer and capping.

/// Moves the wiper to `target`, which is a WiperTarget, and waits until it is there. Returns false when that
/// has failed. Also returns false for wiperTwiceDown, because this page does not offer that target.
bool MoveWiper(int target) {
  return target <= wiperEnd && CTRL_Execute(CMD_WIPER_MOVETO | commandWait, target);
}

/// Makes the wiper wipe once, at the place where the carriage stands. CMD_WIPING takes no arguments, so the
/// position that the command gets here changes nothing.
void Wipe() {
  CTRL_UpdateEncoders();
  CTRL_Execute(CMD_WIPING | commandWait, Plotter.XEncoderPosition.load());
}

/// Measures how long the wiper takes from its start to its end, and then takes the wiper down. Returns the
/// time in ms, or nothing when a move has failed.
std::optional<std::int64_t> TimeWiperStroke() {
  if (!MoveWiper(wiperStart)) return std::nullopt;
  const std::int64_t start = plat::ticks_ms();
  if (!MoveWiper(wiperEnd)) return std::nullopt;
  const std::int64_t duration = plat::ticks_ms() - start;
  if (!MoveWiper(wiperDown)) return std::nullopt;
  return duration;
}

/// Raises or lowers the belt's washer, if its drawer is in position.
void ToggleWasher() {
  if (Plotter.washer.WasherInInput != 0) Toggle(Plotter.washer.WasherRaiseOutput);
}

/// Unlocks the washer's blade, and turns it up or down. Afterwards the blade stays unlocked. The washer's
/// driver locks it when it has next brought the blade up, or when the machine restarts.
void RotateBlade() {
  Plotter.washer.bladeUnlock = 1;
  Toggle(Plotter.washer.BladeRotateOutput);
}

/// Switches the water for the wiper on or off. The touch of the button has already set the parameter
/// "CappingWater" to what the operator wants. `wiperWaterNow` asks for the water even when that was already
/// done in the last 24 hours.
void SwitchCappingWater() {
  CTRL_SetOutput(OutputCode::wiperWater, Parm("CappingWater").IsOn() ? wiperWaterNow : wiperWaterOff);
}

void SetCapping(CappingTarget target) {
  CTRL_SetCapping(target);
  Redisplay();  // the page shows the capping's new state at once, and not only at its next refresh
}

// Rolls and signals.

/// Returns the handler of a button that resets the drive of a roll.
CommandHandler ResetRoll(const DriverSlot& roll) {
  return [&roll] { CTRL_ResetDrive(roll); };
}

/// Returns the handler of a roll's button "Enable". While this button is on, the drive has power and holds
/// the roll. `isOn` is the parameter that the button switches.
CommandHandler EnableRoll(const DriverSlot& roll, ParmHandle isOn) {
  return [&roll, isOn] { CTRL_HoldRoll(roll, Parm(isOn).IsOn()); };
}

/// Returns the handler of a button that jogs the feeder for as long as it is held. While the feeder's button
/// "Enable" is on, the feeder is held again after the jog.
CommandHandler JogFeeder(TWFdirection direction) {
  return [direction](CommandCall call) {
    // The program may have to wait for the drive before the feeder turns. If the operator lets go of the
    // button meanwhile, `revocable` notices that, and the jog does not begin.
    std::optional<TWFrevocable> revocable;
    if (call.pressed) revocable.emplace();
    CTRL_JogFeeder(call.pressed, direction, Parm("FeederOn").IsOn());
  };
}

/// Returns the handler of a button that sets `request` for as long as it is held. While the request is set, a
/// roll jogs.
CommandHandler SetWhileHeld(TWFflag& request) {
  return [&request](CommandCall call) { request = call.pressed; };
}

/// Sounds the beeper for as long as the button is held.
void Beep(CommandCall call) {
  // Tones of 10 s without a pause between them sound like a single long one.
  constexpr int toneMs = 10'000;
  CTRL_SetOutput(OutputCode::beeperOnTime, toneMs);
  CTRL_SetOutput(OutputCode::beeperOffTime, 0);
  CTRL_SetOutput(OutputCode::beeper, call.pressed);
}

}  // namespace

void UI_PAGE_Diagnostics::ToggleDurability() {
  const bool begins = ThePlotter->ZDurabilityRun == 0;
  // The test is a task on the automation cycle, which moves the heads up and down while `ZDurabilityRun` is
  // set. The test counts as a long function. So all other long functions have to end before it begins. The
  // test does not begin when a stop has come meanwhile, or an error is pending.
  ThePlotter->ZDurabilityRun = begins && CTRL_EndLongFunctions();
  ThePlotter->ZDurabilityError = 0;
  ShowDurability();
}

void UI_PAGE_Diagnostics::CheckWiperSpeed() {
  // `least` and `most` are fractions of the nominal time. Below `least` the wiper is too fast, and the button
  // becomes red. Above `most` the wiper is too slow, and the button becomes blue.
  constexpr double nominalMs = 1750, least = 0.9, most = 1.1;
  const std::optional<std::int64_t> duration = TimeWiperStroke();
  TWFwidget& button = GetWidget(ID_DEBUG_CHECK_WIPER_SPEED);
  if (!duration) {
    button.ShowText(checkSpeedCaption);
    return button.SetState(0);
  }
  // The button shows the time and not the speed: a slower wiper has a higher number.
  const double ratio = static_cast<double>(*duration) / nominalMs;
  button.ShowText(fmt::format("Speed: {:.3f}", ratio));
  button.SetStateEx(1, ratio < least ? lampRed : ratio > most ? lampBlue : lampGreen, /*blink=*/false);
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
      {ID_DEBUG_WIPER_JOG, held, [](CommandCall call) { JogWiper(call.pressed); }},
      {ID_DEBUG_WIPING, takesTime, Wipe},
      {ID_DEBUG_CHECK_WIPER_SPEED, takesTime, [this] { CheckWiperSpeed(); }},

      {ID_DEBUG_WASHER_TOGGLE, atOnce, ToggleWasher},
      {ID_DEBUG_WASHER_BLADE_RAISE, atOnce, [] { Toggle(Plotter.washer.BladeRaiseOutput); }},
      {ID_DEBUG_WASHER_BLADE_ROTATE, atOnce, RotateBlade},

      {ID_DEBUG_CAPPING_WATER, atOnce, SwitchCappingWater},
      {ID_DEBUG_CAPPING_DOWN, takesTime, [] { SetCapping(cappingOpen); }},
      // This button closes the capping without the usual check that the carriage stands still at the capping.
      {ID_DEBUG_CAPPING_UP, takesTime, [] { SetCapping(cappingCloseUnchecked); }},
      {ID_DEBUG_CAPPING_LOCK, atOnce, [] { Toggle(OutputCode::cappingUnlock, StatusCode::cappingUnlock); }},

      // These two rows answer the field with the position of the moving roll. A roll without a drive of its
      // own can't be sent to a position, so the first row then ends the command. For all other rolls the
      // first row passes the command on to the second one, which moves the roll.
      {ID_DEBUG_S_ENCODER, atOnce,
       [&] { return plotter.PressureRollDrv.IsSet() ? CommandAnswer::goesOn : CommandAnswer::done; }},
      {ID_DEBUG_S_ENCODER, takesTime, [] { CTRL_MoveMovingRoll(Parm("PressureRollPosition").GetInt()); }},
      {ID_DEBUG_S_HOME, takesTime, CTRL_HomeMovingRoll},
      // This request has the legacy motion unit home the moving roll.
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
      // When the panel is closed, the program ends.
      {ID_EXIT_TO_SHELL, atOnce, [] { ThePanel->EndModal(TWFpanelApi::closed); }},
  };
  return RunCommand(command, table);
}

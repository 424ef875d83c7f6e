#include "machine/commands/service.h"

#include <tuple>

#include "drivers/units/washer_unit.h"
#include "frameworklib/core/mandate.h"
#include "machine/commands/actions/actions.h"
#include "machine/commands/drive_reset.h"
#include "machine/commands/long_functions.h"
#include "machine/commands/right_of_way.h"
#include "machine/commands/stops.h"
#include "machine/plotter.h"
#include "model/machine_model.h"
#include "model/parameters.h"
#include "model/words/job_state.h"
#include "model/words/shared_variables.h"

using namespace actions;

namespace {

/// Returns true while a feed moves the media forward, and no emergency has stopped it.
[[nodiscard]] bool IsFedForward() {
  return MediaFeeding.Value() == feedingForward && Plotter.emergencyHalt == 0;
}

/// Returns true when heads or wiper may be moved now. Does what the command layer does before such a command:
/// refuses the motion after an emergency, and ends the long functions.
[[nodiscard]] bool MayMoveHeadsOrWiper() {
  return !CTRL_NeedsHoming() && CTRL_EndLongFunctions();
}

/// Moves the axis to a position, and waits for the end of the move. Does nothing when its drive has a fault
/// that stays.
void MoveTo(std::int32_t position, const MachineAxis& axis, std::int32_t speed = keepValue) {
  if (!CTRL_WakeDrive(axis)) return;
  TWFauto_Move(plat::forever, axis.driver, axis.index, moveAbsolute, position, speed, keepValue, keepValue,
               keepValue);
}

/// Returns true while a feed, a job or a service page has one of the built-in rolls follow the media.
bool AreRollsAutomatic() {
  const PLOTTER& plotter = *ThePlotter;
  return plotter.winder.EnableAutoMode || plotter.unwinder.EnableAutoMode || plotter.feeder.EnableAutoMode;
}

}  // namespace

void CTRL_FollowWasherSwitch() {
  const bool up = Parm("Status.Washer").IsOn(), isFed = IsFedForward();
  // A washer may rise only with a mandate, and only during a job or a feed forward. It may always go down.
  if (up && !(TWFmandate::Current().Holds() && (JobRuns() || isFed))) return;
  // The mandate depends on why the washer moves:
  // - Down: no stop ends the mandate, because lowering the washer counts as the end of a motion.
  // - Up for a feed: the mandate lasts as long as the feed, so a cover that does not stop the feed does not
  //   stop the washer either.
  // - Up for a job: the washer has the caller's mandate.
  const TWFmandate ofFeed = TWFmandate::Endless().While(IsFedForward);
  const TWFmandate::Scope scope(!up ? TWFmandate::Endless() : isFed ? ofFeed : TWFmandate::Current());
  // The brushes may still be stopped since the end of the last feed. During a job each advance lets them
  // turn.
  if (up && isFed) {
    Plotter.washer.brushStop = 0;
    // The feed may have ended just now, and the washer must not wash a belt that stands.
    if (!IsFedForward()) Plotter.washer.brushStop = 1;
  }
  std::ignore = StartMove(ThePlotter->WasherDrv.Axis(), moveAbsolute, up);  // 1 is up, 0 is down
}

void CTRL_CleanWasherBlade() {
  if (!ModelIs(models::vxkFamily) || !Parm("Options.WasherMovingBlade").IsOn()) return;
  // Any move of this axis cleans the blade, whatever its target.
  std::ignore = StartMove({ThePlotter->WasherDrv.Get(), WasherUnit::blade}, moveAbsolute, 0);
}

void CTRL_StepWiper(int steps, std::int32_t speed) {
  if (!MayMoveHeadsOrWiper()) return;
  // Heads that were coming down when the operator touched the button may now be in the wiper's way. So a step
  // that had to wait for them is left out.
  const RightOfWay way("Step of the wiper", Lane::wiper);
  if (!way || way.HasWaited()) return;
  // The wiper wipes towards lower positions of its encoder.
  MoveTo(ThePlotter->WiperEncoderPosition - steps * ThePlotter->wiper.positionUnit,
         ThePlotter->WiperDrv.Axis(), speed);
}

void CTRL_MoveMovingRoll(std::int32_t position) {
  MoveTo(position, ThePlotter->PressureRollDrv.Axis());
}

void CTRL_HomeMovingRoll() {
  const MachineAxis roll = ThePlotter->PressureRollDrv.Axis();
  if (CTRL_WakeDrive(roll)) TWFauto_Home(plat::forever, roll.driver, roll.index, keepValue, keepValue);
}

void CTRL_HoldRoll(const DriverSlot& roll, bool on) {
  if (AreRollsAutomatic()) return;
  // With speed 0 the drive has power and stands.
  std::ignore = SetJog(roll.Axis(), on, directionForward, 0);
}

void CTRL_JogFeeder(bool on, int direction, bool isHeld) {
  if (AreRollsAutomatic()) return;
  const MachineAxis feeder = ThePlotter->FeederDrv.Axis();
  std::ignore = SetJog(feeder, on, direction, on ? ThePlotter->feeder.jogSpeed.load() : keepValue);
  // The feeder gets no power back while its drive has a fault, or in an emergency.
  if (on || !isHeld || feeder.Words().fault != 0 || Plotter.emergencyHalt != 0) return;
  // A jog with speed 0 holds the feeder. This jog gets a new mandate, because a stop may have ended the
  // mandate that the operator took when he pressed the button.
  const TWFmandate::Scope scope{TWFmandate()};
  std::ignore = SetJog(feeder, true, direction, 0);
}

void CTRL_JogHeightMotor(int motor, bool on, int direction) {
  const MachineAxis axis{ThePlotter->ZAxis.Get(), motor};
  if (!on) {
    // Somebody who moves the carriage or the wiper may have ended the jog already (see RightOfWay).
    if (Jogs(axis)) std::ignore = SetJog(axis, false, direction);
    return;
  }
  if (!MayMoveHeadsOrWiper()) return;
  const RightOfWay way("Jog of one height motor", Lane::z, direction != directionForward);
  if (way) std::ignore = SetJog(axis, true, direction);
}

void CTRL_SetUpHeight(std::string_view key, int motor, bool moves) {
  const TWFdrvPtr z = ThePlotter->ZAxis.Get();
  if (!z) return;
  if (!moves) {
    z->SetConfig(key, {});
  } else if (MayMoveHeadsOrWiper()) {
    const RightOfWay way("Setting up the height", Lane::z, /*lowersHeads=*/true);
    if (way && CTRL_WakeDrive({z, motor})) z->SetConfig(key, {});
  }
}

void CTRL_ResetDrive(const DriverSlot& slot) {
  CTRL_ResetDrive(slot.Axis());
}

bool CTRL_WakeDrive(const DriverSlot& slot) {
  return CTRL_WakeDrive(slot.Axis());
}

void CTRL_AdjustFeedSpeed(int step) {
  if (const MachineAxis belt = ThePlotter->YAxis.Axis()) {
    belt.driver->SetConfig("AdjustJogSpeed", {belt.index, step});
  }
}

void CTRL_SetMediaSpeed(double metresPerSecond) {
  if (const TWFdrvPtr roll = ThePlotter->PressureRollDrv.Get()) {
    roll->SetConfig("ComputeReturnSpeed", {metresPerSecond});
  }
}

void CTRL_TeachSafetyBus() {
  if (const TWFdrvPtr controller = ThePlotter->SafetyPlcDrv.Get()) controller->SetConfig("Teach", {});
}

bool CTRL_StoreMeniscusReference(int raw, int mbar) {
  const TWFdrvPtr board = ThePlotter->PmuIssDrv.Get();
  return board && board->SetConfig("CalibrationData", {raw, mbar});
}

#include "machine/commands/start/homing.h"

#include <algorithm>
#include <tuple>

#include "frameworklib/automation/driver/axis_waits.h"
#include "frameworklib/core/app.h"
#include "frameworklib/core/mandate.h"
#include "machine/commands/actions/actions.h"
#include "machine/commands/apply.h"
#include "machine/commands/background/timed_events.h"
#include "machine/commands/commands.h"
#include "machine/commands/drive_reset.h"
#include "machine/commands/startup.h"
#include "machine/commands/status.h"
#include "machine/commands/waits.h"
#include "machine/log_channels.h"
#include "machine/measures.h"
#include "machine/plotter.h"
#include "model/codes/capping_type.h"
#include "model/codes/machine_errors.h"
#include "model/machine_model.h"
#include "model/parameters.h"
#include "model/records/counters.h"
#include "model/words/machine_state.h"
#include "platform/clock.h"

namespace {

using enum MachineModel;

bool Is(StatusCode code) {
  return CTRL_GetStatus(code) != 0;
}

bool Fail(MachineError error) {
  TheApp->RaiseErrorText(error, {});
  return false;
}

/// Returns true when all axes have kept their references and the heads are capped, so that the homing has
/// nothing to move. The oldest machines are always homed anew. For `cappingClosedFresh` a legacy unit is
/// asked for the present position of the heads.
bool IsHomed() {
  return Is(StatusCode::zReferenced) && !ModelIs(models::withLegacyCapping) && !CTRL_HasLostWiper() &&
         Is(StatusCode::cappingClosedFresh) && Is(StatusCode::xReferenced) &&
         (!ModelIs(models::vxkFamily) || Is(StatusCode::movingRollReferenced));
}

/// Notes since when the machine has not printed, for the event log, which calls this a pause. With the
/// setting "RequestPowerOffReason" the panel asks the operator why the machine was off, and the pause began
/// when the machine was switched off. Otherwise the pause begins now.
void NotePauseStart() {
  PauseStartTime =
      Parm("Settings.EventLog.RequestPowerOffReason").IsOn() ? PowerOffTime() : plat::now().seconds;
}

/// One homing of the machine. The functions that `Run` lists are its steps. Each step returns true when it
/// has succeeded, or when this machine does not need it.
class Homing {
 public:
  explicit Homing(plat::Event& cancel) : cancel_(cancel) {}

  /// Takes all steps in their order, up to the first that fails or until the homing is cancelled.
  bool Run() {
    static constexpr bool (Homing::*steps[])() = {
        &Homing::BeginMovingRoll, &Homing::HomeZ,           &Homing::ClearWiper, &Homing::CheckFold,
        &Homing::CheckBelt,       &Homing::OpenCapping,     &Homing::HomeX,      &Homing::Cap,
        &Homing::SetHeadHeight,   &Homing::AwaitMovingRoll,
    };
    const bool isHomed =
        std::ranges::all_of(steps, [this](auto step) { return !cancel_.is_set() && (this->*step)(); });
    // The moving roll homes by itself beside the other steps. So it has to be stopped when one of them fails.
    if (!isHomed && homingRoll_) homingRoll_->Abandon(PLOTTER::MovingRollAxis);
    return isHomed;
  }

 private:
  /// Carries a command out and waits for its end. Returns true when the command has succeeded.
  template <class... Arguments>
  static bool Do(MachineCommand command, Arguments... arguments) {
    return CTRL_Execute(command | commandWait, arguments...);
  }
  /// Waits for `ms` milliseconds. Returns false early when the homing is cancelled or stopped.
  bool Pause(int ms) { return WaitOut(ms, cancel_); }
  bool GoesOn() { return Pause(0); }
  /// Switches an output on for `onMs`, and then off for `offMs`. Returns false when the homing is cancelled
  /// or stopped meanwhile. The output is off then too.
  bool Pulse(OutputCode output, int onMs, int offMs) {
    CTRL_SetOutput(output, 1);
    Pause(onMs);
    CTRL_SetOutput(output, 0);
    return Pause(offMs);
  }

  /// Begins the homing of the moving roll if the roll has no reference. That homing goes on beside the next
  /// steps. Also sets the thresholds of the fold sensors, because CheckFold looks at these sensors later.
  bool BeginMovingRoll() {
    if (!Is(StatusCode::movingRollReferenced)) homingRoll_ = plotter_.PressureRollDrv.Get();
    // Without a roll that needs its homing, the next two calls do nothing.
    CTRL_ResetDrive({homingRoll_, PLOTTER::MovingRollAxis});
    TWFauto_Home(noWait, homingRoll_, PLOTTER::MovingRollAxis, keepValue, keepValue);
    plotter_.UpdateFoldThresholds();
    return true;
  }

  /// Waits for the homing of the moving roll. This is the last step, so that the heads are capped whatever
  /// becomes of the roll.
  bool AwaitMovingRoll() {
    if (!homingRoll_ || TWFauto_WaitAxisDone(homingRoll_, PLOTTER::MovingRollAxis)) return true;
    std::ignore = CTRL_WakeDrive({homingRoll_, PLOTTER::MovingRollAxis});  // raises an error if a fault stays
    return false;
  }

  /// Homes the heads' height.
  bool HomeZ() {
    if (!hasZ_ && hasX_ && !ModelIs(models::withLegacyCapping)) return FailWithoutZ();
    if (!hasZ_ || (Is(StatusCode::zReferenced) && Is(StatusCode::zReady))) return true;
    // A stop that concerns only the media, such as its open cover, does not end this step.
    const TWFmandate::Scope scope(TWFarea::carriage);
    CTRL_ShowProgress("<Homing Z axis>");
    // On these families the brake of the heads' height is released for 1.5 seconds before the homing.
    if (ModelIs(models::vx3Family | models::vx4Family) && !Pulse(OutputCode::zBrakeRelease, 1500, 0))
      return false;
    if (!Do(CMD_Z_HOME, /*force=*/0)) return false;  // `force` would home even heads that need no homing
    if (Is(StatusCode::zReady)) return true;
    CTRL_ShowProgress("<Z not ready! Init fail>");
    TWFlogger::Printf(ControlLog(), "Z not ready! Init fail");
    return Fail(errorZNotReadyAtHoming);
  }

  /// Fails because the drive of the heads' height is missing: the carriage would drag the heads out of the
  /// capping. The error names the device that is switched off.
  static bool FailWithoutZ() {
    TheApp->RaiseErrorArg(errorXBlockedByZNotReady,
                          ModelIs(models::vxkFamily) ? xWithoutZDrive : xWithoutCarriageBoard, {});
    return false;
  }

  /// Lifts the heads and takes the wiper out of the carriage's way. Not on the oldest machines, whose heads
  /// travel with nothing in their way.
  bool ClearWiper() {
    if (ModelIs(models::withLegacyCapping) || !hasX_ || !hasZ_) return true;
    if (CTRL_HasLostWiper() && !FindWiper()) return false;
    // The heads rise to the height at which they travel, but at least to height 0. Below that they might
    // hit the wiper, which may still be in the way.
    if (!LiftTo(std::max(AboveWiping(travelHeight), 0))) return false;
    if (ModelIs({ZO6evo, ZE7})) {
      // These two models only try whether the wiper reaches its start and its end. From its end the wiper
      // goes down by itself. If it stays in the carriage's way, a homing of the carriage is refused.
      CTRL_ShowProgress("<Checking wiper>");
      return MoveWiper(wiperStart) && MoveWiper(wiperEnd);
    }
    if (ModelIs(models::withWiperDriver)) {
      CTRL_ShowProgress("<Homing wiper>");
      Do(CMD_WIPER_HOME);  // if the wiper stays in the way, the carriage's interlock raises the error
    } else if (!Is(StatusCode::wiperAtHome)) {
      CTRL_ShowProgress("<Moving down wiper>");
      return MoveWiper(wiperDown);
    }
    return true;
  }

  /// Lifts the heads to `height`, in encoder counts. Higher heads stay where they are, because they may be
  /// set for thick media, over which the carriage would otherwise drag them.
  static bool LiftTo(std::int32_t height) {
    CTRL_UpdateEncoders();
    return !actions::IsBelow(height) || Do(CMD_Z_POSITION, height);
  }

  /// Turns a lost wiper down, so that it is known again where the wiper is. Until then the heads may go
  /// nowhere but to height 0.
  bool FindWiper() {
    CTRL_ShowProgress("<Moving down wiper>");
    CTRL_WaitForOthers(CMD_Z_POSITION, actions::usualSeconds);  // the heads may still be rising
    // The wiper counts as found only when its unit has reported no failure for a while.
    if (!LiftTo(0) || !MoveWiper(wiperDown) || !Pause(longestReportMs)) return false;
    WiperLost = !Is(StatusCode::pathFreeOfWiper);
    return WiperLost == 0 || Fail(errorWiperPositionUnknown);
  }

  /// Moves the wiper. After a failure, raises an error unless the wiper's unit reports one itself. An error
  /// of the unit ends the mandate to move, and so makes Pause return false.
  bool MoveWiper(WiperTarget target) {
    return Do(CMD_WIPER_MOVETO, target) || (Pause(longestReportMs) && Fail(errorWiperPositionUnknown));
  }
  /// How long the wiper's unit may take to report a failure, in ms. It may also never report one.
  static constexpr int longestReportMs = 1000;

  /// Fails when there is a fold in the media. The sensors are read twice, because a single reading is not
  /// believed.
  bool CheckFold() {
    return !Is(StatusCode::foldDetected) || !Is(StatusCode::foldDetected) || Fail(errorHomingAbortedByFold);
  }

  /// Makes the belt's present position its zero. On some models first tries whether the belt moves. These
  /// are the models with a legacy washer, which itself has no part in this.
  bool CheckBelt() {
    const TWFdrvPtr belt = plotter_.YAxis.Get();
    if (!belt) return true;
    if (ModelIs(models::withLegacyWasher)) {
      CTRL_ShowProgress("<Check belt motion>");
      CTRL_SetOutput(OutputCode::yKeepPosition, 1);
      const bool hasMoved = MoveBeltToAndFro();
      CTRL_SetOutput(OutputCode::yKeepPosition, 0);
      if (!hasMoved) return false;
      CTRL_Delay(1000);  // the belt rests for a moment, and its position then becomes the zero
    }
    CTRL_ResetDrive(plotter_.YAxis.Axis());
    // The belt's position now jumps to 0. The media counter must not take this for a movement of the media,
    // so it stands still until HomeAllAxes starts it again.
    CTRL_StopBeltTracker();
    belt->OfferConfig("HomePosition", {0});
    return true;
  }

  static bool MoveBeltToAndFro() {
    constexpr int counts = 1000;  // of the belt's encoder
    if (!Do(CMD_Y_POSITION, counts, moveRelative, YJogSpeed())) return false;
    CTRL_Delay(200);
    return Do(CMD_Y_POSITION, -counts, moveRelative, YJogSpeed());
  }

  /// Opens the capping of the oldest machines. Also begins the homing of a legacy motion unit's moving roll.
  bool OpenCapping() {
    if (Parm("Options.EnableMovingRoll").IsOn()) {
      // The request below makes a legacy motion unit home its moving roll. Without such a unit the request
      // has no effect. After a stop the commands that begin a motion are refused, but not this request. So
      // the homing looks for a stop here.
      if (!GoesOn()) return false;
      Plotter.motionUnit.sHomeRequest = 1;
    }
    if (!ModelIs(models::withLegacyCapping) || !hasX_ || !hasZ_) return true;
    CTRL_ShowProgress("<Opening capping>");
    if (!Do(CMD_SET_CAPPING, cappingOpen)) return false;
    // The newest capping station (revision 2.0) carries the wiper. The wiper has to be at its start before
    // the station rises to the heads. Now the capping is open, which means that the station is down, so the
    // wiper can go to its start.
    return Parm("InkSupply.Cleaning.CappingType").GetInt() != cappingRevision20 ||
           Do(CMD_WIPER_MOVETO, wiperStart);
  }

  /// Homes the carriage, with the heads out of the capping. Except on two models, the carriage's motor is
  /// calibrated first (WakeAndShake).
  bool HomeX() {
    const MachineAxis x = plotter_.XAxis.Axis();
    if (!x) return true;
    if (Is(StatusCode::xReferenced)) {
      x->currentLimit = 0;  // the motor may use its full current
      return true;
    }
    // A stop that concerns only the media, such as its open cover, does not end this step.
    const TWFmandate::Scope scope(TWFarea::carriage);
    CTRL_ResetDrive(x);
    if (!ModelIs({VXK, VX3}) && !WakeAndShake()) {
      // When the homing was stopped, no error is raised. When the drive keeps a fault, CTRL_WakeDrive raises
      // the error. Only in all other cases the calibration itself has failed.
      return GoesOn() && CTRL_WakeDrive(x) && Fail(errorXMotorCalibration);
    }
    // These families switch the motor's power on and off once more before the homing.
    if (ModelIs(models::vx4Family | models::vxkFamily) && !Pulse(OutputCode::xPower, 2000, 1000))
      return false;

    CTRL_SetOutput(OutputCode::xPower, 1);
    const bool isPowered = Pause(500);
    CTRL_ShowProgress("<Homing X axis>");
    // `cappingOpenFresh` reads the heads' height anew. Heads that are still in the capping leave it now.
    if (isPowered && (Is(StatusCode::cappingOpenFresh) || Do(CMD_SET_CAPPING, cappingOpen)) &&
        Do(CMD_X_HOME)) {
      return true;  // the next step, Cap, takes the carriage's power away at its end
    }
    CTRL_SetOutput(OutputCode::xPower, 0);
    return false;
  }

  /// Calibrates the carriage's motor: gives the motor power for some seconds, so that its drive finds out how
  /// the rotor stands (the commutation). That can end in a fault, so it is tried several times.
  bool WakeAndShake() {
    constexpr int tries = 5;
    CTRL_ShowProgress("<Calibrating X motor>");
    TWFlogger::Printf(ControlLog(), "Wake and Shake...");
    for (int attempt = 1; attempt <= tries; ++attempt) {
      if (!Pulse(OutputCode::xPower, 5500, 1000)) return false;
      if (!Is(StatusCode::xFault)) return true;
      if (!ResetXFault()) return false;
      TWFlogger::Printf(ControlLog(), "Wake and Shake failed (%d)", attempt);
    }
    return false;
  }

  /// Resets the carriage's drive, and waits up to 30 seconds until its fault is gone.
  bool ResetXFault() {
    // The first code resets the drives of a legacy machine, and the second the carriage's drive. Neither has
    // to be switched off afterwards.
    CTRL_SetOutput(OutputCode::resetLegacyDrives, 1);
    CTRL_SetOutput(OutputCode::xResetFault, 1);
    for (int seconds = 0; seconds < 30 && Is(StatusCode::xFault); ++seconds) {
      if (!Pause(1000)) return false;
    }
    return !Is(StatusCode::xFault);
  }

  /// Brings the carriage to the capping, at half its jog speed, and caps the heads.
  bool Cap() {
    if (!hasX_) return true;
    // This output gives the carriage power and makes it keep its position. When the output goes off at the
    // end, the power goes off as well.
    CTRL_SetOutput(OutputCode::xKeepPosition, 1);
    CTRL_ShowProgress("<Move to capping position>");
    bool isCapped =
        Do(CMD_X_POSITION, Parm("Motion.Carriage.CappingPosition").GetInt(), moveAbsolute, XJogSpeed(2));
    if (isCapped) {
      CTRL_ShowProgress("<Closing capping>");
      isCapped = Do(CMD_SET_CAPPING, cappingClose);
    }
    CTRL_SetOutput(OutputCode::xKeepPosition, 0);
    return isCapped;
  }

  /// Brings the heads of the oldest machines to the height at which they print. They wait there, because the
  /// capping rises to them.
  bool SetHeadHeight() {
    if (!ModelIs(models::withLegacyCapping) || !hasX_ || !hasZ_) return true;
    CTRL_ShowProgress("<Setting head height>");
    const double gap = Parm("HeadGap").GetDouble();
    if (!Do(CMD_Z_POSITION, AboveBelt(gap))) return false;
    plotter_.headGap = static_cast<float>(gap);
    return true;
  }

  plat::Event& cancel_;  ///< set when the homing is to end
  PLOTTER& plotter_ = *ThePlotter;
  /// `hasX_`: the machine has a drive for the carriage. `hasZ_`: it has a drive for the heads' height.
  const bool hasX_ = plotter_.XAxis.IsSet(), hasZ_ = plotter_.ZAxis.IsSet();
  TWFdrvPtr homingRoll_;  ///< the driver of the moving roll, if the roll has to be homed
};

}  // namespace

bool HomeAllAxes(plat::Event& cancel) {
  if (TheBus.stopRequest.is_set()) return true;  // the program ends, so nobody needs the axes any more
  // The program only sets this parameter, and never reads it. Other programs can read it.
  Parm("Status.StartupRetryCount").SetInt(0);
  if (ControlSimulation) {
    NotePauseStart();  // for the event log, which calls the time without prints a pause
    return true;
  }
  if (!IsHomed() || !Is(StatusCode::zReady)) {
    if (!Homing(cancel).Run()) return false;
    // Makes sure that the machine's counters are loaded. Usually they are, since the program's start.
    LoadCounters();
  }
  CTRL_UpdateEnvironment();
  CTRL_UpdateInkStatus();
  CTRL_StartBeltTracker();
  NotePauseStart();
  CTRL_ShowProgress("");
  // This resets the belt's drive, which an earlier error may have stopped. If the drive keeps its fault, the
  // operator is told, but the homing has succeeded. The heads can be capped and cleaned without the belt.
  std::ignore = CTRL_WakeDrive(ThePlotter->YAxis.Axis());
  return true;
}

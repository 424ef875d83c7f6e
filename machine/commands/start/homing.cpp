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
/// nothing to move. The oldest machines are always homed anew.
bool IsHomed() {
  return Is(StatusCode::zReferenced) && !ModelIs(models::withLegacyCapping) && !CTRL_HasLostWiper() &&
         Is(StatusCode::cappingClosedFresh) && Is(StatusCode::xReferenced) &&
         (!ModelIs(models::vxkFamily) || Is(StatusCode::movingRollReferenced));
}

/// Notes when the present pause began, for the event log. Where the operator is asked why the machine was
/// switched off, that time counts as a pause.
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
    const TWFmandate::Scope scope(TWFarea::carriage);
    CTRL_ShowProgress("<Homing Z axis>");
    // On these families the brake of the heads' height is released for 1.5 seconds before the homing.
    if (ModelIs(models::vx3Family | models::vx4Family) && !Pulse(OutputCode::zBrakeRelease, 1500, 0))
      return false;
    if (!Do(CMD_Z_HOME, 0)) return false;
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
    if (!LiftTo(std::max(AboveWiping(travelHeight), 0))) return false;
    if (ModelIs({ZO6evo, ZE7})) {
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

  /// Moves the wiper. After a failure, raises an error unless the wiper's unit reports one itself.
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

  /// Tries whether the belt moves, on machines with a legacy washer. Then makes the belt's present position
  /// its zero.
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
    // The belt's position now jumps to 0, which must not count as a way of the media.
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
      // A stop would refuse a command, but not the request below.
      if (!GoesOn()) return false;
      Plotter.motionUnit.sHomeRequest = 1;
    }
    if (!ModelIs(models::withLegacyCapping) || !hasX_ || !hasZ_) return true;
    CTRL_ShowProgress("<Opening capping>");
    if (!Do(CMD_SET_CAPPING, cappingOpen)) return false;
    return Parm("InkSupply.Cleaning.CappingType").GetInt() != cappingRevision20 ||
           Do(CMD_WIPER_MOVETO, wiperStart);
  }

  /// Homes the carriage, with the heads out of the capping. Its motor first has to find its commutation.
  bool HomeX() {
    const MachineAxis x = plotter_.XAxis.Axis();
    if (!x) return true;
    if (Is(StatusCode::xReferenced)) {
      x->currentLimit = 0;  // the motor may use its full current
      return true;
    }
    const TWFmandate::Scope scope(TWFarea::carriage);
    CTRL_ResetDrive(x);
    if (!ModelIs({VXK, VX3}) && !WakeAndShake()) {
      // A stopped homing raises no error of its own, and CTRL_WakeDrive reports a fault that stays. So the
      // error below tells only of a calibration that has failed without either.
      return GoesOn() && CTRL_WakeDrive(x) && Fail(errorXMotorCalibration);
    }
    // These families switch the motor's power on and off once more before the homing.
    if (ModelIs(models::vx4Family | models::vxkFamily) && !Pulse(OutputCode::xPower, 2000, 1000))
      return false;

    CTRL_SetOutput(OutputCode::xPower, 1);
    const bool isPowered = Pause(500);
    CTRL_ShowProgress("<Homing X axis>");
    if (isPowered && (Is(StatusCode::cappingOpenFresh) || Do(CMD_SET_CAPPING, cappingOpen)) &&
        Do(CMD_X_HOME)) {
      return true;
    }
    CTRL_SetOutput(OutputCode::xPower, 0);
    return false;
  }

  /// Gives the carriage's motor power, so that it finds its commutation. That can end in a fault, so it is
  /// tried several times.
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
    return Do(CMD_Z_POSITION, AboveBelt(Parm("HeadGap").GetDouble()));
  }

  plat::Event& cancel_;  ///< set when the homing is to end
  PLOTTER& plotter_ = *ThePlotter;
  /// Whether the machine has the drives of the carriage and of the heads' height.
  const bool hasX_ = plotter_.XAxis.IsSet(), hasZ_ = plotter_.ZAxis.IsSet();
  TWFdrvPtr homingRoll_;  ///< the driver of the moving roll, if the roll has to be homed
};

}  // namespace

bool HomeAllAxes(plat::Event& cancel) {
  if (TheBus.stopRequest.is_set()) return true;  // the program ends, so nobody needs the axes any more
  Parm("Status.StartupRetryCount").SetInt(0);
  if (ControlSimulation) {
    NotePauseStart();
    return true;
  }
  if (!IsHomed() || !Is(StatusCode::zReady)) {
    if (!Homing(cancel).Run()) return false;
    LoadCounters();
  }
  CTRL_UpdateEnvironment();
  CTRL_UpdateInkStatus();
  CTRL_StartBeltTracker();
  NotePauseStart();
  CTRL_ShowProgress("");
  // If the belt's drive keeps its fault, the operator is told, but the homing has succeeded. The heads can be
  // capped and cleaned without the belt.
  std::ignore = CTRL_WakeDrive(ThePlotter->YAxis.Axis());
  return true;
}

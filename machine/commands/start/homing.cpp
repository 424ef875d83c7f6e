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

bool IsHomed() {
  return Is(StatusCode::zReferenced) && !ModelIs(models::withLegacyCapping) && !CTRL_HasLostWiper() &&
         Is(StatusCode::cappingClosedFresh) && Is(StatusCode::xReferenced) &&
         (!ModelIs(models::vxkFamily) || Is(StatusCode::movingRollReferenced));
}

/// The time that the machine was switched off is the first pause, where its reason is asked for.
void NotePauseStart() {
  PauseStartTime =
      Parm("Settings.EventLog.RequestPowerOffReason").IsOn() ? PowerOffTime() : plat::now().seconds;
}

/// One homing. Each step is true when it has succeeded or this machine does not need it.
class Homing {
 public:
  explicit Homing(plat::Event& cancel) : cancel_(cancel) {}

  bool Run() {
    static constexpr bool (Homing::*steps[])() = {
        &Homing::BeginMovingRoll, &Homing::HomeZ,           &Homing::ClearWiper, &Homing::CheckFold,
        &Homing::CheckBelt,       &Homing::OpenCapping,     &Homing::HomeX,      &Homing::Cap,
        &Homing::SetHeadHeight,   &Homing::AwaitMovingRoll,
    };
    const bool isHomed =
        std::ranges::all_of(steps, [this](auto step) { return !cancel_.is_set() && (this->*step)(); });
    if (!isHomed && homingRoll_) homingRoll_->Abandon(PLOTTER::MovingRollAxis);
    return isHomed;
  }

 private:
  template <class... Arguments>
  static bool Do(MachineCommand command, Arguments... arguments) {
    return CTRL_Execute(command | commandWait, arguments...);
  }
  /// False, and at once, when the homing is cancelled or stopped.
  bool Pause(int ms) { return WaitOut(ms, cancel_); }
  bool GoesOn() { return Pause(0); }
  bool Pulse(OutputCode output, int onMs, int offMs) {
    CTRL_SetOutput(output, 1);
    Pause(onMs);
    CTRL_SetOutput(output, 0);
    return Pause(offMs);
  }

  bool BeginMovingRoll() {
    if (!Is(StatusCode::movingRollReferenced)) homingRoll_ = plotter_.PressureRollDrv.Get();
    CTRL_ResetDrive({homingRoll_, PLOTTER::MovingRollAxis});
    TWFauto_Home(noWait, homingRoll_, PLOTTER::MovingRollAxis, keepValue, keepValue);
    plotter_.UpdateFoldThresholds();
    return true;
  }

  /// The last step: the heads are capped by then, whatever becomes of the roll.
  bool AwaitMovingRoll() {
    if (!homingRoll_ || TWFauto_WaitAxisDone(homingRoll_, PLOTTER::MovingRollAxis)) return true;
    std::ignore = CTRL_WakeDrive({homingRoll_, PLOTTER::MovingRollAxis});  // tells of a fault that stays
    return false;
  }

  bool HomeZ() {
    if (!hasZ_ && hasX_ && !ModelIs(models::withLegacyCapping)) return FailWithoutZ();
    if (!hasZ_ || (Is(StatusCode::zReferenced) && Is(StatusCode::zReady))) return true;
    const TWFmandate::Scope scope(TWFarea::carriage);
    CTRL_ShowProgress("<Homing Z axis>");
    if (ModelIs(models::vx3Family | models::vx4Family) && !Pulse(OutputCode::zBrakeRelease, 1500, 0))
      return false;
    if (!Do(CMD_Z_HOME, 0)) return false;
    if (Is(StatusCode::zReady)) return true;
    CTRL_ShowProgress("<Z not ready! Init fail>");
    TWFlogger::Printf(ControlLog(), "Z not ready! Init fail");
    return Fail(errorZNotReadyAtHoming);
  }

  /// The carriage would drag the heads out of the capping. Tells which device is switched off.
  static bool FailWithoutZ() {
    TheApp->RaiseErrorArg(errorXBlockedByZNotReady,
                          ModelIs(models::vxkFamily) ? xWithoutZDrive : xWithoutCarriageBoard, {});
    return false;
  }

  /// Lifts the heads and takes the wiper out of the carriage's way.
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
      Do(CMD_WIPER_HOME);  // a wiper that stays in the way is found by the carriage's interlock
    } else if (!Is(StatusCode::wiperAtHome)) {
      CTRL_ShowProgress("<Moving down wiper>");
      return MoveWiper(wiperDown);
    }
    return true;
  }

  /// Heads that stand higher stay there: they may print onto thick media, and the carriage would drag them
  /// over it.
  static bool LiftTo(std::int32_t height) {
    CTRL_UpdateEncoders();
    return !actions::IsBelow(height) || Do(CMD_Z_POSITION, height);
  }

  /// Until the wiper is found the heads may go nowhere but to 0.
  bool FindWiper() {
    CTRL_ShowProgress("<Moving down wiper>");
    CTRL_WaitForOthers(CMD_Z_POSITION, actions::usualSeconds);  // the heads may still be rising
    if (!LiftTo(0) || !MoveWiper(wiperDown) || !Pause(longestWordMs)) return false;
    WiperLost = !Is(StatusCode::pathFreeOfWiper);
    return WiperLost == 0 || Fail(errorWiperPositionUnknown);
  }

  bool MoveWiper(WiperTarget target) {
    return Do(CMD_WIPER_MOVETO, target) || (Pause(longestWordMs) && Fail(errorWiperPositionUnknown));
  }
  /// The wiper's unit may tell of a failure a moment later, or not at all.
  static constexpr int longestWordMs = 1000;

  /// A single reading is not believed.
  bool CheckFold() {
    return !Is(StatusCode::foldDetected) || !Is(StatusCode::foldDetected) || Fail(errorHomingAbortedByFold);
  }

  bool CheckBelt() {
    const TWFdrvPtr belt = plotter_.YAxis.Get();
    if (!belt) return true;
    if (ModelIs(models::withLegacyWasher)) {
      CTRL_ShowProgress("<Check belt motion>");
      CTRL_SetOutput(OutputCode::yKeepPosition, 1);
      const bool hasMoved = MoveBeltToAndFro();
      CTRL_SetOutput(OutputCode::yKeepPosition, 0);
      if (!hasMoved) return false;
      CTRL_Delay(1000);
    }
    CTRL_ResetDrive(plotter_.YAxis.Axis());
    CTRL_StopBeltTracker();  // the jump is no way of the media
    belt->OfferConfig("HomePosition", {0});
    return true;
  }

  static bool MoveBeltToAndFro() {
    constexpr int counts = 1000;
    if (!Do(CMD_Y_POSITION, counts, moveRelative, YJogSpeed())) return false;
    CTRL_Delay(200);
    return Do(CMD_Y_POSITION, -counts, moveRelative, YJogSpeed());
  }

  /// Opens the capping of a legacy machine, whose moving roll homes meanwhile.
  bool OpenCapping() {
    if (Parm("Options.EnableMovingRoll").IsOn()) {
      if (!GoesOn()) return false;  // the request below is no command, which a stop would refuse
      Plotter.motionUnit.sHomeRequest = 1;
    }
    if (!ModelIs(models::withLegacyCapping) || !hasX_ || !hasZ_) return true;
    CTRL_ShowProgress("<Opening capping>");
    if (!Do(CMD_SET_CAPPING, cappingOpen)) return false;
    return Parm("InkSupply.Cleaning.CappingType").GetInt() != cappingRevision20 ||
           Do(CMD_WIPER_MOVETO, wiperStart);
  }

  bool HomeX() {
    const MachineAxis x = plotter_.XAxis.Axis();
    if (!x) return true;
    if (Is(StatusCode::xReferenced)) {
      x->currentLimit = 0;
      return true;
    }
    const TWFmandate::Scope scope(TWFarea::carriage);
    CTRL_ResetDrive(x);
    if (!ModelIs({VXK, VX3}) && !WakeAndShake()) {
      return GoesOn() && CTRL_WakeDrive(x) && Fail(errorXMotorCalibration);  // a fault that stays is told of
    }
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

  /// The carriage's motor finds its commutation when it first gets power, which can end in a fault.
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

  bool ResetXFault() {
    CTRL_SetOutput(OutputCode::resetLegacyDrives, 1);
    CTRL_SetOutput(OutputCode::xResetFault, 1);
    for (int seconds = 0; seconds < 30 && Is(StatusCode::xFault); ++seconds) {
      if (!Pause(1000)) return false;
    }
    return !Is(StatusCode::xFault);
  }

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

  /// Where the capping rises to the heads, they wait at the height at which they print.
  bool SetHeadHeight() {
    if (!ModelIs(models::withLegacyCapping) || !hasX_ || !hasZ_) return true;
    CTRL_ShowProgress("<Setting head height>");
    return Do(CMD_Z_POSITION, AboveBelt(Parm("HeadGap").GetDouble()));
  }

  plat::Event& cancel_;
  PLOTTER& plotter_ = *ThePlotter;
  const bool hasX_ = plotter_.XAxis.IsSet(), hasZ_ = plotter_.ZAxis.IsSet();
  TWFdrvPtr homingRoll_;
};

}  // namespace

bool HomeAllAxes(plat::Event& cancel) {
  if (TheBus.stopRequest.is_set()) return true;  // the program ends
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
  // A fault that stays is only told of: the heads can be capped and cleaned without the belt.
  std::ignore = CTRL_WakeDrive(ThePlotter->YAxis.Axis());
  return true;
}

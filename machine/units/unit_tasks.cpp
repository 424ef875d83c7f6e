#include "machine/units/unit_tasks.h"

#include <algorithm>
#include <cstdlib>
#include <span>
#include <utility>

#include "frameworklib/core/app.h"
#include "frameworklib/core/socket.h"
#include "machine/commands/actions/actions.h"
#include "machine/commands/modes.h"
#include "machine/log_channels.h"
#include "machine/plotter.h"
#include "model/codes/machine_errors.h"
#include "model/codes/machine_keys.h"
#include "model/parameters.h"
#include "model/words/job_state.h"
#include "model/words/machine_state.h"
#include "model/words/shared_variables.h"
#include "model/words/warnings.h"

namespace {

/// Returns true while a job runs or the media is being fed.
bool BeltIsInUse() {
  return JobRuns() || MediaIsFed();
}

/// Pauses the job, and has the panel stop a feed. Does not wait for either.
void PauseAndStopFeeding() {
  CTRL_EnterLocalMode();
  TWFapp::PostPanelUpdate(keyMediaStop, /*ignored=*/0);
}

/// Begins a move to `position` (encoder counts), with the speed and the ramps that the axis already has.
void StartMove(const MachineAxis& axis, std::int32_t position) {
  TWFauto_Move(noWait, axis.driver, axis.index, moveAbsolute, position, keepValue, keepValue, keepValue,
               keepValue);
}

/// Converts m/s into what a linked unit's PLC counts in: steps of 50 mm/min.
float LinkSpeed(float speed) {
  return speed * 60 * 1000 / 50;
}

/// Tells for the carriage and for the media whether one of their covers is open.
struct OpenCovers {
  bool carriage = false, media = false;
};

/// Finds the open covers, and sets the texts by which the panel names them. When several covers of one kind
/// are open, the panel names the first.
OpenCovers WalkCovers(SafetyWords& safety) {
  OpenCovers open;
  for (SafetyInput& cover : safety.covers) {
    if (cover.input == 0) break;      // the end of the list
    cover.delay.Write(cover.closed);  // keeps the delayed copy of `closed` up to date
    if (cover.closed) continue;
    if (cover.kind == coverOfCarriage && !std::exchange(open.carriage, true)) {
      safety.carriageCoverText = cover.text.load();
    }
    if (cover.kind == coverOfMedia && !std::exchange(open.media, true)) {
      safety.mediaCoverText = cover.text.load();
    }
  }
  return open;
}

}  // namespace

// The dryer

void LINK_UpdateOutputs() {
  constexpr int standstill = 10;  // rpm of the belt's motor; a slower belt counts as standing
  LinkWords& link = ThePlotter->link;
  link.feedingSpeed.SetValue(LinkSpeed(MediaFeedingSpeed.Value()));
  link.productionSpeed.SetValue(LinkSpeed(AverageProductionSpeed.Value()));
  const int speed = ThePlotter->YAxis.Axis().Words().speed;
  link.forward = speed > standstill;
  link.backward = speed < -standstill;
  link.printing = JobIsPrinting();
}

void DRYER_LinkTask::Run() {
  // A dryer with a program of its own tells of its troubles. A dryer with a PLC only has to be told how the
  // media moves.
  const int kind = MODEL_GetOption();  // the kind of dryer that the machine's settings name
  if (kind == dryerProgram) FollowProgram();
  if (kind != dryerLinkPlc) return;
  LINK_UpdateOutputs();
  // This kind of dryer does not tell of its troubles, so its two warnings are kept clear.
  SetMachineWarning(warningDryerNotReady, false);
  SetMachineWarning(warningDryerFailure, false);
}

void DRYER_LinkTask::FollowProgram() {
  constexpr int refusalPeriodMs = 1000;
  const DryerProgramWords& dryer = ThePlotter->dryerProgram;
  // A dryer without media in it need not be ready, and without a connection nobody knows how the dryer is. So
  // the dryer counts as not ready only when it holds media and is connected.
  const bool notReady =
      !dryer.Ready.Value() && dryer.FabricPresent.Value() && dryer.link && dryer.link->IsConnected();
  const bool fault = dryer.Fault.Value();
  SetMachineWarning(warningDryerNotReady, notReady);
  // The dryer's program also tells when its roll of printed media is full. The machine's own winder has the
  // same warning, so this task clears the warning only when it has set it.
  const bool isRollFull = dryer.MaxDiamReached.Value();
  if (isRollFull || wasRollFull_) SetMachineWarning(warningWinderMaxDiameter, isRollFull);
  wasRollFull_ = isRollFull;
  // SetMachineWarning returns true only when the warning has changed.
  const bool faultBegins = SetMachineWarning(warningDryerFailure, fault) && fault;

  // A feed that has begun although the dryer is not ready is stopped at once, and once a second while it goes
  // on.
  const bool refused = notReady && MediaIsFed();
  const bool refusalIsDue = refusal_.TickIfEnabled(refused, refusalPeriodMs) || (refused && !feedWasRefused_);
  feedWasRefused_ = refused;
  if (faultBegins || refusalIsDue) PauseAndStopFeeding();
}

// Covers

void COVERS_Task::Run() {
  // The program gets a status only from some of the first six devices, so it need not look at the last two.
  constexpr std::size_t watchedDevices = 6;
  SafetyWords& safety = ThePlotter->safety;
  // A request to pause comes from the safety controller. The panel gets each one once, when it begins.
  const bool pauseRequested = safety.pauseRequest;
  if (pauseRequested && !pauseWasRequested_) TWFapp::PostPanelUpdate(keyPause, /*ignored=*/1);
  pauseWasRequested_ = pauseRequested;

  OpenCovers open = WalkCovers(safety);
  // With "-debug_auto" no bus runs, so all covers seem to be open.
  if (TheApp->debugAutomation) open = {};
  Plotter.carriageHalt = open.carriage;
  Plotter.media.halt = open.media;
  safety.deviceAlarm = std::ranges::any_of(
      std::span(safety.devices).first(watchedDevices),
      [](const SafetyDevice& device) { return (device.status & SafetyDevice::alarm) != 0; });
  SetServiceMode();

  const bool carriageChanged = SetMachineWarning(warningCarriageCover, open.carriage);
  const bool mediaChanged = SetMachineWarning(warningMediaCover, open.media);
  if (!carriageChanged && !mediaChanged) return;
  // These two warnings change when a cover is opened, and again when the covers are shut. By the second
  // change job and feed have usually stopped already, so nothing is left to stop.
  PauseAndStopFeeding();
  Plotter.introduction.lowerRequest = 0;  // the pressure roll is not lowered any more
  TWFlogger::Printf(MainAppLog(), "%s due to covers status changed",
                    JobRuns() ? "EnterLocalMode" : "MediaFeedStop");
}

void COVERS_Task::SetServiceMode() {
  constexpr int pulseMs = 500;  // how long a pulse takes the signal away
  SafetyWords& safety = ThePlotter->safety;
  const bool pulses = safety.servicePulse;
  const int level = TheApp->login.with([](const TWFlogin& login) { return login.userLevel; });
  safety.serviceMode = !pulses && level >= levelTWAdministrator;
  if (servicePulse_.TickIfEnabled(pulses, pulseMs)) safety.servicePulse = 0;
}

// Washer

void WASHER_TimerTask::Run() {
  WatchCooler();
  // A washer that is up goes down when the belt has not been used for this many seconds. With 0 it stays up.
  const int timeout = Plotter.washer.timeout;
  const bool standsIdle = Plotter.washer.WasherUpInput && timeout != 0 && !BeltIsInUse();
  if (idle_.TickIfEnabled(standsIdle, std::int64_t{timeout} * 1000))
    StartMove(ThePlotter->WasherDrv.Axis(), /*position=*/0);  // down, away from the belt
  PulseAntiFoam();
}

void WASHER_TimerTask::WatchCooler() {
  const MachineAxis belt = ThePlotter->YAxis.Axis();
  const bool overloaded = ThePlotter->belt.coolerOverload && belt.IsBusy();
  if (overloaded && !overloadReported_) TWFauto_ReportBusError(errorYMotorCooler, 0, 0, 0, {});
  overloadReported_ = overloaded;
  if (overloaded) belt.HaltMotion();
}

void WASHER_TimerTask::PulseAntiFoam() {
  auto& washer = Plotter.washer;
  const int length = washer.antiFoamPulse;  // in ms; 0 when no pulse is asked for
  // A pulse begins only when the washer is up. Once the pump runs, the pulse goes on to its end, even if the
  // washer is lowered meanwhile.
  const bool pulses = length != 0 && (washer.WasherUpInput || washer.antiFoamPump);
  const bool isOver = pulse_.TickIfEnabled(pulses, length);
  if (pulses) washer.antiFoamPump = !isOver;
  if (isOver) washer.antiFoamPulse = 0;
}

// Media

void MEDIA_DetectTask::Run() {
  constexpr int longestGapMs = 2000;  // how long the media may be gone before the job pauses
  if (!JobRuns()) return state_.Go(State::init);
  const bool present = Plotter.media.present;
  switch (state_.Get()) {
    case State::init:  // The job has just begun. If there is no media, none can run out.
      state_.Go(present ? State::check : State::disabled);
      break;
    case State::disabled:  // the media is not watched any more until the job ends
      break;
    case State::check:
      if (!present) state_.Go(State::checkCount);
      break;
    case State::checkCount:
      if (present) {
        state_.Go(State::check);
      } else if (state_.After(longestGapMs) && CTRL_IsRemoteMode()) {  // in local mode the job waits already
        TWFlogger::Printf(MainAppLog(), "EnterLocalMode due to media end");
        ThePlotter->media.ended = 1;  // the panel then shows why the job pauses
        CTRL_EnterLocalMode();
        state_.Go(State::disabled);
      }
      break;
  }
}

void MEDIA_SpeedTask::Run() {
  constexpr int periodMs = 5;
  const MachineAxis belt = ThePlotter->YAxis.Axis();
  if (!belt) return;
  if (period_.Tick(periodMs)) {
    const double speed = belt->speed;  // in rpm of the belt's motor
    MediaFeedingSpeed.Set(static_cast<float>(speed * Plotter.belt.speedFactor));     // m/s
    MediaFeedForward.Set(speed * 100 / Parm("Motion.Belt.MaxSpeedRange").GetInt());  // % of the belt's range
  }
  // The safety controller gets this variable as an output.
  if (ThePlotter->SafetyPlcDrv.IsSet()) MediaIsMoving.Set(belt.IsBusy());
}

void FOLD_StopTask::Run() {
  auto& fold = Plotter.fold;
  // A reading of 0 means that the board has told nothing yet, or that there are no sensors.
  if (fold.abortSensor.IsRawZero()) return;
  // The board sets the latch of a sensor when the sensor finds a fold. Both sensors pause a job: the thread
  // "timed events" does that when `detected` is set. Only the sensor for an abort also stops the carriage.
  fold.detected = fold.abortLatch || fold.pauseLatch;
  if (!fold.abortLatch) {
    reported_ = false;
    return;
  }
  const MachineAxis carriage = ThePlotter->XAxis.Axis();
  // The error comes once for each fold, and only if the carriage was moving.
  if (carriage.IsBusy() && !std::exchange(reported_, true)) {
    TWFauto_ReportBusError(errorFold, foldOnBelt, 0, 0, {});
  }
  // This is repeated in each cycle, so a motion that begins later is stopped as well.
  carriage.HaltMotion();
}

void ESB_Task::Run() {
  const auto& wanted = Plotter.electrostaticBars;
  StaticBarsWords& bars = ThePlotter->staticBars;
  const bool enabled = wanted.enable;
  const bool standsIdle = wanted.timeout != 0 && !BeltIsInUse();  // a time-out of 0 s means none
  const bool timedOut = idle_.TickIfEnabled(enabled && standsIdle, wanted.timeout * 1000);
  // While the belt stands, bars that are on stay on until the time-out, and bars that are off stay off.
  bars.enable = enabled && (!standsIdle || (bars.enable && !timedOut));
  bars.power.SetInt(wanted.power);
  bars.discharge = wanted.discharge && bars.enable;  // an optional bar, on only together with the others
}

// The durability test of the heads' height

void ZAXIS_DurabilityTask::Run() {
  constexpr int stroke = 2000;  // encoder counts above the capping position
  constexpr int pauseMs = 300;
  constexpr int mostCycles = 10'000;  // the count of the rounds begins at 0 again after this
  PLOTTER& plotter = *ThePlotter;
  // The mandate is taken anew until the test runs. So the next stop after the start ends the test.
  if (!plotter.ZDurabilityRun) mandate_ = TWFmandate();
  if (!mandate_.Holds() || Plotter.emergencyHalt ||
      HasMachineWarning(warningCarriageCover | warningMediaCover)) {
    plotter.ZDurabilityRun = 0;
  }
  if (!plotter.ZDurabilityRun) {
    GiveUpStroke();
    return state_.Go(State::idle);
  }

  // Each round moves the heads up and back to position 0. After both moves the heads rest for a moment,
  // before their deviation from the target is noted.
  switch (state_.Get()) {
    case State::idle:
      plotter.ZDurabilityCycles = plotter.ZDurabilityCycles < mostCycles ? plotter.ZDurabilityCycles + 1 : 0;
      StartStroke(Parm("Motion.Carriage.CappingPositionZ").GetInt() + stroke, State::toTop);
      break;
    case State::toTop:
      FollowStroke(State::atTop);
      break;
    case State::atTop:
      if (!state_.After(pauseMs)) break;
      NoteDeviation();
      StartStroke(0, State::toZero);
      break;
    case State::toZero:
      FollowStroke(State::atZero);
      break;
    case State::atZero:
      if (!state_.After(pauseMs)) break;
      NoteDeviation();
      state_.Go(State::idle);
      break;
  }
}

void ZAXIS_DurabilityTask::StartStroke(std::int32_t target, State moving) {
  const MachineAxis z = ThePlotter->ZAxis.Axis();
  target_ = target;
  StartMove(z, target);
  // Others can see by the request's ticket whether the heads still move for this test.
  ThePlotter->ZDurabilityStroke = actions::NewestRequest(z);
  state_.Go(moving);
}

void ZAXIS_DurabilityTask::FollowStroke(State arrived) {
  constexpr int longestStrokeMs = 30'000;
  if (!ThePlotter->ZAxis.Axis().IsMoving()) return state_.Go(arrived);
  if (!state_.After(longestStrokeMs)) return;
  // This ends the test, but leaves the move that is under way to the driver of the heads' axis. The heads go
  // on until they arrive, or until the driver gives the move up (TWFaxis::timeout). GiveUpStroke does not end
  // this move, because it does nothing in the state `idle`.
  ThePlotter->ZDurabilityRun = 0;
  state_.Go(State::idle);
  TWFauto_ReportBusError(errorZDurability, zTestTimeout, 0, 0, {});
}

void ZAXIS_DurabilityTask::GiveUpStroke() const {
  const MachineAxis z = ThePlotter->ZAxis.Axis();
  const bool isUnderWay = state_.Is(State::toTop) || state_.Is(State::toZero);
  if (isUnderWay && z && actions::NewestRequest(z) == ThePlotter->ZDurabilityStroke) {
    z.driver->Abandon(z.index);
  }
}

void ZAXIS_DurabilityTask::NoteDeviation() const {
  constexpr int tolerance = 50;  // encoder counts; a greater deviation counts as an error of the axis
  const std::int32_t deviation = target_ - ThePlotter->ZAxis.Axis().Words().position;
  ThePlotter->ZDurabilityDeviation = deviation;
  if (std::abs(deviation) >= tolerance) ThePlotter->ZDurabilityError = 1;
}

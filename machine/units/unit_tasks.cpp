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

bool BeltIsInUse() {
  return JobRuns() || MediaIsFed();
}

void PauseAndStopFeeding() {
  CTRL_EnterLocalMode();
  TWFapp::PostPanelUpdate(keyMediaStop, 0);
}

void StartMove(const MachineAxis& axis, std::int32_t position) {
  TWFauto_Move(noWait, axis.driver, axis.index, moveAbsolute, position, keepValue, keepValue, keepValue,
               keepValue);
}

/// Converts m/s into what a linked unit's PLC counts in: steps of 50 mm/min.
float LinkSpeed(float speed) {
  return speed * 60 * 1000 / 50;
}

struct OpenCovers {
  bool carriage = false, media = false;
};

/// The first open cover of each kind gives its text.
OpenCovers WalkCovers(SafetyWords& safety) {
  OpenCovers open;
  for (SafetyInput& cover : safety.covers) {
    if (cover.input == 0) break;
    cover.delay.Write(cover.closed);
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

// Dryer

void LINK_UpdateOutputs() {
  constexpr int standstill = 10;  // rpm
  LinkWords& link = ThePlotter->link;
  link.feedingSpeed.SetValue(LinkSpeed(MediaFeedingSpeed.Value()));
  link.productionSpeed.SetValue(LinkSpeed(AverageProductionSpeed.Value()));
  const int speed = ThePlotter->YAxis.Axis().Words().speed;
  link.forward = speed > standstill;
  link.backward = speed < -standstill;
  link.printing = JobIsPrinting();
}

void DRYER_LinkTask::Run() {
  const int kind = MODEL_GetOption();
  if (kind == dryerProgram) FollowProgram();
  if (kind != dryerLinkPlc) return;
  LINK_UpdateOutputs();
  SetMachineWarning(warningDryerNotReady, false);
  SetMachineWarning(warningDryerFailure, false);
}

void DRYER_LinkTask::FollowProgram() {
  constexpr int refusalPeriodMs = 1000;
  const DryerProgramWords& dryer = ThePlotter->dryerProgram;
  const bool notReady =
      !dryer.Ready.Value() && dryer.FabricPresent.Value() && dryer.link && dryer.link->IsConnected();
  const bool fault = dryer.Fault.Value();
  SetMachineWarning(warningDryerNotReady, notReady);
  SetMachineWarning(warningWinderMaxDiameter, dryer.MaxDiamReached.Value());
  const bool faultBegins = SetMachineWarning(warningDryerFailure, fault) && fault;

  const bool refused = notReady && MediaIsFed();
  const bool refusalIsDue = refusal_.TickIfEnabled(refused, refusalPeriodMs) || (refused && !feedWasRefused_);
  feedWasRefused_ = refused;
  if (faultBegins || refusalIsDue) PauseAndStopFeeding();
}

// Covers

void COVERS_Task::Run() {
  constexpr std::size_t watchedDevices = 6;
  SafetyWords& safety = ThePlotter->safety;
  const bool pauseRequested = safety.pauseRequest;
  if (pauseRequested && !pauseWasRequested_) TWFapp::PostPanelUpdate(keyPause, 1);
  pauseWasRequested_ = pauseRequested;

  OpenCovers open = WalkCovers(safety);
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
  PauseAndStopFeeding();
  Plotter.introduction.lowerRequest = 0;
  TWFlogger::Printf(MainAppLog(), "%s due to covers status changed",
                    JobRuns() ? "EnterLocalMode" : "MediaFeedStop");
}

void COVERS_Task::SetServiceMode() {
  constexpr int pulseMs = 500;
  SafetyWords& safety = ThePlotter->safety;
  const bool pulses = safety.servicePulse;
  const int level = TheApp->login.with([](const TWFlogin& login) { return login.userLevel; });
  safety.serviceMode = !pulses && level >= levelTWAdministrator;
  if (servicePulse_.TickIfEnabled(pulses, pulseMs)) safety.servicePulse = 0;
}

// Washer

void WASHER_TimerTask::Run() {
  WatchCooler();
  const int timeout = Plotter.washer.timeout;
  const bool standsIdle = Plotter.washer.WasherUpInput && timeout != 0 && !BeltIsInUse();
  if (idle_.TickIfEnabled(standsIdle, std::int64_t{timeout} * 1000))
    StartMove(ThePlotter->WasherDrv.Axis(), 0);
  PulseAntiFoam();
}

void WASHER_TimerTask::WatchCooler() {
  const MachineAxis belt = ThePlotter->YAxis.Axis();
  const bool overloaded = ThePlotter->belt.coolerOverload && belt.IsBusy();
  if (overloaded && !overloadReported_) TWFauto_ReportBusError(errorYMotorCooler, 0, 0, 0, {});
  overloadReported_ = overloaded;
  if (overloaded) belt.RequestReset();
}

// A pulse waits for the washer to be up. One that has begun ends in time, wherever the washer is by then.
void WASHER_TimerTask::PulseAntiFoam() {
  auto& washer = Plotter.washer;
  const int length = washer.antiFoamPulse;
  const bool pulses = length != 0 && (washer.WasherUpInput || washer.antiFoamPump);
  const bool isOver = pulse_.TickIfEnabled(pulses, length);
  if (pulses) washer.antiFoamPump = !isOver;
  if (isOver) washer.antiFoamPulse = 0;
}

// Media

void MEDIA_DetectTask::Run() {
  constexpr int longestGapMs = 2000;
  if (!JobRuns()) return state_.Go(State::init);
  const bool present = Plotter.media.present;
  switch (state_.Get()) {
    case State::init:
      state_.Go(present ? State::check : State::disabled);
      break;
    case State::disabled:
      break;
    case State::check:
      if (!present) state_.Go(State::checkCount);
      break;
    case State::checkCount:
      if (present) {
        state_.Go(State::check);
      } else if (state_.After(longestGapMs) && CTRL_IsRemoteMode()) {
        TWFlogger::Printf(MainAppLog(), "EnterLocalMode due to media end");
        ThePlotter->media.ended = 1;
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
    const double speed = belt->speed;
    MediaFeedingSpeed.Set(static_cast<float>(speed * Plotter.belt.speedFactor));
    MediaFeedForward.Set(speed * 100 / Parm("Motion.Belt.MaxSpeedRange").GetInt());
  }
  if (ThePlotter->SafetyPlcDrv.IsSet()) MediaIsMoving.Set(belt.IsBusy());
}

void FOLD_StopTask::Run() {
  auto& fold = Plotter.fold;
  if (fold.abortSensor.IsRawZero()) return;  // the board has told nothing yet, or has no sensors
  fold.detected = fold.abortLatch || fold.pauseLatch;
  if (!fold.abortLatch) {
    reported_ = false;
    return;
  }
  const MachineAxis carriage = ThePlotter->XAxis.Axis();
  if (carriage.IsBusy() && !std::exchange(reported_, true)) {
    TWFauto_ReportBusError(errorFold, foldOnBelt, 0, 0, {});
  }
  carriage.RequestReset();
}

void ESB_Task::Run() {
  const auto& wanted = Plotter.electrostaticBars;
  StaticBarsWords& bars = ThePlotter->staticBars;
  const bool enabled = wanted.enable;
  const bool standsIdle = wanted.timeout != 0 && !BeltIsInUse();
  const bool timedOut = idle_.TickIfEnabled(enabled && standsIdle, wanted.timeout * 1000);
  bars.enable = enabled && (!standsIdle || (bars.enable && !timedOut));
  bars.power.SetInt(wanted.power);
  bars.discharge = wanted.discharge && bars.enable;
}

// Z durability

void ZAXIS_DurabilityTask::Run() {
  constexpr int stroke = 2000;  // counts above the capping
  constexpr int pauseMs = 300, mostCycles = 10'000;
  PLOTTER& plotter = *ThePlotter;
  if (!plotter.ZDurabilityRun) mandate_ = TWFmandate();
  if (!mandate_.Holds() || Plotter.emergencyHalt ||
      HasMachineWarning(warningCarriageCover | warningMediaCover)) {
    plotter.ZDurabilityRun = 0;
  }
  if (!plotter.ZDurabilityRun) {
    GiveUpStroke();
    return state_.Go(State::idle);
  }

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
  ThePlotter->ZDurabilityStroke = actions::NewestRequest(z);
  state_.Go(moving);
}

void ZAXIS_DurabilityTask::FollowStroke(State arrived) {
  constexpr int longestStrokeMs = 30'000;
  if (!ThePlotter->ZAxis.Axis().IsMoving()) return state_.Go(arrived);
  if (!state_.After(longestStrokeMs)) return;
  ThePlotter->ZDurabilityRun = 0;
  state_.Go(State::idle);
  TWFauto_ReportBusError(errorZDurability, zTestTimeout, 0, 0, {});
}

/// Abandons the stroke under way, but not a lift of the heads that somebody has asked for since.
void ZAXIS_DurabilityTask::GiveUpStroke() const {
  const MachineAxis z = ThePlotter->ZAxis.Axis();
  const bool isUnderWay = state_.Is(State::toTop) || state_.Is(State::toZero);
  if (isUnderWay && z && actions::NewestRequest(z) == ThePlotter->ZDurabilityStroke) {
    z.driver->Abandon(z.index);
  }
}

void ZAXIS_DurabilityTask::NoteDeviation() const {
  constexpr int tolerance = 50;  // counts
  const std::int32_t deviation = target_ - ThePlotter->ZAxis.Axis().Words().position;
  ThePlotter->ZDurabilityDeviation = deviation;
  if (std::abs(deviation) >= tolerance) ThePlotter->ZDurabilityError = 1;
}

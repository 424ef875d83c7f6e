#include "machine/families/vx4_tasks.h"

#include <tuple>
#include <utility>

#include "frameworklib/core/app.h"
#include "machine/commands/modes.h"
#include "machine/inside/machine_axis.h"
#include "machine/log_channels.h"
#include "machine/plotter.h"
#include "model/codes/machine_errors.h"
#include "model/codes/machine_keys.h"
#include "model/parameters.h"
#include "model/words/job_state.h"
#include "model/words/shared_variables.h"
#include "model/words/warnings.h"

namespace {

using Keys = Vx4Words::Keys;

}  // namespace

// The keys

void VX4_MediaMoveTask::Run() {
  AdjustBeltSpeed();
  Plotter.buttons.pause = plotter_.vx4.IsPressed(&Keys::pause);
  const bool isFeedPressed = plotter_.vx4.IsPressed(&Keys::mediaForward);
  if (OperatorMayFeed()) {
    Plotter.buttons.mediaForward = isFeedPressed;
    FollowFeedKey();
  } else {
    // A key that is pressed during a job has to be released first, or the job's pause would begin a feed.
    std::ignore = feedKey_.Moves(isFeedPressed, true);
    state_.Go(State::idle);
  }
  if (pause_.Rises(Plotter.buttons.pause)) {
    TWFapp::PostPanelUpdate(keyPause, 1);
    state_.Go(State::idle);
  }
  FollowHaltKeys();
}

void VX4_MediaMoveTask::AdjustBeltSpeed() {
  const MachineAxis belt = plotter_.YAxis.Axis();
  if (!belt) return;
  const Vx4Words& keys = plotter_.vx4;
  const bool faster = keys.IsPressed(&Keys::unwinderForward) || keys.IsPressed(&Keys::winderForward);
  const bool slower = keys.IsPressed(&Keys::unwinderReverse) || keys.IsPressed(&Keys::winderReverse);
  // The drive is also told of the feed's end: it would keep a step for the next feed.
  const int step = MediaIsFed() ? faster - slower : 0;
  if (std::exchange(speedStep_, step) != step) belt.driver->SetConfig("AdjustJogSpeed", {belt.index, step});
}

void VX4_MediaMoveTask::FollowFeedKey() {
  constexpr int longPressMs = 2000;
  const bool isPressed = Plotter.buttons.mediaForward, isAnyPressed = isPressed || Plotter.buttons.pause;
  const bool isHalted = MachineState == MachineStateCode::booting || MachineState == MachineStateCode::halt;
  const bool mayBegin = feedKey_.Moves(isPressed, isHalted) && !isHalted;
  const auto post = [this](MachineKey key, int argument, State next) {
    const TWFmandate::Scope scope(pressMandate_);
    TWFapp::PostPanelUpdate(key, argument);
    state_.Go(next);
  };
  switch (state_.Get()) {
    case State::idle:
      if (!mayBegin) return;
      TWFlogger::Printf(AutomatLog(), "START");
      pressMandate_ = TWFmandate();
      return state_.Go(MediaIsFed() ? State::moving : State::pressed);
    case State::pressed:
      if (!isPressed) return post(keyMediaForward, 1, State::moving);
      if (state_.HasLasted(longPressMs)) post(keyMediaReverse, 1, State::waitRelease);
      return;
    case State::waitRelease:
      if (!isPressed) state_.Go(State::moving);
      return;
    case State::moving:
      if (isAnyPressed) return post(keyMediaStop, 0, State::stop);
      if (!MediaIsFed()) state_.Go(State::idle);
      return;
    case State::stop:
      if (!isAnyPressed) state_.Go(State::idle);
      return;
  }
}

void VX4_MediaMoveTask::FollowHaltKeys() {
  using enum MachineStateCode;
  const MachineStateCode state = MachineState;
  if (state <= initializationRequired || !Parm("Options.EnableTUVAltRestore").IsOn()) return;

  // Another thread may change the state just now, as for an emergency. Then the next cycle looks again.
  MachineStateCode before = state;
  const Keys& keys = plotter_.vx4.machineKeys;
  if (!keys.haltKey) {
    if (state == halt || !MachineState.compare_exchange(before, halt)) return;
    // An emergency is over when the halt is, and has left the machine in need of homing.
    stateBeforeHalt_ = state == emergency ? initializationRequired : state;
    TWFlogger::Printf(AutomatLog(), "Efw.SetStatus ST_HALT_STATUS");
    // The page of that state has no button to stop a feed.
    TWFapp::PostPanelUpdate(keyMediaStop, 0);
  } else if (state == halt && keys.restoreHalt && !Plotter.emergencyHalt &&
             MachineState.compare_exchange(before, stateBeforeHalt_)) {
    TWFlogger::Printf(AutomatLog(), "Efw.SetStatus ST_RUNNING");
  }
}

// The vacuum plate

void VX4_VacuumZonesTask::Run() {
  // For each level a bit for each zone, the first lowest.
  static constexpr std::array<unsigned, 5> narrow = {0b001, 0b011, 0b111, 0, 0};
  static constexpr std::array<unsigned, 5> wide = {0b00001, 0b00101, 0b00111, 0b01111, 0b11111};
  const auto& levels = isWide_ ? wide : narrow;
  const std::size_t level = Plotter.vacuum.level;
  unsigned zones = Plotter.vacuum.request && level < levels.size() ? levels[level] : 0;
  for (TWFflag& zone : plotter_.vx4.vacuumZones) {
    zone = zones & 1;
    zones >>= 1;
  }
}

// The supply

void VX4_PhaseCheckTask::Run() {
  // After a start the cycle may run for a while before the board first tells of its inputs.
  constexpr int faultMs = 2000;
  const bool isFaulty = !plotter_.phasesOk && !plotter_.phasesReported;
  if (!timer_.TickIfEnabled(isFaulty, faultMs)) return;
  plotter_.phasesReported = 1;
  TheApp->RaiseErrorText(errorPhases, {});
}

// The external feeder

VX4_ExternalFeederTask::~VX4_ExternalFeederTask() {
  if (isLearning_) JogWinder(false);
}

void VX4_ExternalFeederTask::Run() {
  constexpr int longestLearningMs = 15000;
  TWFparm& vacuum = Parm("Status.FeederVacuum");
  const bool isOn = vacuum.IsOn(), isDirectionUnknown = HasMachineWarning(warningWinderNotReady);
  if (isOn && !plotter_.dryer.fan && isDirectionUnknown) JogWinder(true);
  plotter_.dryer.heater = isOn;
  plotter_.dryer.fan = isOn;

  if (isLearning_ && !isDirectionUnknown) {
    JogWinder(false);
  } else if (isLearning_ && !mandate_.Holds()) {
    JogWinder(false);
    vacuum.SetInt(0);  // or nobody could begin it anew
  } else if (isLearning_ && learning_.Tick(longestLearningMs)) {
    JogWinder(false);
    vacuum.SetInt(0);
    TWFapp::PostPanelUpdate(keyMediaStop, 0);
  }
  SetMachineWarning(warningFeederNotReady, plotter_.winder.feederNotReady);
}

void VX4_ExternalFeederTask::JogWinder(bool on) {
  isLearning_ = on;
  mandate_ = TWFmandate().For(TWFarea::media);
  plotter_.winder.jogReverseRequest = on;
  learning_.Reset();
}

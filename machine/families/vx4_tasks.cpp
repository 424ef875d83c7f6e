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
    // On this family only FollowFeedKey reads this word. So the word may keep an old value while a job has
    // the machine.
    Plotter.buttons.mediaForward = isFeedPressed;
    FollowFeedKey();
  } else {
    // While a job has the machine, the feed key is read as if the machine was halted. So a key that is still
    // held when the job pauses has to be released first. Otherwise the pause would begin a feed.
    std::ignore = feedKey_.MayMove(isFeedPressed, true);
    state_.Go(State::idle);
  }
  if (pause_.Rises(Plotter.buttons.pause)) {
    // The panel answers the pause key by pausing the job or stopping the feed. No feed is then left for the
    // feed key to stop, so the key's state goes back to `idle`.
    TWFapp::PostPanelUpdate(keyPause, /*ignored=*/1);
    state_.Go(State::idle);
    // A short press of the feed key begins a feed when the key is released. If the key is held now, its
    // release would begin a feed right after the pause. So `feedKey_` is told of a halt: the key then has to
    // be released and pressed anew before it begins a feed.
    if (isFeedPressed) std::ignore = feedKey_.MayMove(isFeedPressed, /*isHalted=*/true);
  }
  FollowHaltKeys();
}

/// Lets the operator change the speed of a feed with the keys of the rolls. The belt gets faster while a
/// forward key is held, and slower while a reverse key is held.
void VX4_MediaMoveTask::AdjustBeltSpeed() {
  const MachineAxis belt = plotter_.YAxis.Axis();
  if (!belt) return;
  const Vx4Words& keys = plotter_.vx4;
  const bool faster = keys.IsPressed(&Keys::unwinderForward) || keys.IsPressed(&Keys::winderForward);
  const bool slower = keys.IsPressed(&Keys::unwinderReverse) || keys.IsPressed(&Keys::winderReverse);
  // The drive repeats a step until it is told another one. So it is also told step 0 at the end of the feed.
  // Otherwise it would keep the last step for the next feed.
  const int step = MediaIsFed() ? faster - slower : 0;
  if (std::exchange(speedStep_, step) != step) belt.driver->SetConfig("AdjustJogSpeed", {belt.index, step});
}

/// Follows the feed key, and posts the command for each press to the main panel. A short press feeds the
/// media forward, a press of `longPressMs` feeds it backward, and a press during a feed stops the feed.
void VX4_MediaMoveTask::FollowFeedKey() {
  constexpr int longPressMs = 2000;
  // The states `moving` and `stop` look at both keys. So a feed that begins while the pause key is held stops
  // at once. Run only answers a new press of the pause key.
  const bool isPressed = Plotter.buttons.mediaForward, isAnyPressed = isPressed || Plotter.buttons.pause;
  const bool isHalted = MachineState == MachineStateCode::booting || MachineState == MachineStateCode::halt;
  // `feedKey_` refuses a key that was down when a halt began or ended, but not a press during the halt.
  const bool mayBegin = feedKey_.MayMove(isPressed, isHalted) && !isHalted;
  // Posts with the mandate of the press, so that nothing begins when there was a stop since then. `argument`
  // is 1 for a feed that begins, and 0 for the stop. The panel goes by `key` alone.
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
      // A press during a feed is to stop the feed, which the state `moving` does in the next cycle.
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
      // The panel may begin the feed only after this cycle. The state then goes back to `idle`, because the
      // media is not fed yet. The next press leads from there to this state again, and stops the feed.
      if (!MediaIsFed()) state_.Go(State::idle);
      return;
    case State::stop:
      if (!isAnyPressed) state_.Go(State::idle);
      return;
  }
}

/// Halts the machine when the halt key is pressed. The halt lasts until the restore key is pressed. Only
/// machines with the option "Options.EnableTUVAltRestore" have these keys.
void VX4_MediaMoveTask::FollowHaltKeys() {
  using enum MachineStateCode;
  const MachineStateCode state = MachineState;
  // Before the machine has begun its homing the keys do nothing.
  if (state <= initializationRequired || !Parm("Options.EnableTUVAltRestore").IsOn()) return;

  // `compare_exchange` changes the state only if the state is still the one that was read above. Another
  // thread may have changed it, as for an emergency. Then the next cycle looks again.
  MachineStateCode before = state;
  const Keys& keys = plotter_.vx4.machineKeys;
  if (!keys.haltKey) {  // 0 means that the halt key is pressed
    if (state == halt || !MachineState.compare_exchange(before, halt)) return;
    // The restore key brings back the state that is noted here. During an emergency this key does nothing,
    // and afterwards the machine needs a homing. So `initializationRequired` is noted in place of
    // `emergency`.
    stateBeforeHalt_ = state == emergency ? initializationRequired : state;
    TWFlogger::Printf(AutomatLog(), "Efw.SetStatus ST_HALT_STATUS");
    // The feed is stopped here, because the page that is shown during a halt has no button for that.
    TWFapp::PostPanelUpdate(keyMediaStop, /*ignored=*/0);
  } else if (state == halt && keys.restoreHalt && !Plotter.emergencyHalt) {
    // The halt may have come during a homing that is over by now. That homing has succeeded, because a homing
    // that fails changes the state from `halt` to `initializationRequired`.
    const bool isHomed = stateBeforeHalt_ == initializing && !plotter_.MotionBusy;
    if (MachineState.compare_exchange(before, isHomed ? ready : stateBeforeHalt_))
      TWFlogger::Printf(AutomatLog(), "Efw.SetStatus ST_RUNNING");
  }
}

// The vacuum plate

void VX4_VacuumZonesTask::Run() {
  // The open zones at each level, from the lowest level on. The lowest bit is the first zone. A narrow
  // machine has only three levels. On a wide machine the second zone opens only from the third level on.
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
  // An input tells whether the phases of the power supply are in sequence. The input looks like a fault until
  // the board has sent its inputs for the first time. So only a fault that lasts for this time is reported.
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

/// Switches the external feeder's vacuum as the operator's button says. If the winder's direction is not
/// known when the vacuum is switched on, the winder jogs so that the direction is learned. The jog ends when
/// the direction is known, when a stop has come, or when the time is over.
void VX4_ExternalFeederTask::Run() {
  constexpr int longestLearningMs = 15000;
  TWFparm& vacuum = Parm("Status.FeederVacuum");
  // On this family the warning means that the winder's direction is not known.
  const bool isOn = vacuum.IsOn(), isDirectionUnknown = HasMachineWarning(warningWinderNotReady);
  // The outputs of the dryer's fan and heater switch the vacuum. They are still off in the cycle in which the
  // button is switched on, so the jog begins only once.
  if (isOn && !plotter_.dryer.fan && isDirectionUnknown) JogWinder(true);
  plotter_.dryer.heater = isOn;
  plotter_.dryer.fan = isOn;

  if (isLearning_ && !isDirectionUnknown) {
    JogWinder(false);
  } else if (isLearning_ && !mandate_.Holds()) {
    JogWinder(false);
    // The button goes off, because the operator begins the learning anew by switching the vacuum on.
    vacuum.SetInt(0);
  } else if (isLearning_ && learningTimer_.Tick(longestLearningMs)) {
    // The direction was not found in time, and without it the winder can't follow the belt. The vacuum goes
    // off, and a feed of the media ends.
    JogWinder(false);
    vacuum.SetInt(0);
    TWFapp::PostPanelUpdate(keyMediaStop, /*ignored=*/0);
  }
  SetMachineWarning(warningFeederNotReady, plotter_.winder.feederNotReady);
}

void VX4_ExternalFeederTask::JogWinder(bool on) {
  isLearning_ = on;
  mandate_ = TWFmandate().For(TWFarea::media);
  // The dancer's answer tells the winder's direction, whichever way the winder turns.
  plotter_.winder.jogReverseRequest = on;
  learningTimer_.Reset();
}

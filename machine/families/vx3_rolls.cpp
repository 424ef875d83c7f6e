#include "machine/families/vx3_rolls.h"

#include <utility>

#include "frameworklib/core/app.h"
#include "machine/commands/background/chores.h"
#include "machine/commands/events.h"
#include "machine/commands/modes.h"
#include "machine/log_channels.h"
#include "machine/measures.h"
#include "machine/plotter.h"
#include "machine/units/rolls/rolls.h"
#include "model/codes/machine_keys.h"
#include "model/parameters.h"
#include "model/words/job_state.h"
#include "model/words/machine_state.h"

namespace {

// Speeds of the inverters' motors, rpm.
constexpr std::int32_t slowSpeed = 200, learningSpeed = 1000, fullSpeed = 2000;

/// How long the unwinder's dancer may hang slack before its web counts as gone. A web that is still there is
/// tight sooner.
constexpr int longestSlackMs = 3000;

/// The VX3's covers and its emergency button share an input.
bool IsMachineHalted() {
  return Plotter.carriageHalt || Plotter.emergencyHalt;
}

}  // namespace

// The keys

VX3_RollKeys::VX3_RollKeys(std::string_view title, const char* name, RollUnit& roll, MachineAxis drive)
    : roll_(roll), state_(title, "IDLE,SLOW,RUN,WAIT RELEASE,END"), name_(name), drive_(std::move(drive)) {}

void VX3_RollKeys::ReadKey() {
  const bool isForward = roll_.jogForward;
  key_ = held_.Moves(isForward || roll_.jogReverse, IsMachineHalted()) ? (isForward ? 1 : -1) : 0;
}

void VX3_RollKeys::Step() {
  constexpr int longestPullMs = 1000;
  ReadKey();
  if (roll_.EnableAutoMode) return;
  switch (state_.Get()) {
    case State::idle:
      if (HasSoundDrive() && Key() != 0) Begin();
      return;
    case State::slow:
      if (!IsTight()) {
        drive_->jogSpeed = fullSpeed;
        state_.Select(State::run);
      } else if (Key() == 0) {
        Stop(State::end);
      } else if (state_.HasLasted(longestPullMs)) {
        Stop(State::waitRelease);
        TWFlogger::Printf(AutomatLog(), "=== %s CRITICAL STOP!!", name_);
      }
      return;
    case State::run:
      return Key() == 0 ? Stop(State::end) : Follow();
    case State::waitRelease:
      if (Key() == 0) state_.Go(State::end);
      return;
    case State::end:
      if (!drive_.IsBusy()) state_.Go(State::idle);
      return;
  }
}

/// False while the inverter has a fault. A pressed key then has it reset by another thread, as that takes
/// longer than the cycle can wait. If the key is still held afterwards, it moves the roll.
bool VX3_RollKeys::HasSoundDrive() {
  const bool isSound = drive_->fault == 0, isAsked = Key() != 0 && !isSound;
  if (isAsked && !hasAskedForReset_) {
    roll_.wakeRequest = 1;
    PostChore(choreResetRolls);
  }
  hasAskedForReset_ = isAsked;
  return isSound;
}

void VX3_RollKeys::JogToLearn() {
  IsTight() ? Jog(slowSpeed, State::slow) : Jog(learningSpeed, State::run);
}

void VX3_RollKeys::Jog(std::int32_t speed, State next) {
  drive_.Jog(true, Key() > 0 ? directionForward : directionReverse, speed);
  state_.Go(next);
}

void VX3_RollKeys::Stop(State next) {
  drive_.Jog(false);
  state_.Go(next);
}

VX3_WinderKeys::VX3_WinderKeys(PLOTTER& plotter)
    : VX3_RollKeys("Winder Keyb", "WINDER", plotter.winder, plotter.WinderDrv.Axis()) {}

bool VX3_WinderKeys::IsTight() const {
  return !roll_.dancerSwitch;
}

void VX3_WinderKeys::Begin() {
  const int direction = Plotter.winder.rollDirection;
  stopsWhenTight_ = direction == 0 ? !IsTight() : Key() == direction;
  direction == 0 ? JogToLearn() : Jog(fullSpeed, State::run);
}

void VX3_WinderKeys::Follow() {
  if (!stopsWhenTight_ || !IsTight()) return;
  Stop(State::waitRelease);
  Plotter.winder.rollDirection = static_cast<std::int8_t>(Key());
  TWFlogger::Printf(AutomatLog(), "=== WINDER DIRECTION CONFIRMED = %d", Key());
}

VX3_UnwinderKeys::VX3_UnwinderKeys(PLOTTER& plotter)
    : VX3_RollKeys("Unwinder Keyb", "UNWINDER", plotter.unwinder, plotter.UnwinderDrv.Axis()) {}

bool VX3_UnwinderKeys::IsTight() const {
  return roll_.dancerSwitch;
}

void VX3_UnwinderKeys::Begin() {
  const int direction = Plotter.unwinder.rollDirection;
  wasTight_ = IsTight();
  if (direction == 0) return JogToLearn();
  if (!wasTight_ || Key() == direction) return Jog(fullSpeed, State::run);
  state_.Go(State::run);  // it would tear the web: the roll stands
}

void VX3_UnwinderKeys::Follow() {
  constexpr int longestPullMs = 800;
  if (wasTight_) {
    if (!state_.HasLasted(longestPullMs) || !IsTight()) return;
    Stop(State::waitRelease);
    TWFlogger::Printf(AutomatLog(), "=== UNWINDER FAST CRITICAL STOP!!");
  } else if (IsTight()) {
    Stop(State::waitRelease);
    Plotter.unwinder.rollDirection = static_cast<std::int8_t>(-Key());
    TWFlogger::Printf(AutomatLog(), "=== UnwinderRollDirection=%d", -Key());
  }
}

// The task

VX3_RollControlTask::VX3_RollControlTask(PLOTTER& plotter)
    : plotter_(plotter),
      winder_(plotter.WinderDrv.Axis()),
      unwinder_(plotter.UnwinderDrv.Axis()),
      winderKeys_(plotter),
      unwinderKeys_(plotter),
      isLeftSlack_(plotter.vx3.directionsChecked != 0) {}

void VX3_RollControlTask::Run() {
  if (!plotter_.vx3.directionsChecked) {
    // Until its inverter has sent the inputs, the unwinder looks slack.
    constexpr int firstInputsMs = 500;
    if (!plotter_.unwinder.dancerSwitch && !slackAtStart_.HasLasted(true, firstInputsMs)) return;
    ForgetSlackRolls();
  }
  FollowMode();
  VX3_ButtonEvents();
  JobRuns() && TestPrintFlags == 0 ? WatchMediaEnd() : WatchIdleDancers();
  ProveDirection();
  ROLL_UpdateDirectionWarnings(plotter_);
  GuardBeltJog();
  winderKeys_.Step();
  unwinderKeys_.Step();
}

/// Forgets the direction of each roll whose dancer hangs slack at the program's start: the media may have
/// been changed while the machine was off.
void VX3_RollControlTask::ForgetSlackRolls() {
  plotter_.vx3.directionsChecked = 1;
  if (!plotter_.unwinder.dancerSwitch) Plotter.unwinder.rollDirection = 0;
  if (plotter_.winder.dancerSwitch) Plotter.winder.rollDirection = 0;
}

/// Both inverters follow the request to the winder.
void VX3_RollControlTask::FollowMode() {
  constexpr int longestRunOutMs = 2000, handOverMs = 200;
  const bool bothStand = winder_->speed == 0 && unwinder_->speed == 0;
  switch (state_.Get()) {
    case State::idle:
      return AwaitModeRequest();
    case State::enterAuto:
      winder_->jogSpeed = Plotter.winder.rollDirection * fullSpeed;
      unwinder_->jogSpeed = Plotter.unwinder.rollDirection * fullSpeed;
      SetTerminalControl(true);
      winderSlack_.Restart();
      unwinderSlack_.Restart();
      DoubtAfterStop();
      return state_.Go(State::waitAuto);
    case State::waitAuto:
      // A roll without media never comes to stand, and manual mode is what stops it.
      if (plotter_.winder.EnableAutoMode == rollsManual) return BreakSearchOff();
      if (bothStand) state_.Go(State::opmodeChanged);
      return;
    case State::enterManual:
      // A winder that has only just begun to take the last advance up would be left slack.
      if ((!bothStand || plotter_.winder.dancerSwitch) && !state_.HasLasted(longestRunOutMs)) return;
      SetTerminalControl(false);
      return state_.Go(State::waitManual);
    case State::waitManual:
      if (state_.HasLasted(handOverMs)) state_.Go(State::moving);
      return;
    case State::moving:
      return TakeUpSlack();
    case State::opmodeChanged:
    case State::error:
      RollModeEvent().set();
      return state_.Go(State::idle);
  }
}

void VX3_RollControlTask::AwaitModeRequest() {
  // The event is read first: whoever has reset it has asked the rolls for their mode before.
  const bool isAwaited = !RollModeEvent().is_set();
  const std::uint8_t mode = plotter_.winder.EnableAutoMode;
  if (std::exchange(mode_, mode) != mode) {
    state_.Go(mode != rollsManual ? State::enterAuto : State::enterManual);
  } else if (isAwaited) {
    state_.Go(State::opmodeChanged);
  }
}

void VX3_RollControlTask::SetTerminalControl(bool on) {
  areAtTerminals_ = on;
  for (const MachineAxis* inverter : {&winder_, &unwinder_})
    inverter->driver->SetConfig("Terminal Control", {on});
}

/// Stops the rolls at once. The next feed tightens the web that the unwinder has given.
void VX3_RollControlTask::BreakSearchOff() {
  SetTerminalControl(false);
  mode_ = rollsManual;
  isLeftSlack_ = !plotter_.unwinder.dancerSwitch;
  state_.Go(State::opmodeChanged);
}

/// Presses the unwinder's key, in the operator's place, until the web is tight. After a stop, and while the
/// roll may have been turned round, the web stays slack, and the next feed tightens it.
void VX3_RollControlTask::TakeUpSlack() {
  RollUnit& unwinder = plotter_.unwinder;
  if (!unwinder.dancerSwitch && state_.HasLasted(longestSlackMs)) Plotter.unwinder.rollDirection = 0;
  isLeftSlack_ =
      !unwinder.dancerSwitch && (IsMachineHalted() || !autoModeMandate_.Holds() || isDirectionDoubtful_);
  const bool isOver = unwinder.dancerSwitch || isLeftSlack_;
  const int direction = isOver ? 0 : Plotter.unwinder.rollDirection.load();
  unwinder.jogForward = direction < 0;
  unwinder.jogReverse = direction > 0;
  if (direction == 0) state_.Go(State::opmodeChanged);
}

void VX3_RollControlTask::VX3_ButtonEvents() {
  const bool isBooting = MachineState == MachineStateCode::booting;
  const bool feeds = feedKey_.Moves(Plotter.buttons.mediaForward, isBooting);
  if (isBooting) return;
  if (feed_.Rises(feeds) && OperatorMayFeed()) {
    TWFapp::PostPanelUpdate(keyMediaForward, 1);
  }
  if (pauseKey_.Rises(Plotter.buttons.pause)) TWFapp::PostPanelUpdate(keyPause, 1);
}

bool VX3_RollControlTask::SlackWatch::HasLasted(bool isSlack, int ms) {
  if (!isSlack) hasTold_ = false;
  return timer_.TickIfEnabled(isSlack, ms) && !std::exchange(hasTold_, true);
}

/// Forgets the direction of a roll whose dancer stays slack: the web is gone, and the next roll may be put in
/// the other way round. An unwinder's web that a stop has left slack does not count.
void VX3_RollControlTask::WatchIdleDancers() {
  constexpr int winderMs = 15000;
  tightAt_ = Plotter.YEncoderPosition;
  if (plotter_.winder.EnableAutoMode) return;
  if (winderSlack_.HasLasted(plotter_.winder.dancerSwitch, winderMs)) Plotter.winder.rollDirection = 0;
  if (plotter_.unwinder.dancerSwitch) isLeftSlack_ = false;
  if (unwinderSlack_.HasLasted(!plotter_.unwinder.dancerSwitch, longestSlackMs) && !isLeftSlack_)
    Plotter.unwinder.rollDirection = 0;
}

/// Doubts the unwinder's direction if there was a stop since automatic mode began last: somebody may have
/// changed the roll.
void VX3_RollControlTask::DoubtAfterStop() {
  isDirectionDoubtful_ = isDirectionDoubtful_ || !autoModeMandate_.Holds();
  autoModeMandate_ = TWFmandate();
}

/// Forgets the unwinder's direction when the roll pulls at a tight web: a roll that was turned round winds up
/// the web that it is to give.
void VX3_RollControlTask::ProveDirection() {
  constexpr int longestPullMs = 500;  // all but a nearly empty roll give by then, and no web tears
  const bool isTight = plotter_.unwinder.dancerSwitch;
  const bool feeds = CurrentJob.isAtWork && !Parm("TestWithoutFeeding").IsOn();
  const bool runs = areAtTerminals_ && unwinder_->speed != 0;
  if (pullsInVain_.Rises(feeds && isTight && Plotter.unwinder.rollDirection == 0)) return PauseJob();
  if (tight_.Changes(isTight) && !isTight && runs) isDirectionDoubtful_ = false;
  if (!pull_.TickIfEnabled(isDirectionDoubtful_ && isTight && runs, longestPullMs)) return;
  isDirectionDoubtful_ = false;
  Plotter.unwinder.rollDirection = 0;
  unwinder_->jogSpeed = 0;
  SetTerminalControl(true);
  if (feeds) PauseJob();
}

/// Pauses the job, whose belt would pull at the standing roll. A paused job gives the rolls back, so that
/// their keys can find the direction.
void VX3_RollControlTask::PauseJob() {
  TWFmandate::End(TWFarea::media);
  autoModeMandate_ = TWFmandate();  // this is no stop in which somebody could have changed the roll
  if (const TWFdrvPtr belt = plotter_.YAxis.Get()) belt->OfferConfig("CutMoveShort", {});
  CTRL_EnterLocalMode({.waitsForPass = true});
}

/// The media has ended when the belt moves on without pulling at the unwinder.
void VX3_RollControlTask::WatchMediaEnd() {
  constexpr double longestSlack = 80;  // mm
  const std::int32_t position = Plotter.YEncoderPosition;
  const MachineAxis belt = plotter_.YAxis.Axis();
  if (plotter_.unwinder.dancerSwitch || belt.Words().Way(tightAt_, position) < 0) tightAt_ = position;
  if (belt.Words().Way(tightAt_, position) <= YCounts(longestSlack) || !CTRL_IsRemoteMode()) return;
  ROLL_StopJobAtMediaEnd();
  Plotter.unwinder.rollDirection = 0;
}

/// The belt must not pull at a roll that does not follow.
void VX3_RollControlTask::GuardBeltJog() {
  const MachineAxis belt = plotter_.YAxis.Axis();
  const bool isJogging = belt.IsJogging();  // first: a request stores its direction before it shows
  const bool isTight = belt.Words().jogDirection == directionForward
                           ? plotter_.unwinder.dancerSwitch && Plotter.unwinder.rollDirection == 0
                           : !plotter_.winder.dancerSwitch;
  const bool pulls = isTight && isJogging;
  if (pulls) belt.Jog(false);
  if (beltGuard_.Rises(pulls)) TWFapp::PostPanelUpdate(keyMediaStop, 0);
}

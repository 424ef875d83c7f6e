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

// Speeds of the rolls' motors, in rpm: for a jog that may pull at a tight web, for a jog that is to find the
// direction of a roll with a slack web, and for all else.
constexpr std::int32_t slowSpeed = 200, learningSpeed = 1000, fullSpeed = 2000;

/// A web counts as gone when the dancer has hung slack for this time. If the web is still there, the roll
/// takes up the slack sooner.
constexpr int longestSlackMs = 3000;

/// The time that the inverters need until they take jogs again, after the switches of their dancers have had
/// control of them.
constexpr int handOverMs = 200;

/// Returns true while a cover is open or the emergency button is pressed. On the VX3 both switch the input
/// `carriageHalt`. The word `emergencyHalt` has no input there, and is only set by the output code
/// `emergency`.
bool IsMachineHalted() {
  return Plotter.carriageHalt || Plotter.emergencyHalt;
}

/// Hands an inverter over to the switch of its dancer: the inverter runs while the switch is on, and takes no
/// jogs. `direction` is that of the roll. A roll whose direction is not known (0) stands.
void FollowDancer(const MachineAxis& inverter, int direction) {
  // The inverter takes the speed over only when terminal control is switched on.
  inverter->jogSpeed = direction * fullSpeed;
  inverter.driver->SetConfig("Terminal Control", {1});
}

}  // namespace

// The keys

VX3_RollKeys::VX3_RollKeys(std::string_view title, const char* name, RollUnit& roll, MachineAxis drive)
    : roll_(roll), state_(title, "IDLE,SLOW,RUN,WAIT RELEASE,END"), name_(name), drive_(std::move(drive)) {}

/// Notes which key is pressed. A key that was held when a stop came, or when automatic mode ended, counts
/// only when it has been released and pressed anew.
void VX3_RollKeys::ReadKey() {
  const bool isForward = roll_.jogForward;
  const bool isHalted = IsMachineHalted() || roll_.EnableAutoMode;
  const bool mayMove = heldKey_.MayMove(isForward || roll_.jogReverse, isHalted);
  keyDirection_ = heldByTask_ != 0 ? heldByTask_ : !mayMove ? 0 : isForward ? 1 : -1;
}

void VX3_RollKeys::Step(bool takesJogs) {
  // A jog is slow at first when the web is tight and the roll's direction is not known. If the web is still
  // tight after this time, the roll may be winding it up, and has to stop before the web tears.
  constexpr int longestPullMs = 1000;
  ReadKey();
  if (!takesJogs) return state_.Go(State::idle);
  // The other key ends the jog too. Otherwise the roll would turn on as before, while the new key would
  // decide which direction is learned.
  const bool isReleased = KeyDirection() != jogKey_;
  switch (state_.Get()) {
    case State::idle:
      jogKey_ = KeyDirection();
      if (HasSoundDrive() && KeyDirection() != 0) Begin();
      return;
    case State::slow:
      if (!IsTight()) {
        // The roll gives web, so the jog goes on at full speed. The timer of the state runs on: Follow counts
        // from the beginning of the jog.
        drive_->jogSpeed = fullSpeed;
        state_.Select(State::run);
      } else if (isReleased) {
        Stop(State::end);
      } else if (state_.HasLasted(longestPullMs)) {
        Stop(State::waitRelease);
        TWFlogger::Printf(AutomatLog(), "=== %s CRITICAL STOP!!", name_);
      }
      return;
    case State::run:
      return isReleased ? Stop(State::end) : Follow();
    case State::waitRelease:
      if (isReleased) state_.Go(State::end);
      return;
    case State::end:
      if (!drive_.IsBusy()) state_.Go(State::idle);
      return;
  }
}

/// Returns false while the inverter has a fault. When a key is pressed meanwhile, the thread "pending" resets
/// the inverter, because that takes longer than the cycle can wait. If the key is still held afterwards, it
/// moves the roll.
bool VX3_RollKeys::HasSoundDrive() {
  const bool isSound = drive_->fault == 0, isAsked = KeyDirection() != 0 && !isSound;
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
  drive_.Jog(true, KeyDirection() > 0 ? directionForward : directionReverse, speed);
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
  // The direction in which the motor winds the web up: 1 forward, -1 reverse, 0 not known.
  const int direction = Plotter.winder.rollDirection;
  // A jog that winds the web up has to end when the web is tight. If the direction is not known, every jog
  // that begins with a slack web is treated like that, because it may wind the web up.
  stopsWhenTight_ = direction == 0 ? !IsTight() : KeyDirection() == direction;

  // If the web is tight and the direction not known, JogToLearn begins a slow jog, which stops after a second
  // if the web is still tight. If the direction is known, and the jog would wind up a tight web, Follow ends
  // the jog in the next cycle.
  direction == 0 ? JogToLearn() : Jog(fullSpeed, State::run);
}

void VX3_WinderKeys::Follow() {
  if (!stopsWhenTight_ || !IsTight()) return;
  // The jog has tightened the web, so the winder winds up by turning this way.
  Stop(State::waitRelease);
  Plotter.winder.rollDirection = static_cast<std::int8_t>(KeyDirection());
  TWFlogger::Printf(AutomatLog(), "=== WINDER DIRECTION CONFIRMED = %d", KeyDirection());
}

VX3_UnwinderKeys::VX3_UnwinderKeys(PLOTTER& plotter)
    : VX3_RollKeys("Unwinder Keyb", "UNWINDER", plotter.unwinder, plotter.UnwinderDrv.Axis()) {}

bool VX3_UnwinderKeys::IsTight() const {
  return roll_.dancerSwitch;
}

void VX3_UnwinderKeys::Begin() {
  // The direction in which the motor gives web: 1 forward, -1 reverse, 0 not known.
  const int direction = Plotter.unwinder.rollDirection;
  wasTight_ = IsTight();
  if (direction == 0) return JogToLearn();
  if (!wasTight_ || KeyDirection() == direction) return Jog(fullSpeed, State::run);
  // With this key the roll would wind up a web that is tight already, and tear it. So no jog begins, and the
  // roll stands. In the state `run` Follow finds that the web stays tight, and the key then has to be
  // released.
  state_.Go(State::run);
}

void VX3_UnwinderKeys::Follow() {
  constexpr int longestPullMs = 800;
  if (wasTight_) {
    // The web was tight when the key was pressed. After `longestPullMs` a roll that gives web has made it
    // slack. If the web is still tight, the roll may be winding it up.
    if (!state_.HasLasted(longestPullMs) || !IsTight()) return;
    Stop(State::waitRelease);
    TWFlogger::Printf(AutomatLog(), "=== UNWINDER FAST CRITICAL STOP!!");
  } else if (IsTight()) {
    // The web was slack, and this jog has wound it up until it was tight. From that the program learns the
    // roll's direction: the unwinder gives web when it turns the other way.
    Stop(State::waitRelease);
    Plotter.unwinder.rollDirection = static_cast<std::int8_t>(-KeyDirection());
    TWFlogger::Printf(AutomatLog(), "=== UnwinderRollDirection=%d", -KeyDirection());
  }
}

// The task

VX3_RollControlTask::VX3_RollControlTask(PLOTTER& plotter)
    : plotter_(plotter),
      winder_(plotter.WinderDrv.Axis()),
      unwinder_(plotter.UnwinderDrv.Axis()),
      winderKeys_(plotter),
      unwinderKeys_(plotter),
      // `directionsChecked` is set already when the machine restarts while the program runs on. The restart
      // may have left the web slack.
      isLeftSlack_(plotter.vx3.directionsChecked != 0) {}

void VX3_RollControlTask::Run() {
  if (!plotter_.vx3.directionsChecked) {
    // After the program's start ForgetSlackRolls looks once at both dancers. The task does nothing else
    // before. The unwinder's dancer looks slack until the inverter has sent its inputs for the first time. So
    // the task waits until this dancer is tight, or has looked slack for `firstInputsMs`.
    constexpr int firstInputsMs = 500;
    if (!plotter_.unwinder.dancerSwitch && !slackAtStart_.HasLasted(true, firstInputsMs)) return;
    ForgetSlackRolls();
  }
  FollowMode();
  VX3_ButtonEvents();
  // WatchMediaEnd ends a job when its media has ended, but test prints are not ended in this way. During a
  // test print, and while no job runs, WatchIdleDancers is called instead. In manual mode it forgets the
  // direction of a roll whose web is gone.
  JobRuns() && TestPrintFlags == 0 ? WatchMediaEnd() : WatchIdleDancers();
  ProveDirection();
  ProveWinderDirection();
  ROLL_UpdateDirectionWarnings(plotter_);
  GiveWinderWeb();
  GuardBelt();
  // After automatic mode the inverters need a moment until they take jogs again.
  const bool takesJogs = !hasTerminalControl_ && !state_.Is(State::waitManual);
  // A wrong direction is learned when somebody pulls the web tight while the key has the roll give web. So
  // automatic mode tests each new direction.
  const int winderDirection = Plotter.winder.rollDirection, direction = Plotter.unwinder.rollDirection;
  winderKeys_.Step(takesJogs || (givesWeb_ && sinceHandOver_.ElapsedMs() >= handOverMs));
  unwinderKeys_.Step(takesJogs);
  if (Plotter.winder.rollDirection != winderDirection) isWinderDoubtful_ = true;
  if (Plotter.unwinder.rollDirection != direction) isDirectionDoubtful_ = true;
}

/// Forgets the direction of each roll whose dancer hangs slack when the program starts, because the media may
/// have been changed while the machine was off.
void VX3_RollControlTask::ForgetSlackRolls() {
  plotter_.vx3.directionsChecked = 1;
  if (!plotter_.unwinder.dancerSwitch) Plotter.unwinder.rollDirection = 0;
  if (plotter_.winder.dancerSwitch) Plotter.winder.rollDirection = 0;
}

/// Puts both rolls into the mode that the winder's `EnableAutoMode` asks for, and sets RollModeEvent when
/// they have reached it. In automatic mode each inverter has terminal control: it runs while the switch of
/// its dancer is on. In manual mode the rolls move only when they are jogged.
void VX3_RollControlTask::FollowMode() {
  constexpr int longestRunOutMs = 2000;
  const bool bothStand = winder_->speed == 0 && unwinder_->speed == 0;
  switch (state_.Get()) {
    case State::idle:
      return AwaitModeRequest();
    case State::enterAuto:
      FollowDancer(winder_, Plotter.winder.rollDirection);
      FollowDancer(unwinder_, Plotter.unwinder.rollDirection);
      hasTerminalControl_ = true;
      // In automatic mode WatchIdleDancers does not measure how long the dancers hang slack. So its times
      // begin anew afterwards.
      winderSlack_.Restart();
      unwinderSlack_.Restart();
      // If there was a stop since the last automatic mode, the rolls' directions have to be tested again.
      DoubtAfterStop();
      return state_.Go(State::waitAuto);
    case State::waitAuto:
      // Automatic mode is reached when both rolls stand, and the winder does not have to prove its direction
      // any more. A winder without media never gets its web tight. If its direction is doubtful,
      // ProveWinderDirection stops it after `longestSlackMs`. Otherwise only a request for manual mode does.
      if (plotter_.winder.EnableAutoMode == rollsManual) return GiveUpAutoMode();
      if (bothStand && !MustProveWinder()) state_.Go(State::opmodeChanged);
      return;
    case State::enterManual:
      // The rolls stay in automatic mode until they have followed the belt's last motion, but no longer than
      // `longestRunOutMs`. They have followed it when both rolls stand and the winder's web is tight. While
      // this web is slack (`dancerSwitch`), the winder still has to wind it up.
      if ((!bothStand || plotter_.winder.dancerSwitch) && !state_.HasLasted(longestRunOutMs)) return;
      TakeRollsBack();
      return state_.Go(State::waitManual);
    case State::waitManual:
      // The inverters have `handOverMs` to take their commands from the bus again, before the unwinder is
      // jogged.
      if (state_.HasLasted(handOverMs)) state_.Go(State::moving);
      return;
    case State::moving:
      // TakeUpSlack also ends this state. The rolls have then reached manual mode.
      return TakeUpSlack();
    case State::opmodeChanged:
    case State::error:  // the task never enters this state
      RollModeEvent().set();
      return state_.Go(State::idle);
  }
}

/// Begins to change the mode when another one is asked for. If somebody waits for a mode that the rolls
/// already have, he is told so.
void VX3_RollControlTask::AwaitModeRequest() {
  // A command first writes the mode that it wants, and then resets the event. So the event is read first
  // here: whoever finds it reset also finds the mode that belongs to it.
  const bool isAwaited = !RollModeEvent().is_set();
  const std::uint8_t mode = plotter_.winder.EnableAutoMode;
  if (std::exchange(requestedMode_, mode) != mode) {
    state_.Go(mode != rollsManual ? State::enterAuto : State::enterManual);
  } else if (isAwaited) {
    state_.Go(State::opmodeChanged);
  }
}

/// Takes both inverters back from the switches of their dancers, so that they take jogs again.
void VX3_RollControlTask::TakeRollsBack() {
  hasTerminalControl_ = false;
  for (const MachineAxis* inverter : {&winder_, &unwinder_}) {
    inverter->driver->SetConfig("Terminal Control", {0});
    // A jog that was under way when automatic mode began would go on now.
    inverter->Jog(false);
  }
}

/// Returns to manual mode while the rolls are still on their way into automatic mode. Usually stops them at
/// once. If the unwinder's web hangs slack then, the next feed tightens it. But a winder that is giving web,
/// or whose direction is proven and whose web is slack, first winds its web up, for two seconds at most.
/// WatchIdleDancers would forget the winder's direction if its web stayed slack.
void VX3_RollControlTask::GiveUpAutoMode() {
  requestedMode_ = rollsManual;  // AwaitModeRequest then has nothing to change
  if (givesWeb_ || (plotter_.winder.dancerSwitch && !isWinderDoubtful_)) return state_.Go(State::enterManual);
  TakeRollsBack();
  isLeftSlack_ = !plotter_.unwinder.dancerSwitch;
  state_.Go(State::opmodeChanged);
}

/// Tightens the unwinder's web after automatic mode. Called in each cycle until the web is tight, is gone or
/// has to stay slack. Has the unwinder's keys turn the roll, as if the operator held one. After a stop, and
/// while the roll may have been turned round, the web stays slack until the next feed tightens it.
void VX3_RollControlTask::TakeUpSlack() {
  const RollUnit& unwinder = plotter_.unwinder;
  // A web that is still slack after this time is gone, and the next roll may be put in the other way round.
  if (!unwinder.dancerSwitch && state_.HasLasted(longestSlackMs)) Plotter.unwinder.rollDirection = 0;
  // The unwinder must not turn during a stop, nor begin to turn by itself after one. With a doubtful
  // direction it might give even more web.
  isLeftSlack_ =
      !unwinder.dancerSwitch && (IsMachineHalted() || !autoModeMandate_.Holds() || isDirectionDoubtful_);
  const bool isOver = unwinder.dancerSwitch || isLeftSlack_;
  // The unwinder takes web up by turning against its direction. 0 stops the roll, and also stands for a
  // direction that is not known.
  const int direction = isOver ? 0 : Plotter.unwinder.rollDirection.load();
  unwinderKeys_.HoldKey(-direction);
  // Manual mode is reached now, even if the web has to stay slack. In the state `opmodeChanged` the next
  // cycle sets RollModeEvent, which tells whoever waits for the mode.
  if (direction == 0) state_.Go(State::opmodeChanged);
}

/// Gives the commands of the keys for feed and pause to the main panel. Keys count only once the machine has
/// started. The panel ignores the argument of these commands, so its value makes no difference.
void VX3_RollControlTask::VX3_ButtonEvents() {
  const bool isBooting = MachineState == MachineStateCode::booting;
  // A feed key that is held since before a stop, or since the machine started, does not count. To find that
  // out, `feedKey_` has to see the key in every cycle.
  const bool feeds = feedKey_.MayMove(Plotter.buttons.mediaForward, isBooting);
  if (isBooting) return;
  if (feed_.Rises(feeds) && OperatorMayFeed()) {
    TWFapp::PostPanelUpdate(keyMediaForward, /*ignored=*/1);
  }
  if (pauseKey_.Rises(Plotter.buttons.pause)) TWFapp::PostPanelUpdate(keyPause, /*ignored=*/1);
}

bool VX3_RollControlTask::SlackWatch::HasLasted(bool isSlack, int ms) {
  if (!isSlack) hasTold_ = false;
  return timer_.TickIfEnabled(isSlack, ms) && !std::exchange(hasTold_, true);
}

/// Forgets the direction of a roll whose dancer stays slack in manual mode. The web is gone then, and the
/// next roll may be put in the other way round. But a web that a stop has left slack at the unwinder is still
/// there.
void VX3_RollControlTask::WatchIdleDancers() {
  constexpr int winderMs = 15000;  // the winder's web counts as gone after this time
  // This line has nothing to do with the dancers. It notes the belt's position in each cycle before a job.
  // When the job begins, WatchMediaEnd measures from this position how far the belt moves.
  tightAt_ = Plotter.YEncoderPosition;
  if (plotter_.winder.EnableAutoMode) return;
  // The winder's switch is on while its web is slack, the unwinder's while its web is tight.
  if (winderSlack_.HasLasted(plotter_.winder.dancerSwitch, winderMs)) Plotter.winder.rollDirection = 0;
  if (plotter_.unwinder.dancerSwitch) isLeftSlack_ = false;
  if (unwinderSlack_.HasLasted(!plotter_.unwinder.dancerSwitch, longestSlackMs) && !isLeftSlack_)
    Plotter.unwinder.rollDirection = 0;
}

/// Doubts the directions of both rolls if there was a stop since automatic mode began last, because somebody
/// may have changed a roll after the stop.
void VX3_RollControlTask::DoubtAfterStop() {
  const bool wasStopped = !autoModeMandate_.Holds();
  isDirectionDoubtful_ = isDirectionDoubtful_ || wasStopped;
  isWinderDoubtful_ = isWinderDoubtful_ || wasStopped;
  autoModeMandate_ = TWFmandate();
}

/// Tests a doubtful direction of the unwinder while the roll runs in automatic mode. The direction is right
/// if the tight web gets slack. If the web stays tight, the roll may have been turned round, so that it winds
/// up the web that it is to give. Then its direction is forgotten and the roll stops. Also pauses a job whose
/// belt pulls at an unwinder that stands.
void VX3_RollControlTask::ProveDirection() {
  // Within this time no web tears, and a roll gives enough web to make the dancer slack. Only a nearly empty
  // roll may need longer. Its direction is then forgotten although it was right.
  constexpr int longestPullMs = 500;
  // `plotter_.unwinder` has the inputs of the roll, and `Plotter.unwinder` the direction that the program has
  // learned for it.
  const bool isTight = plotter_.unwinder.dancerSwitch;
  const bool feeds = CurrentJob.isAtWork && !Parm("TestWithoutFeeding").IsOn();
  // With terminal control each inverter runs while the switch of its dancer is on.
  const bool runs = hasTerminalControl_ && unwinder_->speed != 0;
  // While its direction is not known, the unwinder stands, and the job's belt pulls at it.
  if (pullsInVain_.Rises(feeds && isTight && Plotter.unwinder.rollDirection == 0)) return PauseJob();
  // The tight web has got slack while the roll was turning. So the roll gives web, and its direction is
  // right.
  if (tight_.Changes(isTight) && !isTight && runs) isDirectionDoubtful_ = false;
  // The direction counts as wrong only when the roll has turned for `longestPullMs` and the web is still
  // tight.
  if (!pullTimer_.TickIfEnabled(isDirectionDoubtful_ && isTight && runs, longestPullMs)) return;
  isDirectionDoubtful_ = false;
  Plotter.unwinder.rollDirection = 0;
  FollowDancer(unwinder_, 0);
  if (feeds) PauseJob();
}

/// Tests a doubtful direction of the winder while the roll runs in automatic mode. The direction is right if
/// the slack web gets tight, or if the tight web gets slack while the winder is to give web. Otherwise the
/// winder turns the wrong way, or there is no web. Then its direction is forgotten and the roll stops, before
/// the web runs onto the floor or tears.
void VX3_RollControlTask::ProveWinderDirection() {
  // The dancer usually hangs near its switch when automatic mode begins. From there a winder that turns the
  // wrong way does not tear the web in this time, even with a roll of 300 mm. A nearly empty winder that
  // turns the right way makes the dancer slack in this time.
  constexpr int longestGivingMs = 650;
  const bool isSlack = plotter_.winder.dancerSwitch;
  const bool runs = hasTerminalControl_ && winder_->speed != 0;
  if (winderSwitch_.Changes(isSlack) && runs && isSlack == givesWeb_) isWinderDoubtful_ = false;
  const bool runsInVain = isWinderDoubtful_ && runs && isSlack != givesWeb_;
  if (!windTimer_.TickIfEnabled(runsInVain, givesWeb_ ? longestGivingMs : longestSlackMs)) return;
  Plotter.winder.rollDirection = 0;
  FollowDancer(winder_, 0);
}

/// Pauses the job, because its belt would pull at a roll that does not follow. A paused job gives the rolls
/// back, so the operator can find the direction with the keys.
void VX3_RollControlTask::PauseJob() {
  ROLL_StopBelt(plotter_);
  // The line above has also ended `autoModeMandate_`. DoubtAfterStop would take that for a stop, after which
  // somebody may have changed the roll. So the task takes a new mandate.
  autoModeMandate_ = TWFmandate();
}

/// Ends the job when its media has ended. That is so when the belt has moved on by `longestSlack` without
/// pulling the unwinder's web tight. The unwinder's direction is then forgotten, because the next roll may be
/// put in the other way round.
void VX3_RollControlTask::WatchMediaEnd() {
  constexpr double longestSlack = 80;  // mm
  const std::int32_t position = Plotter.YEncoderPosition;
  const MachineAxis belt = plotter_.YAxis.Axis();
  // The distance is counted from where the web was last tight. A belt that has moved back from there has made
  // the web slack itself, so the distance is counted from its new position.
  if (plotter_.unwinder.dancerSwitch || belt.Words().Way(tightAt_, position) < 0) tightAt_ = position;
  // In a pause the machine is in local mode. A paused job is not ended.
  if (belt.Words().Way(tightAt_, position) <= YCounts(longestSlack) || !CTRL_IsRemoteMode()) return;
  ROLL_StopJobAtMediaEnd();
  Plotter.unwinder.rollDirection = 0;
}

/// Returns true while the winder has to prove its direction before the belt may move. That is so when
/// automatic mode begins with a tight web and a doubtful direction. A slack web proves the direction by
/// itself, because the winder winds it up. During a stop or a fault of the winder there is no proof. The
/// direction then stays doubtful, and GuardBelt stops a belt that pulls at the winder.
bool VX3_RollControlTask::MustProveWinder() const {
  return isWinderDoubtful_ && Plotter.winder.rollDirection != 0 && !plotter_.winder.dancerSwitch &&
         winder_->fault == 0 && !IsMachineHalted();
}

/// Lets the winder give web in automatic mode while it has to prove its direction. Once that is proven, also
/// does so while a move takes the belt back. The switch of the dancer can only make the winder wind up. So
/// meanwhile the winder's inverter takes jogs instead, and the winder turns whenever its web is tight, as if
/// the operator held the key that gives web.
void VX3_RollControlTask::GiveWinderWeb() {
  const int direction = Plotter.winder.rollDirection;
  const bool isTight = !plotter_.winder.dancerSwitch;
  const bool isProving = state_.Is(State::waitAuto) && MustProveWinder();
  const bool followsBelt = !isWinderDoubtful_ && !plotter_.YAxis.Axis().IsJogging() &&
                           ROLL_GetBeltPull(plotter_) == BeltPull::atWinder;
  // A winder that has begun to give web goes on until the web is slack, even if the belt stands by then.
  // Otherwise the web would get tighter with each move of a belt that is faster than the winder.
  const bool gives = hasTerminalControl_ && direction != 0 && !IsMachineHalted() &&
                     (isProving || followsBelt || (givesWeb_ && isTight));
  winderKeys_.HoldKey(gives && isTight ? -direction : 0);
  if (std::exchange(givesWeb_, gives) == gives) return;
  if (gives) {
    winder_.driver->SetConfig("Terminal Control", {0});
    sinceHandOver_.Start();
  } else if (hasTerminalControl_) {
    winder_.Jog(false);
    FollowDancer(winder_, direction);
  }
}

/// Stops the belt when it would tear the web of a roll that does not follow. A job is paused. Leaves alone a
/// job whose belt pulls at the unwinder, because ProveDirection watches that.
void VX3_RollControlTask::GuardBelt() {
  const bool isJogging = plotter_.YAxis.Axis().IsJogging();
  const bool isMovedByJob = CurrentJob.isAtWork && !isJogging;
  const BeltPull pull = ROLL_GetBeltPull(plotter_);
  // The unwinder's switch is on while the web is tight, the winder's while it is slack. A roll stands while
  // its direction is not known. A feed is a jog of the belt, and the winder gives no web to jogs (see
  // GiveWinderWeb). So a feed back ends as soon as the winder's web is tight. A move back ends then only if
  // the winder's direction is not known or not proven.
  const bool pullsAtUnwinder = pull == BeltPull::atUnwinder && !isMovedByJob &&
                               plotter_.unwinder.dancerSwitch && Plotter.unwinder.rollDirection == 0;
  const bool pullsAtWinder = pull == BeltPull::atWinder && !plotter_.winder.dancerSwitch &&
                             (isJogging || Plotter.winder.rollDirection == 0 || isWinderDoubtful_);
  const bool pulls = pullsAtUnwinder || pullsAtWinder;
  if (pulls) CurrentJob.isAtWork ? PauseJob() : ROLL_StopBelt(plotter_);
  if (!beltGuard_.Rises(pulls)) return;
  // The belt may run for a media feed. The panel then ends the rest of the feed, such as the rolls' automatic
  // mode.
  TWFapp::PostPanelUpdate(keyMediaStop, /*ignored=*/0);
}

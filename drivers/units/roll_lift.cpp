#include "drivers/units/roll_lift.h"

#include <cstdlib>
#include <utility>

#include "frameworklib/core/app.h"
#include "model/parameters.h"
#include "model/words/job_state.h"
#include "model/words/machine_state.h"
#include "model/words/plotter_words.h"

namespace {

auto& words = Plotter.introduction;

// Times in ms. The roll settles on the media for `settlingTime` before its mode becomes active.
constexpr int longestDescent = 3000, settlingTime = 500, longestRise = 4000;

}  // namespace

RollLift::RollLift(RollFrame& frame) : frame_(frame) {
  emergency_.SetOffDelay(longestRise);
}

void RollLift::Step() {
  const bool wasHaltedBefore = std::exchange(isHalted_, RollFrame::IsHalted());
  // An emergency counts for as long as it lasts. A halt by a cover counts only in the cycle in which it
  // begins, so the roll can still be lowered while a cover is open. It then stays down if the time-out
  // "Settings.Belt.PressureRollTimeout" is 0. Otherwise LiftWhenUnused lifts it again.
  const bool isStopped = Plotter.emergencyHalt != 0 || (isHalted_ && !wasHaltedBefore);
  // After a stop the roll must not come down by itself. So a selected roll that is not down yet is turned
  // back, even if it already rises: otherwise it could come down again as soon as it is up.
  // In the state `downDelay` the roll has only just come down. An emergency may cut its air, and then the
  // roll may rise again. So it is turned back too, even if the operator has deselected it: `downDelay` does
  // not look at the selection. In the state `down`, StayDown decides what a stop does.
  const bool isToComeDown =
      state_.Is(State::downDelay) || (words.pressureRoll != 0 && !state_.Is(State::down));
  if (isStopped && isToComeDown) TurnBack();
  // This timer tells LiftWhatHasRisen of an emergency. It stays on for some seconds after the emergency,
  // because the roll's sensor may show only then that the roll has risen.
  emergency_.Write(Plotter.emergencyHalt);
  switch (state_.Get()) {
    case State::idle:
      return Rest();
    case State::moveDown:
      frame_.driver.Log(logAlways, "UpDown [MOVE_DOWN] %d", words.pressureRoll.load());
      // The roll is not to stay up any more (`holdUp`), and an earlier halt must not lift it again.
      words.holdUp = 0;
      frame_.wasHalted = false;
      modeMandate_ = {};  // takes a new mandate, which the next stop ends
      beltIdle_.Start();  // the time for which the belt has stood so far must not lift the roll
      frame_.downOutput = 1;
      return state_.Go(State::waitDown);
    case State::waitDown:
      return WaitUntilDown();
    case State::downDelay:
      if (state_.HasLasted(settlingTime)) Settle();
      return;
    case State::down:
      return StayDown();
    case State::moveUp:
      frame_.downOutput = 0;
      return state_.Go(State::waitUp);
    case State::waitUp:
      return WaitUntilUp();
  }
}

void RollLift::Rest() {
  // `pressureRoll` tells whether the operator has selected the roll.
  if (words.pressureRoll == 0) {
    words.holdUp = 0;  // so the roll goes down at once when the operator selects it anew
  } else if (words.holdUp == 0 || words.lowerRequest != 0) {
    // A roll that went up by itself (`holdUp`), for example after a stop, goes down only when a feed, a job
    // or the roll's key asks for it (`lowerRequest`). Any other selected roll goes down at once.
    state_.Go(State::moveDown);
  }
}

void RollLift::WaitUntilDown() {
  if (words.pressureRoll == 0) {
    frame_.downOutput = 0;  // at once; the state `moveUp` would do this only in the next cycle
    return state_.Go(State::moveUp);
  }
  // A roll that comes down too late is an error only when a feed, a job or the roll's key has asked for it
  // (`lowerRequest`). Otherwise nobody waits for the roll, and its time does not run.
  if (words.lowerRequest == 0) state_.ResetTimer();
  if (state_.HasLasted(longestDescent)) {
    words.lowerRequest = 0;
    frame_.Raise(RollFrame::downTimeout);
    // The roll stays sent down. If it is still selected, it is soon waited for again, but its time does not
    // run until somebody asks for the roll anew.
    state_.Go(State::idle);
  } else if (words.rollDown != 0) {
    state_.Go(State::downDelay);
  }
}

void RollLift::Settle() {
  stillRunning_.Reset();  // LiftWhenUnused uses this timer while the roll is down
  appliedMode_ = words.mode;
  // `mode` is what the operator has selected, and RollModes carries `activeMode` out. FollowSelection
  // compares a later selection with `previousMode` and `appliedMode_`.
  words.activeMode = words.previousMode = appliedMode_;
  words.lowerRequest = 0;
  // The sensor has seen the roll down before the roll settled. If the sensor does not see it there any more,
  // that is an error, but the roll counts as down all the same.
  if (words.rollDown == 0) frame_.Raise(RollFrame::notDown);
  state_.Go(State::down);
}

void RollLift::StayDown() {
  if (frame_.belt != nullptr && frame_.belt->IsBusy(0)) beltIdle_.Start();
  // When somebody asks for a roll that is already down, the mode that a stop may have ended becomes active
  // again. A halt that is over then no longer lifts the roll.
  if (words.lowerRequest.exchange(0) != 0) {
    frame_.wasHalted = false;
    Activate(appliedMode_);
  }
  if (RollFrame::IsHalted()) frame_.wasHalted = true;  // LiftWhenUnused answers the halt
  FollowSelection();
  EndPendulumWithStop();
  LiftWhenUnused();
  LiftWhatHasRisen();
  if (words.pressureRoll != 0) return;
  words.activeMode = rollOff;
  // From here on the operator has switched the roll off. The roll goes up only when its motor has ended its
  // motion.
  if (frame_.motor->IsBusy(0)) return;
  frame_.driver.Log(logAlways, "UpDown [MOVE_UP 2] %d", words.pressureRoll.load());
  // A roll that goes up need not go any more to the place where it begins to follow the belt.
  words.followStartRequest = 0;
  state_.Go(State::moveUp);
}

void RollLift::FollowSelection() {
  // `appliedMode_` is the mode that became active last. `previousMode` counts as the job's mode. It was
  // selected when the roll came down or when "play" was pressed.
  const std::uint8_t selected = words.mode, previous = words.previousMode;
  if (selected == appliedMode_) return;
  // While a job is at work, the operator may switch the job's mode off and on again, but not change between
  // swinging and following. But while the job's mode is "off", he may choose any mode, which then becomes the
  // job's.
  const bool keepsMode =
      previous == rollOff || selected == rollOff || (appliedMode_ == rollOff && selected == previous);
  if (!keepsMode && CurrentJob.isAtWork) return;
  appliedMode_ = selected;
  Activate(selected);
  // A request to go to the place where following begins ends with the former mode.
  words.followStartRequest = 0;
  if (previous == rollOff) words.previousMode = selected;
}

void RollLift::Activate(std::uint8_t mode) {
  words.activeMode = mode;
  modeMandate_ = {};
}

void RollLift::TurnBack() {
  words.holdUp = 1;
  // The request to lower the roll ends too. Otherwise `Rest` could send the roll down again.
  words.lowerRequest = 0;
  // In the state `moveDown` the output is not set yet, but this cycle would set it.
  if (state_.Is(State::moveDown) || frame_.downOutput != 0) state_.Go(State::moveUp);
}

/// An emergency may cut the air that holds the roll down. A roll that has risen must not come down by itself
/// when the air is back.
void RollLift::LiftWhatHasRisen() {
  if (emergency_.Read() == 0 || words.rollDown != 0) return;
  words.activeMode = rollOff;
  TurnBack();
}

/// A stop ends only the mode "pendulum". The mode "follow" stays active, because with it the roll moves only
/// when the belt pulls it.
void RollLift::EndPendulumWithStop() {
  if (words.activeMode == rollPendulum && !modeMandate_.Holds()) words.activeMode = rollOff;
}

void RollLift::LiftWhenUnused() {
  constexpr int standstill = 10, logPeriodMs = 2000;  // rpm, ms
  // With a time-out of 0 this function never lifts the roll, not even after a halt.
  const std::int64_t timeoutMs = 1000LL * Parm("Settings.Belt.PressureRollTimeout").GetInt();
  // A roll that still has to go to the place where it begins to follow the belt does not count as unused.
  const bool isUnused = beltIdle_.ElapsedMs() > timeoutMs && words.followStartRequest == 0;
  if (timeoutMs <= 0 || !(isUnused || frame_.wasHalted)) return stillRunning_.Reset();

  // The reset stops the motor, because the roll goes up only when the motor stands.
  frame_.motor->RequestAxisReset(0);
  if (std::abs(std::int64_t{frame_.Axis().speed}) < standstill) {
    words.activeMode = rollOff;
    words.holdUp = 1;  // the roll stays up until somebody asks for it anew
    state_.Go(State::moveUp);
    frame_.driver.Log(logAlways, "UpDown [MOVE_UP timeout] %d", words.pressureRoll.load());
  } else if (stillRunning_.Tick(logPeriodMs)) {
    frame_.driver.Log(logAlways, "UpDown [MOVE_UP timeout] running timeout error ");
  }
}

void RollLift::WaitUntilUp() {
  // When the program runs without buses, no sensor ever shows that the roll is up. The roll then stays in
  // this state, without an error.
  if (TheApp->debugAutomation) return;
  const bool isLate = state_.HasLasted(longestRise);
  if (!isLate && words.rollUp == 0) return;
  words.activeMode = rollOff;  // a mode is active only while the roll is down
  if (isLate) frame_.Raise(RollFrame::upTimeout);
  state_.Go(State::idle);
}

void RollLift::WatchPosition() {
  // When the program runs without buses, no sensor ever shows where the roll is.
  if (TheApp->debugAutomation) return;
  const bool isSentDown = frame_.downOutput != 0;
  if ((isSentDown ? words.rollDown : words.rollUp) != 0) {
    // The roll is where it was sent, so the error of a late roll ends, if CheckUnit has not ended it before.
    const RollFrame::Error error = frame_.error;
    if (error == RollFrame::downTimeout || error == RollFrame::upTimeout) frame_.error = RollFrame::noError;
    notUp_.Reset();
  } else if (!isSentDown && frame_.driver.axes[0].errorCode == 0 && notUp_.Tick(longestRise)) {
    // The error now stays in `errorCode` until the next motion of the roll's motor is requested. Until then
    // this function does not raise it again.
    frame_.Raise(RollFrame::upTimeout);
  }
}

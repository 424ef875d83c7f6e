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

// In ms.
constexpr int longestDescent = 3000, settlingTime = 500, longestRise = 4000;

}  // namespace

RollLift::RollLift(RollFrame& frame) : frame_(frame) {
  emergency_.SetOffDelay(longestRise);
}

void RollLift::Step() {
  const bool wasHalted = std::exchange(isHalted_, RollFrame::IsHalted());
  // An emergency counts for as long as it lasts, and a halt by a cover only in the cycle in which it begins.
  const bool isStopped = Plotter.emergencyHalt != 0 || (isHalted_ && !wasHalted);
  // After a stop the roll must not come down by itself. So a selected roll that is not down yet is turned
  // back, even one that still rises. In the state `downDelay` the roll is turned back even if it is not
  // selected any more: an emergency may raise it there by cutting its air, and this state does not look at
  // the selection.
  const bool isToComeDown =
      state_.Is(State::downDelay) || (words.pressureRoll != 0 && !state_.Is(State::down));
  if (isStopped && isToComeDown) TurnBack();
  emergency_.Write(Plotter.emergencyHalt);
  switch (state_.Get()) {
    case State::idle:
      return Rest();
    case State::moveDown:
      frame_.driver.Log(logAlways, "UpDown [MOVE_DOWN] %d", words.pressureRoll.load());
      words.holdUp = 0;
      frame_.wasHalted = false;
      modeMandate_ = {};
      beltIdle_.Start();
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
  if (words.pressureRoll == 0) {
    words.holdUp = 0;
  } else if (words.holdUp == 0 || words.lowerRequest != 0) {
    // A roll that went up by itself goes down only when somebody asks for it. Any other selected roll goes
    // down at once.
    state_.Go(State::moveDown);
  }
}

void RollLift::WaitUntilDown() {
  if (words.pressureRoll == 0) {
    frame_.downOutput = 0;
    return state_.Go(State::moveUp);
  }
  // The roll has to be down in time only if somebody waits for it.
  if (words.lowerRequest == 0) state_.ResetTimer();
  if (state_.HasLasted(longestDescent)) {
    words.lowerRequest = 0;
    frame_.Raise(RollFrame::downTimeout);
    state_.Go(State::idle);
  } else if (words.rollDown != 0) {
    state_.Go(State::downDelay);
  }
}

void RollLift::Settle() {
  stillRunning_.Reset();
  appliedMode_ = words.mode;
  words.activeMode = words.previousMode = appliedMode_;
  words.lowerRequest = 0;
  if (words.rollDown == 0) frame_.Raise(RollFrame::notDown);
  state_.Go(State::down);
}

void RollLift::StayDown() {
  if (frame_.belt != nullptr && frame_.belt->IsBusy(0)) beltIdle_.Start();
  // A request for a roll that is down already takes back what a stop has ended.
  if (words.lowerRequest.exchange(0) != 0) {
    frame_.wasHalted = false;
    Activate(appliedMode_);
  }
  if (RollFrame::IsHalted()) frame_.wasHalted = true;
  FollowSelection();
  EndPendulumWithStop();
  LiftWhenUnused();
  LiftWhatHasRisen();
  if (words.pressureRoll != 0) return;
  words.activeMode = rollOff;
  // The roll goes up only when its motor has ended what it did.
  if (frame_.motor->IsBusy(0)) return;
  frame_.driver.Log(logAlways, "UpDown [MOVE_UP 2] %d", words.pressureRoll.load());
  words.followStartRequest = 0;
  state_.Go(State::moveUp);
}

void RollLift::FollowSelection() {
  const std::uint8_t selected = words.mode, previous = words.previousMode;
  if (selected == appliedMode_) return;
  // During a job the operator may switch the job's mode off and on again, but not change to the other mode.
  const bool keepsMode =
      previous == rollOff || selected == rollOff || (appliedMode_ == rollOff && selected == previous);
  if (!keepsMode && CurrentJob.isAtWork) return;
  appliedMode_ = selected;
  Activate(selected);
  words.followStartRequest = 0;
  if (previous == rollOff) words.previousMode = selected;
}

void RollLift::Activate(std::uint8_t mode) {
  words.activeMode = mode;
  modeMandate_ = {};
}

void RollLift::TurnBack() {
  words.holdUp = 1;
  // If a key has made this request, nobody else would take it back.
  words.lowerRequest = 0;
  if (state_.Is(State::moveDown) || frame_.downOutput != 0) state_.Go(State::moveUp);
}

/// An emergency may cut the air that holds the roll down. A roll that has risen must not come down by itself
/// when the air is back.
void RollLift::LiftWhatHasRisen() {
  if (emergency_.Read() == 0 || words.rollDown != 0) return;
  words.activeMode = rollOff;
  TurnBack();
}

/// A stop takes only the pendulum's mode away. The other mode stays active, because with it the roll moves
/// only when the belt pulls it.
void RollLift::EndPendulumWithStop() {
  if (words.activeMode == rollPendulum && !modeMandate_.Holds()) words.activeMode = rollOff;
}

void RollLift::LiftWhenUnused() {
  constexpr int standstill = 10, logPeriodMs = 2000;  // rpm, ms
  // With a time-out of 0 this function never lifts the roll, not even after a halt.
  const std::int64_t timeoutMs = 1000LL * Parm("Settings.Belt.PressureRollTimeout").GetInt();
  const bool isUnused = beltIdle_.ElapsedMs() > timeoutMs && words.followStartRequest == 0;
  if (timeoutMs <= 0 || !(isUnused || frame_.wasHalted)) return stillRunning_.Reset();

  // The motor is stopped first, and the roll goes up when the motor stands.
  frame_.motor->RequestAxisReset(0);
  if (std::abs(std::int64_t{frame_.Axis().speed}) < standstill) {
    words.activeMode = rollOff;
    words.holdUp = 1;
    state_.Go(State::moveUp);
    frame_.driver.Log(logAlways, "UpDown [MOVE_UP timeout] %d", words.pressureRoll.load());
  } else if (stillRunning_.Tick(logPeriodMs)) {
    frame_.driver.Log(logAlways, "UpDown [MOVE_UP timeout] running timeout error ");
  }
}

void RollLift::WaitUntilUp() {
  // Without buses no sensor would show that the roll is up.
  if (TheApp->debugAutomation) return;
  const bool isLate = state_.HasLasted(longestRise);
  if (!isLate && words.rollUp == 0) return;
  words.activeMode = rollOff;
  if (isLate) frame_.Raise(RollFrame::upTimeout);
  state_.Go(State::idle);
}

void RollLift::WatchPosition() {
  if (TheApp->debugAutomation) return;
  const bool isSentDown = frame_.downOutput != 0;
  if ((isSentDown ? words.rollDown : words.rollUp) != 0) {
    // The roll is where it was sent, so an error of a late roll ends.
    const RollFrame::Error error = frame_.error;
    if (error == RollFrame::downTimeout || error == RollFrame::upTimeout) frame_.error = RollFrame::noError;
    notUp_.Reset();
  } else if (!isSentDown && frame_.driver.axes[0].errorCode == 0 && notUp_.Tick(longestRise)) {
    frame_.Raise(RollFrame::upTimeout);
  }
}

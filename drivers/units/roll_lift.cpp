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
  const bool isStopped = Plotter.emergencyHalt != 0 || (isHalted_ && !wasHalted);
  // A selected roll that is not down yet would come down by itself after the stop, even one that still rises.
  // So would a roll in `downDelay` that an emergency raises by cutting its air, even if a key has sent it up
  // meanwhile: keys are heeded only after that state.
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
    state_.Go(State::moveDown);
  }
}

void RollLift::WaitUntilDown() {
  if (words.pressureRoll == 0) {
    frame_.downOutput = 0;
    return state_.Go(State::moveUp);
  }
  // The time only counts while somebody waits for the roll.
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
  if (frame_.motor->IsBusy(0)) return;
  frame_.driver.Log(logAlways, "UpDown [MOVE_UP 2] %d", words.pressureRoll.load());
  words.followStartRequest = 0;
  state_.Go(State::moveUp);
}

void RollLift::FollowSelection() {
  const std::uint8_t selected = words.mode, previous = words.previousMode;
  if (selected == appliedMode_) return;
  // While a job prints, its mode may be switched off and on again, but not changed for the other.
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

/// Sends the roll up, where it stays until somebody asks for it anew. A request to lower it ends here, as
/// nobody would withdraw one that came from a key.
void RollLift::TurnBack() {
  words.holdUp = 1;
  words.lowerRequest = 0;
  if (state_.Is(State::moveDown) || frame_.downOutput != 0) state_.Go(State::moveUp);
}

/// An emergency may have cut the roll's air. A roll that has risen must not come down when the air is back.
void RollLift::LiftWhatHasRisen() {
  if (emergency_.Read() == 0 || words.rollDown != 0) return;
  words.activeMode = rollOff;
  TurnBack();
}

/// A stop ends only the pendulum: in the other mode the roll begins to move only with the belt.
void RollLift::EndPendulumWithStop() {
  if (words.activeMode == rollPendulum && !modeMandate_.Holds()) words.activeMode = rollOff;
}

void RollLift::LiftWhenUnused() {
  constexpr int standstill = 10, logPeriodMs = 2000;
  const std::int64_t timeoutMs = 1000LL * Parm("Settings.Belt.PressureRollTimeout").GetInt();
  const bool isUnused = beltIdle_.ElapsedMs() > timeoutMs && words.followStartRequest == 0;
  if (timeoutMs <= 0 || !(isUnused || frame_.wasHalted)) return stillRunning_.Reset();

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
    const RollFrame::Error error = frame_.error;
    if (error == RollFrame::downTimeout || error == RollFrame::upTimeout) frame_.error = RollFrame::noError;
    notUp_.Reset();
  } else if (!isSentDown && frame_.driver.axes[0].errorCode == 0 && notUp_.Tick(longestRise)) {
    frame_.Raise(RollFrame::upTimeout);
  }
}

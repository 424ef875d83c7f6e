#include "drivers/units/washer_blade.h"

#include "model/parameters.h"
#include "model/words/machine_state.h"
#include "model/words/plotter_words.h"

namespace {

auto& words = Plotter.washer;

// In ms. These are the longest times for the steps of a cleaning.
constexpr int longestFall = 500, longestTurn = 2000, longestRise = 2000;
// In ms. `cleaningTime` is for the blade that is turned down. A blade that turns up does so for
// `shortestTurn` at least. It has to stay up for `settlingTime`, and rests for `debounceTime` before the next
// request.
constexpr int cleaningTime = 1000, shortestTurn = 50, settlingTime = 1000, debounceTime = 500;

}  // namespace

bool WasherBlade::IsAtRest() const {
  return state_.Is(State::init) || state_.Is(State::idle) || state_.Is(State::error);
}

void WasherBlade::Step(const std::optional<TWFrequest>& move, bool isStopped, bool mayHaveFallen) {
  // Once the machine becomes ready anew, a blade that a stop has left where it was may be brought up.
  if (MachineState != MachineStateCode::ready) wasHalted_ = false;
  if (isStopped && IsUnderWay()) return Halt();
  switch (state_.Get()) {
    case State::init:
    case State::idle:
      return Rest(move, mayHaveFallen);
    case State::down:
      // The blade stays unlocked until the cleaning is done.
      words.BladeRaiseOutput = 0;
      words.bladeUnlock = 1;
      return Await(words.BladeUpInput == 0, State::turnDown, longestFall, fallTimeout);
    case State::turnDown:
      words.BladeRotateOutput = 0;
      words.bladeUnlock = 1;
      return Await(words.BladeRotUpInput == 0, State::waitDown, longestTurn, turnDownTimeout);
    case State::waitDown:
      return Await(words.BladeRotDownInput != 0, State::clean, longestTurn, turnDownTimeout);
    case State::clean:
      if (state_.HasLasted(cleaningTime)) state_.Go(State::turnUp);
      return;
    case State::turnUp:
      return TurnUp();
    case State::up:
      return Rise();
    case State::done:
      words.bladeUnlock = 0;
      // Whoever waits for the blade is let go now, but the next request begins only after a rest.
      driver_.LetWaitersGo(axis_, ticket_);
      return state_.Go(State::debounce);
    case State::debounce:
      if (!state_.HasLasted(debounceTime)) return;
      driver_.Finish(axis_, ticket_);
      return state_.Go(State::idle);
    case State::error:
      // After a failure the blade refuses each request until the machine is started anew.
      if (move) driver_.Finish(axis_, move->ticket, errorDriver);
      return;
  }
}

void WasherBlade::Rest(const std::optional<TWFrequest>& move, bool mayHaveFallen) {
  if (!Parm("Options.WasherMovingBlade").IsOn()) {
    // A machine without a moving blade has nothing to do for the request.
    if (move) driver_.Finish(axis_, move->ticket);
    return;
  }
  // The blade has fallen if it is sent up, but its sensor does not see it there.
  if (mayHaveFallen && words.BladeRaiseOutput != 0 && words.BladeUpInput == 0) StayDown();
  if (Plotter.emergencyHalt != 0) {
    if (move) driver_.Finish(axis_, move->ticket, errorDriverHalted);
    return;
  }
  if (words.WasherInInput == 0) return;  // the washer's drawer is out, so the request waits
  // In `idle` the blade waits for the next cleaning, and in `init` for the moment when it may be brought up.
  // After a stop (`wasHalted_`) it must not begin to move by itself, so it stays where it is until the belt
  // begins to move or the machine becomes ready anew.
  if (state_.Is(State::idle) && move) {
    ticket_ = move->ticket;
    state_.Go(State::down);
  } else if (state_.Is(State::init) && MachineState == MachineStateCode::ready && !wasHalted_) {
    // The blade makes a request of its own to be brought up, which gives the movement a ticket and a new
    // mandate. So the next stop ends this movement like any other. The new request takes the place of a
    // cleaning that was asked for meanwhile, and whoever waits for that cleaning is let go when the blade is
    // up.
    driver_.Move(axis_, moveAbsolute, 0, keepValue, keepValue, keepValue, keepValue);
    ticket_ = driver_.CurrentRequest(axis_, TWFmotion::move).ticket;
    state_.Go(State::turnUp);
  }
}

/// An emergency has cut the supply of the valve that holds the blade up. The blade must not rise by itself
/// when the supply comes back.
void WasherBlade::StayDown() {
  words.BladeRaiseOutput = 0;
  wasHalted_ = true;
  state_.Go(State::init);
}

/// The valves of the blade stay as they are, and no further step begins.
void WasherBlade::Halt() {
  wasHalted_ = true;
  driver_.Finish(axis_, ticket_, errorDriverHalted);
  state_.Go(State::init);
}

void WasherBlade::TurnUp() {
  const bool isTurnedUp = words.BladeRotUpInput != 0;
  if (!isTurnedUp) words.bladeUnlock = 1;  // a blade that is turned up already need not be unlocked
  words.BladeRotateOutput = 1;
  staysUp_.Reset();  // Rise measures with this timer how long the blade has stayed up
  Await(state_.HasLasted(shortestTurn) && isTurnedUp, State::up, longestTurn, turnUpTimeout);
}

void WasherBlade::Rise() {
  words.BladeRaiseOutput = 1;
  const bool isUp = words.BladeUpInput != 0;
  if (state_.HasLasted(longestRise) && !isUp) {
    // A blade that is blocked must not rise when somebody frees it.
    words.BladeRaiseOutput = 0;
    return Fail(raiseTimeout);
  }
  // The blade has arrived when its sensor has shown for the whole `settlingTime` that it is up.
  if (staysUp_.TickIfEnabled(isUp, settlingTime)) state_.Go(State::done);
}

void WasherBlade::Await(bool isSo, State next, int longestMs, Error error) {
  if (state_.HasLasted(longestMs)) return Fail(error);
  if (isSo) state_.Go(next);
}

void WasherBlade::Fail(Error error) {
  driver_.SetAxisError(axis_, errorDriver, error);
  state_.Go(State::error);
  driver_.Finish(axis_, ticket_);  // the request fails with the error that SetAxisError has stored
}

#include "drivers/legacy/motion_wiper.h"

#include "drivers/legacy/motion_layout.h"
#include "drivers/legacy/motion_sequence.h"
#include "model/words/plotter_words.h"
#include "model/words/wiper_request.h"

using namespace motion_unit;

WiperSequence::WiperSequence(LegacyUnit& unit, Kind kind)
    : unit_(unit),
      kind_(kind),
      request_(kind == Kind::cycle ? Plotter.motionUnit.wiperCycleRequest : Plotter.wiper.moveRequest),
      slot_(kind == Kind::cycle ? slotWiperCycle : slotWiperMove),
      done_(WiperEvent()) {
  Abandon();  // drops a request from before the machine's last stop
}

void WiperSequence::Run() {
  switch (state_) {
    case State::idle:
      if (request_ == 0) return;
      // A stop that has come since somebody asked for the motion ends the request.
      if (!WiperMandate.get().Holds()) return End();
      // A unit that has halted takes no command. The request waits until the unit's error is reset.
      if (!IsHalted(unit_)) Command();
      return;
    case State::waitBegin:
      if (IsHalted(unit_)) {
        // The unit has not taken the command. The state `idle` gives it anew when the unit's error is reset,
        // or ends the request if the halt has also ended the mandate.
        ClearCommands();
        Go(State::idle);
      } else if (unit_.In(status::executing)) {
        ClearCommands();
        LogMove("Begin");
        Go(State::waitEnd);
      } else if (LEGACY_TimerElapsed(startTimeout, slot_)) {
        Fail(errorMoveNotStarted);
      }
      return;
    case State::waitEnd:
      // The request ends as soon as the unit no longer shows the motion, whether or not the wiper has
      // arrived. If the unit has broken the motion off, HandleUnitError deals with the unit's error.
      if (!unit_.In(status::executing)) return Go(State::end);
      if (LEGACY_TimerElapsed(endTimeout, slot_)) Fail(errorMoveTimeout);
      return;
    case State::end:
      LogMove("done");
      return End();
  }
}

void WiperSequence::Abandon() {
  if (request_ != 0) End();
}

void WiperSequence::Command() {
  if (kind_ == Kind::cycle) {
    unit_.Out(command::wiperCycle, true);
  } else {
    CommandMove();
  }
  Go(State::waitBegin);
}

void WiperSequence::CommandMove() {
  const std::int32_t target = Plotter.wiper.moveTarget;
  // The motion unit can move its wiper to the start, to the end, or down, and the program's commands ask for
  // no other place. A request for any other target need not be ended here. It sets none of the bits, so the
  // unit begins nothing, and the request fails in the state `waitBegin` after `startTimeout`.
  const bool isUnknown = target > wiperTwiceDown;
  if (isUnknown) unit_.SetAxisError(axisWiper, errorAxisParameter);
  unit_.Out(command::wiperToHome, target == wiperStart);
  unit_.Out(command::wiperToEnd, target == wiperEnd);
  unit_.Out(command::wiperToDown, target == wiperDown);
  LogMove(target == wiperStart ? "to Start" : target == wiperEnd ? "to End" : "to Down");
}

void WiperSequence::ClearCommands() {
  if (kind_ == Kind::cycle) return unit_.Out(command::wiperCycle, false);
  for (const int bit : {command::wiperToHome, command::wiperToEnd, command::wiperToDown})
    unit_.Out(bit, false);
}

void WiperSequence::Go(State next) {
  state_ = next;
  LEGACY_TimerReset(slot_);
}

void WiperSequence::Fail(TWFdriverError code) {
  unit_.SetAxisError(axisWiper, code);
  End();
}

void WiperSequence::End() {
  ClearCommands();
  Go(State::idle);
  request_ = 0;
  done_->set();
}

void WiperSequence::LogMove(const char* text) const {
  if (kind_ == Kind::move) unit_.Log(logFaults, "Move Wiper %s", text);
}

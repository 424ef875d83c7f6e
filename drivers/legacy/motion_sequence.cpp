#include "drivers/legacy/motion_sequence.h"

using namespace motion_unit;

bool IsHalted(const LegacyUnit& unit) {
  return unit.HasErrorFlag() && !unit.In(status::warningFlag);
}

MotionSequence::MotionSequence(LegacyUnit& unit, const Layout& layout)
    : unit_(unit),
      layout_(layout),
      state_(layout.title, "IDLE,INIT,SET_PARMS,START,START2,WAIT BEGIN,WAIT RELEASE,WAIT END,END,ERROR") {}

void MotionSequence::Begin(const TWFrequest& request) {
  request_ = request;
  // Only a move has values that the unit needs before the command.
  Go(request.motion == TWFmotion::move ? State::init : State::start);
}

void MotionSequence::Run() {
  switch (state_.Get()) {
    case State::waitBegin:
      return WaitForBegin();
    case State::waitEnd:
      return WaitForEnd();
    case State::end:
      return End(Result());
    case State::error:
      return WaitForErrorReset();
    default:
      return RunOwnState();
  }
}

void MotionSequence::WaitForBegin() {
  if (IsStopped()) return Go(State::error);
  if (IsRunning()) {
    // The unit has taken the command, and the motion now goes on without the command bit. Only a jog needs
    // its bit until it is to end, so jogs have a WaitForBegin of their own.
    ClearCommands();
    Go(State::waitEnd);
  } else if (state_.HasLasted(startTimeout)) {
    Fail(layout_.notStarted);
  }
}

void MotionSequence::WaitForEnd() {
  if (IsStopped()) return Go(State::error);
  if (!IsRunning()) return Go(State::end);
  if (HasProgressed()) state_.ResetTimer();
  if (state_.HasLasted(endTimeout)) Fail(layout_.timedOut);
}

void MotionSequence::WaitForErrorReset() {
  // It can happen that the unit's error is never reset. But somebody may be waiting for this request without
  // a time limit, so the request ends after `endTimeout` at the latest.
  if (!unit_.HasErrorFlag() || state_.HasLasted(endTimeout)) End(errorDriverFault);
}

void MotionSequence::Go(State next) {
  OnStep(state_.Get(), next);
  state_.Go(next);
}

void MotionSequence::Command(bool first, bool second) {
  // The request may have been withdrawn while the motion was being prepared. It then ends here without a
  // motion and without an error. Later a move or a homing could not be broken off any more, because the unit
  // has no command for that. `newest` can already be a later request with a ticket of its own, such as the
  // release of a jog. The unit then still gets the present command, and the later request comes afterwards.
  const TWFrequest newest = unit_.CurrentRequest(layout_.axis, layout_.motion);
  const bool isWithdrawn = newest.ticket == request_.ticket && !newest.on;
  if (isWithdrawn) return End();
  // If a stop has come while the motion was being prepared, the request fails.
  if (!request_.mandate.Holds()) return End(layout_.notStarted);
  unit_.Out(layout_.first, first);
  unit_.Out(layout_.second, second);
  Go(State::waitBegin);
}

void MotionSequence::ClearCommands() {
  unit_.Out(layout_.first, false);
  unit_.Out(layout_.second, false);
}

void MotionSequence::Fail(TWFdriverError code, int subCode) {
  unit_.SetAxisError(layout_.axis, code, subCode);
  End();
}

void MotionSequence::End(int code) {
  ClearCommands();
  Go(State::idle);
  unit_.Finish(layout_.axis, request_.ticket, code);
}

#include "drivers/legacy/legacy_washer_unit.h"

#include "model/words/plotter_words.h"

namespace {

/// How long the washer takes to come up, and to go down.
constexpr int raiseMs = 3500, lowerMs = 5500;

}  // namespace

Legacy_WasherUnit::Legacy_WasherUnit(std::string_view name, int id) : FieldDriver(name, id) {
  UseAxis(0);
  Plotter.motionUnit.raiseWasher = 0;
  Plotter.washer.WasherUpInput = 0;
}

bool Legacy_WasherUnit::Move(int axis, int mode, std::int32_t target, std::int32_t speed, std::int32_t acc,
                             std::int32_t dec, std::int32_t extra) {
  // A move down waits until a move up that is under way has ended. A stop still has to end that move up, so
  // its mandate stays.
  if (target != 0) raiseMandate_.set(TWFmandate::Current());
  return FieldDriver::Move(axis, mode, target, speed, acc, dec, extra);
}

void Legacy_WasherUnit::Process() {
  const bool raises = request_.target != 0;
  switch (state_.Get()) {
    case State::idle:
      return Begin();
    case State::wait:
      // After a stop whoever waits for the washer to come up is let go with a failure.
      if (raises && !raiseMandate_.get().Holds()) Abandon(0);
      if (raises && !IsMoving(0)) return TurnBack();
      if (state_.HasLasted(raises ? raiseMs : lowerMs)) state_.Go(State::done);
      return;
    case State::done:
      Plotter.washer.WasherUpInput = raises;
      Finish(0, request_.ticket);
      return state_.Go(State::idle);
  }
}

/// Called when a stop, or a caller who has waited in vain, has ended the request to raise the washer. The
/// washer may have come far, so it gets the whole time to go down.
void Legacy_WasherUnit::TurnBack() {
  Plotter.motionUnit.raiseWasher = 0;
  request_.target = 0;
  state_.Go(State::wait);
}

void Legacy_WasherUnit::Begin() {
  const auto next = NextRequest(0);
  if (!next) return;
  if (next->motion != TWFmotion::move) return Refuse(0, *next);
  const bool raises = next->target != 0;
  // A stop may have come while the request waited for its turn.
  if (raises && !raiseMandate_.get().Holds()) return Abandon(0);
  request_ = *next;
  Plotter.motionUnit.raiseWasher = raises;
  const bool isThere = Plotter.washer.WasherUpInput == raises;
  state_.Go(isThere ? State::done : State::wait);
}

#include "drivers/legacy/legacy_washer_unit.h"

#include <utility>

#include "drivers/reverse_motion.h"
#include "model/words/plotter_words.h"

namespace {

/// How long the washer takes to come up, and to go down.
constexpr int raiseMs = 3500, lowerMs = 5500;

}  // namespace

Legacy_WasherUnit::Legacy_WasherUnit(std::string_view name, int id, TWFdrvPtr belt, int beltAxis)
    : FieldDriver(name, id), belt_(std::move(belt)), beltAxis_(beltAxis) {
  UseAxis(0);
  Plotter.motionUnit.raiseWasher = 0;
  Plotter.washer.WasherUpInput = 0;
}

bool Legacy_WasherUnit::Move(int axis, int mode, std::int32_t target, std::int32_t speed, std::int32_t acc,
                             std::int32_t dec, std::int32_t extra) {
  // Only a move up stores its mandate. A move down may be requested while the washer still rises. The move up
  // then has to keep its own mandate, so that a stop still ends it.
  if (target != 0) raiseMandate_.set(TWFmandate::Current());
  return FieldDriver::Move(axis, mode, target, speed, acc, dec, extra);
}

/// Carries out one request after the other. In the state `wait` the washer is on its way up or down, and in
/// `done` the request ends.
void Legacy_WasherUnit::Process() {
  const bool raises = request_.target != 0;
  switch (state_.Get()) {
    case State::idle:
      // The belt begins to run back, so a raised washer goes down.
      if (Plotter.motionUnit.raiseWasher != 0 && GoesInReverse(belt_.get(), beltAxis_)) return TurnBack();
      return Begin();
    case State::wait:
      // A stop ends the mandate of a rising washer. Abandon then gives the request up, so whoever waits for
      // the washer gets a failure. From then on IsMoving returns false, and the washer goes down again. The
      // same happens when the belt begins to run back, and when the waiting caller has given the request up
      // himself. Nothing ends a move down.
      if (raises && !MayRise()) Abandon(0);
      if (raises && !IsMoving(0)) return TurnBack();
      if (state_.HasLasted(raises ? raiseMs : lowerMs)) state_.Go(State::done);
      return;
    case State::done:
      // No sensor tells where the washer is. So the driver itself notes that the washer has arrived.
      Plotter.washer.WasherUpInput = raises;
      Finish(0, request_.ticket);
      return state_.Go(State::idle);
  }
}

bool Legacy_WasherUnit::MayRise() const {
  return raiseMandate_.get().Holds() && !GoesInReverse(belt_.get(), beltAxis_);
}

/// Sends the washer back down when the request to raise it was given up: after a stop, by a caller who has
/// waited in vain, or because the belt runs back. The washer may already be up, so it gets the whole time to
/// go down. Only then the state `done` finishes the request, and the next request can begin.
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
  // `raiseMandate_` is the mandate with which the washer was last asked to rise (see Move). A stop may have
  // ended it while the request waited for its turn, or the belt may run back. The request then fails, and the
  // washer stays where it is.
  if (raises && !MayRise()) return Abandon(0);
  request_ = *next;
  Plotter.motionUnit.raiseWasher = raises;
  const bool isThere = Plotter.washer.WasherUpInput == raises;
  state_.Go(isThere ? State::done : State::wait);
}

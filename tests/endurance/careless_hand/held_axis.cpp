#include "held_axis.h"

#include <algorithm>
#include <utility>

#include "drivers/legacy/motion_layout.h"
#include "drivers/legacy/motion_plc.h"
#include "frameworklib/ui/panel/panel_api.h"
#include "machine/commands/waits.h"
#include "machine/inside/machine_axis.h"
#include "machine/plotter.h"
#include "model/machine_model.h"
#include "model/words/shared_variables.h"

/// Every momentary control, and the plant's value that stays as it is once that is released.
struct HeldAxis::Row {
  ControlRange controls;
  const char* value = nullptr;  ///< null: it moves nothing
  DriverSlot PLOTTER::*drive = nullptr;
  RollUnit PLOTTER::*roll = nullptr;
};

namespace {

/// A roll has its dancer to bring back.
constexpr std::int64_t axisStoppingMs = 2000, rollStoppingMs = 10'000;
/// Longer than a drive takes to follow a request, so that a jog which begins after its release is seen.
constexpr std::int64_t standingMs = 100;

using P = PLOTTER;
constexpr HeldAxis::Row rows[] = {
    {ID_LEFT, "x", &P::XAxis},
    {ID_RIGHT, "x", &P::XAxis},
    {ID_LEFT_HG, "x", &P::XAxis},
    {ID_RIGHT_HG, "x", &P::XAxis},
    {ID_LEFT_MP, "x", &P::XAxis},
    {ID_RIGHT_MP, "x", &P::XAxis},
    {ID_HEADS_UP, "z", &P::ZAxis},
    {ID_HEADS_DOWN, "z", &P::ZAxis},
    {ID_M1_UP, "z", &P::ZAxis},
    {ID_M1_DOWN, "z", &P::ZAxis},
    {ID_M2_UP, "z2", &P::ZAxis},
    {ID_M2_DOWN, "z2", &P::ZAxis},
    {ID_UP, "belt", &P::YAxis},
    {ID_DOWN, "belt", &P::YAxis},
    {ID_MEDIA_FEED_SPEED_MORE, "belt.speed", &P::YAxis},
    {ID_MEDIA_FEED_SPEED_LESS, "belt.speed", &P::YAxis},
    {ID_WIPER_JOG, "wiper", &P::WiperDrv},
    {ID_DEBUG_WIPER_JOG, "wiper", &P::WiperDrv},
    {ID_KEYPAD_MOVING_ROLL_JOG_FWD, "moving_roll", &P::PressureRollDrv},
    {ID_KEYPAD_MOVING_ROLL_JOG_REV, "moving_roll", &P::PressureRollDrv},
    {ID_DEBUG_UNWINDER_JOG_FWD, "unwinder", &P::UnwinderDrv, &P::unwinder},
    {ID_DEBUG_UNWINDER_JOG_REV, "unwinder", &P::UnwinderDrv, &P::unwinder},
    {ID_DEBUG_WINDER_JOG_FWD, "winder", &P::WinderDrv, &P::winder},
    {ID_DEBUG_WINDER_JOG_REV, "winder", &P::WinderDrv, &P::winder},
    {ID_DEBUG_FEEDER_JOG_FWD, "feeder", &P::FeederDrv, &P::feeder},
    {ID_DEBUG_FEEDER_JOG_REV, "feeder", &P::FeederDrv, &P::feeder},
    {ID_DEBUG_FRONTWINDER_JOG_FWD, "front_winder", &P::FrontWinderDrv, &P::winder},
    {ID_DEBUG_FRONTWINDER_JOG_REV, "front_winder", &P::FrontWinderDrv, &P::winder},
    {ID_ANTIFOAM},
    {ID_BEEP},
    {ID_COLOR1},
};

/// The legacy motion unit cannot break off a motion that was given up, and goes on to its target. While
/// machine control starts anew, nobody can ask it.
bool GoesOnInUnit(const MachineAxis& axis) {
  using namespace motion_unit;
  if (!CycleRuns()) return ModelIs(models::legacyFamily);
  static constexpr status::Bit motions[][2] = {{status::xMoving, status::executing},
                                               {status::yMoving, status::yMoving},
                                               {status::zMoving, status::zHoming}};
  const auto* const unit = dynamic_cast<const Legacy_Motion_PLC*>(axis.driver.get());
  return unit && std::ranges::any_of(motions[axis.index], [&](int bit) { return unit->In(bit); });
}

/// A target is what no momentary control gives an axis.
bool HasTarget(const MachineAxis& axis) {
  const TWFaxisState state = axis.State();
  return state == axisMoving || state == axisHoming || GoesOnInUnit(axis);
}

}  // namespace

HeldAxis::HeldAxis(TestProgram& program, int control) : program_(program), wasFed_(MediaIsFed()) {
  const Row* const row =
      std::ranges::find_if(rows, [=](const Row& one) { return one.controls.Contains(control); });
  if (row == std::end(rows)) {
    ADD_FAILURE() << "nobody has said what the momentary control " << control << " moves";
  } else if (row->value && program.Has(row->value)) {
    row_ = row;
    before_ = program.Value(row->value);
  }
}

bool HeldAxis::HasMoved() const {
  return row_ && program_.Value(row_->value) != before_;
}

/// What a touch has switched on may run on.
bool HeldAxis::IsTakenOver() const {
  if (HasTarget((ThePlotter->*row_->drive).Axis())) return true;
  if (row_->drive == &PLOTTER::YAxis) return wasFed_ && MediaIsFed();
  // A wiper without a drive of its own.
  if (row_->drive == &PLOTTER::WiperDrv) return Plotter.wiper.moveRequest != 0;
  if (!row_->roll) return false;
  // It follows the web, and in automatic mode brings its dancer back for as long as that takes.
  const RollUnit& roll = ThePlotter->*row_->roll;
  const bool isAsked = roll.jogForward || roll.jogReverse;
  return !isAsked && (roll.EnableAutoMode != rollsManual || program_.Value("belt.speed") != 0);
}

testing::AssertionResult HeldAxis::ComesToStand() {
  if (!row_) return testing::AssertionSuccess();
  const std::int64_t end = plat::ticks_ms() + (row_->roll ? rollStoppingMs : axisStoppingMs);
  double last = program_.Value(row_->value);
  std::int64_t since = plat::ticks_ms();
  const auto stands = [&] {
    const double now = program_.Value(row_->value);
    if (std::exchange(last, now) != now) since = plat::ticks_ms();
    return plat::ticks_ms() - since >= standingMs || program_.HasEnded() ||
           (plat::ticks_ms() > end && IsTakenOver());
  };
  return program_.RunUntil(stands, end - plat::ticks_ms() + 2 * standingMs)
         << "\n"
         << row_->value << " still moves, at " << last;
}

#include "machine/units/rolls/roll_diameter.h"

#include <algorithm>
#include <numbers>
#include <numeric>

#include "machine/log_channels.h"
#include "machine/plotter.h"
#include "machine/units/rolls/rolls.h"
#include "model/parameters.h"

namespace {

/// The shortest length of media that is measured, and the limits of a credible diameter. All are in mm.
constexpr double shortestLength = 5, smallestRoll = 70, largestRoll = 550;
/// The encoder counts of about 16000 turns of a roll's motor. No measurement lasts that long. When a roll
/// seems to have turned further all the same, neither roll is measured.
constexpr std::int32_t largestDelta = 0x1FFFFFFF;

/// A roll whose diameter is estimated, with its name for the log.
struct EstimatedRoll {
  const char* name;
  RollUnit& unit;
  plat::Guarded<DiameterAverage>& average;  ///< the mean of the roll's last estimates
  /// The sign of the feed-forward gain: 1 for the unwinder, which pays media out when the belt runs forward,
  /// and -1 for the winder, which takes media up.
  int sense;
};

/// Estimates the diameter of a roll that has turned by `counts` of its encoder over `length` mm of media.
/// Sets the diameter to the mean of the last estimates, and works out the feed-forward gain that belongs to
/// it. An estimate that is not credible changes nothing.
void Estimate(const EstimatedRoll& roll, const BeltWords& belt, double length, std::int32_t counts) {
  RollUnit& unit = roll.unit;
  // The diameter is cleared when the media has ended. The estimates of the old roll then no longer count.
  if (unit.diameter.IsRawZero()) roll.average.set({});
  const double turns = static_cast<double>(counts) / unit.countsPerRevolution;
  const double diameter = length / turns / std::numbers::pi;
  if (!(diameter > smallestRoll && diameter < largestRoll)) return;

  const double mean = roll.average.with([&](DiameterAverage& average) { return average.Add(diameter); });
  unit.diameter.SetValue(mean);
  // With this gain the roll's surface is as fast as the belt. Belt and roll enter the controller in % of the
  // highest speeds of their motors, so the gain is the ratio of these speeds, of the gears and of the
  // diameters.
  unit.feedForwardGain = roll.sense * (belt.motorMaxSpeed / unit.maxSpeed) *
                         (unit.gearRatio * belt.rollerDiameter) / (belt.gearRatio * unit.diameter.GetValue());
  TWFlogger::Printf(AutomatLog(), "Diameters: %s avg_d=%.2f, d=%.2f, Kff=%.2f delta=%d", roll.name, mean,
                    diameter, unit.feedForwardGain.load(), counts);
}

}  // namespace

double DiameterAverage::Add(double diameter) {
  estimates_[count_++ % estimates_.size()] = diameter;
  return std::reduce(estimates_.begin(), estimates_.end()) /
         static_cast<double>(std::min(count_, estimates_.size()));
}

/// Estimates the diameters of the rolls. `length` is how many mm of media have passed, and the deltas are the
/// encoder counts by which each roll has turned meanwhile. Whoever measures only one roll gives 0 for the
/// other.
void PLOTTER::UpdateRollDiameters(double length, std::int32_t unwinderDelta, std::int32_t winderDelta) {
  // Big rolls have sensors for their diameters, so nothing is estimated. On a machine with two unwinders only
  // the winder lacks a sensor. There the rolls' task writes the unwinder's measured diameter over any
  // estimate in each cycle.
  if (FittedRolls() == BuiltinRolls::bigRoll || length < shortestLength ||
      std::max(unwinderDelta, winderDelta) > largestDelta) {
    return;
  }
  // The diameter can't be estimated from a roll that has not turned. The last value in the braces, 1 or -1,
  // is the sign of the feed-forward gain: the unwinder pays media out when the belt runs forward, and the
  // winder takes media up.
  if (unwinderDelta != 0)
    Estimate({"Unwinder", unwinder, unwinderDiameters_, 1}, belt, length, unwinderDelta);
  if (winderDelta == 0) return;
  if (winder.diameter.IsRawZero()) TWFlogger::Printf(AutomatLog(), "Diameters: Winder reset!");
  Estimate({"Winder", winder, winderDiameters_, -1}, belt, length, winderDelta);
}

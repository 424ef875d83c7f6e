#include "machine/units/rolls/roll_diameter.h"

#include <algorithm>
#include <numbers>
#include <numeric>

#include "machine/log_channels.h"
#include "machine/plotter.h"
#include "machine/units/rolls/rolls.h"
#include "model/parameters.h"

namespace {

constexpr double shortestLength = 5, smallestRoll = 70, largestRoll = 550;  ///< mm
constexpr std::int32_t largestDelta = 0x1FFFFFFF;

struct EstimatedRoll {
  const char* name;
  RollUnit& unit;
  plat::Guarded<DiameterAverage>& average;
  int sense;  ///< the sign of the feed-forward gain
};

void Estimate(const EstimatedRoll& roll, const BeltWords& belt, double length, std::int32_t delta) {
  RollUnit& unit = roll.unit;
  if (unit.diameter.IsRawZero()) roll.average.set({});
  const double turns = static_cast<double>(delta) / unit.countsPerRevolution;
  const double diameter = length / turns / std::numbers::pi;
  if (!(diameter > smallestRoll && diameter < largestRoll)) return;

  const double mean = roll.average.with([&](DiameterAverage& average) { return average.Add(diameter); });
  unit.diameter.SetValue(mean);
  unit.feedForwardGain = roll.sense * (belt.motorMaxSpeed / unit.maxSpeed) *
                         (unit.gearRatio * belt.rollerDiameter) / (belt.gearRatio * unit.diameter.GetValue());
  TWFlogger::Printf(AutomatLog(), "Diameters: %s avg_d=%.2f, d=%.2f, Kff=%.2f delta=%d", roll.name, mean,
                    diameter, unit.feedForwardGain.load(), delta);
}

}  // namespace

double DiameterAverage::Add(double diameter) {
  estimates_[count_++ % estimates_.size()] = diameter;
  return std::reduce(estimates_.begin(), estimates_.end()) /
         static_cast<double>(std::min(count_, estimates_.size()));
}

void PLOTTER::UpdateRollDiameters(double length, std::int32_t unwinderDelta, std::int32_t winderDelta) {
  // Big rolls have sensors.
  if (FittedRolls() == BuiltinRolls::bigRoll || length < shortestLength ||
      std::max(unwinderDelta, winderDelta) > largestDelta) {
    return;
  }
  if (unwinderDelta != 0)
    Estimate({"Unwinder", unwinder, unwinderDiameters_, 1}, belt, length, unwinderDelta);
  if (winderDelta == 0) return;
  if (winder.diameter.IsRawZero()) TWFlogger::Printf(AutomatLog(), "Diameters: Winder reset!");
  Estimate({"Winder", winder, winderDiameters_, -1}, belt, length, winderDelta);
}

#include "printing/job_plan.h"

#include <algorithm>
#include <cmath>
#include <iterator>

#include "machine/commands/measuring/speed_calibration.h"
#include "machine/measures.h"
#include "model/media_profile.h"
#include "model/parameters.h"
#include "model/words/head_state.h"
#include "platform/number.h"

namespace {

constexpr double headHeight = 108;  ///< mm that one row prints

/// In the order of the speed classes.
constexpr struct {
  int percent;  ///< of the carriage's range
  double dotsPerSecond;
} speedClasses[] = {{40, 20'000}, {60, 30'000}, {80, 40'000}, {100, 50'000}};

double SpeedLimit() {
  return Parm("Settings.Carriage.SpeedLimit").GetDouble() / 100;
}

std::int32_t PrintSpeed(int speedClass, bool reverse) {
  const std::int32_t calibrated = CTRL_CalibratedSpeed(speedClass, reverse);
  const std::int32_t full = calibrated != 0 ? calibrated : XSpeed(speedClasses[speedClass].percent);
  return std::max(plat::clamp_to_integer<std::int32_t>(full * SpeedLimit()), 1);
}

int LargestHeadOffset() {
  const HeadRows rows = ActiveHeadRows();
  int largest = 0;
  for (int row = rows.first; row < rows.first + rows.count; ++row) {
    for (int column = 0; column < HeadColumnCount(); ++column) {
      largest = std::max(largest, HeadOffset(column, row));
    }
  }
  return largest;
}

void PlanMedia(const PrintOrder& order, JobPlan& plan) {
  plan.advance = order.advance.value_or(headHeight * ActiveHeadRows().count);
  plan.length = order.swathes ? *order.swathes * plan.advance : order.length;
  plan.swathes = order.swathes.value_or(plat::clamp_to_integer<int>(std::ceil(plan.length / plan.advance)));
}

void PlanPass(const PrintOrder& order, JobPlan& plan) {
  const double machineWidth = Parm("Motion.Carriage.PrintingWidth").GetDouble();
  const double start = std::min(Parm("Status.PrintStart").GetDouble(), machineWidth);
  plan.width = std::clamp(order.width, 0.0, machineWidth - start);

  const double end = start + plan.width + LargestHeadOffset();
  const std::int32_t origin = Parm("Motion.Carriage.PrintingPosition").GetInt();
  const auto placeOf = [origin](double mm) { return origin + XCounts(mm); };
  plan.startX = placeOf(start - Parm("Settings.Carriage.XOverRunMMstart").GetDouble());
  plan.endX = placeOf(end + Parm("Settings.Carriage.XOverRunMMend").GetDouble());

  // The overrun ends with the carriage's way, but never before the print does.
  const std::int32_t lowest = Parm("Motion.Carriage.MinPulsesLimit").GetInt();
  const std::int32_t highest = Parm("Motion.Carriage.MaxPulsesLimit").GetInt();
  if (lowest != highest) {
    plan.startX = std::max(plan.startX, std::min(lowest, placeOf(start)));
    plan.endX = std::min(plan.endX, std::max(highest, placeOf(end)));
  }
  plan.passLength = XLength(plan.endX - plan.startX);
}

void PlanSpeeds(const PrintOrder& order, JobPlan& plan) {
  const int speedClass = std::clamp<int>(order.mode.speedClass, 0, std::size(speedClasses) - 1);
  plan.isBidirectional = order.direction != PrintJobRecord::Direction::unidirectional;
  plan.forwardSpeed = PrintSpeed(speedClass, false);
  plan.reverseSpeed = plan.isBidirectional
                          ? PrintSpeed(speedClass, true)
                          : std::max(XSpeed(Parm("Motion.Carriage.ReturnSpeed").GetInt()), 1);

  const double mmPerSecond = speedClasses[speedClass].dotsPerSecond * mmPerInch / headBaseDpi * SpeedLimit();
  const double passSeconds = plan.passLength / mmPerSecond;
  const double returnSeconds = plan.isBidirectional ? 0 : passSeconds * plan.forwardSpeed / plan.reverseSpeed;
  plan.swatheSeconds = passSeconds + returnSeconds;
}

}  // namespace

JobPlan PlanJob(const PrintOrder& order) {
  JobPlan plan;
  PlanMedia(order, plan);
  PlanPass(order, plan);
  PlanSpeeds(order, plan);
  return plan;
}

double CompensatedAdvance(double advance) {
  constexpr double compensatedLength = 300;  // mm, to which the compensation is added
  return advance * (1 + CurrentMedia.feedingCompensation / compensatedLength);
}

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

constexpr double headHeight = 108;  ///< the height that one row of heads prints in a pass, in mm

/// The speeds at which the carriage can print, by the speed class of the print mode.
constexpr struct {
  int percent;           ///< the carriage's speed in % of its range
  double dotsPerSecond;  ///< how many dots a nozzle fires in a second at this speed
} speedClasses[] = {{40, 20'000}, {60, 30'000}, {80, 40'000}, {100, 50'000}};

/// Returns the limit that the settings put on the speed of a print, as a fraction of the full speed.
double SpeedLimit() {
  return Parm("Settings.Carriage.SpeedLimit").GetDouble() / 100;
}

/// Returns the carriage's speed for a pass, in the unit of its drive.
std::int32_t PrintSpeed(int speedClass, bool reverse) {
  // A legacy motion unit takes a level in place of a speed. A calibration finds this level, and without a
  // calibration `calibrated` is 0.
  const std::int32_t calibrated = CTRL_CalibratedSpeed(speedClass, reverse);
  const std::int32_t full = calibrated != 0 ? calibrated : XSpeed(speedClasses[speedClass].percent);
  return std::max(plat::clamp_to_integer<std::int32_t>(full * SpeedLimit()), 1);
}

/// Returns the distance in mm between the carriage's reference point and the active head that is farthest
/// from it. The position of the carriage is that of this point. So the carriage has to go beyond the end of
/// the print by this distance, or this head would not reach the end.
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

/// Works out how the media moves.
void PlanMedia(const PrintOrder& order, JobPlan& plan) {
  plan.advance = order.advance.value_or(headHeight * ActiveHeadRows().count);
  plan.length = order.swathes ? *order.swathes * plan.advance : order.length;
  plan.swathes = order.swathes.value_or(plat::clamp_to_integer<int>(std::ceil(plan.length / plan.advance)));
}

/// Works out how far the carriage moves in a pass.
void PlanPass(const PrintOrder& order, JobPlan& plan) {
  const double machineWidth = Parm("Motion.Carriage.PrintingWidth").GetDouble();
  const double start = std::min(Parm("Status.PrintStart").GetDouble(), machineWidth);
  plan.width = std::clamp(order.width, 0.0, machineWidth - start);

  // `start` and `end` are in mm from the carriage's position "Motion.Carriage.PrintingPosition", where the
  // printable width begins.
  const double end = start + plan.width + LargestHeadOffset();
  const std::int32_t origin = Parm("Motion.Carriage.PrintingPosition").GetInt();
  const auto placeOf = [origin](double mm) { return origin + XCounts(mm); };
  // On each side the carriage runs beyond the print, as far as these two settings say.
  plan.startX = placeOf(start - Parm("Settings.Carriage.XOverRunMMstart").GetDouble());
  plan.endX = placeOf(end + Parm("Settings.Carriage.XOverRunMMend").GetDouble());

  // An overrun ends at the carriage's limit. If the limit lies inside the print, there is no overrun, but the
  // carriage still goes as far as the print needs. If both limits are equal, the carriage has no limits.
  const std::int32_t lowest = Parm("Motion.Carriage.MinPulsesLimit").GetInt();
  const std::int32_t highest = Parm("Motion.Carriage.MaxPulsesLimit").GetInt();
  if (lowest != highest) {
    plan.startX = std::max(plan.startX, std::min(lowest, placeOf(start)));
    plan.endX = std::min(plan.endX, std::max(highest, placeOf(end)));
  }
  plan.passLength = XLength(plan.endX - plan.startX);
}

/// Works out how fast the carriage moves, and how long a swathe takes.
void PlanSpeeds(const PrintOrder& order, JobPlan& plan) {
  const int speedClass = std::clamp<int>(order.mode.speedClass, 0, std::size(speedClasses) - 1);
  plan.isBidirectional = order.direction != PrintJobRecord::Direction::unidirectional;
  plan.forwardSpeed = PrintSpeed(speedClass, false);
  plan.reverseSpeed = plan.isBidirectional
                          ? PrintSpeed(speedClass, true)
                          : std::max(XSpeed(Parm("Motion.Carriage.ReturnSpeed").GetInt()), 1);

  // The drive's unit does not tell the speed in mm/s. But a nozzle fires `headBaseDpi` dots on each inch, so
  // the speed follows from the dots that it fires in a second. SpeedLimit is the fraction of this speed
  // that the settings allow.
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
  // The media profile says by how many mm the belt has to move further for each 300 mm of media.
  constexpr double compensatedLength = 300;
  return advance * (1 + CurrentMedia.feedingCompensation / compensatedLength);
}

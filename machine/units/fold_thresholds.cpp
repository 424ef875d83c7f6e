// The thresholds of the fold sensors. These sensors ride on the carriage and measure their distance from the
// media. So the reading that means a fold depends on the height of the carriage. The program only works the
// thresholds out: the unit that the sensors are connected to compares them with the readings.

#include <algorithm>

#include "machine/inside/machine_axis.h"
#include "machine/log_channels.h"
#include "machine/measures.h"
#include "machine/plotter.h"
#include "model/machine_model.h"
#include "model/parameters.h"
#include "platform/number.h"

namespace {

constexpr double sensorAboveHeads = 1.5;  ///< how many mm the sensors sit above the heads
/// How many mm Threshold() adds to the distance between a sensor and the belt. At a fold the one sensor only
/// pauses the job, and the other one, called "abort", also stops the carriage. Each has a margin of its own.
constexpr double pauseMargin = 0.5, abortMargin = 0.8;

/// Returns the threshold of a sensor, in raw counts, for heads at the Z position `z`. The threshold is the
/// parameter `offset`, less a number of counts for each mm between the sensor and the belt. `margin` (mm) is
/// added to that distance. Returns 0, which stands for no threshold, when the heads are more than 0.1 mm
/// below the level of the belt. They then stand beside the belt, as in the capping, where there is no media
/// that could have a fold.
std::int32_t Threshold(std::int32_t z, ParmHandle offset, double margin) {
  if (z < AboveBelt(-0.1)) return 0;
  const double height = (static_cast<double>(z) - AboveBelt(0)) * mmPerInch /
                        Parm("Motion.CarriageHeight.EncoderResolution").GetDouble();
  const auto distance = plat::clamp_to_integer<std::int32_t>((height + sensorAboveHeads + margin) *
                                                             Parm("Motion.Belt.FoldSensorRes").GetDouble());
  return std::max(Parm(offset).GetInt() - distance, 0);
}

}  // namespace

void PLOTTER::UpdateFoldThresholds() {
  if (!ModelIs(models::withFoldSensors)) return;
  const std::int32_t z = Plotter.ZEncoderPosition;
  // The names of the two parameters are crossed. Machines have stored their offsets in the same way, so the
  // offset of the pause stands in "FoldSensorAbortOffset", and that of the abort in "FoldSensorPauseOffset".
  const std::int32_t pause = Threshold(z, "Motion.Belt.FoldSensorAbortOffset", pauseMargin);
  const std::int32_t abort = Threshold(z, "Motion.Belt.FoldSensorPauseOffset", abortMargin);
  // The driver of a legacy motion unit sends these three words to its unit.
  Plotter.fold.sensitivity = Parm("Motion.Belt.FoldSensorSensibility").GetInt();
  Plotter.fold.pauseThreshold = pause;
  Plotter.fold.abortThreshold = abort;

  // On the VXK family the sensors are connected to a board.
  if (const TWFdrvPtr board = AfsIoDrv.Get()) {
    // When a sensor reaches its threshold, the board carries out an action by itself. The board's firmware
    // gives the numbers for action, time and flag their meaning. The board's thresholds have only 12 bits,
    // those above have 16.
    board->SetConfig("AI Set Threshold Action",
                     {/*input=*/1, /*action=*/2, /*threshold=*/pause / 16, /*ms=*/3000, /*flag=*/0});
    board->SetConfig("AI Set Threshold Action",
                     {/*input=*/2, /*action=*/4, /*threshold=*/abort / 16, /*ms=*/3000, /*flag=*/1});
  }
  TWFlogger::Printf(ControlLog(), "Fold sensor pause=%d abort=%d", pause, abort);
}

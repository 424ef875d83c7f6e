// The fold sensors ride on the carriage and measure its distance from the media, so what counts as a fold
// changes with its height.

#include <algorithm>

#include "machine/inside/machine_axis.h"
#include "machine/log_channels.h"
#include "machine/measures.h"
#include "machine/plotter.h"
#include "model/machine_model.h"
#include "model/parameters.h"
#include "platform/number.h"

namespace {

// mm
constexpr double sensorAboveHeads = 1.5, pauseMargin = 0.5, abortMargin = 0.8;

/// 0, which switches the sensor off, while the heads are below the belt's level.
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
  // The names of the two offsets are crossed, and so are the values that machines have stored under them.
  const std::int32_t pause = Threshold(z, "Motion.Belt.FoldSensorAbortOffset", pauseMargin);
  const std::int32_t abort = Threshold(z, "Motion.Belt.FoldSensorPauseOffset", abortMargin);
  Plotter.fold.sensitivity = Parm("Motion.Belt.FoldSensorSensibility").GetInt();
  Plotter.fold.pauseThreshold = pause;
  Plotter.fold.abortThreshold = abort;

  if (const TWFdrvPtr board = AfsIoDrv.Get()) {
    // Input, action, threshold in its 12 bits, ms, flag.
    board->SetConfig("AI Set Threshold Action", {1, 2, pause / 16, 3000, 0});
    board->SetConfig("AI Set Threshold Action", {2, 4, abort / 16, 3000, 1});
  }
  TWFlogger::Printf(ControlLog(), "Fold sensor pause=%d abort=%d", pause, abort);
}

// A legacy motion unit takes a level, not a speed. This finds the levels at which the carriage prints.

#include "machine/commands/measuring/speed_calibration.h"

#include <cmath>

#include "frameworklib/ui/panel/panel_api.h"
#include "machine/commands/commands.h"
#include "machine/commands/long_functions.h"
#include "machine/commands/parking.h"
#include "machine/commands/status.h"
#include "machine/log_channels.h"
#include "machine/measures.h"
#include "machine/plotter.h"
#include "model/parameters.h"
#include "model/words/head_state.h"

constinit std::array<plat::Shared<CalibrationState>, 6> CarriageSpeedCalibration;

namespace {

constexpr ParmHandle levels[][2] = {
    {"Motion.Carriage.CalibratedSpeed1Forward", "Motion.Carriage.CalibratedSpeed1Reverse"},
    {"Motion.Carriage.CalibratedSpeed2Forward", "Motion.Carriage.CalibratedSpeed2Reverse"},
    {"Motion.Carriage.CalibratedSpeed3Forward", "Motion.Carriage.CalibratedSpeed3Reverse"},
};
enum Direction { forward = 0, reverse = 1 };
constexpr ParmHandle ends[] = {"Motion.Carriage.MaintenancePosition", "Motion.Carriage.CappingPosition"};

constexpr double tolerance = 0.005;

double Resolution() {
  return Parm("Motion.Carriage.EncoderResolution").GetDouble();
}

/// Counts per second.
std::int32_t MeasuredSpeed() {
  return CTRL_GetStatus(StatusCode::measuredXSpeed);
}

/// The search for one speed in one direction, by halving.
class LevelSearch {
 public:
  LevelSearch(int speed, Direction direction) : speed_(speed), direction_(direction) {
    Show(CalibrationState::running);
  }
  ~LevelSearch() {
    if (!isDone_) Show(CalibrationState::none);
  }

  [[nodiscard]] bool IsDone() const { return isDone_; }

  /// Runs the carriage to its end, and learns from that unless it is done. False when the move failed.
  bool Stroke() {
    const MotionWords& motion = ThePlotter->motion;
    if (!CTRL_Execute(CMD_X_POSITION | commandWait, Parm(ends[direction_]).GetInt(), moveAbsolute, level_,
                      motion.xAcceleration.load(), motion.xDeceleration.load())) {
      return false;
    }
    if (isDone_) return true;

    const double dotsPerSecond = 20000 + 10000 * speed_;
    const int expected = static_cast<int>(dotsPerSecond * Resolution() / headBaseDpi);
    const int difference = MeasuredSpeed() - expected;
    step_ = std::abs(difference) <= expected * tolerance ? 0 : step_ / 2;
    level_ += difference > 0 ? -step_ : step_;
    if (step_ == 0) Finish(difference);
    return true;
  }

 private:
  void Finish(int difference) {
    if (direction_ == reverse) {
      const std::int32_t measured = MeasuredSpeed();
      TWFlogger::Printf(ControlLog(), "REV_OK[%d]: %d=%.3f (%d delta=%d)", speed_, level_,
                        measured * mmPerInch / Resolution() / 1000, measured, difference);
    }
    isDone_ = true;
    Parm(levels[speed_][direction_]).SetInt(level_);
    Show(CalibrationState::done);
  }

  void Show(CalibrationState state) const {
    CarriageSpeedCalibration[2 * speed_ + direction_] = state;
    if (ThePanel != nullptr) ThePanel->RefreshPages(false);
  }

  const int speed_;
  const Direction direction_;
  int level_ = 256, step_ = 256;
  bool isDone_ = false;
};

bool Calibrate(int speed) {
  LevelSearch out(speed, forward), back(speed, reverse);
  while (!out.IsDone() || !back.IsDone()) {
    if (LongSequence::IsToEnd() || !out.Stroke() || !back.Stroke()) return false;
  }
  return true;
}

}  // namespace

std::int32_t CTRL_CalibratedSpeed(int speedClass, bool isReverse) {
  if (speedClass >= std::ssize(levels)) return 0;
  return Parm(levels[speedClass][isReverse ? reverse : forward]).GetInt();
}

bool CTRL_CalibrateCarriageSpeed() {
  const LongSequence sequence(LongSequence::AtEnd::capsHeads);
  if (!CTRL_LeaveCapping()) return false;
  for (int speed = 0; speed < std::ssize(levels); ++speed) {
    if (Calibrate(speed)) continue;
    TWFlogger::Printf(ControlLog(), "CTRL_CalibrateCarriageSpeed aborted (%d)", speed);
    break;
  }
  const bool isCapped =
      CTRL_Execute(CMD_X_POSITION | commandWait, Parm(ends[reverse]).GetInt(), moveAbsolute, XJogSpeed()) &&
      CTRL_SetCapping(cappingClose);
  return isCapped || LongSequence::IsCalledOff();
}

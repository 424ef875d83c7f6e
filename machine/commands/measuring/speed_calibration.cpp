// A legacy motion unit takes a level for the carriage's speed, and not the speed itself. The functions here
// find the levels at which the carriage has its printing speeds.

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

/// The parameters that keep the levels, by speed class and direction.
constexpr ParmHandle levels[][2] = {
    {"Motion.Carriage.CalibratedSpeed1Forward", "Motion.Carriage.CalibratedSpeed1Reverse"},
    {"Motion.Carriage.CalibratedSpeed2Forward", "Motion.Carriage.CalibratedSpeed2Reverse"},
    {"Motion.Carriage.CalibratedSpeed3Forward", "Motion.Carriage.CalibratedSpeed3Reverse"},
};
enum Direction { forward = 0, reverse = 1 };
/// The positions between which the carriage runs during the search. The first is the end of a run forward,
/// the second the end of a run in reverse.
constexpr ParmHandle ends[] = {"Motion.Carriage.MaintenancePosition", "Motion.Carriage.CappingPosition"};

constexpr double tolerance = 0.005;  ///< how far a speed may be off, as a fraction of the speed

/// Returns the encoder counts of one inch of the carriage's way.
double Resolution() {
  return Parm("Motion.Carriage.EncoderResolution").GetDouble();
}

/// Returns the speed that the unit has measured in the carriage's last move, in encoder counts per second.
std::int32_t MeasuredSpeed() {
  return CTRL_GetStatus(StatusCode::measuredXSpeed);
}

/// The search for the level of one speed in one direction. Each stroke of the carriage tries a level, and the
/// steps between the levels are halved.
class LevelSearch {
 public:
  LevelSearch(int speedClass, Direction direction) : speedClass_(speedClass), direction_(direction) {
    Show(CalibrationState::running);
  }
  ~LevelSearch() {
    if (!isDone_) Show(CalibrationState::none);
  }

  [[nodiscard]] bool IsDone() const { return isDone_; }

  /// Runs the carriage to its end in this direction, and takes the next level by the speed that was measured.
  /// Once the level is found, only runs the carriage, because the next stroke of the other direction begins
  /// there. Returns false when the move has failed.
  bool Stroke() {
    const MotionWords& motion = ThePlotter->motion;
    if (!CTRL_Execute(CMD_X_POSITION | commandWait, Parm(ends[direction_]).GetInt(), moveAbsolute, level_,
                      motion.xAcceleration.load(), motion.xDeceleration.load())) {
      return false;
    }
    if (isDone_) return true;

    // The heads fire 20,000 dots per second in the slowest speed class, and 10,000 more in each next one.
    const double dotsPerSecond = 20000 + 10000 * speedClass_;
    const int expected = static_cast<int>(dotsPerSecond * Resolution() / headBaseDpi);
    const int difference = MeasuredSpeed() - expected;
    // The search also ends when the steps can't be halved any more. The present level then counts as found,
    // even if its speed is still off by more than `tolerance`.
    step_ = std::abs(difference) <= expected * tolerance ? 0 : step_ / 2;
    level_ += difference > 0 ? -step_ : step_;
    if (step_ == 0) Finish(difference);
    return true;
  }

 private:
  /// Stores the level that was found. The log tells only of the searches in reverse. `difference` is how far
  /// the speed is off, for the log.
  void Finish(int difference) {
    if (direction_ == reverse) {
      const std::int32_t measured = MeasuredSpeed();
      TWFlogger::Printf(ControlLog(), "REV_OK[%d]: %d=%.3f (%d delta=%d)", speedClass_, level_,
                        measured * mmPerInch / Resolution() / 1000, measured, difference);
    }
    isDone_ = true;
    Parm(levels[speedClass_][direction_]).SetInt(level_);
    Show(CalibrationState::done);
  }

  /// Shows on the panel how far this search is.
  void Show(CalibrationState state) const {
    CarriageSpeedCalibration[2 * speedClass_ + direction_] = state;
    if (ThePanel != nullptr) ThePanel->RefreshPages(false);
  }

  const int speedClass_;
  const Direction direction_;
  int level_ = 256;  ///< the level that is tried next
  int step_ = 256;   ///< the last step between two levels
  bool isDone_ = false;
};

/// Finds the levels of one speed class, one for each direction. Returns false when a move has failed, or the
/// calibration has to end.
bool Calibrate(int speedClass) {
  LevelSearch out(speedClass, forward), back(speedClass, reverse);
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
  for (int speedClass = 0; speedClass < std::ssize(levels); ++speedClass) {
    if (Calibrate(speedClass)) continue;
    TWFlogger::Printf(ControlLog(), "CTRL_CalibrateCarriageSpeed aborted (%d)", speedClass);
    break;
  }
  // The heads are capped even after a calibration that was broken off. The carriage's end in reverse is the
  // position of the capping.
  const bool isCapped =
      CTRL_Execute(CMD_X_POSITION | commandWait, Parm(ends[reverse]).GetInt(), moveAbsolute, XJogSpeed()) &&
      CTRL_SetCapping(cappingClose);
  return isCapped || LongSequence::IsCalledOff();
}

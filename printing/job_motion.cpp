#include "printing/job_motion.h"

#include <algorithm>
#include <cstdlib>

#include "machine/commands/apply.h"
#include "machine/commands/commands.h"
#include "machine/commands/events.h"
#include "machine/commands/long_functions.h"
#include "machine/commands/modes.h"
#include "machine/commands/parking.h"
#include "machine/commands/service.h"
#include "machine/commands/status.h"
#include "machine/commands/waits.h"
#include "machine/log_channels.h"
#include "machine/measures.h"
#include "machine/plotter.h"
#include "machine/units/rolls/external_rolls.h"
#include "model/machine_model.h"
#include "model/media_profile.h"
#include "model/parameters.h"
#include "model/words/machine_state.h"
#include "platform/clock.h"

namespace {

constexpr int longestMoveSeconds = 120;
constexpr int simulatedPassMs = 1000;
constexpr std::string_view cannotMove = "<Cannot move carriage>", cannotFeed = "<Cannot feed the media>";

void ControlExternalRolls(ExtRollStep step) {
  EXTUNWINDER_SpeedControl(*ThePlotter, step);
  EXTWINDER_SpeedControl(*ThePlotter, step);
}

/// `speed`: of the media from now on, m/s.
void UpdateExternalRolls(double speed) {
  AverageProductionSpeed.Set(static_cast<float>(speed));
  if (Plotter.media.present == 0) return;
  // Outside automatic mode nothing would stop a roll at its dancer's limit.
  if (Plotter.extUnwinder.rollDirection != 0 && ThePlotter->extUnwinder.EnableAutoMode != 0) {
    EXTUNWINDER_SpeedControl(*ThePlotter, ExtRollStep::update);
  }
  if (Plotter.extWinder.rollDirection != 0 && ThePlotter->extWinder.EnableAutoMode != 0) {
    EXTWINDER_SpeedControl(*ThePlotter, ExtRollStep::update);
  }
}

void SwitchLamps(bool left, bool right) {
  Plotter.uvLamps.left = UvMachine && left;
  Plotter.uvLamps.right = UvMachine && right;
}

std::int32_t AdvanceSpeed() {
  return YSpeed(Parm("Motion.Belt.MaxSpeed").GetInt());
}

/// m/s
double MediaSpeed(double mm, double seconds) {
  return seconds > 0 ? mm / 1000 / seconds : 0;
}

/// Limits the speed to the belt's fastest. The time of a job's first swathe has no advance in it, so after a
/// short pass the rolls would start far faster than the belt, and not brake before their dancers' limits.
double WithinAdvanceSpeed(double speed) {
  const double fastest = ThePlotter->belt.maxMediaSpeed * Parm("Motion.Belt.MaxSpeed").GetInt() / 100;
  return fastest > 0 ? std::min(speed, fastest) : speed;
}

}  // namespace

// Making ready

bool JobMotion::MakeReady(int advancesBack) {
  direction_ = advancesBack > 0 ? feedingReverse : feedingForward;
  if (!Proceed()) return false;
  PrepareRollsAndLamps();
  return advancesBack == 0 || StepBack(advancesBack);
}

void JobMotion::PrepareRollsAndLamps() {
  CTRL_SetMediaSpeed(MediaSpeed(plan_.advance, plan_.swatheSeconds));
  ControlExternalRolls(ExtRollStep::prepare);
  if (!UvMachine) return;
  auto& lamps = Plotter.uvLamps;
  lamps.power = CurrentMedia.uvLampPower.load();
  lamps.leftStart = lamps.rightStart = plan_.startX;
  lamps.leftEnd = lamps.rightEnd = plan_.endX;
  lamps.enable = 1;
}

bool JobMotion::StepBack(int advances) {
  for (int done = 0; done < advances; ++done) {
    Way way{-YCounts(CompensatedAdvance(plan_.advance))};
    if (!Make(cannotFeed, [&] { return Feed(way, AdvanceSpeed()); })) return false;
  }
  direction_ = feedingForward;
  isReady_ = false;  // washer and pressure roll still stand for the other direction
  return Proceed();
}

// Moves

bool JobMotion::MediaStays() {
  return Parm("TestWithoutFeeding").IsOn();
}

bool JobMotion::Pass() {
  return Make(cannotMove, [this] {
    const bool goesRight = lastX_ == plan_.startX, usesBothLamps = CurrentMedia.uvLamps != 0;
    SwitchLamps(goesRight || usesBothLamps, !goesRight || usesBothLamps);
    const bool hasArrived =
        goesRight ? Traverse(plan_.endX, plan_.forwardSpeed) : Traverse(plan_.startX, plan_.reverseSpeed);
    SwitchLamps(false, false);
    return hasArrived;
  });
}

bool JobMotion::Return() {
  return Make(cannotMove, [this] { return Traverse(plan_.startX, plan_.reverseSpeed); });
}

bool JobMotion::Traverse(std::int32_t x, std::int32_t speed) {
  const std::int64_t start = plat::ticks_ms();
  const MotionWords& ramps = ThePlotter->motion;
  if (ControlSimulation) CTRL_Delay(simulatedPassMs);
  const bool hasArrived = CTRL_ExecuteWithin(
      longestMoveSeconds, CMD_X_POSITION, {x, moveAbsolute, speed, ramps.xAcceleration, ramps.xDeceleration});
  const auto isNearEnd = [&] {
    const std::int64_t position = Plotter.XEncoderPosition;
    return std::abs(position - lastX_) >= std::abs(position - x);
  };
  if (!hasArrived || WasHalted(isNearEnd)) return false;
  lastX_ = x;
  movedFor_ += plat::ticks_ms() - start;
  account_.CountTravel(plan_.passLength);
  return true;
}

/// Some drives tell a move as done that a cover has kept from beginning. Those of the VXK family have an
/// input for the halt, which can be quicker than the cover's word.
bool JobMotion::WasHalted(const std::function<bool()>& hasArrived) const {
  constexpr int pollMs = 10, longestWordMs = 1000;
  if (ControlSimulation || MotionOff) return false;
  if (ModelIs(models::vxkFamily)) {
    (void)PollUntil(hasArrived, pollMs, longestWordMs);
  } else if (mandate_.Holds()) {
    return false;
  }
  CTRL_UpdateEncoders();
  return !hasArrived();
}

bool JobMotion::LeaveFor(std::int32_t x) {
  return Make(cannotMove, [x] {
    return CTRL_ExecuteWithin(longestMoveSeconds, CMD_X_POSITION, {x, moveAbsolute, XJogSpeed()});
  });
}

std::optional<double> JobMotion::Advance() {
  if (!Proceed()) return std::nullopt;
  if (MediaStays()) {
    AverageProductionSpeed.Set(0);
    movedFor_ = 0;
    return 0;
  }
  const double advance = CompensatedAdvance(plan_.advance);
  const double speed = WithinAdvanceSpeed(MediaSpeed(advance, static_cast<double>(movedFor_) / 1000));
  Way way{YCounts(advance)};
  const bool hasFed = Make(cannotFeed, [&] {
    if (LeftOf(way, leastWay) == 0) return true;
    UpdateExternalRolls(speed);
    const std::int64_t start = plat::ticks_ms();
    const bool hasArrived = Feed(way, AdvanceSpeed());
    movedFor_ = plat::ticks_ms() - start;
    return hasArrived;
  });
  return hasFed ? std::optional(advance) : std::nullopt;
}

bool JobMotion::Feed(Way& way, std::int32_t speed) {
  constexpr double tolerance = 1;  // mm
  CTRL_UpdateEncoders();
  const std::int32_t left = LeftOf(way, leastWay);
  if (left == 0) return true;
  way.end = std::int64_t{Plotter.YEncoderPosition} + left;
  const bool hasFed = CTRL_ExecuteWithin(longestMoveSeconds, CMD_Y_POSITION, {left, moveRelative, speed});
  return hasFed && (MediaStays() || !WasHalted([&] { return LeftOf(way, tolerance) == 0; }));
}

/// Media that somebody has moved elsewhere in the pause stays there.
std::int32_t JobMotion::LeftOf(const Way& way, double tolerance) {
  if (!way.end) return way.counts;
  const std::int64_t left = ThePlotter->YAxis.View()->Way(Plotter.YEncoderPosition, *way.end);
  const bool isAhead = (left > 0) == (way.counts > 0) && std::abs(left) > YCounts(tolerance);
  return isAhead && std::abs(left) <= 2 * std::abs(std::int64_t{way.counts}) ? static_cast<std::int32_t>(left)
                                                                             : 0;
}

// The end

bool JobMotion::RunOut() {
  // The way can be 30 m. It is fed in pieces, so that a pause or an abort need not wait for all of it.
  const std::int32_t piece = YCounts(250);
  const int percent = Parm("Motion.Belt.SlowSpeed").GetInt();
  std::int32_t left = MediaStays() ? 0 : YCounts(Parm("Settings.EndOfPrintFeeding").GetDouble());
  for (; left > 0; left -= piece) {
    Way way{std::min(left, piece)};
    const auto feedPiece = [&] {
      UpdateExternalRolls(ThePlotter->belt.maxMediaSpeed * percent / 100);
      CurrentJob.slowFeed = true;
      const bool hasFed = Feed(way, YSpeed(percent));
      CurrentJob.slowFeed = false;
      return hasFed;
    };
    if (!Make(cannotFeed, feedPiece)) return false;
  }
  return true;
}

TWFmandate JobMotion::MandateToPark() const {
  const TWFmandate ofJob = mandate_.For(TWFarea::carriage);
  return ofJob.Holds() ? ofJob : CurrentJob.abortMandate.get().value_or(ofJob).For(TWFarea::carriage);
}

void JobMotion::Park() {
  // The operator may have begun a cleaning in a pause.
  while (ThePlotter->ink.cleaningRunning != 0) plat::sleep_ms(JobWatch::pollMs);
  const TWFmandate mandate = MandateToPark();
  const TWFmandate::Scope scope(mandate);
  watch_.GoesOn();
  const bool hasFold = FoldDetectedLatch || CTRL_GetStatus(StatusCode::foldDetected) != 0;
  // An open rear cover hinders nothing: whoever has opened it reaches for his print, and the house button
  // would cap the heads then too.
  const bool isHindered = !mandate.Holds() || watch_.Reason() >= JobWatch::Stop::error || hasFold ||
                          Plotter.carriageHalt != 0 || MachineState == MachineStateCode::halt;
  if (!isHindered && CTRL_ParkCarriage()) return;
  // The heads are also told of when the cover that was in the way is shut again, as no pause follows that
  // would do it.
  const bool isTold =
      !isHindered && Plotter.carriageHalt == 0 && watch_.TellFailureAtEnd("<Cannot close capping>");
  if (!isTold) CTRL_TellOfUncappedHeadsLater();
}

void JobMotion::SwitchOff() {
  using enum OutputCode;
  AverageProductionSpeed.Set(0);
  Plotter.uvLamps.enable = 0;
  Plotter.belt.exhauster = 0;
  CTRL_SetOutput(yKeepPosition, 0);
  CTRL_SetOutput(xKeepPosition, 0);
  if (!MediaIsFed()) {
    CTRL_SetOutput(vacuum, 0);
    CTRL_SetOutput(mediaMovingLamp, 0);
  }
  // A cleaning between two swathes leaves this output on.
  CTRL_SetOutput(inkSupplyPrinting, Parm("InkSupply.VacuumType").GetInt());
}

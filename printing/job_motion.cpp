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
/// How long a pass takes when the program runs without a machine (option "-no_ctrl"). Each command succeeds
/// at once then, so the pass would otherwise take no time.
constexpr int simulatedPassMs = 1000;
constexpr std::string_view cannotMove = "<Cannot move carriage>", cannotFeed = "<Cannot feed the media>";

/// Makes the external unwinder and the external winder do what `step` asks for. Does nothing for a roll that
/// the program does not drive.
void ControlExternalRolls(ExtRollStep step) {
  EXTUNWINDER_SpeedControl(*ThePlotter, step);
  EXTWINDER_SpeedControl(*ThePlotter, step);
}

/// Publishes how fast the media will move on average, and turns the external rolls at this speed. `speed` is
/// in m/s.
void UpdateExternalRolls(double speed) {
  AverageProductionSpeed.Set(static_cast<float>(speed));  // the step `update` reads this variable
  if (Plotter.media.present == 0) return;
  // A roll is turned only in automatic mode and with a known direction, because only then does the roll's
  // task pause a roll that runs ahead of the belt.
  if (Plotter.extUnwinder.rollDirection != 0 && ThePlotter->extUnwinder.EnableAutoMode != 0) {
    EXTUNWINDER_SpeedControl(*ThePlotter, ExtRollStep::update);
  }
  if (Plotter.extWinder.rollDirection != 0 && ThePlotter->extWinder.EnableAutoMode != 0) {
    EXTWINDER_SpeedControl(*ThePlotter, ExtRollStep::update);
  }
}

/// Switches the two UV lamps of the carriage, which only a UV machine has.
void SwitchLamps(bool left, bool right) {
  Plotter.uvLamps.left = UvMachine && left;
  Plotter.uvLamps.right = UvMachine && right;
}

/// Returns the belt's speed between two passes, in the unit of its drive.
std::int32_t AdvanceSpeed() {
  return YSpeed(Parm("Motion.Belt.MaxSpeed").GetInt());
}

/// Returns the average speed of media that moves `mm` in `seconds`, in m/s.
double MediaSpeed(double mm, double seconds) {
  return seconds > 0 ? mm / 1000 / seconds : 0;
}

/// Returns the speed that the belt gives the media in an advance, in m/s. Only the VXK family knows this
/// speed. On all others the result is 0.
double MediaSpeedInAdvance() {
  // "Motion.Belt.MaxSpeed" is a percentage of the highest speed that the belt can give the media.
  return ThePlotter->belt.maxMediaSpeed * Parm("Motion.Belt.MaxSpeed").GetInt() / 100;
}

/// Limits the speed of the media, in m/s, to the belt's speed in an advance. The average speed is worked out
/// from the time of the last swathe. For the first swathe this is only the time of a pass, so the speed can
/// come out far too high. The rolls would then run ahead of the belt, up to the limits of their dancers.
double WithinAdvanceSpeed(double speed) {
  const double fastest = MediaSpeedInAdvance();
  return fastest > 0 ? std::min(speed, fastest) : speed;
}

/// Returns the average speed that the media will have in this job, in m/s. The moving roll goes back along
/// the belt at this speed, and forward only while the belt is faster.
double AverageSpeedOf(const JobPlan& plan) {
  // The time of the advance counts too. Otherwise the speed of a job with short passes would come out above
  // that of the belt, and the moving roll would stand for the whole job.
  const double beltSpeed = MediaSpeedInAdvance();
  const double advanceSeconds = beltSpeed > 0 ? plan.advance / 1000 / beltSpeed : 0;
  return MediaSpeed(plan.advance, plan.swatheSeconds + advanceSeconds);
}

}  // namespace

// Making ready

bool JobMotion::MakeReady(int advancesBack) {
  // Proceed prepares washer and pressure roll for this direction.
  direction_ = advancesBack > 0 ? feedingReverse : feedingForward;
  if (!Proceed()) return false;
  PrepareRollsAndLamps();
  return advancesBack == 0 || StepBack(advancesBack);
}

void JobMotion::PrepareRollsAndLamps() {
  CTRL_SetMediaSpeed(AverageSpeedOf(plan_));  // for the moving roll
  ControlExternalRolls(ExtRollStep::prepare);
  if (!UvMachine) return;
  auto& lamps = Plotter.uvLamps;
  lamps.power = CurrentMedia.uvLampPower.load();
  // Each lamp may shine between these two positions of the carriage, which are the ends of a pass.
  lamps.leftStart = lamps.rightStart = plan_.startX;
  lamps.leftEnd = lamps.rightEnd = plan_.endX;
  // This sends power and positions to the legacy ink-supply unit, which switches the lamps.
  CTRL_ApplyInkChannels(/*updateUnit=*/true, /*applyOutputs=*/false);
  lamps.enable = 1;  // a lamp shines only while this is 1 and Pass has switched the lamp on
}

bool JobMotion::StepBack(int advances) {
  for (int done = 0; done < advances; ++done) {
    Way way{-YCounts(CompensatedAdvance(plan_.advance))};
    if (!Make(cannotFeed, [&] { return Feed(way, AdvanceSpeed()); })) return false;
  }
  direction_ = feedingForward;
  // Washer and pressure roll are still prepared for the way back. Proceed prepares them anew, now for feeding
  // forward, because the machine does not count as ready any more.
  isReady_ = false;
  return Proceed();
}

// Moves

bool JobMotion::MediaStays() {
  return Parm("TestWithoutFeeding").IsOn();
}

bool JobMotion::Pass() {
  return Make(cannotMove, [this] {
    // The carriage stands at `lastX_`, which is one of the two ends of a pass. From `startX` it goes to the
    // right. There is a UV lamp on either side of the heads. The lamp that follows the heads shines on the
    // fresh ink. The media profile can ask for the other lamp as well.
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
  // The carriage has made the move when it is nearer to `x` than to `lastX_`, where it came from.
  const auto isNearEnd = [&] {
    const std::int64_t position = Plotter.XEncoderPosition;
    return std::abs(position - lastX_) >= std::abs(position - x);
  };
  if (!hasArrived || WasHalted(isNearEnd)) return false;
  lastX_ = x;
  movedFor_ += plat::ticks_ms() - start;  // Advance works out from this how fast the external rolls turn
  account_.CountTravel(plan_.passLength);
  return true;
}

bool JobMotion::WasHalted(const std::function<bool()>& hasArrived) const {
  constexpr int pollMs = 10, longestReportMs = 1000;
  // When the program runs without motion ("-no_ctrl", "-no_motion"), the positions tell nothing.
  if (ControlSimulation || MotionOff) return false;
  if (ModelIs(models::vxkFamily)) {
    // The drives of this family have an input of their own for the halt. They can obey it before the program
    // knows of the open cover, so the mandate tells nothing yet. Only the position does, and it can arrive up
    // to a second late.
    (void)PollUntil(hasArrived, pollMs, longestReportMs);
  } else if (mandate_.Holds()) {
    return false;  // no stop has come
  }
  CTRL_UpdateEncoders();  // a legacy unit tells its positions only when it is asked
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
    movedFor_ = 0;  // otherwise these passes would make the next feed seem slow, and the rolls with it
    return 0;
  }
  const double advance = CompensatedAdvance(plan_.advance);
  // `movedFor_` is the time in ms of the last advance and of the passes since then. The external rolls turn
  // at the average speed that the media has if the next swathe takes as long as the last one.
  const double speed = WithinAdvanceSpeed(MediaSpeed(advance, static_cast<double>(movedFor_) / 1000));
  Way way{YCounts(advance)};
  const bool hasFed = Make(cannotFeed, [&] {
    // After a pause only the rest of the way is left, or nothing. When nothing is left, the rolls must not
    // turn either.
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
  constexpr double tolerance = 1;  // how far the belt may be off after a move, in mm
  CTRL_UpdateEncoders();
  const std::int32_t left = LeftOf(way, leastWay);
  if (left == 0) return true;
  way.end = std::int64_t{Plotter.YEncoderPosition} + left;  // after a pause this is the same place as before
  const bool hasFed = CTRL_ExecuteWithin(longestMoveSeconds, CMD_Y_POSITION, {left, moveRelative, speed});
  // In a test without feeding the command succeeds although the belt stands, so its position tells nothing.
  return hasFed && (MediaStays() || !WasHalted([&] { return LeftOf(way, tolerance) == 0; }));
}

std::int32_t JobMotion::LeftOf(const Way& way, double tolerance) {
  if (!way.end) return way.counts;  // the belt was not asked to move yet
  // The axis works out how far it is to the target, even if the belt's position counter runs over in between.
  const std::int64_t left = ThePlotter->YAxis.View()->Way(Plotter.YEncoderPosition, *way.end);
  // The operator may have moved the media in a pause. The belt goes on only when its target still lies ahead,
  // and no further away than twice the whole distance. Otherwise the media stays where he has put it.
  const bool isAhead = (left > 0) == (way.counts > 0) && std::abs(left) > YCounts(tolerance);
  return isAhead && std::abs(left) <= 2 * std::abs(std::int64_t{way.counts}) ? static_cast<std::int32_t>(left)
                                                                             : 0;
}

// The end

bool JobMotion::RunOut() {
  // The way can be 30 m long. It is fed in pieces of 250 mm, so that a pause or an abort need not wait for
  // all of it.
  const std::int32_t piece = YCounts(250);
  const int percent = Parm("Motion.Belt.SlowSpeed").GetInt();
  std::int32_t left = MediaStays() ? 0 : YCounts(Parm("Settings.EndOfPrintFeeding").GetDouble());
  for (; left > 0; left -= piece) {
    Way way{std::min(left, piece)};
    const auto feedPiece = [&] {
      // The way can be longer than the media that the dancers hold, so the external rolls turn with the belt.
      UpdateExternalRolls(ThePlotter->belt.maxMediaSpeed * percent / 100);
      // The moving roll learns from the advances how fast it has to go back between them. While this flag is
      // set, the roll does not take the belt's movement for an advance.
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
  // A stop of belt and rolls alone does not end a mandate for the carriage.
  const TWFmandate ofJob = mandate_.For(TWFarea::carriage);
  return ofJob.Holds() ? ofJob : CurrentJob.abortMandate.get().value_or(ofJob).For(TWFarea::carriage);
}

void JobMotion::Park() {
  // The operator may have begun a cleaning in a pause. It needs the heads until it ends.
  while (ThePlotter->ink.cleaningRunning != 0) plat::sleep_ms(JobWatch::pollMs);
  const TWFmandate mandate = MandateToPark();
  const TWFmandate::Scope scope(mandate);
  watch_.GoesOn();  // notes an error or an emergency that has come meanwhile
  // A fold that has paused the job counts even if the sensors don't see it any more.
  const bool hasFold = FoldDetectedLatch || CTRL_GetStatus(StatusCode::foldDetected) != 0;
  // `carriageHalt` tells of an open cover of the carriage. The rear cover is left out of this condition,
  // because it stops only the belt and the rolls.
  const bool isHindered = !mandate.Holds() || watch_.Reason() >= JobWatch::Stop::error || hasFold ||
                          Plotter.carriageHalt != 0 || MachineState == MachineStateCode::halt;
  if (!isHindered && CTRL_ParkCarriage()) return;
  // The heads may still be uncapped. If the parking has begun and failed, the operator is told so at once. If
  // a cover or the halt key has kept it from beginning, he is told once the machine is ready again. The same
  // holds for a cover that was opened during the parking, so `carriageHalt` is read once more.
  const bool isTold =
      !isHindered && Plotter.carriageHalt == 0 && watch_.TellFailureAtEnd("<Cannot close capping>");
  if (!isTold) CTRL_TellOfUncappedHeadsLater();
}

void JobMotion::SwitchOff() {
  using enum OutputCode;
  AverageProductionSpeed.Set(0);
  Plotter.uvLamps.enable = 0;
  Plotter.belt.exhauster = 0;
  // Belt and carriage need not hold their positions any more.
  CTRL_SetOutput(yKeepPosition, 0);
  CTRL_SetOutput(xKeepPosition, 0);
  if (!MediaIsFed()) {  // a feed that the operator has begun needs these two
    CTRL_SetOutput(vacuum, 0);
    CTRL_SetOutput(mediaMovingLamp, 0);
  }
  // This output selects how the vacuum for the ink is made, and 1 selects the pump. A cleaning between two
  // swathes leaves it at 1, so it goes back to what the parameter says.
  CTRL_SetOutput(inkVacuumByPump, Parm("InkSupply.VacuumType").GetInt());
}

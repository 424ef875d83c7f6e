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

void StopFeeding() {
  if (MediaIsFed()) CTRL_Execute(CMD_MEDIA_FEED | commandWait, feedingStopped);
}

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

/// As the page of the tests can ask for. The belt's moves do nothing then, and the external rolls must not
/// turn for them.
bool MediaStays() {
  return Parm("TestWithoutFeeding").IsOn();
}

std::int32_t AdvanceSpeed() {
  return YSpeed(Parm("Motion.Belt.MaxSpeed").GetInt());
}

/// m/s
double MediaSpeed(double mm, double seconds) {
  return seconds > 0 ? mm / 1000 / seconds : 0;
}

/// The time of a job's first swathe has no advance in it. After a short pass the rolls would start far faster
/// than the belt, and not brake before their dancers' limits.
double WithinAdvanceSpeed(double speed) {
  const double fastest = ThePlotter->belt.maxMediaSpeed * Parm("Motion.Belt.MaxSpeed").GetInt() / 100;
  return fastest > 0 ? std::min(speed, fastest) : speed;
}

}  // namespace

// Making ready, and pauses

bool JobMotion::MakeReady(int advancesBack) {
  CurrentJob.paused = !RemoteMode;
  CurrentJob.lastX = plan_.startX;
  CurrentJob.restorePosition = true;
  direction_ = advancesBack > 0 ? feedingReverse : feedingForward;
  if (!PrepareMachine() || !Proceed()) return false;
  CTRL_StartExhauster();
  if (!PrepareRolls()) return false;
  PrepareRollsAndLamps();
  return advancesBack == 0 || StepBack(advancesBack);
}

bool JobMotion::PrepareMachine() {
  StopFeeding();
  CTRL_SetOutput(OutputCode::yKeepPosition, 1);
  CTRL_SetOutput(OutputCode::xKeepPosition, 1);
  const TWFmandate::Scope scope(mandate_.While(JobIsWanted));
  if (!Require(CTRL_FreeInkSupply(), "<Machine not ready>") || !watch_.GoesOn()) return false;
  NoteLeavingItsPlace();  // a long function may have moved the heads until now
  if (!ReachPrintPosition() || !watch_.GoesOn()) return false;
  // After a pause that has begun meanwhile, all of this is done again.
  return !OwnsMachine() || Require(CTRL_PrepareFeed(direction_), cannotFeed);
}

/// A pause calls it off: the operator may want to have the heads capped.
bool JobMotion::ReachPrintPosition() {
  const TWFmandate::Scope scope(mandate_.While([] { return JobIsWanted() && CTRL_IsRemoteMode(); }));
  return Require(CTRL_RestorePrintPosition(), "<Cannot reach the print position>");
}

/// After a pause that has begun meanwhile, the resumption does it.
bool JobMotion::PrepareRolls() {
  const TWFmandate::Scope scope(mandate_.While(JobIsWanted));
  return Require(CTRL_PrepareRollsForJob(), "<Rolls not ready>");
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
  return Proceed() && PrepareMachine();
}

/// Machine control pauses when a cover opens; a job can also be started or resumed with one open, and some
/// drives tell a move that is halted as done.
bool JobMotion::OwnsMachine() {
  if (!mandate_.Holds()) mandate_ = CTRL_MandateOfRemoteMode();
  const bool isHalted = !mandate_.Holds() || CTRL_IsCoverOpen() || MachineState == MachineStateCode::halt;
  if (RemoteMode && isHalted) {
    TWFlogger::Printf(ControlLog(), "EnterLocalMode due to a halted machine");
    CTRL_EnterLocalMode();
  }
  return RemoteModeEvent().is_set();
}

bool JobMotion::Proceed() {
  while (watch_.GoesOn()) {
    // The flag also tells of a pause that began and ended during a move.
    if (OwnsMachine() && !CurrentJob.paused) return true;
    if (!SitOutPause()) return false;
    CurrentJob.paused = false;
    if (!PrepareMachine()) return false;
  }
  return false;
}

bool JobMotion::Make(std::string_view otherwise, const std::function<bool()>& move) {
  while (Proceed()) {
    const TWFmandate::Scope scope(mandate_);
    if (move()) return true;
    if (!Require(false, otherwise)) return false;
  }
  return false;
}

bool JobMotion::Require(bool hasSucceeded, std::string_view otherwise) {
  const bool isInPause = !CTRL_IsRemoteMode() || CurrentJob.paused;
  if (hasSucceeded || (TWFmandate::Current().Holds() && !isInPause)) {
    return watch_.Require(hasSucceeded, otherwise);
  }
  plat::sleep_ms(JobWatch::pollMs);  // an error that has come of it may be told after the failure
  return watch_.GoesOn();
}

bool JobMotion::SitOutPause() {
  account_.BeginPause();
  while (watch_.GoesOn()) {
    NoteLeavingItsPlace();
    if (OwnsMachine()) break;
    RemoteModeEvent().wait(JobWatch::pollMs);
  }
  account_.EndPause();
  return watch_.GoesOn();
}

void JobMotion::NoteLeavingItsPlace() {
  constexpr double xTolerance = 2, zTolerance = 0.2;  // mm
  if (ControlSimulation || MotionOff || CurrentJob.restorePosition) return;
  CTRL_UpdateEncoders();
  const auto distance = [](std::int64_t a, std::int64_t b) { return std::abs(a - b); };
  // Where the capping rises to the heads, their height is not the job's to set.
  const bool hasLeftGap =
      !ModelIs(models::withLegacyCapping) &&
      distance(Plotter.ZEncoderPosition, AboveBelt(CurrentMedia.headGap)) > ZCounts(zTolerance);
  if (hasLeftGap || distance(Plotter.XEncoderPosition, CurrentJob.lastX) > XCounts(xTolerance)) {
    CurrentJob.restorePosition = true;
  }
}

// Moves

bool JobMotion::Pass() {
  return Make(cannotMove, [this] {
    const bool goesRight = CurrentJob.lastX == plan_.startX, usesBothLamps = CurrentMedia.uvLamps != 0;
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
    return std::abs(position - CurrentJob.lastX) >= std::abs(position - x);
  };
  if (!hasArrived || WasHalted(isNearEnd)) return false;
  CurrentJob.lastX = x;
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

bool JobMotion::JogCarriage(std::int32_t x) {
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
    if (LeftOf(way) == 0) return true;
    UpdateExternalRolls(speed);
    const std::int64_t start = plat::ticks_ms();
    const bool hasArrived = Feed(way, AdvanceSpeed());
    movedFor_ = plat::ticks_ms() - start;
    return hasArrived;
  });
  return hasFed ? std::optional(advance) : std::nullopt;
}

bool JobMotion::Feed(Way& way, std::int32_t speed) {
  // Entering remote mode may just be completing what was cut short.
  if (way.end) CTRL_WaitForOthers(CMD_Y_POSITION, longestMoveSeconds);
  const std::int32_t left = LeftOf(way);
  if (left == 0) return true;
  const std::int64_t end = std::int64_t{Plotter.YEncoderPosition} + left;
  const bool hasFed = CTRL_ExecuteWithin(longestMoveSeconds, CMD_Y_POSITION, {left, moveRelative, speed});
  if (MediaStays()) return hasFed;
  // A stop may have cut it short.
  if (ModelIs(models::vxkFamily) || !TWFmandate::Current().Holds()) way.end = end;
  return hasFed && !(ModelIs(models::vxkFamily) && WasHalted([&] { return LeftOf(way) == 0; }));
}

/// The resumption completes what the drive had taken. Media that somebody has moved elsewhere meanwhile stays
/// there.
std::int32_t JobMotion::LeftOf(const Way& way) {
  constexpr double tolerance = 1;  // mm
  if (!way.end) return way.counts;
  const std::int64_t left = ThePlotter->YAxis.View()->Way(Plotter.YEncoderPosition, *way.end);
  const bool isAhead = (left > 0) == (way.counts > 0) && std::abs(left) > YCounts(tolerance);
  return isAhead && std::abs(left) <= 2 * std::abs(std::int64_t{way.counts}) ? static_cast<std::int32_t>(left)
                                                                             : 0;
}

// The end

void JobMotion::StopRolls() {
  ControlExternalRolls(ExtRollStep::zeroSpeed);
}

bool JobMotion::RunOut() {
  // It can be 30 m: in pieces, so that a pause or an abort need not wait for all of it.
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
  return Proceed();
}

void JobMotion::Park() {
  // In a pause the operator may have begun something.
  while (ThePlotter->ink.cleaningRunning != 0) plat::sleep_ms(JobWatch::pollMs);
  const TWFmandate::Scope scope{TWFmandate()};  // its own, from before it looks for what forbids it
  watch_.GoesOn();
  const bool hasFold = FoldDetectedLatch || CTRL_GetStatus(StatusCode::foldDetected) != 0;
  // Whoever has opened the rear cover reaches for his print. The house would cap the heads then too.
  const bool isHindered = watch_.Reason() >= JobWatch::Stop::error || hasFold || Plotter.carriageHalt != 0 ||
                          MachineState == MachineStateCode::halt;
  if (!isHindered && CTRL_ParkCarriage()) return;
  // Also after a cover that is shut again: no pause follows that would tell of the heads.
  const bool isTold =
      !isHindered && Plotter.carriageHalt == 0 && watch_.TellFailureAtEnd("<Cannot close capping>");
  if (!isTold) CTRL_TellOfUncappedHeadsLater();
}

void JobMotion::SwitchOff() {
  using enum OutputCode;
  StopFeeding();
  CurrentJob.restorePosition = false;
  AverageProductionSpeed.Set(0);
  Plotter.uvLamps.enable = 0;
  Plotter.belt.exhauster = 0;
  Plotter.washer.brushStop = 1;
  for (const OutputCode output : {yKeepPosition, xKeepPosition, vacuum, mediaMovingLamp}) {
    CTRL_SetOutput(output, 0);
  }
  // A cleaning between two swathes leaves it on.
  CTRL_SetOutput(inkSupplyPrinting, Parm("InkSupply.VacuumType").GetInt());
}

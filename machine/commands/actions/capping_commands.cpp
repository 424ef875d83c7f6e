// Opening and closing the capping. Most machines lower their heads onto the capping and lift them off. On the
// oldest machines a capping station rises to the heads instead.

#include <cstdlib>

#include "frameworklib/core/app.h"
#include "frameworklib/core/mandate.h"
#include "machine/commands/actions/actions.h"
#include "machine/commands/apply.h"
#include "machine/commands/status.h"
#include "machine/commands/waits.h"
#include "machine/log_channels.h"
#include "machine/measures.h"
#include "model/machine_model.h"
#include "model/parameters.h"
#include "model/records/counters.h"
#include "model/words/machine_state.h"
#include "model/words/plotter_words.h"
#include "platform/clock.h"

namespace actions {

namespace {

/// Set while the capping station has nothing to do. Whoever waits for the end of a command for the station
/// waits for this event.
plat::Event cappingEvent(plat::Event::Reset::manual, true);
/// True while a command for the capping station is under way.
plat::Shared<bool> isCappingPending;

/// Ends the command for the capping station with this result. Does nothing when no such command is under way,
/// or when another thread has just ended it.
void EndPendingCapping(Result result) {
  if (!isCappingPending.exchange(false)) return;
  SetResult(CMD_SET_CAPPING, result);
  cappingEvent.set();
}

/// Two readings of the carriage's position, in encoder counts.
struct CarriageReadings {
  std::int32_t first = 0, second = 0;

  /// Returns true when the carriage has moved more than 1 mm between the readings.
  [[nodiscard]] bool ShowTravel() const { return std::abs(std::int64_t{second} - first) > XCounts(1); }
};

/// Reads all encoders, logs them, and returns the position of the carriage.
[[nodiscard]] std::int32_t ReadCarriage() {
  CTRL_UpdateEncoders();
  const std::int32_t x = Plotter.XEncoderPosition;
  TWFlogger::Printf(ControlLog(), "Encoders: X:%d, Y:%d, Z:%d, S:%d", x, Plotter.YEncoderPosition.load(),
                    Plotter.ZEncoderPosition.load(), Plotter.SEncoderPosition.load());
  return x;
}

/// Reads the position of the carriage twice, so that the readings show whether the carriage moves.
[[nodiscard]] CarriageReadings WatchCarriage() {
  const std::int32_t first = ReadCarriage();
  CTRL_Delay(250);  // lasts 200 ms, because CTRL_Delay rounds down to whole steps of 100 ms
  return {first, ReadCarriage()};
}

/// Returns true when the capping station may rise. Either the heads have to be right above it, or the whole
/// carriage has to be beyond the station, at higher positions.
[[nodiscard]] bool MayStationRise() {
  constexpr double clearance = 50;                                         // mm
  const double carriageLength = ModelIs({MachineModel::ZO6}) ? 450 : 650;  // mm
  const std::int32_t clear =
      Parm("Motion.Carriage.CappingPosition").GetInt() + XCounts(carriageLength + clearance);
  return DistanceFromCapping() < XCounts(0.5) || Plotter.XEncoderPosition > clear;
}

/// Sends the capping station of the oldest machines up or down. `target` is a CappingTarget. With
/// `cappingCloseUnchecked` the carriage may stand beside the capping, as it does while the heads are wiped.
/// CappingWatch ends the command when the station has arrived.
Result MoveStation(int target) {
  if (target == cappingClose) {
    // The carriage may just have arrived. It gets time to come to rest, because the command fails when the
    // carriage still moves.
    CTRL_Delay(750);
    if (WatchCarriage().ShowTravel()) return Refuse(errorCappingWhileCarriageMoves);
    if (!MayStationRise()) return Refuse(errorCappingAtWrongPosition);
  }
  // A stop may have come while the carriage was watched.
  if (!CycleRuns() || !TWFmandate::Current().Holds()) return Result::failed;

  Counters.with([](MachineCounters& counters) { ++counters.cappingMotions; });
  cappingEvent.reset();
  // This word sends the station down when it is 1, and up when it is 0. With the parameter
  // "KeepCappingOpen" the station goes down whatever was asked for.
  Plotter.motionUnit.cappingOpen = target == cappingOpen || Parm("KeepCappingOpen").IsOn();
  isCappingPending = true;
  if (TWFmandate::Current().Holds()) return Result::underWay;
  // A stop has come while the station was being sent, so the command fails and the station is turned back.
  // STOP_WatchTask can't be relied on for that. It turns a rising station back only after an emergency, and
  // may have looked just before this station was sent.
  TurnBackRisingCapping();
  return Result::failed;
}

/// Returns the error that names what keeps the heads from being lowered onto the capping, if anything does.
[[nodiscard]] std::optional<MachineError> ObstacleToClosing() {
  if (const CarriageReadings x = WatchCarriage(); x.ShowTravel()) {
    TWFlogger::Printf(ControlLog(), "CMD_SET_CAPPING error %d %d", x.first, x.second);
    return errorCappingWhileCarriageMoves;
  }
  if (DistanceFromCapping() > XCounts(cappingTolerance)) {
    TWFlogger::Printf(ControlLog(), "CMD_SET_CAPPING - Encoder X in wrong position: expected=%d, current=%d",
                      Parm("Motion.Carriage.CappingPosition").GetInt(), Plotter.XEncoderPosition.load());
    return errorCappingAtWrongPosition;
  }
  if (CTRL_GetStatus(StatusCode::pathFreeOfWiper) == 0) return errorCappingBlockedByWiper;
  return std::nullopt;
}

/// Caps the heads by lowering them onto the capping, or lifts them off. `target` is a CappingTarget.
Result MoveHeads(int target) {
  if (Parm("KeepCappingOpen").IsOn()) target = cappingOpen;
  if (!RequireReadyZ()) return Result::failed;
  if (const auto obstacle = target == cappingClose ? ObstacleToClosing() : std::nullopt) {
    return Refuse(*obstacle);
  }
  const std::int32_t height =
      target == cappingOpen ? AboveWiping(travelHeight) : Parm("Motion.Carriage.CappingPositionZ").GetInt();
  // When the program was started with "-no_motion" (MotionOff), the command succeeds even if the move can't
  // begin.
  return DoneIf((Begin(CMD_Z_POSITION, {height}) || MotionOff) &&
                CTRL_WaitPending(CMD_Z_POSITION, usualSeconds));
}

}  // namespace

Result SetCapping(const CommandArguments& arguments) {
  return ModelIs(models::withLegacyCapping) ? MoveStation(arguments[0]) : MoveHeads(arguments[0]);
}

plat::Event& CappingEvent() {
  return cappingEvent;
}

void TurnBackRisingCapping() {
  auto& unit = Plotter.motionUnit;
  // Only a station that was sent up and has not arrived yet is still rising.
  if (!isCappingPending || unit.cappingOpen != 0 || unit.cappingUp != 0) return;
  unit.cappingOpen = 1;
  EndPendingCapping(Result::failed);
}

void CappingWatch::Poll() {
  constexpr int mostPolls = 30;  // after so many looks in vain, one each `periodMs`, the command fails
  constexpr int settleMs = 500;  // how long the station settles after the sensor has seen it
  if (!isCappingPending) {
    polls_ = 0;
    return;
  }
  // Without the cycle the station does not move any more. No error is raised here, because the bus error that
  // has ended the cycle was reported already, or somebody has stopped the machine.
  if (!CycleRuns()) return EndPendingCapping(Result::failed);
  const auto& unit = Plotter.motionUnit;
  // The capping is open when the station is down, away from the heads.
  const bool isConfirmed = (unit.cappingOpen != 0 ? unit.cappingDown : unit.cappingUp) != 0;
  if (!isConfirmed && ++polls_ < mostPolls) return;

  polls_ = 0;
  if (isConfirmed) plat::sleep_ms(settleMs);
  EndPendingCapping(isConfirmed ? Result::done : Refuse(errorCappingMotion));
}

}  // namespace actions

void CTRL_ClearPendingCapping() {
  actions::EndPendingCapping(actions::Result::failed);
}

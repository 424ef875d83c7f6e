// Capping the heads: by the carriage's height or, on the oldest machines, by a station that rises to them.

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

plat::Event cappingEvent(plat::Event::Reset::manual, true);
plat::Shared<bool> isCappingPending;

void EndPendingCapping(Result result) {
  if (!isCappingPending.exchange(false)) return;
  SetResult(CMD_SET_CAPPING, result);
  cappingEvent.set();
}

/// Two readings of X, 200 ms apart.
struct CarriageReadings {
  std::int32_t first = 0, second = 0;

  [[nodiscard]] bool ShowTravel() const { return std::abs(std::int64_t{second} - first) > XCounts(1); }
};

[[nodiscard]] std::int32_t ReadCarriage() {
  CTRL_UpdateEncoders();
  const std::int32_t x = Plotter.XEncoderPosition;
  TWFlogger::Printf(ControlLog(), "Encoders: X:%d, Y:%d, Z:%d, S:%d", x, Plotter.YEncoderPosition.load(),
                    Plotter.ZEncoderPosition.load(), Plotter.SEncoderPosition.load());
  return x;
}

[[nodiscard]] CarriageReadings WatchCarriage() {
  const std::int32_t first = ReadCarriage();
  CTRL_Delay(250);
  return {first, ReadCarriage()};
}

/// The station may rise under the heads, or when the whole carriage has left it.
[[nodiscard]] bool MayStationRise() {
  const double carriageLength = ModelIs({MachineModel::ZO6}) ? 450 : 650;
  const std::int32_t clear = Parm("Motion.Carriage.CappingPosition").GetInt() + XCounts(carriageLength + 50);
  return DistanceFromCapping() < XCounts(0.5) || Plotter.XEncoderPosition > clear;
}

Result MoveStation(int target) {
  if (target == cappingClose) {
    CTRL_Delay(750);
    if (WatchCarriage().ShowTravel()) return Refuse(errorCappingWhileCarriageMoves);
    if (!MayStationRise()) return Refuse(errorCappingAtWrongPosition);
  }
  if (!CycleRuns() || !TWFmandate::Current().Holds()) return Result::failed;

  Counters.with([](MachineCounters& counters) { ++counters.cappingMotions; });
  cappingEvent.reset();
  Plotter.motionUnit.cappingOpen = target == cappingOpen || Parm("KeepCappingOpen").IsOn();
  isCappingPending = true;
  if (TWFmandate::Current().Holds()) return Result::underWay;
  TurnBackRisingCapping();  // the stop's own call may have come before the request
  return Result::failed;
}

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

Result MoveCarriage(int target) {
  if (Parm("KeepCappingOpen").IsOn()) target = cappingOpen;
  if (!RequireReadyZ()) return Result::failed;
  if (const auto obstacle = target == cappingClose ? ObstacleToClosing() : std::nullopt) {
    return Refuse(*obstacle);
  }
  const std::int32_t height =
      target == cappingOpen ? AboveWiping(travelHeight) : Parm("Motion.Carriage.CappingPositionZ").GetInt();
  return DoneIf((Begin(CMD_Z_POSITION, {height}) || MotionOff) &&
                CTRL_WaitPending(CMD_Z_POSITION, usualSeconds));
}

}  // namespace

Result SetCapping(const CommandArguments& arguments) {
  return ModelIs(models::withLegacyCapping) ? MoveStation(arguments[0]) : MoveCarriage(arguments[0]);
}

plat::Event& CappingEvent() {
  return cappingEvent;
}

void TurnBackRisingCapping() {
  auto& unit = Plotter.motionUnit;
  if (!isCappingPending || unit.cappingOpen != 0 || unit.cappingUp != 0) return;
  unit.cappingOpen = 1;
  EndPendingCapping(Result::failed);
}

void CappingWatch::Poll() {
  constexpr int mostPolls = 30, settleMs = 500;
  if (!isCappingPending) {
    polls_ = 0;
    return;
  }
  // A bus error has ended it, and has been told.
  if (!CycleRuns()) return EndPendingCapping(Result::failed);
  const auto& unit = Plotter.motionUnit;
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

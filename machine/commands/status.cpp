#include "machine/commands/status.h"

#include <cstdlib>

#include "machine/commands/actions/actions.h"
#include "machine/commands/apply.h"
#include "machine/commands/code_table.h"
#include "machine/measures.h"
#include "machine/plotter.h"
#include "model/machine_model.h"
#include "model/parameters.h"
#include "model/words/machine_state.h"
#include "model/words/shared_variables.h"
#include "platform/number.h"

namespace {

using enum StatusCode;

[[nodiscard]] PLOTTER& Machine() {
  return *ThePlotter;
}

/// Returns a flag of the axis's status, or `missing` when the machine has no such axis. With 1 for `missing`
/// an axis that is not there counts as ready or referenced, so it fails no check for that.
[[nodiscard]] int Bit(const DriverSlot& slot, TWFflag TWFaxis::*bit, int missing = 0) {
  const MachineAxis axis = slot.Axis();
  return axis ? (axis.Words().*bit).load() : missing;
}

[[nodiscard]] int Position(const DriverSlot& slot) {
  return slot.Axis().Words().position;
}

/// Reads the encoders anew, and returns the position.
[[nodiscard]] int Fresh(const plat::Shared<std::int32_t>& position) {
  CTRL_UpdateEncoders();
  return position;
}

/// Returns whether an axis keeps its position. The legacy motion unit has a command for that. On other
/// machines an axis keeps its position as long as it has power.
[[nodiscard]] int KeepsPosition(const TWFflag& legacyCommand, const TWFflag& power) {
  return Machine().MotionDrv.IsSet() ? legacyCommand : power;
}

/// Returns true when no real wiper moves, so that none can be in the way.
[[nodiscard]] bool IgnoresWiper() {
  return ControlSimulation || MotionOff;
}

/// Returns true when the wiper is down, out of the carriage's way. The oldest machines don't tell that, so
/// for their wipers the result is false.
[[nodiscard]] bool IsWiperAtHome() {
  return IgnoresWiper() || (!ModelIs(models::withLegacyCapping) && Plotter.wiper.home != 0);
}

/// Returns true when the wiper is at its start. The motion unit calls this place the wiper's home. But the
/// status `wiperAtHome` says that the wiper is down (see IsWiperAtHome).
[[nodiscard]] bool IsLegacyWiperAtStart() {
  return ModelIs(models::withLegacyWiper) && Plotter.motionUnit.wiperHome != 0;
}

[[nodiscard]] bool IsLegacyWiperAtEnd() {
  return ModelIs(models::withMotion3Unit) && Plotter.motionUnit.wiperEnd != 0;
}

/// Returns true when no wiper is in the carriage's way. Not for the oldest machines, which don't tell whether
/// their wiper is down. A legacy motion unit reports each position of the wiper by a bit of its own. So the
/// wiper has to be reported down, and at no other position.
[[nodiscard]] bool IsPathFreeOfWiper() {
  return IgnoresWiper() || (IsWiperAtHome() && !IsLegacyWiperAtStart() && !IsLegacyWiperAtEnd());
}

/// Which position of the heads counts: the last known one, or one that the encoders are asked for now.
enum class Height { asKnown, fresh };

/// Returns the heads' height, in encoder counts.
[[nodiscard]] std::int64_t Z(Height height) {
  return height == Height::fresh ? Fresh(Plotter.ZEncoderPosition) : Plotter.ZEncoderPosition.load();
}

/// Returns true when the capping station of the oldest machines holds the heads capped. A station that is up
/// may also be wiping heads that stand beside it, so the carriage has to be at the capping as well. Without a
/// reference nobody knows where the carriage is, and it counts as being there. A station that was told to
/// open caps no more, though its sensor still shows for a while that it is up.
[[nodiscard]] bool IsCappedByStation(Height height) {
  if (Plotter.motionUnit.cappingUp == 0 || Plotter.motionUnit.cappingOpen != 0) return false;
  if (height == Height::fresh) CTRL_UpdateEncoders();
  return Bit(Machine().XAxis, &TWFaxis::refDone) == 0 ||
         actions::DistanceFromCapping() <= XCounts(actions::cappingTolerance);
}

/// Returns true when the heads are capped. On all but the oldest machines the heads are lowered onto the
/// capping, so their height shows whether they are capped.
[[nodiscard]] bool IsCappingClosed(Height height) {
  if (ModelIs(models::withLegacyCapping)) return IsCappedByStation(height);
  constexpr double tolerance = 0.2;  // mm
  return std::abs(Z(height) - Parm("Motion.Carriage.CappingPositionZ").GetInt()) < ZCounts(tolerance);
}

/// Returns true when the heads are lifted off the capping, or when the capping station of the oldest machines
/// is down.
[[nodiscard]] bool IsCappingOpen(Height height) {
  if (ModelIs(models::withLegacyCapping)) return Plotter.motionUnit.cappingDown != 0;
  constexpr double leastLift = 1.5;  // mm above the height of wiping
  return Z(height) > AboveWiping(leastLift);
}

/// Returns the carriage's speed as the legacy motion unit measures it, and waits for the unit's answer.
[[nodiscard]] int MeasureXSpeed() {
  const TWFdrvPtr unit = Machine().MotionDrv.Get();
  if (unit == nullptr) return 0;
  unit->ReadStatus();
  return Plotter.motionUnit.measuredXSpeed;
}

/// Returns the sensor's value without its decimals.
[[nodiscard]] int Whole(const Scaler& sensor) {
  return plat::clamp_to_integer<int>(sensor.GetValue());
}

/// A row of the table of status codes. Its function `read` returns the status. When the code is the first of
/// eight, one for each ink, the function takes the ink.
struct Status {
  template <std::invocable Read>
  constexpr Status(StatusCode first, Read)
      : code(first), read([](int) { return static_cast<int>(Read{}()); }) {}
  template <std::invocable<int> Read>
  constexpr Status(StatusCode first, Read)
      : code(first), count(inkChannelLimit), read([](int ink) { return static_cast<int>(Read{}(ink)); }) {}

  StatusCode code;
  int count = 1;
  int (*read)(int ink);
};

constexpr auto& supply = Plotter.inkSupply;
constexpr auto& legacy = Plotter.motionUnit;

/// All status codes, sorted by their numbers.
constexpr Status statuses[] = {
    {emergency, [] { return Plotter.emergencyHalt.load(); }},
    {legacyErrorReset,
     [] { return legacy.errorResetRequest != 0 || Plotter.inkUnit.errorResetRequest != 0; }},
    {printingOn, [] { return PrintingON.Value(); }},

    {yPosition, [] { return Fresh(Plotter.YEncoderPosition); }},
    {yReady, [] { return Bit(Machine().YAxis, &TWFaxis::ready, 1); }},
    {yPower, [] { return Plotter.y.power.load(); }},
    {yKeepPosition, [] { return KeepsPosition(legacy.keepYPosition, Plotter.y.power); }},

    {zPosition, [] { return Fresh(Plotter.ZEncoderPosition); }},
    {zReady, [] { return Bit(Machine().ZAxis, &TWFaxis::ready, 1); }},
    {zHomeSwitch, [] { return Plotter.z.home.load(); }},
    {zLowerLimit, [] { return Plotter.z.negLimit.load(); }},
    {zUpperLimit, [] { return Plotter.z.posLimit.load(); }},
    {zReferenced, [] { return Bit(Machine().ZAxis, &TWFaxis::refDone, 1); }},
    {zPower, [] { return Plotter.z.power.load(); }},
    {zBrakeReleased, [] { return Plotter.z.brakeRelease.load(); }},

    {xPosition, [] { return Fresh(Plotter.XEncoderPosition); }},
    {xReady, [] { return Bit(Machine().XAxis, &TWFaxis::ready, 1); }},
    {xFault, [] { return Bit(Machine().XAxis, &TWFaxis::fault); }},
    {xHomeSwitch, [] { return Plotter.x.home.load(); }},
    {xNegativeLimit, [] { return Plotter.x.negLimit.load(); }},
    {xPositiveLimit, [] { return Plotter.x.posLimit.load(); }},
    {xReferenced, [] { return Bit(Machine().XAxis, &TWFaxis::refDone, 1); }},
    {xPower, [] { return Plotter.x.power.load(); }},
    {xKeepPosition, [] { return KeepsPosition(legacy.keepXPosition, Plotter.x.power); }},

    {pathFreeOfWiper, [] { return IsPathFreeOfWiper(); }},
    {wiperReady, [] { return Bit(Machine().WiperDrv, &TWFaxis::ready); }},
    {wiperReferenced, [] { return Bit(Machine().WiperDrv, &TWFaxis::refDone); }},
    {cappingClosedFresh, [] { return IsCappingClosed(Height::fresh); }},
    {cappingOpenFresh, [] { return IsCappingOpen(Height::fresh); }},
    {StatusCode::cappingOpen, [] { return IsCappingOpen(Height::asKnown); }},
    {cappingClosed, [] { return IsCappingClosed(Height::asKnown); }},
    {legacyWiperAtStart, [] { return IsLegacyWiperAtStart(); }},
    {legacyWiperAtEnd, [] { return IsLegacyWiperAtEnd(); }},
    {wiperAtHome, [] { return IsWiperAtHome(); }},
    {cappingUpSensor, [] { return legacy.cappingUpSensor.load(); }},
    {waterTankLow, [] { return ModelIs(models::withPmu) && Machine().wiper.waterTankLow != 0; }},
    {wasteTankFull, [] { return Machine().wiper.wasteTankFull.load(); }},
    {waterPump, [] { return Plotter.waterPump.load(); }},
    {cappingUnlock, [] { return legacy.cappingUnlock.load(); }},
    {cappingPump, [](int ink) { return supply.purge[ink].load(); }},

    {winderPosition, [] { return Position(Machine().WinderDrv); }},
    {winderReady, [] { return Bit(Machine().WinderDrv, &TWFaxis::ready); }},
    {unwinderPosition, [] { return Position(Machine().UnwinderDrv); }},
    {unwinderReady, [] { return Bit(Machine().UnwinderDrv, &TWFaxis::ready); }},
    {feederPosition, [] { return Position(Machine().FeederDrv); }},
    {feederReady, [] { return Bit(Machine().FeederDrv, &TWFaxis::ready); }},
    {frontWinderPosition, [] { return Position(Machine().FrontWinderDrv); }},
    {frontWinderReady, [] { return Bit(Machine().FrontWinderDrv, &TWFaxis::ready); }},

    {carriageHalt, [] { return Plotter.carriageHalt.load(); }},
    // The input is off while the external unit stops the machine.
    {externalStop,
     [] { return Parm("Options.ExternalUnitCheck").IsOn() && Plotter.media.externalUnitRuns == 0; }},
    {thermalSwitch, [] { return Plotter.thermalSwitch.load(); }},
    {dryerFanThermalSwitch, [] { return Machine().dryer.fanThermalSwitch.load(); }},
    {dryerHeaterThermalSwitch, [] { return Machine().dryer.heaterThermalSwitch.load(); }},
    {safetyDevicesOff, [] { return legacy.safetyDevicesOff.load(); }},
    {mediaFeeding, [] { return MediaFeeding.Value(); }},
    {headsPower, [] { return HeadSimulation ? 1 : Plotter.headsPower.load(); }},
    {vacuum, [] { return Plotter.vacuum.request.load(); }},
    {widener, [] { return Plotter.introduction.widener.load(); }},
    {extraction, [] { return legacy.extraction.load(); }},
    {dryer, [] { return Plotter.dryer.request.load(); }},
    {beltHeater, [] { return Plotter.belt.heater.load(); }},
    {irLampsOk, [] { return Machine().irLamps.ok.load(); }},

    {foldDetected, [] { return Plotter.fold.detected.load(); }},
    {foldAbortLatch, [] { return Plotter.fold.abortLatch.load(); }},
    {foldAbortValue, [] { return Whole(Plotter.fold.abortSensor); }},
    {foldPauseLatch, [] { return Plotter.fold.pauseLatch.load(); }},
    {foldPauseValue, [] { return Whole(Plotter.fold.pauseSensor); }},

    {movingRollPosition, [] { return Fresh(Plotter.SEncoderPosition); }},
    {movingRollReferenced, [] { return Bit(Machine().PressureRollDrv, &TWFaxis::refDone); }},
    {movingRollReady, [] { return Bit(Machine().PressureRollDrv, &TWFaxis::ready); }},
    {movingRollHomeSwitch, [] { return Bit(Machine().PressureRollDrv, &TWFaxis::homeInput); }},
    {mediaPresent, [] { return Plotter.media.present.load(); }},
    {extractionSensor, [] { return legacy.extractionSensor.load(); }},
    {extractionStop, [] { return legacy.extractionStop.load(); }},
    {rollUp, [] { return Plotter.introduction.rollUp.load(); }},
    {rollDown, [] { return Plotter.introduction.rollDown.load(); }},
    {mediaHalt, [] { return Plotter.media.halt.load(); }},

    {inkVacuumByPump, [] { return supply.vacuumByPump.load(); }},
    {inkValveB, [](int ink) { return supply.valveB[ink].load(); }},
    {positivePressureValve, [](int ink) { return supply.positiveValve[PressureValvesOf(ink)].load(); }},
    {inkValveA, [](int ink) { return supply.valveA[ink].load(); }},
    {negativePressureValve, [](int ink) { return supply.negativeValve[PressureValvesOf(ink)].load(); }},
    {atmosphericValve, [](int ink) { return supply.atmosphericValve[PressureValvesOf(ink)].load(); }},
    {inkDisabled, [](int ink) { return supply.channelDisabled[ink].load(); }},
    {inkPumpActive, [](int ink) { return supply.pumpActive[ink].load(); }},
    {mainTankReserve, [](int ink) { return supply.mainTankReserve[ink].load(); }},

    // While the media is tight, both dancers are at their limits. The winder's switch is then off, and the
    // unwinder's switch is on.
    {winderDancerLimit, [] { return Machine().winder.dancerSwitch == 0; }},
    {unwinderDancerLimit, [] { return Machine().unwinder.dancerSwitch != 0; }},
    {pressureRollButton, [] { return legacy.pressureRollButton.load(); }},
    {mediaForwardButton, [] { return Plotter.buttons.mediaForward.load(); }},
    {speedMinusButton, [] { return Plotter.buttons.speedMinus.load(); }},
    {speedPlusButton, [] { return Plotter.buttons.speedPlus.load(); }},
    {pauseButton, [] { return Plotter.buttons.pause.load(); }},
    {measuredXSpeed, [] { return MeasureXSpeed(); }},
};
static_assert(std::ranges::is_sorted(statuses, {}, &Status::code));

}  // namespace

std::int32_t CTRL_GetStatus(StatusCode code) {
  const auto [status, ink] = FindCode(statuses, code);
  return status != nullptr ? status->read(ink) : 0;
}

std::uint32_t CTRL_GetStatusBits(std::initializer_list<StatusCode> codes) {
  std::uint32_t bits = 0;
  for (std::uint32_t bit = 1; const StatusCode code : codes) {
    if (CTRL_GetStatus(code) != 0) bits |= bit;
    bit <<= 1;
  }
  return bits;
}

bool CTRL_IsCoverOpen() {
  return CTRL_GetStatusBits({StatusCode::carriageHalt, StatusCode::mediaHalt}) != 0;
}

bool CTRL_IsBeamSlanting() {
  TWFanswer answer;
  return ModelIs({MachineModel::Corvina}) && ThePlotter->ZAxis.View().GetInfo("Slants", answer) &&
         answer.Integer(0).value_or(0) != 0;
}

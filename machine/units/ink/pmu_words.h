#pragma once

#include <cstdint>

#include "frameworklib/automation/control/flag.h"
#include "frameworklib/automation/control/pid.h"
#include "frameworklib/automation/control/scaler.h"
#include "platform/number.h"
#include "platform/threads/shared.h"

/// Where the calibration of the meniscus sensor comes from. The EEPROM is that of the pressure unit's board.
enum class PmuCalibrationSource : std::int32_t { none = 0, parameters = 1, eeprom = 2 };

/// The words of the pressure unit. This unit keeps one tank under pressure and one under vacuum, and holds
/// the meniscus, the ink's surface in the nozzles. Vacuum counts as a positive number.
struct PmuWords {
  /// Returns the vacuum that the meniscus sensor reads, in mbar.
  [[nodiscard]] double MeniscusMbar() const { return meniscus.GetValue() / 100; }
  /// Sets the vacuum that the pressure regulator is to hold, in mbar.
  void SetMeniscusOutputMbar(double mbar) { meniscusOutput.SetInt(plat::clamp_to_integer<int>(mbar * 100)); }

  // Inputs.
  Scaler positiveTank, negativeTank;  ///< mbar
  /// The raw values of the board's inputs "A.IN:2" and "A.IN:6". A board has its meniscus sensor at one of
  /// them: the standard sensor at the first, or the precise sensor at the second.
  plat::Shared<std::uint16_t> standardSensorRaw, precisionSensorRaw;
  Scaler meniscus;       ///< 1/100 mbar; PMU_CycleTask copies its raw value from the board's sensor
  Scaler analogInput3;   ///< 1/10 mbar: what the pressure regulator itself reads, for the ink supply page
  TWFflag degasserTrap;  ///< set when there is ink in the degasser's vacuum trap
  // Outputs.
  OutputScaler meniscusOutput;  ///< 1/100 mbar: the set point of the pressure regulator
  TWFflag pump, positiveTankValve, negativeTankValve;

  /// The limits between which the two tanks are kept, in mbar.
  plat::Shared<std::int32_t> positiveLow, positiveHigh, negativeLow, negativeHigh;
  /// Set when the pressure tank gets its air from outside, so that the pump need not fill it.
  TWFflag externalAir;
  /// Set when the unit has shut down after a fault. The unit starts again when the operator clears this flag.
  TWFflag fault;
  /// Set while the operator calibrates the meniscus sensor by hand. He sets the pressure himself meanwhile.
  TWFflag calibrationHold;
  TWFpid controller;  ///< corrects the set point of the pressure regulator

  // The calibration of the standard sensor: at `calibrationMbar` it reads `calibrationRaw`, and without
  // vacuum `zeroRaw`.
  plat::Shared<PmuCalibrationSource> calibrationSource;
  plat::Shared<std::int32_t> calibrationMbar, calibrationRaw, zeroRaw;
  plat::Shared<const char*> statusText = "";  ///< the panel shows this text, which must never be freed

  // Statistics.
  /// How often the pump and the valves of the two tanks were switched on or off.
  plat::Shared<std::int32_t> pumpCycles, negativeValveOperations, positiveValveOperations;
  /// How long the pump has run in all, and how long it last ran until each of the tanks was full, in s.
  plat::Shared<std::int32_t> pumpTime, lastNegativeCycle, lastPositiveCycle;
  /// The extremes of `meniscus`, in 1/100 mbar. They begin beyond all real readings.
  plat::Shared<std::int32_t> lowestMeniscus = 200000, highestMeniscus = -100000;
};

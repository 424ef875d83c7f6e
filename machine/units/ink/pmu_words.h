#pragma once

#include <cstdint>

#include "frameworklib/automation/control/flag.h"
#include "frameworklib/automation/control/pid.h"
#include "frameworklib/automation/control/scaler.h"
#include "platform/number.h"
#include "platform/threads/shared.h"

enum class PmuCalibrationSource : std::int32_t { none = 0, parameters = 1, eeprom = 2 };

/// The words of the pressure unit, which keeps a pressure and a vacuum tank filled and holds the meniscus.
struct PmuWords {
  [[nodiscard]] double MeniscusMbar() const { return meniscus.GetValue() / 100; }
  void SetMeniscusOutputMbar(double mbar) { meniscusOutput.SetInt(plat::clamp_to_integer<int>(mbar * 100)); }

  // Inputs.
  Scaler positiveTank, negativeTank;  ///< mbar
  /// The raw values of the two sensors that a board may have for the meniscus: "A.IN:2" and "A.IN:6".
  plat::Shared<std::uint16_t> standardSensorRaw, precisionSensorRaw;
  Scaler meniscus;  ///< 1/100 mbar; the task copies its raw value from the sensor that is there
  Scaler analogInput3;
  TWFflag degasserTrap;
  // Outputs.
  OutputScaler meniscusOutput;  ///< 1/100 mbar
  TWFflag pump, positiveTankValve, negativeTankValve;

  plat::Shared<std::int32_t> positiveLow, positiveHigh, negativeLow, negativeHigh;  ///< mbar, of the tanks
  TWFflag externalAir;      ///< feeds the positive tank
  TWFflag fault;            ///< until the operator clears it
  TWFflag calibrationHold;  ///< the operator calibrates the sensor by hand
  TWFpid controller;        ///< of the meniscus

  plat::Shared<PmuCalibrationSource> calibrationSource;
  plat::Shared<std::int32_t> calibrationMbar, calibrationRaw, zeroRaw;
  plat::Shared<const char*> statusText = "";  ///< a text that lives as long as the program

  // Statistics.
  plat::Shared<std::int32_t> pumpCycles, negativeValveOperations, positiveValveOperations;
  plat::Shared<std::int32_t> pumpTime, lastNegativeCycle, lastPositiveCycle;  ///< s
  plat::Shared<std::int32_t> lowestMeniscus = 200000, highestMeniscus = -100000;
};

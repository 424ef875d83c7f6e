#pragma once

#include <cstdint>

#include "frameworklib/automation/control/flag.h"
#include "frameworklib/automation/control/scaler.h"
#include "frameworklib/core/exchange/shared_variable.h"
#include "platform/threads/shared.h"

class TWFsocket;

// The words of the smaller units. Words that drivers use as well lie in `PlotterWords`.

struct WiperWords {
  TWFflag refDone, waterTankLow, wasteTankFull;  ///< inputs
  plat::Shared<std::int32_t> positionUnit;       ///< encoder counts of one step
  plat::Shared<std::int32_t> jogSpeed;
};

/// The machine's own dryer.
struct DryerWords {
  // Inputs.
  Scaler temperature;  ///< °C
  TWFflag fanThermalSwitch, heaterThermalSwitch;
  // Outputs.
  TWFflag fan, heater, external;
  OutputScaler analogHeater;

  plat::Shared<std::int32_t> setPoint;  ///< °C
};

/// What the dryer's own program shares, under these names.
struct DryerProgramWords {
  TWFvar<unsigned char> Power;
  TWFvar<bool> Ready, Fault, FabricPresent, MaxDiamReached;
  TWFvar<short> Temp[4], TempSetPoint[4];  ///< in 1/10 °C and in °C; shared as "Temp1" and so on
  plat::Shared<const TWFsocket*> link;     ///< to the dryer's program; null while there is none
};

/// Outputs to the PLCs of linked units.
struct LinkWords {
  OutputScaler feedingSpeed, productionSpeed;
  TWFflag forward, backward, printing;
};

struct IrLampsWords {
  TWFflag request;
  TWFflag ok;          ///< input
  TWFflag enable;      ///< output
  OutputScaler power;  ///< %
};

/// Outputs to the electrostatic bars.
struct StaticBarsWords {
  TWFflag enable, discharge;
  OutputScaler power;  ///< %
};

struct VacuumWords {
  TWFflag failure;  ///< input
  TWFflag enable;   ///< output
  OutputScaler power;
  plat::Shared<std::uint8_t> levels;  ///< how many the plate has
};

struct BeltWords {
  plat::Shared<double> encoderResolution;  ///< counts per inch
  plat::Shared<double> rollerDiameter;     ///< mm
  plat::Shared<double> gearRatio;
  plat::Shared<double> motorMaxSpeed;  ///< rpm
  plat::Shared<double> maxMediaSpeed;  ///< m/s
  TWFflag coolerOverload;              ///< input, of the motor's cooler
};

struct BeltHeaterWords {
  plat::Shared<std::int16_t> temperature;                      ///< input, 1/10 °C
  TWFflag thermalHeater = 1, thermalPad = 1, thermalFans = 1;  ///< inputs: the contact is closed
  TWFflag fans;                                                ///< output
};

struct MediaWords {
  TWFflag movingLamp;  ///< output
  TWFflag pauseInput;  ///< of the fold sensors' board
  TWFflag ended;       ///< the media ran out during a job; until remote mode begins again
};

/// Ramps of the moves, in the drives' units.
struct MotionWords {
  plat::Shared<std::int32_t> xAcceleration, xDeceleration, yAcceleration, yDeceleration;
};

#pragma once

#include <cstdint>

#include "frameworklib/automation/control/flag.h"
#include "frameworklib/automation/control/scaler.h"
#include "frameworklib/core/exchange/shared_variable.h"
#include "platform/threads/shared.h"

class TWFsocket;

// The words of the smaller units. The inputs and outputs among them are bound to drivers' channels: a driver
// writes the inputs and reads the outputs. Words that a driver uses by name lie in `PlotterWords` instead.

struct WiperWords {
  // Inputs. `refDone` is set once the wiper was homed.
  TWFflag refDone, waterTankLow, wasteTankFull;
  /// How many encoder counts one step has when a service engineer moves the wiper by steps.
  plat::Shared<std::int32_t> positionUnit;
  plat::Shared<std::int32_t> jogSpeed;  ///< in the unit of the wiper's board
};

/// The machine's own dryer.
struct DryerWords {
  // Inputs.
  Scaler temperature;                             ///< °C
  TWFflag fanThermalSwitch, heaterThermalSwitch;  ///< set while the fan or the heater is too hot
  // Outputs.
  TWFflag fan, heater;
  TWFflag external;  ///< switches an external dryer
  /// Some dryers of the VX3 have their heater connected to an analog output. This word switches such a
  /// heater: 0 for off, 1 for on.
  OutputScaler analogHeater;

  plat::Shared<std::int32_t> setPoint;  ///< °C
};

/// The variables of the dryer's own program, which this program only reads. Except for those of the four
/// heating zones, the members have the names by which both programs know them.
struct DryerProgramWords {
  TWFvar<unsigned char> Power;  ///< not 0 while the dryer is on
  /// `FabricPresent`: there is media in the dryer. `MaxDiamReached`: the roll of printed media is full.
  TWFvar<bool> Ready, Fault, FabricPresent, MaxDiamReached;
  /// The temperature of each zone in 1/10 °C, and its set point in °C. Shared as "Temp1", "TempSetPoint1" and
  /// so on.
  TWFvar<short> Temp[4], TempSetPoint[4];
  plat::Shared<const TWFsocket*> link;  ///< the link to the dryer's program; null while there is none
};

/// Outputs that tell the PLCs of linked units, such as a dryer, how the media moves.
struct LinkWords {
  /// The belt's present speed, and the media's mean speed while a job prints. Both count in steps of 50
  /// mm/min.
  OutputScaler feedingSpeed, productionSpeed;
  TWFflag forward, backward, printing;
};

struct IrLampsWords {
  TWFflag request;     ///< set when somebody wants the lamps to shine while the machine prints
  TWFflag ok;          ///< input: set while the lamps are ready
  TWFflag enable;      ///< output
  OutputScaler power;  ///< output, %
};

/// Outputs to the electrostatic bars at the media. `enable` switches the bars on. `discharge` switches on the
/// discharge bar, which only some machines have.
struct StaticBarsWords {
  TWFflag enable, discharge;
  OutputScaler power;  ///< %
};

/// The vacuum plate, which holds the media.
struct VacuumWords {
  // The next three words are bound to channels of a board, but the program neither reads the input nor sets
  // the outputs. It switches the plate by `Plotter.vacuum`.
  TWFflag failure;     ///< input
  TWFflag enable;      ///< output
  OutputScaler power;  ///< output
  /// How many zones the plate has. The operator can choose from as many levels of vacuum.
  plat::Shared<std::uint8_t> levels;
};

struct BeltWords {
  plat::Shared<double> encoderResolution;  ///< counts per inch
  plat::Shared<double> rollerDiameter;     ///< mm
  plat::Shared<double> gearRatio;          ///< revolutions of the motor for one of the roller
  plat::Shared<double> motorMaxSpeed;      ///< rpm
  plat::Shared<double> maxMediaSpeed;      ///< m/s
  TWFflag coolerOverload;                  ///< input: set while the cooler of the belt's motor is overloaded
};

struct BeltHeaterWords {
  plat::Shared<std::int16_t> temperature;  ///< input, 1/10 °C
  /// Inputs of the thermal contacts of the heater, its pad and its fans. A contact opens when its part gets
  /// too hot. 1 while the contact is closed.
  TWFflag thermalHeater = 1, thermalPad = 1, thermalFans = 1;
  TWFflag fans;  ///< output
};

struct MediaWords {
  TWFflag movingLamp;  ///< output: shines while the media moves
  TWFflag pauseInput;  ///< input: set while a pause key is pressed
  TWFflag ended;       ///< set when the media runs out during a job, cleared when remote mode begins again
};

/// The accelerations and decelerations with which carriage and belt move, in the drives' units.
struct MotionWords {
  plat::Shared<std::int32_t> xAcceleration, xDeceleration, yAcceleration, yDeceleration;
};

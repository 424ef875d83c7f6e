#pragma once

#include <cstdint>
#include <initializer_list>
#include <string_view>
#include <utility>

#include "drivers/field_driver.h"
#include "frameworklib/automation/gateway/function_block.h"
#include "platform/number.h"

/// What the moving roll shows of its work, for graphs and pages. Any thread may look.
struct RollReadings {
  using Word = plat::Shared<std::int32_t>;

  Word compensationSpeed = 0;  ///< rpm: the belt's speed less the return speed, unless the mode overrules it
  Word correction = 0;         ///< rpm, what the return speed has learned last
  Word rollSpeed = 0, beltSpeed = 0, speedDifference = 0;  ///< m/min
  Word selectorMode = 0;                                   ///< 1 while the gateway makes it follow the belt
  Word modeState = 0, holdUp = 0;
  Word jobSpeed = 0;  ///< m/h, as given to "ComputeReturnSpeed"
  // Of the E+L unit.
  Word tension = 0;  ///< raw, 0 to 4095
  Word tensionNewtons = 0, controllerOutput = 0;
};

/// A speed or a factor without its fraction, within the range of a word.
[[nodiscard]] inline std::int32_t WholePart(double value) {
  return plat::clamp_to_integer<std::int32_t>(value);
}
/// Sets words of a function block, by their names, to the whole parts of the values. The block must have them
/// all.
void SetWords(IOB_FB& block, std::initializer_list<std::pair<std::string_view, double>> values);

/// The modes of `Plotter.introduction`. With both selectors on, the mode is 3 and none of these.
enum MovingRollMode { rollOff = 0, rollPendulum = 1, rollFollows = 2 };

/// What the MovingRoll and the classes that it is made of share. Speeds are in revolutions per minute,
/// positions in the units of the roll's motor.
struct RollFrame {
  /// Sub-codes of errorDriver.
  enum Error {
    noError,
    ssrFailure,
    thermalSwitchOff,
    downTimeout,
    upTimeout,
    selvedgeFailure,
    edgeUnitFailure,
    toMinimumTimeout,
    softStopTimeout,
    notDown,
    excessiveTension,
    sensorFault,
    overTemperature,
  };

  static constexpr double mmPerRevolution = 13.74687;
  static constexpr int unitsPerRevolution = 2000;
  static constexpr double unitsPerMm = unitsPerRevolution / mmPerRevolution;

  static constexpr int gateway = 1;
  /// Function blocks take a factor as a fraction, with this denominator.
  static constexpr int fine = 10'000;

  void Raise(Error raised);
  /// A cover is open, or there is an emergency.
  [[nodiscard]] static bool IsHalted();

  [[nodiscard]] TWFaxis& Axis() const { return motor->axes[0]; }
  [[nodiscard]] std::int32_t BeltSpeed() const { return belt != nullptr ? belt->axes[0].speed.load() : 0; }
  [[nodiscard]] bool IsBeltJogging() const { return belt != nullptr && belt->IsJogging(0); }

  FieldDriver& driver;
  const TWFdrvPtr motor;
  const TWFdrvPtr belt;  ///< may be null

  TWFflag downOutput = 0;
  /// The machine was halted while the roll was down, and nobody has asked for the roll since. Cycle thread.
  bool wasHalted = false;
  plat::Shared<Error> error = noError;     ///< while there is one the unit is not checked
  plat::Shared<double> returnSpeed = 600;  ///< with which the roll goes back while the belt stands
  RollReadings readings{};
};

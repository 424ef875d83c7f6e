#pragma once

#include <cstdint>
#include <initializer_list>
#include <string_view>
#include <utility>

#include "drivers/field_driver.h"
#include "frameworklib/automation/gateway/function_block.h"
#include "platform/number.h"

/// What the driver of the moving roll tells of its work, for the graph and for GetInfo. Any thread may read
/// these words.
struct RollReadings {
  using Word = plat::Shared<std::int32_t>;

  /// The speed in rpm with which the roll has to follow the belt: the belt's speed less the return speed. The
  /// return speed is that with which the roll goes back while the belt stands. So the roll goes forward
  /// during an advance, and back between two advances. In some states RollModes puts another speed here,
  /// which the motor then gets.
  Word compensationSpeed = 0;
  Word correction = 0;  ///< rpm: the last change of the return speed by RollReturnSpeed::LearnFromDrift
  // These speeds are in m/min.
  Word rollSpeed = 0, beltSpeed = 0, speedDifference = 0;
  Word selectorMode = 0;  ///< 1 while the gateway makes the roll follow the belt, 0 at a fixed speed
  Word modeState = 0;     ///< the number of the state of RollModes
  Word holdUp = 0;        ///< 1 while the roll stays up because it went up by itself
  /// The media's mean speed in a job, in m/h. Machine control gives it to the driver by the setting
  /// "ComputeReturnSpeed".
  Word jobSpeed = 0;
  // These come from the E+L unit, which controls the edges and the tension of the media.
  Word tension = 0;  ///< as the board measures it, from 0 to 4095
  Word tensionNewtons = 0;
  Word controllerOutput = 0;  ///< rpm: the motor's speed that the tension controller asks for
};

/// Returns a speed or a factor without its fraction, limited to the range of a function block's word.
[[nodiscard]] inline std::int32_t WholePart(double value) {
  return plat::clamp_to_integer<std::int32_t>(value);
}
/// Sets inputs and parameters of a function block to the whole parts of the values. The block must have all
/// of the names.
void SetWords(IOB_FB& block, std::initializer_list<std::pair<std::string_view, double>> values);

/// What the roll does while it is down: rest, swing to and fro, or follow the belt. The operator chooses by
/// two selectors. When both are on, the words in `Plotter.introduction` have the mode 3, in which the roll
/// rests as well.
enum MovingRollMode { rollOff = 0, rollPendulum = 1, rollFollows = 2 };

/// The parts and words that MovingRoll shares with the classes that do its work: RollLift, RollModes,
/// RollReturnSpeed and RollEdgeUnit. Speeds are in revolutions per minute, positions in the units of the
/// roll's motor.
struct RollFrame {
  /// The errors of the moving roll and of the parts that belong to it, such as its heater. They are sub-codes
  /// of errorDriver, and MovingRoll has their texts.
  enum Error {
    noError,
    ssrFailure,        ///< the solid-state relay of the heater is not ready
    thermalSwitchOff,  ///< the heater's relay is too hot
    downTimeout,       ///< the roll has not come down in time
    upTimeout,         ///< the roll has not come up in time
    selvedgeFailure,   ///< the motors of the selvedge opener are too hot
    edgeUnitFailure,   ///< the E+L unit is not ready
    toMinimumTimeout,  ///< the roll has taken too long to go back along the belt
    softStopTimeout,   ///< the roll has not stopped in time at the end of the mode "follow"
    notDown,           ///< the roll should be down, but its sensor does not see it there
    excessiveTension,  ///< the tension of the media is too high
    sensorFault,       ///< the roll is heated, but its measured temperature stays too low
    overTemperature,   ///< the heated roll is too hot
  };

  /// The way of the roll along the belt, in millimetres, in one revolution of its motor.
  static constexpr double mmPerRevolution = 13.74687;
  static constexpr int unitsPerRevolution = 2000;
  static constexpr double unitsPerMm = unitsPerRevolution / mmPerRevolution;

  static constexpr int gateway = 1;  ///< the number of the gateway that runs the function blocks
  /// A function block takes a factor as a fraction of two whole numbers. With this denominator the factor
  /// keeps four decimals.
  static constexpr int fine = 10'000;

  /// Raises the error, and notes it in `error`.
  void Raise(Error raised);
  /// Returns true while a cover is open or there is an emergency.
  [[nodiscard]] static bool IsHalted();

  /// Returns the words of the roll's motor.
  [[nodiscard]] TWFaxis& Axis() const { return motor->axes[0]; }
  /// Returns the speed of the belt's motor, or 0 without a belt.
  [[nodiscard]] std::int32_t BeltSpeed() const { return belt != nullptr ? belt->axes[0].speed.load() : 0; }
  [[nodiscard]] bool IsBeltJogging() const { return belt != nullptr && belt->IsJogging(0); }

  /// The MovingRoll. It hands requests on to `motor`, with the position limits of its own axis 0.
  FieldDriver& driver;
  const TWFdrvPtr motor;
  const TWFdrvPtr belt;  ///< the drive of the belt, or null when the program has no driver for it

  TWFflag downOutput = 0;  ///< 1 sends the roll down, 0 sends it up
  /// True after a halt that came while the roll was down, until somebody asks for the roll anew. Only the
  /// cycle uses this.
  bool wasHalted = false;
  /// The present error. While there is one, the heater and the E+L unit are not checked for others.
  plat::Shared<Error> error = noError;
  /// The speed of the roll's motor, in rpm, with which the roll goes back along the belt while the belt
  /// stands.
  plat::Shared<double> returnSpeed = 600;
  RollReadings readings{};
};

#pragma once

#include <limits>

/// The small parts of the simulated plant. Devices set some values of each part. Where a part has a function
/// advance(), this function works out what follows from these values. Lengths are in mm, and times in
/// seconds.
namespace sim {

inline constexpr double room_temperature = 23;  ///< °C
inline constexpr double room_humidity = 55;     ///< %

/// Takes `value` towards `goal` for the given time, fast at first and then ever more slowly. Within one
/// `time_constant`, `value` goes about two thirds of the way that is left.
void lag(double& value, double goal, double time_constant, double seconds);

/// Something that a motor moves along, such as the carriage. The motor is a device, which gives the plant the
/// place and the speed. If the axis has a home switch, the switch is on at all places below 0.
struct Axis {
  // The places of the two limit switches.
  double from = -std::numeric_limits<double>::infinity();
  double to = std::numeric_limits<double>::infinity();

  double place = 0;
  double speed = 0;     ///< mm a second
  bool homing = false;  ///< the motor looks for its reference, so it may run onto a limit switch
};

/// A cylinder that compressed air drives in or out. Its sensors change only at the end of a stroke.
struct Cylinder {
  /// Lets the cylinder move for the given time.
  void advance(double seconds);

  double stroke_seconds = 1;

  bool wanted = false;  ///< the cylinder is told to be out

  double travel = 0;  ///< how far it is out, from 0 to 1
  bool out = false;   ///< what its sensors tell
};

/// A heater with the part that it warms.
struct Heater {
  /// Lets the part become warmer or cooler for the given time.
  void advance(double seconds);

  bool on = false;
  double set_point = 80;  ///< °C; a heater that is only switched on and off keeps this value

  double temperature = room_temperature;
};

/// The wiper of the heads, a blade on a shaft. Either a device turns the shaft and sets `turns`, or a device
/// only switches a motor on with `motor_on`, and the plant turns the shaft.
struct Wiper {
  /// The blade is down, and the home switch on, between these two places in each turn. They are fractions of
  /// a turn, counted from the nearest whole turn.
  static constexpr double down_from = -0.1;
  static constexpr double down_to = 0.025;

  /// Lets the motor turn the shaft for the given time.
  void advance(double seconds);

  bool motor_on = false;
  double turns = 0;  ///< the place of the shaft, in turns

  bool down = true;
};

}  // namespace sim

#pragma once

#include <limits>

/// The plant's small parts. In all of its parts, what the devices cause comes first and what follows from it
/// second. Lengths are in mm, times in seconds.
namespace sim {

inline constexpr double room_temperature = 23;  ///< °C
inline constexpr double room_humidity = 55;     ///< %

/// Takes `value` towards `goal` as a lag with this time constant does in `seconds`.
void lag(double& value, double goal, double time_constant, double seconds);

/// Something that a device's motor moves along. Its home switch is on below 0.
struct Axis {
  double from = -std::numeric_limits<double>::infinity();  ///< the limit switches
  double to = std::numeric_limits<double>::infinity();

  double place = 0;
  double speed = 0;
  bool homing = false;
};

/// It works with compressed air; its sensors change over at the end of a stroke.
struct Cylinder {
  void advance(double seconds);

  double stroke_seconds = 1;

  bool wanted = false;

  double travel = 0;  ///< 0 to 1
  bool out = false;
};

struct Heater {
  void advance(double seconds);

  bool on = false;
  double set_point = 80;  ///< °C; a plain heater stays with this one

  double temperature = room_temperature;
};

/// A blade on a shaft. A device turns the shaft, or only switches its motor.
struct Wiper {
  /// Where in each turn the home switch is on.
  static constexpr double down_from = -0.1;
  static constexpr double down_to = 0.025;

  void advance(double seconds);

  bool motor_on = false;
  double turns = 0;

  bool down = true;
};

}  // namespace sim

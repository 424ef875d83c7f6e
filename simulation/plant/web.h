#pragma once

#include <deque>

namespace sim {

/// A roll of media, or a driven roller over which the web runs. Its motor turns it: forwards to pay web out,
/// and backwards to take web up.
struct Roll {
  static constexpr double core_diameter = 74;  ///< mm

  double diameter = 0;     ///< mm
  bool is_roller = false;  ///< the web only runs over this roller, so the diameter stays
  /// Tight web can turn the roll while its motor has no power. The gears of most rolls don't let it.
  bool yields = false;

  bool threaded = true;  ///< the web runs from this roll or over it
  /// How far the motor has turned the roll in all, in turns. Forwards counts up, and backwards counts down.
  double turns = 0;

  double turns_before = 0;  ///< what `turns` was at the last call of Loop::advance()
  double pulled_rpm = 0;    ///< how fast the moving web would turn the roll if the motor let the roll run
  /// How fast the moving web turns the roll while its motor has no power. 0 for a roll that does not yield.
  double dragged_rpm = 0;
};

/// The part of the web between the belt and a roll, or between two rolls, with the dancer that hangs in it.
/// When this part of the web gets longer, the dancer sinks.
struct Loop {
  enum class Side { before_belt, behind_belt };
  static constexpr double deepest = 500;      ///< mm: the dancer's lowest place
  static constexpr double threaded_at = 240;  ///< mm: where the dancer hangs when new media has been threaded

  /// Works out what the belt and the rolls have done to the web since the last call. The belt has moved
  /// `travel` mm forwards in this time, and now runs at `speed` mm a second.
  void advance(double travel, double speed);
  /// Sets whether there is web in this loop. Without web the dancer lies at its lowest place. When new web
  /// comes, the dancer hangs at `threaded_at`.
  void set_media(bool present);

  Side side = Side::before_belt;
  /// The loop between the belt and this one. For example, the feeder's loop lies between the belt and the
  /// winder's loop, and the feeder passes the web on. Null when this loop itself lies at the belt.
  const Loop* fed_by = nullptr;
  /// Usually one roll. When there are several, `Roll::threaded` tells which has the web.
  std::deque<Roll> rolls{};

  bool has_media = true;
  double dancer = threaded_at;  ///< mm below its highest place, at which the web is tight
  bool slack = false;           ///< the dancer's switch, which is on while the dancer hangs low
  /// How many mm the rolls moved the web forwards between the last two calls of advance().
  double passed = 0;
};

}  // namespace sim

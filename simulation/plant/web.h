#pragma once

#include <deque>

namespace sim {

/// A roll of media, or a driven roller. Turning forwards pays web out.
struct Roll {
  static constexpr double core_diameter = 74;  ///< mm

  double diameter = 0;  ///< mm
  bool is_roller = false;

  bool threaded = true;  ///< the web runs over it
  double turns = 0;

  double turns_before = 0;
  double pulled_rpm = 0;  ///< at which the web would turn it
};

/// The web between a roll and what it runs to or from, with a dancer that hangs in it.
struct Loop {
  enum class Side { before_belt, behind_belt };
  static constexpr double deepest = 500;  ///< mm
  static constexpr double threaded_at = 240;

  /// The belt has moved `travel` mm forwards, and now runs at `speed` mm a second.
  void advance(double travel, double speed);
  /// The web has ended, or new web is threaded.
  void set_media(bool present);

  Side side = Side::before_belt;
  const Loop* fed_by = nullptr;  ///< its other end is that loop's roller; null: the belt
  std::deque<Roll> rolls{};

  bool has_media = true;
  double dancer = threaded_at;  ///< mm: 0 is tight
  bool slack = false;           ///< the dancer's switch
  double passed = 0;            ///< mm by which the web has last moved forwards at the rolls
};

}  // namespace sim

#pragma once

namespace sim {

/// How long the devices take for what no real one does at once, in ms. A device keeps the pace that held when
/// it was made.
struct Pace {
  int look = 0;       ///< between two looks at what the master has sent; only the last of it counts
  int tell = 0;       ///< until the master sees a new state or position
  int tell_mode = 0;  ///< until it sees another operating mode of a drive
  int power = 0;      ///< from the order until the motor has power
  int boot = 0;       ///< from the power or a reset until the node answers
  int scan = 0;       ///< between two answers of a PLC
};
inline constexpr Pace quick{};
inline constexpr Pace slow{.look = 4, .tell = 5, .tell_mode = 10, .power = 150, .boot = 2000, .scan = 30};

/// The pace of the devices that are made from now on. Any thread.
[[nodiscard]] Pace pace();
void set_pace(const Pace& pace);

/// For a test: the pace of the devices that are made while it lives.
class PaceOverride {
 public:
  explicit PaceOverride(const Pace& pace) : former_(sim::pace()) { set_pace(pace); }
  ~PaceOverride() { set_pace(former_); }
  PaceOverride(const PaceOverride&) = delete;
  PaceOverride& operator=(const PaceOverride&) = delete;

 private:
  const Pace former_;
};

}  // namespace sim

#pragma once

#include <cstdint>
#include <deque>
#include <utility>

#include "platform/clock.h"

namespace sim {

/// How long the devices take for what no real one does at once, in ms. A device keeps the pace that held when
/// it was made.
struct Pace {
  int look = 0;       ///< between two looks at what the master has sent; only the last of it counts
  int tell = 0;       ///< until the master sees a new state or position
  int tell_mode = 0;  ///< until it sees another operating mode of a drive
  int power = 0;      ///< from the order until the motor has power
  int settle = 0;     ///< a motor swings for so long around its target before it rests
  int boot = 0;       ///< from the power or a reset until the node answers
  int scan = 0;       ///< between two answers of a PLC
  /// For how long a positioning is under way before the drive shows that it has taken the set-point. 0 for
  /// drives that show it before they show that they leave the last target.
  int take = 0;
};
/// Of devices that look at their words every `look` ms; 0 for those that do everything at once.
[[nodiscard]] constexpr Pace pace_of(int look) {
  if (look == 0) return {};
  return {.look = look,
          .tell = look + 1,
          .tell_mode = 2 * look + 2,
          .power = 150,
          .settle = 20,
          .boot = 2000,
          .scan = 30};
}
inline constexpr Pace quick = pace_of(0), slow = pace_of(4);

/// The pace of the devices that are made from now on. Any thread. It begins as pace_of() the environment
/// variable ELKFW_DEVICE_LOOK, without which devices are quick: so any test or program runs at any pace.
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

// For a device's model, on plat::clock. Its owner locks them.

/// When it looks again at what its master has sent.
class Looks {
 public:
  explicit Looks(int every_ms) : every_ms_(every_ms) {}
  /// True once for each look.
  [[nodiscard]] bool is_due();

 private:
  const int every_ms_;
  std::int64_t next_ms_ = 0;
};

/// A value that its master sees some time after it has changed.
template <class T>
class Late {
 public:
  explicit Late(int delay_ms) : delay_ms_(delay_ms) {}
  /// Takes the present value, and answers the one that is shown.
  const T& show(const T& present) {
    const std::int64_t now = plat::ticks_ms();
    if (values_.empty() || values_.back().second != present) values_.emplace_back(now, present);
    while (values_.size() > 1 && values_[1].first + delay_ms_ <= now) values_.pop_front();
    return values_.front().second;
  }
  /// The next value shows at once, as after a restart.
  void forget() { values_.clear(); }

 private:
  const int delay_ms_;
  std::deque<std::pair<std::int64_t, T>> values_;  ///< with the time from which each holds
};

}  // namespace sim

#pragma once

#include <cstdint>
#include <deque>
#include <utility>

#include "platform/clock.h"

namespace sim {

/// Says how slow simulated devices are, because no real device does everything at once. All times are in
/// milliseconds. A device keeps the pace that held when it was made.
struct Pace {
  /// The time between two looks at what the master has sent. Of several orders between two looks the device
  /// sees only the last.
  int look = 0;
  int tell = 0;       ///< time from a change of state or position until the master sees it
  int tell_mode = 0;  ///< time from a change of a drive's operating mode until the master sees it
  int power = 0;      ///< time from the order to switch a motor on until it has power
  int settle = 0;     ///< time that a motor swings around its target before it rests
  int boot = 0;       ///< time from a device's reset until it answers its master again
  int scan = 0;       ///< time between two scans of a PLC, which answers one request in each
  /// The time from the start of a positioning until the drive shows that it has taken the new target. A test
  /// sets this time to play a drive whose motor turns long before that. pace_of() leaves this time at 0.
  ///
  /// In the first `look` ms of a positioning, a drive that had reached its previous target still shows
  /// "target reached". With a `take` of 0 it also shows already that it has taken the new target. A
  /// master must not take this for the end of the new positioning.
  int take = 0;
};
/// Returns the pace of devices that look at their master's orders every `look` ms. With 0 the devices do
/// everything at once.
[[nodiscard]] constexpr Pace pace_of(int look) {
  if (look == 0) return {};
  // The master sees a change of state only after the device's next look at its orders, and a change of mode
  // after twice that time. The other times do not depend on `look`.
  return {.look = look,
          .tell = look + 1,
          .tell_mode = 2 * look + 2,
          .power = 150,
          .settle = 20,
          .boot = 2000,
          .scan = 30};
}
/// Devices at the pace `quick` do everything at once. Devices at the pace `slow` are as slow as real ones.
inline constexpr Pace quick = pace_of(0), slow = pace_of(4);

/// Returns the pace of the devices that are made from now on. Any thread may call. Until set_pace() is
/// called, the environment variable ELKFW_DEVICE_LOOK chooses the pace: it holds the milliseconds for
/// pace_of(). Without the variable the devices are `quick`. So any test or program can run with slow devices.
[[nodiscard]] Pace pace();
/// Sets the pace of the devices that are made from now on. Any thread may call.
void set_pace(const Pace& pace);

/// Sets the pace of the devices that a test makes while this object lives. Afterwards the former pace holds
/// again.
class PaceOverride {
 public:
  explicit PaceOverride(const Pace& pace) : former_(sim::pace()) { set_pace(pace); }
  ~PaceOverride() { set_pace(former_); }
  PaceOverride(const PaceOverride&) = delete;
  PaceOverride& operator=(const PaceOverride&) = delete;

 private:
  const Pace former_;
};

// The two classes below are parts of the devices' models. Their times are those of plat::ticks_ms(), a clock
// that tests can move. They have no lock of their own, so the model must guard them.

/// Tells a device when to look again at what its master has sent.
class Looks {
 public:
  explicit Looks(int every_ms) : every_ms_(every_ms) {}
  /// Returns true at the first call, and then whenever at least `every_ms` have passed since it last returned
  /// true.
  [[nodiscard]] bool is_due();

 private:
  const int every_ms_;
  std::int64_t next_ms_ = 0;
};

/// A value that the device's master sees only some time after it has changed.
template <class T>
class Late {
 public:
  explicit Late(int delay_ms) : delay_ms_(delay_ms) {}
  /// Takes the value that the device has at present, and returns the value that its master sees.
  const T& show(const T& present) {
    const std::int64_t now = plat::ticks_ms();
    if (values_.empty() || values_.back().second != present) values_.emplace_back(now, present);
    // The front value shows until the value after it is old enough.
    while (values_.size() > 1 && values_[1].first + delay_ms_ <= now) values_.pop_front();
    return values_.front().second;
  }
  /// Forgets all earlier values, so that the next value shows at once, as after a restart.
  void forget() { values_.clear(); }

 private:
  const int delay_ms_;
  /// The value that shows, and behind it those that don't show yet. Each has the time in ms at which the
  /// device took it.
  std::deque<std::pair<std::int64_t, T>> values_;
};

}  // namespace sim

#pragma once

// Timers that tasks and drivers look at in every cycle. They run on plat::ticks(), the clock that tests can
// move. Only one thread may use a timer.

#include <cstdint>
#include <optional>

/// Measures a time, or tells once in every period that the period is over.
class IntervalTimer {
 public:
  /// Begins to measure anew.
  void Start();
  /// Stops measuring. The next Tick starts the timer again.
  void Reset() { start_.reset(); }

  /// Returns the milliseconds since the timer was started or since Tick last returned true. Returns 0 when
  /// the timer is not started.
  [[nodiscard]] std::int64_t ElapsedMs() const;
  /// Returns true when `periodMs` have passed, and begins the next period. Starts the timer when it is not
  /// started.
  bool Tick(std::int64_t periodMs);
  /// Does the same as Tick while `enabled` is true, and resets the timer while it is false. With a condition
  /// as `enabled` it returns true when the condition has lasted for the whole period.
  bool TickIfEnabled(bool enabled, std::int64_t periodMs);
  /// Returns how long the last period took that Tick has ended, in ticks.
  [[nodiscard]] std::int64_t LastInterval() const { return lastInterval_; }

  bool stopped = false;  ///< while true, Tick always returns false

 private:
  std::optional<std::int64_t> start_;
  std::int64_t lastInterval_ = 0;
};

inline bool TIMER_Tick(IntervalTimer& timer, std::int64_t periodMs) {
  return timer.Tick(periodMs);
}

/// A byte that shows with a delay that it was switched on, or that it was switched off. Without a delay it
/// shows at once what is written.
class DelayTimer {
 public:
  // The byte has one delay only, so each of these removes the delay that the other has set.
  void SetOnDelay(int ms);
  void SetOffDelay(int ms);

  void Write(int value);
  /// Returns what was written last. While a delay runs it returns the state before the change instead, which
  /// is 0 or 1.
  [[nodiscard]] int Read() const;

 private:
  int onDelayMs_ = 0, offDelayMs_ = 0;
  std::uint8_t value_ = 0, heldOutput_ = 0;
  std::optional<std::int64_t> deadline_;
};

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
  /// Returns true when `periodMs` have passed since the period began, and begins the next period. When the
  /// timer is not started, this call starts it and returns false. While `stopped` is true, the call does
  /// nothing and returns false.
  bool Tick(std::int64_t periodMs);
  /// Does the same as Tick while `enabled` is true, and resets the timer while it is false. With a condition
  /// as `enabled` it returns true when the condition has lasted for the whole period.
  bool TickIfEnabled(bool enabled, std::int64_t periodMs);
  /// Returns the real length of the last period that Tick has ended, in ticks of plat::ticks().
  [[nodiscard]] std::int64_t LastInterval() const { return lastInterval_; }

  bool stopped = false;  ///< while true, Tick always returns false; only tests set it

 private:
  std::optional<std::int64_t> start_;
  std::int64_t lastInterval_ = 0;
};

/// Does the same as `timer.Tick(periodMs)`. Nothing in the program calls this function.
inline bool TIMER_Tick(IntervalTimer& timer, std::int64_t periodMs) {
  return timer.Tick(periodMs);
}

/// A byte for a state that is on (not 0) or off (0). Either switching on or switching off can have a delay.
/// Readers then see that change only when the delay is over. They see every other change at once.
class DelayTimer {
 public:
  // The byte has only one delay: either for switching on or for switching off. So each of these functions
  // removes the delay that the other function has set.
  void SetOnDelay(int ms);
  void SetOffDelay(int ms);

  /// Switches the byte on or off. If there is a delay for this change, it begins now.
  void Write(int value);
  /// Returns what was written last. While a delay runs it returns 1 instead if the byte was switched off, and
  /// 0 if it was switched on.
  [[nodiscard]] int Read() const;

 private:
  int onDelayMs_ = 0, offDelayMs_ = 0;
  /// `value_` is what was written last. While a delay runs, Read returns `heldOutput_` instead.
  std::uint8_t value_ = 0, heldOutput_ = 0;
  std::optional<std::int64_t> deadline_;  ///< when the last delay is over, on plat::ticks()
};

#pragma once

// Timers that tasks and drivers look at in every cycle. They run on plat::ticks() and belong to one thread.

#include <cstdint>
#include <optional>

/// Measures a time, or fires once in every period.
class IntervalTimer {
 public:
  /// Measures from now on.
  void Start();
  /// It is not started any more: the next Tick starts it.
  void Reset() { start_.reset(); }

  /// Since it was started or fired last; 0 when it is not started.
  [[nodiscard]] std::int64_t ElapsedMs() const;
  /// True when the period is over; the next one begins then. Starts a timer that is not started.
  bool Tick(std::int64_t periodMs);
  /// Resets it while `enabled` is false, so it fires when a condition has lasted for the period.
  bool TickIfEnabled(bool enabled, std::int64_t periodMs);
  /// The ticks between its last two firings.
  [[nodiscard]] std::int64_t LastInterval() const { return lastInterval_; }

  bool stopped = false;  ///< it does not fire meanwhile

 private:
  std::optional<std::int64_t> start_;
  std::int64_t lastInterval_ = 0;
};

inline bool TIMER_Tick(IntervalTimer& timer, std::int64_t periodMs) {
  return timer.Tick(periodMs);
}

/// A byte that shows late that it was switched on, or off. Without a delay it shows at once what is written.
class DelayTimer {
 public:
  // Either delay takes the other away.
  void SetOnDelay(int ms);
  void SetOffDelay(int ms);

  void Write(int value);
  /// What was written last, or while a delay runs the state before it: 0 or 1.
  [[nodiscard]] int Read() const;

 private:
  int onDelayMs_ = 0, offDelayMs_ = 0;
  std::uint8_t value_ = 0, heldOutput_ = 0;
  std::optional<std::int64_t> deadline_;
};

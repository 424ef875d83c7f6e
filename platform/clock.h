#pragma once

#include <chrono>
#include <cstdint>
#include <functional>

/// The two clocks of the program. Durations are measured with ticks(), which no change of the date disturbs.
/// Dates and times of day come from now(). Any thread may call these functions.
namespace plat {

/// The units of ticks(), which counts steps of 100 nanoseconds.
inline constexpr std::int64_t ticks_per_second = 10'000'000;
inline constexpr std::int64_t ticks_per_ms = ticks_per_second / 1000;

/// A time as the wall clock shows it: seconds since 1970-01-01 UTC, and milliseconds from 0 to 999. The clock
/// jumps when somebody sets it.
struct WallTime {
  std::int64_t seconds = 0;
  int milliseconds = 0;
};

/// A date and time of day. `weekday` counts from 0 = Sunday.
struct Calendar {
  int year = 1970, month = 1, day = 1;
  int hour = 0, minute = 0, second = 0;
  int weekday = 4;
};

enum class Zone { local, utc };

/// Returns the monotonic time in ticks of 100 nanoseconds, for measuring durations. Store differences in 64
/// bits too, because 32 bits overflow after a few minutes.
[[nodiscard]] std::int64_t ticks();
/// Returns the monotonic time of ticks() in milliseconds.
[[nodiscard]] inline std::int64_t ticks_ms() {
  return ticks() / ticks_per_ms;
}

/// Returns the present time of the wall clock.
[[nodiscard]] WallTime now();
/// Converts seconds since 1970-01-01 UTC into the date and time of day in that zone. Returns the beginning of
/// 1970 when the year does not fit into an int.
[[nodiscard]] Calendar calendar(std::int64_t seconds, Zone zone);
/// Converts a date and time of day in that zone into seconds since 1970-01-01 UTC. Fields may lie beyond
/// their range: month 14 is February of the next year. `weekday` does not matter.
[[nodiscard]] std::int64_t seconds_of(const Calendar& time, Zone zone);

/// Sleeps until ticks() has moved on by `ms` milliseconds. Under a TestClock the test decides when that is.
void sleep_ms(std::int64_t ms);

/// Returns how long, in real time, a thread that waits for ticks() to reach `due` may sleep before it looks
/// at ticks() again. Returns zero once `due` is reached, and half a millisecond at most under a TestClock,
/// because the test may move that clock at any moment.
[[nodiscard]] std::chrono::nanoseconds real_time_until(std::int64_t due);

/// Wakes the calling thread when a TestClock is moved to `due`. The thread sleeps on descriptor() and need
/// not look at the clock again and again. Without a TestClock nothing has to wake the thread, because it can
/// sleep for the right time by itself. Each thread can have one Alarm at a time.
class Alarm {
 public:
  explicit Alarm(std::int64_t due);
  ~Alarm();
  Alarm(const Alarm&) = delete;
  Alarm& operator=(const Alarm&) = delete;

  /// Returns a descriptor that becomes readable when the alarm rings. Returns -1 when no alarm will ring,
  /// because the clock runs by itself or `due` has passed. The thread then sleeps for real_time().
  [[nodiscard]] int descriptor() const { return descriptor_; }
  /// Returns how long, in real time, the thread may sleep at most before it looks at ticks() again.
  [[nodiscard]] std::chrono::nanoseconds real_time() const;

 private:
  const std::int64_t due_;
  int descriptor_ = -1;
};

/// Returns the function that the calling thread has to call again and again in place of sleeping. A test sets
/// this function with TestClock::on_wait(). Returns null for a thread that really sleeps, as all threads of
/// the program do outside tests.
[[nodiscard]] const std::function<void()>* instead_of_sleep();

/// Returns the factor by which sockets multiply their time-outs, which are measured in real time. The factor
/// is 1, and higher under a TestClock: a busy computer may stall the part of the test that has to answer in
/// time.
[[nodiscard]] int real_time_patience();

/// Replaces the clocks of ticks() and now() while it lives, for tests. Time stands still until the test moves
/// it. Sleeps and the time-outs of events, timers and wait_any() follow this clock. The time-outs of socket
/// calls and child processes stay in real time, and those of sockets get longer (see real_time_patience()).
///
/// Make this clock before the threads that have to follow it. A thread that is already waiting notices the
/// new clock only when its wait is over in real time.
class TestClock {
 public:
  /// Sets the wall clock to `start`. With a `speed` other than 0, time flows by itself, `speed` times as fast
  /// as real time.
  explicit TestClock(WallTime start = {1'700'000'000, 0}, double speed = 0);
  ~TestClock();
  TestClock(const TestClock&) = delete;
  TestClock& operator=(const TestClock&) = delete;

  /// Moves ticks() and now() on, and wakes the threads whose sleep is over by then.
  void advance_ms(std::int64_t ms);
  /// Sets only the wall clock, as an operator does who corrects the time. ticks() does not change.
  void set_wall(WallTime time);

  /// From now on the calling thread never sleeps in sleep_ms() or in a wait of threads/wait.h. Until its wait
  /// is over it calls `pass` again and again instead. `pass` has to move the clock, and to do what the world
  /// around the thread does in that time. An empty `pass` lets the thread sleep again. To be called by the
  /// thread that has made the clock.
  void on_wait(std::function<void()> pass);

  /// Moves the clock on in steps of `step_ms` until `done` returns true. After each step other threads get a
  /// moment to react. Returns false when `done` still returns false after `limit_ms` of this clock, or after
  /// a minute of real time.
  [[nodiscard]] bool advance_until(const std::function<bool()>& done, std::int64_t limit_ms = 3'600'000,
                                   std::int64_t step_ms = 50);

 private:
  std::function<void()> pass_;  ///< set by on_wait(); empty while the thread sleeps as usual
};

}  // namespace plat

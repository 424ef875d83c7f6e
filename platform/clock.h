#pragma once

#include <chrono>
#include <cstdint>
#include <functional>

/// The two clocks of the program. Durations run on ticks(), dates on now(). Any thread may ask.
namespace plat {

/// What ticks() counts.
inline constexpr std::int64_t ticks_per_second = 10'000'000;
inline constexpr std::int64_t ticks_per_ms = ticks_per_second / 1000;

/// A point of the wall clock: seconds since 1970-01-01 UTC and milliseconds 0 to 999. May jump.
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

/// Monotonic time. Differences are taken in 64 bits.
[[nodiscard]] std::int64_t ticks();
/// Monotonic time in milliseconds.
[[nodiscard]] inline std::int64_t ticks_ms() {
  return ticks() / ticks_per_ms;
}

[[nodiscard]] WallTime now();
[[nodiscard]] Calendar calendar(std::int64_t seconds, Zone zone);
/// The reverse of calendar(); fields beyond their range carry over into the next.
[[nodiscard]] std::int64_t seconds_of(const Calendar& time, Zone zone);

void sleep_ms(std::int64_t ms);

/// The real time after which a thread that sleeps until ticks() reaches `due` has to look at the clock again.
/// Zero once `due` is reached, short while a test moves the clock.
[[nodiscard]] std::chrono::nanoseconds real_time_until(std::int64_t due);

/// Wakes a thread that can sleep on a descriptor: while the alarm lives, a test's clock that is moved to
/// `due` rings, and the thread need not look at the clock meanwhile. One at a time on each thread.
class Alarm {
 public:
  explicit Alarm(std::int64_t due);
  ~Alarm();
  Alarm(const Alarm&) = delete;
  Alarm& operator=(const Alarm&) = delete;

  /// Readable when it has rung; -1 under a clock that runs by itself.
  [[nodiscard]] int descriptor() const { return descriptor_; }
  /// The real time after which the thread has to look at the clock in any case.
  [[nodiscard]] std::chrono::nanoseconds real_time() const;

 private:
  const std::int64_t due_;
  int descriptor_ = -1;
};

/// What the calling thread has to call in place of sleeping (see TestClock::on_wait); null when it sleeps.
[[nodiscard]] const std::function<void()>* instead_of_sleep();

/// A time-out that stays real is multiplied with this: 1, but more under a test's clock, where a busy
/// computer may stall whoever was to answer in time.
[[nodiscard]] int real_time_patience();

/// Replaces both clocks while it lives: time stands still until the test moves it. Sleeps, and the
/// time-outs of events, timers and wait_any, follow this clock; those of socket calls and child processes
/// stay real, and sockets are more patient. To be made before the threads that a test is about: a wait that
/// has begun sees the clock come only when its real time is over.
class TestClock {
 public:
  /// `speed` lets time flow by itself, that many times as fast as real time.
  explicit TestClock(WallTime start = {1'700'000'000, 0}, double speed = 0);
  ~TestClock();
  TestClock(const TestClock&) = delete;
  TestClock& operator=(const TestClock&) = delete;

  void advance_ms(std::int64_t ms);
  /// Sets the wall clock alone, as an operator does.
  void set_wall(WallTime time);

  /// From now on the thread that made the clock never sleeps in sleep_ms or in a wait of threads/wait.h. It
  /// calls `pass` again and again instead, which moves the clock and does what the world does meanwhile.
  void on_wait(std::function<void()> pass);

  /// Moves time on in steps until `done` holds, while other threads react to it. False when it does not
  /// hold after `limit_ms` of this clock or a minute of real time.
  [[nodiscard]] bool advance_until(const std::function<bool()>& done, std::int64_t limit_ms = 3'600'000,
                                   std::int64_t step_ms = 50);

 private:
  std::function<void()> pass_;
};

}  // namespace plat

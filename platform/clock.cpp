#include "platform/clock.h"

#include <poll.h>
#include <sys/eventfd.h>

#include <algorithm>
#include <atomic>
#include <ctime>
#include <limits>
#include <mutex>
#include <stdexcept>
#include <thread>
#include <utility>

#include "platform/files/descriptor.h"
#include "platform/host.h"

namespace plat {
namespace {

using std::chrono::milliseconds;
using std::chrono::nanoseconds;

constexpr std::int64_t ns_per_tick = 1'000'000'000 / ticks_per_second;

/// The longest time for which a thread sleeps under a TestClock before it looks at that clock again, unless
/// an Alarm wakes the thread.
constexpr nanoseconds test_look = std::chrono::microseconds(500);
/// The real time that TestClock::advance_until() leaves to other threads after each step.
constexpr nanoseconds test_pause = milliseconds(1);

/// Returns the system's own monotonic time, in units of ticks().
std::int64_t system_ticks() {
  timespec time{};
  clock_gettime(CLOCK_MONOTONIC, &time);
  return time.tv_sec * ticks_per_second + time.tv_nsec / ns_per_tick;
}

/// The two clocks that a TestClock puts in place of the system's. They are either stepped, so that only the
/// test moves them, or flow by themselves with a speed that the test has chosen.
class MovedClock {
 public:
  /// Starts both clocks at the given times. They are stepped when `speed` is 0.
  void start(std::int64_t ticks, std::int64_t wall_ms, double speed) {
    const std::scoped_lock lock(mutex_);
    ticks_ = ticks;
    wall_ahead_ms_ = wall_ms - ticks / ticks_per_ms;
    speed_ = speed;
    looked_at_ = system_ticks();
    is_stepped_ = speed == 0;
  }
  /// Wakes all sleepers, even if their time has not come, so that they go on by the system's clock. To be
  /// called when the test's clock is no longer in use.
  void end() {
    const std::scoped_lock lock(mutex_);
    is_stepped_ = false;  // so add() takes no further sleeper, whom nobody would wake
    ring_until(std::numeric_limits<std::int64_t>::max());
  }
  std::int64_t ticks() {
    // This reads without the lock. The calling thread may just have been woken by a thread that still holds
    // the lock, and would have to sleep again until the lock is free.
    if (is_stepped_) return ticks_;
    const std::scoped_lock lock(mutex_);
    return flow();
  }
  std::int64_t wall_ms() {
    const std::scoped_lock lock(mutex_);
    return flow() / ticks_per_ms + wall_ahead_ms_;
  }
  void advance(std::int64_t ticks) {
    const std::scoped_lock lock(mutex_);
    ticks_ += ticks;
    ring_until(ticks_);
  }
  void set_wall_ms(std::int64_t ms) {
    const std::scoped_lock lock(mutex_);
    wall_ahead_ms_ = ms - flow() / ticks_per_ms;
  }

  /// A thread that sleeps until ticks() reaches `due`. Between add() and remove() the object must stay where
  /// it is, because the clock keeps a pointer to it.
  struct Sleeper {
    std::int64_t due = 0;
    Descriptor bell{eventfd(0, EFD_NONBLOCK | EFD_CLOEXEC)};  ///< readable once the clock has rung
    bool has_rung = false;
    Sleeper* next = nullptr;  ///< in the list of all sleepers
  };
  /// Makes the clock ring the sleeper's bell when it reaches `due`. Returns false, and does nothing, when the
  /// bell would not ring: `due` has passed, the clock is not stepped, or the bell has no descriptor.
  bool add(Sleeper& sleeper, std::int64_t due) {
    const std::scoped_lock lock(mutex_);
    if (!is_stepped_ || !sleeper.bell || due <= ticks_) return false;
    sleeper.due = due;
    sleeper.next = std::exchange(sleepers_, &sleeper);
    return true;
  }
  /// Takes the sleeper out of the list, and silences its bell for the next time.
  void remove(Sleeper& sleeper) {
    const std::scoped_lock lock(mutex_);
    Sleeper** link = &sleepers_;
    while (*link != &sleeper) link = &(*link)->next;
    *link = sleeper.next;
    eventfd_t ignored = 0;
    if (std::exchange(sleeper.has_rung, false)) eventfd_read(sleeper.bell.get(), &ignored);
  }

 private:
  /// Wakes the sleepers whose time comes up to `ticks`, each only once. To be called with the lock held.
  void ring_until(std::int64_t ticks) {
    for (Sleeper* sleeper = sleepers_; sleeper != nullptr; sleeper = sleeper->next) {
      if (sleeper->due > ticks || std::exchange(sleeper->has_rung, true)) continue;
      eventfd_write(sleeper->bell.get(), 1);
    }
  }
  /// Moves a clock that flows by itself on to the present moment, and returns its time. A stepped clock has
  /// the speed 0, so its time stays. To be called with the lock held.
  std::int64_t flow() {
    const std::int64_t system = system_ticks();
    ticks_ += static_cast<std::int64_t>(speed_ * static_cast<double>(system - looked_at_));
    looked_at_ = system;
    return ticks_;
  }

  std::mutex mutex_;
  std::atomic<std::int64_t> ticks_ = 0;
  std::int64_t wall_ahead_ms_ = 0;        ///< the wall clock minus `ticks_`, both in milliseconds
  std::int64_t looked_at_ = 0;            ///< the system's ticks at the last call of flow()
  double speed_ = 0;                      ///< times as fast as real time
  std::atomic<bool> is_stepped_ = false;  ///< only the test moves the clock
  Sleeper* sleepers_ = nullptr;
};

/// Returns the calling thread's own Sleeper, which all Alarms of the thread use one after the other.
MovedClock::Sleeper& this_sleeper() {
  thread_local MovedClock::Sleeper sleeper;
  return sleeper;
}

constinit MovedClock moved_clock;
constinit std::atomic<bool> is_moved = false;  ///< a TestClock exists, so `moved_clock` tells the time
/// The difference between ticks() and the system's clock when the last TestClock ended. ticks() keeps this
/// difference, so that it does not go back, and a wait that began under the TestClock still ends.
constinit std::atomic<std::int64_t> gained = 0;
/// What the thread calls in place of sleeping, see instead_of_sleep().
constinit thread_local const std::function<void()>* pass_time = nullptr;

std::int64_t milliseconds_of(WallTime time) {
  return time.seconds * 1000 + time.milliseconds;
}

}  // namespace

std::int64_t ticks() {
  // The system's clock is read before `is_moved`. Otherwise a TestClock could start in between, at an earlier
  // time than the one returned here, and ticks() would go back.
  const std::int64_t system = system_ticks();
  if (is_moved.load(std::memory_order_acquire)) return moved_clock.ticks();
  // `gained` is how far the last TestClock was ahead of the system's clock when it ended, or 0 if there was
  // none.
  return system + gained.load(std::memory_order_relaxed);
}

std::int64_t now_microseconds() {
  if (is_moved.load(std::memory_order_acquire)) return moved_clock.wall_ms() * 1000;
  timespec time{};
  clock_gettime(CLOCK_REALTIME, &time);
  return time.tv_sec * 1'000'000 + time.tv_nsec / 1000;
}

WallTime now() {
  const std::chrono::microseconds time(now_microseconds());
  const auto seconds = std::chrono::floor<std::chrono::seconds>(time);
  return {seconds.count(), static_cast<int>((time - seconds) / milliseconds(1))};
}

Calendar calendar(std::int64_t seconds, Zone zone) {
  const std::time_t time = seconds;
  std::tm fields{};
  if (!(zone == Zone::utc ? gmtime_r(&time, &fields) : localtime_r(&time, &fields))) return {};
  return {fields.tm_year + 1900, fields.tm_mon + 1, fields.tm_mday, fields.tm_hour,
          fields.tm_min,         fields.tm_sec,     fields.tm_wday};
}

std::int64_t seconds_of(const Calendar& time, Zone zone) {
  std::tm fields{};
  fields.tm_year = time.year - 1900;
  fields.tm_mon = time.month - 1;
  fields.tm_mday = time.day;
  fields.tm_hour = time.hour;
  fields.tm_min = time.minute;
  fields.tm_sec = time.second;
  fields.tm_isdst = -1;  // the system finds out whether summer time applies
  return zone == Zone::utc ? timegm(&fields) : mktime(&fields);
}

nanoseconds real_time_until(std::int64_t due) {
  const nanoseconds left(std::max<std::int64_t>(due - ticks(), 0) * ns_per_tick);
  return is_moved.load(std::memory_order_relaxed) ? std::min(left, test_look) : left;
}

int real_time_patience() {
  return is_moved.load(std::memory_order_relaxed) ? 4 : 1;
}

Alarm::Alarm(std::int64_t due) : due_(due) {
  // Only a TestClock can ring. The system's clock runs by itself, so the thread knows how long it has to
  // sleep.
  if (!is_moved.load(std::memory_order_acquire) || due <= ticks()) return;
  if (MovedClock::Sleeper& sleeper = this_sleeper(); moved_clock.add(sleeper, due)) {
    descriptor_ = sleeper.bell.get();
  }
}

Alarm::~Alarm() {
  if (descriptor_ >= 0) moved_clock.remove(this_sleeper());
}

nanoseconds Alarm::real_time() const {
  // With a descriptor the alarm itself wakes the thread in time. So the thread need not look at the clock
  // often, and gets a long limit.
  return descriptor_ >= 0 ? std::chrono::seconds(1) : real_time_until(due_);
}

const std::function<void()>* instead_of_sleep() {
  return pass_time;
}

void sleep_ms(std::int64_t ms) {
  const std::int64_t end = ticks() + ms * ticks_per_ms;
  while (ticks() < end) {
    if (pass_time != nullptr) {
      // This is a test's thread, for which TestClock::on_wait() has set a function to call instead of
      // sleeping.
      (*pass_time)();
    } else if (const Alarm alarm(end); alarm.descriptor() < 0) {
      std::this_thread::sleep_for(alarm.real_time());
    } else {
      // The alarm rings at the end of the sleep, or when the TestClock ends before. So no time limit is
      // needed.
      pollfd bell{.fd = alarm.descriptor(), .events = POLLIN, .revents = 0};
      poll(&bell, 1, -1);
    }
  }
}

TestClock::TestClock(WallTime start, double speed) {
  if (is_moved.load()) throw std::logic_error("there is a test clock already");
  moved_clock.start(ticks(), milliseconds_of(start), speed);
  is_moved.store(true, std::memory_order_release);
}

TestClock::~TestClock() {
  pass_time = nullptr;
  // ticks() goes on from the test's time, so that it does not go back. For this it needs the difference to
  // the system's clock.
  gained.store(moved_clock.ticks() - system_ticks(), std::memory_order_relaxed);
  is_moved.store(false, std::memory_order_release);
  // Threads are woken last, so that they find the system's clock in use again.
  moved_clock.end();
}

void TestClock::advance_ms(std::int64_t ms) {
  moved_clock.advance(ms * ticks_per_ms);
}

void TestClock::set_wall(WallTime time) {
  moved_clock.set_wall_ms(milliseconds_of(time));
}

void TestClock::on_wait(std::function<void()> pass) {
  pass_ = std::move(pass);
  pass_time = pass_ ? &pass_ : nullptr;
}

bool TestClock::advance_until(const std::function<bool()>& done, std::int64_t limit_ms,
                              std::int64_t step_ms) {
  auto give_up_at = std::chrono::steady_clock::now() + std::chrono::minutes(1);
  for (std::int64_t moved_ms = 0; !done();) {
    const auto real = std::chrono::steady_clock::now();
    if (real >= give_up_at) return false;
    if (moved_ms < limit_ms) {
      advance_ms(step_ms);
      moved_ms += step_ms;
      // After the last step the clock stands. On a busy computer the other threads may need some time to
      // react to that step, so they get half a second.
      if (moved_ms >= limit_ms) give_up_at = std::min(give_up_at, real + milliseconds(500));
    }
    std::this_thread::sleep_for(test_pause);
  }
  return true;
}

}  // namespace plat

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

/// How often a thread that no Alarm wakes looks at a test's clock, and how long that clock stands after each
/// step.
constexpr nanoseconds test_look = std::chrono::microseconds(500);
constexpr nanoseconds test_pause = milliseconds(1);

std::int64_t system_ticks() {
  timespec time{};
  clock_gettime(CLOCK_MONOTONIC, &time);
  return time.tv_sec * ticks_per_second + time.tv_nsec / ns_per_tick;
}

/// Both clocks as a test moves them.
class MovedClock {
 public:
  void start(std::int64_t ticks, std::int64_t wall_ms, double speed) {
    const std::scoped_lock lock(mutex_);
    ticks_ = ticks;
    wall_ahead_ms_ = wall_ms - ticks / ticks_per_ms;
    speed_ = speed;
    looked_at_ = system_ticks();
    is_stepped_ = speed == 0;
  }
  /// Ends the test's clock. Threads that sleep go on by the system's.
  void end() {
    const std::scoped_lock lock(mutex_);
    is_stepped_ = false;
    ring_until(std::numeric_limits<std::int64_t>::max());
  }
  std::int64_t ticks() {
    // Without the lock, which whoever rang for this thread may still hold.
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

  /// A thread that sleeps until `due`. The object must not move until it is removed.
  struct Sleeper {
    std::int64_t due = 0;
    Descriptor bell{eventfd(0, EFD_NONBLOCK | EFD_CLOEXEC)};
    bool has_rung = false;
    Sleeper* next = nullptr;
  };
  /// Has the clock ring for the sleeper at `due`. False when it would not.
  bool add(Sleeper& sleeper, std::int64_t due) {
    const std::scoped_lock lock(mutex_);
    if (!is_stepped_ || !sleeper.bell || due <= ticks_) return false;
    sleeper.due = due;
    sleeper.next = std::exchange(sleepers_, &sleeper);
    return true;
  }
  void remove(Sleeper& sleeper) {
    const std::scoped_lock lock(mutex_);
    Sleeper** link = &sleepers_;
    while (*link != &sleeper) link = &(*link)->next;
    *link = sleeper.next;
    eventfd_t ignored = 0;
    if (std::exchange(sleeper.has_rung, false)) eventfd_read(sleeper.bell.get(), &ignored);
  }

 private:
  void ring_until(std::int64_t ticks) {
    for (Sleeper* sleeper = sleepers_; sleeper != nullptr; sleeper = sleeper->next) {
      if (sleeper->due > ticks || std::exchange(sleeper->has_rung, true)) continue;
      eventfd_write(sleeper->bell.get(), 1);
    }
  }
  std::int64_t flow() {
    const std::int64_t system = system_ticks();
    ticks_ += static_cast<std::int64_t>(speed_ * static_cast<double>(system - looked_at_));
    looked_at_ = system;
    return ticks_;
  }

  std::mutex mutex_;
  std::atomic<std::int64_t> ticks_ = 0;
  std::int64_t wall_ahead_ms_ = 0;
  std::int64_t looked_at_ = 0;  ///< on the system's clock
  double speed_ = 0;
  std::atomic<bool> is_stepped_ = false;  ///< only the test moves it
  Sleeper* sleepers_ = nullptr;
};

MovedClock::Sleeper& this_sleeper() {
  thread_local MovedClock::Sleeper sleeper;
  return sleeper;
}

constinit MovedClock moved_clock;
constinit std::atomic<bool> is_moved = false;
/// What earlier test clocks gained on the system's clock. ticks() keeps it, so that it never goes back and a
/// wait that began under a test's clock ends under the system's.
constinit std::atomic<std::int64_t> gained = 0;
constinit thread_local const std::function<void()>* pass_time = nullptr;

std::int64_t milliseconds_of(WallTime time) {
  return time.seconds * 1000 + time.milliseconds;
}

}  // namespace

std::int64_t ticks() {
  // Read first: a test's clock that starts meanwhile must not stand behind what we return.
  const std::int64_t system = system_ticks();
  if (is_moved.load(std::memory_order_acquire)) return moved_clock.ticks();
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
  fields.tm_isdst = -1;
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
  if (!is_moved.load(std::memory_order_acquire) || due <= ticks()) return;
  if (MovedClock::Sleeper& sleeper = this_sleeper(); moved_clock.add(sleeper, due)) {
    descriptor_ = sleeper.bell.get();
  }
}

Alarm::~Alarm() {
  if (descriptor_ >= 0) moved_clock.remove(this_sleeper());
}

nanoseconds Alarm::real_time() const {
  return descriptor_ >= 0 ? std::chrono::seconds(1) : real_time_until(due_);
}

const std::function<void()>* instead_of_sleep() {
  return pass_time;
}

void sleep_ms(std::int64_t ms) {
  const std::int64_t end = ticks() + ms * ticks_per_ms;
  while (ticks() < end) {
    if (pass_time != nullptr) {
      (*pass_time)();
    } else if (const Alarm alarm(end); alarm.descriptor() < 0) {
      std::this_thread::sleep_for(alarm.real_time());
    } else {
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
  gained.store(moved_clock.ticks() - system_ticks(), std::memory_order_relaxed);
  is_moved.store(false, std::memory_order_release);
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
  auto patience = std::chrono::steady_clock::now() + std::chrono::minutes(1);
  for (std::int64_t moved_ms = 0; !done();) {
    const auto real = std::chrono::steady_clock::now();
    if (real >= patience) return false;
    if (moved_ms < limit_ms) {
      advance_ms(step_ms);
      moved_ms += step_ms;
      // On a busy machine the others may need a while to see the last step.
      if (moved_ms >= limit_ms) patience = std::min(patience, real + milliseconds(500));
    }
    std::this_thread::sleep_for(test_pause);
  }
  return true;
}

}  // namespace plat

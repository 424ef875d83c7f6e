#include "platform/threads/wait.h"

#include <poll.h>
#include <sys/eventfd.h>

#include <algorithm>
#include <array>
#include <cerrno>
#include <chrono>
#include <stdexcept>
#include <system_error>
#include <thread>
#include <utility>

#include "platform/clock.h"

namespace plat {
namespace {

using std::chrono::nanoseconds;

constexpr std::size_t most_items = 32;

/// The time at which a wait has to end, as ticks() counts. Without a value the wait has no time-out.
using End = std::optional<std::int64_t>;

/// Returns the end of a wait that begins now and may last `ms` milliseconds, or `forever`.
End end_after(int ms) {
  if (ms < 0) return std::nullopt;
  return ticks() + ms * ticks_per_ms;
}

bool has_passed(const End& end) {
  return end && ticks() >= *end;
}

/// The items of one wait. This object also knows which of the items were ready when sleep() last returned.
class Watched {
 public:
  explicit Watched(std::span<Waitable* const> items) : items_(items) {
    if (items.size() > most_items) throw std::invalid_argument("too many items to wait for");
    std::ranges::transform(items, entries_.begin(), [](const Waitable* item) {
      return pollfd{.fd = item->wait_descriptor(), .events = POLLIN, .revents = 0};
    });
  }

  /// Sleeps until an item is ready or `end` is reached. May also return earlier, for instance after a signal.
  /// So the caller has to look at the clock and the items, and sleep again.
  void sleep(const End& end) { sleep_on(0, items_.size(), end); }
  /// Sleeps in the same way, but looks only at the item with this index.
  void sleep(std::size_t index, const End& end) { sleep_on(index, 1, end); }

  [[nodiscard]] bool is_ready(std::size_t index) const { return entries_[index].revents != 0; }
  /// Returns the index of the first item that was not ready, or the number of items when all were ready.
  [[nodiscard]] std::size_t first_not_ready() const {
    std::size_t index = 0;
    while (index < items_.size() && is_ready(index)) ++index;
    return index;
  }

 private:
  /// Sleeps as sleep() does, but looks only at `count` items from the index `first` on.
  void sleep_on(std::size_t first, std::size_t count, End end) {
    // The sleep also has to end when time makes one of the items ready.
    for (const Waitable* item : items_.subspan(first, count)) {
      if (const End ready = item->ready_at()) end = std::min(end.value_or(*ready), *ready);
    }
    // A test can make this thread call a function that moves the test's clock, in place of sleeping. ppoll()
    // then gets a limit of 0, and only looks at the descriptors.
    const auto* const pass_time = instead_of_sleep();
    // In a real sleep with an end, the alarm wakes this thread when a test moves its clock to `end`, and
    // tells how long the thread may sleep at most. Otherwise the alarm gets 0, a time that has always passed,
    // and `limit` becomes 0.
    const Alarm alarm(end && !pass_time ? *end : 0);
    const nanoseconds left = alarm.real_time();
    constexpr nanoseconds second = std::chrono::seconds(1);
    const timespec limit{left / second, (left % second).count()};
    // A test's clock wakes this thread through the alarm's descriptor. ppoll() needs that descriptor right
    // behind those of the items. The place may belong to an item that is not looked at, so its entry is put
    // back afterwards.
    pollfd& behind = entries_[first + count];
    const pollfd lent = std::exchange(behind, {.fd = alarm.descriptor(), .events = POLLIN, .revents = 0});
    // In a sleep without an end ppoll() gets no limit, and sleeps until a descriptor is readable.
    const int ready = ppoll(&entries_[first], count + 1, end || pass_time ? &limit : nullptr, nullptr);
    behind = lent;
    const bool failed = ready < 0;  // a signal has interrupted the sleep
    // The test's time passes only if this thread would still have to sleep.
    if (pass_time && ready == 0 && !has_passed(end)) (*pass_time)();
    for (std::size_t i = first; i < first + count; ++i) {
      if (failed) entries_[i].revents = 0;
      if (has_passed(items_[i]->ready_at())) entries_[i].revents = POLLIN;
    }
  }

  std::span<Waitable* const> items_;
  std::array<pollfd, most_items + 1> entries_{};
};

/// Takes all items and returns true. When one of them can't be taken, puts back those already taken and
/// returns false.
bool take_all(std::span<Waitable* const> items) {
  for (std::size_t taken = 0; taken < items.size(); ++taken) {
    if (items[taken]->take()) continue;
    for (Waitable* item : items.first(taken)) item->put_back();
    return false;
  }
  return true;
}

}  // namespace

Event::Event(Reset reset, bool initially_set)
    : reset_(reset),
      state_(initially_set ? set_bit : 0),
      descriptor_(eventfd(initially_set ? 1 : 0, EFD_NONBLOCK | EFD_CLOEXEC)) {
  if (!descriptor_) throw std::system_error(errno, std::generic_category(), "no descriptor for an event");
}

Event::~Event() {
  // The thread that has woken this one may still be in set(), and about to write to the descriptor. If the
  // descriptor were closed now, its number could already belong to another file by then.
  while (state_.load(std::memory_order_acquire) >= one_thread) {
    std::this_thread::sleep_for(std::chrono::microseconds(20));
  }
}

void Event::set() {
  // `state_` is written even if the event is already set. So whoever takes the event next also sees all that
  // this thread has written before.
  //
  // If `before` equals `set_bit`, the event was already set and no thread is changing the descriptor, so the
  // descriptor is readable. In all other cases this thread makes it readable. Another thread may be about to
  // do so, but could be interrupted for long. Adding `one_thread` makes ~Event() wait for this thread.
  std::uint32_t before = state_.load(std::memory_order_relaxed);
  while (!state_.compare_exchange_weak(before, before == set_bit ? set_bit : (before | set_bit) + one_thread,
                                       std::memory_order_acq_rel, std::memory_order_relaxed)) {
  }
  if (before == set_bit) return;
  eventfd_write(descriptor_.get(), 1);
  state_.fetch_sub(one_thread, std::memory_order_release);
}

void Event::reset() {
  if (is_set()) quiet(set_bit);
}

bool Event::wait(int ms) {
  // An event that is set already needs no sleep, which would cost some calls of the system.
  if (is_set() && take()) return true;
  return wait_any({this}, ms).has_value();
}

bool Event::take() {
  if (reset_ == Reset::automatic) return quiet(set_bit);
  // The descriptor of a manual event may still be readable although the event is not set any more. Then it
  // has to become unreadable, or it would wake this thread again and again.
  return is_set() || quiet(0);
}

void Event::put_back() {
  if (reset_ == Reset::automatic) set();
}

/// Clears `cleared_bits`, and makes the descriptor unreadable unless the event is still set or was set again
/// meanwhile. `cleared_bits` are `set_bit`, or none when the event is not set any more and only its
/// descriptor may still be readable. Returns true when the event was set before.
bool Event::quiet(std::uint32_t cleared_bits) {
  // Until `one_thread` is subtracted again, ~Event() waits for this thread, and set() always writes to the
  // descriptor.
  state_.fetch_add(one_thread, std::memory_order_relaxed);
  const bool was_set = (state_.fetch_and(~cleared_bits, std::memory_order_acq_rel) & set_bit) != 0;
  eventfd_t ignored = 0;
  eventfd_read(descriptor_.get(), &ignored);
  // The event may have been set again after its bit was cleared. The line above has then made the descriptor
  // unreadable too early, so it becomes readable again.
  if (is_set()) eventfd_write(descriptor_.get(), 1);
  state_.fetch_sub(one_thread, std::memory_order_release);
  return was_set;
}

Semaphore::Semaphore(int limit)
    : limit_(limit), descriptor_(eventfd(0, EFD_SEMAPHORE | EFD_NONBLOCK | EFD_CLOEXEC)) {
  if (!descriptor_) throw std::system_error(errno, std::generic_category(), "no descriptor for a semaphore");
}

bool Semaphore::release() {
  int before = count_;
  do {
    if (before >= limit_) return false;
  } while (!count_.compare_exchange_weak(before, before + 1));
  eventfd_write(descriptor_.get(), 1);
  return true;
}

bool Semaphore::wait(int ms) {
  return wait_any({this}, ms).has_value();
}

void Semaphore::drain() {
  while (take()) {
  }
}

bool Semaphore::take() {
  eventfd_t one = 0;
  if (eventfd_read(descriptor_.get(), &one) != 0) return false;
  --count_;
  return true;
}

void Semaphore::put_back() {
  // The count may exceed the limit here, if other threads have filled the semaphore meanwhile.
  ++count_;
  eventfd_write(descriptor_.get(), 1);
}

PeriodicTimer::PeriodicTimer(long period_us)
    : period_(std::max(period_us, 1L) * (ticks_per_second / 1'000'000)), next_(ticks()) {}

bool PeriodicTimer::wait(int ms) {
  return wait_any({this}, ms).has_value();
}

bool PeriodicTimer::take() {
  std::int64_t due = next_;
  const std::int64_t late = ticks() - due;
  // The next tick is the first one that still lies ahead, so ticks that were missed are left out. When
  // another thread has taken this tick meanwhile, `next_` has changed and stays as it is.
  return late >= 0 && next_.compare_exchange_strong(due, due + (late / period_ + 1) * period_);
}

void PeriodicTimer::put_back() {
  // take() has set `next_` to the first tick that still lay ahead. The tick before that one has passed, so
  // the timer is ready again.
  next_ -= period_;
}

std::optional<std::size_t> wait_any(std::span<Waitable* const> items, int ms) {
  Watched watched(items);
  const End end = end_after(ms);
  while (true) {
    // The items are looked at once more after the end, because one may have become ready just before.
    const bool last_look = has_passed(end);
    watched.sleep(end);
    for (std::size_t i = 0; i < items.size(); ++i) {
      if (watched.is_ready(i) && items[i]->take()) return i;
    }
    if (last_look) return std::nullopt;
  }
}

bool wait_all(std::span<Waitable* const> items, int ms) {
  Watched watched(items);
  const End end = end_after(ms);
  const End at_once = 0;  // a time that has always passed, so sleep(at_once) only looks at the items
  while (true) {
    const bool last_look = has_passed(end);
    watched.sleep(at_once);
    const std::size_t missing = watched.first_not_ready();
    if (missing == items.size() && take_all(items)) return true;
    if (last_look) return false;
    // Only an item that is not ready can be slept on. Those that are ready would end the sleep at once. If
    // all were ready but another thread has taken one of them first, the next look finds that item not ready.
    if (missing < items.size()) watched.sleep(missing, end);
  }
}

}  // namespace plat

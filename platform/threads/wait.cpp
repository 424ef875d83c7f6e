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

/// When a wait is over, on ticks(). None: never.
using End = std::optional<std::int64_t>;

End end_after(int ms) {
  if (ms < 0) return std::nullopt;
  return ticks() + ms * ticks_per_ms;
}

bool has_passed(const End& end) {
  return end && ticks() >= *end;
}

/// The items of one wait, and which of them were ready at the last look.
class Watched {
 public:
  explicit Watched(std::span<Waitable* const> items) : items_(items) {
    if (items.size() > most_items) throw std::invalid_argument("too many items to wait for");
    std::ranges::transform(items, entries_.begin(), [](const Waitable* item) {
      return pollfd{.fd = item->wait_descriptor(), .events = POLLIN, .revents = 0};
    });
  }

  /// Sleeps until an item is ready, `end` is reached, a signal comes or a test's clock rings.
  void sleep(const End& end) { sleep_on(0, items_.size(), end); }
  /// Like the function above, but looks at one item only.
  void sleep(std::size_t index, const End& end) { sleep_on(index, 1, end); }

  [[nodiscard]] bool is_ready(std::size_t index) const { return entries_[index].revents != 0; }
  [[nodiscard]] std::size_t first_not_ready() const {
    std::size_t index = 0;
    while (index < items_.size() && is_ready(index)) ++index;
    return index;
  }

 private:
  void sleep_on(std::size_t first, std::size_t count, End end) {
    for (const Waitable* item : items_.subspan(first, count)) {
      if (const End ready = item->ready_at()) end = std::min(end.value_or(*ready), *ready);
    }
    const auto* const pass_time = instead_of_sleep();
    const Alarm alarm(end && !pass_time ? *end : 0);
    const nanoseconds left = alarm.real_time();
    constexpr nanoseconds second = std::chrono::seconds(1);
    const timespec limit{left / second, (left % second).count()};
    // The alarm borrows the place behind the items.
    pollfd& behind = entries_[first + count];
    const pollfd lent = std::exchange(behind, {.fd = alarm.descriptor(), .events = POLLIN, .revents = 0});
    const int ready = ppoll(&entries_[first], count + 1, end || pass_time ? &limit : nullptr, nullptr);
    behind = lent;
    const bool failed = ready < 0;
    if (pass_time && ready == 0 && !has_passed(end)) (*pass_time)();
    for (std::size_t i = first; i < first + count; ++i) {
      if (failed) entries_[i].revents = 0;
      if (has_passed(items_[i]->ready_at())) entries_[i].revents = POLLIN;
    }
  }

  std::span<Waitable* const> items_;
  std::array<pollfd, most_items + 1> entries_{};
};

/// Takes all items or none.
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
  // The thread that woke us may still be on its way out of set(). Its descriptor must not become another
  // file.
  while (state_.load(std::memory_order_acquire) >= one_thread) {
    std::this_thread::sleep_for(std::chrono::microseconds(20));
  }
}

void Event::set() {
  // The state is written even when nothing changes: whoever takes the event next then sees all that this
  // thread did before. Another thread that is changing the descriptor may have been interrupted, so we ring
  // ourselves.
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
  if (is_set() && take()) return true;
  return wait_any({this}, ms).has_value();
}

bool Event::take() {
  if (reset_ == Reset::automatic) return quiet(set_bit);
  return is_set() || quiet(0);
}

void Event::put_back() {
  if (reset_ == Reset::automatic) set();
}

/// Clears the given bits and makes the descriptor unreadable, unless the event is (again) set. Returns
/// whether it was set.
bool Event::quiet(std::uint32_t cleared_bits) {
  state_.fetch_add(one_thread, std::memory_order_relaxed);
  const bool was_set = (state_.fetch_and(~cleared_bits, std::memory_order_acq_rel) & set_bit) != 0;
  eventfd_t ignored = 0;
  eventfd_read(descriptor_.get(), &ignored);
  // What we read away may have been the ring of a set() that came after our clearing.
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
  // The count may go beyond the limit here, should others have reached it meanwhile.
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
  return late >= 0 && next_.compare_exchange_strong(due, due + (late / period_ + 1) * period_);
}

void PeriodicTimer::put_back() {
  next_ -= period_;
}

std::optional<std::size_t> wait_any(std::span<Waitable* const> items, int ms) {
  Watched watched(items);
  const End end = end_after(ms);
  while (true) {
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
  const End at_once = 0;
  while (true) {
    const bool last_look = has_passed(end);
    watched.sleep(at_once);
    const std::size_t missing = watched.first_not_ready();
    if (missing == items.size() && take_all(items)) return true;
    if (last_look) return false;
    if (missing < items.size()) watched.sleep(missing, end);
  }
}

}  // namespace plat

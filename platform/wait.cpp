#include "platform/wait.h"

#include <poll.h>
#include <sys/eventfd.h>
#include <sys/timerfd.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <cerrno>
#include <chrono>
#include <stdexcept>
#include <system_error>
#include <thread>

#include "platform/clock.h"

namespace plat {
namespace {

using std::chrono::nanoseconds;

constexpr std::size_t most_items = 32;

Descriptor checked(int descriptor) {
  if (descriptor < 0) throw std::system_error(errno, std::generic_category(), "no descriptor to wait for");
  return Descriptor(descriptor);
}

timespec to_timespec(nanoseconds time) {
  constexpr nanoseconds second = std::chrono::seconds(1);
  return {time / second, (time % second).count()};
}

/// When a wait is over. None: never.
std::optional<std::int64_t> end_of_wait(int ms) {
  if (ms < 0) return std::nullopt;
  return ticks() + ms * (ticks_per_second / 1000);
}

/// The descriptors of the items of one wait.
class Watched {
 public:
  explicit Watched(std::span<Waitable* const> items) : size_(items.size()) {
    if (size_ > most_items) throw std::invalid_argument("too many items to wait for");
    std::ranges::transform(items, entries_.begin(), [](const Waitable* item) {
      return pollfd{.fd = item->wait_descriptor(), .events = POLLIN, .revents = 0};
    });
  }

  /// Sleeps until an item is ready, a signal comes or `left` has passed (none: without limit).
  void look(std::optional<nanoseconds> left) { look_at(0, size_, left); }
  /// The same for one item.
  void look(std::size_t index, std::optional<nanoseconds> left) { look_at(index, 1, left); }

  [[nodiscard]] bool is_ready(std::size_t index) const { return entries_[index].revents != 0; }
  [[nodiscard]] std::size_t first_not_ready() const {
    std::size_t index = 0;
    while (index < size_ && is_ready(index)) ++index;
    return index;
  }

 private:
  void look_at(std::size_t first, std::size_t count, std::optional<nanoseconds> left) {
    const timespec limit = to_timespec(left.value_or(nanoseconds::zero()));
    if (ppoll(&entries_[first], count, left ? &limit : nullptr, nullptr) >= 0) return;
    for (std::size_t i = first; i < first + count; ++i) entries_[i].revents = 0;
  }

  std::array<pollfd, most_items> entries_;
  std::size_t size_;
};

std::optional<nanoseconds> time_left(const std::optional<std::int64_t>& end) {
  if (!end) return std::nullopt;
  return real_time_until(*end);
}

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
      descriptor_(checked(eventfd(initially_set ? 1 : 0, EFD_NONBLOCK | EFD_CLOEXEC))) {}

Event::~Event() {
  // The thread that woke us may still be on its way out of set(). Its descriptor must not become another
  // file.
  while (state_.load(std::memory_order_acquire) >= one_thread) {
    std::this_thread::sleep_for(std::chrono::microseconds(20));
  }
}

void Event::set() {
  // Written even when nothing changes: whoever takes the event next then sees all that this thread did
  // before. A thread that was interrupted while changing the descriptor is not relied on; we ring ourselves.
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

PeriodicTimer::PeriodicTimer(long period_us)
    : period_(std::max(period_us, 1L) * (ticks_per_second / 1'000'000)),
      next_due_(ticks()),
      descriptor_(checked(timerfd_create(CLOCK_MONOTONIC, TFD_NONBLOCK | TFD_CLOEXEC))) {
  arm();
}

bool PeriodicTimer::wait(int ms) {
  return wait_any({this}, ms).has_value();
}

bool PeriodicTimer::take() {
  // The system's timer rings once and is then ours until we arm it again.
  std::uint64_t rings = 0;
  if (read(descriptor_.get(), &rings, sizeof rings) < 0) return false;
  const std::int64_t due = next_due_;
  const std::int64_t late = ticks() - due;
  if (late >= 0) next_due_ = due + (late / period_ + 1) * period_;
  arm();
  return late >= 0;
}

void PeriodicTimer::put_back() {
  next_due_ -= period_;
  arm();
}

void PeriodicTimer::arm() {
  // Zero would switch the timer off.
  const nanoseconds left = std::max(real_time_until(next_due_), nanoseconds(1));
  const itimerspec once{.it_interval = {}, .it_value = to_timespec(left)};
  timerfd_settime(descriptor_.get(), 0, &once, nullptr);
}

std::optional<std::size_t> wait_any(std::span<Waitable* const> items, int ms) {
  Watched watched(items);
  const std::optional<std::int64_t> end = end_of_wait(ms);
  while (true) {
    const std::optional<nanoseconds> left = time_left(end);
    watched.look(left);
    for (std::size_t i = 0; i < items.size(); ++i) {
      if (watched.is_ready(i) && items[i]->take()) return i;
    }
    if (left == nanoseconds::zero()) return std::nullopt;
  }
}

bool wait_all(std::span<Waitable* const> items, int ms) {
  Watched watched(items);
  const std::optional<std::int64_t> end = end_of_wait(ms);
  while (true) {
    const std::optional<nanoseconds> left = time_left(end);
    watched.look(nanoseconds::zero());
    const std::size_t missing = watched.first_not_ready();
    if (missing == items.size() && take_all(items)) return true;
    if (left == nanoseconds::zero()) return false;
    if (missing < items.size()) watched.look(missing, left);
  }
}

}  // namespace plat

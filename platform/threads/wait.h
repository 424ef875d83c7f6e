#pragma once

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <initializer_list>
#include <optional>
#include <span>

#include "platform/files/descriptor.h"

namespace plat {

/// The number of milliseconds for a wait that has no time-out.
inline constexpr int forever = -1;

/// Something that a thread can wait for, with wait_any() and wait_all(): an event, a semaphore, a timer, a
/// socket or a child process.
class Waitable {
 public:
  virtual ~Waitable() = default;

  /// Returns a descriptor that is readable while the object is ready, or -1 for an object that only time
  /// makes ready.
  [[nodiscard]] virtual int wait_descriptor() const = 0;
  /// Returns the time from which on the object is ready whatever its descriptor says, as ticks() counts.
  /// Returns nothing when time does not make the object ready.
  [[nodiscard]] virtual std::optional<std::int64_t> ready_at() const { return std::nullopt; }
  /// Takes from the object what ends one wait: it clears an automatic event, for instance, or takes one from
  /// a semaphore. Called by a thread that has found the object ready. Returns false when another thread was
  /// faster, and then the wait goes on.
  virtual bool take() { return true; }
  /// Undoes take(). wait_all() needs this when it has taken an object, but could not take another one.
  virtual void put_back() {}
};

/// Tells waiting threads that something has happened. set() takes neither memory nor a lock, so the
/// automation cycle may call it. A thread whose wait has ended may destroy the event at once, even if set()
/// has not yet returned.
class Event : public Waitable {
 public:
  /// A manual event stays set until reset() is called. An automatic event is reset by the first wait that it
  /// ends.
  enum class Reset { manual, automatic };

  explicit Event(Reset reset = Reset::automatic, bool initially_set = false);
  ~Event() override;

  void set();
  void reset();
  [[nodiscard]] bool is_set() const { return (state_.load(std::memory_order_acquire) & set_bit) != 0; }
  /// Waits until the event is set, and returns true. Returns false when `ms` milliseconds have passed first.
  bool wait(int ms = forever);

  [[nodiscard]] int wait_descriptor() const override { return descriptor_.get(); }
  bool take() override;
  void put_back() override;

 private:
  // `state_` alone decides whether the event is set. The descriptor only wakes threads that sleep, and is
  // changed after `state_`. While no thread is changing it, the descriptor of a set event is always readable.
  // In rare cases it is also readable when the event is not set, until a thread tries to take the event.

  /// The bit of `state_` that says whether the event is set.
  static constexpr std::uint32_t set_bit = 1;
  /// The rest of `state_` counts the threads that are changing the descriptor at this moment, in steps of
  /// this number.
  static constexpr std::uint32_t one_thread = 2;

  bool quiet(std::uint32_t cleared_bits);

  const Reset reset_;
  std::atomic<std::uint32_t> state_;
  Descriptor descriptor_;
};

/// A count between 0 and a limit, which begins with 0. release() adds one. A wait takes one away, and lasts
/// as long as there is none to take. release() takes neither memory nor a lock.
class Semaphore : public Waitable {
 public:
  explicit Semaphore(int limit);

  /// Adds one and returns true. At the limit it changes nothing and returns false.
  bool release();
  /// Waits until the count is above 0, takes one away and returns true. Returns false when `ms` milliseconds
  /// have passed first.
  bool wait(int ms = forever);
  /// Brings the count down to 0, without waiting.
  void drain();
  [[nodiscard]] int count() const { return count_; }

  [[nodiscard]] int wait_descriptor() const override { return descriptor_.get(); }
  bool take() override;
  void put_back() override;

 private:
  const int limit_;
  /// The count as release() and count() see it. The descriptor holds a count of its own, which the waits take
  /// from. `count_` grows first and shrinks last, so it is never the smaller of the two, and release() does
  /// not go beyond the limit.
  std::atomic<int> count_ = 0;
  Descriptor descriptor_;
};

/// A timer that ticks at once and then every `period_us` microseconds. A wait ends with the next tick. Ticks
/// that have passed while nobody waited count as one.
class PeriodicTimer : public Waitable {
 public:
  explicit PeriodicTimer(long period_us);

  /// Waits for the next tick and returns true. Returns false when `ms` milliseconds have passed first.
  bool wait(int ms = forever);

  [[nodiscard]] int wait_descriptor() const override { return -1; }
  [[nodiscard]] std::optional<std::int64_t> ready_at() const override { return next_; }
  bool take() override;
  void put_back() override;

 private:
  const std::int64_t period_;       ///< as ticks() counts
  std::atomic<std::int64_t> next_;  ///< when the next tick is due, as ticks() counts
};

/// Waits until at least one of the items is ready, and returns its index. When several are ready, only the
/// first of them is taken, and its index returned. Returns nothing when `ms` milliseconds have passed first.
/// There may be 32 items at most.
[[nodiscard]] std::optional<std::size_t> wait_any(std::span<Waitable* const> items, int ms = forever);
[[nodiscard]] inline std::optional<std::size_t> wait_any(std::initializer_list<Waitable*> items,
                                                         int ms = forever) {
  return wait_any(std::span(items.begin(), items.size()), ms);
}

/// Waits until all items are ready at the same time, takes them all and returns true. Returns false and takes
/// nothing when `ms` milliseconds have passed first. There may be 32 items at most.
[[nodiscard]] bool wait_all(std::span<Waitable* const> items, int ms = forever);
[[nodiscard]] inline bool wait_all(std::initializer_list<Waitable*> items, int ms = forever) {
  return wait_all(std::span(items.begin(), items.size()), ms);
}

}  // namespace plat

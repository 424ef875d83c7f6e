#pragma once

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <initializer_list>
#include <optional>
#include <span>

#include "platform/files/descriptor.h"

namespace plat {

/// A time-out that never passes.
inline constexpr int forever = -1;

/// Something a thread can wait for: an event, a semaphore, a periodic timer, a socket, a child process.
class Waitable {
 public:
  virtual ~Waitable() = default;

  /// A descriptor that is readable while the object is ready; -1 for an object that time alone makes ready.
  [[nodiscard]] virtual int wait_descriptor() const = 0;
  /// The time on ticks() from which on the object is ready without its descriptor; none: never.
  [[nodiscard]] virtual std::optional<std::int64_t> ready_at() const { return std::nullopt; }
  /// Called by the thread that found the object ready. Takes what one wait takes (an auto-reset event is
  /// cleared, a timer's ticks merge); false when another thread was faster.
  virtual bool take() { return true; }
  /// Undoes take(), for a wait that needed another item as well and did not get it.
  virtual void put_back() {}
};

/// Says to any number of waiting threads that something happened. Several owners may hold one event.
/// set() neither allocates nor locks, so the automation cycle may call it. Whoever was let through may
/// destroy the event at once.
class Event : public Waitable {
 public:
  enum class Reset { manual, automatic };

  explicit Event(Reset reset = Reset::automatic, bool initially_set = false);
  ~Event() override;

  void set();
  void reset();
  [[nodiscard]] bool is_set() const { return (state_.load(std::memory_order_acquire) & set_bit) != 0; }
  /// True when the event was set, false when `ms` milliseconds passed first. An automatic event lets one
  /// waiting thread through for each set().
  bool wait(int ms = forever);

  [[nodiscard]] int wait_descriptor() const override { return descriptor_.get(); }
  bool take() override;
  void put_back() override;

 private:
  /// `state_` is the truth and the descriptor follows it. Besides the bit that says "set" it counts the
  /// threads that are changing the descriptor just now. While there are none, a set event is readable; an
  /// event that is not set may be readable in rare cases, until somebody tries to take it.
  static constexpr std::uint32_t set_bit = 1;
  static constexpr std::uint32_t one_thread = 2;

  bool quiet(std::uint32_t cleared_bits);

  const Reset reset_;
  std::atomic<std::uint32_t> state_;
  Descriptor descriptor_;
};

/// Counts up to a limit. Each wait that it ends takes one away. release() neither allocates nor locks.
class Semaphore : public Waitable {
 public:
  explicit Semaphore(int limit);

  /// Adds one. False, and nothing changes, at the limit.
  bool release();
  /// Takes one; false when `ms` milliseconds passed first.
  bool wait(int ms = forever);
  /// Takes all that there are.
  void drain();
  [[nodiscard]] int count() const { return count_; }

  [[nodiscard]] int wait_descriptor() const override { return descriptor_.get(); }
  bool take() override;
  void put_back() override;

 private:
  const int limit_;
  std::atomic<int> count_ = 0;  ///< never less than the descriptor holds
  Descriptor descriptor_;
};

/// Ticks at once and then every `period_us` microseconds. Ticks that nobody waited for merge into one.
class PeriodicTimer : public Waitable {
 public:
  explicit PeriodicTimer(long period_us);

  /// Waits for the next tick; false when `ms` milliseconds passed first.
  bool wait(int ms = forever);

  [[nodiscard]] int wait_descriptor() const override { return -1; }
  [[nodiscard]] std::optional<std::int64_t> ready_at() const override { return next_; }
  bool take() override;
  void put_back() override;

 private:
  const std::int64_t period_;       ///< as ticks() counts
  std::atomic<std::int64_t> next_;  ///< on ticks()
};

/// Waits until one of up to 32 items is ready and returns the lowest index that is; none after `ms`
/// milliseconds. Only that item is taken.
[[nodiscard]] std::optional<std::size_t> wait_any(std::span<Waitable* const> items, int ms = forever);
[[nodiscard]] inline std::optional<std::size_t> wait_any(std::initializer_list<Waitable*> items,
                                                         int ms = forever) {
  return wait_any(std::span(items.begin(), items.size()), ms);
}

/// Waits until all of up to 32 items are ready at the same time, then takes them all. False when `ms`
/// milliseconds passed first; then nothing is taken.
[[nodiscard]] bool wait_all(std::span<Waitable* const> items, int ms = forever);
[[nodiscard]] inline bool wait_all(std::initializer_list<Waitable*> items, int ms = forever) {
  return wait_all(std::span(items.begin(), items.size()), ms);
}

}  // namespace plat

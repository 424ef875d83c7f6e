#pragma once

#include <atomic>
#include <concepts>
#include <mutex>
#include <type_traits>
#include <utility>

#include "platform/threads/mutex.h"

namespace plat {

/// A word that several threads read and write, at a fixed address to which parameters, shared variables
/// and driver channels can be bound. It reads and writes like a plain variable; no order is promised
/// between two such words.
template <class T>
class Shared {
  static_assert(std::atomic<T>::is_always_lock_free);

 public:
  using value_type = T;

  constexpr Shared() : value_(T{}) {}
  constexpr Shared(T value) : value_(value) {}
  Shared(const Shared&) = delete;
  Shared& operator=(const Shared&) = delete;

  operator T() const { return load(); }
  T operator->() const requires std::is_pointer_v<T> { return load(); }
  T operator=(T value) {
    value_.store(value, std::memory_order_relaxed);
    return value;
  }

  [[nodiscard]] T load() const { return value_.load(std::memory_order_relaxed); }

  /// Stores `value` and returns what was there.
  T exchange(T value) { return value_.exchange(value, std::memory_order_relaxed); }

  /// Stores `value` if the word holds `expected`; else `expected` becomes what the word holds.
  [[nodiscard]] bool compare_exchange(T& expected, T value) requires std::integral<T> || std::is_enum_v<T> {
    return value_.compare_exchange_strong(expected, value, std::memory_order_relaxed);
  }

  /// Change a word that has several writers; return the value before.
  T fetch_or(T bits) requires std::integral<T> { return value_.fetch_or(bits, std::memory_order_relaxed); }
  T fetch_and(T bits) requires std::integral<T> { return value_.fetch_and(bits, std::memory_order_relaxed); }
  T fetch_add(T step) requires std::integral<T> { return value_.fetch_add(step, std::memory_order_relaxed); }

 private:
  std::atomic<T> value_;
};

/// A text or record that several threads copy in and out under a small lock of its own. The automation cycle
/// may be one of them: whoever holds the lock runs at its priority then.
template <class T>
class Guarded {
 public:
  Guarded() = default;
  explicit Guarded(T value) : value_(std::move(value)) {}

  [[nodiscard]] T get() const {
    const std::scoped_lock lock(mutex_);
    return value_;
  }
  void set(T value) {
    const std::scoped_lock lock(mutex_);
    std::swap(value_, value);
  }

  /// Runs `change` on the value under the lock and returns its result. `change` calls nothing that locks.
  template <class F>
  auto with(F&& change) {
    const std::scoped_lock lock(mutex_);
    return std::forward<F>(change)(value_);
  }
  template <class F>
  auto with(F&& look) const {
    const std::scoped_lock lock(mutex_);
    return std::forward<F>(look)(value_);
  }

 private:
  mutable Mutex mutex_;
  T value_{};
};

}  // namespace plat

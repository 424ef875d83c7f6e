#pragma once

#include <atomic>
#include <concepts>
#include <mutex>
#include <type_traits>
#include <utility>

#include "platform/threads/mutex.h"

namespace plat {

/// A word that several threads read and write. It stays at a fixed address, so parameters, shared variables
/// and driver channels can be bound to it. In an expression it behaves like a plain variable. When a thread
/// changes two such words, another thread may see the second change before the first.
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

  /// Stores `value` and returns the value before.
  T exchange(T value) { return value_.exchange(value, std::memory_order_relaxed); }

  /// Stores `value` and returns true if the word holds `expected`. Otherwise returns false and writes what
  /// the word holds to `expected`.
  [[nodiscard]] bool compare_exchange(T& expected, T value) requires std::integral<T> || std::is_enum_v<T> {
    return value_.compare_exchange_strong(expected, value, std::memory_order_relaxed);
  }

  // These three change a word in one step, so that no change by another thread gets lost. They return the
  // value before.
  T fetch_or(T bits) requires std::integral<T> { return value_.fetch_or(bits, std::memory_order_relaxed); }
  T fetch_and(T bits) requires std::integral<T> { return value_.fetch_and(bits, std::memory_order_relaxed); }
  T fetch_add(T step) requires std::integral<T> { return value_.fetch_add(step, std::memory_order_relaxed); }

 private:
  std::atomic<T> value_;
};

/// A text or record that several threads read and write as a whole. It has a lock of its own, which is held
/// only while the value is copied or changed. The automation cycle may use it too, because its lock is a
/// Mutex.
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
    // The old value is destroyed with the parameter, when the lock is free again.
    std::swap(value_, value);
  }

  /// Calls `change` with the value while the lock is held, and returns what `change` returns. `change` must
  /// not call anything that takes a lock.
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

#pragma once

#include <cstddef>
#include <optional>
#include <vector>

namespace plat {

/// A queue of fixed capacity. It allocates memory only when it is made, so the automation cycle may use it.
/// Whoever owns the queue has to guard it against use by several threads at once.
template <class T>
class Ring {
 public:
  explicit Ring(std::size_t capacity = 0) : items_(capacity) {}

  [[nodiscard]] bool empty() const { return size_ == 0; }
  /// Returns the oldest item. The queue must not be empty.
  [[nodiscard]] const T& front() const { return items_[first_]; }

  /// Adds an item. Returns false, and changes nothing, when there is no room.
  [[nodiscard]] bool push(const T& item) {
    if (size_ == items_.size()) return false;
    items_[(first_ + size_++) % items_.size()] = item;
    return true;
  }
  /// Takes the oldest item out and returns it. Returns none when the queue is empty.
  std::optional<T> pop() {
    if (empty()) return std::nullopt;
    const T& item = front();
    first_ = (first_ + 1) % items_.size();
    --size_;
    return item;
  }
  void clear() { size_ = 0; }

 private:
  std::vector<T> items_;
  std::size_t first_ = 0;  ///< the place of the oldest item in `items_`
  std::size_t size_ = 0;   ///< how many items are in the queue
};

}  // namespace plat

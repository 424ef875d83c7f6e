#pragma once

#include <cstddef>
#include <optional>
#include <vector>

namespace plat {

/// A queue of fixed capacity that takes memory only when it is made. Its owner guards it.
template <class T>
class Ring {
 public:
  explicit Ring(std::size_t capacity = 0) : items_(capacity) {}

  [[nodiscard]] bool empty() const { return size_ == 0; }
  [[nodiscard]] const T& front() const { return items_[first_]; }

  /// False when there is no room.
  [[nodiscard]] bool push(const T& item) {
    if (size_ == items_.size()) return false;
    items_[(first_ + size_++) % items_.size()] = item;
    return true;
  }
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
  std::size_t first_ = 0;
  std::size_t size_ = 0;
};

}  // namespace plat

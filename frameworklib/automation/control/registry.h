#pragma once

#include <cstddef>
#include <utility>
#include <vector>

#include "platform/threads/shared.h"

/// The objects of one class that the monitors show, in order of registration. Any thread. While a function
/// that was handed in runs, no object can come or go; it copies a few values and calls nobody.
template <class T>
class TWFregistry {
 public:
  using List = std::vector<T*>;

  template <class F>
  static auto With(F&& change) {
    return All().with(std::forward<F>(change));
  }
  /// Inside With. False when there is no room.
  static bool Append(List& all, T* item) {
    if (all.size() >= capacity) return false;
    all.push_back(item);
    return true;
  }
  static void Remove(T* item) {
    With([&](List& all) { std::erase(all, item); });
  }

  [[nodiscard]] static int Count() {
    return With([](List& all) { return static_cast<int>(all.size()); });
  }
  /// Does nothing for an index without an object.
  template <class F>
  static void Visit(int index, F&& look) {
    With([&](List& all) {
      if (index >= 0 && std::cmp_less(index, all.size())) look(*all[index]);
    });
  }

 private:
  static constexpr std::size_t capacity = 128;

  /// Never destroyed: static objects leave it at the program's end.
  static plat::Guarded<List>& All() {
    static auto& all = *new plat::Guarded<List>;
    return all;
  }
};

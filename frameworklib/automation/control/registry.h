#pragma once

#include <cstddef>
#include <utility>
#include <vector>

#include "platform/threads/shared.h"

/// The list of all objects of one class that the monitors show. Any thread may call these functions. They run
/// the functions that are passed to them under a lock, so no object can come or go meanwhile. Such a function
/// must only copy or set a few values, and call nothing that could wait.
template <class T>
class TWFregistry {
 public:
  using List = std::vector<T*>;

  /// Runs `change` on the list and returns its result.
  template <class F>
  static auto With(F&& change) {
    return All().with(std::forward<F>(change));
  }
  /// Adds an object at the end of the list. Returns false when there is no room. To be called only from a
  /// function that With runs.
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
  /// Runs `look` on the object with this index. Does nothing when there is no such object.
  template <class F>
  static void Visit(int index, F&& look) {
    With([&](List& all) {
      if (index >= 0 && std::cmp_less(index, all.size())) look(*all[index]);
    });
  }

 private:
  static constexpr std::size_t capacity = 128;

  /// The list is never destroyed, because static objects still remove themselves from it when the program
  /// ends.
  static plat::Guarded<List>& All() {
    static auto& all = *new plat::Guarded<List>;
    return all;
  }
};

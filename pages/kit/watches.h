#pragma once

#include <algorithm>
#include <cstdint>
#include <initializer_list>
#include <vector>

#include "platform/shared.h"

// What a page's layout depends on. A page watches it from its declaration on, and builds itself again when
// its refresh finds a change: if (watch_.Changed()) return ThePanel->ShowPage("");

/// Tells each change of a word once.
class ValueWatch {
 public:
  void Watch(const plat::Shared<std::int32_t>& value) {
    value_ = &value;
    seen_ = value;
  }
  [[nodiscard]] bool Changed() {
    const std::int32_t before = seen_;
    if (value_) seen_ = *value_;
    return seen_ != before;
  }

 private:
  const plat::Shared<std::int32_t>* value_ = nullptr;
  std::int32_t seen_ = 0;
};

/// Tells each change among several flags once. A flag is bit 0 of its byte.
class FlagSetWatch {
 public:
  using Flag = plat::Shared<std::uint8_t>;

  void Clear() { Set({}); }
  void Set(std::initializer_list<const Flag*> flags) {
    flags_ = flags;
    seen_ = Look();
  }
  void Add(const Flag& flag) {
    flags_.push_back(&flag);
    seen_ = Look();
  }
  [[nodiscard]] bool Changed() {
    std::vector<bool> now = Look();
    seen_.swap(now);
    return seen_ != now;
  }
  /// No flag was set when they were last looked at.
  [[nodiscard]] bool IsClear() const { return std::ranges::find(seen_, true) == seen_.end(); }

 private:
  [[nodiscard]] std::vector<bool> Look() const {
    std::vector<bool> set;
    for (const Flag* flag : flags_) set.push_back((*flag & 1) != 0);
    return set;
  }

  std::vector<const Flag*> flags_;
  std::vector<bool> seen_;
};

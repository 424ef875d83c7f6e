#pragma once

#include <cstdint>
#include <initializer_list>
#include <utility>
#include <vector>

#include "frameworklib/automation/control/flag.h"
#include "platform/threads/shared.h"

// For pages whose layout depends on words of the machine: armed in Declare, asked in Refresh. GUI thread.

/// Tells each change of a word once.
template <class T>
class ValueWatch {
 public:
  explicit ValueWatch(const plat::Shared<T>& word) : word_(word) {}

  /// Takes the word's value as known, and returns it.
  T Arm() { return seen_ = word_; }
  [[nodiscard]] bool Changed() {
    const T before = seen_;
    return Arm() != before;
  }

 private:
  const plat::Shared<T>& word_;
  T seen_{};
};

/// The same for up to 32 flags.
class FlagSetWatch {
 public:
  void Clear() { *this = {}; }
  // Both answer as Changed does.
  bool Add(const TWFflag& flag) {
    flags_.push_back(&flag);
    return Changed();
  }
  bool Set(std::initializer_list<const TWFflag*> flags) {
    flags_ = flags;
    return Changed();
  }

  [[nodiscard]] bool Changed() {
    std::uint32_t mask = 0;
    for (const TWFflag* flag : flags_) mask = mask << 1 | (flag->load() & 1U);
    return std::exchange(mask_, mask) != mask;
  }
  /// None was set when it last looked.
  [[nodiscard]] bool IsClear() const { return mask_ == 0; }

 private:
  std::vector<const TWFflag*> flags_;
  std::uint32_t mask_ = 0;
};

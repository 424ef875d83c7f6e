#pragma once

#include <cstdint>
#include <initializer_list>
#include <tuple>
#include <utility>
#include <vector>

#include "frameworklib/automation/control/flag.h"
#include "frameworklib/core/app.h"
#include "platform/threads/shared.h"

// A page whose controls depend on words of the machine notices by a watch when such a word changes. The watch
// is set up in the page's Declare, and asked in Refresh. GUI thread.

/// Watches one word, and tells each of its changes once.
template <class T>
class ValueWatch {
 public:
  explicit ValueWatch(const plat::Shared<T>& word) : word_(word) {}

  /// Notes and returns the word's present value. Changed then tells only later changes.
  T Arm() { return seen_ = word_; }
  /// Returns true when the word has changed since the last call of Arm or of this function.
  [[nodiscard]] bool Changed() {
    const T before = seen_;
    return Arm() != before;
  }

 private:
  const plat::Shared<T>& word_;
  T seen_{};
};

/// Keeps who was logged in at the panel when this object was made, and tells when that has changed. A browser
/// can log an operator in or out at any moment, also while a keyboard or a question is open.
class LoginWatch {
 public:
  /// Returns who was logged in when this object was made.
  [[nodiscard]] const TWFlogin& Seen() const { return seen_; }
  [[nodiscard]] bool Changed() const {
    const auto all = [](const TWFlogin& login) {
      return std::tie(login.userName, login.userLevel, login.webLogin, login.loginTime);
    };
    return TheApp->login.with([&](const TWFlogin& now) { return all(now) != all(seen_); });
  }

 private:
  TWFlogin seen_ = TheApp->login.get();
};

/// Watches a set of up to 32 flags.
class FlagSetWatch {
 public:
  /// Takes all flags out of the set.
  void Clear() { *this = {}; }
  // Add takes one more flag into the set, and Set replaces the whole set. Both then read all flags, so that
  // Changed tells only later changes. The result may be ignored. It tells whether the flags differ from those
  // that were read last.
  bool Add(const TWFflag& flag) {
    flags_.push_back(&flag);
    return Changed();
  }
  bool Set(std::initializer_list<const TWFflag*> flags) {
    flags_ = flags;
    return Changed();
  }

  /// Returns true when the flags differ from what the last call of Changed, Add or Set has read.
  [[nodiscard]] bool Changed() {
    std::uint32_t mask = 0;
    for (const TWFflag* flag : flags_) mask = mask << 1 | (flag->load() & 1U);
    return std::exchange(mask_, mask) != mask;
  }
  /// Returns true when no flag was set at the last call of Changed, Add or Set.
  [[nodiscard]] bool IsClear() const { return mask_ == 0; }

 private:
  std::vector<const TWFflag*> flags_;
  std::uint32_t mask_ = 0;  ///< a bit for each flag, as it was read last
};

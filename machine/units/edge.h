#pragma once

#include <utility>

/// Tells when a condition changes. A task passes the condition's present value once in every cycle. The first
/// value is compared with false.
class Edge {
 public:
  /// Returns true when the condition has become true since the last call.
  [[nodiscard]] bool Rises(bool now) { return Changes(now) && now; }
  /// Returns true when the condition has changed since the last call.
  [[nodiscard]] bool Changes(bool now) { return std::exchange(last_, now) != now; }

 private:
  bool last_ = false;
};

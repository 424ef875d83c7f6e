#pragma once

#include <utility>

/// Finds the changes of a condition that a task looks at in every cycle. It begins as false.
class Edge {
 public:
  [[nodiscard]] bool Rises(bool now) { return Changes(now) && now; }
  [[nodiscard]] bool Changes(bool now) { return std::exchange(last_, now) != now; }

 private:
  bool last_ = false;
};

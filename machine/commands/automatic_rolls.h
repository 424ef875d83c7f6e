#pragma once

#include <atomic>

/// Keeps the rolls in automatic mode for as long as the object lives. In this mode the rolls follow the belt.
/// Any thread but the automation cycle.
class AutomaticRolls {
 public:
  /// Asks for automatic mode, and waits until the rolls are in this mode. Follow tells whether that has
  /// succeeded.
  AutomaticRolls();
  /// Gives the rolls back, and waits for that. The rolls return to manual mode unless somebody else still
  /// needs them in automatic mode.
  ~AutomaticRolls();
  AutomaticRolls(const AutomaticRolls&) = delete;
  AutomaticRolls& operator=(const AutomaticRolls&) = delete;

  /// Returns true when the belt may move. The rolls then follow it, but a roll whose direction is not known
  /// stands. Returns false when the rolls did not get ready, because of a fault, a stop or the time-out.
  [[nodiscard]] bool Follow() const { return follow_; }

  /// Returns true while any AutomaticRolls object exists. A feed has none, see ROLL_AreInUse. Any thread.
  [[nodiscard]] static bool AnyExist() { return objects_ != 0; }

 private:
  static inline std::atomic<int> objects_;  ///< how many there are
  /// True when the request for automatic mode was accepted. This object then has to give the rolls back, even
  /// if they have never reached automatic mode.
  bool mustGiveBack_ = false;
  bool follow_ = false;
};

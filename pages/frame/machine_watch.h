#pragma once

#include <cstdint>

#include "model/words/machine_state.h"

/// Finds out what has happened to the machine since the panel's last refresh, because nobody tells the panel
/// of that. Answers an emergency and its end, a change of the machine's state, and the end of remote mode.
/// Saves the counters when the power is to be switched off. GUI thread.
class MachineWatch {
 public:
  /// Looks at the machine and answers what has changed. To be called before each refresh of the pages.
  void Tick();

 private:
  /// Answers an emergency that has begun or ended, and returns true in both cases. An emergency that was over
  /// before anybody looked counts as lasting until the next call.
  bool FollowEmergency();

  // What the last call of Tick has found.
  MachineStateCode state_ = MachineStateCode::booting;
  std::uint32_t emergencies_ = 0;  ///< how many emergencies there had been since the program's start
  bool wasEmergency_ = false, wasRemote_ = false;
  bool isPowerOffRecorded_ = false;
};

#pragma once

#include <cstdint>

#include "model/words/machine_state.h"

/// Answers what has become of the machine since the panel's last refresh: an emergency and its end, a change
/// of state, the end of remote mode. GUI thread.
class MachineWatch {
 public:
  void Tick();

 private:
  /// True when one has begun or ended. A short one lasts until the next refresh.
  bool FollowEmergency();

  MachineStateCode state_ = MachineStateCode::booting;
  std::uint32_t emergencies_ = 0;  ///< answered
  bool emergency_ = false, remote_ = false, poweringOff_ = false;
};

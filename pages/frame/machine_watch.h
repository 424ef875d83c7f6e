#pragma once

#include "model/words/machine_state.h"

/// Answers what has become of the machine since the panel's last refresh: an emergency and its end, a change
/// of state, the end of remote mode. GUI thread.
class MachineWatch {
 public:
  void Tick();

 private:
  /// True when one has begun or ended.
  bool FollowEmergency();

  MachineStateCode state_ = MachineStateCode::booting;
  bool emergency_ = false, remote_ = false, poweringOff_ = false;
};

#pragma once

#include <cstdint>

#include "frameworklib/automation/control/flag.h"
#include "frameworklib/automation/control/pid.h"
#include "frameworklib/automation/control/state_list.h"
#include "platform/threads/shared.h"

/// The words of an external roll that this program drives. The roll's task shares them with job control and
/// the monitors.
struct ExtRollManager {
  /// The states of the roll's task. `run` to `waitEnd2` and `waitTorque` belong to a jog by key, `enterAuto`
  /// to `automatic` to automatic mode.
  enum class State {
    idle,
    run,
    searchT0,  ///< never entered
    waitRelease,
    waitEnd,
    waitEnd2,
    enterAuto,
    waitAuto,
    automatic,
    waitTorque,
  };

  TWFstateList state;
  TWFpid feedController;  ///< follows the belt while the operator feeds the media; only the cycle computes it
  TWFpid jobController;   ///< follows the belt in a job; only job control computes it

  plat::Shared<std::int32_t> setPoint;  ///< where the dancer is to stand, in % of its way
  /// The motor's speed (rpm) and acceleration (rpm per second), which job control computes for each of its
  /// feeds. The speed is 0 while no job is at work.
  plat::Shared<std::int32_t> speed, acceleration;
  TWFflag searchRequest;  ///< asks the task to search the set-point; 0 again when the search has begun
};

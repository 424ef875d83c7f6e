#pragma once

#include <cstdint>

#include "frameworklib/automation/control/flag.h"
#include "frameworklib/automation/control/pid.h"
#include "frameworklib/automation/control/state_list.h"
#include "platform/threads/shared.h"

/// What the manager of a driven external roll shares with job control and the monitors.
struct ExtRollManager {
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
  TWFpid jog;    ///< follows the belt outside a job; the cycle's
  TWFpid print;  ///< job control's

  plat::Shared<std::int32_t> setPoint;             ///< % of the dancer's way
  plat::Shared<std::int32_t> speed, acceleration;  ///< of the motor, computed by job control for its feeds
  TWFflag searchRequest;                           ///< for the set-point; cleared when the search has begun
};

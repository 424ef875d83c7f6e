#pragma once

#include <cstdint>

#include "frameworklib/automation/control/flag.h"
#include "frameworklib/automation/control/pid.h"
#include "frameworklib/automation/control/state_list.h"
#include "platform/threads/shared.h"

/// The words of an external roll: an unwinder or winder that stands beside a machine of the VXK family, and
/// whose drive this program runs. The roll's task shares the words with job control and the monitors.
struct ExtRollManager {
  /// The states of the roll's task.
  enum class State {
    idle,         ///< waits for a key or for automatic mode
    run,          ///< begins the jog of a key
    searchT0,     ///< never entered, but the monitors' list of the states names it
    waitRelease,  ///< jogs until the key is released
    waitEnd,      ///< waits until no motion of the drive is requested any more
    waitEnd2,     ///< waits until no key moves the roll
    enterAuto,    ///< begins the search for the set-point, the first step of automatic mode
    waitAuto,     ///< turns the roll until its dancer stands at the set-point
    automatic,    ///< follows the belt
    waitTorque,   ///< the roll stands, and its drive holds it under power for a while
  };
  /// Returns true while the roll is in automatic mode. The search for the set-point belongs to this mode.
  [[nodiscard]] bool IsAutomatic() const {
    const auto now = state.GetState<State>();
    return now == State::enterAuto || now == State::waitAuto || now == State::automatic;
  }

  TWFstateList state;
  // These two controllers compute the roll's speed from the position of its dancer and the speed of the belt.
  TWFpid feedController;  ///< computed by the cycle alone, while the operator feeds the media
  TWFpid jobController;   ///< computed by job control alone, for the feeds of a job

  plat::Shared<std::int32_t> setPoint;  ///< where the dancer is to stand, in % of its way
  /// The motor's speed (rpm) and acceleration (rpm per second), which job control computes for each of its
  /// feeds. The speed is 0 while no job is at work.
  plat::Shared<std::int32_t> speed, acceleration;
  /// Asks the roll's task to turn the roll until the dancer stands at the set-point. The task clears this
  /// word when it has noted the request.
  TWFflag searchRequest;
};

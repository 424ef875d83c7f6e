#pragma once

#include <string>
#include <vector>

#include "simulation/machines/models.h"

/// Something that goes wrong on a working day.
struct Trouble {
  /// What it takes, once the cause is gone.
  enum class Cure {
    none,
    restart,         ///< of machine control
    restartWhenMet,  ///< the same; the cause stays until a job has run into it
    lateRestart      ///< the same, after the CAN master has missed a node by the computer's own clock
  };

  std::string cause;  ///< a line for the simulator
  std::string mend;   ///< the line that takes it back; empty for none
  Cure cure = Cure::none;
  std::vector<std::string> errors;  ///< parts of the boxes that it may bring up
};

[[nodiscard]] std::vector<Trouble> TroublesOf(sim::Family family);

#pragma once

#include <memory>
#include <vector>

#include "drivers/legacy/motion_sequence.h"

/// The parts of the driver that its sequences use. All of them must outlive the sequences.
struct MotionParts {
  LegacyUnit& unit;
  ParameterBlock& block1;                  ///< takes the values of a move, such as its speed
  Errand& encoderRead;                     ///< has the unit read its encoders
  const plat::Shared<bool>& checksXFault;  ///< true: X begins no move while a drive has a fault
};

/// Makes one sequence for each motion that the unit knows: homing, move and jog of X and Z, move and jog of
/// Y.
[[nodiscard]] std::vector<std::unique_ptr<MotionSequence>> MakeMotionSequences(const MotionParts& parts);

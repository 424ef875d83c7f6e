#pragma once

#include <memory>
#include <vector>

#include "drivers/legacy/motion_sequence.h"

/// What the sequences need of their driver beside the unit's image. All of it outlives them.
struct MotionParts {
  LegacyUnit& unit;
  ParameterBlock& block1;
  Errand& encoderRead;
  const plat::Shared<bool>& checksXFault;
};

/// Home, move and jog of X and Z, move and jog of Y.
[[nodiscard]] std::vector<std::unique_ptr<MotionSequence>> MakeMotionSequences(const MotionParts& parts);

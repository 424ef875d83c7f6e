/*
 * Defines the sets of warning bits that all threads share.
 */
#include "model/words/warnings.h"

// Constant initialisation readies these words before any global's constructor runs.
constinit plat::Shared<std::uint32_t> MachineWarnings;
constinit plat::Shared<std::uint32_t> BlockingWarnings;
constinit plat::Shared<std::uint32_t> IgnorableWarnings;
constinit plat::Shared<std::uint32_t> IgnoredWarnings;
constinit plat::Shared<std::uint32_t> MotionLockWarnings, PressureRollLockWarnings;

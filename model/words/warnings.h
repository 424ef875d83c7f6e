#pragma once

#include <cstdint>

#include "platform/threads/shared.h"

// What stands in the way of printing, or soon will: one bit for each, which the pages show in turn. Any
// thread.

enum MachineWarning : std::uint32_t {
  warningCarriageCover = 1U << 0,  ///< open: the carriage halts
  warningMediaCover = 1U << 1,     ///< open: the media halts
  warningFold = 1U << 2,
  warningExternalUnit = 1U << 3,  ///< it has stopped
  warningMediaEnd = 1U << 4,
  warningUnwinderFailure = 1U << 5,
  warningFeederNotReady = 1U << 6,
  warningUnwinderNotReady = 1U << 7,         ///< its direction is not learned
  warningBuiltinUnwinderNotReady = 1U << 8,  ///< the search for its direction runs or has failed
  warningWinderFailure = 1U << 9,
  warningWinderNotReady = 1U << 10,  ///< its direction is not learned
  warningWinderMaxDiameter = 1U << 11,
  warningMediaNearEnd = 1U << 12,
  warningGlueApplication = 1U << 13,
  warningDryerFailure = 1U << 14,
  warningDryerNotReady = 1U << 15,
  warningHeadsNotReady = 1U << 16,
  warningVacuumTrap = 1U << 18,    ///< ink in it
  warningDegasserTrap = 1U << 19,  ///< ink in it
  warningInkEmpty = 1U << 20,
  warningInkLow = 1U << 21,
  warningWiperWaterEmpty = 1U << 22,
  warningWasteTankFull = 1U << 23,
};

/// A roll that is to give media stands, and does not follow the belt.
inline constexpr std::uint32_t warningsOfUnwinding =
    warningFeederNotReady | warningUnwinderNotReady | warningBuiltinUnwinderNotReady;

/// Has several writers: change it only with SetMachineWarning.
extern plat::Shared<std::uint32_t> MachineWarnings;

/// Whether one of these stands.
[[nodiscard]] inline bool HasMachineWarning(std::uint32_t warnings) {
  return (MachineWarnings & warnings) != 0;
}
/// True when that changed it.
inline bool SetMachineWarning(MachineWarning warning, bool stands) {
  const std::uint32_t before =
      stands ? MachineWarnings.fetch_or(warning) : MachineWarnings.fetch_and(~warning);
  return ((before & warning) != 0) != stands;
}

// Masks of warnings, which machine control sets when it starts.
/// Those that keep the machine from printing.
extern plat::Shared<std::uint32_t> BlockingWarnings;
/// Those that an operator may choose to ignore. Each login on the panel sets them anew.
extern plat::Shared<std::uint32_t> IgnorableWarnings;
extern plat::Shared<std::uint32_t> IgnoredWarnings;
/// Those that lock the panel's motion controls, and its pressure-roll control.
extern plat::Shared<std::uint32_t> MotionLockWarnings, PressureRollLockWarnings;

#pragma once

#include <cstdint>

#include "platform/threads/shared.h"

// The machine's warnings: what keeps it from printing, or soon will. Each warning has a bit. When several
// warnings stand, the pages show one after the other. Any thread.

enum MachineWarning : std::uint32_t {
  warningCarriageCover = 1U << 0,  ///< a cover is open, so the carriage halts
  warningMediaCover = 1U << 1,     ///< a cover is open, so the media halts
  warningFold = 1U << 2,
  warningExternalUnit = 1U << 3,  ///< an external unit has stopped
  warningMediaEnd = 1U << 4,
  warningUnwinderFailure = 1U << 5,
  warningFeederNotReady = 1U << 6,           ///< the feeder is a unit outside the machine
  warningUnwinderNotReady = 1U << 7,         ///< the roll's direction is not known, or the roll is not ready
  warningBuiltinUnwinderNotReady = 1U << 8,  ///< the search for the roll's direction runs or has failed
  warningWinderFailure = 1U << 9,
  warningWinderNotReady = 1U << 10,  ///< the roll's direction is not known, or the roll is not ready
  warningWinderMaxDiameter = 1U << 11,
  warningMediaNearEnd = 1U << 12,
  warningGlueApplication = 1U << 13,  ///< see GlueApplicationMode
  warningDryerFailure = 1U << 14,
  warningDryerNotReady = 1U << 15,
  warningHeadsNotReady = 1U << 16,
  warningVacuumTrap = 1U << 18,    ///< there is ink in the trap
  warningDegasserTrap = 1U << 19,  ///< there is ink in the trap
  warningInkEmpty = 1U << 20,
  warningInkLow = 1U << 21,
  warningWiperWaterEmpty = 1U << 22,
  warningWasteTankFull = 1U << 23,
};

/// The warnings of a roll that is to give media, but stands and does not follow the belt.
inline constexpr std::uint32_t warningsOfUnwinding =
    warningFeederNotReady | warningUnwinderNotReady | warningBuiltinUnwinderNotReady;

/// The warnings that stand now. Several threads change single bits, so this word may be changed only by
/// SetMachineWarning.
extern plat::Shared<std::uint32_t> MachineWarnings;

/// Returns true when at least one of these warnings stands.
[[nodiscard]] inline bool HasMachineWarning(std::uint32_t warnings) {
  return (MachineWarnings & warnings) != 0;
}
/// Sets a warning, or clears it when `stands` is false. Returns true when that was a change.
inline bool SetMachineWarning(MachineWarning warning, bool stands) {
  const std::uint32_t before =
      stands ? MachineWarnings.fetch_or(warning) : MachineWarnings.fetch_and(~warning);
  return ((before & warning) != 0) != stands;
}

// Each of these words is a set of warnings, with the bits of MachineWarning. Machine control gives them their
// first values when it starts.
/// The warnings that keep the machine from printing.
extern plat::Shared<std::uint32_t> BlockingWarnings;
/// The warnings that the operator may choose to ignore. A login on the page for passwords sets them anew,
/// because they depend on who has logged in. A logout does not change them.
extern plat::Shared<std::uint32_t> IgnorableWarnings;
/// The warnings that the operator has chosen to ignore. They do not keep the machine from printing.
extern plat::Shared<std::uint32_t> IgnoredWarnings;
/// The warnings that lock the panel's controls for the media feed, and the control of the pressure roll.
extern plat::Shared<std::uint32_t> MotionLockWarnings, PressureRollLockWarnings;

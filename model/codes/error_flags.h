#pragma once

#include "frameworklib/core/errors.h"

/// What an error's flags mean to the application, besides errorContinueButton. Most offer a button in its
/// box.
enum ErrorFlag : unsigned {
  errorRestartButton = 0x2,  ///< this, reset and reinit restart machine control
  errorPowerOffButton = 0x4,
  errorIgnoreButton = 0x8,
  errorMaintenanceButton = 0x10,
  errorFiltered = 0x40,  ///< the machine only enters local mode
  errorRestartProgramButton = 0x80,
  errorResetButton = 0x100,
  errorReinitButton = 0x200,
  errorRecoveryButton = 0x400,  ///< a restart that brings the firmware of silent nodes back
};

/// The machine only enters local mode, and the operator may go on.
inline constexpr unsigned errorPauses = errorContinueButton | errorFiltered;
/// The operator can't go on: the box offers a restart of machine control, and maintenance.
inline constexpr unsigned errorNeedsRestart = errorRestartButton | errorMaintenanceButton;

/// The drives are powered down for it, and commands fail until its box is closed. Not so for a filtered
/// error, nor for those of the accounts, whose codes are negative.
[[nodiscard]] inline bool StopsMachine(const TWFerrorEvent& error) {
  return error.code >= 0 && (error.flags & errorFiltered) == 0;
}

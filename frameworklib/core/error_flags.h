#pragma once

#include "frameworklib/core/errors.h"

/// What an error's flags mean to whoever receives it, besides errorContinueButton. Most offer a button in its
/// box.
enum ErrorFlag : unsigned {
  errorRetryButton = 0x1,
  errorRestartButton = 0x2,  ///< restarts machine control, as do reset and reinit
  errorPowerOffButton = 0x4,
  errorIgnoreButton = 0x8,
  errorMaintenanceButton = 0x10,
  errorFiltered = 0x40,  ///< the machine only enters local mode
  errorRestartProgramButton = 0x80,
  errorResetButton = 0x100,
  errorReinitButton = 0x200,
  errorRecoveryButton = 0x400,  ///< a restart that brings the firmware of silent nodes back
  errorNotice = 0x800,          ///< only told: the machine goes on
};

/// The machine only enters local mode, and the operator may go on.
inline constexpr unsigned errorPauses = errorContinueButton | errorFiltered;
// The operator can't go on: the box offers maintenance, and a restart of machine control or of the program.
inline constexpr unsigned errorNeedsRestart = errorRestartButton | errorMaintenanceButton;
inline constexpr unsigned errorNeedsNewRun = errorRestartProgramButton | errorMaintenanceButton;

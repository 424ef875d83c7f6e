#pragma once

#include "frameworklib/core/errors.h"

/// Bits of an error's flags. Two more, errorContinueButton and errorHexSubCodes, are in errors.h. Most of
/// them give the error's box a button. Buttons for which the same effect stands below differ only in their
/// captions.
enum ErrorFlag : unsigned {
  errorRetryButton = 0x1,            ///< only closes the box
  errorRestartButton = 0x2,          ///< restarts machine control
  errorPowerOffButton = 0x4,         ///< switches the machine off
  errorIgnoreButton = 0x8,           ///< only closes the box
  errorMaintenanceButton = 0x10,     ///< enters maintenance
  errorFiltered = 0x40,              ///< no button: the machine does not stop, but enters local mode
  errorRestartProgramButton = 0x80,  ///< restarts the program
  errorResetButton = 0x100,          ///< restarts machine control
  errorReinitButton = 0x200,         ///< restarts machine control
  /// Restarts machine control, which then tries to renew the firmware of a node that does not answer.
  errorRecoveryButton = 0x400,
  errorNotice = 0x800,  ///< no button: the machine goes on, and the operator is only told
};

/// Flags of an error after which the operator may go on at once. The machine does not stop, but enters local
/// mode.
inline constexpr unsigned errorPauses = errorContinueButton | errorFiltered;
// Flags of errors after which the operator can't go on. The box offers maintenance and a restart. With
// errorNeedsRestart that is a restart of machine control, and with errorNeedsNewRun one of the whole program.
inline constexpr unsigned errorNeedsRestart = errorRestartButton | errorMaintenanceButton;
inline constexpr unsigned errorNeedsNewRun = errorRestartProgramButton | errorMaintenanceButton;

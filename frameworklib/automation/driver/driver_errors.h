#pragma once

#include <span>
#include <string_view>

/// The errors of drivers and their axes. For `errorDriver` each driver has texts of its own. Each of the
/// other errors has the same text for all drivers.
enum TWFdriverError {
  errorDriver = 500,  ///< its sub-code is one of the driver's own table
  errorJogNotStarted = 501,
  errorHomeNotStarted = 502,
  errorMoveNotStarted = 503,
  errorTorqueNotStarted = 504,
  errorJogTimeout = 505,
  errorHomeTimeout = 506,
  errorMoveTimeout = 507,
  errorTorqueTimeout = 508,
  errorFollowing = 509,  ///< the motor has fallen too far behind its set-point
  /// A move was asked of an axis that is not homed, or a homing has ended without a reference.
  errorHomeNotExecuted = 510,
  errorPositionOutOfRange = 511,
  errorDriverHalted = 512,
  errorDriverFault = 513,
  errorLimitSwitch = 514,    ///< its sub-code is a TWFlimitSide, or 0
  errorSoftwareLimit = 515,  ///< its sub-code is a TWFlimitSide
  errorAxisParameter = 516,
  errorStoWhilePowered = 517,  ///< "safe torque off": safety inputs have cut the torque
  errorResetEncoderTimeout = 518,
};

/// Says at which end of its way an axis has reached a limit.
enum TWFlimitSide { limitMinimum = 1, limitMaximum = 2 };

/// One of a driver's own errors, as a sub-code of `errorDriver`. The flags are of ErrorFlag.
struct TWFerrorRow {
  int subCode = 0;
  std::string_view text;
  unsigned flags = 0;
};

/// Returns the text that the table has for the sub-code, as a status shows it: without the "$u|" at its
/// beginning, which stands for the driver's name. Returns an empty text when the table lacks the sub-code.
[[nodiscard]] std::string_view TWFdrv_TableText(std::span<const TWFerrorRow> table, int subCode);

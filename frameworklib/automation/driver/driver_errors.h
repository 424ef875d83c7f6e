#pragma once

#include <span>
#include <string_view>

/// The errors of drivers and their axes. All but the first have one text for every driver.
enum TWFdriverError {
  errorDriver = 500,  ///< with a sub-code of the driver's own table
  errorJogNotStarted = 501,
  errorHomeNotStarted = 502,
  errorMoveNotStarted = 503,
  errorTorqueNotStarted = 504,
  errorJogTimeout = 505,
  errorHomeTimeout = 506,
  errorMoveTimeout = 507,
  errorTorqueTimeout = 508,
  errorFollowing = 509,
  errorHomeNotExecuted = 510,
  errorPositionOutOfRange = 511,
  errorDriverHalted = 512,
  errorDriverFault = 513,
  errorLimitSwitch = 514,    ///< with a TWFlimitSide, or without
  errorSoftwareLimit = 515,  ///< with a TWFlimitSide
  errorAxisParameter = 516,
  errorStoWhilePowered = 517,
  errorResetEncoderTimeout = 518,
};

enum TWFlimitSide { limitMinimum = 1, limitMaximum = 2 };

/// A row of a driver's table of errors.
struct TWFerrorRow {
  int subCode = 0;
  std::string_view text;
  unsigned flags = 0;
};

/// The text of a sub-code without the "$u|" in front of it, as a status shows it. Empty when there is none.
[[nodiscard]] std::string_view TWFdrv_TableText(std::span<const TWFerrorRow> table, int subCode);

#pragma once

/// The errors that machine control raises. Those of the buses and the drivers stand with the automation.
enum MachineError : int {
  errorCappingNotOpen = 24,  ///< for a move of the carriage by the legacy motion unit
  errorCappingMotion = 42,

  // Interlocks of the commands, and homing.
  errorWiperPositionUnknown = 50,
  errorCappingWhileCarriageMoves = 51,
  errorCappingAtWrongPosition = 52,
  errorXMotorCalibration = 53,
  errorHomingAbortedByFold = 54,
  errorWiperEngaged = 55,
  errorWiperBlockedByCarriage = 56,
  errorCappingBlockedByWiper = 57,
  errorCarriageBlockedByBelt = 58,
  errorLoweringBlockedByWiper = 59,
  errorLoweringBlockedByBelt = 60,
  errorZNotReadyAtHoming = 76,
  errorXBlockedByZNotReady = 77,  ///< its first sub-code is 0, or the SwitchedOffZ that homing has found

  // Units; a comment names what the first sub-code is.
  errorPmu = 61,           ///< PmuError
  errorIss = 62,           ///< IssError
  errorDryer = 63,         ///< DryerError
  errorCarriageUnit = 64,  ///< CarriageUnitError
  errorPhases = 65,
  errorUnwinder = 66,  ///< RollError
  errorWinder = 67,    ///< RollError
  errorIrLamps = 68,   ///< IrLampsError
  errorFeeder = 69,    ///< RollError
  errorHeadsPower = 70,
  errorFold = 71,              ///< FoldError
  errorSafetyController = 72,  ///< SafetyError
  errorBeltHeater = 73,        ///< BeltHeaterError
  errorYMotorCooler = 74,
  errorZDurability = 75,  ///< ZTestError
  errorRestoreInkPressure = 78,
  errorUnwinderDirection = 79,

  errorSafetyControllerVersion = 206,  ///< the start-up page raises it
};

/// The device that moves the carriage's height, and is switched off.
enum SwitchedOffZ : int { xWithoutCarriageBoard = 1, xWithoutZDrive = 2 };

enum PmuError : int {
  pmuTankNotLoaded = 1,  ///< the second sub-code is a PmuTank
  pmuNegativeCycleTimeout = 4,
  pmuPositiveCycleTimeout = 5,
  pmuNegativePressureLost = 6,
  pmuFeedbackSensor = 7,
  pmuBoardFailure = 8,
  pmuDegasserTrap = 9,
  pmuExternalAirMissing = 10,
};
enum PmuTank : int { pmuPositiveTank = 1, pmuNegativeTank = 2 };

enum IssError : int {
  issInkLoadingFailure = 51,  ///< the second sub-code is the pump's number
};

enum DryerError : int {
  dryerThermalProtection = 1,
  dryerFanThermalProtection = 2,
  dryerHeaterThermalProtection = 3,
  dryerTemperatureSensor = 4,
};

enum CarriageUnitError : int {
  carriageTankOverfull = 31,  ///< the second sub-code is the pump's number
  carriageInkInDegasserTrap = 32,
  carriageInkInVacuumTrap = 33,
  carriageInkEmptyInRecirculation = 34,
};

enum RollError : int {
  rollUpperLimit = 1,
  rollSetpointSearchTimeout = 2,
  rollLowerLimit = 3,  ///< of the feeder
};

enum IrLampsError : int { irLampsNotReady = 1 };

enum FoldError : int { foldOnCarriage = 1, foldOnBelt = 2 };

enum SafetyError : int {
  safetyMotionStopped = 0,
  safetyInput = 1,  ///< the second sub-code is the input's number
  safetyDryerFailure = 2,
  safetyUnwinderFailure = 4,
  safetyWinderFailure = 5,
};

enum BeltHeaterError : int { beltHeaterThermal = 1, beltHeaterPad = 2, beltHeaterFans = 3 };

enum ZTestError : int { zTestTimeout = 1 };

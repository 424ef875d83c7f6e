#pragma once

/// The errors that machine control raises. An error can have two sub-codes, which tell its cause. The errors
/// of the buses and the drivers are defined in `frameworklib/automation/`.
enum MachineError : int {
  /// Raised when the legacy motion unit is to move the carriage while the capping is not open.
  errorCappingNotOpen = 24,
  errorCappingMotion = 42,

  // These errors refuse a command that would do damage, or end a homing.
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
  /// The carriage can't move because the drive of the heads' height is not ready. The first sub-code is a
  /// SwitchedOffZ when a homing has found that this drive, or the board that runs it, is switched off in the
  /// settings. Otherwise it is 0.
  errorXBlockedByZNotReady = 77,

  // The errors of the machine's units. A comment beside an error names the type of its first sub-code.
  errorPmu = 61,           ///< PmuError
  errorIss = 62,           ///< IssError
  errorDryer = 63,         ///< DryerError
  errorCarriageUnit = 64,  ///< CarriageUnitError
  errorPhases = 65,        ///< the phases of the power supply are out of sequence
  errorUnwinder = 66,      ///< RollError
  errorWinder = 67,        ///< RollError
  errorIrLamps = 68,       ///< IrLampsError
  errorFeeder = 69,        ///< RollError
  errorHeadsPower = 70,
  errorFold = 71,              ///< FoldError
  errorSafetyController = 72,  ///< SafetyError
  errorBeltHeater = 73,        ///< BeltHeaterError
  errorYMotorCooler = 74,
  errorZDurability = 75,  ///< ZTestError
  errorRestoreInkPressure = 78,
  errorUnwinderDirection = 79,

  /// Raised when the start-up page does not know the version that the safety controller tells.
  errorSafetyControllerVersion = 206,
};

/// The device that moves the heads up and down, when it is switched off in the settings. Which device that is
/// depends on the machine's family.
enum SwitchedOffZ : int { xWithoutCarriageBoard = 1, xWithoutZDrive = 2 };

/// What is wrong with the pressure unit (PMU).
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
/// The pressure unit's two tanks: one for compressed air, and one for vacuum.
enum PmuTank : int { pmuPositiveTank = 1, pmuNegativeTank = 2 };

/// What is wrong with the supply of the carriage's tanks (ISS). Each tank has a pump that refills it.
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

/// What is wrong with an unwinder, a winder or the feeder. The limits are those of the roll's dancer.
enum RollError : int {
  rollUpperLimit = 1,
  rollSetpointSearchTimeout = 2,
  rollLowerLimit = 3,  ///< only for the feeder
};

enum IrLampsError : int { irLampsNotReady = 1 };

/// Where a sensor has found a fold.
enum FoldError : int { foldOnCarriage = 1, foldOnBelt = 2 };

/// What the safety controller has reported. From 2 on these are the numbers under which the controller knows
/// the external units, such as the dryer.
enum SafetyError : int {
  safetyMotionStopped = 0,
  safetyInput = 1,  ///< the second sub-code is the input's number
  safetyDryerFailure = 2,
  safetyUnwinderFailure = 4,
  safetyWinderFailure = 5,
};

enum BeltHeaterError : int { beltHeaterThermal = 1, beltHeaterPad = 2, beltHeaterFans = 3 };

enum ZTestError : int { zTestTimeout = 1 };

#pragma once

#include <concepts>

// By these codes pages, jobs and browsers read and switch the machine, without knowing which driver serves a
// signal. X is the carriage, Y the belt and Z the height of the heads. Positions are in encoder counts. A
// code "of each ink" is the first of eight consecutive numbers, one for each ink. ForInk returns that of one
// ink.

/// What CTRL_GetStatus can be asked for. The answer is a flag, unless the code's name or comment says
/// otherwise. "Fresh" in a name means that the encoders are read anew for the answer.
enum class StatusCode : int {
  emergency = 1,
  legacyErrorReset = 2,  ///< a legacy unit is resetting its errors
  printingOn = 3,

  yPosition = 5,  ///< read anew from the encoder
  yReady = 6,
  yPower = 8,
  yKeepPosition = 9,

  zPosition = 10,  ///< read anew from the encoder
  zReady = 11,
  zHomeSwitch = 12,
  zLowerLimit = 13,
  zUpperLimit = 14,
  zReferenced = 15,
  zPower = 17,
  zBrakeReleased = 18,

  xPosition = 19,  ///< read anew from the encoder
  xReady = 20,
  xFault = 21,
  xHomeSwitch = 22,
  xNegativeLimit = 23,
  xPositiveLimit = 24,
  xReferenced = 25,
  xPower = 27,
  xKeepPosition = 28,

  pathFreeOfWiper = 30,
  wiperReady = 31,
  wiperReferenced = 32,
  cappingClosedFresh = 33,
  cappingOpenFresh = 34,
  cappingOpen = 35,
  cappingClosed = 36,
  legacyWiperAtStart = 37,
  legacyWiperAtEnd = 38,
  wiperAtHome = 39,
  cappingUpSensor = 40,
  waterTankLow = 41,
  wasteTankFull = 42,
  waterPump = 43,
  cappingUnlock = 44,  ///< the lock of a legacy capping is released
  cappingPump = 45,    ///< of each ink

  // The rolls. The feeder is a roller between the belt and the winder of a big roll. On a machine with a
  // front winder only one of the two winders works at a time.
  winderPosition = 53,
  winderReady = 54,
  unwinderPosition = 55,
  unwinderReady = 56,
  feederPosition = 57,
  feederReady = 58,
  frontWinderPosition = 59,
  frontWinderReady = 60,

  carriageHalt = 61,   ///< a cover of the carriage is open
  externalStop = 62,   ///< an external unit stops the machine
  thermalSwitch = 63,  ///< something is too hot, on the VX3 the dryer
  dryerFanThermalSwitch = 64,
  dryerHeaterThermalSwitch = 65,
  safetyDevicesOff = 66,
  mediaFeeding = 67,  ///< a FeedDirection
  headsPower = 68,
  vacuum = 69,
  widener = 70,     ///< the unit that spreads the media
  extraction = 71,  ///< the extraction roll, which a legacy motion unit drives
  dryer = 72,
  beltHeater = 73,
  irLampsOk = 75,

  // Two sensors look for folds. The one called "pause" only pauses the job, and the one called "abort" also
  // stops the carriage. A latch tells that its sensor sees a fold, and a value is what the sensor measures.
  foldDetected = 83,
  foldAbortLatch = 84,
  foldAbortValue = 85,
  foldPauseLatch = 86,
  foldPauseValue = 87,

  movingRollPosition = 88,  ///< the S axis; read anew from the encoder
  movingRollReferenced = 89,
  movingRollReady = 90,
  movingRollHomeSwitch = 91,
  mediaPresent = 92,
  extractionSensor = 93,  ///< an input of the extraction roll, which is only shown
  extractionStop = 94,    ///< an input of the extraction roll, which is only shown
  rollUp = 95,            ///< the pressure roll is up; only the VXK family tells this
  rollDown = 96,          ///< the pressure roll is down
  mediaHalt = 97,         ///< a cover of the media is open

  inkVacuumByPump = 98,         ///< the ink's vacuum comes from the pump, and not from a Venturi nozzle
  inkValveB = 99,               ///< of each ink: the valve at the outlet of its heads
  positivePressureValve = 107,  ///< of each ink
  inkValveA = 115,              ///< of each ink: the valve at the inlet of its heads
  negativePressureValve = 123,  ///< of each ink
  atmosphericValve = 131,       ///< of each ink
  inkDisabled = 139,            ///< of each ink
  inkPumpActive = 147,          ///< of each ink
  mainTankReserve = 163,        ///< of each ink

  winderDancerLimit = 171,    ///< the dancer is at its limit, as it is while the media is tight
  unwinderDancerLimit = 172,  ///< the dancer is at its limit, as it is while the media is tight
  pressureRollButton = 184,
  mediaForwardButton = 185,
  speedMinusButton = 186,
  speedPlusButton = 187,
  pauseButton = 188,
  /// The carriage's speed, in encoder counts per second. CTRL_GetStatus asks the legacy motion unit for this
  /// speed, and waits for the unit's answer.
  measuredXSpeed = 189,
};

/// What CTRL_SetOutput can switch. When the state of an output can also be read, its status code has the same
/// number.
enum class OutputCode : int {
  emergency = 1,          ///< writes the word that tells the program of an emergency
  printingOn = 3,         ///< tells the machine's units and other programs that the machine prints
  resetLegacyDrives = 4,  ///< takes 500 ms

  yResetFault = 7,
  yPower = 8,
  /// Gives the belt's motor power and has it hold its position, or ends both. In either case the motion
  /// parameters are applied first. Among them are the torques with which a legacy motion unit holds the belt.
  yKeepPosition = 9,
  zResetFault = 16,
  zPower = 17,
  zBrakeRelease = 18,
  xResetFault = 26,
  xPower = 27,
  xKeepPosition = 28,  ///< also switches xPower

  wiperWater = 43,  ///< a WiperWater
  cappingUnlock = 44,
  cappingPump = 45,  ///< of each ink

  carriageHalt = 61,  ///< writes the word that tells the program of an open cover of the carriage
  headsPower = 68,    ///< switching off takes 2500 ms
  vacuum = 69,
  widener = 70,
  extraction = 71,
  dryer = 72,
  beltHeater = 73,
  irLamps = 74,
  redLamp = 76,
  yellowLamp = 77,
  mediaMovingLamp = 79,
  beeper = 80,
  beeperOnTime = 81,   ///< ms
  beeperOffTime = 82,  ///< ms

  inkVacuumByPump = 98,
  inkValveB = 99,  ///< of each ink: the valve at the outlet of its heads
  /// The codes 107 to 114 switch the positive pressure valves of the eight inks. When the positive, the
  /// negative or the atmospheric pressure valve of an ink opens, the other two close.
  positivePressureValve = 107,
  inkValveA = 115,              ///< of each ink: the valve at the inlet of its heads
  negativePressureValve = 123,  ///< of each ink
  atmosphericValve = 131,       ///< of each ink
  inkDisabled = 139,            ///< of each ink
  inkPumpActive = 147,          ///< of each ink
  mainTankPresent = 155,        ///< of each ink
};

/// The values of OutputCode::wiperWater.
enum WiperWater : int {
  wiperWaterOff = 0,
  wiperWaterOnceADay = 1,  ///< switches the water on, unless that has been done in the last 24 hours
  wiperWaterNow = 2,
};

/// Returns the code for one ink channel, 0 to 7: `ForInk(OutputCode::inkValveA, channel)`.
template <class Code>
requires std::same_as<Code, StatusCode> || std::same_as<Code, OutputCode>
[[nodiscard]] constexpr Code ForInk(Code first, int channel) {
  return static_cast<Code>(static_cast<int>(first) + channel);
}

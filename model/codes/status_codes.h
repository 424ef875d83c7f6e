#pragma once

#include <concepts>

// The numbers by which pages, jobs and browsers read and switch the machine, without knowing which driver
// serves a signal. X is the carriage, Y the belt, Z the carriage's height; positions are encoder counts.
// A code "of each ink" is the first of eight: see ForInk.

/// A flag, unless its name or comment says otherwise. "Fresh" reads the encoders first.
enum class StatusCode : int {
  emergency = 1,
  legacyErrorReset = 2,  ///< a legacy unit is resetting its errors
  printingOn = 3,

  yPosition = 5,  ///< fresh
  yReady = 6,
  yPower = 8,
  yKeepPosition = 9,

  zPosition = 10,  ///< fresh
  zReady = 11,
  zHomeSwitch = 12,
  zLowerLimit = 13,
  zUpperLimit = 14,
  zReferenced = 15,
  zPower = 17,
  zBrakeReleased = 18,

  xPosition = 19,  ///< fresh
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
  cappingUnlock = 44,
  cappingPump = 45,  ///< of each ink

  winderPosition = 53,
  winderReady = 54,
  unwinderPosition = 55,
  unwinderReady = 56,
  feederPosition = 57,
  feederReady = 58,
  frontWinderPosition = 59,
  frontWinderReady = 60,

  carriageHalt = 61,  ///< a cover of the carriage is open
  externalStop = 62,
  thermalSwitch = 63,
  dryerFanThermalSwitch = 64,
  dryerHeaterThermalSwitch = 65,
  safetyDevicesOff = 66,
  mediaFeeding = 67,  ///< a FeedDirection
  headsPower = 68,
  vacuum = 69,
  widener = 70,
  extraction = 71,
  dryer = 72,
  beltHeater = 73,
  irLampsOk = 75,

  foldDetected = 83,
  foldAbortLatch = 84,
  foldAbortValue = 85,
  foldPauseLatch = 86,
  foldPauseValue = 87,

  movingRollPosition = 88,  ///< the S axis; fresh
  movingRollReferenced = 89,
  movingRollReady = 90,
  movingRollHomeSwitch = 91,
  mediaPresent = 92,
  extractionSensor = 93,
  extractionStop = 94,
  rollUp = 95,
  rollDown = 96,
  mediaHalt = 97,  ///< a cover of the media is open

  inkSupplyPrinting = 98,
  inkValveB = 99,               ///< of each ink: its outlet
  positivePressureValve = 107,  ///< of each ink
  inkValveA = 115,              ///< of each ink: its inlet
  negativePressureValve = 123,  ///< of each ink
  atmosphericValve = 131,       ///< of each ink
  inkDisabled = 139,            ///< of each ink
  inkPumpActive = 147,          ///< of each ink
  mainTankReserve = 163,        ///< of each ink

  winderDancerLimit = 171,    ///< its switch is off
  unwinderDancerLimit = 172,  ///< its switch is on
  pressureRollButton = 184,
  mediaForwardButton = 185,
  speedMinusButton = 186,
  speedPlusButton = 187,
  pauseButton = 188,
  measuredXSpeed = 189,  ///< asks the legacy motion unit, and waits for it
};

/// Where an output can be read back, its status code has the same number.
enum class OutputCode : int {
  emergency = 1,
  printingOn = 3,
  resetLegacyDrives = 4,  ///< takes 500 ms

  yResetFault = 7,
  yPower = 8,
  yKeepPosition = 9,  ///< switches yPower too; applies the motion parameters first
  zResetFault = 16,
  zPower = 17,
  zBrakeRelease = 18,
  xResetFault = 26,
  xPower = 27,
  xKeepPosition = 28,  ///< switches xPower too

  wiperWater = 43,  ///< a WiperWater
  cappingUnlock = 44,
  cappingPump = 45,  ///< of each ink

  carriageHalt = 61,
  headsPower = 68,  ///< switching off takes 2500 ms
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

  inkSupplyPrinting = 98,
  inkValveB = 99,               ///< of each ink: its outlet
  positivePressureValve = 107,  ///< of each ink; opening one of the three pressure valves closes the others
  inkValveA = 115,              ///< of each ink: its inlet
  negativePressureValve = 123,  ///< of each ink
  atmosphericValve = 131,       ///< of each ink
  inkDisabled = 139,            ///< of each ink
  inkPumpActive = 147,          ///< of each ink
  mainTankPresent = 155,        ///< of each ink
};

enum WiperWater : int { wiperWaterOff = 0, wiperWaterOnceADay = 1, wiperWaterNow = 2 };

/// The code for one ink channel, 0 to 7: `ForInk(OutputCode::inkValveA, channel)`.
template <class Code>
requires std::same_as<Code, StatusCode> || std::same_as<Code, OutputCode>
[[nodiscard]] constexpr Code ForInk(Code first, int channel) {
  return static_cast<Code>(static_cast<int>(first) + channel);
}

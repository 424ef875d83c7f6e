#pragma once

#include <span>

#include "drivers/io_rows.h"
#include "drivers/legacy/parameter_block.h"

/// Where things lie in the motion unit's images (see process_image.h) and parameter blocks.
namespace motion_unit {

enum Axis { axisX = 0, axisY = 1, axisZ = 2, axisS = 3, axisWiper = 4 };

/// In ms: until the unit has answered a command, and until a motion has ended.
inline constexpr int startTimeout = 1600, endTimeout = 90'000;

namespace status {
enum Bit {
  drivesFault = 2,
  externalStop = 3,
  safetyDevicesOff = 4,
  fabricPresent = 5,
  foldDetected = 6,
  rearDoorOpen = 7,
  zRefDone = 8,
  xRefDone = 9,
  frontDoorOpen = 10,  ///< inverted: set while the door is closed
  rearPause = 11,
  pressureRollDown = 12,
  emergency = 13,
  encoderReady = 14,
  beltReverseButton = 15,
  beltForwardButton = 16,
  pressureRollButton = 17,
  zHoming = 18,
  zJogging = 19,
  zMoving = 20,
  cappingDown = 21,
  cappingUp = 22,
  yJogging = 23,
  xJogging = 24,
  executing = 27,  ///< the homing of X, or the wiper
  yMoving = 28,
  xMoving = 29,
  cappingUpSensor = 39,
  xHomeSensor = 40,
  zHomeSensor = 41,
  zMinLimit = 42,
  zMaxLimit = 43,
  speedMinusButton = 44,
  speedPlusButton = 46,
  xMinLimit = 48,
  xMaxLimit = 49,
  extractionSensor = 50,
  thermalSwitch = 51,
  extractionStop = 52,
  foldAbort = 53,
  foldPause = 54,
  wiperAtEnd = 55,
  wiperAtHome = 56,
  warningFlag = 57,  ///< with "Error flag": motions go on
  wiperIsDown = 59,
};
enum Word { lastError = 12, foldAbortSensor = 14, foldPauseSensor = 15 };
enum Dword { encoderX = 2, encoderY = 3, encoderS = 4, encoderZ = 5 };
}  // namespace status

namespace command {
enum Bit {
  none = -1,  ///< beyond the image
  zHome = 0,
  zJogReverse = 1,
  zJogForward = 2,
  zEnable = 3,
  cappingEnable = 4,
  cappingPosition = 5,  ///< 1: open
  xHighSpeed = 6,       ///< picks the speed toward smaller positions
  widener = 7,
  dryer = 9,
  beltHeater = 10,
  extraction = 11,
  washer = 12,
  pressureRoll = 13,
  xJogReverse = 14,
  xJogForward = 15,
  yJogSlower = 17,
  yJogFaster = 18,
  yKeepPosition = 19,
  yEnable = 20,
  xEnable = 21,
  wiperJog = 22,
  encoderRequest = 23,
  yRelativeMove = 24,
  yAbsoluteMove = 25,
  xRelativeMove = 26,
  xAbsoluteMove = 27,
  xHome = 29,
  yJogReverse = 30,
  yJogForward = 31,
  pressureRollHeater = 32,
  wiperWater = 36,
  wiperToDown = 37,
  wiperToEnd = 38,
  wiperToHome = 39,
  pressureRollForward = 43,
  washerWater1 = 44,
  sHome = 45,
  resetDrivers = 47,
  stopBrush = 48,
  printing = 49,
  headsPower = 51,
  paperVacuum = 52,
  pressureRollMove = 54,
  beeper = 55,
  redLamp = 56,
  yellowLamp = 57,
  washerWater2 = 58,
  antifoam = 59,
  cappingUnlock = 60,
  wiperCycle = 61,
  zAbsoluteMove = 63,
  exhauster = 151,
  dischargeBars = 152,
  xKeepPosition = 153,
  xFaultCheck = 154,
  staticBars = 155,
};
enum Dword { xTarget = 2, yTarget = 3 };
}  // namespace command

namespace block1 {
inline constexpr BlockField foldPauseThreshold{0, 2}, foldAbortThreshold{2, 2};
inline constexpr BlockField staticBarsTimeout{4, 1}, staticBarsPower{5, 1};
inline constexpr BlockField zWipingTolerance{6, 1}, washerWaterFlow{7, 1};
inline constexpr BlockField zTarget{16, 4}, yAnticipation{20, 4}, xAnticipation{24, 4};
inline constexpr BlockField xMaximum{28, 4}, xMinimum{32, 4}, extractionFactor{36, 4};
inline constexpr BlockField xApproach{40, 2}, yApproach{42, 2}, xDeceleration{44, 2}, yDeceleration{46, 2};
inline constexpr BlockField xSpeedUpward{48, 2}, ySpeed{50, 2}, yKeepSecond{52, 2}, yKeepFirst{54, 2};
inline constexpr BlockField xJogSpeed{56, 2}, yJogSpeed{58, 2}, xAcceleration{60, 2}, yAcceleration{62, 2};
inline constexpr BlockField xHomeSpeed2{64, 2}, xHomeSpeed1{66, 2}, xSpeedDownward{68, 2};
inline constexpr BlockField pressureRollTimeout{70, 2}, dryerStopDelay{74, 2};
inline constexpr BlockField xMinThreshold{77, 1}, yMinThreshold{78, 1}, heaterPower{80, 1}, dryerPower{81, 1};
inline constexpr BlockField unwinderSpeed{82, 1}, winderSpeed{83, 1}, foldSensitivity{84, 1},
    extraction{85, 1};
}  // namespace block1

/// The parameters of the moving roll.
namespace block2 {
inline constexpr BlockField maxRange{4, 4}, minRange{8, 4}, stopMargin{12, 4}, startMargin{16, 4};
inline constexpr BlockField speedFactor{20, 4}, returnSpeed{24, 4}, slowSpeed{28, 4};
inline constexpr BlockField returnSpeedInc{40, 2}, returnSpeedDec{42, 2}, pendulumSpeed{44, 2};
inline constexpr BlockField number{99, 1};  ///< from 0: the unit tells the blocks apart by it
}  // namespace block2

/// What the unit takes for an acceleration or a deceleration; without one the gentlest ramp.
[[nodiscard]] int Ramp(std::int32_t acceleration);

[[nodiscard]] std::span<const io::Row> IoRows();

}  // namespace motion_unit

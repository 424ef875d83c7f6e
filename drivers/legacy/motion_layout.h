#pragma once

#include <span>

#include "drivers/io_rows.h"
#include "drivers/legacy/parameter_block.h"

/// The layout of what the motion unit exchanges with the program: its process data and its parameter blocks.
/// Bits, words and double words are numbered from 0 through all process-data objects of one direction, as in
/// process_image.h.
namespace motion_unit {

/// The axes of the driver: the carriage, the belt, the height of the heads, the moving roll and the wiper.
enum Axis { axisX = 0, axisY = 1, axisZ = 2, axisS = 3, axisWiper = 4 };

/// The time in ms that the unit has to answer a command, and the time for a motion to end.
inline constexpr int startTimeout = 1600, endTimeout = 90'000;

/// The process data that the motion unit sends.
namespace status {
/// Each bit is set as long as the machine is as the bit's name says, unless the bit's comment says otherwise.
enum Bit {
  drivesFault = 2,
  /// A unit outside the machine runs. With "Options.ExternalUnitCheck" a job pauses while the unit stands.
  externalUnitRuns = 3,
  safetyDevicesOff = 4,
  fabricPresent = 5,  ///< there is media in the machine
  foldDetected = 6,
  rearDoorOpen = 7,
  zRefDone = 8,  ///< the height of the heads is homed
  xRefDone = 9,  ///< the carriage is homed
  frontDoorClosed = 10,
  rearPause = 11,  ///< the button "pause" at the rear is pressed
  pressureRollDown = 12,
  emergency = 13,
  encoderReady = 14,  ///< the answer to `encoderRequest`: the unit has read its encoders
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
  executing = 27,  ///< a homing of the carriage or a motion of the wiper is under way
  yMoving = 28,
  xMoving = 29,
  cappingUpSensor = 39,  ///< is shown on the pages for diagnostics
  xHomeSensor = 40,
  zHomeSensor = 41,
  zMinLimit = 42,
  zMaxLimit = 43,
  speedMinusButton = 44,  ///< the key for a slower belt
  speedPlusButton = 46,   ///< the key for a faster belt
  xMinLimit = 48,
  xMaxLimit = 49,
  extractionSensor = 50,
  thermalSwitch = 51,  ///< something is too hot
  extractionStop = 52,
  // Two sensors on the carriage look for folds in the media. A fold at the sensor "pause" only pauses the
  // job, and one at the sensor "abort" also stops the carriage.
  foldAbort = 53,
  foldPause = 54,
  wiperAtEnd = 55,
  wiperAtHome = 56,
  warningFlag = 57,  ///< the unit's error is only a warning, so moves of X and Y go on
  wiperIsDown = 59,
};
/// The unit's code for its last error, and the raw values of the two fold sensors.
enum Word { lastError = 12, foldAbortSensor = 14, foldPauseSensor = 15 };
/// The positions of the axes, in encoder counts.
enum Dword { encoderX = 2, encoderY = 3, encoderS = 4, encoderZ = 5 };
}  // namespace status

/// The process data that the motion unit gets.
namespace command {
/// A homing and a move begin when their bit is set. The bit stays set until the unit shows the motion. The
/// bit of a jog stays set for as long as the jog is to last.
enum Bit {
  none = -1,  ///< stands for a command that the unit does not have, and is written nowhere
  zHome = 0,
  zJogReverse = 1,
  zJogForward = 2,
  zEnable = 3,
  cappingEnable = 4,
  cappingPosition = 5,  ///< set to open the capping
  /// While this bit is set, a move of the carriage takes `xReverseSpeed` of parameter block 1. Otherwise the
  /// move takes `xForwardSpeed`.
  xUsesReverseSpeed = 6,
  widener = 7,
  dryer = 9,
  beltHeater = 10,
  extraction = 11,
  washer = 12,
  pressureRoll = 13,  ///< lowers the pressure roll onto the media
  xJogReverse = 14,
  xJogForward = 15,
  yJogSlower = 17,
  yJogFaster = 18,
  yKeepPosition = 19,
  yEnable = 20,
  xEnable = 21,
  wiperJog = 22,
  encoderRequest = 23,  ///< has the unit read its encoders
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
  pressureRollPendulum = 43,  ///< the moving roll swings to and fro, and does not follow the belt
  washerWater1 = 44,
  sHome = 45,         ///< homes the moving roll
  resetDrivers = 47,  ///< resets the drives of the axes
  stopBrush = 48,
  printing = 49,
  headsPower = 51,
  paperVacuum = 52,
  pressureRollMove = 54,  ///< the moving roll may move
  beeper = 55,
  redLamp = 56,
  yellowLamp = 57,
  washerWater2 = 58,
  antifoam = 59,
  cappingUnlock = 60,
  wiperCycle = 61,  ///< has the unit carry out a whole wiping by itself
  zAbsoluteMove = 63,
  exhauster = 151,
  dischargeBars = 152,
  xKeepPosition = 153,
  xFaultCheck = 154,  ///< the carriage must not begin a move while a drive has a fault
  staticBars = 155,
};
/// Where the next move of the carriage or the belt goes, in encoder counts.
enum Dword { xTarget = 2, yTarget = 3 };
}  // namespace command

/// Parameter block 1: the settings of the axes and of the units around the belt. The two numbers of a field
/// are the place of its first byte in the block, and its length in bytes. Speeds, approaches, thresholds and
/// torques are in levels, the unit's own measure. Only the unit knows what it does with an approach or a
/// threshold. Accelerations and decelerations have the form that Ramp gives them.
namespace block1 {
inline constexpr BlockField foldPauseThreshold{0, 2}, foldAbortThreshold{2, 2};
inline constexpr BlockField staticBarsTimeout{4, 1}, staticBarsPower{5, 1};
inline constexpr BlockField zWipingTolerance{6, 1}, washerWaterFlow{7, 1};
/// The anticipation is a distance in encoder counts. A move already shows as ended when the axis has come
/// this near to its target.
inline constexpr BlockField zTarget{16, 4}, yAnticipation{20, 4}, xAnticipation{24, 4};
inline constexpr BlockField xMaximum{28, 4}, xMinimum{32, 4}, extractionFactor{36, 4};
inline constexpr BlockField xApproach{40, 2}, yApproach{42, 2}, xDeceleration{44, 2}, yDeceleration{46, 2};
inline constexpr BlockField xForwardSpeed{48, 2}, ySpeed{50, 2}, yFastTorque{52, 2}, ySlowTorque{54, 2};
inline constexpr BlockField xJogSpeed{56, 2}, yJogSpeed{58, 2}, xAcceleration{60, 2}, yAcceleration{62, 2};
inline constexpr BlockField xReverseHomeSpeed{64, 2}, xForwardHomeSpeed{66, 2}, xReverseSpeed{68, 2};
inline constexpr BlockField pressureRollTimeout{70, 2}, dryerStopDelay{74, 2};  // both in seconds
inline constexpr BlockField xMinThreshold{77, 1}, yMinThreshold{78, 1}, heaterPower{80, 1}, dryerPower{81, 1};
inline constexpr BlockField unwinderSpeed{82, 1}, winderSpeed{83, 1}, foldSensitivity{84, 1},
    extraction{85, 1};
}  // namespace block1

/// Parameter block 2: the settings of the moving roll. There are two kinds of motion unit, "Motion" and
/// "Motion3", and only "Motion3" gets this block. Ranges and margins are in encoder counts of the roll. Only
/// the unit knows how it moves the roll by these settings.
namespace block2 {
inline constexpr BlockField maxRange{4, 4}, minRange{8, 4}, stopMargin{12, 4}, startMargin{16, 4};
inline constexpr BlockField speedFactor{20, 4}, returnSpeed{24, 4}, slowSpeed{28, 4};
inline constexpr BlockField returnSpeedInc{40, 2}, returnSpeedDec{42, 2}, pendulumSpeed{44, 2};
/// Tells the unit which block it gets: 0 stands for block 1, and 1 for block 2.
inline constexpr BlockField blockNumber{99, 1};
}  // namespace block2

/// Returns an acceleration or deceleration in the form that the unit takes: 100,000 divided by
/// `acceleration`, so that a high number stands for a gentle ramp. `acceleration` is a word of the axis, such
/// as TWFaxis::moveAcc, in which a high number stands for a steep ramp. Returns the gentlest ramp when
/// `acceleration` is not above 0.
[[nodiscard]] int Ramp(std::int32_t acceleration);

/// Returns the names of the unit's process data, for the monitors.
[[nodiscard]] std::span<const io::Row> IoRows();

}  // namespace motion_unit

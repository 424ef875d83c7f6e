#pragma once

#include <array>

#include "drivers/device_object.h"
#include "drivers/io_rows.h"
#include "frameworklib/automation/driver/driver.h"

/// What the process data and the objects of the two motor boards, IOB183 and IOB196, have in common.
namespace motor_board {

/// Fields of the first object that the board sends: its status.
namespace status {
inline constexpr ACC_FIELD word = ACC_FIELD::Word(0);
inline constexpr ACC_FIELD execute = ACC_FIELD::Bit(0);  ///< the board carries out an order
inline constexpr ACC_FIELD error = ACC_FIELD::Bit(2);
inline constexpr ACC_FIELD refDone = ACC_FIELD::Bit(12);  ///< the axis was homed
inline constexpr ACC_FIELD hasNoPower = ACC_FIELD::Bit(13);
inline constexpr ACC_FIELD errorCode = ACC_FIELD::Byte(2);
inline constexpr ACC_FIELD wrongParameter = ACC_FIELD::Byte(3);
inline constexpr ACC_FIELD encoder = ACC_FIELD::Dword(1).Signed();
}  // namespace status

/// Fields of the second object that the board sends: its inputs.
namespace input {
inline constexpr ACC_FIELD word = ACC_FIELD::Word(1);
inline constexpr ACC_FIELD home = ACC_FIELD::Bit(17);
inline constexpr ACC_FIELD ready = ACC_FIELD::Bit(21);
}  // namespace input

/// Fields of the first object that the board receives: its commands.
namespace command {
inline constexpr ACC_FIELD word = ACC_FIELD::Word(0);
inline constexpr ACC_FIELD relative = ACC_FIELD::Bit(0);
inline constexpr ACC_FIELD absolute = ACC_FIELD::Bit(1);
inline constexpr ACC_FIELD startJog = ACC_FIELD::Bit(2);
inline constexpr ACC_FIELD stopJog = ACC_FIELD::Bit(3);
inline constexpr ACC_FIELD home = ACC_FIELD::Bit(4);
inline constexpr ACC_FIELD motions{0, 5};  ///< the five bits above, each of which orders a motion or its end
inline constexpr ACC_FIELD unlockBrake = ACC_FIELD::Bit(5);
inline constexpr ACC_FIELD run = ACC_FIELD::Bit(6);  ///< gives the motor its power
inline constexpr ACC_FIELD resetError = ACC_FIELD::Bit(7);
inline constexpr ACC_FIELD speedWord = ACC_FIELD::Word(1);  ///< the two fields `speed` and `reverse`
inline constexpr ACC_FIELD speed{16, 15};
inline constexpr ACC_FIELD reverse = ACC_FIELD::Bit(31);
inline constexpr ACC_FIELD target = ACC_FIELD::Dword(1).Signed();
}  // namespace command

// The names under which the monitors show the process data of both boards. Each board adds its own rows
// behind these.
inline constexpr io::Row statusRows[] = {
    io::Title("Status and inputs"), io::Received(1),     io::Bit("Execute"),  io::Skip(1),
    io::Bit("Error bit"),           io::Bit("Pos.sent"), io::Bit("No parms"), io::Skip(6),
    io::Bit("No Env. Sensors"),     io::Bit("Ref.Done"),
};
inline constexpr io::Row commandRows[] = {
    io::Sent(1),
    io::Bit("Relative Pos."),
    io::Bit("Absolute Pos."),
    io::Bit("Start Jog"),
    io::Bit("Stop Jog"),
    io::Bit("Home"),
    io::Bit("Unlock Brake"),
    io::Bit("Run"),
    io::Bit("Reset Error"),
    io::Bit("Abort op"),
};

/// The index of all objects that belong to the axis.
inline constexpr int axisIndex = 0x2071;
/// The objects that the drivers use. `homeSpeed1` is the fast speed of a homing, which is `homeValue2` of the
/// axis. `homeSpeed2` is the slow one, which is `homeValue1`.
namespace object {
inline constexpr DeviceObject configuration{axisIndex, 3, 2};
inline constexpr DeviceObject acceleration{axisIndex, 7, 2}, deceleration{axisIndex, 8, 2};
inline constexpr DeviceObject homeSpeed1{axisIndex, 12, 2}, homeSpeed2{axisIndex, 13, 2};
inline constexpr DeviceObject minimum{axisIndex, 17, 4}, maximum{axisIndex, 18, 4};
}  // namespace object

/// This bit of the configuration word tells the board to keep the axis between its software limits, which are
/// the objects `minimum` and `maximum`.
inline constexpr int configureLimits = 1 << 7;

/// Returns the names of the axis's objects, for errors and dumps. The two boards use sub-index 40 for
/// different things, so the caller gives its name.
constexpr auto ObjectNames(const char* name40) {
  return std::to_array<TWFsdoName>({
      {axisIndex, 1, "Motor Type"},
      {axisIndex, 2, "Encoder Check Time"},
      {axisIndex, 3, "Axis configuration (bitfield)"},
      {axisIndex, 4, "Operation mode"},
      {axisIndex, 5, "Positioning Speed"},
      {axisIndex, 6, "Jog Speed"},
      {axisIndex, 7, "Acceleration"},
      {axisIndex, 8, "Deceleration"},
      {axisIndex, 9, "Jog Direction"},
      {axisIndex, 10, "Brake Unlock Time"},
      {axisIndex, 11, "Positioning Error Window"},
      {axisIndex, 12, "Home Speed 1"},
      {axisIndex, 13, "Home Speed 2"},
      {axisIndex, 14, "Motor Pulse per Round"},
      {axisIndex, 15, "Encoder Pulse per Round"},
      {axisIndex, 16, "Positioning Timeout"},
      {axisIndex, 17, "Min Software Limit"},
      {axisIndex, 18, "Max Software Limit"},
      {axisIndex, 19, "Pos Register 1"},
      {axisIndex, 20, "Pos Register 2"},
      {axisIndex, 21, "Pos Register 3"},
      {axisIndex, 22, "Encoder Refresh Timer"},
      {axisIndex, 23, "Encoder Check Min Steps"},
      {axisIndex, 24, "Minimum Speed"},
      {axisIndex, 25, "Alarm Enabled"},
      {axisIndex, 27, "Full Step Speed"},
      {axisIndex, 28, "KVal Hold"},
      {axisIndex, 29, "KVal Run"},
      {axisIndex, 30, "KVal Acc"},
      {axisIndex, 31, "KVal Dec"},
      {axisIndex, 32, "Int Speed"},
      {axisIndex, 33, "Start Slope"},
      {axisIndex, 34, "Acc Final Slope"},
      {axisIndex, 35, "Dec Final Slope"},
      {axisIndex, 36, "KTherm"},
      {axisIndex, 37, "Ocd Threshold"},
      {axisIndex, 38, "Stall Threshold"},
      {axisIndex, 39, "Step Mode"},
      {axisIndex, 40, name40},
      {axisIndex, 41, "Config"},
      {axisIndex, 42, "Monitor Selector"},
  });
}

}  // namespace motor_board

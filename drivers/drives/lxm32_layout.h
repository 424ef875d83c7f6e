#pragma once

#include <cstdint>
#include <span>
#include <string_view>

#include "drivers/drives/servo_drive.h"

/// The objects, process data and texts that only the Lexium 32 has. What all drives of the CiA 402 profile
/// have stands in drive_profile.h.
namespace lxm32 {

namespace object {
/// The versions of the drive's firmware.
inline constexpr DeviceObject program{0x3001, 1, 4}, version{0x3001, 2, 2}, revision{0x3001, 4, 2};
/// The drive refuses some orders until its access code is written into `accessCode`. The drive restarts when
/// a certain number is written into `warmStart`.
inline constexpr DeviceObject accessCode{0x3001, 11, 4}, warmStart{0x3001, 29, 2};
// Orders to the drive. An order is given by writing a number into its object. The object reads as 0 again
// when the drive has carried the order out. `motorTransfer` and `motorCommit` are for the download of a
// dictionary for the motor.
inline constexpr DeviceObject save{0x3004, 1, 2}, motorCommit{0x3004, 15, 4}, motorTransfer{0x3004, 16, 4};
/// The drive uses new values of `scalingUnits` and `scalingRevolutions` only after 1 was written into this
/// object.
inline constexpr DeviceObject applyScaling{0x3006, 6, 2};
inline constexpr auto scalingUnits = DeviceObject{0x3006, 7, 4}.Signed();
inline constexpr auto scalingRevolutions = DeviceObject{0x3006, 8, 4}.Signed();
inline constexpr DeviceObject jerk{0x3006, 13, 2}, standstillWindow{0x3006, 64, 4};
/// The number of the first digital input's function, such as that of a limit switch. The next sub-indexes
/// hold the functions of the other inputs.
inline constexpr DeviceObject firstInputFunction{0x3007, 1, 2};
/// The values with which the drive compares its position during a move forward, and during one in reverse
/// (see LXM32::PositionRegister).
inline constexpr DeviceObject forwardValueA{0x300B, 18, 4}, forwardValueB{0x300B, 19, 4};
inline constexpr DeviceObject reverseValueA{0x300B, 20, 4}, reverseValueB{0x300B, 21, 4};
inline constexpr DeviceObject motorType{0x300D, 2, 4}, highestCurrent{0x300D, 6, 2};
inline constexpr DeviceObject currentLimit{0x3011, 12, 2};
/// The signals that the drive has noted at an error, a bit for each, and the number of its last warning. A
/// bit of `latchedSignals` stays set when its signal has gone.
inline constexpr DeviceObject latchedSignals{0x301C, 8, 4}, lastWarning{0x301C, 9, 2};
/// The present warnings, a bit for each.
inline constexpr DeviceObject warnings{0x301C, 12, 4};
}  // namespace object

// Where these values lie in the process data that the drive sends. `registerStatus` tells whether the motor
// has passed the positions in `register1` and `register2`, and `inputs` has a bit for each digital input.
inline constexpr ServoDrive::Field registerStatus{1, ACC_FIELD::Word(1)}, inputs{4, ACC_FIELD::Word(0)};
// Where these values lie in the process data that the program sends. The two commands start and stop the
// position registers for moves forward and in reverse (see LXM32::PositionRegister).
inline constexpr ServoDrive::Field forwardCommand{1, ACC_FIELD::Word(0)};
inline constexpr ServoDrive::Field reverseCommand{1, ACC_FIELD::Word(1)};
/// Two positions that the drive watches for, so that the driver learns when a move is nearly at its target.
/// `registerStatus` shows when the motor has passed `register1` upwards, or `register2` downwards. Only with
/// the option "EnableAnticipation" the process data carry these positions, in place of the ramps.
inline constexpr ServoDrive::Field register1{3, ACC_FIELD::Dword(0).Signed()};
inline constexpr ServoDrive::Field register2{3, ACC_FIELD::Dword(1).Signed()};

inline constexpr std::int32_t passedRegister1 = 1, passedRegister2 = 2;  ///< bits of `registerStatus`
inline constexpr int startRegister = 1, stopRegister = 2;  ///< values of `forwardCommand`, `reverseCommand`

// Bits of the status word that this brand has added: the drive halts the motor, its motion has ended, the
// axis is referenced.
inline constexpr unsigned statusHalt = 0x100, statusEnded = 0x4000, statusReferenced = 0x8000;

/// The fault of a drive whose torque was cut by its safety inputs while it had power.
inline constexpr int faultSafeTorqueOff = 0x1300;
/// The axis's `currentLimit` counts in tenths of the unit in which the drive takes its current limit.
inline constexpr int limitUnitsPerCurrentUnit = 10;

/// Tells ServoDrive what is different in this brand of drive.
extern const ServoDrive::Make make;

/// Returns the text and the flags of every fault code that the drive reports.
[[nodiscard]] std::span<const TWFerrorRow> Faults();
/// Returns the text of a present warning, or an empty text. `warnings` is what `object::warnings` holds. If
/// it shows several warnings, the one with the lowest bit counts.
[[nodiscard]] std::string_view WarningText(std::uint32_t warnings);
/// Returns tables with the names of the objects that a dictionary may hold. All models have the objects of
/// the first table, and only the model M has those of the others.
[[nodiscard]] std::span<const std::span<const TWFsdoName>> ParameterTables();

}  // namespace lxm32

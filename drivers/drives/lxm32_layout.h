#pragma once

#include <cstdint>
#include <span>
#include <string_view>

#include "drivers/drives/servo_drive.h"

/// The objects, process data and texts that only the Lexium 32 has. ServoDrive knows those of the CiA 402
/// profile.
namespace lxm32 {

namespace object {
/// The versions of the drive's firmware.
inline constexpr DeviceObject program{0x3001, 1, 4}, version{0x3001, 2, 2}, revision{0x3001, 4, 2};
inline constexpr DeviceObject accessCode{0x3001, 11, 4}, warmStart{0x3001, 29, 2};
// Orders to the drive. It carries an order out when a number is written, and the object then reads as 0.
inline constexpr DeviceObject save{0x3004, 1, 2}, motorCommit{0x3004, 15, 4}, motorTransfer{0x3004, 16, 4};
/// The drive uses new values of the scaling when 1 was written here.
inline constexpr DeviceObject applyScaling{0x3006, 6, 2};
inline constexpr auto scalingUnits = DeviceObject{0x3006, 7, 4}.Signed();
inline constexpr auto scalingRevolutions = DeviceObject{0x3006, 8, 4}.Signed();
inline constexpr DeviceObject jerk{0x3006, 13, 2}, standstillWindow{0x3006, 64, 4};
/// The function of the first digital input. The next sub-indexes hold those of the other inputs.
inline constexpr DeviceObject firstInputFunction{0x3007, 1, 2};
/// The values of the position registers that are started for moves forward and in reverse.
inline constexpr DeviceObject forwardValueA{0x300B, 18, 4}, forwardValueB{0x300B, 19, 4};
inline constexpr DeviceObject reverseValueA{0x300B, 20, 4}, reverseValueB{0x300B, 21, 4};
inline constexpr DeviceObject motorType{0x300D, 2, 4}, highestCurrent{0x300D, 6, 2};
inline constexpr DeviceObject currentLimit{0x3011, 12, 2};
/// The signals that the drive has latched at an error, a bit for each, and the number of its last warning.
inline constexpr DeviceObject latchedSignals{0x301C, 8, 4}, lastWarning{0x301C, 9, 2};
/// The present warnings, a bit for each.
inline constexpr DeviceObject warnings{0x301C, 12, 4};
}  // namespace object

// Where the values lie that the drive sends.
inline constexpr ServoDrive::Field registerStatus{1, ACC_FIELD::Word(1)}, inputs{4, ACC_FIELD::Word(0)};
// Where the values lie that the program sends. The two commands start and stop position registers.
inline constexpr ServoDrive::Field forwardCommand{1, ACC_FIELD::Word(0)};
inline constexpr ServoDrive::Field reverseCommand{1, ACC_FIELD::Word(1)};
/// The position registers 1 and 2. A driver that anticipates sends them in place of the ramps.
/// `registerStatus` then tells when the motor has passed the position in register 1 upwards, or that in
/// register 2 downwards.
inline constexpr ServoDrive::Field register1{3, ACC_FIELD::Dword(0).Signed()};
inline constexpr ServoDrive::Field register2{3, ACC_FIELD::Dword(1).Signed()};

inline constexpr std::int32_t passedRegister1 = 1, passedRegister2 = 2;  ///< bits of `registerStatus`
inline constexpr int startRegister = 1, stopRegister = 2;  ///< for `forwardCommand` and `reverseCommand`

// Bits of the status word that this make has added: the drive halts the motor, its motion has ended, the axis
// is referenced.
inline constexpr unsigned statusHalt = 0x100, statusEnded = 0x4000, statusReferenced = 0x8000;

/// The fault of a drive whose torque was cut by its safety inputs while it had power.
inline constexpr int faultSafeTorqueOff = 0x1300;
/// So many units of the axis's `currentLimit` are one unit of the drive's current limit.
inline constexpr int limitUnitsPerCurrentUnit = 10;

extern const ServoDrive::Make make;

/// Returns a row for every code that the drive reports.
[[nodiscard]] std::span<const TWFerrorRow> Faults();
/// Returns the text of the first of these bits that has a text, or an empty one.
[[nodiscard]] std::string_view WarningText(std::uint32_t warnings);
/// Returns tables of the objects that a dictionary holds. The first is for all models, the others are for the
/// model M.
[[nodiscard]] std::span<const std::span<const TWFsdoName>> ParameterTables();

}  // namespace lxm32

#pragma once

#include <cstdint>
#include <span>
#include <string_view>

#include "drivers/drives/servo_drive.h"

/// The objects, process data and texts that only the Lexium 32 has.
namespace lxm32 {

namespace object {
inline constexpr DeviceObject program{0x3001, 1, 4}, version{0x3001, 2, 2}, revision{0x3001, 4, 2};
inline constexpr DeviceObject accessCode{0x3001, 11, 4}, warmStart{0x3001, 29, 2};
// Orders, which read as 0 when they are carried out.
inline constexpr DeviceObject save{0x3004, 1, 2}, motorCommit{0x3004, 15, 4}, motorTransfer{0x3004, 16, 4};
inline constexpr DeviceObject applyScaling{0x3006, 6, 2};
inline constexpr auto scalingUnits = DeviceObject{0x3006, 7, 4}.Signed();
inline constexpr auto scalingRevolutions = DeviceObject{0x3006, 8, 4}.Signed();
inline constexpr DeviceObject jerk{0x3006, 13, 2}, standstillWindow{0x3006, 64, 4};
inline constexpr DeviceObject firstInputFunction{0x3007, 1, 2};
inline constexpr DeviceObject forwardValueA{0x300B, 18, 4}, forwardValueB{0x300B, 19, 4};
inline constexpr DeviceObject reverseValueA{0x300B, 20, 4}, reverseValueB{0x300B, 21, 4};
inline constexpr DeviceObject motorType{0x300D, 2, 4}, highestCurrent{0x300D, 6, 2};
inline constexpr DeviceObject currentLimit{0x3011, 12, 2};
inline constexpr DeviceObject latchedSignals{0x301C, 8, 4}, lastWarning{0x301C, 9, 2};
inline constexpr DeviceObject warnings{0x301C, 12, 4};
}  // namespace object

// Received.
inline constexpr ServoDrive::Field registerStatus{1, ACC_FIELD::Word(1)}, inputs{4, ACC_FIELD::Word(0)};
// Sent.
inline constexpr ServoDrive::Field forwardCommand{1, ACC_FIELD::Word(0)};
inline constexpr ServoDrive::Field reverseCommand{1, ACC_FIELD::Word(1)};
/// The position registers, sent in place of the ramps by a driver that anticipates. `registerStatus`
/// tells when the motor has passed the position in the first upwards, or that in the second downwards.
inline constexpr ServoDrive::Field register1{3, ACC_FIELD::Dword(0).Signed()};
inline constexpr ServoDrive::Field register2{3, ACC_FIELD::Dword(1).Signed()};

inline constexpr std::int32_t passedRegister1 = 1, passedRegister2 = 2;  ///< in `registerStatus`
inline constexpr int startRegister = 1, stopRegister = 2;                ///< their commands

// The make's own bits of the status word.
inline constexpr unsigned statusHalt = 0x100, statusEnded = 0x4000, statusReferenced = 0x8000;

inline constexpr int faultSafeTorqueOff = 0x1300;
/// The axis's current limit is that much finer than the drive's.
inline constexpr int limitUnitsPerCurrentUnit = 10;

extern const ServoDrive::Make make;

/// Every code that the drive reports.
[[nodiscard]] std::span<const TWFerrorRow> Faults();
/// The text of the first bit that has one.
[[nodiscard]] std::string_view WarningText(std::uint32_t warnings);
/// The objects that a dictionary holds, as tables. Only the model M has more than the first table.
[[nodiscard]] std::span<const std::span<const TWFsdoName>> ParameterTables();

}  // namespace lxm32

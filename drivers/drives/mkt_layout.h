#pragma once

#include <span>

#include "drivers/drives/servo_drive.h"

/// The objects, process data and texts that only the MKT has.
namespace mkt {

namespace object {
inline constexpr DeviceObject hardwareVersion{0x1009, 0, 4}, softwareVersion{0x100A, 0, 4};
inline constexpr DeviceObject canAddress{0x3002, 0, 4}, termination{0x306D, 0, 4};
inline constexpr DeviceObject command{0x3045, 0, 1};
inline constexpr DeviceObject mark{0x30B1, 0, 2};  ///< the drive keeps it for us
inline constexpr DeviceObject largestError{0x302A, 0, 4}, positionWindow{0x6067, 0, 4};
}  // namespace object

enum Mark { noMark = 0, markHomed = 0x484D, markNewAddress = 0x5356 };

inline constexpr ServoDrive::Field inputs{3, ACC_FIELD::Dword(0)};        ///< received
inline constexpr ServoDrive::Field requestedMode{3, ACC_FIELD::Byte(6)};  ///< sent

inline constexpr int faultSafeTorqueOff = 0xFF09;

[[nodiscard]] std::span<const TWFerrorRow> Faults();
/// The objects that a dictionary holds.
[[nodiscard]] std::span<const TWFsdoName> Parameters();

}  // namespace mkt

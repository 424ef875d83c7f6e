#pragma once

#include <span>

#include "drivers/drives/servo_drive.h"

/// The objects, process data and texts that only the MKT has. ServoDrive knows those of the CiA 402 profile.
namespace mkt {

namespace object {
inline constexpr DeviceObject hardwareVersion{0x1009, 0, 4}, softwareVersion{0x100A, 0, 4};
/// The drive's address on the CAN bus, and its terminating resistor there: 0 when that is off.
inline constexpr DeviceObject canAddress{0x3002, 0, 4}, termination{0x306D, 0, 4};
/// Takes orders to the drive, such as the order to get ready for a save.
inline constexpr DeviceObject command{0x3045, 0, 1};
/// A number that the drive only keeps for this program: one of `Mark`. When the drive loses its mains, it
/// forgets a mark that was not saved.
inline constexpr DeviceObject mark{0x30B1, 0, 2};
/// How far the motor may be from where it should be: on its way, and at its target.
inline constexpr DeviceObject largestError{0x302A, 0, 4}, positionWindow{0x6067, 0, 4};
}  // namespace object

/// What the program notes in the drive: nothing, that the drive has been homed, or that it has got a new
/// address on the CAN bus and has yet to save it.
enum Mark { noMark = 0, markHomed = 0x484D, markNewAddress = 0x5356 };

// Where two values lie in the process data. The drive sends its inputs, and receives the mode.
inline constexpr ServoDrive::Field inputs{3, ACC_FIELD::Dword(0)};
inline constexpr ServoDrive::Field requestedMode{3, ACC_FIELD::Byte(6)};

/// The fault of a drive that has power, or is to get it, while its safety inputs cut the torque.
inline constexpr int faultSafeTorqueOff = 0xFF09;

/// Returns the text and the flags of every fault code that the drive reports.
[[nodiscard]] std::span<const TWFerrorRow> Faults();
/// Returns the names of the objects that a dictionary holds.
[[nodiscard]] std::span<const TWFsdoName> Parameters();

}  // namespace mkt

#pragma once

#include <array>
#include <cstdint>
#include <string_view>

#include "drivers/device_object.h"

/// The words and objects of the CiA 402 drive profile.
namespace cia402 {

namespace control {
inline constexpr unsigned switchOn = 0x01, enableVoltage = 0x02, noQuickStop = 0x04, enableOperation = 0x08;
inline constexpr unsigned start = 0x10;  ///< a new set-point, or a homing
inline constexpr unsigned immediately = 0x20, relative = 0x40, resetFault = 0x80, halt = 0x100;
// The steps of a power-up.
inline constexpr unsigned off = 0;
inline constexpr unsigned shutDown = enableVoltage | noQuickStop;
inline constexpr unsigned switchedOn = shutDown | switchOn;
inline constexpr unsigned enabled = switchedOn | enableOperation;
}  // namespace control

namespace status {
inline constexpr unsigned ready = 0x01, switchedOn = 0x02, operationEnabled = 0x04, fault = 0x08;
inline constexpr unsigned voltage = 0x10, noQuickStop = 0x20, disabled = 0x40, warning = 0x80;
inline constexpr unsigned targetReached = 0x400;
/// Means, by the operating mode, that the set-point is taken, the motor stands, or the homing is attained.
inline constexpr unsigned acknowledged = 0x1000;
inline constexpr unsigned error = 0x2000;  ///< of a homing, or a following error
inline constexpr unsigned enabled = ready | switchedOn | operationEnabled;  ///< also during a quick stop
inline constexpr unsigned readyToMove = enabled | noQuickStop;
}  // namespace status

enum Mode { modeNone = 0, modePosition = 1, modeVelocity = 3, modeTorque = 4, modeHoming = 6, modeCount = 8 };
inline constexpr const char* modeNames[modeCount] = {
    "NONE",   "PROFILE_POSITION",      "2", "PROFILE_VELOCITY", "PROFILE_TORQUE", "5",
    "HOMING", "INTERPOLATED_POSITION",
};

namespace object {
inline constexpr DeviceObject storeParameters{0x1010, 1, 4};
inline constexpr DeviceObject errorCode{0x603F, 0, 2}, controlWord{0x6040, 0, 2};
inline constexpr DeviceObject statusWord{0x6041, 0, 2}, mode{0x6060, 0, 1};
inline constexpr DeviceObject acceleration{0x6083, 0, 4}, deceleration{0x6084, 0, 4};
inline constexpr DeviceObject torqueSlope{0x6087, 0, 4};
inline constexpr DeviceObject homingMethod{0x6098, 0, 1};
inline constexpr DeviceObject switchSearchSpeed{0x6099, 1, 4}, zeroSearchSpeed{0x6099, 2, 4};
}  // namespace object

inline constexpr std::uint32_t saveSignature = 0x65766173;  ///< "save", for `storeParameters`
inline constexpr int homingOnTheSpot = 35;                  ///< the method that moves nothing

/// An entry of a process-data mapping.
constexpr std::uint32_t Mapped(int index, int subIndex, int bits) {
  return static_cast<std::uint32_t>(index << 16 | subIndex << 8 | bits);
}

/// What the log calls the bits of the two words in one operating mode.
struct BitNames {
  using Word = std::array<std::string_view, 16>;
  Word status, control;
};
using BitNamesByMode = std::array<BitNames, modeCount>;

inline constexpr BitNamesByMode usualBitNames = [] {
  BitNamesByMode names{};
  for (BitNames& mode : names) {
    mode.control = {"ON ",   "POWER ", "QSTOP ", "ENABLE ", "4 ",  "5 ",  "6 ",  "RESET ",
                    "HALT ", "9 ",     "10 ",    "11 ",     "12 ", "13 ", "14 ", "15 "};
  }
  for (const Mode mode : {modeNone, modePosition, modeVelocity}) {
    for (int bit = 10; const char* name : {"BIT10 ", "BIT11 ", "BIT12 ", "BIT13 ", "BIT14 ", "BIT15 "}) {
      names[mode].control[bit++] = name;
    }
  }
  names[modePosition].control[4] = "SETPOINT ";
  names[modePosition].control[5] = "IMMEDIATE ";
  names[modePosition].control[6] = "RELATIVE ";
  names[modePosition].control[9] = "CH_ON_SETP ";
  names[modeVelocity].control[6] = "RELATIVE ";
  names[modeVelocity].control[9] = "SETPOINT ";
  names[modeHoming].control[4] = "START ";

  const auto status = [](std::string_view bit10, std::string_view bit12) -> BitNames::Word {
    return {"READY ", "ON ",     "ENABLE ", "FAULT ", "VSET ", "QSTOP ", "DISABLED ", "WARNING ",
            "HALT ",  "REMOTE ", bit10,     "11 ",    bit12,   "ERROR ", "END ",      "REF "};
  };
  names[modeNone].status = status("10 ", "12 ");
  names[modePosition].status = status("TARGET ", "T.ACK ");
  names[modeVelocity].status = names[modeTorque].status = status("TARGET ", "STEADY ");
  names[modeHoming].status = status("TARGET ", "REF.DONE ");
  return names;
}();

}  // namespace cia402

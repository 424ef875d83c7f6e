#pragma once

#include <array>
#include <cstdint>
#include <string_view>

#include "drivers/device_object.h"

/// The words and objects of the CiA 402 profile, the standard by which a master controls drives over CANopen.
namespace cia402 {

/// Bits of the control word, in which the master gives its orders to the drive.
namespace control {
inline constexpr unsigned switchOn = 0x01, enableVoltage = 0x02, noQuickStop = 0x04, enableOperation = 0x08;
/// Gives the drive a new set-point in position mode, and begins the homing in homing mode. A set-point says
/// where the drive is to go.
inline constexpr unsigned start = 0x10;
/// `immediately` and `relative` belong to a set-point. The drive goes to an immediate set-point at once, and
/// to any other only when it has reached the one before. A relative set-point is a distance instead of a
/// position.
inline constexpr unsigned immediately = 0x20, relative = 0x40;
inline constexpr unsigned resetFault = 0x80, halt = 0x100;
// The control words by which a drive is powered up, one after the other. The profile calls the second "shut
// down", as it also takes a running drive back to this step. Some drives, such as the Lexium 32, only need
// the last of these words, and go through the steps before it by themselves.
inline constexpr unsigned off = 0;
inline constexpr unsigned shutDown = enableVoltage | noQuickStop;
inline constexpr unsigned switchedOn = shutDown | switchOn;
inline constexpr unsigned enabled = switchedOn | enableOperation;
}  // namespace control

/// Bits of the status word, in which the drive shows its state.
namespace status {
// The steps of the power-up that the drive has reached: it can be switched on, it is switched on, and the
// motor has power.
inline constexpr unsigned ready = 0x01, switchedOn = 0x02, operationEnabled = 0x04;
inline constexpr unsigned fault = 0x08, warning = 0x80;
/// The drive is supplied with the voltage for the motor.
inline constexpr unsigned voltage = 0x10;
/// This bit is off while the drive carries out a quick stop.
inline constexpr unsigned noQuickStop = 0x20;
/// The drive cannot be switched on, for example because safety inputs have cut its torque, or because it
/// first needs the order `control::shutDown`.
inline constexpr unsigned disabled = 0x40;
inline constexpr unsigned targetReached = 0x400;
/// The drive has taken the set-point (position mode), the motor stands (velocity mode), or the homing has
/// succeeded (homing mode).
inline constexpr unsigned acknowledged = 0x1000;
/// The homing has failed, or the motor does not follow its set-point. Drives also show this bit for other
/// errors, such as a limit switch that has stopped the motor.
inline constexpr unsigned error = 0x2000;
/// A drive with power shows these three bits. During a quick stop it shows them too, but not `noQuickStop`.
inline constexpr unsigned enabled = ready | switchedOn | operationEnabled;
inline constexpr unsigned readyToMove = enabled | noQuickStop;
}  // namespace status

/// The operating modes by their numbers in the profile. `modeCount` is the number of names in `modeNames`.
enum Mode { modeNone = 0, modePosition = 1, modeVelocity = 3, modeTorque = 4, modeHoming = 6, modeCount = 8 };
/// The names of the modes in the log, by the modes' numbers.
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
/// The speeds of a homing: the first for the way to the home switch, the second for finding the exact zero
/// position at the switch.
inline constexpr DeviceObject switchSearchSpeed{0x6099, 1, 4}, zeroSearchSpeed{0x6099, 2, 4};
}  // namespace object

/// A drive saves its parameters when this number is written into `storeParameters`. Its bytes spell "save".
inline constexpr std::uint32_t saveSignature = 0x65766173;
/// The homing method that moves nothing. It only gives the place where the motor stands a new position.
inline constexpr int homingOnTheSpot = 35;

/// Returns the number that stands for an object of the drive in a process-data mapping. Such a mapping lists
/// the objects whose values one message carries. `bits` is the object's length.
constexpr std::uint32_t Mapped(int index, int subIndex, int bits) {
  return static_cast<std::uint32_t>(index << 16 | subIndex << 8 | bits);
}

/// The names in the log for the bits of status word and control word, from bit 0 on. They hold for one
/// operating mode, as the mode decides what some of the bits mean.
struct BitNames {
  using Word = std::array<std::string_view, 16>;
  Word status, control;
};
using BitNamesByMode = std::array<BitNames, modeCount>;

/// The names of the bits for a Lexium 32. An MKT, the other brand of servo drive, has other names for a few
/// bits.
inline constexpr BitNamesByMode usualBitNames = [] {
  BitNamesByMode names{};
  // A bit without a meaning has its number as its name, in some modes with "BIT" in front.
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

  // What bit 12 of the status word means depends on the mode. In modeNone the bits 10 and 12 mean nothing.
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

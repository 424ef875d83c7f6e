#pragma once

#include <cstdint>

/// The words of the CiA 402 profile, the standard by which a master controls servo drives and some inverters
/// over CANopen.
namespace sim::profile {

/// Bits of the control word, in which the master gives its orders.
enum Control : std::uint16_t {
  switch_on = 0x01,
  enable_voltage = 0x02,
  no_quick_stop = 0x04,  ///< the master orders a quick stop by switching this bit off
  enable_operation = 0x08,
  /// Gives the drive a set-point, which is a new target position, in position mode. Begins the homing in
  /// homing mode.
  start = 0x10,
  immediately = 0x20,  ///< the drive goes to the set-point at once, without first reaching the one before
  relative = 0x40,     ///< the set-point is a distance, and not a position
  reset_fault = 0x80,
  halt = 0x100,  ///< stops the motor while this bit is on. The motion goes on afterwards
};

/// The power states of a device. The number of each state is made of the bits by which the status word shows
/// it.
enum class Power : std::uint16_t {
  disabled = 0x40,     ///< "switch on disabled": the device cannot be switched on
  ready = 0x21,        ///< "ready to switch on": the device can be switched on
  switched_on = 0x23,  ///< the device is switched on, but the motor has no power yet
  enabled = 0x27,      ///< the motor has power and may turn
  quick_stop = 0x07,   ///< the motor has power, but only to stop quickly and to stand
  fault = 0x08,
};

/// Returns the highest power state that this control word allows. The simulated devices go to this state by
/// themselves, without an order for each state on the way.
[[nodiscard]] constexpr Power allowed_by(std::uint16_t control) {
  if ((control & enable_voltage) == 0 || (control & no_quick_stop) == 0) return Power::disabled;
  if ((control & switch_on) == 0) return Power::ready;
  return (control & enable_operation) != 0 ? Power::enabled : Power::switched_on;
}

/// A device saves its parameters when a master writes this number into the object 0x1010, sub-index 1. Its
/// bytes spell "save".
inline constexpr std::uint32_t save_signature = 0x6576'6173;

}  // namespace sim::profile

#pragma once

#include <cstdint>

/// The power states and the control word of CiA 402, which servo drives and some inverters follow.
namespace sim::profile {

enum Control : std::uint16_t {
  switch_on = 0x01,
  enable_voltage = 0x02,
  no_quick_stop = 0x04,
  enable_operation = 0x08,
  start = 0x10,  ///< a new set-point, or a homing
  immediately = 0x20,
  relative = 0x40,
  reset_fault = 0x80,
  halt = 0x100,
};

/// With the bits by which the status word shows them.
enum class Power : std::uint16_t {
  disabled = 0x40,
  ready = 0x21,
  switched_on = 0x23,
  enabled = 0x27,
  quick_stop = 0x07,
  fault = 0x08,
};

/// These devices pass through all the states up to the one that the control word allows.
[[nodiscard]] constexpr Power allowed_by(std::uint16_t control) {
  if ((control & enable_voltage) == 0 || (control & no_quick_stop) == 0) return Power::disabled;
  if ((control & switch_on) == 0) return Power::ready;
  return (control & enable_operation) != 0 ? Power::enabled : Power::switched_on;
}

/// What a master writes to 0x1010 sub-index 1 to have the parameters kept: "save".
inline constexpr std::uint32_t save_signature = 0x6576'6173;

}  // namespace sim::profile

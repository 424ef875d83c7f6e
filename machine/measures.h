#pragma once

#include <cstdint>

// Lengths, positions and speeds of the machine, worked out from its parameters. X is the carriage, Y the belt
// and Z the height of the carriage, which grows upwards from the belt. Any thread.

inline constexpr double mmPerInch = 25.4;

// These convert a length into encoder counts of the axis, and cut off what is less than a whole count.
[[nodiscard]] std::int32_t XCounts(double mm);
[[nodiscard]] std::int32_t YCounts(double mm);
[[nodiscard]] std::int32_t ZCounts(double mm);
// These convert encoder counts of the axis into a length in mm.
[[nodiscard]] double XLength(double counts);
[[nodiscard]] double YLength(double counts);

/// Returns the Z position that lies `mm` above the height at which the heads are wiped. With a negative `mm`
/// the position lies below that height.
[[nodiscard]] std::int32_t AboveWiping(double mm);
/// How many mm the heads are lifted above the height of wiping, so that the carriage is free to travel. To be
/// given to AboveWiping.
inline constexpr double travelHeight = 4;
/// Returns the Z position at which the heads are `mm` above the belt.
[[nodiscard]] std::int32_t AboveBelt(double mm);

// These return a speed in the unit of the axis's drive. `percent` is a percentage of the axis's highest
// speed.
[[nodiscard]] std::int32_t XSpeed(int percent);
[[nodiscard]] std::int32_t YSpeed(int percent);
// These return the speed of a jog, in the unit of the axis's drive. The parameters give this speed as a
// percentage of the axis's highest speed. At least 1 % is taken. XJogSpeed first divides the carriage's
// percentage by `divisor`, so `XJogSpeed(2)` is half the speed of a jog.
[[nodiscard]] std::int32_t XJogSpeed(int divisor = 1);
[[nodiscard]] std::int32_t YJogSpeed();

/// True when the machine prints more than 2300 mm wide.
[[nodiscard]] bool IsWideMachine();

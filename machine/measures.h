#pragma once

#include <cstdint>

// The machine's measures, from its parameters. X is the carriage, Y the belt, Z the carriage's height, which
// counts away from the belt. Any thread.

inline constexpr double mmPerInch = 25.4;

// A length in encoder counts, truncated.
[[nodiscard]] std::int32_t XCounts(double mm);
[[nodiscard]] std::int32_t YCounts(double mm);
[[nodiscard]] std::int32_t ZCounts(double mm);
// Encoder counts as a length in mm.
[[nodiscard]] double XLength(double counts);
[[nodiscard]] double YLength(double counts);

/// The Z position that many mm above the height at which the heads are wiped; below it when negative.
[[nodiscard]] std::int32_t AboveWiping(double mm);
/// The height, in mm for AboveWiping, at which the capping is open and the carriage free to move.
inline constexpr double travelHeight = 4;
/// The Z position at which the heads are that many mm above the belt.
[[nodiscard]] std::int32_t AboveBelt(double mm);

// Speeds in the drives' units, from % of their ranges.
[[nodiscard]] std::int32_t XSpeed(int percent);
[[nodiscard]] std::int32_t YSpeed(int percent);
// Jog speeds in the drives' units, at least 1 % of the range. `divisor` divides the carriage's percentage.
[[nodiscard]] std::int32_t XJogSpeed(int divisor = 1);
[[nodiscard]] std::int32_t YJogSpeed();

/// True when the machine prints more than 2300 mm wide.
[[nodiscard]] bool IsWideMachine();

#pragma once

#include <string>

/// A measured value for the operator: with one decimal, and without the sign of one that rounds to zero.
[[nodiscard]] std::string ReadOut(double value);

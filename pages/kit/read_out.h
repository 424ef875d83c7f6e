#pragma once

#include <string>

/// Returns a measured value as a text for the operator, with one decimal. A value that rounds to zero is
/// shown without a sign.
[[nodiscard]] std::string ReadOut(double value);

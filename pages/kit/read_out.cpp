/*
 * Formats first, then drops the sign: -0.04 gives "-0.0", returned as "0.0".
 */
#include "pages/kit/read_out.h"

#include <fmt/format.h>

std::string ReadOut(double value) {
  const std::string text = fmt::format("{:.1f}", value);
  return text == "-0.0" ? "0.0" : text;
}

#pragma once

#include <cstddef>
#include <cstdint>
#include <stdexcept>
#include <string_view>

/// Looks into bytes that came from outside. Both functions throw std::out_of_range for what does not lie
/// wholly inside them, so that a format's reader has one place where it learns of damage.
namespace tw::io {

[[nodiscard]] inline std::string_view bytes_at(std::string_view bytes, std::size_t offset, std::size_t size) {
  const std::string_view part = bytes.substr(offset, size);
  if (part.size() != size) throw std::out_of_range("the bytes end early");
  return part;
}

/// A little-endian number of 1 to 4 bytes.
[[nodiscard]] inline std::uint32_t number_at(std::string_view bytes, std::size_t offset, std::size_t size) {
  const std::string_view part = bytes_at(bytes, offset, size);
  std::uint32_t number = 0;
  for (auto byte = part.rbegin(); byte != part.rend(); ++byte) {
    number = number << 8 | static_cast<std::uint8_t>(*byte);
  }
  return number;
}

}  // namespace tw::io

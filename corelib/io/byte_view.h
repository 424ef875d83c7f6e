#pragma once

#include <cstddef>
#include <cstdint>
#include <stdexcept>
#include <string_view>

/// Functions that read parts of a file or message that came from outside and may be damaged. They throw
/// std::out_of_range when a part does not lie wholly inside the bytes. So whoever reads a format can handle
/// all such damage in one place.
namespace tw::io {

/// Returns the `size` bytes from `offset` on.
[[nodiscard]] inline std::string_view bytes_at(std::string_view bytes, std::size_t offset, std::size_t size) {
  const std::string_view part = bytes.substr(offset, size);
  if (part.size() != size) throw std::out_of_range("the bytes end early");
  return part;
}

/// Returns the unsigned number that is stored at `offset` in `size` bytes (1 to 4), with the lowest byte
/// first.
[[nodiscard]] inline std::uint32_t number_at(std::string_view bytes, std::size_t offset, std::size_t size) {
  const std::string_view part = bytes_at(bytes, offset, size);
  std::uint32_t number = 0;
  // The highest byte comes last, so the bytes are taken from the end.
  for (auto byte = part.rbegin(); byte != part.rend(); ++byte) {
    number = number << 8 | static_cast<std::uint8_t>(*byte);
  }
  return number;
}

}  // namespace tw::io

#pragma once

#include <concepts>
#include <cstdint>
#include <span>

#include "corelib/crypt/hash.h"
#include "corelib/io/buffer.h"

/// The bytes of a value as they lie in memory, to be hashed or encrypted.
namespace tw::utils {

template <std::integral T>
[[nodiscard]] std::span<const T> raw_content(const T& value) {
  return {&value, 1};
}
/// Wide text has four bytes to a character here; peers that hash UTF-16 want a std::u16string.
template <class Char>
[[nodiscard]] std::span<const Char> raw_content(const std::basic_string<Char>& text) {
  return text;
}
[[nodiscard]] inline std::span<const std::uint8_t> raw_content(const io::Buffer& buffer) {
  return {buffer.data(), buffer.size()};
}
[[nodiscard]] inline std::span<const std::uint8_t> raw_content(const crypt::Hash& hash) {
  return raw_content(hash.get());
}

[[nodiscard]] const std::uint8_t* raw_data(const auto& value) {
  return reinterpret_cast<const std::uint8_t*>(raw_content(value).data());
}
[[nodiscard]] std::uint32_t raw_size(const auto& value) {
  return static_cast<std::uint32_t>(raw_content(value).size_bytes());
}

}  // namespace tw::utils

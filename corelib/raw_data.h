#pragma once

#include <concepts>
#include <cstdint>
#include <span>

#include "corelib/crypt/hash.h"
#include "corelib/io/buffer.h"

/// Functions that give access to the bytes of a value as they lie in memory, so that the value can be hashed
/// or encrypted. The results point into the value, so they are valid as long as the value stays unchanged.
namespace tw::utils {

/// These functions return the content of the value: a number as a range of one element, a text as its
/// characters, and a buffer or hash as its bytes.
template <std::integral T>
[[nodiscard]] std::span<const T> raw_content(const T& value) {
  return {&value, 1};
}
/// A character of a std::wstring takes four bytes on Linux, while a character of UTF-16 text takes two. To
/// get the same hash as a program that hashes UTF-16 text, pass a std::u16string.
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

/// Returns the address of the first byte of the value's content.
[[nodiscard]] const std::uint8_t* raw_data(const auto& value) {
  return reinterpret_cast<const std::uint8_t*>(raw_content(value).data());
}
/// Returns the number of bytes of the value's content.
[[nodiscard]] std::uint32_t raw_size(const auto& value) {
  return static_cast<std::uint32_t>(raw_content(value).size_bytes());
}

}  // namespace tw::utils

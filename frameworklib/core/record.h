#pragma once

#include <bit>
#include <cstddef>
#include <string>
#include <string_view>

#include "platform/text.h"

/// Records of binary files are read into structures of the same layout. The files hold numbers in
/// little-endian order, so this computer has to use the same order.
static_assert(std::endian::native == std::endian::little);

/// Returns the text in a record's field, as UTF-8. The text ends with a NUL, or fills the whole field.
template <std::size_t size>
[[nodiscard]] std::string FieldText(const char (&field)[size]) {
  const std::string_view whole(field, size);
  return plat::utf8_from_any(whole.substr(0, whole.find('\0')));
}

/// Writes a text into a record's field, which has to hold only NULs before. A text that is too long is cut,
/// so that at least one NUL stays at the end of the field.
template <std::size_t size>
void SetFieldText(char (&field)[size], std::string_view text) {
  plat::any_from_utf8(text, size - 1).copy(field, size - 1);
}

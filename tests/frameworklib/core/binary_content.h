#pragma once

#include <zlib.h>

#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>

/// Pieces of binary files for tests: numbers as little-endian bytes, texts in fields of fixed size.

inline std::string number(std::int64_t value, std::size_t bytes) {
  std::string text;
  for (; bytes > 0; --bytes, value >>= 8) text += static_cast<char>(value);
  return text;
}

inline std::string field(std::string_view text, std::size_t bytes) {
  std::string content(text);
  content.resize(bytes);
  return content;
}

inline std::string compressed(std::string_view content) {
  std::string packed(compressBound(content.size()), '\0');
  uLongf size = packed.size();
  compress(reinterpret_cast<Bytef*>(packed.data()), &size, reinterpret_cast<const Bytef*>(content.data()),
           content.size());
  packed.resize(size);
  return packed;
}

/*
 * Helpers that turn text into buffers and back, catch error messages and stand in for a failing
 * stream.
 */
#pragma once

#include <algorithm>
#include <exception>
#include <functional>
#include <string>
#include <string_view>

#include "corelib/io/buffer.h"
#include "corelib/io/istream.h"

inline tw::io::Buffer BufferOf(std::string_view text) {
  tw::io::Buffer buffer;
  buffer.assign(text.data(), text.size());
  return buffer;
}

// Goes by the size, so zero bytes are kept.
inline std::string TextOf(const tw::memory::Bytes& bytes) {
  return {bytes.data(), bytes.data() + bytes.size()};
}

/// The message of what `call` throws.
inline std::string ErrorOf(const std::function<void()>& call) {
  try {
    call();
  } catch (const std::exception& error) {
    return error.what();
  }
  // An ordinary text, so that a missing exception shows up as a mismatch in the comparison.
  return "nothing was thrown";
}

/// Claims a size, and then moves at most `moves` bytes at a time. It neither seeks nor flushes.
class BrokenStream : public tw::io::IStream {
 public:
  BrokenStream(std::int64_t size, std::uint32_t moves) : size_(size), moves_(moves) {}

  bool isOpen() const override { return true; }
  bool close() override { return true; }
  // Only the count is reported and the memory stays untouched. With `moves` 0 every transfer
  // fails; with 1 a single byte passes and anything longer comes up short.
  std::uint32_t read(void*, std::uint32_t count) override { return std::min(count, moves_); }
  std::uint32_t write(const void*, std::uint32_t count) override { return std::min(count, moves_); }
  bool seek(std::int64_t, int) override { return false; }
  std::int64_t tell() const override { return 0; }
  std::int64_t size() override { return size_; }
  bool flush() override { return false; }

 private:
  const std::int64_t size_;
  const std::uint32_t moves_;
};

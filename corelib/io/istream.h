#pragma once

#include <cstdint>
#include <string>

#include "corelib/object.h"

namespace tw::io {

/// Bytes that are read and written at a position. Failure shows in the results. One thread at a time.
class IStream : public Object {
 public:
  /// Any other number counts as `from_begin`.
  enum Origin : int { from_begin, from_current, from_end };

  [[nodiscard]] virtual bool isOpen() const = 0;
  virtual bool close() = 0;
  /// Both return the number of bytes moved.
  virtual std::uint32_t read(void* destination, std::uint32_t count) = 0;
  virtual std::uint32_t write(const void* source, std::uint32_t count) = 0;
  virtual bool seek(std::int64_t offset, int origin) = 0;
  [[nodiscard]] virtual std::int64_t tell() const = 0;
  [[nodiscard]] virtual std::int64_t size() = 0;
  virtual bool flush() = 0;

  /// read() and write() that leave the position where it was.
  std::uint32_t peek(void* destination, std::uint32_t count);
  std::uint32_t poke(const void* source, std::uint32_t count);
  /// Up to a line feed, which is left out; a carriage return stays. False when there was no byte at all.
  bool readLine(std::string& line);

  /// Negative when the position lies beyond the end.
  [[nodiscard]] std::int64_t remaining() { return size() - tell(); }
  bool rewind() { return seek(0, from_begin); }
  bool seekEnd() { return seek(0, from_end); }
};

}  // namespace tw::io

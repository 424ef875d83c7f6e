#pragma once

#include <cstdint>
#include <string>

#include "corelib/object.h"

namespace tw::io {

/// A sequence of bytes that is read and written at a position, such as a file. An operation tells by its
/// result whether it has failed. Only one thread at a time may use a stream.
class IStream : public Object {
 public:
  /// The place from which seek() counts its `offset`: the start, the current position or the end. seek()
  /// takes any other number for `from_begin`.
  enum Origin : int { from_begin, from_current, from_end };

  [[nodiscard]] virtual bool isOpen() const = 0;
  virtual bool close() = 0;
  /// These functions read or write `count` bytes at the stream's position, and move the position behind them.
  /// They return how many bytes were read or written. These are fewer than `count` after a failure, or when a
  /// read comes to the end.
  virtual std::uint32_t read(void* destination, std::uint32_t count) = 0;
  virtual std::uint32_t write(const void* source, std::uint32_t count) = 0;
  virtual bool seek(std::int64_t offset, int origin) = 0;
  [[nodiscard]] virtual std::int64_t tell() const = 0;
  [[nodiscard]] virtual std::int64_t size() = 0;
  virtual bool flush() = 0;

  /// These functions work as read() and write(), but leave the position where it was.
  std::uint32_t peek(void* destination, std::uint32_t count);
  std::uint32_t poke(const void* source, std::uint32_t count);
  /// Reads the text up to the next line feed, and moves the position behind it. The line feed is left out of
  /// `line`, but a carriage return is not. Returns false when there was no byte to read.
  bool readLine(std::string& line);

  /// Returns how many bytes lie between the position and the end. The result is negative when the position
  /// lies beyond the end.
  [[nodiscard]] std::int64_t remaining() { return size() - tell(); }
  bool rewind() { return seek(0, from_begin); }
  bool seekEnd() { return seek(0, from_end); }
};

}  // namespace tw::io

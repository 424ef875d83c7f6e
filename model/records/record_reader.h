#pragma once

#include <cstddef>
#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "platform/files/file_stream.h"

/// Reads a file of records that all have the same size. The reader keeps to the file that it has opened:
/// records that are appended later do not show, nor does a new file that replaces this one. The file is read
/// in blocks, so a walk in either direction is quick and takes little memory. Only one thread at a time may
/// use a reader.
class RecordReader {
 public:
  /// Opens a file whose records have `recordSize` bytes. A file that cannot be opened has no records.
  RecordReader(std::string_view path, std::size_t recordSize);
  /// Returns a reader for the content of a file that is already in memory. The content has to stay there
  /// while the reader is in use.
  [[nodiscard]] static RecordReader Of(std::string_view content, std::size_t recordSize);

  [[nodiscard]] bool IsOpen() const { return file_ || content_; }
  /// Returns how many whole records the file has.
  [[nodiscard]] std::size_t Count() const { return bytes_ / recordSize_; }
  /// Returns true when the file ends with only a part of a record.
  [[nodiscard]] bool IsTorn() const { return bytes_ % recordSize_ != 0; }

  /// Returns the bytes of a record, which stay valid until the next call. Returns no bytes when there is no
  /// such record or the disk cannot read it.
  [[nodiscard]] std::string_view Read(std::size_t index);

 private:
  explicit RecordReader(std::size_t recordSize) : recordSize_(recordSize) {}

  std::unique_ptr<plat::FileStream> file_;   ///< null for a content in memory
  std::optional<std::string_view> content_;  ///< only for a content in memory
  std::size_t recordSize_;
  std::size_t bytes_ = 0;  ///< the size of the file
  std::string block_;      ///< the records that were read last, in one piece
  std::optional<std::size_t> blockNumber_;
};

#pragma once

#include <cstddef>
#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "platform/files/file_stream.h"

/// A file of records of one size, as it was when it was opened: what is appended later, or replaces the file,
/// does not show. It is read in blocks, so a walk in either direction is quick and takes little memory. One
/// thread at a time.
class RecordReader {
 public:
  /// A file that does not open has no records.
  RecordReader(std::string_view path, std::size_t recordSize);
  /// For a file's content that is in memory, and stays there.
  [[nodiscard]] static RecordReader Of(std::string_view content, std::size_t recordSize);

  [[nodiscard]] bool IsOpen() const { return file_ || content_; }
  /// The whole records.
  [[nodiscard]] std::size_t Count() const { return bytes_ / recordSize_; }
  /// Whether a part of a record follows them.
  [[nodiscard]] bool IsTorn() const { return bytes_ % recordSize_ != 0; }

  /// Valid until the next call. Empty when there is no such record, or the disk does not give it.
  [[nodiscard]] std::string_view Read(std::size_t index);

 private:
  explicit RecordReader(std::size_t recordSize) : recordSize_(recordSize) {}

  std::unique_ptr<plat::FileStream> file_;
  std::optional<std::string_view> content_;
  std::size_t recordSize_;
  std::size_t bytes_ = 0;
  std::string block_;
  std::optional<std::size_t> blockNumber_;
};

#pragma once

#include <cstdint>
#include <memory>
#include <string_view>

#include "platform/files/descriptor.h"
#include "platform/threads/shared.h"

namespace plat {

/// A file that grows at its end, one whole piece of text after the other, such as a log. Only one thread at a
/// time may append. Appending takes no lock and allocates no memory. So after a crash another thread can
/// write the report into the file, even if the crash has stopped a thread in the middle of append().
class GrowingFile {
 public:
  /// Makes a new file. Returns null when the name is taken or the file cannot be made.
  [[nodiscard]] static std::unique_ptr<GrowingFile> create(std::string_view path);
  /// Opens the file, or makes it when it is missing. Returns null when that fails.
  [[nodiscard]] static std::unique_ptr<GrowingFile> open(std::string_view path);

  /// Appends the whole text and returns true. When that fails, appends nothing and returns false.
  [[nodiscard]] bool append(std::string_view text);
  /// Returns the length of the file in bytes. Any thread may call.
  [[nodiscard]] std::int64_t size() const { return size_; }

 private:
  GrowingFile(Descriptor file, std::int64_t size) : file_(std::move(file)), size_(size) {}
  static std::unique_ptr<GrowingFile> open(std::string_view path, int flags);

  Descriptor file_;
  Shared<std::int64_t> size_;
};

}  // namespace plat

#pragma once

#include <cstdint>
#include <memory>
#include <string_view>

#include "platform/files/descriptor.h"
#include "platform/threads/shared.h"

namespace plat {

/// A file that grows at its end, one whole piece of text after the other. One thread at a time appends. That
/// takes no lock and no memory, so a crash report can go on where another thread stands still.
class GrowingFile {
 public:
  /// A new file; null when it cannot be made or the name is taken.
  [[nodiscard]] static std::unique_ptr<GrowingFile> create(std::string_view path);
  /// The file of that name, made when it is missing; null when that fails.
  [[nodiscard]] static std::unique_ptr<GrowingFile> open(std::string_view path);

  /// Adds the text whole or not at all.
  [[nodiscard]] bool append(std::string_view text);
  /// Bytes on disk.
  [[nodiscard]] std::int64_t size() const { return size_; }

 private:
  GrowingFile(Descriptor file, std::int64_t size) : file_(std::move(file)), size_(size) {}
  static std::unique_ptr<GrowingFile> open(std::string_view path, int flags);

  Descriptor file_;
  Shared<std::int64_t> size_;
};

}  // namespace plat

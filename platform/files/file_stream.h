#pragma once

#include <cstddef>
#include <cstdint>
#include <cstdio>
#include <memory>
#include <optional>
#include <string_view>

namespace plat {

/// In seconds since 1970-01-01 UTC. Where a drive does not note the creation, the last write stands for it.
struct FileTimes {
  std::int64_t created = 0;
  std::int64_t modified = 0;
  std::int64_t accessed = 0;
};

/// An open regular file that is read and written in place, through a buffer. Others may open it too. One
/// thread at a time.
class FileStream {
 public:
  enum class Origin { begin, current, end };

  /// `mode` as for std::fopen. With a 't' in it, lines end with CR LF on disk and with LF in memory. None
  /// when the file does not open.
  [[nodiscard]] static std::unique_ptr<FileStream> open(std::string_view path, std::string_view mode);
  /// False when the last bytes did not reach the file. Destruction closes as well, and does not tell.
  [[nodiscard]] static bool close(std::unique_ptr<FileStream> stream);

  /// read() and write() return the number of bytes moved.
  [[nodiscard]] std::size_t read(void* destination, std::size_t count);
  [[nodiscard]] std::size_t write(const void* source, std::size_t count);
  [[nodiscard]] bool flush();

  /// Positions count the bytes on disk.
  [[nodiscard]] bool seek(std::int64_t offset, Origin origin);
  /// -1 on error.
  [[nodiscard]] std::int64_t tell() const;
  /// Whether a read has met the end.
  [[nodiscard]] bool at_end() const;

  [[nodiscard]] std::optional<FileTimes> times() const;

 private:
  FileStream(std::FILE* file, bool is_text) : file_(file, std::fclose), is_text_(is_text) {}

  std::unique_ptr<std::FILE, int (*)(std::FILE*)> file_;
  const bool is_text_;
};

}  // namespace plat

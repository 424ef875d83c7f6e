#pragma once

#include <cstddef>
#include <cstdint>
#include <cstdio>
#include <memory>
#include <optional>
#include <string_view>

namespace plat {

/// When a file was made, last written and last read, in seconds since 1970-01-01 UTC. Some drives do not note
/// when a file was made. `created` is then the time of the last write.
struct FileTimes {
  std::int64_t created = 0;
  std::int64_t modified = 0;
  std::int64_t accessed = 0;
};

/// An open file that is read and written through a buffer. Writing changes the file itself, so a power cut
/// can leave a half-written file; replace_file() avoids that. Others may open the same file too. Only one
/// thread at a time may use a FileStream.
class FileStream {
 public:
  enum class Origin { begin, current, end };

  /// Opens a regular file. `mode` is that of std::fopen, such as "rb". With a 't' in `mode`, lines end with
  /// CR LF on disk and with LF in memory. Returns null when the file cannot be opened; errno then tells why.
  [[nodiscard]] static std::unique_ptr<FileStream> open(std::string_view path, std::string_view mode);
  /// Closes the file. Returns false when the last bytes could not be written. The destructor closes the file
  /// too, but cannot report that.
  [[nodiscard]] static bool close(std::unique_ptr<FileStream> stream);

  /// Reads up to `count` bytes and returns how many were read.
  [[nodiscard]] std::size_t read(void* destination, std::size_t count);
  /// Writes `count` bytes and returns how many were written, which are fewer only after an error.
  [[nodiscard]] std::size_t write(const void* source, std::size_t count);
  /// Hands the bytes that wait in the buffer to the system. Returns false when that fails.
  [[nodiscard]] bool flush();

  /// Moves to the position `offset` bytes after `origin`, or before it when `offset` is negative. Positions
  /// count the bytes on disk, where a line's end can be longer than in memory.
  [[nodiscard]] bool seek(std::int64_t offset, Origin origin);
  /// Returns the position as seek() counts it, or -1 on error.
  [[nodiscard]] std::int64_t tell() const;
  /// True when a read has tried to go beyond the end of the file.
  [[nodiscard]] bool at_end() const;

  /// Returns the file's times, or nothing when the system does not tell them.
  [[nodiscard]] std::optional<FileTimes> times() const;

 private:
  FileStream(std::FILE* file, bool is_text) : file_(file, std::fclose), is_text_(is_text) {}

  std::unique_ptr<std::FILE, int (*)(std::FILE*)> file_;
  const bool is_text_;  ///< lines end with CR LF on disk and with LF in memory
};

}  // namespace plat

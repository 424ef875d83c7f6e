#include "platform/files/file_stream.h"

#include <fcntl.h>
#include <sys/stat.h>

#include <cerrno>
#include <string>

#include "platform/files/files.h"

namespace plat {

std::unique_ptr<FileStream> FileStream::open(std::string_view path, std::string_view mode) {
  // Only regular files may be opened. A folder can be opened but not read, opening a pipe would wait for its
  // other end, and opening a device might start something. A path at which there is nothing passes, because
  // `mode` may ask for a new file.
  if (file_status(path) && !file_exists(path)) {
    errno = EACCES;
    return nullptr;
  }
  std::string host_mode(mode);
  const bool is_text = std::erase(host_mode, 't') > 0;
  host_mode += 'e';  // close on exec
  std::FILE* const file = std::fopen(host_path(path).c_str(), host_mode.c_str());
  return std::unique_ptr<FileStream>(file ? new FileStream(file, is_text) : nullptr);
}

bool FileStream::close(std::unique_ptr<FileStream> stream) {
  return stream && std::fclose(stream->file_.release()) == 0;
}

std::size_t FileStream::read(void* destination, std::size_t count) {
  if (!is_text_) return std::fread(destination, 1, count, file_.get());
  // In a text file each CR LF becomes LF. A CR that stands alone stays.
  std::size_t done = 0;
  for (int c; done < count && (c = std::getc(file_.get())) != EOF; ++done) {
    if (c == '\r') {
      const int next = std::getc(file_.get());
      if (next == '\n') {
        c = next;
      } else {
        std::ungetc(next, file_.get());
      }
    }
    static_cast<char*>(destination)[done] = static_cast<char>(c);
  }
  return done;
}

std::size_t FileStream::write(const void* source, std::size_t count) {
  if (!is_text_) return std::fwrite(source, 1, count, file_.get());
  // In a text file each LF is written as CR LF. The result counts the bytes of `source`, and so not these
  // CRs.
  std::size_t done = 0;
  for (const char c : std::string_view(static_cast<const char*>(source), count)) {
    if (c == '\n' && std::putc('\r', file_.get()) == EOF) break;
    if (std::putc(c, file_.get()) == EOF) break;
    ++done;
  }
  return done;
}

bool FileStream::flush() {
  return std::fflush(file_.get()) == 0;
}

bool FileStream::seek(std::int64_t offset, Origin origin) {
  const int whence = origin == Origin::current ? SEEK_CUR : origin == Origin::end ? SEEK_END : SEEK_SET;
  return fseeko(file_.get(), offset, whence) == 0;
}

std::int64_t FileStream::tell() const {
  return ftello(file_.get());
}

bool FileStream::at_end() const {
  return std::feof(file_.get()) != 0;
}

std::optional<FileTimes> FileStream::times() const {
  struct statx status {};
  if (statx(fileno(file_.get()), "", AT_EMPTY_PATH, STATX_BTIME | STATX_MTIME | STATX_ATIME, &status) != 0) {
    return std::nullopt;
  }
  // Where the drive does not note when a file was made, the time of the last write is returned instead.
  const statx_timestamp& created = status.stx_mask & STATX_BTIME ? status.stx_btime : status.stx_mtime;
  return FileTimes{created.tv_sec, status.stx_mtime.tv_sec, status.stx_atime.tv_sec};
}

}  // namespace plat
